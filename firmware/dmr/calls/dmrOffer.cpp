#include "dmr/calls/dmrOffer.h"

#include "dmr/calls/dmrCallListeners.h"
#include "dmr/calls/dmrCallOps.h"
#include "pers/core/callArbiter.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr uint32_t PRIORITY_DATA = 3;
constexpr uint32_t PRIORITY_AMBIENT_LISTENING = 17;  // too low for the user to be told
constexpr uint32_t PRIORITY_MAY_BE_OVER = 28;        // the user's own call comes first
constexpr uint32_t PRIORITY_SPEECH = 30;

enum ClientName : uint8_t { FOR_DATA, FOR_SPEECH };

enum State : uint8_t {
    IDLE,
    ASKS,
    HOLDS,
    TAKES_OVER,  // holds the radio, and ends its call for a newer one
    GIVES_WAY,
};
struct Client {
    SlotClient slot;
    State state;
    uint32_t sequence;  // of its offer
};

constinit struct { Client clients[2]; } self{};

void ask(Client& client, uint32_t priority) {
    client.state = ASKS;
    pers_PostSlotRequest(&client.slot, priority);
}

template <ClientName Name>
void onCallState(DmrCallNotice notice);

template <ClientName Name>
void letGo() {
    dmrCall_RemoveStateListener(onCallState<Name>);
    self.clients[Name].state = IDLE;
    pers_PostSlotRelease(&self.clients[Name].slot);
}

template <ClientName Name>
void accept() {
    self.clients[Name].state = HOLDS;
    dmrCall_AddStateListener(onCallState<Name>);
    if (!dmrCall_AcceptOffer(self.clients[Name].sequence)) letGo<Name>();
}

template <ClientName Name>
void onCallState(DmrCallNotice notice) {
    if (!dmrCall_IsOfferKindValid(notice)) return;
    if (self.clients[Name].state == TAKES_OVER) return accept<Name>();
    letGo<Name>();
}

// --- The arbiter's answers. One may cross the client's release on its way.

template <ClientName Name>
void onGranted() {
    if (self.clients[Name].state == ASKS) accept<Name>();
}

template <ClientName Name>
void onLost() {
    State& state = self.clients[Name].state;
    if (state == IDLE || state == GIVES_WAY) return;
    state = GIVES_WAY;
    dmrCall_Release();
}

template <ClientName Name>
void onBusy() {
    if (self.clients[Name].state != ASKS) return;
    letGo<Name>();
    dmrCall_AnswerOffer(self.clients[Name].sequence, true);
}

template <auto Body>
void post(const uintptr_t*) {
    osMsg_Call<Body>(TASK_ID_CP);
}

// --- Offers

uint32_t priorityOf(DmrOfferedCall call) {
    if (call == DMR_OFFERS_AMBIENT_LISTENING) return PRIORITY_AMBIENT_LISTENING;
    return call == DMR_OFFERS_WHAT_MAY_BE_OVER ? PRIORITY_MAY_BE_OVER : PRIORITY_SPEECH;
}

// Calls of the IP gateway are for the data connection.
void dmrOfferA_OnOffer(DmrOfferedCall call, TrunkAddress party, uint32_t sequence) {
    if (call != DMR_OFFERS_DATA || party.value == DMR_GATEWAY_IP) return;
    if (!hunt_IsTraceEnabled()) return dmrCall_PostAnswerOffer(sequence, false);
    Client& client = self.clients[FOR_DATA];
    if (client.state != IDLE && client.state != ASKS)
        return dmrCall_PostAnswerOffer(sequence, true);
    client.sequence = sequence;
    ask(client, PRIORITY_DATA);
}

void dmrOfferB_OnOffer(DmrOfferedCall call, TrunkAddress, uint32_t sequence) {
    if (call == DMR_OFFERS_DATA) return;
    Client& client = self.clients[FOR_SPEECH];
    client.sequence = sequence;
    switch (client.state) {
        case IDLE:
        case ASKS:
            return ask(client, priorityOf(call));
        case HOLDS:
            client.state = TAKES_OVER;
            return dmrCall_Release();
        case TAKES_OVER:  // a site repeats its grants
            return;
        case GIVES_WAY:
            return dmrCall_PostAnswerOffer(sequence, true);
    }
}

template <ClientName Name>
void start(DmrOfferListener onOffer) {
    Client& client = self.clients[Name];
    client.state = IDLE;
    pers_RegisterSlotClient(&client.slot, post<onGranted<Name>>, post<onLost<Name>>,
                            post<onBusy<Name>>, 0);
    dmrCall_AddOfferListener(onOffer);
}

template <ClientName Name>
void stop(DmrOfferListener onOffer) {
    self.clients[Name].state = IDLE;
    pers_PostSlotUnregister(&self.clients[Name].slot, nullptr);
    dmrCall_RemoveOfferListener(onOffer);
    dmrCall_RemoveStateListener(onCallState<Name>);
}

}  // namespace

void dmrOffer_Start() {
    start<FOR_DATA>(dmrOfferA_OnOffer);
    start<FOR_SPEECH>(dmrOfferB_OnOffer);
}
void dmrOffer_Stop() {
    stop<FOR_DATA>(dmrOfferA_OnOffer);
    stop<FOR_SPEECH>(dmrOfferB_OnOffer);
}

void dmrOffer_HoldForSpeech() {
    Client& client = self.clients[FOR_SPEECH];
    if (client.state == HOLDS) pers_PostSlotRequest(&client.slot, PRIORITY_SPEECH);
}
