#include "cp/channel/analogDigital.h"

#include "platform/osTask.h"

namespace {

constinit struct {
    ChannelMode mode;
    const DigitalChannelOps* digital;
} self{};

}  // namespace

ChannelMode chanMode_Get() {
    osTask_CheckCurrent(TASK_ID_CP);
    return self.mode;
}
void chanMode_Set(ChannelMode mode) {
    osTask_CheckCurrent(TASK_ID_CP);
    self.mode = mode;
}

void chanMode_SetDigitalOps(const DigitalChannelOps* ops) { self.digital = ops; }
const DigitalChannelOps* chanMode_DigitalOps() { return self.digital; }
