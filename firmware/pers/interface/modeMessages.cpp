#include "pers/interface/modeMessages.h"

#include "pers/core/modes.h"
#include "platform/crashDump.h"

namespace {

bool isTrunkStart() {
    const SystemType type = sysman_ComputeSystemType();
    return type == SYSTEM_TRUNKED_CHOSEN || type == SYSTEM_TRUNKED_OTHER || sysman_GetStartFlag() ||
           sysErr_DumpPendingSaved();
}

ModeEntered modeEntered(uint32_t modeIndex, uint32_t status, uint8_t detail) {
    return {.modeIndex = modeIndex,
            .detail = detail,
            .status = status,
            .systemType = sysman_ComputeSystemType(),
            .trunkStart = isTrunkStart()};
}

}  // namespace

void pers_PostRequest1c6b(uint32_t modeIndex, uint32_t status, uint8_t detail) {
    pers_Post(modeEntered(modeIndex, status, detail));
}
