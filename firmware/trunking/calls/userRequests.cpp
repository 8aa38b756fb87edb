#include "trunking/calls/userRequests.h"

#include <cstring>

#include "pers/core/persEvents.h"
#include "pers/directory/dirLookup.h"
#include "pers/directory/dirReq.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/listSel.h"
#include "pers/records/inbox.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callDisplay.h"
#include "trunking/calls/trunkStatus.h"
#include "trunking/calls/userSelection.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/keptCalls.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"
#include "trunking/reports/dispatcherReport.h"

namespace {

// --- Texts and statuses

// Gives a destination without an address that of its pair. False: it has none.
bool findAddress(TrunkDestination& to, int errorCode) {
    if (to.address.ident != 0) {
        to.zone = to.group = 0;
        return true;
    }
    if (!trkDir_IsUsable()) return false;
    const TrkPair pair = trkUi_CompletePair({to.zone, to.group}, to.entry == SELECTION_OVERRIDE);
    TrkPairInfo info;
    trkDir_GetPairInfo(pair.zone, pair.group, &info);
    if (!info.hasAddress()) {
        sysErr_Record(errorCode, pair.zone, pair.group);
        return false;
    }
    to = {info.address, static_cast<uint16_t>(info.kind == TRK_PAIR_GROUP ? TRUNK_CALL_GROUP : 0),
          to.entry, pair.zone, pair.group};
    return true;
}

void trkUi_OnSendRequest(const TrunkTextRequest& request) {
    TrunkDestination to = request.to;
    const bool isDirect = to.address.ident != 0;
    if (!findAddress(to, 1307)) return;
    TextSendRequest send{.addressKind = isDirect ? TEXT_TO_TRUNK_ADDRESS : TEXT_TO_TRUNK_PAIR,
                         .subject = TEXT_BY_TRUNKED_SYSTEM,
                         .text = request.text,
                         .trunkFlags = to.flags,
                         .trunkAddress = to.address,
                         .choice = {to.zone, to.group}};
    if (send.text.length > sizeof send.text.text) {
        sysErr_Record(isDirect ? 1220 : 1299, send.text.length, sizeof send.text.text);
        send.text.length = sizeof send.text.text;
    }
    pers_PostFor(REQUESTER_LISTS, send);
}

void trkUi_OnStatusRequest(const TrunkStatusRequest& request) {
    TrunkDestination to = request.to;
    if (!findAddress(to, 1394)) return;
    pers_PostFor(REQUESTER_LISTS, TrunkStatusSend{.flags = to.flags,
                                                  .address = to.address,
                                                  .choice = {to.zone, to.group},
                                                  .status = request.status});
}

void onEntryQuery(const DirectoryEntryQuery& query) {
    if (query.subject == DIR_QUERY_DETAILS) dirReq_SendProgrammedDetails(query);
}

// --- Who talks, and what waits for the user

// Who is named here is always a unit.
void nameSender(TrunkAddressParts address, const char* digits, TrunkChoice* choice,
                NameRecord& sender) {
    trkName_ForAddressDefault({.address = address, .digits = digits}, choice, sender.name.text);
    sender.name.count();
}

void trkUi_OnIncomingText(const TrunkTalkerNotice& notice) {
    const TrunkAddressParts& address = notice.address;
    CallPresentation talker{.shown = address.ident != 0, .channel = CHANNEL_OF_SYSTEM};
    NameRecord& name = talker.caller;
    if (talker.shown) {
        if (!notice.textGiven) nameSender(address, notice.text.text, nullptr, name);
        name.number = trunkAddr_Join(address).value;
        dialPlan_AddressDigits(address, true, name.shortName.text);
        name.shortName.count();
    }
    talker.options[0] = name.name.length != 0;
    talker.options[1] = notice.textGiven;
    talker.flag = (notice.displayFlags & TRUNK_CALL_EMERGENCY) != 0;
    if (name.name.length == 0) {
        name.name.set(notice.text.text);
        if (name.name.length != notice.text.length)
            sysErr_Record(704, name.name.length, notice.text.length);
    }
    pers_PostRequest1c20(pers_RequesterOf(notice), talker);
}

// Whoever speaks with a unit needn't call it back.
void forgetMissedCall(TrunkAddressParts address, uint16_t displayFlags) {
    if (displayFlags & (TRUNK_CALL_OPTION | TRUNK_CALL_ALL) || displayFlags & TRUNK_CALL_GROUP)
        return;
    for (int place; (place = recQueue_Find(address.ident, address.prefix)) >= 0;)
        recQueue_Remove(static_cast<uint8_t>(place), 0);
}

void trkUi_OnScanState21(const TrunkConnectedNotice& notice) {
    callDisplay_NotifyOther(notice);
    if (notice.status == TRUNK_UP_AFTER_PROGRESS ||
        (notice.status == TRUNK_UP_AT_ONCE && notice.isCaller)) {
        forgetMissedCall(notice.address, notice.displayFlags);
    }
}

void trkUi_OnScanState23(const TrunkBusyNotice& notice) {
    if (notice.busy && !notice.isCaller && !notice.progressSeen)
        forgetMissedCall(notice.address, notice.displayFlags);
}

void trkUi_OnCallRecord(const TrunkReceivedNotice& notice) {
    InboxItem item{.stores = notice.adds,
                   .isQuery = notice.type == TRUNK_RECEIVED_UNKNOWN_CALLER,
                   .isUnheard = notice.isUnheard,
                   .flags = notice.flags,
                   .address = {notice.address.scheme, notice.address.prefix, notice.address.ident}};
    TrunkChoice choice{};
    nameSender(notice.address, notice.number, &choice, item.sender);
    item.sender.number = notice.addressValue;
    item.sender.shortName.set(notice.number);
    item.address.numbers[0] = choice.zone;
    item.address.numbers[1] = choice.group;
    item.address.numbers[2] = choice.positionWord;
    if (notice.type == TRUNK_RECEIVED_TEXT) {
        item.itemKind = CALL_LOG_TEXT;
        item.textLength = std::min<size_t>(notice.dataLength, sizeof item.text);
        memcpy(item.text, notice.data, item.textLength);
    } else if (notice.type == TRUNK_RECEIVED_STATUS) {
        item.itemKind = CALL_LOG_STATUS;
        item.reference = notice.data[0];
        tcfg_GetDirectoryText(notice.data[0], item.label);
    }
    recQueue_Add(item);
}

// --- The system

void onSystemChosen(const TrunkSystemChosen& chosen) {
    listSel_SetUnitSelector(chosen.system);
    dirLookup_BuildIndex();
    callMgr_SetCurrentList(chosen.system);
    trkDir_Load(chosen.system);
    if (!chosen.changed) return;
    callMgr_ResetItem118();
    callMgr_ResetItem116();
    uint16_t code = 0;
    callMgr_ListDefaultShortCode(&code);
    callMgr_SaveItem119(code);
}

void tellAbilities(const TrunkServiceReport& report) {
    NetworkTexts texts{.flags = {report.anyOption, report.dialsHomeNumber, report.dialServiceB1,
                                 report.dialServiceB2},
                       .word = report.keyOptions,
                       .number = report.statusCodeMask,
                       .name = report.fleetNumber,
                       .groupNumber = report.emergencyText,
                       .numbers = {report.unitMembers[0], report.unitMembers[1],
                                   report.groupMembers[0], report.groupMembers[1]},
                       .options = {report.numberFormOne, report.numberFormTwo}};
    texts.ownNumber.length = baseLib_StrlcpyUtf8(texts.ownNumber.text, report.ownNumber.text,
                                                 sizeof texts.ownNumber.text);
    texts.prefixes[0].set(report.ownPrefix.text);
    texts.prefixes[1].set(report.ownFleet.text);
    pers_PostRequest1c46(texts);
}

void tellSelection(const TrunkServiceReport& report) {
    constexpr uint32_t sites[] = {SITES_OF_DMR, SITES_OF_MPT1327, SITES_OF_DMR | SITES_OF_MPT1327};
    uint32_t features = CHANNEL_COUNTS_BIT_ERRORS;
    if (tcfg_Read(permissions_statuses)) features |= CHANNEL_HAS_STATUS;
    if (report.dataLimit != 0) features |= CHANNEL_HAS_TEXTS;
    if (posRpt_IsPositionAvailable()) features |= CHANNEL_HAS_POSITIONS;
    if (dbGet_HasEmergencyKey()) features |= CHANNEL_HAS_EMERGENCY_KEY;
    pers_PostRequest1c84(SelectionNotice{
        .channel = CHANNEL_OF_SYSTEM,
        .signalling = CHANNEL_SIGNALS_TRUNKED,
        .features = features,
        .sites = report.operatingKind < std::size(sites) ? sites[report.operatingKind] : 0});
}

void tellOwnNumber(const TrunkServiceReport& report) {
    TextSettings settings{.words = {report.dataClass, report.codingClass, callMgr_ListOptionMask()},
                          .maxTextLength = report.dataLimit,
                          .options = {callMgr_NameOption()},
                          .features = report.hasEmergencyNumber ? FEATURE_EMERGENCY : 0};
    settings.own.number = trunkAddr_Join(tcfg_GetOwnAddressParts()).value;
    settings.own.shortName.set(report.ownNumber.text);
    settings.alias.set(report.trunkText);
    pers_PostRequest1c18(settings);
}

void trkUi_OnNetworkInfo(const TrunkServiceReport& report) {
    pers_PostRequest1c2b(LastCallNotice{.call = callMgr_LoadItem118()});
    pers_PostRequest1c1b(CallStored{.call = callMgr_LoadItem116()});
    if (!report.restart) {
        ChannelName name{
            .entry = PARAM_NO_RECORD, .position = report.system, .announced = report.nameFlag};
        name.name.set(report.systemName.text);
        pers_PostRequest1c7f(pers_RequesterOf(report), name);
    }
    tellAbilities(report);
    tellSelection(report);
    tellOwnNumber(report);
}

void onListChanged(const SelectionListNotice& notice) {
    trkScan_Install(notice);
    list_NotifyAll(notice);
    trkUi_PostStatus();
}

constexpr MsgRow requests[] = {
    on<CallRecordStore::ID, [](const CallRecordStore& store) { callMgr_SaveItem116(store.call); }>,
    on<DirectoryEntryQuery::ID, onEntryQuery>,
    on<LastCallStore::ID, [](const LastCallStore& store) { callMgr_SaveItem118(store.call); }>,
    on<TrunkSelectRequest::ID, trkUi_OnSelectRequest>,
    on<TrunkTextRequest::ID, trkUi_OnSendRequest>,
    on<TrunkStatusRequest::ID, trkUi_OnStatusRequest>,
};

constexpr MsgRow notices[] = {
    on<SelectionListNotice::ID, onListChanged>,
    on<SelectionReply::ID, trkUi_OnCallState>,
    on<OverrideDialled::ID, trkUi_OnPairSelected>,
    on<HomeDialled::ID, trkUi_OnPairOffered>,
    on<CandidateZonesNotice::ID, trkUi_OnPreferredList>,
    on<HomeAssignmentNotice::ID, trkUi_OnDialList>,
    on<TrunkOutgoingNotice::ID, callDisplay_Notify>,
    on<TrunkIncomingNotice::ID, callDisplay_NotifyEnd>,
    on<TrunkConnectedNotice::ID, trkUi_OnScanState21>,
    on<TrunkTalkerNotice::ID, trkUi_OnIncomingText>,
    on<TrunkBusyNotice::ID, trkUi_OnScanState23>,
    on<TrunkSystemChosen::ID, onSystemChosen>,
    on<TrunkServiceReport::ID, trkUi_OnNetworkInfo>,
    on<TrunkReceivedNotice::ID, trkUi_OnCallRecord>,
    on<NOTICE_TRUNK_QUEUE_MODE, [] { recQueue_Clear(1); }>,
    on<CallModeNotice::ID, recQueue_Start>,
    on<NOTICE_TRUNK_ALERT_STATE, recQueue_PostHasEntries>,
    on<NOTICE_TRUNK_PLAN, [] {}>,  // the names ask the settings for it
};

}  // namespace

bool trkUi_OnRequest(const TaskMessageBody& body) { return osMsg_Dispatch<requests>(body); }

bool trkUi_OnNotice(const TaskMessageBody& body) {
    return osMsg_Dispatch<notices>(body) && body.id != TrunkServiceReport::ID;
}
