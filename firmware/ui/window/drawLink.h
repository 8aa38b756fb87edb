// What is drawn, as messages to PERS: commands for a display at the other end of a link
// (drawLink_), and the screen's texts for the serial port (uiCapture_).
#pragma once
#include <cstdint>

#include "pers/interface/persMessage.h"
#include "ui/window/pw_draw.h"

enum DrawKind : uint32_t {
    DRAW_BATCH_OPEN = 0,
    DRAW_BATCH_CLOSE = 1,
    DRAW_TEXT = 2,
    DRAW_RECT = 3,
    DRAW_LINE = 6,
    DRAW_FILL_RECT = 7,
    DRAW_CIRCLE = 8,
    DRAW_WEDGE = 10,
};
enum WedgeDirection : uint8_t { WEDGE_RIGHT, WEDGE_LEFT };

struct DrawCommand : PersMessage {  // all places are the display's
    static constexpr uint16_t ID = 0x1D7A;
    DrawKind shape;
    PwRect clip;
    PwColour colour;
    Font font;
    int16_t x;
    int16_t y;
    int16_t a;  // width, the line's other x, radius, or rows
    int16_t b;  // height, the line's other y, or direction
    char text[132];
};

constexpr uint32_t GLYPH_BATCH_SIZE = 20;
struct BatchedGlyph {
    char32_t code;
    Font font;
    PwColour colour;
    int16_t x;
    int16_t y;
};
struct GlyphBatch : PersMessage {
    static constexpr uint16_t ID = 0x1D7B;
    PwRect clip;
    uint32_t count;
    BatchedGlyph glyphs[GLYPH_BATCH_SIZE];
};
static_assert(sizeof(GlyphBatch) == 344);

void drawLink_Switch(bool on);  // at first off
bool drawLink_IsOn();
void drawLink_OpenBatch();  // around a repaint
void drawLink_CloseBatch();

void drawLink_SendText(const PwGc& gc, int x, int y, const char* text);
void drawLink_SendRect(const PwGc& gc, int x, int y, int width, int height);
void drawLink_SendFillRect(const PwGc& gc, int x, int y, int width, int height);
void drawLink_SendLine(const PwGc& gc, int x1, int y1, int x2, int y2);
void drawLink_SendCircle(const PwGc& gc, int cx, int cy, int radius);
void drawLink_SendWedge(const PwGc& gc, int x, int y, int rows, WedgeDirection direction);

void drawLink_BeginGlyphBatch(const PwGc& gc);
void drawLink_AddGlyph(const PwGc& gc, int x, int y, char32_t code);
void drawLink_SendGlyphBatch();

// Each goes to PERS at once. Places are the display's.
void uiCapture_AddText(Font font, const char* text, int x, int y);
void uiCapture_AddGlyph(Font font, char32_t code, int x, int y);
void uiCapture_SetAll(bool on);  // also what is drawn while no capture runs
bool uiState_CaptureAll();
