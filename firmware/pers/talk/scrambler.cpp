#include "pers/talk/scrambler.h"

#include "cp/task/cpMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/lines/functionSwitch.h"
#include "storage/config/persStore.h"

namespace {

void switchScrambler(bool on, bool byUser) {
    const uint8_t stored = on;
    if (byUser) persStore_SaveItem(PERS_ITEM_SCRAMBLER, &stored, sizeof stored);
    pers_PostIndicationEvent(FUNCTION_SCRAMBLER, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, byUser, 1);
    osMsg_SendEvent(TASK_ID_CP, on ? CP_MSG_AUX_ROUTE_ON : CP_MSG_AUX_ROUTE_OFF);
    osMsg_SendEvent(TASK_ID_CP, on ? CP_MSG_DECODE_ROUTE_ON : CP_MSG_DECODE_ROUTE_OFF);
}

}  // namespace

void pers_SetSwitchOn(bool byUser) { switchScrambler(true, byUser); }
void pers_SetSwitchOff(bool byUser) { switchScrambler(false, byUser); }
void pers_ToggleSwitch() { switchScrambler(!pers_GetSwitch(), true); }
void pers_ApplySwitchAtStart() {
    if (pers_GetSwitch()) pers_SetSwitchOn(false);
}
bool pers_GetSwitch() {
    uint8_t on = 0;
    persStore_ReadItem(PERS_ITEM_SCRAMBLER, &on, sizeof on);
    return on != 0;
}
