#include "ui/entry/textArea.h"

#include <algorithm>

#include "ui/screens/screen.h"
#include "ui/window/draw.h"

namespace {

constexpr size_t MOST_IN_A_LINE = 64;
constexpr int CURSOR_GAP = 2;  // it stands between two characters, not in one of them
constexpr char MORE[] = "...";

bool isBreak(char32_t code) { return code == '\n' || code == '\r'; }

// Where the line that begins there ends: behind its last blank, if a word would cross the edge.
size_t textArea_WrapLine(std::u32string_view text, size_t begin, Font font, int room) {
    size_t afterBlank = 0;
    for (size_t at = begin; at < text.size(); at++) {
        if (isBreak(text[at])) return at + 1;
        room -= disp_GetCharWidth(font, text[at]);
        if (text[at] == ' ') afterBlank = at + 1;
        if (at != begin && (room < 0 || at - begin == MOST_IN_A_LINE))
            return afterBlank != 0 ? afterBlank : at;
    }
    return text.size();
}

struct Page {
    size_t starts[SCREEN_MOST_ROWS + 1];  // and the end of the last line
    size_t lines;
    size_t end() const { return starts[lines]; }
};

Page pageAt(const PwGc& gc, std::u32string_view text, size_t firstLine, size_t visible) {
    const int room = gc.window->rect.width - 2 * disp_Profile().margin - CURSOR_GAP;
    const int mark = disp_MeasureText(gc, MORE);
    Page page{};
    for (size_t i = 0; i < firstLine; i++)
        page.starts[0] = textArea_WrapLine(text, page.starts[0], gc.font, room);
    do {
        const size_t begin = page.end();
        const int width = room - (page.lines == 0 && firstLine != 0 ? mark : 0);
        size_t end = textArea_WrapLine(text, begin, gc.font, width);
        if (page.lines + 1 == visible && end < text.size())
            end = textArea_WrapLine(text, begin, gc.font, width - mark);
        page.starts[++page.lines] = end;
    } while (page.lines < visible && page.end() < text.size());
    return page;
}

int drawPart(const PwGc& gc, int x, int y, std::u32string_view part) {
    char32_t codes[MOST_IN_A_LINE + 2]{};
    std::ranges::copy_if(part, codes, [](char32_t code) { return !isBreak(code); });
    draw_Codes(gc, x, y, codes);
    for (const char32_t* code = codes; *code != 0; code++) x += disp_GetCharWidth(gc.font, *code);
    return x;
}

int drawWithCursor(const PwGc& gc, int x, int y, std::u32string_view line, size_t cursor,
                   const TextAreaView& view) {
    const int height = disp_GetFontHeight(gc.font);
    x = drawPart(gc, x, y, line.substr(0, cursor));
    if (!view.overwrites) {
        if (view.cursorShown) draw_Line(gc, x, y, x, y + height - 1);
        return drawPart(gc, x + CURSOR_GAP, y, line.substr(cursor));
    }
    const int end = drawPart(gc, x, y, line.substr(cursor));
    if (!view.cursorShown) return end;
    PwGc inverted = gc;
    inverted.colour = view.background;
    draw_FillRect(gc, x, y, disp_GetCharWidth(gc.font, ' '), height);
    drawPart(inverted, x, y, line.substr(cursor, 1));
    return end;
}

}  // namespace

void textArea_Paint(PwGc& gc, const TextAreaView& view, size_t* firstLine) {
    const size_t visible =
        std::clamp<size_t>(list_RowsThatFit(gc.window, gc.font, 0), 1, SCREEN_MOST_ROWS);
    const auto pageNow = [&] { return pageAt(gc, view.text, *firstLine, visible); };
    const auto isLast = [&](const Page& page) { return page.end() == view.text.size(); };
    while (*firstLine != 0 && view.cursor <= pageNow().starts[0]) --*firstLine;
    while (view.cursor >= pageNow().end() && !isLast(pageNow())) ++*firstLine;

    const Page page = pageNow();
    const int pitch = disp_GetFontHeight(gc.font) + disp_Profile().rowGap;
    int y = 0;
    screen_FillBackground(gc, view.background);
    for (size_t i = 0; i < page.lines; i++, y += pitch) {
        const size_t begin = page.starts[i], end = page.starts[i + 1];
        const std::u32string_view line = view.text.substr(begin, end - begin);
        int x = disp_Profile().margin;
        if (i == 0 && *firstLine != 0) x = drawPart(gc, x, y, U"...");
        const bool endsText = end == view.text.size();
        const bool hasCursor =
            view.hasCursor && view.cursor >= begin && (view.cursor < end || endsText);
        x = hasCursor ? drawWithCursor(gc, x, y, line, view.cursor - begin, view)
                      : drawPart(gc, x, y, line);
        const int edge = gc.window->rect.width - disp_MeasureText(gc, MORE);
        if (i + 1 == page.lines && !endsText) draw_Text(gc, std::min(x, edge), y, MORE);
    }
}
