#include "pers/directory/dirReq.h"

#include <algorithm>
#include <cstring>

#include "pers/channel/activityRequests.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/persTask.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/dbList.h"
#include "pers/lists/listSel.h"
#include "pers/lists/listTxt.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/zones.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr Requester REQUESTER_CONTROL_HEAD = {3, 0};
constexpr uint8_t LEAST_DIGITS_OF_SHORT_NUMBER = 3;

constinit struct { TargetCallHook callTarget; } self{};

template <size_t Size>
void count(CountedText<Size>& text) {
    text.length = static_cast<uint8_t>(strlen(text.text));
}

// --- Details

void describePlace(DirectoryDetails& details, bool isScanList, uint16_t record) {
    if (!paramDb_HasRecord(isScanList ? table_scanList : table_channelEntry, record)) return;
    details.hasReference = true;
    details.isScanList = isScanList;
    dbList_NameOf(paramDb_ReadField(isScanList ? scanList_name : channelEntry_name, record),
                  details.referenceName.text);
    details.referenceNumber =
        paramDb_ReadField(isScanList ? scanList_number : channelEntry_number, record);
    if (isScanList) return;
    const RadioChannel channel = dbGet_ChannelOfEntry(ChannelEntry{record});
    details.receiveHz = paramDb_ReadOr(channel_receiveHz, channel);
    details.transmitHz = paramDb_ReadOr(channel_transmitHz, channel);
}

// For the editor, without the leading digits that a unit shares with the radio's own number.
void describeNumber(DirectoryDetails& details, const DirContext& context) {
    constexpr size_t DIGITS = 8;
    char(&text)[sizeof details.addressText.text] = details.addressText.text;
    const bool isShortened = details.itemClass == DIR_ITEM_UNIT && context.profile != NONE &&
                             details.mode == DIR_DETAILS_EDIT;
    if (!isShortened) {
        if (details.number != 0) baseLib_U32ToDecimalString(details.number, text, sizeof text);
        return;
    }
    char digits[DIGITS + 1] = "";
    char own[DIGITS];
    baseLib_U32ToDecimalFixed(details.number, DIGITS, digits);
    baseLib_U32ToDecimalFixed(context.ownUnit, DIGITS, own);
    size_t shared = 0;
    while (shared < DIGITS - LEAST_DIGITS_OF_SHORT_NUMBER && digits[shared] == own[shared])
        shared++;
    details.addressText.set(digits + shared);
    details.leastDigits = LEAST_DIGITS_OF_SHORT_NUMBER;
}

void describeParty(DirectoryDetails& details, const DirContext& context, DirParty party) {
    if (party == DIR_PARTY_GROUP) {
        listTxt_TableCAText(details.number, context.groupList, details.partyName.text);
    } else if (party == DIR_PARTY_UNIT) {
        listTxt_UnitText(details.number, context.profile, details.partyName.text);
    }
}

void describeAddress(DirectoryDetails& details, const DirContext& context, DirEntry entry) {
    const DirAddress address = dirRec_AddressOf(entry);
    const ResolvedAddress resolved = dirReq_ResolveAddress(address);
    const bool toUnit = resolved.party == DIR_PARTY_UNIT;
    details.addressing = DIR_BY_ADDRESS;
    details.complete = resolved.complete;
    details.number = resolved.number;
    details.isOwnNumber = toUnit && resolved.number == context.ownUnit;
    switch (address.kind) {
        case ENTRY_ADDRESS_KIND_NONE:
            break;
        case ENTRY_ADDRESS_KIND_CHANNEL:
            details.itemClass = DIR_ITEM_CHANNEL;
            return describePlace(details, false, resolved.reference);
        case ENTRY_ADDRESS_KIND_SCAN_LIST:
            details.itemClass = DIR_ITEM_SCAN_LIST;
            return describePlace(details, true, resolved.reference);
        case ENTRY_ADDRESS_KIND_GROUP:
        case ENTRY_ADDRESS_KIND_UNIT:
            details.itemClass = toUnit ? DIR_ITEM_UNIT : DIR_ITEM_GROUP;
            break;
        case ENTRY_ADDRESS_KIND_SHORT_NAME:
            details.itemClass = DIR_ITEM_DIAL_TEXT;
            dirReq_KindText(address, details.addressText.text);
            break;
        case ENTRY_ADDRESS_KIND_STATUS:
            details.itemClass = toUnit ? DIR_ITEM_STATUS_TO_UNIT : DIR_ITEM_STATUS_TO_GROUP;
            details.statusNumber = resolved.status;
            listTxt_TableD0Text(resolved.status, context.profile, details.statusName.text);
            describeParty(details, context, resolved.party);
            break;
        case ENTRY_ADDRESS_KIND_FUNCTION:
            details.itemClass = toUnit ? DIR_ITEM_FUNCTION_TO_UNIT : DIR_ITEM_FUNCTION_TO_GROUP;
            dbList_NameOf(paramDb_ReadOr(remoteFunction_name, resolved.reference),
                          details.functionName.text);
            describeParty(details, context, resolved.party);
            break;
    }
    describeNumber(details, context);
}

// Digits of DTMF and of tone signalling, behind a dash.
void dirReq_AppendDigits(ParamField field, uint16_t record, std::span<char> text) {
    constexpr char letters[] = "0123456789ABCD#*G";
    if (!paramDb_HasRecord(field, record)) return;
    uint8_t digits[30];
    const uint16_t digitCount = paramDb_ReadArray(field, record, std::span<uint8_t>(digits));
    size_t length = strlen(text.data());
    if (length > 0 && length + 1 < text.size()) text[length++] = '-';
    for (const uint8_t digit : std::span(digits, digitCount)) {
        if (digit < sizeof letters - 1 && length + 1 < text.size()) text[length++] = letters[digit];
    }
    text[length] = '\0';
}

// What a preset of one of the three kinds of tones sends.
void dirReq_TargetText(DirectoryDetails& details, const DirTarget& target, uint16_t profile) {
    char(&text)[sizeof details.addressText.text] = details.addressText.text;
    const uint16_t operation = paramDb_ReadOr(preset_operation, target.preset);
    uint16_t status;
    if (target.type == DIR_SENDS_TONE_DIGITS) {
        dirReq_AppendDigits(toneDigits_digits, operation, text);
    } else if (target.type == DIR_SENDS_DTMF_STATUS) {
        if (profile != NONE && dbGet_FindDtmfStatus(operation, profile, &status)) {
            dirReq_AppendDigits(dtmfStatus_digitsStatus, status, text);
            dirReq_AppendDigits(dtmfStatus_digitsBefore, status, text);
            dirReq_AppendDigits(dtmfStatus_digitsAfter, status, text);
        }
    } else if (paramDb_HasRecord(table_callDefinition, operation)) {
        dbGet_CallDefinitionText(operation, text, sizeof text);
        details.callLevel = dbList_MapCode4c03(operation);
        details.presetLevel = paramDb_ReadOr(preset_callLevel, target.preset);
    }
    for (size_t length = strlen(text); length > 0 && text[length - 1] == '-';)
        text[--length] = '\0';
    if (!details.hasReference) details.referenceNumber = operation;
}

void describeTarget(DirectoryDetails& details, const DirContext& context, DirEntry entry) {
    const DirTarget target = dirRec_TargetOf(entry);
    const bool isScanList = target.kind == DIR_TARGET_SCAN_LIST;
    const bool isPlace = isScanList || target.kind == DIR_TARGET_CHANNEL;
    const bool coded = dirRec_SendsToCode(entry, context.channel);
    details.addressing = DIR_BY_PRESET;
    details.complete = true;
    details.presetType = target.type;
    details.staysOnChannel = target.kind == DIR_TARGET_OWN_CHANNEL;
    details.callLevel = details.presetLevel = CALL_LEVEL_NONE;
    if (isPlace) describePlace(details, isScanList, target.place);
    if (coded) dirRec_CodeText(entry, details.code.text);

    if (target.type >= DIR_SENDS_SELECTIVE_CALL && target.type <= DIR_SENDS_DTMF_STATUS) {
        details.itemClass = coded ? DIR_ITEM_TONES_AND_CODE : DIR_ITEM_TONES;
        return dirReq_TargetText(details, target, dirRec_TargetNetwork(target, context.channel));
    }
    if (target.type == DIR_SENDS_FUNCTION) {
        details.itemClass = DIR_ITEM_FUNCTION_TO_CODE;
        dbList_NameOf(paramDb_ReadOr(remoteFunction_name, dirRec_TargetFunction(target)),
                      details.functionName.text);
    } else if (coded) {
        details.itemClass = DIR_ITEM_CODE;
    } else if (isPlace && target.type == DIR_SENDS_NOTHING) {
        details.itemClass = isScanList ? DIR_ITEM_SCAN_LIST : DIR_ITEM_CHANNEL;
    }
    details.addressText.set(details.code.text);
}

void describeBinding(DirectoryDetails& details, DirEntry entry) {
    const DirBinding binding = dirRec_BindingOf(entry);
    const TrkDialRecord number = dirRec_BindingSummary(binding);
    details.addressing = DIR_BY_BINDING;
    if (!binding.isNumber()) {
        if (binding.kind != ENTRY_TRUNK_KIND_TEXT) sysErr_Record(180, binding.kind);
        details.itemClass = DIR_ITEM_DIAL_TEXT;
        details.complete = binding.kind == ENTRY_TRUNK_KIND_TEXT &&
                           dirRec_BindingText(binding, details.addressText.text);
        return;
    }
    details.itemClass = number.isGroup ? DIR_ITEM_GROUP : DIR_ITEM_UNIT;
    details.complete = true;
    details.prefix = number.prefix;
    details.number = number.ident;
    details.callKind = number.callKind <= TRUNK_KIND_EMERGENCY ? number.callKind : 0u;
    details.flagOption = number.isBroadcast;
    details.callOption = number.origin;
    // To read, it stands without the dial code for the kind of call, which has a line of its own.
    TrkDialRecord shown = number;
    if (details.mode <= DIR_DETAILS_EXTENDED) {
        shown.callKind = TrunkCallKind{};
        shown.isBroadcast = false;
    }
    sysman_FormatTrunkNumber(shown, details.addressText.text);
}

DirectoryDisplayClass displayClassOf(DirectoryCallType type, DirectoryItemClass item) {
    const bool sends = type == DIR_CALL_TEXT || type == DIR_CALL_STATUS ||
                       (type >= DIR_CALL_STATUS_REQUEST && type <= DIR_CALL_NONE_19);
    if (sends || item == DIR_ITEM_DIAL_TEXT || item == DIR_ITEM_CODE ||
        item >= DIR_ITEM_STATUS_TO_GROUP) {
        return DIR_TO_SEND;
    }
    return item == DIR_ITEM_NONE ? DIR_SHOWN_ONLY : DIR_TO_CALL;
}

DirectoryDetails headOfDetails(ListType list, const DirContext& context, DirectoryDetailMode mode) {
    return {.list = list,
            .callType = context.callType,
            .flags = context.flags,
            .team = context.team,
            .mode = mode,
            .displayClass = displayClassOf(context.callType, DIR_ITEM_NONE),
            .channel = context.channel};
}

void sendTeamDetails(const ListAction& action) {
    const auto& cursor = static_cast<const DbListCursor&>(action.state);
    DirectoryDetails details = headOfDetails(cursor.list, cursor.context, DIR_DETAILS_TEAM);
    details.entry = cursor.position;
    details.positionWord = dirList_PositionWord(cursor.list, cursor.position);
    if (cursor.position != 0) details.team = paramDb_ReadOr(team_id, cursor.position - 1);
    dirList_GroupName(static_cast<uint8_t>(cursor.position), details.teamName.text);
    count(details.teamName);
    pers_PostFor(action.key.client, details);
}

// --- On a trunked system

uint16_t dirReq_CallOptions(const TrkDialRecord& number, DirectoryCallType type) {
    const bool hasRule =
        type != DIR_CALL_INDIVIDUAL && (type < DIR_CALL_STATUS_REQUEST || type > DIR_CALL_NONE_17);
    if (!hasRule) sysErr_Record(179, type);
    uint16_t flags = 0;
    if (number.isGroup) {
        const bool broadcasts =
            type == DIR_CALL_BROADCAST || (number.isBroadcast && type != DIR_CALL_CONFERENCE);
        flags = TRUNK_CALL_GROUP | (broadcasts ? TRUNK_CALL_BROADCAST : 0);
    }
    TrunkCallKind kind = number.callKind;
    if (type == DIR_CALL_PRIORITY) kind = TRUNK_KIND_PRIORITY;
    if (type == DIR_CALL_EMERGENCY) kind = TRUNK_KIND_EMERGENCY;
    if (kind == TRUNK_KIND_PRIORITY) flags |= TRUNK_CALL_PRIORITY;
    if (kind == TRUNK_KIND_EMERGENCY) flags |= TRUNK_CALL_EMERGENCY;
    return flags;
}

TrunkAddressParts addressOf(const TrkDialRecord& number) {
    return {static_cast<TrunkScheme>(dbGet_NumberStyle()), number.prefix, number.ident};
}
TrunkChoice choiceOf(DirEntry entry) {
    return {.positionWord = dirList_PositionWord(entry.list, entry.record)};
}

bool callBinding(DirEntry entry, DirectoryCallType type, Requester requester) {
    const DirBinding binding = dirRec_BindingOf(entry);
    if (binding.kind == ENTRY_TRUNK_KIND_TEXT) {
        TrunkDialText dial{.choice = choiceOf(entry)};
        char whole[DIR_TEXT_SIZE];
        // The beginning of a number is somebody else's number.
        if (!dirRec_BindingText(binding, whole) || strlen(whole) >= sizeof dial.text) return false;
        strcpy(dial.text, whole);
        pers_PostFor(requester, dial);
        return true;
    }
    const TrkDialRecord number = dirRec_BindingSummary(binding);
    if (!number.valid) return false;
    pers_PostFor(requester, TrunkCallRequest{.flags = dirReq_CallOptions(number, type),
                                             .address = addressOf(number),
                                             .choice = choiceOf(entry)});
    return true;
}

// --- Texts

void tellOutcome(DirEntry entry, bool isSent, uint32_t number, Requester requester) {
    TextResult result{.noticeKind = TEXT_WAS_TO_BE_SENT,
                      .outcome = isSent ? TEXT_ACCEPTED : TEXT_REFUSED,
                      .reason = isSent ? TextRefusal{} : TEXT_FAILED,
                      .receiver = {.number = number}};
    NameRecord& receiver = result.receiver;
    if (dirRec_Exists(entry)) dirList_EntryText(entry, true, receiver.name.text);
    if (number != 0) {
        baseLib_U32ToDecimalString(number, receiver.shortName.text, sizeof receiver.shortName.text);
    }
    count(receiver.name);
    count(receiver.shortName);
    pers_PostFor(requester, result);
}

void copyText(PaddedText<160>& to, const PaddedText<160>& from, int cutError) {
    size_t length = std::min<size_t>(from.length, sizeof from.text);
    if (length < from.length) {
        char whole[sizeof from.text + 1] = "";
        memcpy(whole, from.text, length);
        length = baseLib_CopyPadUtf8(to.text, whole, sizeof whole, sizeof to.text);
        sysErr_Record(cutError, length, from.length);
    }
    memcpy(to.text, from.text, length);
    to.length = static_cast<uint16_t>(length);
}

bool addressOnDmr(TextSendRequest& send, DirEntry entry) {
    const uint16_t kind = dbGet_KindOfChannel(send.channel);
    if (kind != PROFILE_KIND_P25 && kind != PROFILE_KIND_DMR_PROFILE) return false;
    const DirAddress address = dirRec_AddressOf(entry);
    const ResolvedAddress resolved = dirReq_ResolveAddress(address);
    const bool isFunction = address.kind == ENTRY_ADDRESS_KIND_FUNCTION;
    const bool takesTexts = isFunction || address.kind == ENTRY_ADDRESS_KIND_SCAN_LIST ||
                            address.kind == ENTRY_ADDRESS_KIND_GROUP ||
                            address.kind == ENTRY_ADDRESS_KIND_UNIT;
    if (!takesTexts || !resolved.complete) return false;
    if (isFunction) {
        send.text = {};
        send.text.length = static_cast<uint16_t>(
            paramDb_ReadTextOrNone(remoteFunction_text, resolved.reference, send.text.text));
    }
    constexpr TextAddressKind kinds[] = {TEXT_TO_ALL, TEXT_TO_GROUP, TEXT_TO_NUMBER};
    send.addressKind = kinds[resolved.party];
    send.number = resolved.number;
    return true;
}

bool addressByCode(TextSendRequest& send, DirEntry entry) {
    const DirTarget target = dirRec_TargetOf(entry);
    const bool hasTarget = target.kind != DIR_TARGET_NONE;
    send.addressKind = hasTarget ? TEXT_TO_PRESET : TEXT_TO_TEXT;
    send.preset = hasTarget ? target.preset : 0;
    const bool hasCode = dirRec_CodeText(entry, send.address.text);
    count(send.address);
    return hasCode;
}

void dirReq_SendText(ChannelEntry channel, DirEntry entry, const PaddedText<160>& text,
                     Requester requester) {
    TextSendRequest send{.channel = channel, .subject = TEXT_BY_CHANNEL};
    copyText(send.text, text, 667);
    const bool hasAddress =
        dirRec_Exists(entry) && (addressOnDmr(send, entry) || addressByCode(send, entry));
    if (hasAddress) pers_PostFor(requester, send);
    tellOutcome(entry, hasAddress, send.number, requester);
}

// --- Calls on conventional channels

constexpr uint32_t STARTS_NOTHING = ~0u;

// The callType of a CallTypeStart.
uint32_t startOf(DirectoryCallType type) {
    constexpr struct {
        DirectoryCallType type;
        uint32_t start;
    } starts[] = {
        {DIR_CALL_DEFAULT, REQUESTED_SPEECH},      {DIR_CALL_CHOSEN, REQUESTED_SPEECH},
        {DIR_CALL_INDIVIDUAL, REQUESTED_SPEECH},   {DIR_CALL_TEXT, STATUS_KIND_MESSAGE},
        {DIR_CALL_STATUS, REQUESTED_STATUS},       {DIR_CALL_STATUS_REQUEST, REQUESTED_ITS_STATUS},
        {DIR_CALL_ALERT, REQUESTED_ALERT},         {DIR_CALL_CHECK, REQUESTED_CHECK},
        {DIR_CALL_MONITOR, REQUESTED_MONITOR},     {DIR_CALL_INHIBIT, REQUESTED_INHIBIT},
        {DIR_CALL_UNINHIBIT, REQUESTED_UNINHIBIT}, {DIR_CALL_PREPARED, 0},
        {DIR_CALL_NONE_17, STARTS_NOTHING},        {DIR_CALL_NONE_18, STARTS_NOTHING},
        {DIR_CALL_NONE_19, STARTS_NOTHING},        {DIR_CALL_BY_KEY, REQUESTED_SPEECH},
    };
    if (type == DIR_CALL_CHOSEN && dbGet_IsVariantOne()) return REQUESTED_ALERT;
    for (const auto& row : starts) {
        if (row.type == type) return row.start;
    }
    sysErr_Record(410, type);
    return STARTS_NOTHING;
}

// Only the call of a unit takes a while; the completion of all others runs at once.
bool dirReq_CallAddress(ChannelEntry channel, DirEntry entry, DirectoryCallType type,
                        Requester requester, CallCompletion done) {
    const DirAddress address = dirRec_AddressOf(entry);
    const ResolvedAddress resolved = dirReq_ResolveAddress(address);
    if (!resolved.complete) return false;
    switch (address.kind) {
        case ENTRY_ADDRESS_KIND_NONE:
            return false;
        case ENTRY_ADDRESS_KIND_CHANNEL:
            listSel_SelectByKind(resolved.reference, LIST_ITEM_KIND_CHANNEL, requester);
            break;
        case ENTRY_ADDRESS_KIND_SCAN_LIST:
            listSel_SelectByKind(resolved.reference, LIST_ITEM_KIND_SCAN_LIST, requester);
            break;
        case ENTRY_ADDRESS_KIND_GROUP:
            listProv_SendHookSelect(channel, resolved.reference, requester);
            break;
        case ENTRY_ADDRESS_KIND_UNIT: {
            const uint32_t start = startOf(type);
            if (start == STARTS_NOTHING) return false;
            listProv_SendKeyedSelect(start, resolved.number, channel, requester, done);
            return true;
        }
        case ENTRY_ADDRESS_KIND_SHORT_NAME: {
            char text[DIR_TEXT_SIZE];
            dirReq_KindText(address, text);
            listTxt_SendText(channel, text);
            break;
        }
        case ENTRY_ADDRESS_KIND_STATUS:
            pers_PostFor(requester, CallTypeRequest{.callType = REQUESTED_STATUS,
                                                    .channel = channel,
                                                    .number = resolved.number,
                                                    .group = resolved.party != DIR_PARTY_UNIT,
                                                    .status = resolved.status});
            break;
        case ENTRY_ADDRESS_KIND_FUNCTION:
            dirReq_SendText(channel, entry, {}, requester);
            break;
    }
    if (done) done(CALL_DONE, CALL_NO_REASON);
    return true;
}

bool callTarget(const DirectoryCallRequest& request, DirEntry entry) {
    const DirTarget target = dirRec_TargetOf(entry);
    const Requester requester = pers_RequesterOf(request);
    if (target.kind == DIR_TARGET_NONE || !self.callTarget) return false;
    self.callTarget(request.channel, target.preset, request.presetValue, request.presetData,
                    requester);
    if (target.type == DIR_SENDS_FUNCTION) tellOutcome(entry, true, 0, requester);
    return true;
}

bool call(const DirectoryCallRequest& request) {
    const DirEntry entry{request.list, request.entry};
    const Requester requester = pers_RequesterOf(request);
    if (!dirRec_Exists(entry)) return false;
    if (request.addressing == DIR_BY_BINDING)
        return callBinding(entry, request.callType, requester);
    if (!paramDb_HasRecord(table_channelEntry, request.channel)) return false;
    if (request.addressing == DIR_BY_PRESET) return callTarget(request, entry);
    return request.addressing == DIR_BY_ADDRESS &&
           dirReq_CallAddress(request.channel, entry, request.callType, requester, nullptr);
}

ResolvedAddress toParty(const DirAddress& address, DirParty party) {
    if (address.isUsers() || party > DIR_PARTY_UNIT) return {.reference = NONE};
    ResolvedAddress resolved{.complete = true, .reference = NONE, .party = party};
    if (party == DIR_PARTY_GROUP)
        resolved.number = paramDb_ReadOr(entryAddress_number, address.record);
    if (party == DIR_PARTY_UNIT) resolved.number = address.read(DIR_ADDRESS_UNIT);
    return resolved;
}

uint16_t groupOf(const DirAddress& address) {
    if (!address.isUsers()) return paramDb_ReadOr(entryAddress_group, address.record, NONE);
    return paramDb_FindFirst(
        {{group_list, dirRec_Kind3Value(address)},
         {group_group, paramDb_ReadOr(userAddress_groupNumber, address.record)}});
}

}  // namespace

ResolvedAddress dirReq_ResolveAddress(const DirAddress& address) {
    ResolvedAddress resolved{.reference = NONE};
    char text[DIR_TEXT_SIZE];
    switch (address.kind) {
        case ENTRY_ADDRESS_KIND_NONE:
            break;
        case ENTRY_ADDRESS_KIND_CHANNEL:
        case ENTRY_ADDRESS_KIND_SCAN_LIST:
            resolved.reference = dirRec_AddressRef(address);
            resolved.complete = resolved.reference != NONE;
            break;
        case ENTRY_ADDRESS_KIND_GROUP:
            resolved.reference = groupOf(address);
            resolved.party = DIR_PARTY_GROUP;
            resolved.number = paramDb_ReadOr(group_group, resolved.reference);
            resolved.complete = resolved.number != 0;
            break;
        case ENTRY_ADDRESS_KIND_UNIT:
            resolved.party = DIR_PARTY_UNIT;
            resolved.number = address.read(DIR_ADDRESS_UNIT);
            resolved.complete = true;
            break;
        case ENTRY_ADDRESS_KIND_SHORT_NAME:
            resolved.complete = dirReq_KindText(address, text);
            break;
        case ENTRY_ADDRESS_KIND_STATUS:
            resolved = toParty(address, dirRec_Kind6Selector(address));
            resolved.status = paramDb_ReadOr(entryAddress_status, address.record);
            break;
        case ENTRY_ADDRESS_KIND_FUNCTION:
            resolved = toParty(address, dirRec_Kind7Selector(address));
            resolved.reference = paramDb_ReadOr(entryAddress_function, address.record, NONE);
            resolved.complete &= paramDb_HasRecord(table_remoteFunction, resolved.reference);
            break;
    }
    return resolved;
}

bool dirReq_KindText(const DirAddress& address, std::span<char> text) {
    if (address.isUsers())
        return paramDb_ReadTextOrNone(userAddress_text, address.record, text) > 0;
    return listTxt_EbText(paramDb_ReadOr(entryAddress_shortNameEntry, address.record, NONE), text);
}

DirectoryDetails dirReq_Details(const DirContext& context, DirEntry entry,
                                DirectoryDetailMode mode) {
    const bool isConventional = sysman_IsNormalOperation();
    DirectoryDetails details = headOfDetails(entry.list, context, mode);
    details.entry = entry.record;
    details.positionWord =
        entry.record == NONE ? 0 : dirList_PositionWord(entry.list, entry.record);
    details.addressing = isConventional ? DIR_BY_ADDRESS : DIR_BY_BINDING;
    details.nameCapacity = entry.isUsers() ? paramDb_RequireField(nullptr, userEntry_name) : 0;
    details.addressCapacity = isConventional ? 34 : 31;
    details.leastDigits = 1;

    switch (dirList_Classify(context, entry)) {
        case DIR_HIDDEN:
            return details;
        case DIR_SHOWN_BY_BINDING:
            describeBinding(details, entry);
            break;
        case DIR_SHOWN_BY_ADDRESS:
            describeAddress(details, context, entry);
            break;
        case DIR_SHOWN_BY_TARGET:
            describeTarget(details, context, entry);
            break;
    }
    dirRec_Name(entry, details.name.text);
    dirList_GroupName(dirList_GroupPositionOf(dirRec_GroupId(entry)), details.teamName.text);
    details.displayClass = displayClassOf(context.callType, details.itemClass);
    details.complete &= details.itemClass != DIR_ITEM_NONE;
    for (auto* text : {&details.name, &details.teamName, &details.statusName, &details.functionName,
                       &details.referenceName}) {
        count(*text);
    }
    count(details.addressText);
    count(details.code);
    count(details.partyName);
    return details;
}

void dirReq_SendDetails(const ListKey& key, DirEntry entry, DirectoryDetailMode mode) {
    const auto* cursor = static_cast<const DbListCursor*>(list_RegistrationSlot(key));
    pers_PostFor(key.client, dirReq_Details(cursor->context, entry, mode));
}

void dirReq_OnDetails(const ListAction& action) {
    if (action.move != 0) sysErr_Record(571, action.move);
    if (action.key.type == LIST_DIRECTORY_TEAMS) return sendTeamDetails(action);
    dirReq_SendDetails(action.key, dirList_RecordIndex(action.state),
                       action.command != 0 ? DIR_DETAILS_EXTENDED : DIR_DETAILS_PLAIN);
}

void dirReq_SendProgrammedDetails(const DirectoryEntryQuery& query) {
    const uint32_t options = dirList_Options(query.options >> 8, DIR_CALL_CHOSEN);
    pers_PostFor(pers_RequesterOf(query),
                 dirReq_Details(dirList_Init(options, query.channel), {LIST_DIRECTORY, query.entry},
                                DIR_DETAILS_EXTENDED));
}

void dirReq_OnCall(const DirectoryCallRequest& request) {
    if (call(request) || !request.reportsFailure) return;
    pers_PostRequest1c17(pers_RequesterOf(request),
                         SendOutcome{.outcome = CALL_FAILED, .value = CALL_TO_NOBODY});
}

void dirReq_OnSendText(const DirectoryTextRequest& request) {
    const DirEntry entry{request.list, request.entry};
    if (sysman_IsNormalOperation()) {
        return dirReq_SendText(request.channel, entry, request.text, REQUESTER_CONTROL_HEAD);
    }
    const TrkDialRecord number =
        dirRec_Exists(entry) ? dirRec_BindingSummary(dirRec_BindingOf(entry)) : TrkDialRecord{};
    if (!number.valid) return tellOutcome(entry, false, 0, REQUESTER_CONTROL_HEAD);
    TextSendRequest send{.addressKind = TEXT_TO_TRUNK_ADDRESS,
                         .subject = TEXT_BY_TRUNKED_SYSTEM,
                         .trunkFlags = dirReq_CallOptions(number, DIR_CALL_TEXT),
                         .trunkAddress = addressOf(number)};
    copyText(send.text, request.text, 741);
    pers_PostFor(REQUESTER_CONTROL_HEAD, send);
}

void dirReq_OnBindingText(const DirectoryStatusRequest& request) {
    const DirEntry entry{request.list, request.entry};
    if (!dirRec_Exists(entry)) return;
    const TrkDialRecord number = dirRec_BindingSummary(dirRec_BindingOf(entry));
    if (!number.valid) return;
    pers_PostFor(REQUESTER_CONTROL_HEAD,
                 TrunkStatusSend{.flags = dirReq_CallOptions(number, DIR_CALL_STATUS),
                                 .address = addressOf(number),
                                 .choice = choiceOf(entry),
                                 .status = request.status});
}

bool dirReq_CallProgrammedEntry(ChannelEntry channel, CallCompletion done) {
    DirEntry entry{LIST_DIRECTORY};
    return pers_TalkKeyTargetChecked(channel, &entry.record) &&
           dirReq_CallAddress(channel, entry, DIR_CALL_BY_KEY,
                              {baseLib_OwnUnitAddress(), baseLib_HostUnitAddress()}, done);
}

bool dirReq_NamesItself(ChannelEntry channel) {
    DirEntry entry{LIST_DIRECTORY};
    if (!pers_TalkKeyTargetChecked(channel, &entry.record)) return false;
    const DirAddress address = dirRec_AddressOf(entry);
    return address.kind == ENTRY_ADDRESS_KIND_UNIT &&
           dirReq_ResolveAddress(address).number == dbGet_OwnNumber(channel);
}

void dirReq_SetTargetCallHook(TargetCallHook hook) { self.callTarget = hook; }
