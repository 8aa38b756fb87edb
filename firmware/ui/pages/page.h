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
    bool leftIsDown;  // pressed here, not on the screen before

    bool timedOut;
    bool timeoutSelect;
    uint32_t timeoutMs;
    SoftTimer* timer;

    uint32_t listInfoA;
    uint32_t listInfoB;
    bool listPending;  // PERS has said that it takes a while
    bool busy;         // a command waits for the end of a call
    UiText emptyTextId;
    bool beepOnEmpty;
    bool titleMark;
    const char* titleNote;  // at the title's right end; null: nothing
    bool closeOnFocus;
    ScreenLabel searchLabel;
    PageCallback onRequest;
    ListQuery query;
    PageRow rows[PAGE_ROWS];
    uint8_t callbackRow;
};

// The two steps of SCREEN_KIND_PAGE.
PwWindow* page_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
void page_OpenDefaultList(PwWindow* page);
enum PageTitle : uint32_t { PAGE_TITLE_KEPT, PAGE_TITLE_OF_MENU, PAGE_TITLE_GIVEN };
// A page that waits for PERS's word on the channel opens its list on PAGE_MODE_CONFIRMED.
void page_Show(PwWindow* page, PageTitle mode, ShortText title, ListType list,
               PageCallback callback);
void page_OpenList(PwWindow* page, ListType list);  // with the page's argument and channel
void page_Reopen(PwWindow* page);  // the cursor goes to what the radio has chosen meanwhile
void page_Close(PwWindow* page);   // now, or when it is no longer covered
ScreenPage& page_Get(const PwWindow* page);
const PageRow& page_SelectedRow(const PwWindow* page);
bool page_Chooses(PageRequest request);  // the right soft key; on a trunked system the talk key too
void page_SetRowText(PageRow& row, const char* text, const char* rightPart = nullptr);

template <class Message>
const Message* page_MessageOf(const PwEvent& event) {  // null: the event is something else
    const bool is = event.kind == PW_EVENT_MESSAGE && event.message->id == Message::ID &&
                    event.message->length >= sizeof(Message);
    return is ? static_cast<const Message*>(event.message) : nullptr;
}

// What a page is about, for its question to PERS.
enum PageSubject : uint32_t {
    PAGE_OF_STORED_CALLS = 0,
    PAGE_OF_TEXTS = 2,
    PAGE_OF_TEAMS,
    PAGE_OF_DIRECTORY,
    PAGE_OF_USER_DIRECTORY,
    PAGE_OF_UNIT_CALLS,
    PAGE_OF_STATUSES,
    PAGE_OF_SERVICES,
    PAGE_OF_GROUPS,
};
// False: it can't be shown during this call; the user has been told, and the page is gone.
[[nodiscard]] bool page_EnsureMode(PwWindow* page, PageSubject subject, uint32_t argument);

void page_SetTimeout(PwWindow* page, uint32_t ms);  // after the last key; 0: none
void page_SendCommand(PwWindow* page, uint32_t command);
void page_CommandOrBusy(PwWindow* page, uint32_t command);  // first ends the call, if there is one

// The next list that opens begins with this move.
void page_SetReadMove(ListDirection move);
void selPage_LoadMainListTimeout();
uint8_t selPage_LastNumber();  // the status that the user has chosen

// For page.cpp: the list's answers and the keypad's search. False: not this page's.
bool page_OnListOpened(PwWindow* page, const ListOpenAnswer& answer);
bool page_OnRows(PwWindow* page, const ListReadAnswer& answer);
bool page_OnListChanged(PwWindow* page, const ListChangedNotice& notice);
bool page_SearchKey(PwWindow* page, UiKey key);
ScreenAnswer page_Ask(PwWindow* page, PageRequest request);  // without a tone, and nothing closes
void page_RestartTimeout(PwWindow* page);
