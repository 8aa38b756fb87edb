#include "dmr/conventional/dmrConvAlarm.h"

#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvExchange.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvTx.h"

namespace {

// PERS is to know that the alarm is out before it hears of the acknowledgement.
constexpr uint32_t ACK_NOTICE_MS = 100;

bool sendAlarm();
void onAlarmEnded(DmrOutcome outcome);
void tellAck(TimeoutHolder*);

constinit struct {
    DmrExchange exchange{{}, sendAlarm, onAlarmEnded};
    DmrTrackedCall ack;
    TimeoutHolder ackNotice{.callback = tellAck};
} self{};

bool sendAlarm() {
    const uint32_t group = dmrConv_GetConfig().txDestination;
    const DmrBlock alarm =
        dmrConv_Build(DMR_EMERGENCY_ALARM,
                      DmrEmergencyAlarm{dmrConv_AddressedTo(group), dmrConv_EmergencySequence()});
    dmrConv_MakeWay();
    return dmrConv_Transmit({.flags = DMR_DATA_RATE_1_2 | DMR_DATA_CONFIRMED | DMR_DATA_GROUP,
                             .destination = group,
                             .pdu = baseLib_BufChainNewCopy(alarm.data(), alarm.size()),
                             .force = true,
                             .exchange = &self.exchange});
}

void onAlarmEnded(DmrOutcome outcome) {
    dmrConv_ServiceFinished(outcome == DMR_NO_REPEATER ? TX_FAILED_NO_REPEATER : TX_NO_OBJECTION);
}

void tellAck(TimeoutHolder*) { dmrConv_SendCallNotice(DMR_NOTICE_ALARM_ACKNOWLEDGED, self.ack); }

}  // namespace

bool dmrConv_StartEmergencyAlarm() { return dmrExchange_Start(self.exchange); }

void dmrConv_AlarmStop() {
    baseLib_TimeoutCancel(&self.ackNotice);
    dmrExchange_End(self.exchange, DMR_CANCELLED);
}

void dmrConv_OnEmergencyAlarm(const DmrEmergencyAlarm& alarm) {
    if (radioSvc_IsStunnedOrKilled()) return;
    dmrConv_TellEvent({.source = alarm.source,
                       .target = alarm.target,
                       .group = true,
                       .type = DMR_SERVICE_EMERGENCY_ALARM});
    if (dmrConv_GetConfig().emergencyAckEnabled) {
        dmrConv_SendAck(alarm.source, DMR_OPCODE_EMERGENCY_ALARM);
    }
    dmrConv_SendCallNotice(DMR_NOTICE_ALARM, {true, alarm.target, alarm.source});
}

void dmrConv_OnAlarmAck(const DmrAckRsp& ack) {
    if (!self.exchange.active) return;
    self.ack = {false, ack.target, ack.source};
    dmrExchange_End(self.exchange, DMR_ANSWERED);
    baseLib_TimeoutArm(&self.ackNotice, ACK_NOTICE_MS);
}
