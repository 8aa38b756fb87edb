#include "trunking/dialling/dial.h"

#include <algorithm>
#include <cstring>

#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/core/everyMode.h"
#include "pers/interface/listMessages.h"
#include "pers/interface/textMessages.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/dialling.h"
#include "storage/config/dbGet.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/dialling/dialPlan.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/dispatcherReport.h"
#include "trunking/reports/map27Terminal.h"

namespace {

constexpr int ERROR_TERMINAL_KIND = 3628, ERROR_DIAL_STATUS = 3871;

constexpr uint32_t LOOK_AGAIN_MS = 100;

void choose(TimeoutHolder*);

constinit struct {
    TrunkSelectRequest choice;  // of a zone, a group or both; 0: the present one
    TimeoutHolder look{.callback = choose};
} self{};

// --- Local functions

bool isOtherGroup(const TrunkSelectRequest& choice) {
    return (choice.zone != 0 && choice.zone != trkScan_FirstLevel(0, true)) ||
           (choice.group != 0 && choice.group != trkScan_SecondLevel(0, true));
}

void choose(TimeoutHolder*) {
    if (isOtherGroup(self.choice) && callMgr_LeavesGroupCall())
        return baseLib_TimeoutArm(&self.look, LOOK_AGAIN_MS);
    pers_PostFor({baseLib_OwnUnitAddress(), 0}, self.choice);
}

TrunkOutcome callMgr_SendListRequest(TrunkOperation operation, uint16_t zone, uint16_t group) {
    constexpr uint32_t NOT_EXCLUSIVE = 2;
    baseLib_TimeoutCancel(&self.look);
    self.choice = {.operation = operation,
                   .exclusive = NOT_EXCLUSIVE,
                   .zone = zone,
                   .group = group,
                   .delay = SEL_DELAY_2_S,
                   .commit = SEL_COMMIT_ANNOUNCES};
    choose(nullptr);
    return TRUNK_ACCEPTED;
}

TrunkOutcome outcomeOf(SelResult result) {
    return result == SEL_DONE ? TRUNK_ACCEPTED : TRUNK_NOT_POSSIBLE;
}

TrunkOutcome restartInto(StartMode mode, uint16_t selection) {
    if (sysman_IsInEmergency()) return TRUNK_NOT_POSSIBLE;
    pers_PostRequest1d38(mode, selection, true);
    return TRUNK_ACCEPTED;
}

TrunkOutcome setPrivacy(DialCode code) {
    if (!callMgr_ServiceAvailable1()) return TRUNK_LACKS_DATA_MODE;
    if (code == DIAL_CODE_PRIVACY_TOGGLE) {
        dmrData_PostModeToggle();
    } else {
        dmrData_PostModeByte(code == DIAL_CODE_PRIVACY_ON);
    }
    return TRUNK_ACCEPTED;
}

TrunkOutcome runCommand(DialCode code, const TrunkCallRecord& record, bool replies) {
    const TrunkAddressParts address = trunkAddr_Split(record.calledAddress.address);
    const bool isIndividual = !(record.callFlags & TRUNK_FLAG_GROUP);
    switch (code) {
        case DIAL_CODE_MODE_ENTERED:  // these six: the parse has done the work
            return TRUNK_QUEUING_ON;
        case DIAL_CODE_MODE_LEFT:
            return TRUNK_QUEUING_OFF;
        case DIAL_CODE_FLAGS_SET:
            return TRUNK_QUIET_ON;
        case DIAL_CODE_FLAGS_CLEARED:
            return TRUNK_QUIET_OFF;
        case DIAL_CODE_SHOW_NUMBER:
            return TRUNK_SHOWS_OWN_NUMBER;
        case DIAL_CODE_DONE:
            return TRUNK_ACCEPTED;
        case DIAL_CODE_SYSTEM:
            return restartInto(START_MODE_TRUNKED, record.listEntry);
        case DIAL_CODE_CHOOSE_GROUP:
        case DIAL_CODE_UNCHOOSE_GROUP:
            return outcomeOf(
                selList_ChooseAddress(address, code == DIAL_CODE_CHOOSE_GROUP, replies));
        case DIAL_CODE_NOTICE_UNCHOSEN:
            return outcomeOf(selList_NoticeUnchosen(address, isIndividual));
        case DIAL_CODE_NOTICE_CHOSEN:
            return outcomeOf(selList_NoticeChosen(address, isIndividual));
        case DIAL_CODE_CHOOSE_ALL:
        case DIAL_CODE_UNCHOOSE_ALL:
            return outcomeOf(selList_ChooseAll(code == DIAL_CODE_CHOOSE_ALL, replies));
        case DIAL_CODE_ZONE:
            return callMgr_SendListRequest(TRUNK_SELECT_ZONE, record.selectionA, 0);
        case DIAL_CODE_TALK_GROUP:
            return callMgr_SendListRequest(TRUNK_SELECT_GROUP_IN_ANY_ZONE, 0, record.selectionB);
        case DIAL_CODE_PAIR:
            return callMgr_SendListRequest(TRUNK_SELECT_PAIR, record.selectionA, record.selectionB);
        case DIAL_CODE_PRIVACY_TOGGLE:
        case DIAL_CODE_PRIVACY_ON:
        case DIAL_CODE_PRIVACY_OFF:
            return setPrivacy(code);
        case DIAL_CODE_NONE:
        case DIAL_CODE_REQUEST:
        case DIAL_CODE_UNIT:
        case DIAL_CODE_GROUP:
        case DIAL_CODE_PABX:
        case DIAL_CODE_PSTN:
        case DIAL_CODE_SHORT:
        case DIAL_CODE_SERVICE:
        case DIAL_CODE_FULL_ADDRESS:
        case DIAL_CODE_SETTING_SET:
        case DIAL_CODE_SETTING_CLEARED:
        case DIAL_CODE_POSITION:
            break;
    }
    return TRUNK_NOT_POSSIBLE;
}

// --- Requests

TrunkOutcome requestCall(const TrunkCallRecord& record, bool fromTerminal) {
    if (record.callFlags & TRUNK_FLAG_EMERGENCY) {
        return callMgr_RequestEmergencyCall(record, fromTerminal);
    }
    if (record.callFlags & TRUNK_FLAG_URGENT) return callMgr_RequestUrgentCall(record);
    return callMgr_RequestNormalCall(record, fromTerminal);
}

std::span<const uint8_t> textOf(const TrunkDataBlock& block) {
    return {block.data, std::min<size_t>(block.dataLength, sizeof block.data)};
}

TrunkOutcome sendTextOfTerminal(const TrunkCallRecord& record) {
    if (!callMgr_HasOpShortData()) return TRUNK_LACKS_SHORT_DATA;
    ShortDataRequest block{record.calledAddress, record.callFlags};
    if (!callMgr_FillDataBlock(&block.dataBlock, textOf(record.dataBlock))) return TRUNK_FAILED;
    return callMgr_TermShortData(block);
}

// A wrong number leaves the call that there is as it is.
TrunkOutcome refuse(TrunkOutcome outcome) {
    if (!callMgr_HasCall()) callMgr_ClearDisplayState();
    callMgr_TermSendError(TERM_ERROR_INVALID);
    return outcome;
}

void complete(TrunkCallRecord& record, const char* text, const DialOrder& order) {
    record.replyUnit = order.requester.unit;
    record.replyHost = order.requester.host;
    if (order.choice.zone != 0) record.selectionA = order.choice.zone;
    if (order.choice.group != 0) record.selectionB = order.choice.group;
    if (order.choice.positionWord != 0) record.selectionC = order.choice.positionWord;
    record.selectionD = order.selectionD;
    if (record.text[0] == '\0') baseLib_StrlcpyUtf8(record.text, text, sizeof record.text);
}

void callMgr_AnnounceShortCode(uint8_t code, bool isOnlyChosen) {
    char text[160];
    char name[33];
    uint16_t record = 0;
    callMgr_SaveItem119(code);
    callMgr_ShortCodeText(code, text);
    callMgr_ShortCodeName(code, name);
    callMgr_FindShortCode(code, &record);
    callMgr_AnnounceNumber(isOnlyChosen ? NUMBER_CHOSEN : NUMBER_DIALLED, text, name, record);
    selList_OnDialledEvent(text);
}

}  // namespace

TrunkOutcome callMgr_Dial(const char* text, const DialOrder& order, bool alternateSubmit) {
    if (strcmp(text, "*#") == 0) {
        callMgr_CancelOrEnd();
        return TRUNK_ACCEPTED;
    }
    if (radioSvc_IsStunnedOrKilled()) return TRUNK_NOT_POSSIBLE;
    TrunkCallRecord& record = *callMgr_GetCallRecord();
    const DialResult result = dialPlan_ParseIntoRecord(text, order.privileged, &record);
    complete(record, text, order);
    if (order.mode == TRUNK_DIAL_PARSE_ONLY) {
        dialPlan_StoreResult(result);
        return TRUNK_ACCEPTED;
    }
    switch (result.status) {
        case DIAL_INVALID:
            return refuse(TRUNK_INVALID);
        case DIAL_BARRED:
            return refuse(TRUNK_REFUSED);
        case DIAL_CALL:
            if (order.mode == TRUNK_DIAL_URGENT) record.callFlags |= TRUNK_FLAG_URGENT;
            [[fallthrough]];
        case DIAL_SETTING:
            return alternateSubmit ? callMgr_SubmitTemplateAlternate()
                                   : callMgr_SubmitRecord(record);
        case DIAL_COMMAND: {
            const bool isTerminals = order.mode == TRUNK_DIAL_ALTERNATE;
            const TrunkOutcome outcome = runCommand(result.code, record, !isTerminals);
            // No call follows, which would lead the user home.
            const bool isUsers = !isTerminals && order.requester.host == pers_OwnRequester().host;
            if (isUsers && outcome == TRUNK_ACCEPTED) pers_PostAnswer(order.requester, outcome);
            return outcome;
        }
        case DIAL_LIST_ENTRY:
            return restartInto(record.kind == TRUNK_REQUEST_LIST_ENTRY ? START_MODE_CHANNEL
                                                                       : START_MODE_CHANNEL_HELD,
                               record.listEntry);
    }
    sysErr_Record(ERROR_DIAL_STATUS, result.status);
    return TRUNK_NOT_POSSIBLE;
}

TrunkOutcome callMgr_DialForRequester(const char* text, const DialOrder& order) {
    return callMgr_Dial(text, order, false);
}

TrunkOutcome callMgr_DialFromUser(const char* text, bool listed, const DialOrder& order) {
    callMgr_TraceDialString(text);
    uint16_t stored;
    const bool isStored = callMgr_FindAbbreviated(text, &stored);
    if (isStored && order.requester.host != TRUNK_HOST_API) {
        callMgr_AnnounceShortCode(
            static_cast<uint8_t>(paramDb_ReadField(storedNumber_code, stored)),
            order.mode == TRUNK_DIAL_PARSE_ONLY);
    }
    DialOrder allowed = order;
    allowed.privileged |= listed || isStored || order.mode == TRUNK_DIAL_URGENT ||
                          order.choice.group != 0 || order.choice.positionWord != 0;
    return callMgr_Dial(text, allowed, order.mode == TRUNK_DIAL_ALTERNATE);
}

void callMgr_OnDialRequest(const TrunkDialText& request) {
    char text[sizeof request.text + 1]{};
    memcpy(text, request.text, sizeof request.text);
    const Requester requester = pers_RequesterOf(request);
    const TrunkOutcome outcome =
        callMgr_DialFromUser(text, false, {.choice = request.choice, .requester = requester});
    if (outcome != TRUNK_ACCEPTED) pers_PostAnswer(requester, outcome);
}

TrunkOutcome callMgr_SubmitRecord(const TrunkCallRecord& record) {
    switch (record.kind) {
        case TRUNK_REQUEST_CALL:
            return requestCall(record, false);
        case TRUNK_REQUEST_SHORT_DATA:
            return callMgr_SendShortData(textOf(record.dataBlock), record.calledAddress.address,
                                         record.callFlags,
                                         {record.selectionA, record.selectionB, record.selectionC},
                                         record.text, callMgr_RequesterOf(record));
        case TRUNK_REQUEST_STATUS:
            return callMgr_RequestStatus(record, false);
        case TRUNK_REQUEST_DIVERSION:
        case TRUNK_REQUEST_DIVERSION_QUERY:
            return svcReq_Request(record);
        case TRUNK_REQUEST_SETTING:
            return callMgr_RequestSetting(record);
        case TRUNK_REQUEST_STORED_ADDRESS:
            return callInd_RequestStoredAddress(record);
        case TRUNK_REQUEST_TWO_PARTY:
            return callMgr_RequestTwoPartyCall(record);
        case TRUNK_REQUEST_POSITION_REPORT:
            return posRpt_Enqueue(record);
        case TRUNK_REQUEST_ADDRESSED_DATA:
        case TRUNK_REQUEST_LIST_ENTRY:
        case TRUNK_REQUEST_OTHER_LIST_ENTRY:
        case TRUNK_REQUEST_GAS:
        case TRUNK_REQUEST_REPORT:
        case TRUNK_REQUEST_BLOCK:
            break;
    }
    sysErr_FatalStop(record.kind);
}

TrunkOutcome callMgr_SubmitTemplateAlternate() {
    const TrunkCallRecord& record = *callMgr_GetCallRecord();
    switch (record.kind) {
        case TRUNK_REQUEST_CALL:
            return record.optionFlags & TRUNK_OPTION_CALL ? callMgr_TermCall(record)
                                                          : requestCall(record, true);
        case TRUNK_REQUEST_SHORT_DATA:
            return sendTextOfTerminal(record);
        case TRUNK_REQUEST_ADDRESSED_DATA:
            return callMgr_TermAddressedData(record);
        case TRUNK_REQUEST_STATUS:
            return callMgr_TermStatus(record);
        case TRUNK_REQUEST_DIVERSION:
            return callMgr_TermServiceRequest(record);
        case TRUNK_REQUEST_DIVERSION_QUERY:
            return callMgr_TermServiceOptions(record);
        case TRUNK_REQUEST_SETTING:
        case TRUNK_REQUEST_STORED_ADDRESS:
        case TRUNK_REQUEST_TWO_PARTY:
        case TRUNK_REQUEST_POSITION_REPORT:
            return callMgr_SubmitRecord(record);
        case TRUNK_REQUEST_LIST_ENTRY:
        case TRUNK_REQUEST_OTHER_LIST_ENTRY:
        case TRUNK_REQUEST_GAS:
        case TRUNK_REQUEST_REPORT:
        case TRUNK_REQUEST_BLOCK:
            break;
    }
    sysErr_Record(ERROR_TERMINAL_KIND, record.kind);
    callMgr_TermSendError(TERM_ERROR_LENGTH);
    return TRUNK_FAILED;
}

void callMgr_CancelOrEnd() {
    callMgr_WithdrawWaitingCall();
    if (callMgr_HasCall()) return callMgr_SetBusy(false);
    pers_PostRequest1c4a(DialRefusal{.code = TRUNK_INVALID});
}

void callMgr_AnnounceNumber(NumberOccasion occasion, const char* text, const char* name,
                            uint16_t index) {
    constexpr uint8_t OF_NO_LIST = 254;
    TextNotice notice{
        .textKind = LIST_TEXT_TO_DIAL, .word = occasion, .option = OF_NO_LIST, .value = index};
    notice.text.length = static_cast<uint16_t>(
        baseLib_CopyPadUtf8(notice.text.text, text, strlen(text), sizeof notice.text.text));
    notice.address.set(name);
    pers_PostTextRequest1c47(pers_OwnRequester(), notice);
}
