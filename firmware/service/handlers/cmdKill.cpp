#include "service/handlers/cmdKill.h"

#include <cstdio>

#include "cp/task/stunKill.h"
#include "hal/board/killFlag.h"

namespace {

enum KillAction : int32_t {  // the keywords' values
    KILL_STUN,
    KILL_KILL,
    KILL_REVIVE,
    KILL_ERASE,
    KILL_NO_STUN,
    KILL_TX_STUN,
    KILL_FULL_STUN,
};

bool setState(StunKillState state) {  // a killed radio can't be stunned
    return radioSvc_SetStunKillState(state, STUNNED_ON_CHANNEL) == state;
}

bool carryOut(KillAction action) {
    switch (action) {
        case KILL_STUN:
            return hal_FlashToggleSet(true);
        case KILL_KILL:
            return hal_FlashToggleDisable();
        case KILL_REVIVE:
            return hal_FlashToggleSet(false);
        case KILL_ERASE:
            return hal_FlashToggleErase();
        case KILL_NO_STUN:
            return setState(RADIO_ENABLED);
        case KILL_TX_STUN:
            return setState(RADIO_STUNNED);
        case KILL_FULL_STUN:
            return setState(RADIO_KILLED);
    }
    return false;
}

}  // namespace

void cmdKill_Status(const TestCommandBlock& command, TestCommandResult& result) {
    char text[128];
    snprintf(text, sizeof text, "Stun/Kill Status\nSupported: %c\nStunned:   %c\nCycles:    %u\n",
             hal_FlashToggleEnabled() ? 'y' : 'n', hal_FlashToggleRead() ? 'y' : 'n',
             hal_FlashToggleCount());
    sidata_ReplyTextInterim(command.commandId, text);
    result.status = TEST_STATUS_OK;
}

void cmdKill_Change(const TestCommandBlock& command, TestCommandResult& result) {
    const auto action = static_cast<KillAction>(sidata_GetSigned(command.parameters, 0));
    sidata_ReplyTextInterim(command.commandId,
                            carryOut(action) ? "Operation succeeded" : "Operation failed");
    result.status = TEST_STATUS_OK;
}
