#include "ui/engine/uiEvents.h"

#include <algorithm>
#include <utility>

#include "cp/audio/alertTones.h"
#include "pers/interface/audioMessages.h"
#include "ui/engine/uiState.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

struct EventRow {
    MmiEvent event;
    AlertTone tone;
};
constexpr EventRow events[] = {
    {EVENT_KEY_USED, ALERT_TONE_KEY},
    {EVENT_REFUSED, ALERT_TONE_KEY_REFUSED},
    {EVENT_END_OF_LIST, ALERT_TONE_END_OF_LIST},
    {EVENT_WARNING, ALERT_TONE_WARNING},
    {EVENT_ENTRY_WRONG, ALERT_TONE_FAILED},
    {EVENT_LONE_WORKER, ALERT_TONE_LONE_WORKER},
    {EVENT_TEXT_ALERT, ALERT_TONE_TEXT},
    {EVENT_NOTICE, ALERT_TONE_NOTICE},
    {EVENT_FAILED, ALERT_TONE_FAILED},
    {EVENT_NOT_NOW, ALERT_TONE_BUSY},
    {EVENT_OWN_NAME, ALERT_TONE_ATTENTION},
    {EVENT_SWITCHED_OFF, ALERT_TONE_OFF},
    {EVENT_SWITCHED_ON, ALERT_TONE_ON},
    {EVENT_TALK_TIME_ENDS, ALERT_TONE_ATTENTION},
    {EVENT_CONNECTED, ALERT_TONE_ON},
    {EVENT_CONNECTED_AGAIN, ALERT_TONE_ON},
    {EVENT_CALL_COMES, ALERT_TONE_CALL_COMES},
    {EVENT_RINGS, ALERT_TONE_RING},
    {EVENT_CALL_ENDS_SOON, ALERT_TONE_ATTENTION},
    {EVENT_QUEUED, ALERT_TONE_ATTENTION},
    {EVENT_CALLING, ALERT_TONE_KEY},
    {EVENT_CALL_FAILED, ALERT_TONE_FAILED},
    {EVENT_SYSTEM_BUSY, ALERT_TONE_BUSY},
    {EVENT_CALL_CANCELLED, ALERT_TONE_OFF},
    {EVENT_CALL_NOT_ALLOWED, ALERT_TONE_WARNING},
    {EVENT_UNREACHABLE, ALERT_TONE_FAILED},
    {EVENT_CALL_ENDED, ALERT_TONE_OFF},
    {EVENT_RINGS_THERE, ALERT_TONE_RINGS_THERE},
    {EVENT_ACCEPTED, ALERT_TONE_NOTICE},
    {EVENT_REQUEST_DONE, ALERT_TONE_ON},
    {EVENT_POWER_INDICATION, ALERT_TONE_ATTENTION},
    {EVENT_EMERGENCY, ALERT_TONE_EMERGENCY},
    {EVENT_DISMISSED, ALERT_TONE_KEY},
    {EVENT_POSITION, ALERT_TONE_KEY},
    {EVENT_EMERGENCY_COMES, ALERT_TONE_EMERGENCY},
    {EVENT_EMERGENCY_RINGS, ALERT_TONE_EMERGENCY_RING},
    {EVENT_ATTENTION, ALERT_TONE_ATTENTION},
    {EVENT_EMERGENCY_GROUP_COMES, ALERT_TONE_EMERGENCY},
    {EVENT_EMERGENCY_GROUP_RINGS, ALERT_TONE_EMERGENCY_RING},
    {EVENT_PRIORITY_GROUP_COMES, ALERT_TONE_CALL_COMES},
    {EVENT_PRIORITY_CALL_COMES, ALERT_TONE_CALL_COMES},
    {EVENT_PRIORITY_RINGS, ALERT_TONE_RING},
    {EVENT_GROUP_CALL_COMES, ALERT_TONE_CALL_COMES},
    {EVENT_PLAIN_CALL_COMES, ALERT_TONE_CALL_COMES},
};
static_assert(table_IsSortedBy(&EventRow::event, events));

constinit struct {
    MmiEvent current = EVENT_NONE;  // the indication that runs
    uint64_t indicators;            // a bit for each
} self{};

uint32_t toneOf(uint16_t event) {  // in PERS too
    const EventRow* row = std::ranges::find(events, event, &EventRow::event);
    return row == std::end(events) ? ALERT_TONE_NONE : row->tone;
}

bool repeats(MmiEvent event) {
    return toneOf(event) >= ALERT_TONE_RING && toneOf(event) <= ALERT_TONE_RINGS_THERE;
}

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
void uiEvt_RefuseToTalk() { uiEvt_Post(EVENT_START, EVENT_WARNING); }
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

// Nothing that the radio says by itself draws attention to a silent emergency.
void uiEvt_PopupWithEvent56(UiText text) {
    if (uiState_Emergency() == UI_EMERGENCY_SILENT) return;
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
