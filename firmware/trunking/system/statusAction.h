// What a received status makes the radio do, as the system's table trunkStatus says (hunt_). In the
// caller's task.
#pragma once
#include <cstdint>

#include "trunking/system/trunkAddress.h"

enum StatusActionClass : uint32_t {
    STATUS_ACTION_INDICATOR,        // hunt_RunIndicatorAction
    STATUS_ACTION_ALERT,            // hunt_StatusAlertCode
    STATUS_ACTION_NOTICE,           // hunt_SendStatusNotice
    STATUS_ACTION_TRUNKING_NOTICE,  // hunt_SendTrunkingNotice
    STATUS_ACTION_NONE,
};

struct StatusAction {
    uint8_t status;
    uint32_t actionIndex;  // 0: the table doesn't have the status
    StatusActionClass actionClass;
    bool runAction;
    bool passToCallManager;
};

StatusAction hunt_LookupStatusAction(uint8_t status);
void hunt_RunIndicatorAction(uint8_t status, uint32_t actionIndex, TrunkAddress sender);
void hunt_SendStatusNotice(const StatusAction& action);
uint16_t hunt_StatusAlertCode(uint32_t actionIndex);  // bits for the call flags

// A site that hasn't heard the answer to a status sends it again: that one says nothing new.
bool hunt_IsStatusRepeated(uint8_t status, TrunkAddress sender);
void hunt_NoteTakenStatus(uint8_t status, TrunkAddress sender);
