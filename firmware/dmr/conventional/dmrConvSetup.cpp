#include "dmr/conventional/dmrConvSetup.h"

#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvData.h"
#include "dmr/conventional/dmrConvExchange.h"
#include "dmr/conventional/dmrConvTx.h"
#include "platform/osClock.h"

namespace {

constexpr uint8_t PROCEED = 0x20, DENY = 0x21;
constexpr uint32_t LONGEST_WAIT_MS = 4000, LOOK_MS = 50;

bool sendRequest();

constinit struct {
    DmrExchange exchange{{}, sendRequest};
    uint32_t target;
    uint32_t priority;
    bool waits;       // for the end of data, and hasn't asked yet
    uint64_t lastMs;  // of that wait
} self{};

// Somebody sends a position or asks for one, maybe this radio's, which is soon over. A user who is
// refused for that would press PTT again, and then talk to his whole group.
bool mayWait() {
    const bool isSoonFree = dmrConv_IsSoonFree() || dmrConv_DataBusy();
    return isSoonFree && osClock_Milliseconds() < self.lastMs;
}

bool sendRequest() {
    const DmrVoiceRequest request{dmrConv_AddressedTo(self.target), 0};
    const bool isPause = dmrConv_IsPause();  // of others, in which speech may begin, too
    const bool asks =
        dmrConv_Ask(dmrConv_Build(DMR_UU_V_REQ, request), self.target, isPause, self.exchange);
    self.waits = !asks && mayWait();
    if (self.waits) dmrExchange_Await(self.exchange, LOOK_MS);
    return asks || self.waits;
}

}  // namespace

bool dmrConv_StartCallSetup(uint32_t target, uint32_t priority, void (*done)(DmrOutcome outcome)) {
    self.target = target;
    self.priority = priority;
    self.exchange.ended = done;
    self.lastMs = osClock_Milliseconds() + LONGEST_WAIT_MS;
    dmrConv_MakeWay();
    return dmrExchange_Start(self.exchange);
}
void dmrConv_CallSetupStop() { dmrExchange_End(self.exchange, DMR_CANCELLED); }

// Of two requests the one with the higher priority goes on. Between two radios that call each other
// it is that of the lower number, since a call comes about in any case.
void dmrConv_OnCallSetupRequest(const DmrVoiceRequest& request) {
    const uint32_t priority = dmrConv_PriorityOf(request.serviceOptions);
    const bool isFromCalled = request.source == self.target && priority == self.priority;
    const bool proceeds = !self.exchange.active || self.waits || priority > self.priority ||
                          (isFromCalled && request.source < dmrConv_GetConfig().ownAddress);
    if (proceeds) {
        dmrConv_OnIncomingSetup();
        dmrExchange_End(self.exchange, DMR_REFUSED);
    }
    const DmrVoiceAnswer answer{dmrConv_AddressedTo(request.source),
                                dmrConv_OptionsOf(self.priority), proceeds ? PROCEED : DENY};
    dmrConv_Answer(dmrConv_Build(DMR_UU_ANS_RSP, answer), request.source);
}

void dmrConv_OnCallSetupAnswer(const DmrVoiceAnswer& answer) {
    if (answer.source != self.target) return;
    dmrExchange_End(self.exchange, answer.answerResponse == PROCEED ? DMR_ANSWERED : DMR_REFUSED);
}
void dmrConv_OnCallSetupRefusal(const DmrNack& nack) {
    if (nack.target == self.target) dmrExchange_End(self.exchange, DMR_REFUSED);
}

uint32_t dmrConv_PriorityOf(uint8_t serviceOptions) {
    if (serviceOptions & DMR_OPTION_EMERGENCY) return DMR_PRIORITY_EMERGENCY;
    return serviceOptions & DMR_OPTION_PRIORITY;
}
uint8_t dmrConv_OptionsOf(uint32_t priority) {
    if (priority == DMR_PRIORITY_EMERGENCY) return DMR_OPTION_EMERGENCY;
    return priority < DMR_PRIORITY_EMERGENCY ? static_cast<uint8_t>(priority) : 0;
}
