// What hunting tells PERS (hunt_): the channels it found and the one it is on, notices that a site
// asks for, and the records of the quality log (QoS). In the CP task.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"
#include "trunking/system/statusAction.h"

void hunt_ReportHuntResults();
void hunt_ReportCurrentChannel(uint16_t key, uint16_t system, uint16_t rssi, bool tellsPers);
void hunt_ReportChannelStatus();
void hunt_ReportFrequencies();

// The statuses of the range, which go with the notice that names its sender.
void hunt_SetNoticeAddressInfo(bool enabled, uint16_t lowest, uint16_t highest);
bool hunt_SendTrunkingNotice(const StatusAction& action, TrunkAddress sender);  // false: not sent

enum HuntQosKind : uint8_t {
    HUNT_QOS_PAYLOAD_QUALITY = 0,
    HUNT_QOS_SERVICE = 1,  // found or lost
    HUNT_QOS_HUNT = 2,
    HUNT_QOS_CALL_LOST = 3,
    HUNT_QOS_CONTROL_QUALITY = 4,
};
void hunt_LogQos(HuntQosKind kind);
