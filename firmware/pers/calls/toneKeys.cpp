#include "pers/calls/toneKeys.h"

#include <utility>

#include "pers/calls/callRequests.h"
#include "pers/calls/signallingTx.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/keyToAir.h"
#include "platform/BaseLibrary/boundedList.h"

namespace {

constexpr size_t MOST_WAITING = 15;
constexpr char KEY_UP = '\0';

enum KeysState : uint8_t { KEYS_IDLE, KEYS_STARTING, KEYS_RUNNING, KEYS_STOPPING };

constinit struct {
    KeysState state;
    bool keyIsDown;  // as the CP task knows it
    BoundedList<char, MOST_WAITING> waiting;
    ToneKey request;  // the last key that went down
} self{};

void send(char key) {
    self.keyIsDown = key != KEY_UP;
    if (!self.keyIsDown) return osMsg_SendEvent(TASK_ID_CP, CP_MSG_TONE_END);
    osMsg_Send(TASK_ID_CP, ToneDigit{.digit = static_cast<uint8_t>(key)});
}

void cpSig_OnStarted() {
    if (self.state != KEYS_STARTING) return;
    self.state = KEYS_RUNNING;
    for (const char key : std::exchange(self.waiting, {})) send(key);
}
void cpSig_OnOwnerStopping() {
    if (self.state != KEYS_IDLE) self.state = KEYS_STOPPING;
}
constexpr SigTxOps ownerOps{.started = cpSig_OnStarted,
                            .cancelling = cpSig_OnOwnerStopping,
                            .finished = cpSig_OnOwnerStopping};

void cpSig_Start();

// Keys that came while the transmission ended get one of their own.
void cpSig_OnOwnerClosed(CallOutcome outcome, CallFailure result) {
    if (std::exchange(self.state, KEYS_IDLE) == KEYS_IDLE) return;
    if (self.keyIsDown) send(KEY_UP);
    pers_PostRequest1c17(
        pers_RequesterOf(self.request),
        SendOutcome{.outcome = outcome, .value = result, .route = self.request.mode});
    if (outcome != CALL_DONE) self.waiting = {};
    while (!self.waiting.empty() && self.waiting[0] == KEY_UP) self.waiting.dropFirst();
    if (!self.waiting.empty()) cpSig_Start();
}

void cpSig_Start() {
    const CallClient client{pers_RequesterOf(self.request),
                            [](CallOutcome outcome, CallFailure result) {
                                osMsg_Call<cpSig_OnOwnerClosed>(TASK_ID_PERS, outcome, result);
                            }};
    self.state = KEYS_STARTING;
    if (self.request.mode == SEND_ROUTE_CALL) {
        callReq_Kind28(client, self.request.channel, ownerOps);
    } else {
        sendJob_SubmitLive(client, self.request.channel, ownerOps);
    }
}

// A key that goes up always finds a place, or its tone would never end.
void onKey(char key) {
    if (self.state == KEYS_RUNNING) return send(key);
    if (self.state == KEYS_IDLE && key == KEY_UP) return;
    if (!self.waiting.add(key)) {
        sysErr_Record(328, self.state);
        if (key == KEY_UP) self.waiting.back() = key;
    }
    if (self.state == KEYS_IDLE) cpSig_Start();
}

}  // namespace

void cpSig_OnRequestMessage(const ToneKey& key) {
    if (key.released) return onKey(KEY_UP);
    if (key.mode != SEND_ROUTE_CALL && key.mode != SEND_ROUTE_TONES) {
        sysErr_Record(196, key.mode);
        return;
    }
    self.request = key;
    onKey(static_cast<char>(key.character));
    linkMachine_SetHold();
}

void cpSig_OnCpStopped() {
    if (self.keyIsDown) return;
    cpSig_OnOwnerStopping();
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TONE_ABORT);
}
