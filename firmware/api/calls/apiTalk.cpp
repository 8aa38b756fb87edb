#include "api/calls/apiTalk.h"

#include "api/core/apiClaim.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"

namespace {

constexpr std::string_view TALK = "voice/v0/talk";
constexpr uint32_t LONGEST_WAIT_MS = 5000;
constexpr uint32_t CALL_ENDS_WITHIN_MS = 500;
static_assert(uint8_t{API_HOST_CALLS} == TALK_HOST_APPLICATION);

enum TalkState : uint32_t { TALK_NONE = 1, TALK_WAITING, TALK_TALKING, TALK_ENDED };

constinit struct {
    bool intent;
    bool ended;  // by the radio
    bool transmitting;
    bool hasTalked;  // since the key was pressed
    uint64_t pressedMs;
    bool needsConnection;
    bool connected;
    uint32_t keyInUse;
    bool waits;
    SoftTimer* waiting;
    ApiClaim claim;
} self{};

TalkState talkState() {
    if (self.ended) return TALK_ENDED;
    if (!self.intent) return TALK_NONE;
    const bool isOnAir = self.transmitting && self.keyInUse == TALK_KEY_ACCESSORY;
    return isOnAir && (self.connected || !self.needsConnection) ? TALK_TALKING : TALK_WAITING;
}

void api_VoiceSendTalkRequest(bool press) {
    constexpr uint32_t REPORTS_OF_KEY_IN_USE = 3;
    const Requester requester = api_Requester(API_HOST_CALLS);
    pers_PostFor(requester, ReportSwitch{.which = REPORTS_OF_KEY_IN_USE, .on = true});
    pers_PostFor(requester, TalkRequest{.released = !press, .source = TALK_KEY_ACCESSORY});
}

void api_VoiceTalkRefresh() {
    const bool waits = talkState() == TALK_WAITING;
    if (talkState() == TALK_TALKING) self.hasTalked = true;
    if (!waits) osTimer_Stop(self.waiting);
    if (waits && !self.waits) osTimer_Start(self.waiting, LONGEST_WAIT_MS);
    self.waits = waits;
    coap_ResourceChanged(TALK);
}

void dropIntent() {
    if (!self.intent) return;
    apiClaim_End(&self.claim);
    self.intent = false;
    self.ended = true;
    api_VoiceSendTalkRequest(false);
    api_VoiceTalkRefresh();
}

void api_VoiceTalkOnTimeout() {
    if (self.waits && !osTimer_IsRunning(self.waiting)) dropIntent();
}

// --- Notices

void onMode(const ModeNotice& notice) { self.needsConnection = notice.mode == MODE_STATUS_TRUNKED; }

// A text or a status that has failed says nothing about the key, nor does another call that is
// refused because one stands.
void onDialAnswer(const DialAnswer& answer) {
    if (api_IsFor(API_HOST_MESSAGES, answer) || api_IsFor(API_HOST_TRUNKED_TEXTS, answer)) return;
    if (self.connected || answer.isOfMessage) return;
    const uint32_t result = answer.result;
    const bool noCall = result <= TRUNK_REFUSED || result == TRUNK_NO_SERVICE ||
                        result == TRUNK_NOT_POSSIBLE || result == TRUNK_NOT_POSSIBLE + 1;
    if (self.needsConnection && noCall) dropIntent();
}

// Also when the call before the speech has failed.
void onKeyState(const TransmitKeyState& key) {
    if (key.state == KEY_NOT_GRANTED) dropIntent();
}

void onTransmit(const TransmitNotice& notice) {
    if (notice.on <= TRANSMIT_ABORTED) self.transmitting = notice.on == TRANSMIT_ON;
    if (notice.on == TRANSMIT_ABORTED) dropIntent();
    if (self.intent) api_VoiceTalkRefresh();
}

// The user may talk by the same key already, and then no news of it comes.
void onKeyInUse(const TalkRouteNotice& notice) {
    self.keyInUse = notice.source;
    if (self.intent) api_VoiceTalkRefresh();
}

// --- Resources

ApiResult getTalk(const ApiQuery&, api_TalkStatus& out) {
    out = {.has_state = true, .state = talkState()};
    return API_DONE;
}

ApiResult press(const ApiQuery& query, ApiAnswer& answer) {
    apiClaim_Begin(&self.claim, query, dropIntent);
    if (!self.intent) {
        self.intent = true;
        self.ended = self.hasTalked = false;
        self.pressedMs = osClock_Milliseconds();
        answer.code = COAP_CREATED;
        api_VoiceSendTalkRequest(true);
    }
    api_VoiceTalkRefresh();
    return API_DONE;
}

ApiResult release(const ApiQuery&) {
    apiClaim_End(&self.claim);
    self.intent = self.ended = false;
    api_VoiceSendTalkRequest(false);
    api_VoiceTalkRefresh();
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = TALK, .observable = true, .get = answers<getTalk>},
    {.path = "voice/v0/talk/intent", .put = acts<press>, .del = acts<release>, .calls = true},
};

constexpr MsgRow notices[] = {
    on<ModeNotice::ID, onMode>,           on<DialAnswer::ID, onDialAnswer>,
    on<TransmitKeyState::ID, onKeyState>, on<TransmitNotice::ID, onTransmit>,
    on<TalkRouteNotice::ID, onKeyInUse>,
};

void start() {
    self.waiting = osTimer_CreateCall([] { osMsg_Call<api_VoiceTalkOnTimeout>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_Talk = {resources, notices, start};

void api_VoiceTalkCallConnected() {
    self.connected = true;
    if (self.intent && self.needsConnection) api_VoiceTalkRefresh();
}

void api_VoiceTalkCallReleased() {
    self.connected = false;
    // What was on the air right behind the press may have been the end of the former call. The key
    // is for the next one then.
    if (osClock_Milliseconds() - self.pressedMs < CALL_ENDS_WITHIN_MS) self.hasTalked = false;
    if (self.needsConnection && self.hasTalked) dropIntent();
}
