#include "pers/calls/callers.h"

#include <algorithm>
#include <optional>

#include "pers/calls/callHistory.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/receivedCall.h"
#include "pers/interface/trunkNotices.h"
#include "pers/lists/dbList.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/statusSend.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "settings/zones.h"

namespace {

// --- Texts

template <size_t Size, class Write>
void write(CountedText<Size>& text, Write writeTo) {
    text = {};
    writeTo(text.text);
    text.length = strlen(text.text);
}

// The group code, where one is given, is shown as a G.
template <size_t Size>
void setDigits(CountedText<Size>& text, const uint8_t* digits, uint8_t count, char groupCode = 0) {
    baseLib_NibblesToText(digits, count, groupCode, text.text, &text.length);
}
template <size_t Size>
void setUnchanged(CountedText<Size>& text, const CallAddress& address) {
    text = {.length = address.length};
    std::copy_n(address.digits, address.length, text.text);
}

void setItemName(CountedText<99>& name, uint16_t item) {
    write(name, [item](auto& text) { paramDb_ReadText(listItem_name, item, text); });
}

struct NameTable {  // sorted by list and address
    ParamField table;
    ParamField list;
    ParamField address;
    ParamField name;
};
constexpr NameTable overheardNames{table_eventCaller, eventCaller_list, eventCaller_address,
                                   eventCaller_name};
constexpr NameTable callerNames{table_selectiveCaller, selectiveCaller_list,
                                selectiveCaller_address, selectiveCaller_name};

// Without one the name stays as it is.
void callPres_NameByAddress(const NameTable& names, uint16_t profile, const CallAddress& address,
                            CountedText<99>& name) {
    const uint32_t list = paramDb_ReadField(profile_nameList, profile);
    uint16_t first = 0, end = paramDb_RecordCount(names.table);
    if (paramDb_FindValue(nullptr, names.list, list, &first, &end) &&
        paramDb_FindValueRange(nullptr, names.address, address.digits, address.length, 0, &first,
                               &end)) {
        setItemName(name, paramDb_ReadField(names.name, first));
    }
}

NameRecord slotRecord(uint16_t profile, uint8_t level, const uint8_t* digits, uint8_t count) {
    NameRecord slot{.name = callPres_SlotAlias(profile, level), .number = level};
    setDigits(slot.shortName, digits, count);
    return slot;
}
NameRecord slotRecord(const ReceivedCallRecord& call) {
    return slotRecord(call.profile, call.level, call.status, call.statusDigits);
}

CountedText<35> ownAddressOf(ChannelEntry channel) {
    CountedText<35> address{};
    if (dbGet_KindOfChannel(channel) != PROFILE_KIND_SELECTIVE_CALL) return address;
    address.length =
        dbGet_FieldCodesText(selectiveCall_ownAddress, dbGet_SignallingOfChannel(channel),
                             address.text, 0, sizeof address.text);
    return address;
}

// --- Who talks, or is overheard

std::optional<CallPresentationMode> modeOf(const ReceivedCallRecord& call) {
    enum { EVENTS_AS_CALLS = 1, EVENTS_AS_IDENTITIES };
    switch (call.phase) {
        case SIGNALLING_MDC1200:
            if (call.isEmergency()) return SHOWN_AS_EMERGENCY;
            if (call.subKind == IDENTITY_OF_TALKER) return SHOWN_AS_IDENTITY;
            break;
        case SIGNALLING_DMR:
            return call.isEmergency() ? SHOWN_AS_EMERGENCY_CALL : SHOWN_AS_CALL;
        case SIGNALLING_SELCALL: {
            const uint32_t setting = paramDb_ReadField(profile_overheardCalls, call.profile);
            if (setting == EVENTS_AS_CALLS) return SHOWN_AS_CALL;
            if (setting == EVENTS_AS_IDENTITIES) return SHOWN_AS_IDENTITY;
            break;
        }
        case SIGNALLING_TONES:
            break;
    }
    return {};
}

void nameMdcUnit(const ReceivedCallRecord& call, NameRecord& caller) {
    constexpr size_t LONGEST_NAME = 31;
    const uint16_t unit = call.caller.number;
    write(caller.shortName, [unit](auto& text) { baseLib_U32ToHexFixed(unit, 4, text); });
    const uint32_t list = paramDb_ReadField(profile_groupNames, call.profile);
    uint16_t first = 0, end = paramDb_RecordCount(table_groupName);
    if (paramDb_FindValue(nullptr, groupName_list, list, &first, &end) &&
        paramDb_FindValue(nullptr, groupName_group, unit, &first, &end)) {
        caller.name.length = paramDb_ReadRecordField(nullptr, listItem_name,
                                                     paramDb_ReadField(groupName_name, first),
                                                     LONGEST_NAME, caller.name.text);
    }
    if (caller.name.length == 0) caller.name.set(caller.shortName.text);
}

void nameDmrUnit(const ReceivedCallRecord& call, NameRecord& caller) {
    caller.number = call.caller.number;
    if (paramDb_ReadField(dmrProfile_showNames, dbGet_Signalling(call.profile))) {
        caller.name = callPres_NameOfUnit(call.caller.number, call.profile);
    }
    if (caller.name.length == 0) setUnchanged(caller.name, call.caller);
    setUnchanged(caller.shortName, call.caller);
}

void tellWhoTalks(const ReceivedCallRecord& call) {
    const CallPresentationMode mode = *modeOf(call);
    CallPresentation notice{.shown = 1,
                            .mode = mode,
                            .flag = mode == SHOWN_AS_EMERGENCY || mode == SHOWN_AS_EMERGENCY_CALL,
                            .channel = call.channel};
    if (call.phase == SIGNALLING_MDC1200) {
        notice.callClass = CALL_BY_MDC1200;
        nameMdcUnit(call, notice.caller);
        if (call.isEmergency()) callSess_LogAlarm(call, notice.caller);
    } else if (call.phase == SIGNALLING_DMR) {
        notice.callClass = CALL_BY_DMR;
        nameDmrUnit(call, notice.caller);
        rxCall_OnOthersTalk();
    } else {
        notice.callClass = CALL_BY_SELCALL;
        notice.slot = slotRecord(call);
        setDigits(notice.caller.shortName, call.called.digits, call.called.length);
        notice.caller.name.set(notice.caller.shortName.text);
        callPres_NameByAddress(overheardNames, call.profile, call.called, notice.caller.name);
    }
    pers_PostRequest1c20(REQUESTER_UI, notice);
}

void callPres_OnStart(void* data) {
    const ReceivedCallRecord call = *static_cast<ReceivedCallRecord*>(data);
    pers_RaiseIndication(INDICATION_CALLER_SHOWN);
    tellWhoTalks(call);
}

constexpr ServiceHandlers presentationService = {
    .start = callPres_OnStart,
    .filter =
        [](Indication indication, void*) {
            return indication == INDICATION_CALLER_SHOWN ? INDICATION_ACCEPTED : INDICATION_IGNORED;
        },
};

void callPres_StartService(const ReceivedCallRecord& call) {
    // Behind what ends another call may wait, which is to ring until its caller is heard.
    const bool isNextCall = pers_IsReceivedCall(pers_NextServiceKind());
    if (pers_IsCurrentServiceEnding() && !isNextCall) return tellWhoTalks(call);
    auto* data = osHeap_New<ReceivedCallRecord>();
    *data = call;
    pers_StartService(PARAM_NO_RECORD, SERVICE_CALLER_SHOWN, pers_OwnRequester(), data,
                      presentationService);
}

// --- A call for this radio

uint16_t flagsOf(CallType callType) {
    constexpr uint16_t LOWEST_PRIORITY = 0x02;  // of CALL_FLAG_PRIORITY
    if (callType == CALL_TYPE_EMERGENCY) return CALL_FLAG_URGENT;
    if (callType == CALL_TYPE_GROUP_EMERGENCY) return CALL_FLAG_URGENT | CALL_FLAG_GROUP;
    if (callType == CALL_TYPE_GROUP || callType == CALL_TYPE_ALL) {
        return CALL_FLAG_GROUP | CALL_FLAG_BROADCAST;
    }
    return callType == CALL_TYPE_PRIORITY ? LOWEST_PRIORITY : 0;
}

CallSignalling signallingOf(SignallingPhase phase) {
    switch (phase) {
        case SIGNALLING_SELCALL:
            return CALL_BY_SELCALL;
        case SIGNALLING_TONES:
            return CALL_BY_TONE_SEQUENCE;
        case SIGNALLING_DMR:
            return CALL_BY_DMR;
        case SIGNALLING_MDC1200:
            break;
    }
    return CALL_BY_NONE;
}

// True: the call is taken at once.
bool chooseStyle(const ReceivedCallRecord& call, bool opensByItself, CallRecord& record) {
    constexpr uint32_t styles[] = {CALL_STYLE_RINGS, CALL_STYLE_ANSWERED_BY_KEY,
                                   CALL_STYLE_ANSWERED_AT_ONCE};
    constexpr uint16_t SHOWN_UNTIL_ANSWERED = 5;
    record.style = CALL_STYLE_ANSWERED_AT_ONCE;
    record.option = call.isEmergency() && paramDb_ReadField(profile_alwaysAnswer, call.profile);
    if (record.option) {
        record.setting = SHOWN_UNTIL_ANSWERED;
        return false;
    }
    const uint16_t settings = dbGet_CallSettings(call.profile, record.callType);
    const uint32_t answer = paramDb_ReadField(callSettings_answer, settings);
    if (answer < std::size(styles)) {
        record.style = styles[answer];
    } else {
        sysErr_Record(358, answer);
    }
    const bool atOnce =
        record.style != CALL_STYLE_ANSWERED_AT_ONCE && opensByItself && !call.answered;
    record.setting = atOnce ? 0 : paramDb_ReadField(callSettings_shownFor, settings);
    return atOnce;
}

void callPres_FillNameRecord(const CallAddress& address, uint16_t profile, PartyRecord& party) {
    party.number = address.number;
    party.name = callPres_NameOfUnit(address.number, profile);
    setUnchanged(party.address, address);
}

void nameGroup(const ReceivedCallRecord& call, CallRecord& record) {
    PartyRecord& group = record.called;
    setUnchanged(group.address, call.called);
    group.number = callPres_NumberOf(call.called);
    if (const uint16_t list = paramDb_ReadField(profile_groupList, call.profile)) {
        write(group.name, [&](auto& text) { listTxt_TableCAText(group.number, list, text); });
    }
    const uint32_t ownUnit = dbGet_IsDmrChannel(call.channel) ? dbGet_OwnNumber(call.channel) : 0;
    record.own.name = callPres_NameOfUnit(ownUnit, call.profile);
    write(record.own.shortName,
          [ownUnit](auto& text) { baseLib_U32ToDecimalString(ownUnit, text, sizeof text); });
}

void fillDmrCall(const ReceivedCallRecord& call, CallRecord& record) {
    record.style |= CALL_STYLE_SHOWS_PARTY;
    if (call.callKind == RECEIVED_NOTICE && call.isEmergency()) {
        record.source = STATUS_KIND_ALARM;
        if (!dbGet_IsVariantOne()) record.style |= CALL_STYLE_POPUP_WHEN_TAKEN;
    } else if (call.callKind == RECEIVED_NOTICE && record.callType == CALL_TYPE_INDIVIDUAL) {
        record.source = STATUS_KIND_ALERT;
    }
    if (callPres_IsSpecialId(call.caller.number)) {
        record.lineType = CALL_LINE_PHONE;
        linkCall_SetActive(&record.calling);
    } else {
        callPres_FillNameRecord(call.caller, call.profile, record.calling);
    }
    if (record.callType == CALL_TYPE_EMERGENCY || record.callType == CALL_TYPE_INDIVIDUAL ||
        record.callType == CALL_TYPE_SECOND_ADDRESS) {
        callPres_FillNameRecord(call.called, call.profile, record.called);
    } else {
        nameGroup(call, record);
    }
}

void fillToneCall(const ReceivedCallRecord& call, CallRecord& record) {
    record.style |= CALL_STYLE_POPUP_WHEN_TAKEN;
    setDigits(record.calling.address, call.caller.digits, call.caller.length);
    callPres_NameByAddress(callerNames, call.profile, call.caller, record.calling.name);
    setDigits(record.called.address, call.called.digits, call.called.length,
              dbGet_GroupCodeChar(call.profile));
    record.own.shortName = ownAddressOf(call.channel);
}

// --- A call of this radio

void fillOwnSelcall(const SignallingItem& item, CallRecord& record) {
    callPres_NameCalled(item, record.called);
    const bool isEmergency = item.itemKind == SIGNALLING_ITEM_EMERGENCY;
    if (strchr(record.called.address.text, 'G')) {
        record.callType = isEmergency ? CALL_TYPE_GROUP_EMERGENCY : CALL_TYPE_GROUP;
        record.flags = CALL_FLAG_GROUP;
    } else if (isEmergency) {
        record.callType = CALL_TYPE_EMERGENCY;
        record.flags = flagsOf(CALL_TYPE_EMERGENCY);
    }
    record.own.shortName = ownAddressOf(record.channel);
    record.calling.address.set(record.own.shortName.text);
}

void callPres_OnSlotNotice(Requester requester, const CallAnswer& answer) {
    pers_PostRequest1c1d(requester, CallFlag{.on = true});
    pers_PostRequest1c1c(
        requester, SlotName{.slot = slotRecord(dbGet_ProfileOfEntry(answer.channel), answer.level,
                                               answer.status, answer.statusDigits)});
}

}  // namespace

void callPres_FromCallEvent(const ReceivedCallRecord& call) {
    if (modeOf(call)) osMsg_Call<callPres_StartService>(TASK_ID_PERS, call);
}

void callPres_BuildCallRecord(const ReceivedCallRecord& call, CallType callType,
                              bool opensByItself) {
    constexpr uint32_t STATE_OFFERED = 3;
    CallRecord record{.state = STATE_OFFERED,
                      .callType = callType,
                      .flags = flagsOf(callType),
                      .incoming = 1,
                      .answerNeeded = call.answered,
                      .slot = slotRecord(call),
                      .channel = call.channel,
                      .callClass = signallingOf(call.phase)};
    if (!pers_TryTakeRequestLock(0, &record.holdsRequestLock)) sysErr_Record(208);
    bool atOnce = chooseStyle(call, opensByItself, record);
    if (paramDb_ReadField(profile_showsCaller, call.profile))
        record.style |= CALL_STYLE_SHOWS_PARTY;
    if (call.phase == SIGNALLING_DMR) {
        fillDmrCall(call, record);
        atOnce |= callType == CALL_TYPE_SECOND_ADDRESS && sigCall_IsMarkedId(call.caller.number);
    } else {
        fillToneCall(call, record);
    }
    pers_PostRequest1c13Own(record);
    if (!atOnce) return callPres_NotifyPresented();
    osMsg_Call<rxCall_OnUserRequest>(TASK_ID_PERS);
}

// On a DMR channel whoever asks shows the call himself.
void callPres_ShowOutgoing(const SignallingItem& item) {
    constexpr uint32_t STATE_CALLS = 1;
    constexpr CallSignalling ofProfileKind[] = {CALL_BY_NONE,    CALL_BY_SELCALL,
                                                CALL_BY_TONES,   CALL_BY_TONE_SEQUENCE,
                                                CALL_BY_MDC1200, CALL_BY_P25};
    uint16_t profile;
    const uint16_t kind = pers_GetSelectedItem(&profile) ? dbGet_Kind(profile) : 0;
    CallRecord record{
        .entryKind = TRUNK_CATEGORY_CALL,
        .state = STATE_CALLS,
        .style = CALL_STYLE_RINGS,
        .callType = CALL_TYPE_ORDINARY,
        .channel = pers_CurrentServiceTarget(),
        .callClass = kind < std::size(ofProfileKind) ? ofProfileKind[kind] : CALL_BY_NONE};
    if (!pers_TryTakeRequestLock(0, &record.holdsRequestLock)) sysErr_Record(538);
    if (kind == PROFILE_KIND_DMR_PROFILE) return;
    if (kind == PROFILE_KIND_SELECTIVE_CALL) fillOwnSelcall(item, record);
    const CallSession* session = callSess_Current(SESSION_LOCAL);
    pers_PostRequest1c13(session ? session->request.client.requester : pers_OwnRequester(), record);
}

void callPres_PostSlotNotice(Requester requester, const CallAnswer& answer) {
    osMsg_Call<callPres_OnSlotNotice>(TASK_ID_PERS, requester, answer);
}

void callPres_NameCalled(const SignallingItem& item, PartyRecord& called) {
    CountedText<33>& address = called.address;
    const bool isStored = item.itemKind == SIGNALLING_ITEM_STORED_CALL;
    if (item.text) {
        address.set(item.text);
    } else if (item.itemKind == SIGNALLING_ITEM_DEFINED_CALL) {
        if (item.record >= paramDb_RecordCount(table_callDefinition)) return;
        address.length = dbGet_CallDefinitionText(item.record, address.text, sizeof address.text);
        setItemName(called.name, paramDb_ReadField(callDefinition_longText, item.record));
    } else if (isStored || item.itemKind == SIGNALLING_ITEM_EMERGENCY) {
        if (item.record >= paramDb_RecordCount(table_storedCall)) return;
        address.length = dbGet_StoredCallText(item.record, address.text, sizeof address.text);
        if (isStored) setItemName(called.name, paramDb_ReadField(storedCall_name, item.record));
    }
}

void callPres_NotifyPresented() { pers_PostResultNotice({.result = {JOB_PRESENTED}}); }
void callPres_NotifyUserRequest() { pers_PostResultNotice({.result = {JOB_ANSWERED}}); }
void callPres_NotifyClosed() { pers_PostResultNotice({.result = {JOB_CLEARED, JOB_CALL_TAKEN}}); }
void callPres_NotifyLost() { pers_PostResultNotice({.result = {JOB_ANSWERED, JOB_CALL_MISSED}}); }
void callPres_NotifyOver(bool releasesLock) {
    constexpr JobNotice over{.result = {JOB_CLEARED, JOB_CALL_OVER}};
    if (releasesLock) return pers_PostResultNotice(over);
    pers_PostRequest1c0fOwn(over);
}
void callPres_PostOver(bool releasesLock) {
    osMsg_Call<callPres_NotifyOver>(TASK_ID_PERS, releasesLock);
}

CountedText<99> callPres_SlotAlias(uint16_t profile, uint8_t level) {
    constexpr size_t LONGEST_ALIAS = 33;
    CountedText<99> alias{};
    if (dbGet_Kind(profile) != PROFILE_KIND_SELECTIVE_CALL) return alias;
    if (level >= CALL_LEVEL_NONE) return alias;
    const uint16_t calls = dbGet_Signalling(profile);
    const bool named = paramDb_ReadField(selectiveCall_showNames, calls);
    const CodeItem item = dbList_FillCodeItem({named, calls}, level, true);
    if (item.digits == 0) return alias;
    write(alias, [&](auto& text) { dbList_CodeItemText(item, {text, LONGEST_ALIAS}); });
    return alias;
}

CountedText<99> callPres_NameOfUnit(uint32_t unit, uint16_t profile) {
    CountedText<99> name;
    write(name, [&](auto& text) { listTxt_UnitText(unit, profile, text); });
    return name;
}

CountedText<99> callPres_NameOfCaller(const ReceivedCallRecord& call) {
    if (call.caller.number != 0) return callPres_NameOfUnit(call.caller.number, call.profile);
    CountedText<99> name{};
    callPres_NameByAddress(callerNames, call.profile, call.caller, name);
    return name;
}

CountedText<35> callPres_AddressText(const ReceivedCallRecord& call) {
    CountedText<35> text{};
    if (call.phase == SIGNALLING_SELCALL) {
        setDigits(text, call.caller.digits, call.caller.length);
    } else {
        setUnchanged(text, call.caller);
    }
    return text;
}

uint32_t callPres_NumberOf(const CallAddress& address) {
    uint32_t number;
    const auto* text = reinterpret_cast<const char*>(address.digits);
    return baseLib_ParseDecimal(&number, address.length, text) ? number : 0;
}
