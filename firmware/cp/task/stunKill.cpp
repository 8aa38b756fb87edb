#include "cp/task/stunKill.h"

#include "hal/board/killFlag.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/osBoot.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t RESTART_MS = 500;  // so that the command can still be answered

struct StunKillRecord {
    Be32 state;
    Be32 origin;
};
static_assert(sizeof(StunKillRecord) == 8);

constinit struct {
    ListenerList<4, StunKillState> listeners;
    SoftTimer* restart;
} self{};

StunKillRecord readRecord() {
    StunKillRecord record;
    persStore_ReadItem(PERS_ITEM_STUN_KILL, &record, sizeof record);
    return record;
}

void writeRecord(StunKillState state, StunKillOrigin origin) {
    const StunKillRecord record{.state = state, .origin = origin};
    persStore_SaveItem(PERS_ITEM_STUN_KILL, &record, sizeof record);
}

}  // namespace

bool radioSvc_ReadStunKillState(StunKillState* state) {
    *state = hal_FlashToggleRead() ? RADIO_KILLED
                                   : static_cast<StunKillState>(uint32_t{readRecord().state});
    return *state != RADIO_ENABLED;
}
bool radioSvc_IsStunnedOrKilled() {
    StunKillState state;
    return radioSvc_ReadStunKillState(&state);
}
bool radioSvc_IsKilled() {
    StunKillState state;
    radioSvc_ReadStunKillState(&state);
    return state == RADIO_KILLED;
}
StunKillOrigin radioSvc_ReadStunKillOrigin() {
    return static_cast<StunKillOrigin>(uint32_t{readRecord().origin});
}

StunKillState radioSvc_SetStunKillState(StunKillState requested, StunKillOrigin origin) {
    const bool staysKilled = requested == RADIO_STUNNED && radioSvc_IsKilled();
    const StunKillState state = staysKilled ? RADIO_KILLED : requested;
    // A board without the kill mark has the record alone.
    [[maybe_unused]] const bool marked = hal_FlashToggleSet(state == RADIO_KILLED);
    writeRecord(state, origin);
    listenerList_Call(self.listeners, state);
    return state;
}

void radioSvc_AddStunKillListener(void (*listener)(StunKillState state)) {
    listenerList_Add(self.listeners, listener);
}

void radioSvc_KillMarkAndRestart() {
    if (!hal_FlashToggleDisable()) return;
    if (!self.restart) {
        self.restart =
            osTimer_CreateFunction([] { osMsg_Call<osTask_RestartToBootLoader>(TASK_ID_CP); });
    }
    osTimer_Start(self.restart, RESTART_MS);
}
