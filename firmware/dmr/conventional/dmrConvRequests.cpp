#include "dmr/conventional/dmrConvRequests.h"

#include <cstring>
#include <utility>

#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvAlarm.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvData.h"
#include "dmr/conventional/dmrConvGateway.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvVoice.h"
#include "platform/BaseLibrary/numbers.h"

namespace {

enum State : uint8_t { IDLE, ASKS, AWAITS_CHANNEL, RUNS };

constinit struct {
    State state;
    TransmitRequest request;
    SignallingItem item;
    char text[DMR_MOST_DIGITS + 1];
} self{};

bool isServed(SignallingItemKind kind) {
    return kind == SIGNALLING_ITEM_EMERGENCY || kind == SIGNALLING_ITEM_DIALLED_CALL ||
           (kind >= SIGNALLING_ITEM_CALL_TYPE && kind <= SIGNALLING_ITEM_GATEWAY_RELEASE);
}

// Speech of this radio ends only when nothing else holds the transmitter: a block that waited
// behind it would wait for ever.
bool isChannelTaken(const SignallingItem& item) {
    if (dmrConv_VoiceActive()) return true;
    const bool isInCall = dmrConv_VoiceActivity() && dmrConv_Activity() <= DMR_ACTIVITY_OUR_HANG;
    if (item.itemKind == SIGNALLING_ITEM_GATEWAY_RELEASE && isInCall) return false;
    return dmrConv_DataBusy();
}

bool startRequest(const SignallingItem& item) {
    return dmrConv_StartRequest(item.word, static_cast<DmrServiceType>(item.lastWord),
                                static_cast<uint8_t>(item.record));
}

void selectDialled() {
    uint32_t unit;
    const size_t length = strlen(self.text);
    if (length == 0 || !baseLib_ParseDecimal(&unit, length, self.text)) {
        return dmrConv_ServiceFinished(TX_REFUSED_BAD_NUMBER);
    }
    dmrConv_SelectPartner(unit, false);
    dmrConv_ServiceFinished();
}

// False: it didn't start.
bool start() {
    const SignallingItemKind kind = self.item.itemKind;
    if (kind == SIGNALLING_ITEM_EMERGENCY) return dmrConv_StartEmergencyAlarm();
    if (kind == SIGNALLING_ITEM_CALL_TYPE) return startRequest(self.item);
    if (kind == SIGNALLING_ITEM_GATEWAY_DIGITS) return dmrConv_SendDigits(self.text);
    if (kind == SIGNALLING_ITEM_GATEWAY_RELEASE) {
        dmrConv_SendRelease();
    } else if (kind == SIGNALLING_ITEM_DIALLED_CALL) {
        selectDialled();
    } else {
        dmrConv_SelectPartner(self.item.word, self.item.record != 0);
        dmrConv_ServiceFinished();
    }
    return true;
}

// The DSP keys for each burst; to PERS the whole service is one transmission.
void dmrConv_ServiceStarted() { cp_ConvDriverOps.keyed(); }

void onChannelReady(bool ready) {
    if (self.state != AWAITS_CHANNEL) return;
    const bool mayBegin = ready || self.item.itemKind == SIGNALLING_ITEM_EMERGENCY;
    if (!mayBegin || isChannelTaken(self.item)) return dmrConv_ServiceFinished(TX_REFUSED_BUSY);
    self.state = RUNS;
    if (!start()) {
        return dmrConv_ServiceFinished(dmrConv_IsFreeForUs() ? TX_REFUSED_BY_DMR : TX_REFUSED_BUSY);
    }
    if (self.state == RUNS) dmrConv_ServiceStarted();
}

// PTT may have been pressed meanwhile.
void letSpeechBegin() {
    if (cp_Path4OrAuxActive() && !dmrConv_VoiceActive()) dmrConv_VoiceKeyed();
}

void awaitChannel() {
    if (self.state == AWAITS_CHANNEL) dmrConv_WhenChannelReady(onChannelReady);
}
void onPermission(bool granted) {
    self.state = granted ? AWAITS_CHANNEL : IDLE;
    osMsg_PostCall(TASK_ID_CP, granted ? awaitChannel : letSpeechBegin);
}

// A requester who has cancelled has had his answer already.
bool holdsPermission() { return self.state > ASKS && !cp_IsPathFree(PATH_SIGNALLING); }

void dmrConv_ReleaseTransmit(TxRefusal failure) {
    if (std::exchange(self.state, IDLE) == IDLE) return;
    cp_ApplyTransmitReason(TRANSMIT_CARRIER, true);
    // What is meant for a telephone would go to the whole group.
    const bool isForTelephone = failure && self.item.itemKind == SIGNALLING_ITEM_GATEWAY_DIGITS;
    const bool isRefused = isForTelephone && !dmrConv_IsEmergency() && cp_Path4OrAuxActive();
    if (isRefused) return dmrConv_RefuseVoice(failure);
    letSpeechBegin();
}

// It ends the one that runs, or is refused.
void meetRunningService(const TransmitRequest& request, const SignallingItem& item) {
    const bool isRequest = item.itemKind == SIGNALLING_ITEM_CALL_TYPE && dmrConv_RequestRuns();
    const bool isRefused = isRequest ? !startRequest(item) : item.itemKind == self.item.itemKind;
    cp_BuildTransmitRequest(request, isRefused ? TX_REFUSED_BY_DMR : TX_REFUSED_BUSY);
}

}  // namespace

void dmrConv_ServiceRequest(const TransmitRequest& request, const SignallingItem& item) {
    if (!isServed(item.itemKind)) return cp_BuildTransmitRequest(request, TX_REFUSED_BAD_NUMBER);
    if (self.state != IDLE) return meetRunningService(request, item);
    if (isChannelTaken(item)) return cp_BuildTransmitRequest(request, TX_REFUSED_BUSY);
    self = {.state = ASKS, .request = request, .item = item};
    self.request.reason = TRANSMIT_CARRIER;
    if (item.text) baseLib_Strlcpy(self.text, item.text, sizeof self.text);
    cp_RequestTransmit(self.request, onPermission);
}

bool dmrConv_ServiceBusy() { return self.state != IDLE; }

void dmrConv_ServiceWithdrawn() {
    if (self.state <= ASKS) return;
    self.state = IDLE;
    dmrConv_RequestStop();
    dmrConv_AlarmStop();
    dmrConv_GatewayStop();
}

void dmrConv_ServiceFinished(TxRefusal failure) {
    if (failure && holdsPermission()) cp_BuildTransmitRequest(self.request, failure);
    dmrConv_ReleaseTransmit(failure);
}

void dmrConv_ServiceAborted(TxRefusal failure) {
    if (failure && holdsPermission()) {
        cp_SetRefusalBits(failure);
        cp_NotifyAborted(self.request.slot);
    }
    dmrConv_ReleaseTransmit(failure);
}
