#include "trunking/system/signallingOps.h"

#include "platform/osMsg.h"

namespace {

constinit struct {
    const SignallingClient* client;  // null outside trunked operation
} self{};

void onStartRecord(const CallMgrStartRecord& record) {
    if (self.client) self.client->started(record);
}

void onStopConfirm() {
    if (self.client) self.client->stopped();
}

void onSwitch(TrunkMode mode) {
    if (self.client) self.client->switchSignalling(mode);
}

}  // namespace

void callMgr_SetOptionWord(CallMgrStartRecord* record, uint32_t optionWord) {
    constexpr uint32_t BIT_0 = 0x01, TRACE_DIRECTION = 0x10, FIXED_POSITION = 0x20;
    record->optionBit0 = optionWord & BIT_0;
    record->traceDirection = optionWord & TRACE_DIRECTION;
    record->positionSource = optionWord & FIXED_POSITION;
    record->traceDump = optionWord & ~(BIT_0 | TRACE_DIRECTION | FIXED_POSITION);
}

void callMgr_PostStartRecord(const CallMgrStartRecord& record) {
    osMsg_Call<onStartRecord>(TASK_ID_PERS, record);
}

void callMgr_PostStopConfirm() { osMsg_Call<onStopConfirm>(TASK_ID_PERS); }

void callMgr_SwitchSignalling(TrunkMode mode) { osMsg_Call<onSwitch>(TASK_ID_PERS, mode); }

void signalling_SetClient(const SignallingClient* client) { self.client = client; }
