#include "cp/channel/analogDigital.h"

#include "platform/osTask.h"

namespace {

constinit struct { ChannelMode mode; } self{};

}  // namespace

ChannelMode chanMode_Get() {
    osTask_CheckCurrent(TASK_ID_CP);
    return self.mode;
}
void chanMode_Set(ChannelMode mode) {
    osTask_CheckCurrent(TASK_ID_CP);
    self.mode = mode;
}
