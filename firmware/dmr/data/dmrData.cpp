#include "dmr/data/dmrData.h"

#include <algorithm>
#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrCallListeners.h"
#include "dmr/data/dmrIp.h"
#include "dmr/data/dmrShortData.h"
#include "pers/core/callArbiter.h"
#include "platform/osHeap.h"
#include "settings/dmrSystems.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

enum DmrDataConnState : uint8_t {
    DMR_CONN_IDLE,
    DMR_CONN_REQUESTED,  // the radio has been asked for
    DMR_CONN_ACTIVE,
    DMR_CONN_PREEMPTED,
    DMR_CONN_CLOSING,  // has stepped aside, and hears when the radio is free again
    STATES,
};
enum Event : uint8_t { OPEN, GRANTED, PREEMPTED, DENIED, CLOSE, SUSPEND_ACK, EVENTS };

enum CallState : uint8_t { NO_CALL, SETS_UP, CHANNEL_UP };

constinit struct {
    DmrDataCallHooks hooks;
    const DmrConnClient* clients[2];
    uint8_t current;
    DmrDataConnState state;
    Event event;  // being handled
    SlotClient radio;
    uintptr_t requests;  // for the radio; the arbiter's answer to an earlier one may be under way
    bool knowsArbiter;

    CallState call;
    uint32_t offer;  // 0: none
    DmrTxDone txDone;
    uint32_t txTag;
} self{};

void step(Event event);

template <auto Notice, class... Arguments>
void tellClient(Arguments... arguments) {
    if (const DmrConnClient* client = self.clients[self.current]) (client->*Notice)(arguments...);
}

// --- The call

void completeTx(bool sent) {
    if (const DmrTxDone done = std::exchange(self.txDone, nullptr)) done(self.txTag, sent);
}

void takePackets(bool on) {
    if (!dmrMacRx_ServicesReady()) return;
    if (on) return dmrMacRx_Register(DMR_PDU_IP, dmrData_OnPacket);
    dmrMacRx_Unregister(DMR_PDU_IP);
}

void onCallNotice(DmrCallNotice notice);
void postCallNotice(DmrCallNotice notice) { osMsg_Call<onCallNotice>(TASK_ID_PERS, notice); }
void postTxResult(uint32_t result) { osMsg_Call<completeTx>(TASK_ID_PERS, result == DMR_SD_SENT); }

void forgetCall() {
    completeTx(false);
    self.offer = 0;
    const CallState was = std::exchange(self.call, NO_CALL);
    if (was != NO_CALL) dmrCall_PostRemoveStateListener(postCallNotice);
    if (was != CHANNEL_UP) return;
    osMsg_Call<takePackets>(TASK_ID_CP, false);
    dmrCall_PostClearDataCallback();
}

void onCallNotice(DmrCallNotice notice) {
    if (self.call == NO_CALL) return;
    if (notice != DMR_NOTICE_JOINED) {
        forgetCall();
        return step(CLOSE);
    }
    osMsg_Call<takePackets>(TASK_ID_CP, true);
    if (std::exchange(self.call, CHANNEL_UP) != CHANNEL_UP)
        dmrCall_PostSetDataCallback(postTxResult);
    tellClient<&DmrConnClient::result>(true);
}

// An offer may have gone stale while the radio was being won.
void acceptOffer(uint32_t sequence) {
    if (!dmrCall_AcceptOffer(sequence)) postCallNotice(DMR_NOTICE_FAILED);
}

void startCall() {
    if (self.call == CHANNEL_UP) return tellClient<&DmrConnClient::result>(true);
    const bool isNew = std::exchange(self.call, SETS_UP) == NO_CALL;
    if (isNew) dmrCall_PostAddStateListener(postCallNotice);
    if (self.offer != 0) return osMsg_Call<acceptOffer>(TASK_ID_CP, std::exchange(self.offer, 0));
    if (!isNew) return;
    CallSetupRequest request{.calledAddress = {.form = TRUNK_FORM_IP}};
    const uint16_t record = hunt_FindSystemTableRecord(dmrAccess_system, 0);
    if (paramDb_ReadField(dmrData_dataCallOption, record))
        request.callFlags = TRUNK_FLAG_DATA_OPTION;
    hunt_SendOwnDataCall(request.callFlags);
    self.hooks.setUp(request);
}

void onOffer(uint32_t sequence) {
    self.offer = sequence;
    dmrData_OfferHandle(sequence);
}
void postOffer(DmrOfferedCall call, TrunkAddress party, uint32_t sequence) {
    if (call != DMR_OFFERS_DATA || party.value != DMR_GATEWAY_IP) return;
    osMsg_Call<onOffer>(TASK_ID_PERS, sequence);
}

// --- The radio

void request() {
    self.state = DMR_CONN_REQUESTED;
    osMsg_Call<pers_SlotRequest>(TASK_ID_PERS, &self.radio, TRUNK_PRIORITY_PACKETS,
                                 TRUNK_PRIORITY_PACKETS, true, ++self.requests);
}
void activate() {
    self.state = DMR_CONN_ACTIVE;
    startCall();
}
void notifyClosed() { tellClient<&DmrConnClient::closed>(); }
void notifyPreempted() { tellClient<&DmrConnClient::preempted>(); }
void notifyResumed() {
    for (const DmrConnClient* client : self.clients) {
        if (client) client->event(DMR_CONN_RESUMED);
    }
}
void end() {
    self.state = DMR_CONN_IDLE;
    pers_PostSlotRelease(&self.radio);
    notifyClosed();
}
void notifyFailed() {
    if (self.offer != 0) dmrCall_PostAnswerOffer(std::exchange(self.offer, 0), true);
    tellClient<&DmrConnClient::result>(false);
}
void refuse() {
    notifyFailed();
    notifyClosed();
}
void giveUp() {
    notifyFailed();
    end();
}
void suspend() {
    self.state = DMR_CONN_PREEMPTED;
    tellClient<&DmrConnClient::event>(DMR_CONN_SUSPENDED);
}
void stepAside() {
    self.state = DMR_CONN_CLOSING;
    pers_PostSlotStepAside(&self.radio);
    notifyClosed();
}
void resume() {
    notifyResumed();
    activate();
}
void endAndResume() {
    end();
    notifyResumed();
}
void no() {}
void bad() { sysErr_Record(431, self.state, self.event); }

// clang-format off
constexpr void (*actions[STATES][EVENTS])() = {
    // open    granted       preempted  denied  close         suspend ack
    {request,  no,           end,       no,     end,          end},              // IDLE
    {no,       activate,     end,       giveUp, end,          end},              // REQUESTED
    {activate, bad,          suspend,   bad,    end,          end},              // ACTIVE
    {refuse,   resume,       end,       bad,    stepAside,    notifyPreempted},  // PREEMPTED
    {refuse,   endAndResume, end,       no,     notifyClosed, notifyClosed},     // CLOSING
};
// clang-format on

void step(Event event) {
    self.event = event;
    actions[self.state][event]();
}

void onArbiter(Event event, uintptr_t request) {
    if (request == self.requests) step(event);
}
template <Event What>
void postEvent(const uintptr_t* request) {
    osMsg_Call<onArbiter>(TASK_ID_PERS, What, *request);
}

// --- The clients

bool isClient(uint8_t slot) {
    const bool known = slot < std::size(self.clients) && self.clients[slot];
    if (!known) sysErr_Record(118, slot);
    return known;
}

void shutDown() {
    forgetCall();
    if (std::exchange(self.state, DMR_CONN_IDLE) != DMR_CONN_IDLE)
        pers_PostSlotRelease(&self.radio);
}

void init(const DmrDataCallHooks& hooks) {
    if (!std::exchange(self.knowsArbiter, true)) {
        pers_RegisterSlotClient(&self.radio, postEvent<GRANTED>, postEvent<PREEMPTED>,
                                postEvent<DENIED>, 0);
    }
    shutDown();
    std::ranges::fill(self.clients, nullptr);
    self.hooks = hooks;
    dmrCall_PostAddOfferListener(postOffer);
}

void addClient(const DmrConnClient* client) {
    const DmrConnClient** place = std::ranges::find(self.clients, nullptr);
    if (place == std::end(self.clients)) {
        sysErr_Record(96, std::size(self.clients));
        return client->slotAssigned(DMR_CONN_NO_SLOT);
    }
    *place = client;
    client->slotAssigned(static_cast<uint8_t>(place - self.clients));
}

void removeClient(uint8_t slot) {
    if (!isClient(slot)) return;
    self.clients[slot] = nullptr;
    if (!self.clients[0] && !self.clients[1]) shutDown();
}

void open(uint8_t slot) {
    if (!isClient(slot)) return;
    self.current = slot;
    if (self.state == DMR_CONN_IDLE && radioSvc_IsStunnedOrKilled()) return refuse();
    step(OPEN);
}

// The hook ends whatever call there is: not another's.
void release(uint8_t slot) {
    if (!isClient(slot)) return;
    if (self.call == NO_CALL) return step(CLOSE);
    self.hooks.release();
}

void transmit(const TerminalDataRequest& request, uint32_t tag, DmrTxDone done) {
    if (self.txDone) sysErr_Record(257, tag);
    if (self.txDone || self.call != CHANNEL_UP) {
        osHeap_Free(request.data);
        return done(tag, false);
    }
    self.txDone = done;
    self.txTag = tag;
    self.hooks.transmit(request);
}

}  // namespace

void dmrData_InitConnManager(const DmrDataCallHooks& hooks) {
    osMsg_Call<init>(TASK_ID_PERS, hooks);
}
void dmrData_RegisterConnClient(const DmrConnClient* client) {
    osMsg_Call<addClient>(TASK_ID_PERS, client);
}
void dmrData_UnregisterConnClient(uint8_t slot) { osMsg_Call<removeClient>(TASK_ID_PERS, slot); }
void dmrData_OpenConn(uint8_t slot) { osMsg_Call<open>(TASK_ID_PERS, slot); }
void dmrData_ReleaseConn(uint8_t slot) { osMsg_Call<release>(TASK_ID_PERS, slot); }
void dmrData_ConnSuspendAck() { osMsg_Call<step>(TASK_ID_PERS, SUSPEND_ACK); }
void dmrData_CloseConn() { osMsg_Call<step>(TASK_ID_PERS, CLOSE); }
void dmrData_SubmitTx(const TerminalDataRequest& request, uint32_t tag, DmrTxDone done) {
    osMsg_Call<transmit>(TASK_ID_PERS, request, tag, done);
}
