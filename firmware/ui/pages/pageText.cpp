#include "ui/pages/pageText.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "ui/screens/widgets.h"
#include "ui/window/draw.h"
#include "ui/window/icons.h"

namespace {

constexpr uint32_t CURSOR_SHOWN_MS = 150, CURSOR_HIDDEN_MS = 2000;

constinit struct {
    SoftTimer* blink;
    bool cursorShown;
    bool blinkReset;
} self{};

bool blinks() {
    if (!self.blink)
        self.blink = osTimer_CreateEventForTask(SIGNAL_REDRAW_PAGE, TASK_ID_UIMMI_ENGINE);
    const bool reset = std::exchange(self.blinkReset, false);
    if (reset || !osTimer_IsRunning(self.blink)) {
        self.cursorShown = reset || !self.cursorShown;
        osTimer_Start(self.blink, self.cursorShown ? CURSOR_SHOWN_MS : CURSOR_HIDDEN_MS);
    }
    return self.cursorShown;
}

// A block on the character that the next key would have to match.
void drawCursor(PwGc& gc, int y, const ScreenPage& page) {
    const char* text = page.rows[page.selRow].text.text;
    const TextSource source{text, strlen(text)};
    int x = 2 * disp_Profile().margin;
    size_t position = 0;
    char32_t code = ' ';
    for (size_t column = 0; column <= page.query.searchLength; column++) {
        if (column != 0) x += disp_GetCharWidth(FONT_TEXT, code);
        const bool decoded =
            position < source.size &&
            baseLib_TextDecodeChar(&code, &position, TEXT_CODEC_UTF8, source) == TEXT_OK;
        if (!decoded || code < ' ') code = ' ';
    }
    gc.colour = page.colourA;
    draw_FillRect(gc, x, y, disp_GetCharWidth(FONT_TEXT, code), disp_GetFontHeight(FONT_TEXT));
    disp_SetElementColour(gc, FONT_TEXT, page.colourB);
    draw_Glyph(gc, x, y, code);
}

// It stands at the right end of the first, if there is room and nothing else.
void placeSecondLine(PwGc& gc, char* text) {
    constexpr int GAP = 12;
    char* end = strchr(text, '\n');
    if (!end) return;
    *end = ' ';
    if (strchr(end, WIDGET_RIGHT_PART)) return;
    gc.font = FONT_TEXT;
    const bool fits =
        !strchr(end, '\n') && disp_MeasureText(gc, text) + GAP <= gc.window->rect.width;
    *end = fits ? WIDGET_RIGHT_PART : '\0';
}

}  // namespace

uint8_t pageText_VisibleLines() {
    return static_cast<uint8_t>(std::min<int>(disp_Profile().visibleLines, LIST_MOST_ROWS));
}

void pageText_Paint(PwGc& gc, const ScreenPage& page) {
    const int step = disp_GetFontHeight(FONT_TEXT) + disp_Profile().rowGap;
    int y = widget_RowArea(gc.window).y;
    for (size_t i = 0; page.hasRows && i <= page.lastRow; i++, y += step) {
        const PageRow& row = page.rows[i];
        char text[sizeof row.text.text];
        uiText_Copy(text, row.text.text);
        placeSecondLine(gc, text);
        const char32_t mark = row.flags & LIST_ROW_MARKED ? char32_t{ICON_CHOSEN} : 0;
        widget_DrawListLine(gc, y, text, i == page.selRow, mark);
        if (i == page.selRow && page.query.searchLength != 0 && blinks()) drawCursor(gc, y, page);
    }
}

void pageText_ResetBlink() { self.blinkReset = true; }
