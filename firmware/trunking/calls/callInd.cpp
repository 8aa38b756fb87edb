#include "trunking/calls/callInd.h"

#include "pers/core/everyMode.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/lines/outputFunctions.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRequests.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint32_t OUTPUT_FN_DATA_CALL = 42;

constinit struct {
    ActivityClient* client;
    TrunkCallRecord storedAddressRecord;
} self{};

void setOutput(uint32_t function, bool on) {
    pers_PostRequest1c9c(OutputRequest{.function = function, .active = on});
}

bool callInd_RunStoredAddress() { return callMgr_SendStoredAddress(self.storedAddressRecord); }

// Once the signalling has begun, its events tell the rest.
void onResult(TrunkActivityResult result) {
    if (result != TRUNK_ACTIVITY_NO_TURN) return;
    pers_PostAnswer(callMgr_RequesterOf(self.storedAddressRecord), TRUNK_REFUSED);
}

}  // namespace

void callInd_Open() { self.client = callMgr_RegisterClient(onResult); }
void callInd_Close() { callMgr_UnregisterClient(&self.client); }

void callInd_On1() { setOutput(OUTPUT_FN_CHANNEL_BUSY, true); }
void callInd_Off1() { setOutput(OUTPUT_FN_CHANNEL_BUSY, false); }
void callInd_On5() { setOutput(OUTPUT_FN_HEARD, true); }
void callInd_Off5() {
    setOutput(OUTPUT_FN_HEARD, false);
    outFn_PostTimed(TIMED_OUTPUT_OFF);
}
void callInd_On11() { setOutput(OUTPUT_FN_ON_HOOK, true); }
void callInd_Off11() { setOutput(OUTPUT_FN_ON_HOOK, false); }
void callInd_On12() { setOutput(OUTPUT_FN_TALK_KEY, true); }
void callInd_Off12() { setOutput(OUTPUT_FN_TALK_KEY, false); }
void callInd_On21() { setOutput(OUTPUT_FN_IN_CALL, true); }
void callInd_Off21() { setOutput(OUTPUT_FN_IN_CALL, false); }
void callInd_On22() { setOutput(OUTPUT_FN_RTS, true); }
void callInd_Off22() { setOutput(OUTPUT_FN_RTS, false); }
void callInd_On42() { setOutput(OUTPUT_FN_DATA_CALL, true); }
void callInd_Off42() { setOutput(OUTPUT_FN_DATA_CALL, false); }
void callInd_On43() { setOutput(OUTPUT_FN_RADIO_ON, true); }

void callInd_PostCallState(bool isHeard) {
    outFn_PostTimed(isHeard ? TIMED_OUTPUT_ON : TIMED_OUTPUT_OFF_LATER);
}

void callInd_OnStatusIndication(const StatusIndication& indication) {
    setOutput(indication.indicator, indication.set);
    callMgr_TermStatusIndication(indication.sender, indication.status);
}

bool callInd_OnRequest280F(const InputFunctionRequest& request) {
    const uint32_t function = request.function;
    if (function == INPUT_FN_CALL_KEY) callInd_OnIndicatorKey(request.active);
    if (function == INPUT_FN_CONVENTIONAL && request.active) {
        pers_PostRequest1d38(START_MODE_CHANNEL, request.parameters[0], true);
    }
    return function != INPUT_FN_SECOND_SPEAKER &&
           (function < INPUT_FN_OUTPUT_OFF || function > INPUT_FN_LISTEN);
}

void callInd_OnIndicatorKey(bool pressed) {
    if (!tcfg_HasIndicatorText(INDICATOR_TEXT_KEY)) {
        if (pressed) pers_PostAnswer(pers_OwnRequester(), TRUNK_REFUSED);
    } else if (pressed) {
        // Amid another call the key is refused, and its release mustn't end that.
        const bool isFree = !callMgr_HasCall();
        const TrunkOutcome outcome = callMgr_DialPresetNumber(INDICATOR_TEXT_KEY);
        if (isFree && outcome == TRUNK_ACCEPTED) tcfg_SetServiceFlags(CALL_FOR_INDICATOR_KEY);
    } else if (tcfg_TestServiceFlags(CALL_FOR_INDICATOR_KEY) &&
               tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT &&
               tcfg_Read(trunkEmergency_keyClears)) {
        callMgr_SetBusy(false);
    }
}

void callInd_ClearKeyFlag() { tcfg_ClearServiceFlags(CALL_FOR_INDICATOR_KEY); }

void callInd_OnBearerEvent(TrunkEvent event) {
    if (self.client) callMgr_PostEventBeside(event, TRUNK_REQUEST_STORED_ADDRESS);
}

TrunkOutcome callInd_RequestStoredAddress(const TrunkCallRecord& record) {
    if (!callMgr_HasOpStoredAddress()) return TRUNK_LACKS_STORED_ADDRESS;
    if (callMgr_IsOverBearer()) {
        self.storedAddressRecord = record;
        self.storedAddressRecord.statusWord = callCtl_GetActiveBearer();
        const bool isTaken = self.storedAddressRecord.statusWord != 0;
        return isTaken && callInd_RunStoredAddress() ? TRUNK_ACCEPTED : TRUNK_FAILED;
    }
    // With one status for both, whoever takes his wish back would ask anew.
    const CallMgrStartRecord& signalling = callMgr_GetStartRecord();
    if (record.useDialledAddress && signalling.reservedStatusA == signalling.reservedStatusB)
        return TRUNK_NOT_POSSIBLE;
    if (!callMgr_RequestActivity(TRUNK_PRIORITY_CALL_BACK, self.client, callInd_RunStoredAddress, 0,
                                 0, false)) {
        return TRUNK_REFUSED;
    }
    self.storedAddressRecord = record;
    return TRUNK_ACCEPTED;
}
