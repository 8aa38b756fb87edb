#include "trunking/calls/trunkedKeys.h"

#include <algorithm>
#include <utility>

#include "bluetooth/devices/btMenu.h"
#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/voiceKey.h"
#include "pers/lines/alertOut.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr uint32_t MICROPHONE = 0;
constexpr uint32_t LEAST_MS = 30, STEP_MS = 80, LONG_PRESS_MS = 200;
constexpr int ERROR_PRESSED_SOURCE = 410, ERROR_RELEASED_SOURCE = 504;

enum KeyTimer : uint8_t { KEY_TIMER_NONE, KEY_TIMER_PRESS, KEY_TIMER_RELEASE };

struct TxKeySource {
    bool priorityFlag;
    uint16_t priority;
    uint32_t routeMode;

    bool pressValue;  // as the last message said, even if that press waits or was ignored
    Requester requester;
    bool keyVariant;

    bool pressed;
    bool granted;
    bool refused;
    KeyTimer running;
    SoftTimer* timer;
};

constinit struct {
    TxKeySource sources[TALK_KEYS];
    uint32_t currentSource = TALK_KEY_NONE;  // whose audio the CP task uses
    uint32_t bestSource = TALK_KEY_NONE;
    uint32_t deferred = TALK_KEY_NONE;
    bool anyPriorityKey;
    bool txIndicatorOn;
    bool accessorySwitches[2];  // either holds its key down

    uint32_t pressTimeMs = LEAST_MS;
    uint32_t releaseTimeMs = LEAST_MS;
    bool refusalReported;
    uint8_t keyRestriction;
    bool broadcastIsSpoken;  // the caller's key has been released
} self{};

// --- What others are told

void report(uint32_t source, KeyUse state) {
    const bool isRefusal = state == KEY_NOT_GRANTED;
    pers_PostRequest1c70(self.sources[source].requester,
                         TransmitKeyState{.source = source,
                                          .value = isRefusal ? KEY_REFUSED : KEY_NO_OBJECTION,
                                          .flag = isRefusal,
                                          .state = state});
}

Requester terminal() { return {baseLib_OwnUnitAddress(), TALK_HOST_TERMINAL}; }

void txKey_SendNotice(Requester requester, uint32_t source, bool released) {
    pers_PostFor(requester, TalkRequest{.released = released, .source = TalkKey{source}});
}

uint32_t txKey_RouteCode(uint32_t source) {
    const uint32_t mode = self.sources[source].routeMode;
    if (mode != AUDIO_AUTOMATIC) return mode;
    if (btReq_IsBluetoothLinkActive()) return AUDIO_OF_HEADSET;
    return source == TALK_KEY_ACCESSORY ? AUDIO_OF_ACCESSORY : AUDIO_OF_RADIO;
}

void tellSource(uint32_t source) {
    osMsg_Send(TASK_ID_CP, TalkSourceInUse{.source = source,
                                           .bearer = sigRec_GetActiveIndex(),
                                           .overBluetooth = btReq_IsBluetoothLinkActive()});
    pers_PostRequest1ccb(TalkRouteNotice{
        .source = source, .route = source == TALK_KEY_NONE ? 0 : txKey_RouteCode(source)});
}

void selectSource(uint32_t source) {
    self.currentSource = source;
    tellSource(source);
}

void tellSignalling(TrunkKey key) {
    if (!callMgr_OpKey(key)) sysErr_FatalStop(key);
}

// --- Who talks

// Of those that have this set; equals go by their number. False: there is none.
bool chooseBest(bool TxKeySource::*counts) {
    self.bestSource = TALK_KEY_NONE;
    self.anyPriorityKey = false;
    for (uint32_t n = 0; n < TALK_KEYS; n++) {
        const TxKeySource& source = self.sources[n];
        if (!(source.*counts)) continue;
        self.anyPriorityKey |= source.priorityFlag;
        if (self.bestSource == TALK_KEY_NONE ||
            source.priority > self.sources[self.bestSource].priority) {
            self.bestSource = n;
        }
    }
    return self.bestSource != TALK_KEY_NONE;
}
bool txKey_Recount() { return chooseBest(&TxKeySource::granted); }

// The radio's own broadcast lasts for one press of the key.
bool txKey_KeyedCallCondition() {
    return tcfg_Read(permissions_keyedCalls) && callMgr_IsBroadcastCall() && tcfg_IsOutgoingPhase();
}

bool txKey_IsReady() {
    return callMgr_KeyedCallNote() || !txKey_KeyedCallCondition() || !self.broadcastIsSpoken;
}

void keyDown(uint32_t n) {
    alertOut_StopAll();
    callMgr_SetBusy(true);
    if (self.sources[n].priorityFlag && !std::exchange(self.txIndicatorOn, true)) callInd_On12();
    if (tcfg_Read(numbering_otherKey)) {
        emerg_OnKeyRequestB();
    } else {
        emerg_OnKeyRequestA();
    }
    if (n == self.bestSource) {
        btReq_FilterModeForBluetooth(txKey_RouteCode(n));
        selectSource(n);
    }
    tellSignalling(TRUNK_KEY_DOWN);
    if (self.bestSource != TALK_KEY_HEADSET) dspDet_Suspend();
}

void onLastKeyUp() {
    self.refusalReported = false;
    if (txKey_KeyedCallCondition()) {
        if (tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT) self.broadcastIsSpoken = true;
        return callMgr_SetBusy(false);
    }
    callMgr_SetBusy(true);
    // A call for help talks by itself, and isn't cut off by a key that was never its own.
    if (callMgr_IsEmergencyCall() && emerg_IsTransmitting()) return;
    if (callMgr_IsRunning()) tellSignalling(TRUNK_KEY_UP);
}

// --- A source's timer

void startTimer(TxKeySource& source, KeyTimer which) {
    source.running = which;
    osTimer_Start(source.timer, which == KEY_TIMER_PRESS ? self.pressTimeMs : self.releaseTimeMs);
}

// Whoever has pressed or released the key is reminded until the arbiter agrees with him.
void txKey_OnTimer(uint32_t n) {
    TxKeySource& source = self.sources[n];
    if (osTimer_IsRunning(source.timer)) return;
    source.running = KEY_TIMER_NONE;
    if (source.granted == source.pressed) {
        if (!source.pressed) self.refusalReported = false;
        return;
    }
    if (source.pressed && (source.refused || sigRec_GetActiveIndex() != 0)) return;
    startTimer(source, source.pressed ? KEY_TIMER_PRESS : KEY_TIMER_RELEASE);
    txKey_SendNotice(source.requester, n, !source.pressed);
}

void txKey_NoticeBest() {
    if (!txKey_AnyGranted() || !self.sources[self.bestSource].pressed) return;
    txKey_SendNotice(self.sources[self.bestSource].requester, self.bestSource, false);
}

void txKey_ReleaseToSignalling() {
    if (callMgr_IsRunning()) callMgr_OpKey(TRUNK_KEY_UP);
}

// --- Messages

// The user sees somebody else's call already that an outside bearer has yet to let the radio into.
bool isJoining() {
    return callMgr_IsOverBearer() && tcfg_GetCallPhase() == CALL_PHASE_INCOMING &&
           !callMgr_DisplayState().progressSeen;
}

// Or the user would think that he is heard.
void refuse(uint32_t n) {
    self.sources[n].pressValue = false;
    pers_PostFor(REQUESTER_UI, TalkProgress{.code = TALK_NOT_NOW});
    report(n, KEY_NOT_GRANTED);
}

// Also a press that has waited.
void press(uint32_t n) {
    if (!txKey_IsBarred(n) && !callMgr_IsUnseen()) return txKey_Press(n);
    refuse(n);
}

// Whoever listens to the radio has its microphone, but no key.
void cutOffBarred() {
    for (uint32_t n = 0; n < TALK_KEYS; n++) {
        const bool isPressed = self.sources[n].pressed, isHandsFree = n == TALK_KEY_HEADSET;
        if (!self.sources[n].granted || !txKey_IsBarred(n)) continue;
        if (!isPressed && !isHandsFree) continue;
        if (n == TALK_KEY_ACCESSORY) std::ranges::fill(self.accessorySwitches, false);
        txKey_Release(n);
        if (isPressed) refuse(n);
    }
}

void onPress(const TransmitKey& key) {
    txKey_SetPressData(key.source, true, pers_RequesterOf(key), key.secondSwitch != 0);
    const bool waits = callMgr_HoldFlag() && !txKey_AnyGranted() && !txKey_AnyPressedWithOption() &&
                       !callMgr_KeyedCallNote();
    if (!waits && !isJoining()) return press(key.source);
    self.deferred = key.source;
}

void onRelease(const TransmitKey& key) {
    txKey_SetPressData(key.source, false, pers_RequesterOf(key), key.secondSwitch != 0);
    if (self.deferred == key.source) self.deferred = TALK_KEY_NONE;
    txKey_Release(key.source);
}

bool isSource(uint32_t source, int error) {
    if (source >= TALK_KEYS) sysErr_Record(error, source);
    return source < TALK_KEYS;
}

}  // namespace

void txKey_Init() {
    for (uint16_t n = 0; n < TALK_KEYS; n++) {
        self.sources[n] = {
            .priorityFlag = paramDb_ReadField(transmitKey_switchesOutput, n) != 0,
            .priority = static_cast<uint16_t>(paramDb_ReadField(transmitKey_priority, n)),
            .routeMode = pers_StoredTalkAudio(n),
            .timer = osTimer_CreateCallbackArg(
                [](const uintptr_t* source) { osMsg_Call<txKey_OnTimer>(TASK_ID_PERS, *source); },
                n)};
    }
    selectSource(TALK_KEY_NONE);
}

void txKey_SetTiming(uint8_t pressSteps, uint8_t releaseSteps, bool longPress) {
    self.pressTimeMs = LEAST_MS + pressSteps * STEP_MS + (longPress ? LONG_PRESS_MS : 0);
    self.releaseTimeMs = LEAST_MS + releaseSteps * STEP_MS;
}

void txKey_OnMessage(const TransmitKey& key) {
    if (key.keyKind == TRANSMIT_KEY_PRESS) {
        if (!isSource(key.source, key.pressed ? ERROR_PRESSED_SOURCE : ERROR_RELEASED_SOURCE))
            return;
        if (key.pressed) return onPress(key);
        return onRelease(key);
    }
    if (key.keyKind == TRANSMIT_KEYS_BARRED) {
        self.keyRestriction = key.pressed;
        cutOffBarred();
        return pers_PostRequest1c70(
            pers_OwnRequester(),
            TransmitKeyState{.source = key.source, .state = KeyUse{key.pressed}});
    }
    if (key.keyKind != TRANSMIT_KEYS_ON_HOOK) return;
    if (key.pressed) return txKey_AuxKeyUp();
    txKey_AuxKeyDown();
}

void txKey_SetPressData(uint32_t n, bool pressed, Requester requester, bool keyVariant) {
    TxKeySource& source = self.sources[n];
    source.pressValue = pressed;
    source.requester = requester;
    source.keyVariant = keyVariant;
}

// Somebody may listen to a disabled radio, whose user gains nothing by that.
bool txKey_IsBarred(uint32_t source) {
    return radioSvc_IsStunnedOrKilled() ||
           (self.keyRestriction != 0 &&
            paramDb_ReadField(transmitKey_maybeBarred, static_cast<uint16_t>(source)));
}

void txKey_Press(uint32_t n) {
    if (!isSource(n, ERROR_PRESSED_SOURCE)) return;
    TxKeySource& source = self.sources[n];
    if (source.routeMode == AUDIO_OF_HEADSET && !btReq_CheckBluetoothLink()) return;
    if (n == TALK_KEY_ACCESSORY) self.accessorySwitches[source.keyVariant] = true;
    source.pressed = true;
    if (source.running == KEY_TIMER_PRESS || source.granted) return;
    startTimer(source, KEY_TIMER_PRESS);
    txKey_Request(n, source.requester);
    // The display, which learns of a call's end a moment later, may have left the key to that call.
    if (!callMgr_HasCall()) pers_PostFor(REQUESTER_UI, TalkProgress{.code = TALK_CALL_ENDS});
}

void txKey_Release(uint32_t n) {
    if (!isSource(n, ERROR_RELEASED_SOURCE)) return;
    TxKeySource& source = self.sources[n];
    if (n == TALK_KEY_ACCESSORY) {
        self.accessorySwitches[source.keyVariant] = false;
        if (self.accessorySwitches[!source.keyVariant]) return;
    }
    source.pressed = false;
    if (source.running == KEY_TIMER_RELEASE) return;
    startTimer(source, KEY_TIMER_RELEASE);
    txKey_End(n);
}

void txKey_Request(uint32_t n, Requester requester) {
    const bool isAny = n == TALK_KEY_NONE;
    if (!txKey_IsReady() || !callMgr_IsRunning()) {
        if (isAny) return;
        self.sources[n].refused = true;
        if (!std::exchange(self.refusalReported, true)) report(n, KEY_NOT_GRANTED);
        return;
    }
    const bool carriesData = callMgr_GetStartRecord().flags & SIGNALLING_HAS_CALL_DATA;
    if (callMgr_HasDisplayFlags(TRUNK_CALL_OPTION) && (n == MICROPHONE || carriesData)) return;
    if (!isAny) {
        self.sources[n].requester = requester;
        self.sources[n].granted = true;
    }
    if (!txKey_Recount() && !chooseBest(&TxKeySource::pressValue)) return;

    const CallPhase phase = tcfg_GetCallPhase();
    if (phase == CALL_PHASE_INCOMING && !isAny && n != MICROPHONE) callMgr_BusyAndReset();
    if (callPhase_IsConnected(phase)) {
        if (isAny) n = self.bestSource;
        self.sources[n].granted = true;
        keyDown(n);
    }
    if (n == TALK_KEY_ACCESSORY || n == TALK_KEY_HEADSET) report(n, KEY_IN_USE);
}

void txKey_End(uint32_t n) {
    const uint32_t first = n == TALK_KEY_NONE ? 0 : n;
    const uint32_t end = n == TALK_KEY_NONE ? TALK_KEYS : n + 1;
    bool wasGranted = false;
    for (uint32_t i = first; i < end; i++) {
        wasGranted |= std::exchange(self.sources[i].granted, false);
        self.sources[i].refused = false;
    }
    emerg_OnKeyEnd();
    const bool othersTalk = txKey_Recount();
    if (!othersTalk) {
        if (wasGranted) {
            selectSource(TALK_KEY_NONE);
            callMgr_ClearKeyedCallNote();
        }
        for (uint32_t i = first; i < end; i++) report(i, KEY_FREE);
    }
    if (!self.anyPriorityKey && std::exchange(self.txIndicatorOn, false)) callInd_Off12();
    if (tcfg_GetCallPhase() >= CALL_PHASE_OUTGOING) {
        if (!othersTalk) {
            onLastKeyUp();
        } else {
            callMgr_SetBusy(true);
            if (self.bestSource != self.currentSource) selectSource(self.bestSource);
        }
    }
    if (!othersTalk || self.bestSource == TALK_KEY_HEADSET) dspDet_Resume();
}

void txKey_ForgetPresses() {
    for (TxKeySource& source : self.sources) source.pressed = source.pressValue = false;
}

void txKey_PressDeferred() {
    const uint32_t source = std::exchange(self.deferred, TALK_KEY_NONE);
    if (source != TALK_KEY_NONE) press(source);
}

uint32_t txKey_BestSource() { return self.bestSource; }
bool txKey_AnyGranted() { return std::ranges::any_of(self.sources, &TxKeySource::granted); }

bool txKey_AnyPressedWithOption() {
    for (uint16_t n = 0; n < TALK_KEYS; n++) {
        if (self.sources[n].pressValue && paramDb_ReadField(transmitKey_callOption, n)) return true;
    }
    return false;
}

void txKey_PostNoticeBest() { osMsg_Call<txKey_NoticeBest>(TASK_ID_PERS); }
void txKey_PostReleaseToSignalling() { osMsg_Call<txKey_ReleaseToSignalling>(TASK_ID_PERS); }

// Hands-free, he speaks to his neighbour while another one talks in the call.
void txKey_RequestSource2() {
    if (txKey_IsBarred(TALK_KEY_HEADSET) || !callPhase_IsConnected(tcfg_GetCallPhase())) return;
    if (emerg_OthersTalk()) return dspDet_AskAgain();
    if (!emerg_IsTransmitting()) txKey_Request(TALK_KEY_HEADSET, TX_KEY_OF_RADIO);
}

void txKey_EndSource2() {
    const TxKeySource& headset = self.sources[TALK_KEY_HEADSET];
    if (headset.granted && !headset.pressed)
        txKey_End(TALK_KEY_HEADSET);  // else its button is down
}

void txKey_DeselectSource() {
    if (txKey_AnyGranted() && !callMgr_HoldFlag()) tellSource(TALK_KEY_NONE);
}

void txKey_NoticeSource1Waiting(bool isToldAgain) {
    if (isToldAgain && self.sources[TALK_KEY_ACCESSORY].pressed) return;
    txKey_SendNotice(terminal(), TALK_KEY_ACCESSORY, false);
}
void txKey_NoticeSource1Released() { txKey_SendNotice(terminal(), TALK_KEY_ACCESSORY, true); }

void txKey_AuxKeyDown() {
    if (paramDb_ReadField(auxiliaryKey_keepsBusy)) return;
    if (callMgr_HasCall()) callMgr_BusyAndReset();
    callInd_On11();
}

void txKey_AuxKeyUp() {
    if (paramDb_ReadField(auxiliaryKey_keepsBusy)) return;
    callMgr_WithdrawWaitingCall();
    if (callMgr_HasCall() && !callMgr_HasDisplayFlags(TRUNK_CALL_STEALTH)) callMgr_SetBusy(false);
    callInd_Off11();
}

void txKey_SetKeyedCallNote(bool note) { self.broadcastIsSpoken = note; }
