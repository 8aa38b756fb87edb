// Pages (page_): a title, some rows of a list that PERS keeps, and two soft keys. A callback gives
// each page what is special about it.
#pragma once
#include "platform/osTimer.h"
#include "ui/pages/listQuery.h"
#include "ui/screens/screen.h"

enum PageRequest : uint32_t {
    PAGE_LEFT_KEY,
    PAGE_RIGHT_KEY,
    PAGE_TALK_KEY,
    PAGE_SCREEN_TIMEOUT,
    PAGE_TIMEOUT,
    PAGE_UP_KEY,
    PAGE_DOWN_KEY,
    PAGE_MODE_CONFIRMED,
    PAGE_ROWS_CHANGED,
    PAGE_ROW_ARRIVED,
    PAGE_DESTROYED,
    PAGE_ESCAPE,
    PAGE_LIST_OPENED,
    PAGE_FOCUS,
    PAGE_PAINT,
};
constexpr ScreenAnswer ANSWER_SPECIAL{4};  // what it means depends on the request
using PageCallback = ScreenAnswer (*)(PwWindow* page, PageRequest request, uint8_t* levels);

using PageRow = ListRow;
constexpr size_t PAGE_ROWS = 6;

struct ScreenPage : ScreenDescriptor {
    uint8_t firstRow;
    uint8_t lastRow;
    uint8_t selRow;
    int16_t position;  // moves since it was opened
    bool hasRows;
    bool multiRow;
    bool firstAnswer;
    bool dialOpen;

    bool escapePending;  // the key waits until the selection is answered
    uint32_t pendingKey;
    bool holdEscape;

    bool timedOut;
    bool timeoutSelect;
    uint32_t timeoutMs;
    SoftTimer* timer;

    uint32_t listInfoA;
    uint32_t listInfoB;
    bool busy;  // a command waits for the end of a call
    UiText emptyTextId;
    bool beepOnEmpty;
    bool titleMark;
    bool closeOnFocus;
    ScreenLabel searchLabel;
    PageCallback onRequest;
    ListQuery query;
    PageRow rows[PAGE_ROWS];
    uint8_t callbackRow;
    PwWindow* textArea;
};

// The two steps of SCREEN_KIND_PAGE.
PwWindow* page_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
void page_OpenDefaultList(PwWindow* page);
enum PageTitle : uint32_t { PAGE_TITLE_KEPT, PAGE_TITLE_OF_MENU, PAGE_TITLE_GIVEN };
void page_Show(PwWindow* page, PageTitle mode, ShortText title, ListType list,
               PageCallback callback);

// The next list that opens begins with this move.
void page_SetReadMove(ListDirection move);
void selPage_LoadMainListTimeout();
uint8_t selPage_LastNumber();  // the status that the user has chosen
