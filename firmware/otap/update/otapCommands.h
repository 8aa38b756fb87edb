// The server's commands to activate an update and to take it back, and the user's word on one that
// waits for him. An answer is stored before it is sent, so it outlasts a restart. In FS_CLIENT.
#pragma once
#include "platform/BaseLibrary/bigEndian.h"

enum OtapRequestType : uint8_t {
    OTAP_AT_ONCE,
    OTAP_ASK_USER,
    OTAP_AT_NEXT_START,
    OTAP_WHEN_USER_WANTS,  // without asking him
};

// False: the update is still being prepared, and the request waits for that.
bool otap_RequestActivation(uint32_t sufi, uint32_t peerId, uint32_t type);
void otap_RequestRollback(uint32_t sufi, uint32_t type);
void otap_RunOperation(uint32_t operation);  // OtapOperationCode
// Without a word to the server. False: it can't be, or not yet.
[[nodiscard]] bool otap_RunForced(bool rollback, uint32_t sufi);
void otap_StartWhenFree();  // what has been put off

void otap_ReportOperationResult();  // the radio is registered now, or no longer
void otap_OnSchedulerIdle();

struct OtapAnswer {
    Be32 sufi;  // OTAP_NO_SUFI: there was none
    Be32 code;  // OtapResult
};
OtapAnswer otap_ReadLastAnswer();
void otap_DropLastAnswer();
void otap_DropStoredActivation();
