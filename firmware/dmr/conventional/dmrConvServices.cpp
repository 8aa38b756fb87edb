#include "dmr/conventional/dmrConvServices.h"

#include <algorithm>
#include <utility>

#include "cp/scan/convScan.h"
#include "cp/transmit/txEngine.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvExchange.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvTx.h"

namespace {

constexpr uint8_t NOT_SUPPORTED = 0x21;

enum Function : uint16_t {
    FUNCTION_CHECK = 0x00,
    FUNCTION_UNINHIBIT = 0x7E,
    FUNCTION_INHIBIT = 0x7F,
    FUNCTION_ANSWER = 0x80,  // added to these
};

struct Service {
    DmrServiceType type;
    DmrOpcode opcode;
    Function function;
    bool DmrConvChannelConfig::*allowed;
};
constexpr Service services[] = {
    {DMR_SERVICE_RADIO_CHECK, DMR_OPCODE_EXT_FUNCTION, FUNCTION_CHECK,
     &DmrConvChannelConfig::radioCheckAllowed},
    {DMR_SERVICE_INHIBIT, DMR_OPCODE_EXT_FUNCTION, FUNCTION_INHIBIT,
     &DmrConvChannelConfig::inhibitAllowed},
    {DMR_SERVICE_UNINHIBIT, DMR_OPCODE_EXT_FUNCTION, FUNCTION_UNINHIBIT,
     &DmrConvChannelConfig::uninhibitAllowed},
    {DMR_SERVICE_REMOTE_MONITOR, DMR_OPCODE_REMOTE_MONITOR},
    {DMR_SERVICE_CALL_ALERT, DMR_OPCODE_CALL_ALERT},
};

bool sendRequest();
void onRequestEnded(DmrOutcome outcome);

constinit struct {
    DmrExchange exchange{{}, sendRequest, onRequestEnded};
    const Service* service;
    uint32_t target;
    uint8_t value;

    DmrAlertMode alertMode;
    std::optional<DmrEvent> monitor;  // begins when its acknowledgement is out
} self{};

// In a remote monitor and in a refusal, the sender stands where other blocks have their target.
template <class Fields>
Fields turnedRound(Fields fields) {
    std::swap(fields.target, fields.source);
    return fields;
}

// --- Asking

DmrBlock blockOfRequest() {
    const DmrAddressed addressed = dmrConv_AddressedTo(self.target);
    if (self.service->opcode == DMR_OPCODE_CALL_ALERT)
        return dmrConv_Build(DMR_CALL_ALERT, addressed);
    if (self.service->opcode == DMR_OPCODE_REMOTE_MONITOR) {
        return dmrConv_Build(DMR_REMOTE_MONITOR,
                             turnedRound(DmrRemoteMonitor{addressed, self.value}));
    }
    return dmrConv_Build(DMR_EXT_FNCT, DmrExtFunction{addressed, self.service->function});
}

bool sendRequest() {
    const bool force = self.service->type == DMR_SERVICE_REMOTE_MONITOR;
    return dmrConv_Ask(blockOfRequest(), self.target, force, self.exchange);
}

// Others write to somebody, or ask him for something, which is soon over.
bool beginBehindMessage() {
    constexpr uint32_t MESSAGE_MS = 1500;
    const bool waits = dmrConv_IsSoonFree();
    if (waits) dmrExchange_StartIn(self.exchange, MESSAGE_MS);
    return waits;
}

void tellResult(const DmrResult& result) {
    if (const auto tell = dmrConv_Client().result) tell(result);
}

void onRequestEnded(DmrOutcome outcome) {
    tellResult({outcome, self.target});
    dmrConv_ServiceFinished();
}

// Whoever is there has answered by then.
void giveWayToSpeech() {
    constexpr uint32_t ANSWER_MS = 250;
    if (self.exchange.active) dmrExchange_Hurry(self.exchange, ANSWER_MS);
}

bool awaits(uint8_t opcode, uint32_t source) {
    return self.exchange.active && self.service->opcode == opcode && self.target == source;
}

// --- Answering

DmrBlock blockOfAck(uint32_t target, uint8_t opcode) {
    return dmrConv_Build(DMR_ACK_RSP, DmrAckRsp{dmrConv_AddressedTo(target), true, opcode});
}

void dmrConv_SendNack(uint32_t target, DmrOpcode opcode) {
    const DmrNack nack{dmrConv_AddressedTo(target), true, false, opcode, NOT_SUPPORTED};
    dmrConv_Answer(dmrConv_Build(DMR_NACK_RSP, turnedRound(nack)), target);
}

void onCheckAnswered(const DmrJobEnd&) { convScan_OnOwnAnswer(); }

void obey(const Service& service, const DmrExtFunction& request) {
    const bool obeys =
        dmrConv_GetConfig().*service.allowed &&
        (service.type == DMR_SERVICE_RADIO_CHECK ||
         dmrConv_TellEvent(
             {.source = request.source, .target = request.target, .type = service.type}));
    if (!obeys) return dmrConv_SendNack(request.source, DMR_OPCODE_EXT_FUNCTION);
    const DmrExtFunction answer{dmrConv_AddressedTo(request.source),
                                static_cast<uint16_t>(request.function | FUNCTION_ANSWER)};
    const bool isCheck = service.type == DMR_SERVICE_RADIO_CHECK;
    dmrConv_Answer(dmrConv_Build(DMR_EXT_FNCT, answer), request.source,
                   isCheck ? onCheckAnswered : nullptr);
}

void beginMonitor(const DmrJobEnd& acknowledgement) {
    const std::optional<DmrEvent> monitor = std::exchange(self.monitor, {});
    const bool isExpected = acknowledgement.result == DMR_JOB_DONE && dmrConv_IsRunning();
    if (monitor && isExpected) dmrConv_TellEvent(*monitor);
}

void setAlertMode(DmrAlertMode mode) {
    self.alertMode = mode;
    if (mode == DMR_ALERTS_EMERGENCY_SHOWN) dmrConv_OnAlarmShown();
}

}  // namespace

void dmrConv_RequestInit() { self.alertMode = DMR_ALERTS_TAKEN; }
void dmrConv_RequestStop() { dmrExchange_End(self.exchange, DMR_CANCELLED); }

bool dmrConv_StartRequest(uint32_t target, DmrServiceType type, uint8_t value) {
    if (self.exchange.active) {
        if (type == DMR_SERVICE_CANCEL_REQUEST || type == DMR_SERVICE_CANCEL_TOO) {
            dmrConv_RequestStop();
        } else {
            tellResult({DMR_REFUSED, target});
        }
        return false;
    }
    self.service = std::ranges::find(services, type, &Service::type);
    self.target = target;
    self.value = value != 0 ? value : 1;
    const bool begins = self.service != std::end(services) &&
                        (dmrExchange_Start(self.exchange) || beginBehindMessage());
    if (cp_Path4OrAuxActive()) giveWayToSpeech();
    return begins;
}
bool dmrConv_RequestRuns() { return self.exchange.active; }
bool dmrConv_IsAlarmShown() { return self.alertMode == DMR_ALERTS_EMERGENCY_SHOWN; }

void dmrConv_OnCallAlert(const DmrAddressed& alert) {
    if (!dmrConv_GetConfig().callAlertEnabled) {
        return dmrConv_SendNack(alert.source, DMR_OPCODE_CALL_ALERT);
    }
    if (self.alertMode == DMR_ALERTS_IGNORED) return;
    dmrConv_TellEvent(
        {.source = alert.source, .target = alert.target, .type = DMR_SERVICE_CALL_ALERT});
    dmrConv_SendAck(alert.source, DMR_OPCODE_CALL_ALERT);
    dmrConv_SendCallNotice(DMR_NOTICE_CALL_ALERT, {false, alert.target, alert.source});
}

void dmrConv_OnExtFunction(const DmrExtFunction& message) {
    if (awaits(DMR_OPCODE_EXT_FUNCTION, message.source) &&
        message.function == (self.service->function | FUNCTION_ANSWER)) {
        return dmrExchange_End(self.exchange, DMR_ANSWERED);
    }
    for (const Service& service : services) {
        if (service.allowed && service.function == message.function) obey(service, message);
    }
}

void dmrConv_OnMessage1D(const DmrRemoteMonitor& received) {
    const DmrRemoteMonitor monitor = turnedRound(received);
    const bool isAllowed = dmrConv_GetConfig().remoteMonitorAllowed && dmrConv_Client().event;
    if (!isAllowed || self.monitor) {
        return dmrConv_SendNack(monitor.source, DMR_OPCODE_REMOTE_MONITOR);
    }
    self.monitor = {.source = monitor.source,
                    .target = monitor.target,
                    .type = DMR_SERVICE_REMOTE_MONITOR,
                    .value = monitor.value};
    dmrConv_Answer(blockOfAck(monitor.source, DMR_OPCODE_REMOTE_MONITOR), monitor.source,
                   beginMonitor);
}

void dmrConv_OnAck(const DmrAckRsp& ack) {
    if (ack.ackedOpcode != DMR_OPCODE_EXT_FUNCTION && awaits(ack.ackedOpcode, ack.source)) {
        dmrExchange_End(self.exchange, DMR_ANSWERED);
    }
}
void dmrConv_OnNack(const DmrNack& nack) {
    if (awaits(nack.serviceType, nack.target)) dmrExchange_End(self.exchange, DMR_REFUSED);
}

void dmrConv_SendAck(uint32_t target, uint8_t opcode) {
    dmrConv_Answer(blockOfAck(target, opcode), target);
}

bool dmrConv_TellEvent(DmrEvent event) {
    event.channel = dmrConv_GetConfig().channel;
    convScan_OnMessage();
    convScan_OnNews();
    const auto tell = dmrConv_Client().event;
    if (tell) tell(event);
    return tell;
}

void dmrConv_PostGiveWayToSpeech() { osMsg_PostCall(TASK_ID_CP, giveWayToSpeech); }
void dmrConv_SetCallAlertMode(uint32_t, DmrAlertMode mode) {
    osMsg_Call<setAlertMode>(TASK_ID_CP, mode);
}
