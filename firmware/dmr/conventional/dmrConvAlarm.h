// The emergency alarm of a conventional DMR channel (dmrConv_): to the channel's group, of which
// one radio may acknowledge it. In the CP task.
#pragma once
#include "dmr/formats/dmrCsbk.h"

[[nodiscard]] bool dmrConv_StartEmergencyAlarm();  // ends with dmrConv_ServiceFinished
void dmrConv_AlarmInit();
void dmrConv_AlarmStop();

void dmrConv_OnEmergencyAlarm(const DmrEmergencyAlarm& alarm);
void dmrConv_OnAlarmAck(const DmrAckRsp& ack);
void dmrConv_OnAckOfOthers(const DmrAckRsp& ack);  // of whatever this unit hasn't asked
bool dmrConv_IsToAcknowledge();                    // a colleague's alarm, in a moment
