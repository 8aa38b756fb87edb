#include "trunking/calls/callEvents.h"

#include <algorithm>
#include <utility>

#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/lines/alertOut.h"
#include "pers/records/radioStatus.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callDisplay.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/calls/txHold.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/autoStatus.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/map27CallData.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr uint32_t TICK_MS = 1000;
constexpr uint32_t PAUSE_SECONDS = 3;  // whoever answers does so within these
constexpr uint16_t LONGEST_EMERGENCY_SECONDS = 600;
constexpr uint16_t WARNING_FROM_SECONDS = 8, WARNING_TO_SECONDS = 4;
constexpr uint32_t LIMIT_OF_PERSONALITY = 0xFFFF;

enum TimerMode : uint8_t { TIMER_OFF, TIMER_COUNTS_DOWN, TIMER_COUNTS_UP, TIMER_HELD };

constinit struct {
    CallDisplayState display;
    bool isShown;  // a notice has told of this call
    bool busy;
    uint64_t ringsSinceMs;

    struct {
        uint32_t caller;
        uint64_t atMs;
    } declined;

    CallTimeLimits limits;
    SoftTimer* timer;
    TimerMode timerMode;
    uint16_t seconds;
    uint32_t silentSeconds;  // until now
} self{};

// Between its attempts an emergency leaves the radio to others.
bool isOfAnother() {
    const TrunkPriority held = callMgr_HeldPriority();
    return held != TRUNK_PRIORITY_NONE && held < TRUNK_PRIORITY_EMERGENCY_CALL;
}
bool isOfEmergency(uint8_t kinds) { return tcfg_TestServiceFlags(kinds) && !isOfAnother(); }
bool isRepeatedEmergency() { return isOfEmergency(CALL_FOR_REPEATED_EMERGENCY); }

// --- Notices

TrunkPartyKind partyKindOf(TrunkForm form) {
    switch (form) {
        case TRUNK_FORM_NONE:
        case TRUNK_FORM_IP:
            return TRUNK_PARTY_NONE;
        case TRUNK_FORM_ADDRESS:
            return TRUNK_PARTY_NAMED;
        case TRUNK_FORM_UNNAMED:
            return TRUNK_PARTY_UNNAMED;
        case TRUNK_FORM_PSTN:
            return TRUNK_PARTY_PSTN;
        case TRUNK_FORM_EXTENSION:
        case TRUNK_FORM_PABX:
            return TRUNK_PARTY_PABX;
        case TRUNK_FORM_ANONYMOUS:
            return TRUNK_PARTY_ANONYMOUS;
    }
    sysErr_FatalStop(form);
}

TrunkCategory categoryOf(const TrunkCallRecord& record) {
    const TrunkDataType type = record.dataBlock.dataType;
    switch (record.kind) {
        case TRUNK_REQUEST_CALL:
            return record.optionFlags & TRUNK_OPTION_CALL ? TRUNK_CATEGORY_DATA_CALL
                                                          : TRUNK_CATEGORY_CALL;
        case TRUNK_REQUEST_SHORT_DATA:
            return type >= TRUNK_DATA_TEXT_7 && type <= TRUNK_DATA_TEXT_16 ? TRUNK_CATEGORY_TEXT
                                                                           : TRUNK_CATEGORY_DATA;
        case TRUNK_REQUEST_GAS:
        case TRUNK_REQUEST_TWO_PARTY:
        case TRUNK_REQUEST_REPORT:
        case TRUNK_REQUEST_BLOCK:
        case TRUNK_REQUEST_POSITION_REPORT:
            return TRUNK_CATEGORY_DATA;
        case TRUNK_REQUEST_ADDRESSED_DATA:
            return TRUNK_CATEGORY_POLL;
        case TRUNK_REQUEST_STATUS:
        case TRUNK_REQUEST_STORED_ADDRESS:
            return TRUNK_CATEGORY_STATUS;
        case TRUNK_REQUEST_DIVERSION:
            return TRUNK_CATEGORY_DIVERSION;
        case TRUNK_REQUEST_DIVERSION_QUERY:
            return TRUNK_CATEGORY_DIVERSION_QUERY;
        case TRUNK_REQUEST_SETTING:
        case TRUNK_REQUEST_LIST_ENTRY:
        case TRUNK_REQUEST_OTHER_LIST_ENTRY:
            break;
    }
    return TRUNK_CATEGORY_NONE;
}

// A call that comes gets the radio a moment later, whatever has it now.
bool isUnseen() {
    return callMgr_IsUnseenActivity() && !callMgr_HasDisplayFlags(TRUNK_CALL_HOLDS_SLOT);
}

// Whoever has been told of a call is also told of its end, whatever has the radio by then.
bool isToBeShown() { return self.isShown || !isUnseen(); }

template <class Notice>
void tell(Notice notice) {
    if (!isToBeShown()) return;
    self.isShown = true;
    const CallDisplayState& display = self.display;
    notice.partyKind = partyKindOf(display.addressKind);
    notice.address = display.address;
    notice.text.set(display.text);
    notice.name.set(display.nameText);
    notice.secondName.set(display.secondNameText);
    notice.displayFlags = display.displayFlags;
    notice.style = isUnseen() ? CALL_STYLE_SILENT | CALL_STYLE_HIDDEN : 0;
    notice.isCaller = tcfg_IsOutgoingPhase();
    if (notice.isCaller) {
        const TrunkCallRecord& request = callMgr_GetCurrentRequest();
        notice.choice = {request.selectionA, request.selectionB, request.selectionC};
    }
    pers_PostFor({REQUESTER_UI.unit, 0}, notice);
}

void tellOutgoing(TrunkOutgoingStatus status) {
    TrunkOutgoingNotice notice{.status = status};
    notice.category = categoryOf(callMgr_GetCurrentRequest());
    tell(notice);
}

// --- The call's time

bool isGroupSpeech() {
    return callMgr_HasDisplayFlags(TRUNK_CALL_GROUP) && !callMgr_HasDisplayFlags(TRUNK_CALL_OPTION);
}

bool isWithTelephone() {
    const TrunkForm form = self.display.addressKind;
    return form >= TRUNK_FORM_PSTN && form <= TRUNK_FORM_PABX;
}

uint16_t limitOfCall() {
    if (isRepeatedEmergency()) {
        const uint16_t configured = tcfg_Read(trunkEmergency_longestCall);
        return configured != 0 ? configured : LONGEST_EMERGENCY_SECONDS;
    }
    const CallDisplayState& display = self.display;
    const bool isEmergency = trunkCall_KindOf(display.displayFlags) == TRUNK_KIND_EMERGENCY;
    // The caller's time ends it for all. A member who left by himself would be deaf to the others,
    // and whoever needs help waits for an answer.
    const bool isCallers = isGroupSpeech() || isEmergency;
    if (isCallers && tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_IN) return 0;
    if (isEmergency) return self.limits.limitEmergency;
    if (display.displayFlags & TRUNK_CALL_OPTION) return self.limits.limitOption;
    return isWithTelephone() ? self.limits.limitDigits : self.limits.limitAddress;
}

void showTime(bool warns) {
    if (isUnseen()) return;
    pers_PostRequest1c22(CallTimer{.seconds = self.seconds,
                                   .countsDown = self.timerMode != TIMER_COUNTS_UP,
                                   .warning = warns});
}

void startTime() {
    self.seconds = limitOfCall();
    self.silentSeconds = 0;
    self.timerMode = TIMER_COUNTS_DOWN;
    if (self.seconds == 0)
        self.timerMode = tcfg_Read(numbering_countsUp) ? TIMER_COUNTS_UP : TIMER_HELD;
    osTimer_StartPeriodic(self.timer, TICK_MS);
    if (tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT) showTime(false);
}

void stopTime() {
    self.timerMode = TIMER_OFF;
    osTimer_Stop(self.timer);
}

// Whoever talks or answers just then wouldn't hear that the call is to end: what he says would go
// to nobody, or to his whole group. A telephone may never be silent.
bool isAmidConversation() {
    const bool isAmongRadios = !callMgr_HasDisplayFlags(TRUNK_CALL_OPTION) && !isWithTelephone();
    return self.silentSeconds < PAUSE_SECONDS && isAmongRadios && !isRepeatedEmergency();
}

void countDown() {
    if (self.seconds == 1 && isAmidConversation()) return;
    if (--self.seconds == 0) {
        stopTime();
        callMgr_OpClearOther();
        return;
    }
    if (self.seconds == WARNING_FROM_SECONDS) callMgr_BlockTerminalData();
    // Each warning takes half a second out of what is said.
    const uint16_t warnsTo = self.silentSeconds != 0 ? WARNING_TO_SECONDS : WARNING_FROM_SECONDS;
    showTime(self.seconds >= warnsTo && self.seconds <= WARNING_FROM_SECONDS);
}

void onTick() {
    if (!callMgr_IsRunning()) return stopTime();
    const bool isSilent = !emerg_OthersTalk() && !callMgr_HoldFlag();
    self.silentSeconds = isSilent ? self.silentSeconds + 1 : 0;
    switch (self.timerMode) {
        case TIMER_OFF:
            return;
        case TIMER_COUNTS_DOWN:
            return countDown();
        case TIMER_COUNTS_UP:
            self.seconds++;
            return showTime(false);
        case TIMER_HELD:
            return showTime(false);
    }
}

// --- A call begins

// A caller whose site has faded for that moment asks again, since he can't know.
bool isDeclinedAlready(const IncomingCallRecord& call) {
    constexpr uint64_t SHORT_FADE_MS = 2000;
    const uint32_t caller = call.caller.address.value;
    const bool isOrdinary =
        call.progress == INCOMING_RINGS && !(call.flags & TRUNK_FLAG_EMERGENCY) && caller != 0;
    return isOrdinary && caller == self.declined.caller &&
           osClock_Milliseconds() < self.declined.atMs + SHORT_FADE_MS;
}

void nameParty(bool isIndividual) {
    CallDisplayState& display = self.display;
    const bool found =
        dialPlan_AddressDigits(display.address, isIndividual, display.nameText).found;
    display.addressKind = found ? TRUNK_FORM_ADDRESS : TRUNK_FORM_UNNAMED;
}

void onSetup() {
    CallDisplayState& display = self.display;
    const bool wasShown = self.isShown;  // a status, which a bearer carries beside this
    callMgr_SetDisplayFromRecord(callMgr_GetCurrentRequest());
    self.isShown = wasShown;
    if (isRepeatedEmergency()) {
        baseLib_StrlcpyUtf8(display.text, display.nameText, sizeof display.text);
    }
    if (isOfEmergency(CALL_FOR_REPEATED_EMERGENCY | CALL_FOR_SINGLE_EMERGENCY)) {
        display.displayFlags |= TRUNK_CALL_EMERGENCY;
        sysAux_EndDspFlag();
    }
    tcfg_SetCallPhase(CALL_PHASE_OUTGOING);
    tellOutgoing(TRUNK_OUT_STARTED);
}

// The user has answered, and isn't connected yet.
bool isAnswered() {
    return self.busy && self.display.progressSeen && tcfg_GetCallPhase() == CALL_PHASE_INCOMING;
}

void onProgress(TrunkOutgoingStatus status) {
    if (status == TRUNK_OUT_QUEUED && isAnswered())
        return tell(TrunkIncomingNotice{.status = TRUNK_IN_QUEUED});
    if (tcfg_GetCallPhase() != CALL_PHASE_OUTGOING) return;
    tellOutgoing(status);
    self.display.progressSeen = true;
}

void onConnected() {
    const CallPhase was = tcfg_GetCallPhase();
    const bool isCaller = was == CALL_PHASE_OUTGOING;
    const bool hasWaited = self.display.progressSeen && (isCaller || was == CALL_PHASE_INCOMING);
    tcfg_SetCallPhase(isCaller ? CALL_PHASE_CONNECTED_OUT : CALL_PHASE_CONNECTED_IN);
    tell(TrunkConnectedNotice{.status = hasWaited ? TRUNK_UP_AFTER_PROGRESS : TRUNK_UP_AT_ONCE});
    callInd_On5();
    const bool isData = callMgr_HasDisplayFlags(TRUNK_CALL_OPTION);
    if (isData) {
        callInd_On42();
        callInd_On22();
    } else {
        callInd_Off22();
    }
    startTime();
    if (callMgr_IsOverBearer()) txKey_PressDeferred();
    const bool reports = callMgr_GetCurrentRequest().displayFlagsB & TRUNK_OPTION_REPORTS;
    if (reports && isData && isCaller) alarmRpt_SendPositionInCall();
}

void callMgr_OnKeyEvent(bool heldKeyCounts) {
    if (isRepeatedEmergency()) emerg_OnCallSetUp();
    if (callMgr_HasDisplayFlags(TRUNK_CALL_OPTION)) return;
    if (callMgr_KeyedCallNote() || (heldKeyCounts && txKey_AnyPressedWithOption())) {
        txKey_Request(TALK_KEY_NONE, REQUESTER_UI);
    }
}

void callMgr_ShowIncoming(const IncomingCallRecord& call) {
    const bool isFirst = tcfg_GetCallPhase() != CALL_PHASE_INCOMING;
    CallDisplayState& display = self.display;
    const bool isData = call.isData;
    const bool isGroup = call.flags & TRUNK_FLAG_GROUP;
    callMgr_ClearDisplayState();
    tcfg_SetCallPhase(CALL_PHASE_INCOMING);
    display.displayFlags = callMgr_DisplayFlagsOf(call.flags);
    if (isData) display.displayFlags |= TRUNK_CALL_OPTION;
    if (isData && callMgr_CanPassTerminalData()) display.displayFlags |= TRUNK_CALL_FOR_POSITION;
    if (call.holdsRadio) display.displayFlags |= TRUNK_CALL_HOLDS_SLOT;
    display.address = trunkAddr_Split(call.caller.address);
    display.addressKind = call.caller.form;
    if (call.caller.form == TRUNK_FORM_ADDRESS) nameParty(true);
    if (call.caller.form == TRUNK_FORM_PSTN || call.caller.form == TRUNK_FORM_PABX) {
        baseLib_StrlcpyUtf8(display.nameText, call.text, sizeof call.text);
    }

    TrunkIncomingNotice notice{.status = TRUNK_IN_ANNOUNCED, .lastByte = call.joinsLate};
    if (call.progress != INCOMING_CONNECTED) {
        display.progressSeen = call.progress == INCOMING_RINGS;
        if (isFirst) self.ringsSinceMs = osClock_Milliseconds();
        if (display.progressSeen) notice.status = TRUNK_IN_RINGING;
        if (!isGroup) {
            lastCall_ClearIfFlagged(isData ? LAST_CALL_DATA : LAST_CALL_SPEECH, display.address);
        }
    } else if (isGroup) {
        display.group = call.secondParty;
        notice.secondAddress = trunkAddr_Split(call.secondParty);
        dialPlan_AddressDigits(notice.secondAddress, false, display.secondNameText);
    }
    tell(notice);
    if (callMgr_HeldPriority() == TRUNK_PRIORITY_LAST_UNSEEN) {
        callMgr_ShowShortIncoming(display.address, {}, display.displayFlags);
    }
}

// --- It ends

struct Ending {
    TrunkEvent event;
    TrunkOutgoingStatus status;  // before it was connected
    bool isSuccess;              // for an alarm that waits for it
    bool isToldWhenConnected;
};
constexpr Ending endings[] = {
    {TRUNK_EVENT_FAILED, TRUNK_OUT_FAILED, false, true},
    {TRUNK_EVENT_UNOBTAINABLE, TRUNK_OUT_UNOBTAINABLE, false, false},
    {TRUNK_EVENT_CANCELLED, TRUNK_OUT_CANCELLED, false, true},
    {TRUNK_EVENT_BUSY, TRUNK_OUT_BUSY, false, true},
    {TRUNK_EVENT_UNAVAILABLE, TRUNK_OUT_UNAVAILABLE, false, true},
    {TRUNK_EVENT_DIVERTED, TRUNK_OUT_DIVERTED, false, true},
    {TRUNK_EVENT_CLEARED, TRUNK_OUT_CLEARED, true, true},
    {TRUNK_EVENT_OUTRANKED, TRUNK_OUT_CLEARED, true, true},
    {TRUNK_EVENT_NO_SERVICE, TRUNK_OUT_NO_SERVICE, false, false},
    {TRUNK_EVENT_DATA_SENT, TRUNK_OUT_DATA_SENT, true, false},
    {TRUNK_EVENT_STATUS_SENT, TRUNK_OUT_STATUS_SENT, true, false},
    {TRUNK_EVENT_WILL_CALL_BACK, TRUNK_OUT_WILL_CALL_BACK, true, true},
    {TRUNK_EVENT_DIVERSION_SET, TRUNK_OUT_DIVERSION_SET, false, false},
    {TRUNK_EVENT_DIVERSION_CANCELLED, TRUNK_OUT_DIVERSION_CANCELLED, false, false},
    {TRUNK_EVENT_INCOMING_DIVERSIONS_CANCELLED, TRUNK_OUT_INCOMING_DIVERSIONS_CANCELLED, false,
     false},
    {TRUNK_EVENT_NOT_SUPPORTED, TRUNK_OUT_NOT_SUPPORTED, false, false},
    {TRUNK_EVENT_EMERGENCY_OVER, TRUNK_OUT_FAILED, false, false},
};

const Ending& endingOf(TrunkEvent event) {
    const Ending* ending = std::ranges::find(endings, event, &Ending::event);
    if (ending == std::end(endings)) sysErr_FatalStop(event);
    return *ending;
}

void tellNeverBegun(TrunkEvent event) {
    // The user of a silent emergency isn't given away. It calls again itself.
    const bool isEmergency = isOfEmergency(CALL_FOR_REPEATED_EMERGENCY | CALL_FOR_SINGLE_EMERGENCY);
    if (isEmergency && emerg_Wanted() == EMERGENCY_START_SILENT) return;
    const Requester requester = callMgr_RequesterOf(callMgr_GetCurrentRequest());
    if (event == TRUNK_EVENT_NO_SERVICE) pers_PostAnswer(requester, TRUNK_NO_SERVICE);
    if (event == TRUNK_EVENT_NOT_SUPPORTED) pers_PostAnswer(requester, TRUNK_NOT_SUPPORTED);
}

void tellIncomingEnded(TrunkEvent event) {
    TrunkIncomingNotice notice{.status = TRUNK_IN_FAILED};
    if (event == TRUNK_EVENT_CANCELLED) notice.status = TRUNK_IN_CANCELLED;
    if (event == TRUNK_EVENT_UNAVAILABLE) notice.status = TRUNK_IN_UNAVAILABLE;
    tell(notice);
}

void tellOutgoingEnded(TrunkEvent event) {
    if (event == TRUNK_EVENT_DIVERSION_SET) lastCall_Save();
    if (event == TRUNK_EVENT_DIVERSION_CANCELLED) {
        lastCall_End(callMgr_GetCurrentRequest().serviceOptions);
    }
    const bool isGroupList = callMgr_GetCurrentRequest().kind == TRUNK_REQUEST_GAS;
    if (!isToBeShown() || (event == TRUNK_EVENT_CANCELLED && isGroupList && !self.isShown)) return;
    tellOutgoing(endingOf(event).status);
    callMgr_SendRequestEnded(event);
}

void tellConnectedEnded(TrunkEvent event) {
    const bool isOutranked = event == TRUNK_EVENT_OUTRANKED;
    tell(TrunkConnectedNotice{.status = isOutranked ? TRUNK_UP_OUTRANKED : TRUNK_UP_ENDED});
    if (!endingOf(event).isToldWhenConnected) return;
    osMsg_Send(TASK_ID_PERS, CallNoticeB{.value = event != TRUNK_EVENT_CLEARED && !isOutranked,
                                         .code = static_cast<uint8_t>(event)});
}

void tellEnd(TrunkEvent event) {
    switch (tcfg_GetCallPhase()) {
        case CALL_PHASE_IDLE:
            return tellNeverBegun(event);
        case CALL_PHASE_INCOMING:
            return tellIncomingEnded(event);
        case CALL_PHASE_OUTGOING:
            return tellOutgoingEnded(event);
        case CALL_PHASE_CONNECTED_IN:
        case CALL_PHASE_CONNECTED_OUT:
            return tellConnectedEnded(event);
    }
}

void tellWhoAskedForIt(bool wasConnected, TrunkEvent event) {
    if (event == TRUNK_EVENT_EMERGENCY_OVER || !isOfAnother()) {
        if (tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY))
            return emerg_OnCallEndEvent(wasConnected, event);
        if (tcfg_TestServiceFlags(CALL_FOR_SINGLE_EMERGENCY))
            return emerg_OnCallEnd(wasConnected, event);
    }
    if (tcfg_TestServiceFlags(CALL_FOR_INDICATOR_KEY)) callInd_ClearKeyFlag();
    emerg_OnRadioFree();
}

// Whoever still holds his key had words for that party, and none for a group that he comes to next.
// Who has hung up himself may have pressed it since, for the group.
bool wasForOneInVain(TrunkEvent event) {
    const TrunkCallRecord& request = callMgr_GetCurrentRequest();
    constexpr uint16_t FOR_OTHERS = TRUNK_FLAG_GROUP | TRUNK_FLAG_ALL | TRUNK_FLAG_EMERGENCY;
    const bool isForOne = request.kind == TRUNK_REQUEST_CALL && !(request.callFlags & FOR_OTHERS) &&
                          !(request.optionFlags & TRUNK_OPTION_CALL);
    const bool isInVain = !endingOf(event).isSuccess && event != TRUNK_EVENT_CANCELLED;
    return tcfg_GetCallPhase() == CALL_PHASE_OUTGOING && isForOne && isInVain;
}

void onEnd(TrunkEvent event) {
    const bool wasConnected = tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT;
    const bool needsNewPress = wasForOneInVain(event);
    txKey_SetKeyedCallNote(false);
    tellEnd(event);
    callMgr_ClearDisplayState();
    stopTime();
    callMgr_SetBusy(false);
    if (event == TRUNK_EVENT_DIVERTED) return;

    if (needsNewPress) txKey_ForgetPresses();
    callInd_On21();
    if (sigRec_IsActiveInService()) {
        callInd_On22();
    } else {
        callInd_Off22();
    }
    callInd_Off42();
    callInd_Off5();
    if (callMgr_KeyedCallNote()) {
        txKey_PostNoticeBest();
    } else {
        txKey_End(TALK_KEY_NONE);
    }
    tellWhoAskedForIt(wasConnected, event);
    txKey_PressDeferred();  // it counts for the next call
    if (alertOut_AnyRunning()) osMsg_SendEvent(TASK_ID_PERS, NOTICE_TRUNK_ALERT_STATE, 0);
}

void setLimit(uint32_t* limit, uint32_t seconds, uint16_t configured) {
    *limit = seconds == LIMIT_OF_PERSONALITY ? configured : static_cast<uint16_t>(seconds);
}

void setLimits(const CallTimeLimits& limits) {
    setLimit(&self.limits.limitEmergency, limits.limitEmergency,
             tcfg_Read(numbering_emergencySeconds));
    setLimit(&self.limits.limitOption, limits.limitOption, tcfg_Read(numbering_otherCallSeconds));
    setLimit(&self.limits.limitAddress, limits.limitAddress, tcfg_Read(numbering_callSeconds));
    setLimit(&self.limits.limitDigits, limits.limitDigits, tcfg_Read(numbering_callSeconds));
}

}  // namespace

const CallDisplayState& callMgr_DisplayState() { return self.display; }
bool callMgr_HasDisplayFlags(uint16_t flags) {
    return (self.display.displayFlags & flags) == flags;
}
bool callMgr_HasCall() { return tcfg_GetCallPhase() != CALL_PHASE_IDLE; }
bool callMgr_IsEmergencyCall() {
    return callMgr_HasCall() && callMgr_HasDisplayFlags(TRUNK_CALL_EMERGENCY);
}
void callMgr_MakeEmergencyCall() {
    uint16_t& flags = self.display.displayFlags;
    flags = (flags & ~TRUNK_CALL_KIND) | TRUNK_CALL_EMERGENCY;
}
void callMgr_OnOthersSpeech() { self.display.isAnswered = true; }
bool callMgr_IsAnswered() { return self.display.isAnswered || emerg_OthersTalk(); }
bool callMgr_HasFoundNobody() {
    return tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT && isGroupSpeech() &&
           !callMgr_IsEmergencyCall() && !callMgr_IsAnswered() &&
           self.silentSeconds >= PAUSE_SECONDS;
}
bool callMgr_IsBroadcastCall() {
    return callMgr_HasCall() && callMgr_HasDisplayFlags(TRUNK_CALL_GROUP | TRUNK_CALL_BROADCAST);
}

void callMgr_PostEvent(TrunkEvent event) { osMsg_Call<callMgr_OnEvent>(TASK_ID_PERS, event); }

void callMgr_OnEvent(TrunkEvent event) {
    callMgr_OnCallEventForRetry(event);
    presence_OnEvent(event);
    txHold_OnEvent(event);
    if (event >= TRUNK_EVENT_FAILED) return onEnd(event);
    if (event <= TRUNK_EVENT_SETUP) {
        callInd_Off21();
        callInd_Off22();
    }
    if (event == TRUNK_EVENT_SETUP) onSetup();
    if (event == TRUNK_EVENT_QUEUED) onProgress(TRUNK_OUT_QUEUED);
    if (event == TRUNK_EVENT_RINGING) onProgress(TRUNK_OUT_RINGING);
    if (event == TRUNK_EVENT_CONNECTED) onConnected();
    if (event == TRUNK_EVENT_CHANNEL_CHANGED && callMgr_HasCall()) {
        tell(TrunkConnectedNotice{.status = TRUNK_UP_CHANNEL_CHANGED});
    }
    if (event >= TRUNK_EVENT_ON_CHANNEL) callMgr_OnKeyEvent(event == TRUNK_EVENT_MAY_TALK);
}

// An emergency takes no call but the one of its own group that it finds under way.
void callMgr_OnIncomingCall(const IncomingCallRecord& call) {
    if (tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY)) {
        if (call.progress != INCOMING_CONNECTED) return (void)callMgr_OpIncomingBusy(true);
        return emerg_OnOthersCall(call.flags & TRUNK_FLAG_EMERGENCY);
    }
    if (isDeclinedAlready(call)) return (void)callMgr_OpIncomingBusy(true);
    const bool isFirst = tcfg_GetCallPhase() != CALL_PHASE_INCOMING;
    const TrunkAddress shown = trunkAddr_Join(self.display.address);
    if (isFirst && call.holdsRadio) presence_Request(call.isData);
    if (isFirst || shown.value != call.caller.address.value) callMgr_TermCallSetup(call);
    callMgr_ShowIncoming(call);
    if (call.flags & TRUNK_FLAG_GUARDED) return txHold_Arm();
    callKind_Alert(callKind_IncomingAlertBits(call.isData, call.flags), call.flags,
                   call.flags & TRUNK_FLAG_EMERGENCY);
}

void callMgr_ClearDisplayState() {
    tcfg_SetCallPhase(CALL_PHASE_IDLE);
    self.display = {};
    self.isShown = false;
}

void callMgr_SetDisplayFromRecord(const TrunkCallRecord& record) {
    CallDisplayState& display = self.display;
    callMgr_ClearDisplayState();
    if (categoryOf(record) == TRUNK_CATEGORY_NONE) return;  // a setting has no party
    display.addressKind = record.calledAddress.form;
    if (display.addressKind != TRUNK_FORM_NONE) {
        display.address = trunkAddr_Split(record.calledAddress.address);
        display.displayFlags = callMgr_DisplayFlagsOf(record.callFlags);
        if (record.displayFlagsA & TRUNK_EXTENSION_ON) display.displayFlags |= TRUNK_CALL_EXTENDED;
        if (record.displayFlagsB & TRUNK_OPTION_REPORTS) {
            display.displayFlags |= TRUNK_CALL_FOR_POSITION;
        } else if (record.kind == TRUNK_REQUEST_GAS) {
            display.displayFlags |= TRUNK_CALL_FOR_GROUPS;
        }
    }
    if (categoryOf(record) == TRUNK_CATEGORY_DATA_CALL) display.displayFlags |= TRUNK_CALL_OPTION;
    baseLib_StrlcpyUtf8(display.text, record.text, sizeof display.text);
    if (display.addressKind <= TRUNK_FORM_ADDRESS) {
        nameParty(!callMgr_HasDisplayFlags(TRUNK_CALL_GROUP));
    }
}

void callMgr_SendRequestEnded(TrunkEvent event) {
    if (isRepeatedEmergency()) return;
    osMsg_Send(TASK_ID_PERS, CallNoticeA{.value = !endingOf(event).isSuccess,
                                         .code = static_cast<uint8_t>(event)});
}

void callMgr_SetBusy(bool busy) {
    if (std::exchange(self.busy, busy) != busy) {
        pers_Post(TrunkBusyNotice{.busy = busy,
                                  .isCaller = tcfg_IsOutgoingPhase(),
                                  .progressSeen = self.display.progressSeen,
                                  .address = self.display.address,
                                  .displayFlags = self.display.displayFlags});
        if (isAnswered()) tell(TrunkIncomingNotice{.status = TRUNK_IN_ANSWERED});
    }
    if (!callMgr_HasCall() || (!busy && isRepeatedEmergency())) return;
    if (tcfg_GetCallPhase() == CALL_PHASE_INCOMING) {
        if (!busy) {
            self.declined = {trunkAddr_Join(self.display.address).value, osClock_Milliseconds()};
        }
        callMgr_OpIncomingBusy(!busy);
    } else if (!busy) {
        callMgr_OpClear();
    }
}

bool callMgr_IsBusy() { return self.busy; }

bool callMgr_LeavesGroupCall() {
    const bool isInCall = callPhase_IsConnected(tcfg_GetCallPhase()) &&
                          callMgr_HasDisplayFlags(TRUNK_CALL_GROUP) && !callMgr_IsEmergencyCall();
    if (isInCall && !txKey_AnyGranted()) callMgr_SetBusy(false);
    return isInCall;
}

void callMgr_EndAndReset() {
    if (callMgr_HasCall()) callMgr_SetBusy(false);
    alertOut_StopAll();
}

void callMgr_BusyAndReset() {
    if (callMgr_HasCall()) callMgr_SetBusy(true);
    alertOut_StopAll();
}

bool callMgr_IsUnseen() {
    constexpr uint32_t REACTION_MS = 250;
    const bool rings =
        self.display.progressSeen && tcfg_GetCallPhase() == CALL_PHASE_INCOMING && !self.busy;
    return rings && osClock_Milliseconds() - self.ringsSinceMs < REACTION_MS;
}

void callMgr_StartCallTimer() {
    if (!self.timer) self.timer = osTimer_CreateFunction([] { osMsg_Call<onTick>(TASK_ID_PERS); });
    setLimits(
        {LIMIT_OF_PERSONALITY, LIMIT_OF_PERSONALITY, LIMIT_OF_PERSONALITY, LIMIT_OF_PERSONALITY});
}

void callMgr_SetTimeLimits(const CallTimeLimits& limits) {
    if (!tcfg_Read(numbering_fixedLimits)) setLimits(limits);
}

uint16_t callMgr_AddressCallLimit() { return static_cast<uint16_t>(self.limits.limitAddress); }
bool callMgr_IsLastSecond() { return self.timerMode == TIMER_COUNTS_DOWN && self.seconds == 1; }
