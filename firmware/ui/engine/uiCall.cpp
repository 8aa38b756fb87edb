// What the user interface knows of the call: the operations of uiState.h that concern it.
#include <utility>

#include "dmr/conventional/dmrMessages.h"
#include "pers/core/modes.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osClock.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/home/homeContent.h"
#include "ui/screens/screen.h"

namespace {

constexpr uint32_t NAME_TICKS = 2;  // seconds for which the caller's name stands before the timer

constinit struct {
    UiMode mode;
    bool rings;
    uint64_t ringsSinceMs;
    uint64_t rangUntilMs;
    UiMode modeOnHome;  // in which its rows have come to the home screen; idle: it has none
    UiCallRecord call;
    CallPresentation presentation;
    bool hasPresentation;

    UiCallRecord stored;
    UiLastCallRecord last;
    char askedToCallBack[11];

    bool answerLatch;
    uint32_t tickSkips;
    bool activity;
    bool overlay;
    bool isSecret;     // the call of a silent emergency, also a moment after that
    bool isAnnounced;  // a call that the user may know of, until it ends
} self{};

template <size_t Size>
void end(CountedText<Size>& text) {
    text.text[text.length == 0 ? 0 : Size - 1] = '\0';
}
void end(PartyRecord& party) {
    end(party.name);
    end(party.address);
    end(party.longAddress);
}

void keep(UiCallRecord& kept, const UiCallRecord& call) {
    kept = call;
    end(kept.calling);
    end(kept.called);
    uiState_Keep(kept.slot, call.slot);
    uiState_Keep(kept.own, call.own);
}

void onCall(const CallNotice& notice) {
    keep(self.call, notice.call);
    PartyRecord& called = self.call.called;
    if (called.number == DMR_ALL_CALL && called.name.length == 0 && uiState_SelectionMode())
        called.name.set(Wording(TEXT_EVERYBODY));
    self.hasPresentation = false;
    self.activity = false;
    self.modeOnHome = UI_MODE_IDLE;
}

UiMode modeAfter(const JobResult& result) {
    if (result.jobClass == JOB_CONNECTED) return UI_MODE_IN_CALL;
    if (result.jobClass == JOB_CHANNEL_STATE || result.jobClass == JOB_PRESENTED) {
        return UI_MODE_SETUP;
    }
    if (result.jobClass != JOB_CLEARED) return UI_MODE_IDLE;
    if (result.code == JOB_WAITS_FOR_CHANNEL) return UI_MODE_SETUP;  // and can be withdrawn
    if (result.code == JOB_CALL_TAKEN && uiState_SelectionMode()) {
        return UI_MODE_IN_CALL;  // speech that needs no answer
    }
    const bool goesOn = result.code == TRUNK_JOB_QUEUED || result.code == TRUNK_JOB_CANCELLING;
    return goesOn ? self.mode : UI_MODE_IDLE;
}

void onJob(const JobNotice& job) {
    const JobResult& result = job.result;
    uiState_SetUiMode(modeAfter(result));
    const bool rings = result.jobClass == JOB_PRESENTED && self.call.incoming;
    if (rings && !self.rings) self.ringsSinceMs = osClock_Milliseconds();
    self.rings = rings;
    const bool willCallBack =
        result.jobClass == JOB_CLEARED && result.code == TRUNK_JOB_WILL_CALL_BACK;
    if (willCallBack && uiState_IsTrunked()) {
        uiText_Copy(self.askedToCallBack, self.call.called.address.text);
    }
}

void onPresentation(const CallPresentation& presentation) {
    self.presentation = presentation;
    uiState_Keep(self.presentation.caller, presentation.caller);
    uiState_Keep(self.presentation.slot, presentation.slot);
    self.hasPresentation = true;
}

constexpr MsgRow notices[] = {
    on<JobNotice::ID, onJob>,
    on<CallNotice::ID, onCall>,
    on<CallStored::ID, [](const CallStored& kept) { uiState_SetUnitCallRecord(kept.call, true); }>,
    on<CallPresentation::ID, onPresentation>,
    on<LastCallNotice::ID,
       [](const LastCallNotice& kept) { uiState_SetUnitLastCall(kept.call, true); }>,
};

bool hasHoldTime() {
    return uiCfg_HoldSeconds() != 0 && uiCfg_LastCallMode() != LAST_CALL_BY_TALK_KEY;
}

}  // namespace

bool uiCall_IsSecret(const TaskMessageBody& body) {
    const bool isSilent = uiState_Emergency() == UI_EMERGENCY_SILENT;
    if (body.id == CallNotice::ID) {
        self.isSecret = isSilent && !static_cast<const CallNotice&>(body).call.incoming;
        self.isAnnounced = !self.isSecret;
        return self.isSecret;
    }
    if (body.id != JobNotice::ID) return false;
    const JobClass jobClass = static_cast<const JobNotice&>(body).result.jobClass;
    if (jobClass == JOB_CLEARED || jobClass == JOB_FAILED) {
        self.isAnnounced = false;
        // The emergency has also ended the call that is still shown.
        if (jobClass == JOB_CLEARED && uiMode_Is4()) return false;
    } else if (!isSilent) {
        // Afterwards only the call's end can still come. All else is of the next one, which may
        // have no notice of its own.
        self.isSecret = false;
    } else if (uiMode_Is0() && !self.isAnnounced) {
        self.isSecret = true;  // an alarm has none either
    }
    return self.isSecret;
}
void uiCall_Take(const TaskMessageBody& body) { osMsg_Dispatch<notices>(body); }

UiMode uiState_GetUiMode() { return self.mode; }
void uiState_SetUiMode(UiMode mode) {
    if (mode != UI_MODE_SETUP && std::exchange(self.rings, false))
        self.rangUntilMs = osClock_Milliseconds();
    const UiMode former = std::exchange(self.mode, mode);
    if (former != UI_MODE_IN_CALL && mode == UI_MODE_IN_CALL) self.tickSkips = NAME_TICKS;
}
bool uiMode_Is0() { return self.mode == UI_MODE_IDLE; }
bool uiMode_Is4() { return self.mode == UI_MODE_IN_CALL; }
bool uiState_UiModeIs1() { return self.mode == UI_MODE_SETUP; }
bool uiState_UiModeNot0() { return self.mode != UI_MODE_IDLE; }
bool uiState_UnitBusy() { return self.mode == UI_MODE_SETUP; }
bool uiState_HoldIs5() { return self.rings; }
bool uiCall_IsUnseen() {
    constexpr uint32_t REACTION_MS = 250;
    return uiState_IsTrunked() && osClock_Milliseconds() - self.ringsSinceMs < REACTION_MS;
}
void uiCall_EndRinging() { self.rings = false; }
bool uiCall_HasJustRung() {
    constexpr uint32_t REACTION_MS = 500;
    return !(self.call.flags & CALL_FLAG_GROUP) &&
           osClock_Milliseconds() - self.rangUntilMs < REACTION_MS;
}

// Whoever calls for help stays in his call, which has a key of its own.
bool uiState_LeaveTalkMode() {
    if (uiMode_Is0() || uiState_NoticeB()) return false;
    uiState_ControlOn();
    return true;
}
void uiState_ResetCall() { screen_ScheduleRefresh(); }

const UiCallRecord& uiState_Call() { return self.call; }
bool uiCall_IsOnHome() { return self.modeOnHome == self.mode; }
void uiCall_SetOnHome(bool isThere) { self.modeOnHome = isThere ? self.mode : UI_MODE_IDLE; }
uint32_t uiState_CurrentCallId() { return self.call.calling.number; }

const char* uiCall_PartyName(const PartyRecord& party) {
    return party.name.text[0] != '\0' ? party.name.text : party.address.text;
}
const char* uiCall_GetPeerText() {
    return uiCall_PartyName(self.call.incoming ? self.call.calling : self.call.called);
}

bool uiCall_IsSignalling() {
    return uiState_SelectionMode() && !self.call.incoming &&
           self.call.callType == CALL_TYPE_SHORT_SERVICE;
}

bool uiState_CallIsGroupKind() {
    return (self.call.flags & CALL_FLAG_PRIORITY) == CALL_FLAG_URGENT;
}
bool uiState_CallKeyState() { return !(self.call.flags & TRUNK_CALL_STEALTH); }
// Whoever knocks against a scroll key leaves neither his partner nor somebody in need.
bool uiState_CallScrollOff() {
    const bool isOrdinary = (self.call.flags & CALL_FLAG_GROUP) && !uiState_CallIsGroupKind();
    return uiState_UiModeNot0() && !isOrdinary;
}
bool uiState_TalkPathOpen() { return !(self.call.flags & CALL_FLAG_DATA); }
bool uiState_HomeFlag() { return uiState_UiModeNot0() && uiState_CallKeyState(); }
const CallPresentation* uiState_LastTextMessage() {
    return self.hasPresentation ? &self.presentation : nullptr;
}

const UiCallRecord& uiState_StoredCall() { return self.stored; }
const UiLastCallRecord& uiState_LastCall() { return self.last; }
bool uiState_UnitLastCallEmpty() { return self.last.name.length == 0; }

// Whom PTT calls for some seconds behind a call, it still calls when an engine start has ended
// that. Behind a switch-off he is forgotten for good: the next engine start would bring him back.
void uiState_SetUnitCallRecord(const UiCallRecord& call, bool restored) {
    const bool isOver = restored && uiCfg_PartyHoldSeconds() != 0 && !sysman_GoesOn();
    if (isOver) return uiReq_StoreCallRecord({});
    keep(self.stored, call);
}
void uiState_SetUnitLastCall(const UiLastCallRecord& call, bool restored) {
    // A status or text may have failed since, or with the start: nobody says that it was sent.
    const bool mayStay = sysman_GoesOn() || !uiState_LastCallIsForSeconds();
    const bool goesOn = mayStay && call.status == TRUNK_CATEGORY_CALL;
    if (restored && hasHoldTime() && !goesOn) return uiReq_StoreLastCall({});
    self.last = call;
    end(self.last.name);
    self.last.number[sizeof self.last.number - 1] = '\0';
}
bool uiState_LastCallIsForSeconds() {
    return hasHoldTime() && uiCfg_HomeStyle() != HOME_STYLE_LAST_CALL;
}

bool uiState_UnitHasStoredDial() { return self.askedToCallBack[0] != '\0'; }
bool uiState_UnitStoredDial(char* buffer, size_t size) {
    return baseLib_StrlcpyUtf8(buffer, self.askedToCallBack, size) != 0;
}

bool uiState_AnswerLatch() { return self.answerLatch; }
void uiState_SetAnswerLatch(bool on) { self.answerLatch = on; }

bool uiState_TakeTickSkip() {
    if (self.tickSkips == 0) return true;
    self.tickSkips--;
    return false;
}
void uiState_MarkActivity() { self.activity = true; }
bool uiState_ActivityMarked() { return self.activity; }

bool uiState_Key23Blocked() { return self.overlay; }
void uiState_ClearCallOverlay(bool overlay) {
    if (!std::exchange(self.overlay, overlay) || overlay) return;
    if (PwWindow* window = screen_FindWindow(SCREEN_LOOPBACK)) screen_Close(window);
}
