#include "ui/window/draw.h"

#include <cstring>

#include "platform/BaseLibrary/textCodec.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "ui/window/displayProfile.h"
#include "ui/window/drawLink.h"

namespace {

constexpr uint16_t MOST_CAPTURED = 20;

constinit struct {
    bool captures;
    uint16_t captured;
    bool overflowed;
} self{};

void capture(const PwGc& gc, int x, int y, const char* text) {
    if (self.captures ? self.overflowed : !uiState_CaptureAll()) return;
    x += gc.window->rect.x;
    y += gc.window->rect.y;
    if (disp_IsGlyphFont(gc.font)) {
        char32_t code;
        const TextStatus status =
            baseLib_TextDecodeChar(&code, nullptr, TEXT_CODEC_UTF8, {text, strlen(text)});
        if (status != TEXT_OK) {
            sysErr_Record(185, status);
            return;
        }
        uiCapture_AddGlyph(gc.font, code, x, y);
    } else if (strcmp(text, " ") != 0) {
        uiCapture_AddText(gc.font, text, x, y);
    } else {
        return;
    }
    if (++self.captured >= MOST_CAPTURED) self.overflowed = true;
}

void wedge(const PwGc& gc, int x, int y, int rows, WedgeDirection direction) {
    if (drawLink_IsOn()) return drawLink_SendWedge(gc, x, y, rows, direction);
    for (int row = 0; row < rows; row++) {
        const int reach = (row + 1) / 2;
        Pw_DrawLine(gc, x, y + row, direction == WEDGE_RIGHT ? x + reach : x - reach, y + row);
    }
}

}  // namespace

void draw_Text(const PwGc& gc, int x, int y, const char* text) {
    if (*text == 0) return;
    capture(gc, x, y, text);
    if (drawLink_IsOn()) return drawLink_SendText(gc, x, y, text);
    draw_TextLocal(gc, x, y, text);
}

void draw_TextLocal(const PwGc& gc, int x, int y, const char* text) {
    if (*text == 0) return;
    const TextSource source{text, strlen(text)};
    size_t count;
    if (const TextStatus status = baseLib_TextCharCount(&count, TEXT_CODEC_UTF8, source)) {
        sysErr_Record(133, status);
        return;
    }
    auto* codes = static_cast<char32_t*>(osHeap_Calloc(count + 1, sizeof(char32_t)));
    if (const TextStatus status =
            baseLib_TextDecodeToUcs({codes, count}, nullptr, TEXT_CODEC_UTF8, source)) {
        sysErr_Record(150, status);
    } else {
        Pw_DrawCodes(gc, x, y, codes);
    }
    osHeap_Free(codes);
}

void draw_Codes(const PwGc& gc, int x, int y, const char32_t* codes) {
    const std::span<const char32_t> all(codes, baseLib_UcsLength(codes));
    if (all.empty()) return;
    size_t size;
    if (baseLib_UcsEncodedLength(&size, TEXT_CODEC_UTF8, all) != TEXT_OK) {
        sysErr_Record(97, all.size());
        return;
    }
    auto* text = static_cast<char*>(osHeap_Calloc(size + 1, 1));
    if (const TextStatus status = baseLib_UcsEncode({text, size}, nullptr, TEXT_CODEC_UTF8, all)) {
        sysErr_Record(105, status);
    }
    capture(gc, x, y, text);
    if (drawLink_IsOn()) {
        drawLink_SendText(gc, x, y, text);
    } else {
        Pw_DrawCodes(gc, x, y, codes);
    }
    osHeap_Free(text);
}

void draw_Glyph(const PwGc& gc, int x, int y, char32_t code) {
    if (drawLink_IsOn() && gc.window->batchesGlyphs) return drawLink_AddGlyph(gc, x, y, code);
    const char32_t codes[] = {code, 0};
    draw_Codes(gc, x, y, codes);
}

void draw_BeginGlyphBatch(const PwGc& gc) {
    if (drawLink_IsOn()) drawLink_BeginGlyphBatch(gc);
}

void draw_EndGlyphBatch() {
    if (drawLink_IsOn()) drawLink_SendGlyphBatch();
}

void draw_Rect(const PwGc& gc, int x, int y, int width, int height) {
    if (drawLink_IsOn()) return drawLink_SendRect(gc, x, y, width, height);
    Pw_DrawRect(gc, x, y, width, height);
}

void draw_FillRect(const PwGc& gc, int x, int y, int width, int height) {
    if (drawLink_IsOn()) return drawLink_SendFillRect(gc, x, y, width, height);
    Pw_FillRect(gc, x, y, width, height);
}

void draw_Line(const PwGc& gc, int x1, int y1, int x2, int y2) {
    if (drawLink_IsOn()) return drawLink_SendLine(gc, x1, y1, x2, y2);
    Pw_DrawLine(gc, x1, y1, x2, y2);
}

void draw_Circle(const PwGc& gc, int cx, int cy, int radius) {
    if (drawLink_IsOn()) return drawLink_SendCircle(gc, cx, cy, radius);
    Pw_DrawEllipse(gc, cx, cy, radius, radius, PW_ELLIPSE_OUTLINE);
}

void draw_WedgeRight(const PwGc& gc, int x, int y, int rows) { wedge(gc, x, y, rows, WEDGE_RIGHT); }
void draw_WedgeLeft(const PwGc& gc, int x, int y, int rows) { wedge(gc, x, y, rows, WEDGE_LEFT); }

void draw_CaptureStart() { self = {.captures = true}; }
void draw_CaptureStop() { self.captures = false; }
bool draw_CaptureOverflowed() { return self.overflowed; }
