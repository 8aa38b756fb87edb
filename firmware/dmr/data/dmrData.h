// The data call to a tier III system's IP gateway, kept for up to two clients (dmrData_): wins the
// radio for it, sets it up or takes it, and passes one packet at a time. In the task PERS, where
// the clients are called too; these operations post to it.
#pragma once
#include "trunking/system/signallingOps.h"

struct DmrDataCallHooks {
    void (*transmit)(const TerminalDataRequest& request);
    void (*setUp)(const CallSetupRequest& request);
    void (*release)();
};
void dmrData_InitConnManager(const DmrDataCallHooks& hooks);  // forgets all clients

constexpr uint8_t DMR_CONN_NO_SLOT = 0xFF;
enum DmrConnEvent : uint32_t {
    DMR_CONN_RESUMED,    // to all: the radio is free again
    DMR_CONN_SUSPENDED,  // it is wanted for another call; answer with dmrData_ConnSuspendAck
};
struct DmrConnClient {                   // the one that has last opened hears of the call
    void (*slotAssigned)(uint8_t slot);  // DMR_CONN_NO_SLOT: there are too many
    void (*result)(bool connected);      // after a failure, closed follows
    void (*closed)();
    void (*preempted)();  // release it
    void (*event)(DmrConnEvent event);
};
void dmrData_RegisterConnClient(const DmrConnClient* client);
void dmrData_UnregisterConnClient(uint8_t slot);

void dmrData_OpenConn(uint8_t slot);
void dmrData_ReleaseConn(uint8_t slot);  // ends the call; closed follows
void dmrData_ConnSuspendAck();
void dmrData_CloseConn();  // of a suspended one; closed follows

// The data are the manager's from now on. done comes once, with the tag.
using DmrTxDone = void (*)(uint32_t tag, bool sent);
void dmrData_SubmitTx(const TerminalDataRequest& request, uint32_t tag, DmrTxDone done);
