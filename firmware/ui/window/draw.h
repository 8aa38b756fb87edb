// What screens draw with: on the display, or as commands while the draw link is on. Texts are
// UTF-8, and can be captured for the serial port. Coordinates as in pw_draw.h.
#pragma once
#include "ui/window/pw_draw.h"

void draw_Text(const PwGc& gc, int x, int y, const char* text);
void draw_TextLocal(const PwGc& gc, int x, int y, const char* text);  // neither sent nor captured
void draw_Codes(const PwGc& gc, int x, int y, const char32_t* codes);

// In a window that batches its glyphs, they stand between the other two.
void draw_Glyph(const PwGc& gc, int x, int y, char32_t code);
void draw_BeginGlyphBatch(const PwGc& gc);
void draw_EndGlyphBatch();

void draw_Rect(const PwGc& gc, int x, int y, int width, int height);
void draw_FillRect(const PwGc& gc, int x, int y, int width, int height);
void draw_Line(const PwGc& gc, int x1, int y1, int x2, int y2);
void draw_Circle(const PwGc& gc, int cx, int cy, int radius);
// Half a triangle with its tip at x, y.
void draw_WedgeRight(const PwGc& gc, int x, int y, int rows);
void draw_WedgeLeft(const PwGc& gc, int x, int y, int rows);

// While it is on, the first 20 texts and glyphs go to uiCapture_.
void draw_CaptureStart();
void draw_CaptureStop();
bool draw_CaptureOverflowed();
