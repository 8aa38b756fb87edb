#include "pers/talk/talkKeys.h"

#include <algorithm>
#include <utility>

#include "bluetooth/devices/btMenu.h"
#include "cp/audio/alertTones.h"
#include "cp/channel/presentChannel.h"
#include "cp/signalling/toneSignalling.h"
#include "cp/speaker/accessoryAudio.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/localCall.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/requestTx.h"
#include "pers/channel/activityList.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/core/persNotices.h"
#include "pers/directory/dirReq.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/lines/selectionLines.h"
#include "pers/messages/sendJob.h"
#include "pers/records/radioStatus.h"
#include "pers/talk/keyToAir.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t CHANNEL_MS = 2000;

constexpr uint8_t BLOCKS_ALL = KEY_CLASS_EMERGENCY | KEY_CLASS_LOCKOUT | KEY_CLASS_TIMEOUT;

enum KeyAction : uint32_t {  // another value: the key does nothing
    KEY_TAKES_CALL = 1,      // a call that is shown is over when somebody talks
    KEY_LEAVES_CALL = 2,
};

enum KeyState : uint8_t {
    KEY_IDLE,
    KEY_CALLS,  // or the user is asked whom
    KEY_AWAITS_CHANNEL,
    KEY_TRANSMITS,  // keyToAir has it
};

struct Key {
    TalkKey index;
    KeyState state;
    bool pressed;
    bool hasCalled;
    bool barredOnChannel;
    bool isKept;  // pressed while keys are deferred, or before a channel that has been chosen
    TransmitKey kept;
    bool talksOn;  // behind the alarm that has cut it off
    Requester requester;
    ChannelEntry channel;
};
constexpr Key noKeys[] = {{TALK_KEY_MICROPHONE}, {TALK_KEY_ACCESSORY}, {TALK_KEY_HEADSET}};

enum KeySwitch : uint8_t { HELD_BY_HAND = 1, HELD_BY_VOICE = 2 };

constinit struct {
    Key keys[TALK_KEYS];
    uint8_t switches[TALK_KEYS];  // KeySwitch, added up

    uint8_t blocked;  // KeyClass, added up
    uint8_t modes;    // KeyMode, added up
    bool emergency;
    bool defersForAlarm;
    bool held;
    bool defers;
    bool showsBlocked;
    SoftTimer* channelGuard;
} self{};

uint32_t setting(const Key& key, ParamField field) {
    return paramDb_ReadField(field, static_cast<uint16_t>(key.index));
}
// The rules of all keys stand in the first one's record.
bool rule(const Key& key, ParamField field) {
    return paramDb_ReadField(field, 0, static_cast<uint8_t>(key.index)) != 0;
}

bool isBusy(const Key& key) { return key.state != KEY_IDLE; }
bool isDown(const Key& key) { return key.pressed || key.isKept; }
bool awaitsChannel(const Key& key) { return key.state == KEY_AWAITS_CHANNEL; }

void setOutput(OutputFunction output, bool on) {
    pers_PostRequest1c9c(OutputRequest{.function = output, .active = on});
}

// --- What speaks against a key

uint8_t classesOf(const Key& key) {
    uint8_t classes = BLOCKS_ALL;
    if (rule(key, transmitKey_blockedInEmergency)) classes |= KEY_CLASS_EMERGENCY_CHANNEL;
    if (rule(key, transmitKey_maybeBarred)) classes |= KEY_CLASS_BARRED;
    return classes;
}
// Whoever calls for help may talk, however long he has talked before.
uint8_t blockedClasses() {
    return self.emergency ? self.blocked & ~KEY_CLASS_LOCKOUT : self.blocked;
}
bool isBlocked(const Key& key) { return classesOf(key) & blockedClasses(); }

bool isBarredOnHook(const Key& key) {
    return !self.emergency && (self.modes & KEY_MODE_ON_HOOK) &&
           rule(key, transmitKey_barredOnHook);
}
bool isBarred(const Key& key) {
    return isBarredOnHook(key) ||
           (!self.emergency && (self.modes & KEY_MODE_WITHOUT_CALL) && key.barredOnChannel);
}

// --- The end of a key's use

void tellUse(const Key& key, KeyUse use) {
    pers_PostRequest1c70(key.requester, TransmitKeyState{.source = key.index, .state = use});
}

// A test transmission uses the microphone's key, and doesn't outlast it.
void endTest(const Key& key) {
    if (key.index == TALK_KEY_MICROPHONE) sysAux_EndDspFlag();
}

bool isOnDmrChannel() { return pers_CurrentServiceProfileType() == PROFILE_KIND_DMR_PROFILE; }

// An emergency ends whatever transmits, also the speech of the user who calls for help. Where the
// radio calls for him he may lie on his key, and nobody could answer.
bool isCutByOwnAlarm(const Key& key) {
    return key.pressed && emergencyChannel_IsSought() && !alarmMon_HasCalledForHelp();
}

void tellEnd(Key& key, KeyEnd reason) {
    endTest(key);
    key.talksOn = isCutByOwnAlarm(key);
    if (!key.talksOn) {
        pers_PostFor(key.requester, TalkKeyNotice{.source = key.index, .value = reason});
    }
    // Hands-free the next speech is one behind a pause: else a noisy cab would talk without end.
    if (self.blocked & KEY_CLASS_TIMEOUT) return;
    pers_PostFor(key.requester, TalkKeyEnded{.source = key.index, .value = reason});
}

// On DMR channels a key's call waits until that of the speech before it is over.
bool keepsCall(const Key& key) {
    return isBusy(key) && !(key.state == KEY_CALLS && pers_IsProfileType6(key.channel));
}

void finish(Key& key) {
    const KeyState former = std::exchange(key.state, KEY_IDLE);
    if (std::ranges::any_of(self.keys, keepsCall)) return;
    if (self.channelGuard) osTimer_Stop(self.channelGuard);
    const bool endsCall = former == KEY_AWAITS_CHANNEL && key.hasCalled;
    if (former == KEY_TRANSMITS || endsCall) pers_RaiseIndication(INDICATION_TALK_OVER);
}

void refuse(Key& key) {
    tellEnd(key, KEY_REFUSED);
    finish(key);
}

void linkSlot_OnChannelSelection(ChannelSelection result);

// A scan that has stopped for its speech goes on.
void refuseOnChannel(Key& key) {
    refuse(key);
    if (!linkSlot_AnyBusy()) pers_CancelPendingSelection(linkSlot_OnChannelSelection);
}

// --- From the key to the transmitter

void open(Key& key) {
    uint16_t profile;  // of the channel that the speech goes to: a scan may have just chosen it
    if (pers_GetSelectedItem(&profile)) linkSlot_ApplyChannelRestrictions(profile);
    if (isBarred(key)) return refuseOnChannel(key);
    if (self.defersForAlarm) {
        if (isOnDmrChannel()) dmrConv_PostSpeechWaits(true);
        return;
    }
    key.state = KEY_TRANSMITS;
    if (self.emergency) emergRepeat_OnTalkKey();
    reqTx_OnTalkKey();
    linkMachine_Submit({.key = key.index,
                        .priority = setting(key, transmitKey_priority),
                        .emergency = self.emergency,
                        .skipsSteps = key.hasCalled});
    if (pers_IsProfileType6(key.channel)) dmrConv_PostGiveWayToSpeech();
}

void forAllThatAwaitChannel(void (*act)(Key& key)) {
    for (Key& key : self.keys) {
        if (awaitsChannel(key)) act(key);
    }
}

void linkSlot_OnChannelSelection(ChannelSelection result) {
    if (self.channelGuard) osTimer_Stop(self.channelGuard);
    forAllThatAwaitChannel(result == SELECTION_SAME ? open : [](Key& key) { refuse(key); });
}

void onNoChannel() {
    if (osTimer_IsRunning(self.channelGuard)) return;
    forAllThatAwaitChannel([](Key& key) { refuse(key); });
    pers_CancelPendingSelection(linkSlot_OnChannelSelection);
}
void postNoChannel() { osMsg_Call<onNoChannel>(TASK_ID_PERS); }

void awaitChannel() {
    if (!self.channelGuard) self.channelGuard = osTimer_CreateFunction(postNoChannel);
    osTimer_Start(self.channelGuard, CHANNEL_MS);
}

// After a call the user presses again to talk, unless the key's settings say otherwise.
bool isCallEnough(const Key& key) {
    enum { CALL_ONLY, TALK_WITHOUT_ANSWER };
    if (!key.hasCalled || pers_IsProfileType6(key.channel)) return false;
    switch (setting(key, transmitKey_afterCall)) {
        case CALL_ONLY:
            return true;
        case TALK_WITHOUT_ANSWER: {
            uint16_t profile;
            return !dbGet_FindProfile(key.channel, &profile) ||
                   paramDb_ReadField(profile_waitForAnswer, profile) != 0;
        }
    }
    return false;
}

void connect(Key& key) {
    const bool othersAwait = std::ranges::any_of(self.keys, awaitsChannel);
    key.state = KEY_AWAITS_CHANNEL;
    const uint32_t action = setting(key, transmitKey_action);
    if (action != KEY_TAKES_CALL && action != KEY_LEAVES_CALL) return finish(key);
    if (isCallEnough(key)) return finish(key);
    if (isBarredOnHook(key)) return refuse(key);
    if (othersAwait) return;
    if (key.hasCalled) return open(key);
    switch (pers_RequestAnyChannelSelection(linkSlot_OnChannelSelection)) {
        case SELECTION_SAME:
            return open(key);
        case SELECTION_PENDING:
            return awaitChannel();
        case SELECTION_OTHER:
        case SELECTION_REFUSED:
            return refuse(key);
    }
}

// --- A call before the speech

void onCalled(CallOutcome outcome, CallFailure result) {
    const bool noneToMake = outcome == CALL_FAILED && result == CALL_NONE_TO_MAKE;
    const bool talks = outcome != CALL_FAILED || noneToMake;
    bool anyWaits = false;
    for (Key& key : self.keys) {
        if (key.state != KEY_CALLS) continue;
        anyWaits = true;
        if (outcome != CALL_DONE || !pers_IsProfileType6(key.channel)) {
            pers_PostRequest1c17(
                key.requester,
                SendOutcome{.outcome = outcome, .value = result, .route = SEND_ROUTE_CALL});
        }
        if (noneToMake) key.hasCalled = false;
        talks ? connect(key) : refuse(key);
    }
    if (!anyWaits || !linkSlot_AnyBusy()) pers_RaiseIndication(INDICATION_TALK_OVER);
}
void postCalled(CallOutcome outcome, CallFailure result) {
    osMsg_Call<onCalled>(TASK_ID_PERS, outcome, result);
}

// On DMR channels the speech itself is the call: a service that lasts as long.
Key& keyOf(void* data) { return self.keys[*static_cast<uint32_t*>(data)]; }
void onServiceEnded(void* data) {
    Key& key = keyOf(data);
    if (!isBusy(key)) return;
    if (key.state == KEY_TRANSMITS) linkMachine_Withdraw(key.index, true);
    refuse(key);
}
constexpr ServiceHandlers talkService = {
    .start = [](void*) { postCalled(CALL_DONE, CALL_NO_REASON); },
    .end = [](Requester, void* data, uint32_t) { onServiceEnded(data); },
    .filter =
        [](Indication indication, void*) {
            // Others may end meanwhile, such as a status that no longer waits. Another key may wait
            // for its own turn to call.
            const bool isOver = indication == INDICATION_TALK_OVER ||
                                indication == INDICATION_KEY_CALL_OVER || !linkSlot_AnyBusy();
            return isOver ? INDICATION_ACCEPTED_BY_ALL : INDICATION_IGNORED;
        },
    .arbitrate =
        [](bool, ServiceKind newcomer, void*) {
            const bool isTone = newcomer == SERVICE_TONES || newcomer == SERVICE_OTHER_TONES;
            return isTone ? ARBITRATE_NEST : ARBITRATE_WAIT;
        },
    .rejected = [](Requester, void* data) { onServiceEnded(data); },
};

void callFirst(Key& key) {
    key.hasCalled = true;
    if (!pers_IsProfileType6(key.channel)) {
        const auto item = static_cast<uint16_t>(setting(key, transmitKey_call));
        return callReq_Kind22Default(postCalled, key.requester, key.channel, item);
    }
    auto* index = static_cast<uint32_t*>(osHeap_Alloc(sizeof key.index));
    *index = key.index;
    pers_StartService(key.channel, SERVICE_TALK_KEY, key.requester, index, talkService);
}

void callEntry(Key& key) {
    key.hasCalled = true;
    if (!dirReq_CallProgrammedEntry(key.channel, postCalled)) onCalled(CALL_FAILED, CALL_REFUSED);
}

bool awaitsCall(const Key& key) { return key.state == KEY_CALLS && !key.hasCalled; }

bool callsFirst(const Key& key) {
    if (self.emergency || callFlag_IsActive() || sendJob_AnyOnAir()) return false;
    return pers_IsProfileType6(key.channel) ||
           (setting(key, transmitKey_callsFirst) != 0 && !self.held && !reqTx_IsAnsweredAloud());
}

// Whoever has let go of his key for a moment talks behind its call, as if he had held it, and so
// does who has called from the menu.
bool joinsCall(Key& key) {
    const CallSession* call = reqCall_Newest();
    if (!call) return false;
    const bool converses = call->request.callClass == CALL_CLASS_CONVERSATION;
    key.hasCalled = !converses && call->request.client.done == postCalled;
    return converses || key.hasCalled;
}

void startCall(Key& key) {
    key.state = KEY_CALLS;
    if (!pers_IsProfileType6(key.channel) && joinsCall(key)) return;
    // Whoever has chosen a group wants to talk to that one.
    const bool isChosen = profSet_HasChosenGroup(key.channel);
    switch (isChosen ? CHANNEL_CALLS_AS_USUAL : pers_TalkKeyCallsChecked(key.channel)) {
        case CHANNEL_CALLS_NOBODY:
            return onCalled(CALL_FAILED, CALL_REFUSED);
        case CHANNEL_CALLS_TARGET:
            if (!dirReq_NamesItself(key.channel)) return callEntry(key);
            break;  // PTT of the party itself talks to its group
        case CHANNEL_CALLS_AS_KEY_SAYS:
        case CHANNEL_CALLS_AS_USUAL:
            break;
    }
    callFirst(key);
}

// --- A press

bool takesCall(const Key& key) {
    return !self.emergency && setting(key, transmitKey_action) == KEY_TAKES_CALL;
}

KeyEnd objectionTo(const Key& key) {
    if (classesOf(key) & self.blocked & KEY_CLASS_EMERGENCY_CHANNEL) {
        return KEY_REFUSED_FOR_EMERGENCY;
    }
    return isBlocked(key) || isBarredOnHook(key) ? KEY_REFUSED : KEY_NO_OBJECTION;
}

// Whether others talk on the channel: some keys open the squelch with the first press.
bool listensFirst(const Key& key) {
    if (self.emergency || setting(key, transmitKey_listensFirst) == 0) return false;
    if (pers_IsProfileType6(key.channel)) return false;
    const bool always = takesCall(key);
    return (always || dataMode_IsOn()) && chanLevel_OpenForTalkKey();
}

void begin(Key& key) {
    key.channel = linkSlot_TalkChannel();
    key.hasCalled = false;
    if (const KeyEnd objection = objectionTo(key)) return tellEnd(key, objection);
    if (takesCall(key)) rxCall_OnLinkSlot();
    if (listensFirst(key)) return;
    if (callsFirst(key)) {
        startCall(key);
    } else {
        connect(key);
    }
}

// --- Requests

void linkSlot_Request(const TransmitKey& request) {
    Key& key = self.keys[request.source];
    key.requester = pers_RequesterOf(request);
    const bool isFirst = std::ranges::none_of(self.keys, isDown);
    const bool othersTalk = linkSlot_AnyBusy();
    key.isKept = self.defers || toneSig_AreOnAir() || selLine_KeyWaits() || pers_MakesTalkWait();
    key.pressed |= !key.isKept;
    if (isFirst) tellUse(key, KEY_IN_USE);
    if (key.isKept) {
        key.kept = request;
        return;
    }
    if (setting(key, transmitKey_switchesOutput)) setOutput(OUTPUT_FN_TALK_KEY, true);
    if (!othersTalk) osMsg_SendEvent(TASK_ID_PERS, NOTICE_TALK_PERMITTED);
    callSess_DropMissedCandidate();
    if (!isBusy(key)) begin(key);
}

void talkOn(Key& key) {
    const bool isHeld = std::exchange(key.talksOn, false) && key.pressed && !isBusy(key);
    if (isHeld && objectionTo(key) == KEY_NO_OBJECTION) begin(key);
}

void linkSlot_Terminate(Key& key) {
    switch (key.state) {
        case KEY_IDLE:
            return;
        case KEY_CALLS:
            return finish(key);
        case KEY_AWAITS_CHANNEL:
            finish(key);
            if (std::ranges::any_of(self.keys, awaitsChannel)) return;
            pers_CancelPendingSelection(linkSlot_OnChannelSelection);
            if (self.defersForAlarm) dmrConv_PostSpeechWaits(false);
            return;
        case KEY_TRANSMITS:
            linkMachine_Withdraw(key.index, false);
            return finish(key);
    }
}

// Where public address is on; false: the key is for the channel, or waits for tones that go out.
bool speakOutside(const Key& key) {
    return !isBusy(key) && !toneSig_AreOnAir() && linkSlot_PressPublic(key.index);
}

void release(Key& key) {
    const bool wasKept = std::exchange(key.isKept, false);
    const bool wasPressed = std::exchange(key.pressed, false);
    if (!wasPressed && !wasKept) return;
    endTest(key);
    if (key.state == KEY_TRANSMITS && setting(key, transmitKey_action) == KEY_TAKES_CALL) {
        persScan_OnTalkOver();
    }
    linkSlot_Terminate(key);
    if (std::ranges::none_of(self.keys, isDown)) tellUse(key, KEY_FREE);
    if (!wasPressed) return;
    if (setting(key, transmitKey_switchesOutput)) setOutput(OUTPUT_FN_TALK_KEY, false);
    if (!linkSlot_AnyBusy()) osMsg_SendEvent(TASK_ID_PERS, NOTICE_TALK_ENDED);
}

void onKey(const TransmitKey& request) {
    const bool pressed = request.pressed != 0;
    if (request.source >= TALK_KEY_NONE) {
        sysErr_Record(pressed ? 950 : 1045, request.source);
        return;
    }
    // One key may have been pressed twice, by the headset's button and by its user's voice.
    const uint8_t bit = request.secondSwitch != 0 ? HELD_BY_VOICE : HELD_BY_HAND;
    uint8_t& switches = self.switches[request.source];
    switches = pressed ? switches | bit : switches & ~bit;
    if (!pressed && switches != 0) return;
    Key& key = self.keys[request.source];
    if (!pressed) {
        linkSlot_ReleasePublic(request.source);
        return release(key);
    }
    if (request.unit != 0 && request.unit != baseLib_OwnUnitAddress()) return;
    if (linkSlot_Mode(request.source) != AUDIO_OF_HEADSET) {
        btReq_PostBluetoothState(false);
    } else if (!btReq_CheckBluetoothLink()) {
        return;
    }
    if (speakOutside(key)) return;
    linkSlot_Request(request);
}

// Off its hook the microphone stops a scan, and some channels are heard without their signal.
void onHook(bool on) {
    if (on) {
        linkSlot_SetModeBits(KEY_MODE_ON_HOOK);
    } else {
        linkSlot_ClearModeBits(KEY_MODE_ON_HOOK);
    }
    if (!on) rxCall_OnLinkSlot();
    persScan_OnHook(on);
    uint16_t profile;
    const bool opens =
        !on && pers_GetSelectedItem(&profile) && paramDb_ReadField(profile_opensSquelch, profile);
    chanLevel_Step(opens ? MONITOR_PROFILE_OPENS : MONITOR_PROFILE_CLOSES);
    setOutput(OUTPUT_FN_ON_HOOK, !on);
}

void defer(bool on, bool replays) {
    self.defers = on;
    if (replays) linkSlot_Replay();
}

void showBlocked() {
    const bool shown = std::ranges::any_of(self.keys, [](const Key& key) {
        return isBlocked(key) && setting(key, transmitKey_showsBlocked) != 0;
    });
    if (std::exchange(self.showsBlocked, shown) != shown) setOutput(OUTPUT_FN_KEYS_BLOCKED, shown);
}

void block(Key& key) {
    if (self.blocked & KEY_CLASS_EMERGENCY_CHANNEL) linkSlot_ReleasePublic(key.index);
    if (!isBusy(key)) return;
    if (awaitsChannel(key)) return refuseOnChannel(key);
    if (key.state == KEY_TRANSMITS) linkMachine_Withdraw(key.index, true);
    refuse(key);
}

}  // namespace

void linkSlot_LoadConfiguration() {
    std::ranges::copy(noKeys, self.keys);
    for (uint8_t& switches : self.switches) switches = 0;
    self.blocked = 0;
    self.modes = KEY_MODE_WITHOUT_CALL;
    self.emergency = self.defersForAlarm = self.held = self.defers = self.showsBlocked = false;
}

void linkSlot_Replay() {
    pers_ReplaySerialTalk();
    if (self.defers) return;
    for (Key& key : self.keys) {
        if (!key.isKept) continue;
        if (speakOutside(key)) {
            release(key);
        } else {
            linkSlot_Request(key.kept);
        }
    }
}

void linkSlot_LogPress(const TransmitKey& key) {
    constexpr uint32_t ANY_KEY = 99;
    const bool isOutside = key.source == TALK_KEY_ACCESSORY || key.source == TALK_KEY_HEADSET;
    if (isOutside && key.keyKind == TRANSMIT_KEY_PRESS) smlog_WriteKeyPress(ANY_KEY, 0);
}

void linkSlot_OnRequest(const TransmitKey& request) {
    const bool on = request.pressed != 0;
    switch (request.keyKind) {
        case TRANSMIT_KEY_PRESS:
            return onKey(request);
        case TRANSMIT_KEYS_BARRED:
            return on ? linkSlot_BlockClasses(KEY_CLASS_BARRED)
                      : linkSlot_UnblockClasses(KEY_CLASS_BARRED);
        case TRANSMIT_KEY_AUDIO:
            return osMsg_Call<audioPathClient_Request>(TASK_ID_CP, on);
        case TRANSMIT_KEYS_ON_HOOK:
            return onHook(on);
        case TRANSMIT_KEYS_DEFERRED:
            return defer(on, request.unit != 0);
    }
}

void linkSlot_BlockClasses(uint8_t classes) {
    self.blocked |= classes;
    for (Key& key : self.keys) {
        if (isBlocked(key)) block(key);
    }
    if (linkSlot_AreAllBlocked()) pers_EndSerialTalk();
    showBlocked();
}
void linkSlot_UnblockClasses(uint8_t classes) {
    self.blocked &= ~classes;
    showBlocked();
}
void linkSlot_CutOff() {
    linkSlot_BlockClasses(KEY_CLASS_TIMEOUT);
    linkSlot_UnblockClasses(KEY_CLASS_TIMEOUT);
}
void linkSlot_BlockForEmergency(bool all) {
    self.emergency = true;
    linkSlot_BlockClasses(all ? KEY_CLASS_EMERGENCY : KEY_CLASS_EMERGENCY_CHANNEL);
}
void linkSlot_UnblockForEmergency() {
    self.emergency = false;
    linkSlot_UnblockClasses(KEY_CLASS_EMERGENCY | KEY_CLASS_EMERGENCY_CHANNEL);
}
void linkSlot_SetModeBits(uint8_t bits) { self.modes |= bits; }
void linkSlot_ClearModeBits(uint8_t bits) { self.modes &= ~bits; }
void linkSlot_SetHold(bool held) { self.held = held; }
void linkSlot_DeferForAlarm(bool deferred) {
    if (std::exchange(self.defersForAlarm, deferred) && !deferred) forAllThatAwaitChannel(open);
    for (Key& key : self.keys) talkOn(key);
}

ChannelEntry linkSlot_TalkChannel() {
    // The user's choice, which the end of his last words still holds up.
    const ChannelActivity& head = actList_Head();
    if (head.state == ACT_ABORTED && head.foreground && head.activityKind == ACT_KIND_CHANNEL)
        return ChannelEntry{head.target};
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    return channel == persScan_TalkChannel() ? persScan_AnswerChannel() : channel;
}

bool linkSlot_IsModeFlagSet() { return self.modes & KEY_MODE_ON_HOOK; }
bool linkSlot_AreAllBlocked() { return blockedClasses() & BLOCKS_ALL; }
bool linkSlot_TakesCall() {
    return std::ranges::any_of(self.keys,
                               [](const Key& key) { return isBusy(key) && takesCall(key); });
}
bool linkSlot_AnyBusy() { return std::ranges::any_of(self.keys, isBusy); }
void linkSlot_OnQuiet() {
    for (Key& key : self.keys) {
        if (awaitsCall(key) && reqTx_IsAnsweredAloud()) connect(key);
    }
}
void linkSlot_OnCallOver(const CallClient& client, CallOutcome outcome, CallFailure result) {
    const bool isTold = client.done == postCalled;
    if (!isTold && std::ranges::any_of(self.keys, awaitsCall)) postCalled(outcome, result);
}
uint32_t linkSlot_FirstBusy() {
    const Key* first = std::ranges::find_if(self.keys, isBusy);
    return first == std::end(self.keys) ? TALK_KEY_NONE : first->index;
}

TalkAudio linkSlot_Mode(uint32_t key) {
    const TalkAudio mode = pers_StoredTalkAudio(static_cast<uint16_t>(key));
    if (mode != AUDIO_AUTOMATIC) return mode;
    if (btReq_IsBluetoothLinkActive()) return AUDIO_OF_HEADSET;
    return key == TALK_KEY_ACCESSORY ? AUDIO_OF_ACCESSORY : AUDIO_OF_RADIO;
}

TalkAudio pers_StoredTalkAudio(uint16_t transmitKey) {
    const uint32_t path = paramDb_ReadField(transmitKey_audio, transmitKey);
    return TalkAudio{paramDb_ReadField(audioPath_talkAudio, static_cast<uint16_t>(path))};
}

// On DMR channels the speech is a service of its own, which waits for the end of the call.
bool linkSlot_TalksBehindCall() {
    return std::ranges::any_of(self.keys, [](const Key& key) {
        return isBusy(key) && key.hasCalled && !pers_IsProfileType6(key.channel) &&
               !isCallEnough(key);
    });
}

void linkSlot_EndOpenSlots(KeyEnd reason) {
    bool wasOnAir = false;
    for (Key& key : self.keys) {
        if (key.state != KEY_TRANSMITS) continue;
        key.state = KEY_IDLE;
        tellEnd(key, reason);
        wasOnAir = true;
    }
    // Also if the key that has called is no longer the one that talks.
    if (wasOnAir) pers_RaiseIndication(INDICATION_KEY_CALL_OVER);
}

void linkSlot_ApplyChannelRestrictions(uint16_t profile) {
    constexpr ParamField bars[] = {profile_barMicrophoneKey, profile_barAccessoryKey,
                                   profile_barHeadsetKey};
    for (Key& key : self.keys) {
        key.barredOnChannel = paramDb_ReadField(bars[key.index], profile) != 0;
    }
}

void linkSlot_PlayTalkPermit() {
    uint16_t profile;
    if (pers_GetSelectedItem(&profile) && !dbGet_IsDmrProfile(profile) &&
        paramDb_ReadField(profile_talkPermitTone, profile) != 0) {
        linkSlot_PlayGoAhead();
    }
}

// It takes the microphone off the air, and hands-free speech doesn't wait for it.
void linkSlot_PlayGoAhead() {
    if (self.switches[TALK_KEY_HEADSET] != HELD_BY_VOICE)
        alertQ_Play(ALERT_TONE_GO_AHEAD, nullptr, 0);
}
