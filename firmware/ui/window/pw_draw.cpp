#include "ui/window/pw_draw.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "ui/window/displayProfile.h"

namespace {

const PwDrawOps& opsOf(const PwGc& gc) { return *gc.window->root->ops->draw; }

// Calls draw with each piece of a rectangle of the window that can be seen, on the display.
template <class Draw>
void forVisible(const PwGc& gc, int x, int y, int width, int height, Draw draw) {
    const int left = std::max<int>(x, gc.clip.x);
    const int top = std::max<int>(y, gc.clip.y);
    const int right = std::min(x + width, gc.clip.x + gc.clip.width);
    const int bottom = std::min(y + height, gc.clip.y + gc.clip.height);
    if (right <= left || bottom <= top) return;
    const PwRect& origin = gc.window->rect;
    const PwRect wanted = Pw_Rect(origin.x + left, origin.y + top, right - left, bottom - top);
    for (const PwRect& rect : std::span(gc.region.rects, gc.region.count)) {
        const PwRect piece = Pw_RectIntersection(wanted, rect);
        if (!Pw_RectIsEmpty(piece)) draw(piece);
    }
}

void drawGlyph(const PwGc& gc, int x, int y, const PwGlyph& glyph) {
    forVisible(gc, x, y, glyph.width, glyph.height, [&](const PwRect& piece) {
        const int firstColumn = piece.x - gc.window->rect.x - x;
        const int firstRow = piece.y - gc.window->rect.y - y;
        const uint32_t inside = ~(UINT32_MAX >> piece.width);
        for (int row = 0; row < piece.height; row++) {
            uint32_t dots = glyph.rows[firstRow + row] << firstColumn & inside;
            for (int at = piece.x; dots != 0; at += 8, dots <<= 8) {
                opsOf(gc).pattern8(gc, at, piece.y + row, static_cast<uint8_t>(dots >> 24));
            }
        }
    });
}

// The last column of a row that lies inside, counted from the centre; -1 beyond the last row.
int halfWidth(int rx, int ry, int row) {
    const int64_t a = 2 * rx + 1, b = 2 * ry + 1;  // the diameters
    int64_t x = rx;
    while (x >= 0 && 4 * (x * x * b * b + int64_t{row} * row * a * a) > a * a * b * b) x--;
    return static_cast<int>(x);
}

}  // namespace

PwGc Pw_GcOf(PwWindow* window) {
    return {.window = window,
            .clip = Pw_Rect(0, 0, window->rect.width, window->rect.height),
            .region = Pw_WindowRegion(window),
            .font = FONT_TEXT};
}

void Pw_FillRect(const PwGc& gc, int x, int y, int width, int height) {
    forVisible(gc, x, y, width, height, [&](const PwRect& piece) {
        const PwDrawOps& ops = opsOf(gc);
        if (piece.width == 1 && piece.height == 1) {
            ops.pixel(gc, piece.x, piece.y);
        } else if (piece.height == 1) {
            ops.hLine(gc, piece.x, piece.y, piece.x + piece.width - 1);
        } else if (piece.width == 1) {
            ops.vLine(gc, piece.x, piece.y, piece.y + piece.height - 1);
        } else {
            ops.fillRect(gc, piece.x, piece.y, piece.width, piece.height);
        }
    });
}

void Pw_DrawRect(const PwGc& gc, int x, int y, int width, int height) {
    if (width <= 0 || height <= 0) return;
    Pw_FillRect(gc, x, y, width, 1);
    Pw_FillRect(gc, x, y + height - 1, width, 1);
    Pw_FillRect(gc, x, y, 1, height);
    Pw_FillRect(gc, x + width - 1, y, 1, height);
}

void Pw_DrawLine(const PwGc& gc, int x1, int y1, int x2, int y2) {
    const int dx = abs(x2 - x1), dy = abs(y2 - y1);
    if (dx == 0 || dy == 0)
        return Pw_FillRect(gc, std::min(x1, x2), std::min(y1, y2), dx + 1, dy + 1);
    const int steps = std::max(dx, dy);
    for (int step = 0; step <= steps; step++) {
        const int across = (2 * step * dx + steps) / (2 * steps);
        const int down = (2 * step * dy + steps) / (2 * steps);
        Pw_FillRect(gc, x2 > x1 ? x1 + across : x1 - across, y2 > y1 ? y1 + down : y1 - down, 1, 1);
    }
}

void Pw_DrawEllipse(const PwGc& gc, int cx, int cy, int rx, int ry, PwEllipseMode mode) {
    for (int row = 0; row <= ry; row++) {
        const int outer = halfWidth(rx, ry, row);
        const int inner =
            mode == PW_ELLIPSE_FILLED ? 0 : std::min(outer, halfWidth(rx, ry, row + 1) + 1);
        for (const int y : {cy - row, cy + row}) {
            Pw_FillRect(gc, cx - outer, y, outer - inner + 1, 1);
            Pw_FillRect(gc, cx + inner, y, outer - inner + 1, 1);
        }
    }
}

void Pw_DrawCodes(const PwGc& gc, int x, int y, const char32_t* codes) {
    for (; *codes != 0; codes++) {
        const PwGlyph glyph = Pw_GetGlyph(gc, *codes);
        drawGlyph(gc, x, y, glyph);
        x += glyph.advance;
    }
}

PwGlyph Pw_GetGlyph(const PwGc& gc, char32_t code) { return disp_GetGlyph(gc.font, code); }
