// The pages that the screen table builds without a handler: a list, and what choosing an item does.
#include <algorithm>

#include "gps/reports/remoteUnits.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/clockMessages.h"
#include "pers/interface/positionMessages.h"
#include "pers/interface/textMessages.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/pages/page.h"
#include "ui/pages/posPage.h"
#include "ui/popups/popup.h"
#include "ui/screens/screenTable.h"

namespace {

template <void (*Choose)(PwWindow* page)>
ScreenAnswer chooses(PwWindow* page, PageRequest request, uint8_t*) {
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    Choose(page);
    return ANSWER_USED;
}

void command(PwWindow* page) { page_SendCommand(page, 0); }
void select(PwWindow* page) { listQuery_SelectCurrent(page_Get(page).query); }

// --- Pairs of CTCSS or DCS

constexpr uint32_t PRESET_APPLY = 0, PRESET_ASK_FOR_CURRENT = 1;

void choosePreset(PwWindow* page) {
    page_SendCommand(page, static_cast<uint32_t>(screen_GetOpenArg(page)));
}

bool onPresetEvent(const PwEvent& event) {
    const auto* notice = page_MessageOf<TonePresetNotice>(event);
    if (!notice) return false;
    PwWindow* page = event.window;
    if (notice->stage == TONE_PRESET_FOR_CURRENT_CHANNEL) {
        page_Get(page).openArg = notice->entry;
        page_OpenList(page, LIST_TONE_PRESETS);
    } else if (notice->stage == TONE_PRESET_CHOSEN) {
        pers_Post(PresetRequest{
            .subject = PRESET_APPLY, .preset = notice->preset, .entry = notice->entry});
        screen_ScheduleRefresh();
    } else if (notice->stage == TONE_PRESET_FOR_CHOSEN_CHANNEL) {
        PwWindow* parent = page->parent;
        screen_Close(page);
        screen_OpenNow(parent, SCREEN_TONE_PRESETS, notice->entry);
    }
    return true;
}

// --- Stored numbers and systems of trunked operation

ScreenAnswer onStoredNumbers(PwWindow* page, PageRequest request, uint8_t*) {
    constexpr uint32_t DIAL = 2;
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
    page_CommandOrBusy(page, DIAL);
    return ANSWER_USED;
}

ScreenAnswer onSystems(PwWindow* page, PageRequest request, uint8_t*) {
    if (!page_Chooses(request)) return ANSWER_NONE;
    command(page);
    return ANSWER_USED;
}

bool page_OnTextAnswer(const PwEvent& event) {
    const auto* notice = page_MessageOf<TextNotice>(event);
    if (!notice || notice->textKind != LIST_TEXT_TO_DIAL) return false;
    const size_t length = std::min<size_t>(notice->text.length, sizeof notice->text.text);
    const bool opened = page_Get(event.window).dialOpen || uiDial_Begin(DIAL_STORED_NUMBER);
    page_Get(event.window).dialOpen = opened;
    if (opened && uiDial_SetDigits(notice->text.text, length)) {
        uiDial_Send();
        screen_ScheduleRefresh();
    } else {
        uiEvt_PostEvent6();
    }
    return true;
}

// --- Other radios' positions, lines and time zones

template <void (*Choose)(uint32_t unitId)>
ScreenAnswer choosesUnit(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    PageRow& arrived = page.rows[page.callbackRow];
    if (request == PAGE_ROW_ARRIVED && arrived.attribute & UNIT_NONE)
        page_SetRowText(arrived, Wording(TEXT_NO_ENTRIES));
    const PageRow& chosen = page_SelectedRow(window);
    if (request == PAGE_ROWS_CHANGED) {
        screen_SetLabelBByScreen(page, page.screenId);
        if (chosen.attribute & UNIT_NONE) screen_SetLabelB(window, LABEL_NONE);
    }
    if (request == PAGE_PAINT)
        page.titleNote = chosen.attribute & UNIT_HAS_ANNOUNCED ? "M" : nullptr;
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    Choose(chosen.extra);
    return ANSWER_USED;
}

bool onPositionEvent(const PwEvent& event) {
    const auto* notice = page_MessageOf<UnitPositionNotice>(event);
    if (!notice || notice->reason != POSITION_SELECTED || !screen_HasFocus(event.window))
        return false;
    if (uiState_CheckA()) {
        screen_OpenNow(nullptr, SCREEN_UNIT_POSITION);
    } else {
        uiReq_Code8();
        uiEvt_RejectWithText(TEXT_NO_POSITION);
    }
    return true;
}

void showLine(PwWindow* page) {
    constexpr ScreenId LINE_STATES{252};
    screen_OpenNow(page, LINE_STATES, page_SelectedRow(page).value);
}

bool onTimeZoneEvent(const PwEvent& event) {
    if (!page_MessageOf<TimeZoneNotice>(event)) return false;
    if (uiSvc_IsClockSet()) {
        popup_ShowText(TEXT_FINISHED);
        page_Close(event.window);
    } else {
        screen_OpenNow(event.window, SCREEN_SET_TIME);
    }
    return true;
}

struct PlainPage {
    ScreenId screen;
    ListType list;
    PageCallback onRequest;
    PwHandler onEvent = nullptr;
};
constexpr PlainPage pages[] = {
    {SCREEN_PRESET_CHANNELS, LIST_PRESET_CHANNELS, chooses<command>, onPresetEvent},
    {SCREEN_TONE_PRESETS, LIST_TONE_PRESETS, chooses<choosePreset>, onPresetEvent},
    {SCREEN_TONE_PRESETS_HERE, LIST_NONE, chooses<choosePreset>, onPresetEvent},
    {SCREEN_STORED_CALLS, LIST_TRUNK_NUMBERS, onStoredNumbers, page_OnTextAnswer},
    {SCREEN_SYSTEMS, LIST_TRUNK_SYSTEMS, onSystems, page_OnTextAnswer},
    {SCREEN_IO_LINES, LIST_IO_LINES, chooses<showLine>},
    {SCREEN_TRACKED_UNITS, LIST_TRACKED_UNITS, choosesUnit<uiMenu_Options383>, onPositionEvent},
    {SCREEN_TIME_ZONES, LIST_TIME_ZONES, chooses<select>, onTimeZoneEvent},
    {SCREEN_HEARD_UNITS, LIST_HEARD_UNITS, choosesUnit<uiReq_Code14>, onPositionEvent},
    {SCREEN_UNTRACKED_UNITS, LIST_UNTRACKED_UNITS, choosesUnit<uiState_PositionSelect>},
};

}  // namespace

void page_OpenDefaultList(PwWindow* page) {
    const ScreenId screen = screen_GetWindowScreenId(page);
    const PlainPage* plain = std::ranges::find(pages, screen, &PlainPage::screen);
    if (plain == std::end(pages)) {
        Pw_WindowDestroy(page);
        return uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    }
    if (screen == SCREEN_TONE_PRESETS_HERE)
        pers_Post(PresetRequest{.subject = PRESET_ASK_FOR_CURRENT});
    screen_SetDescriptorCallback(page, plain->onEvent);
    page_Show(page, PAGE_TITLE_KEPT, TITLE_NONE, plain->list, plain->onRequest);
}
