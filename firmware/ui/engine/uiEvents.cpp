#include "ui/engine/uiEvents.h"

#include <algorithm>
#include <utility>

#include "cp/audio/alertTones.h"
#include "pers/interface/audioMessages.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

enum Tone : uint8_t {  // of table alertTone; the first five repeat until they are stopped
    TONE_RING = 48,
    TONE_EMERGENCY_RING = 49,
    TONE_TEXT_ALERT = 53,
    TONE_LONE_WORKER = 54,
    TONE_RINGS_THERE = 55,
    TONE_KEY = 101,
    TONE_KEY_REFUSED,
    TONE_END_OF_LIST,
    TONE_WARNING,
    TONE_NOTICE,
    TONE_FAILED,
    TONE_ON,
    TONE_OFF,
    TONE_ATTENTION,
    TONE_CALL_COMES,
    TONE_EMERGENCY,
    TONE_BUSY,
};

struct EventRow {
    MmiEvent event;
    Tone tone;
};
constexpr EventRow events[] = {
    {EVENT_KEY_USED, TONE_KEY},
    {EVENT_REFUSED, TONE_KEY_REFUSED},
    {EVENT_END_OF_LIST, TONE_END_OF_LIST},
    {EVENT_WARNING, TONE_WARNING},
    {EVENT_ENTRY_WRONG, TONE_FAILED},
    {EVENT_LONE_WORKER, TONE_LONE_WORKER},
    {EVENT_TEXT_ALERT, TONE_TEXT_ALERT},
    {EVENT_NOTICE, TONE_NOTICE},
    {EVENT_FAILED, TONE_FAILED},
    {EVENT_NOT_NOW, TONE_BUSY},
    {EVENT_OWN_NAME, TONE_ATTENTION},
    {EVENT_SWITCHED_OFF, TONE_OFF},
    {EVENT_SWITCHED_ON, TONE_ON},
    {EVENT_TALK_TIME_ENDS, TONE_ATTENTION},
    {EVENT_CONNECTED, TONE_ON},
    {EVENT_CONNECTED_AGAIN, TONE_ON},
    {EVENT_CALL_COMES, TONE_CALL_COMES},
    {EVENT_RINGS, TONE_RING},
    {EVENT_CALL_ENDS_SOON, TONE_ATTENTION},
    {EVENT_QUEUED, TONE_ATTENTION},
    {EVENT_CALLING, TONE_KEY},
    {EVENT_CALL_FAILED, TONE_FAILED},
    {EVENT_SYSTEM_BUSY, TONE_BUSY},
    {EVENT_CALL_CANCELLED, TONE_OFF},
    {EVENT_CALL_NOT_ALLOWED, TONE_WARNING},
    {EVENT_UNREACHABLE, TONE_FAILED},
    {EVENT_CALL_ENDED, TONE_OFF},
    {EVENT_RINGS_THERE, TONE_RINGS_THERE},
    {EVENT_ACCEPTED, TONE_NOTICE},
    {EVENT_REQUEST_DONE, TONE_ON},
    {EVENT_POWER_INDICATION, TONE_ATTENTION},
    {EVENT_EMERGENCY, TONE_EMERGENCY},
    {EVENT_DISMISSED, TONE_KEY},
    {EVENT_POSITION, TONE_KEY},
    {EVENT_EMERGENCY_COMES, TONE_EMERGENCY},
    {EVENT_EMERGENCY_RINGS, TONE_EMERGENCY_RING},
    {EVENT_ATTENTION, TONE_ATTENTION},
    {EVENT_EMERGENCY_GROUP_COMES, TONE_EMERGENCY},
    {EVENT_EMERGENCY_GROUP_RINGS, TONE_EMERGENCY_RING},
    {EVENT_PRIORITY_GROUP_COMES, TONE_CALL_COMES},
    {EVENT_PRIORITY_CALL_COMES, TONE_CALL_COMES},
    {EVENT_PRIORITY_RINGS, TONE_RING},
    {EVENT_GROUP_CALL_COMES, TONE_CALL_COMES},
    {EVENT_PLAIN_CALL_COMES, TONE_CALL_COMES},
};
static_assert(table_IsSortedBy(&EventRow::event, events));

constinit struct {
    MmiEvent current = EVENT_NONE;  // the indication that runs
    uint64_t indicators;            // a bit for each
} self{};

uint32_t toneOf(uint16_t event) {  // in PERS too
    const EventRow* row = std::ranges::find(events, event, &EventRow::event);
    return row == std::end(events) ? 0 : row->tone;
}

bool repeats(MmiEvent event) { return toneOf(event) != 0 && toneOf(event) < TONE_KEY; }

bool isIndication(MmiEvent event) {
    return (event >= EVENT_CALL_COMES && event <= EVENT_EMERGENCY_OVER) ||
           (event >= 189 && event <= EVENT_PRIORITY_RINGS);
}

void indicate(UiIndicator indicator, bool on) {
    const uint64_t bit = uint64_t{1} << indicator;
    self.indicators = on ? self.indicators | bit : self.indicators & ~bit;
    element_RefreshAll();
}

}  // namespace

void uiEvt_Start() { alertQ_SetEventTones(toneOf); }

// A tone that ends by itself is never stopped: another event may have the same one.
void uiEvt_Post(EventClass action, MmiEvent event, bool silent) {
    const bool starts = action == EVENT_START;
    if (starts ? silent || toneOf(event) == 0 : !repeats(event)) return;
    pers_Post(AlertRequest{
        .requestKind = ALERT_TONE, .event = event, .action = starts ? ALERT_START : ALERT_STOP});
}

void uiEvt_PostEvent5() { uiEvt_Post(EVENT_START, EVENT_KEY_USED); }
void uiEvt_PostEvent6() { uiEvt_Post(EVENT_START, EVENT_REFUSED); }
void uiEvt_PostEvent81() { uiEvt_Post(EVENT_START, EVENT_FAILED); }
void uiEvt_PostEvent195() { uiEvt_Post(EVENT_START, EVENT_ATTENTION); }
void uiEvt_PostSentNotice() { uiEvt_Post(EVENT_START, EVENT_NOTICE); }
void uiEvt_AnswerKey(bool used) { uiEvt_Post(EVENT_START, used ? EVENT_KEY_USED : EVENT_REFUSED); }

void uiEvt_PostLatched(EventClass action, MmiEvent event, bool silent) {
    if (isIndication(event) && action == EVENT_START) {
        uiEvt_Post(EVENT_STOP, std::exchange(self.current, event));
    } else if (event == self.current) {
        self.current = EVENT_NONE;
    }
    uiEvt_Post(action, event, silent);
}

void uiEvt_StopCurrent() {
    if (self.current == EVENT_EMERGENCY || self.current == EVENT_EMERGENCY_OVER) return;
    uiEvt_Post(EVENT_STOP, std::exchange(self.current, EVENT_NONE));
}

bool uiEvt_IsRepeating() { return repeats(self.current); }
void uiState_ShowPowerIndication() { uiEvt_PostLatched(EVENT_START, EVENT_POWER_INDICATION); }

void uiEvt_PopupWithEvent56(UiText text) {
    uiEvt_Post(EVENT_START, EVENT_WARNING);
    popup_ShowText(text);
}
void uiEvt_RejectWithText(UiText text) {
    uiEvt_PostEvent6();
    popup_ShowText(text);
}
void uiEvt_RejectStartup() { uiEvt_RejectWithText(TEXT_IS_BUSY); }

void uiKey_IndicateOn(UiIndicator indicator) { indicate(indicator, true); }
void uiKey_IndicateOnForUnit(UiIndicator indicator) { indicate(indicator, true); }
void uiKey_IndicateOffForUnit(UiIndicator indicator) { indicate(indicator, false); }
bool uiKey_IsIndicated(UiIndicator indicator) { return self.indicators >> indicator & 1; }

void uiEvt_IndicatorOn(bool silent) {
    uiEvt_Post(EVENT_START, EVENT_POSITION, silent);
    indicate(INDICATOR_POSITION, true);
}
void uiEvt_IndicatorOff(bool silent) {
    uiEvt_Post(EVENT_STOP, EVENT_POSITION, silent);
    indicate(INDICATOR_POSITION, false);
}
