// A page's window on its list: the answers of PERS move and fill it, and the keypad narrows it.
#include <algorithm>
#include <string_view>
#include <utility>

#include "ui/engine/uiEvents.h"
#include "ui/pages/page.h"
#include "ui/pages/pageText.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

constinit struct {
    ListDirection firstMove;
    bool fillsAgain;  // that move comes between the lines and those before them
} self{};

void reread(ScreenPage& page, bool feedback) {
    listQuery_Reread(page.query, pageText_VisibleLines(), feedback);
}

void dropSearchKey(ListQuery& query) { query.searchText[--query.searchLength] = '\0'; }

// A menu is for the row that it was opened over: it closes when another one takes that place.
void closeMenuOfRow(const PwWindow* page) {
    PwWindow* above = screen_GetTopWindow();
    while (above && above->parent != page) {
        if (screen_GetWindowKind(above) != SCREEN_KIND_POPUP) return;
        above = above->parent;
    }
    if (above && screen_GetWindowKind(above) == SCREEN_KIND_MENU) screen_Close(above);
}

std::string_view nameOf(const PageRow& row) {
    const std::string_view text = row.text.text;
    return text.substr(0, text.find(WIDGET_RIGHT_PART));
}

void onNoRows(PwWindow* window) {
    ScreenPage& page = page_Get(window);
    if (!page.hasRows) {
        if (page.beepOnEmpty) uiEvt_PostEvent6();
        popup_ShowText(page.emptyTextId);
    } else if (page.query.searchLength != 0) {
        uiEvt_PostEvent6();
        dropSearchKey(page.query);
        return reread(page, false);
    }
    widget_StopWaitTimer();
    closeMenuOfRow(window);
    page_Close(window);
}

// The cursor goes to the window's edge; from there the rows move under it.
void moveWindow(ScreenPage& page, int moved) {
    const std::span rows(page.rows, page.lastRow + 1u);
    for (; moved > 0; moved--) {
        if (page.selRow < page.lastRow) {
            page.selRow++;
        } else {
            *std::shift_left(rows.begin(), rows.end(), 1) = {};
        }
    }
    for (; moved < 0; moved++) {
        if (page.selRow > 0) {
            page.selRow--;
        } else {
            std::shift_right(rows.begin(), rows.end(), 1);
            rows[0] = {};
        }
    }
}

void page_FillRows(PwWindow* window, const ListReadAnswer& answer, int count) {
    ScreenPage& page = page_Get(window);
    const int first =
        answer.pageMode == LIST_ROWS_UP_TO_CURSOR ? page.selRow + 1 - count : page.selRow;
    for (int slot = std::max(first, 0); slot < first + count && slot <= page.lastRow; slot++) {
        PageRow& row = page.rows[slot] = answer.rows[slot - first];
        row.text.text[sizeof row.text.text - 1] = '\0';
        page.callbackRow = static_cast<uint8_t>(slot);
        page_Ask(window, PAGE_ROW_ARRIVED);
    }
}

// A list that opens near its end would leave lines empty: those before the cursor are fetched.
void fillFromAbove(ScreenPage& page) {
    if (page.query.wrap) return;  // it goes on with its first lines
    const std::span rows(page.rows, page.lastRow + 1u);
    const auto end =
        std::ranges::find_if(rows, [](const PageRow& row) { return row.flags & LIST_ROW_LAST; });
    if (end == rows.end() || (rows[0].flags & LIST_ROW_FIRST)) return;
    const int missing = static_cast<int>(rows.end() - end) - 1;
    const int wanted = std::min(page.selRow + missing + 1, int{LIST_MOST_ROWS});
    if (wanted <= page.selRow + 1) return;
    listQuery_Read(page.query, static_cast<uint16_t>(wanted), DIRECTION_NONE, 0,
                   LIST_ROWS_UP_TO_CURSOR);
}

}  // namespace

void page_SetReadMove(ListDirection move) { self.firstMove = move; }

bool page_OnListOpened(PwWindow* window, const ListOpenAnswer& answer) {
    ScreenPage& page = page_Get(window);
    if (!listQuery_IsAnswerTo(page.query, answer)) return false;
    const ListDirection move = std::exchange(self.firstMove, DIRECTION_NONE);
    if (!listQuery_TakeAnswer(page.query, answer)) {
        page_Close(window);
        uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
        return true;
    }
    page.listInfoA = answer.listValue;
    page.listInfoB = answer.currentIndex;
    listQuery_Read(page.query, pageText_VisibleLines(), DIRECTION_NONE, 0);
    self.fillsAgain = move != DIRECTION_NONE;
    if (move != DIRECTION_NONE) {
        listQuery_EndRead(page.query);
        listQuery_Read(page.query, 1, move, 1);
    }
    if (page_Ask(window, PAGE_LIST_OPENED) == ANSWER_SPECIAL) page_Close(window);
    return true;
}

bool page_OnRows(PwWindow* window, const ListReadAnswer& answer) {
    ScreenPage& page = page_Get(window);
    if (answer.slot != page.query.slot || answer.slot == LIST_NO_SLOT) return false;
    listQuery_EndRead(page.query);
    const int count = std::min(answer.rowCount, LIST_MOST_ROWS);
    if (count == 0) {
        onNoRows(window);
        return true;
    }

    // The first rows belong to the key that has opened the page, as in screen_OpenForKey.
    const bool isKnown = !page.hasRows && screen_HasFocus(window) && screen_Shows(UI_KEY_UP);
    const PageRow former = page_SelectedRow(window);
    const bool anew = !page.hasRows || answer.restart;
    page.firstAnswer = !std::exchange(page.hasRows, true);
    if (page.firstAnswer) page.multiRow = count > 1;
    if (anew) {
        const int visible = pageText_VisibleLines();
        page.lastRow =
            static_cast<uint8_t>((page.query.wrap ? std::min(count, visible) : visible) - 1);
        page.selRow = 0;
        std::ranges::fill(page.rows, PageRow{});
    } else if (answer.pageMode == LIST_ROWS_UP_TO_CURSOR && page.selRow < count - 1) {
        const int more = std::min<int>(count - 1, page.lastRow) - page.selRow;
        std::shift_right(page.rows, page.rows + page.lastRow + 1, more);
        page.selRow = static_cast<uint8_t>(page.selRow + more);
    } else if (page.lastRow != 0) {
        moveWindow(page, answer.moved);
    }
    page.position = static_cast<int16_t>(page.position + answer.moved);
    pageText_ResetBlink();
    page_FillRows(window, answer, count);
    if (nameOf(page_SelectedRow(window)) != nameOf(former)) {
        closeMenuOfRow(window);
        // No key has asked for these rows.
        if (!answer.feedback && !page.firstAnswer) screen_MarkNews(window);
    }
    if (page_Ask(window, PAGE_ROWS_CHANGED) == ANSWER_SPECIAL || window->destroyed) return true;
    screen_Redraw(window);
    if (isKnown) screen_NoteShown();

    const bool atEnd = answer.move != 0 && answer.moved == 0;
    if (answer.feedback) uiEvt_Post(EVENT_START, atEnd ? EVENT_END_OF_LIST : EVENT_KEY_USED);
    if (atEnd) widget_StopWaitTimer();
    if (answer.restart) page_RestartTimeout(window);
    if (page.query.rereadPending) reread(page, false);
    const bool isFill = answer.pageMode == LIST_ROWS_UP_TO_CURSOR;
    if (anew || (isFill && std::exchange(self.fillsAgain, false))) fillFromAbove(page);
    return true;
}

bool page_OnListChanged(PwWindow* window, const ListChangedNotice& notice) {
    ScreenPage& page = page_Get(window);
    if (notice.slot != page.query.slot) return false;
    page.query.searchLength = 0;
    page.query.searchText[0] = '\0';
    reread(page, false);
    return true;
}

bool page_SearchKey(PwWindow* window, UiKey key) {
    ScreenPage& page = page_Get(window);
    ListQuery& query = page.query;
    const bool erases = key == UI_KEY_LEFT && query.searchLength != 0;
    if (!query.searchFlag || !page.hasRows || (!erases && (key < UI_KEY_0 || key > UI_KEY_9)))
        return false;
    if (erases) {
        dropSearchKey(query);
    } else if (query.searchLength + 1u < sizeof query.searchText) {
        query.searchText[query.searchLength++] = static_cast<char>('0' + (key - UI_KEY_0));
        query.searchText[query.searchLength] = '\0';
    } else {
        uiEvt_PostEvent6();
        return true;
    }
    query.matchMode = LIST_MATCH_KEYPAD;
    reread(page, true);
    return true;
}

void page_SetRowText(PageRow& row, const char* text, const char* rightPart) {
    char line[sizeof row.text.text];
    baseLib_StrlcpyUtf8(line, text, rightPart ? sizeof line - 16 : sizeof line);
    if (rightPart && rightPart[0] != '\0') {
        constexpr char SPLIT[] = {WIDGET_RIGHT_PART, '\0'};
        baseLib_StrlcatUtf8(line, SPLIT, sizeof line);
        baseLib_StrlcatUtf8(line, rightPart, sizeof line);
    }
    row.text.set(line);
}
