#include "ui/home/homeRows.h"

#include <algorithm>
#include <cstring>

#include "ui/popups/popup.h"
#include "ui/popups/textWrap.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"

namespace {

constexpr size_t BUFFER_ROWS = 6;
constexpr size_t MOST_LINES = 5;
constexpr int FRAME = 2;  // the line, and a gap inside it
constexpr char DOTS[] = "..";

struct RowBuffer {
    size_t count;
    char rows[BUFFER_ROWS][UI_TEXT_SIZE];
};

struct Block {  // a buffer, laid out
    Font font;
    size_t count;
    char lines[MOST_LINES][POPUP_LINE_SIZE];

    int height() const { return static_cast<int>(count) * disp_GetFontHeight(font); }
};

constinit struct {
    RowBuffer a;
    RowBuffer b;
    RowAttribute attribute;
} self{};

void add(RowBuffer& buffer, const char* text) {
    if (text[strspn(text, " ")] == '\0' || buffer.count == BUFFER_ROWS) return;
    baseLib_StrlcpyUtf8(buffer.rows[buffer.count++], text, UI_TEXT_SIZE);
}

bool holds(const RowBuffer& buffer, const char* text) {
    return std::any_of(buffer.rows, buffer.rows + buffer.count,
                       [=](const char* row) { return strcmp(row, text) == 0; });
}

// What doesn't fit ends in dots, but for a name that has one line: of that the middle goes.
Block wrap(const RowBuffer& buffer, int width, size_t mostLines) {
    Block block{.font = FONT_TEXT};
    mostLines = std::min(mostLines, MOST_LINES);
    for (size_t i = 0; i < buffer.count && block.count < mostLines; i++) {
        const char* text = buffer.rows[i];
        const std::span room(block.lines + block.count, mostLines - block.count);
        const WrappedText wrapped = text_WrapStart(text, FONT_TEXT, width, room);
        block.count += wrapped.lines;
        if (wrapped.complete) continue;
        char* last = room.back();
        if (mostLines == 1) {
            baseLib_StrlcpyUtf8(last, text, POPUP_LINE_SIZE);
            continue;
        }
        last[disp_FitChars(FONT_TEXT, width - disp_MeasureTextExtent(FONT_TEXT, DOTS), last)] = 0;
        baseLib_StrlcatUtf8(last, DOTS, POPUP_LINE_SIZE);
    }
    return block;
}

Block enlarge(const RowBuffer& buffer, int width, int height) {
    if (buffer.count == 1 && !strchr(buffer.rows[0], '\n')) {
        for (const Font font : {FONT_LARGE, FONT_MEDIUM}) {
            if (disp_MeasureTextExtent(font, buffer.rows[0]) > width) continue;
            if (disp_GetFontHeight(font) > height) continue;
            Block block{.font = font, .count = 1};
            baseLib_StrlcpyUtf8(block.lines[0], buffer.rows[0], POPUP_LINE_SIZE);
            return block;
        }
    }
    return wrap(buffer, width, height / disp_GetFontHeight(FONT_TEXT));
}

int drawBlock(PwGc& gc, int y, const Block& block) {
    gc.font = block.font;
    for (size_t i = 0; i < block.count; i++, y += disp_GetFontHeight(block.font)) {
        widget_DrawCentred(gc, y, block.lines[i]);
    }
    return y;
}

}  // namespace

void widget_ResetRows() {
    widget_ClearRowBufferA();
    widget_ClearRowBufferB();
}
void widget_ClearRowBufferA() {
    self.a.count = 0;
    self.attribute = ROW_MAIN;
}
void widget_ClearRowBufferB() { self.b.count = 0; }
void widget_AddRowA(const char* text) { add(self.a, text); }
void widget_AddRowB(const char* text) { add(self.b, text); }

void widget_SetRowA(const char* text, RowAttribute attribute) {
    self.a.count = 0;
    self.attribute = attribute;
    add(self.a, text);
}
void widget_SetRowB(const char* text) {
    self.b.count = 0;
    add(self.b, text);
}
void widget_SetSingleTextRow(UiText text, RowAttribute attribute) {
    widget_SetRowA(Wording(text), attribute);
}
void widget_SetRowBText(UiText text) { widget_SetRowB(Wording(text)); }

bool widget_RowsHold(const char* text) { return holds(self.a, text) || holds(self.b, text); }

void widget_DrawRows(PwGc& gc, bool framed) {
    const PwRect area = widget_RowArea(gc.window);
    const int inset = framed ? FRAME : 0;
    const int width = area.width - 2 * inset;
    const int height = area.height - 2 * inset;
    const int line = disp_GetFontHeight(FONT_TEXT);

    const bool mainIsA = self.attribute == ROW_MAIN ? self.a.count != 0 : self.b.count == 0;
    const RowBuffer& main = mainIsA ? self.a : self.b;
    const size_t mostSmall = mainIsA ? std::max(height / line - 1, 0) : 1;
    const Block small = wrap(mainIsA ? self.b : self.a, width, mostSmall);
    const Block large = enlarge(main, width, height - small.height());

    const int spare = height - small.height() - large.height();
    const int gap = small.count != 0 ? std::min(spare, line / 5) : 0;
    const bool smallFirst = !mainIsA && self.attribute == ROW_CAPTION;
    const int y = drawBlock(gc, area.y + inset + (spare - gap) / 2, smallFirst ? small : large);
    drawBlock(gc, y + gap, smallFirst ? large : small);
    if (framed) draw_Rect(gc, area.x, area.y, area.width, area.height);
}
