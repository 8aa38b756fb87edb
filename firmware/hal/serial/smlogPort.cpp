#include "hal/serial/smlogPort.h"

#include "hal/serial/streamPort.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "storage/files/smlog.h"

namespace {

constinit struct { DeviceObject* device; } self{};

void smlogPort_QueueWrite(const SmlogFrame& frame) {
    dev_StreamQueueLong({.device = self.device,
                         .data = frame.data,
                         .length = frame.length,
                         .raw = true,
                         .gone = frame.gone,
                         .context = frame.context});
}

void smlogPort_OnLine(const StreamLine& line) { osHeap_Free(line.data); }  // nobody is asked here

void smlogPort_OnStatus(bool accepted) {
    if (!accepted) sysErr_Record(161);
}

// In PERS, after the stream is registered there.
void attach(DeviceObject* device) {
    self.device = device;
    smlogPort_SetSender(device ? smlogPort_QueueWrite : nullptr);
}

int smlogPort_Open(DeviceObject* device, SerialOwner) {
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = static_cast<SerialSpeed>(smlogPort_GetSpeedCode());
    dev_SetConfig(device, config);
    dev_StreamQueueShort({device, smlogPort_OnLine, smlogPort_OnStatus});
    osMsg_Call<attach>(TASK_ID_PERS, device);
    return 0;
}

void smlogPort_Close(DeviceObject*) {
    osMsg_Call<attach>(TASK_ID_PERS, static_cast<DeviceObject*>(nullptr));
}

}  // namespace

constexpr SerialOwnerOps smlogPort_ChannelOps = {
    .open = smlogPort_Open,
    .close = smlogPort_Close,
};
