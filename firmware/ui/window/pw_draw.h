// Graphics contexts (Pw_) and what can be drawn with one. Coordinates count from the window's top
// left corner, a text's y is its top, and everything is clipped. Screens draw through draw.h.
#pragma once
#include <cstdint>

#include "ui/window/fonts.h"
#include "ui/window/pw_window.h"

struct PwColour {  // on a monochrome display: dark when it has no red
    uint8_t red;
    uint8_t green;
    uint8_t blue;
    uint8_t zero;

    bool operator==(const PwColour&) const = default;
};

enum Font : uint32_t {  // the display's profile gives each its typeface
    FONT_BAR = 0,
    FONT_SMALL = 1,
    FONT_TEXT = 2,
    FONT_POPUP = 3,
    FONT_MEDIUM = 5,
    FONT_SYMBOLS = 10,  // this and the next two: icons.h
    FONT_ICONS = 11,
    FONT_POPUP_ICONS = 12,
    FONT_LARGE = 16,
};

struct PwGc {
    PwWindow* window;
    PwRect clip;      // in the window's coordinates: all of it, until the painter narrows it
    PwRegion region;  // on the display
    Font font;
    PwColour colour;
};

// A surface's operations, in the display's coordinates. They don't clip.
struct PwDrawOps {
    void (*pixel)(const PwGc& gc, int x, int y);
    void (*pattern8)(const PwGc& gc, int x, int y, uint8_t bits);  // the set ones; bit 7 is at x
    void (*hLine)(const PwGc& gc, int x0, int y, int x1);
    void (*vLine)(const PwGc& gc, int x, int y0, int y1);
    void (*fillRect)(const PwGc& gc, int x, int y, int width, int height);
};

PwGc Pw_GcOf(PwWindow* window);  // black, FONT_TEXT

void Pw_FillRect(const PwGc& gc, int x, int y, int width, int height);
void Pw_DrawRect(const PwGc& gc, int x, int y, int width, int height);
void Pw_DrawLine(const PwGc& gc, int x1, int y1, int x2, int y2);  // with both ends
enum PwEllipseMode : uint32_t { PW_ELLIPSE_FILLED = 0, PW_ELLIPSE_OUTLINE = 1 };
void Pw_DrawEllipse(const PwGc& gc, int cx, int cy, int rx, int ry, PwEllipseMode mode);
void Pw_DrawCodes(const PwGc& gc, int x, int y, const char32_t* codes);  // only the glyphs' dots
PwGlyph Pw_GetGlyph(const PwGc& gc, char32_t code);
