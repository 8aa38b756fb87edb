#include "trunking/system/statusAction.h"

#include "pers/interface/functionMessages.h"
#include "platform/osClock.h"
#include "settings/dialling.h"
#include "storage/config/paramLinks.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

// The actions' numbers, by class.
constexpr uint32_t FIRST_INDICATOR_ON = 1, FIRST_INDICATOR_OFF = 4;
constexpr uint32_t FIRST_ALERT = 7, FIRST_NOTICE = 10, FIRST_TRUNKING_NOTICE = 23, ACTIONS_END = 26;

enum ActionFlags : uint32_t { FLAGS_PASS = 1, FLAGS_RUN, FLAGS_BOTH };

constexpr uint32_t ASKS_AGAIN_MS = 1500;

constinit struct {
    uint8_t taken;  // the latest one
    TrunkAddress sender;
    uint64_t mayRepeatUntilMs;
} self{};

StatusActionClass classOf(uint32_t index) {
    if (index < FIRST_INDICATOR_ON || index >= ACTIONS_END) return STATUS_ACTION_NONE;
    if (index < FIRST_ALERT) return STATUS_ACTION_INDICATOR;
    if (index < FIRST_NOTICE) return STATUS_ACTION_ALERT;
    return index < FIRST_TRUNKING_NOTICE ? STATUS_ACTION_NOTICE : STATUS_ACTION_TRUNKING_NOTICE;
}

}  // namespace

StatusAction hunt_LookupStatusAction(uint8_t status) {
    uint32_t index = 0, flags = FLAGS_PASS;
    const uint16_t record = paramDb_FindFirst(
        {{trunkStatus_system, hunt_GetSystemIndex()}, {trunkStatus_value, status}});
    if (record != PARAM_NO_RECORD) {
        index = paramDb_ReadField(trunkStatus_action, record);
        flags = paramDb_ReadField(trunkStatus_actionFlags, record);
    }
    return {.status = status,
            .actionIndex = index,
            .actionClass = classOf(index),
            .runAction = flags == FLAGS_RUN || flags == FLAGS_BOTH,
            .passToCallManager = flags == FLAGS_PASS || flags == FLAGS_BOTH};
}

void hunt_RunIndicatorAction(uint8_t status, uint32_t actionIndex, TrunkAddress sender) {
    constexpr uint32_t FIRST_INDICATOR = 26;
    if (classOf(actionIndex) != STATUS_ACTION_INDICATOR) return;
    const bool set = actionIndex < FIRST_INDICATOR_OFF;
    const uint32_t which = actionIndex - (set ? FIRST_INDICATOR_ON : FIRST_INDICATOR_OFF);
    hunt_SendStatusIndication({FIRST_INDICATOR + which, set, sender, status});
}

void hunt_SendStatusNotice(const StatusAction& action) {
    if (action.actionIndex == 0) return;
    const bool isNotice = classOf(action.actionIndex) == STATUS_ACTION_NOTICE;
    pers_Post(RemoteAction{.action = isNotice ? action.actionIndex - FIRST_NOTICE + 1 : 1});
}

uint16_t hunt_StatusAlertCode(uint32_t actionIndex) {
    constexpr uint16_t levels[] = {0x0800, 0x1000, 0x1800};
    return classOf(actionIndex) == STATUS_ACTION_ALERT ? levels[actionIndex - FIRST_ALERT] : 0;
}

bool hunt_IsStatusRepeated(uint8_t status, TrunkAddress sender) {
    return osClock_Milliseconds() < self.mayRepeatUntilMs && status == self.taken &&
           sender == self.sender;
}
void hunt_NoteTakenStatus(uint8_t status, TrunkAddress sender) {
    self = {status, sender, osClock_Milliseconds() + ASKS_AGAIN_MS};
}
