#include "trunking/calls/callRequests.h"

#include "settings/dmrSystems.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr int ERROR_ADDRESS_KIND = 1849, ERROR_SUBJECT = 1859;

constinit struct {
    bool callControlBlocked;
    uint8_t alarmRepeats;
} self{};

}  // namespace

void callMgr_OnMap27CallRequest(const TrunkCallRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    if (tcfg_IsHomeNumber(request.address.prefix, request.address.ident)) {
        if (callMgr_GetStartRecord().statusCallBack)
            return pers_PostAnswer(requester, TRUNK_REFUSED);
        return callMgr_AnswerUnlessAccepted(
            requester,
            callMgr_DialForRequester("*0", {.choice = request.choice, .requester = requester}));
    }
    const TrunkCallRecord record =
        callMgr_NewCall(request.address, request.flags, request.choice, requester);
    if (!callMgr_HasCall()) callMgr_SetDisplayFromRecord(record);
    callMgr_AnswerUnlessAccepted(requester, callMgr_RequestNormalCall(record, false));
}

void callMgr_OnDataRequest(const TextSendRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    if (request.addressKind < TEXT_TO_TRUNK_ADDRESS || request.addressKind > TEXT_TO_PRESET) {
        sysErr_Record(ERROR_ADDRESS_KIND, request.addressKind);
        return pers_PostAnswer(requester, TRUNK_NOT_POSSIBLE);
    }
    if (request.subject != TEXT_BY_TRUNKED_SYSTEM) {
        sysErr_Record(ERROR_SUBJECT, request.subject);
        return pers_PostAnswer(requester, TRUNK_NOT_SUPPORTED);
    }
    if (request.text.length > sizeof request.text.text) {
        return pers_PostAnswer(requester, TRUNK_REFUSED);
    }
    TrunkChoice choice = request.choice;
    if (request.addressKind == TEXT_TO_PRESET) choice = {.positionWord = request.preset};
    const std::span text(reinterpret_cast<const uint8_t*>(request.text.text), request.text.length);
    callMgr_AnswerUnlessAccepted(
        requester,
        callMgr_SendShortData(text, trunkAddr_Join(request.trunkAddress),
                              callMgr_CallFlagsOf(request.trunkFlags), choice, "", requester));
}

void callMgr_DialStoredNumber(uint8_t repeats) {
    self.alarmRepeats = repeats;
    char text[35];
    const DialOrder order = {.mode = TRUNK_DIAL_URGENT,
                             .selectionD = tcfg_Read(dmrData_emergencyPriority) != 0,
                             .requester = pers_OwnRequester()};
    if (tcfg_GetKeyNumberChecked(text) == 0 ||
        callMgr_DialFromUser(text, false, order) != TRUNK_ACCEPTED) {
        callMgr_SendRequestEnded(TRUNK_EVENT_FAILED);
    }
}

TrunkOutcome callMgr_DialPresetNumber(uint8_t index) {
    return callMgr_DialForRequester(tcfg_GetIndicatorText(IndicatorText{index}),
                                    {.privileged = true, .requester = pers_OwnRequester()});
}

uint8_t callMgr_StoredNumberIndex() { return self.alarmRepeats; }

void callMgr_SetCallControlBlocked(bool isBlocked) { self.callControlBlocked = isBlocked; }
bool callMgr_IsCallControlBlocked() { return self.callControlBlocked; }
