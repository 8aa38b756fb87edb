// The clock, and the screen on which it is set. Both are in local time.
#include <algorithm>

#include "hal/board/rtc.h"
#include "pers/interface/clockMessages.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/pages/page.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr uint32_t ASKS_EVERY_MS = 500;
constexpr int FIRST_YEAR = 100;  // 2000, as the library counts
constexpr size_t DIGITS = 10;    // hhmm ddmmyy
constexpr size_t FIRST_OF_DATE = 4;

constinit struct {
    char digits[DIGITS + 1];
    size_t typed;
} self{};

tm later(const tm& calendar, int minutes) {
    return rtc_CalendarOf(rtc_SecondsOf(calendar) + minutes * 60);
}

void writeLine(PwWindow* popup, size_t index, const char* format,
               std::initializer_list<TextArgument> values) {
    uiText_Format(popup_GetRecord(popup).lines[index], POPUP_LINE_SIZE, format, values);
}

// --- Showing

bool takeTime(const PwEvent& event) {
    const auto* clock = page_MessageOf<ClockNotice>(event);
    if (clock == nullptr) return false;
    popup_ClearLines(event.window);
    if (clock->valid) {
        const tm now = uiState_LocalTime(clock->date, clock->time);
        writeLine(event.window, 0, "%02d:%02d:%02d", {now.tm_hour, now.tm_min, now.tm_sec});
        writeLine(event.window, 1, "%02d.%02d.%d",
                  {now.tm_mday, now.tm_mon + 1, now.tm_year + 1900});
    } else {
        popup_SetLine(event.window, 0, Wording(TEXT_CLOCK_NOT_SET));
    }
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer onClockEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_TIMER || event == POPUP_FOCUS) pers_Post(ClockQuery{});
    if (event != POPUP_RIGHT_KEY) return valuePopup_OnEvent(popup, event, levels);
    screen_OpenNow(popup, SCREEN_SET_TIME);
    return popup_Answer(ANSWER_QUIET, levels, 0);
}

// --- Setting

void showDigits(PwWindow* popup) {
    std::fill(self.digits + self.typed, self.digits + DIGITS, '-');
    const char* d = self.digits;
    char time[] = {d[0], d[1], ':', d[2], d[3], 0};
    char date[] = {d[4], d[5], '.', d[6], d[7], '.', '2', '0', d[8], d[9], 0};
    writeLine(popup, 0, "%s\x12%s", {Wording(TEXT_TIME_OF_DAY).text, time});
    writeLine(popup, 1, "%s\x12%s", {Wording(TEXT_DATE).text, date});
    screen_SetLabelA(popup, self.typed != 0 ? LABEL_CLEAR : LABEL_CANCEL);
    screen_SetLabelB(popup, self.typed == DIGITS ? LABEL_SAVE : LABEL_NONE);
}

bool setClock() {
    const auto pair = [](size_t at) {
        return (self.digits[at] - '0') * 10 + self.digits[at + 1] - '0';
    };
    tm local{};
    local.tm_hour = pair(0);
    local.tm_min = pair(2);
    local.tm_mday = pair(FIRST_OF_DATE);
    local.tm_mon = pair(FIRST_OF_DATE + 2) - 1;
    local.tm_year = pair(FIRST_OF_DATE + 4) + FIRST_YEAR;
    if (local.tm_mon < 0 || local.tm_mon > 11 || local.tm_min > 59 || local.tm_hour > 23)
        return false;
    const tm utc = later(local, -uiState_ZoneMinutes());
    if (later(local, 0).tm_mday != local.tm_mday || utc.tm_year < FIRST_YEAR) return false;
    pers_Post(
        ClockSet{.part = CLOCK_TIME_AND_DATE,
                 .time = {static_cast<uint8_t>(utc.tm_hour), static_cast<uint8_t>(utc.tm_min), 0},
                 .date = {static_cast<uint8_t>(utc.tm_mday), static_cast<uint8_t>(utc.tm_mon + 1),
                          static_cast<uint16_t>(utc.tm_year - FIRST_YEAR)}});
    return true;
}

bool takeDigit(const PwEvent& event) {
    if (const auto* answer = page_MessageOf<ClockSetAnswer>(event)) {
        if (answer->done) screen_Close(event.window);
        if (!answer->done) uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
        return true;
    }
    const char digit = event.kind == PW_EVENT_KEY ? key_ToDigit(widget_Mask25(event.value)) : 0;
    if (digit < '0' || digit > '9') return false;
    if (self.typed == DIGITS) {
        uiEvt_PostEvent6();
        return true;
    }
    self.digits[self.typed++] = digit;
    uiEvt_PostEvent5();
    showDigits(event.window);
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer onSettingEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY && self.typed != 0) {
        self.typed--;
        showDigits(popup);
        screen_Redraw(popup);
        return popup_Answer(ANSWER_USED, levels, 0);
    }
    if (event != POPUP_RIGHT_KEY || self.typed != DIGITS)
        return valuePopup_OnEvent(popup, event, levels);
    const bool exists = setClock();
    if (!exists) popup_ShowText(TEXT_NO_SUCH_TIME);
    return popup_Answer(exists ? ANSWER_USED : ANSWER_REFUSED, levels, 0);
}

}  // namespace

PwWindow* clockScreen_Create(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    const bool sets = screen != SCREEN_CLOCK;
    PwWindow* popup =
        valuePopup_Create(parent, screen, unit, POPUP_TITLED, sets ? takeDigit : takeTime);
    PopupRecord& record = popup_GetRecord(popup);
    screen_GetMenuLabel(SCREEN_CLOCK, record.heading, sizeof record.heading);
    if (sets) {
        self.typed = 0;
        showDigits(popup);
    } else {
        screen_SetLabelB(popup, LABEL_CHANGE);
        popup_SetTimeoutValue(popup, ASKS_EVERY_MS);
    }
    popup_SetCallback(popup, sets ? onSettingEvent : onClockEvent);
    return nullptr;
}
