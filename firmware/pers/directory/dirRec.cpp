#include "pers/directory/dirRec.h"

#include <algorithm>
#include <cstring>

#include "pers/lists/dbList.h"
#include "pers/lists/listSel.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/zones.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr size_t MOST_BINDINGS = 4;

constexpr struct FieldRow {
    DirField field;
    ParamField programmed;
    ParamField user;
} fields[] = {
    {DIR_FIELD_NAME, entry_name, userEntry_name},
    {DIR_FIELD_BINDINGS, entry_trunkLinks, userEntry_trunkLink},
    {DIR_FIELD_ADDRESS, entry_address, userEntry_address},
    {DIR_FIELD_CODE, entry_code, userEntry_code},
    {DIR_FIELD_TEAM, entry_team, userEntry_team},
    {DIR_BINDING_SYSTEM, entryTrunk_system, userTrunk_system},
    {DIR_BINDING_ENTRY, entryTrunk_entry, userTrunk_entry},
    {DIR_BINDING_KIND, entryTrunk_kind, userTrunk_kind},
    {DIR_BINDING_TEXT, entryTrunk_text, userTrunk_text},
    {DIR_BINDING_PREFIX, entryTrunk_prefix, userTrunk_prefix},
    {DIR_BINDING_IDENT, entryTrunk_unit, userTrunk_unit},
    {DIR_BINDING_ORIGIN, entryTrunk_ownFleetForm, userTrunk_ownFleetForm},
    {DIR_BINDING_CALL_KIND, entryTrunk_callKind, userTrunk_callKind},
    {DIR_BINDING_BROADCAST, entryTrunk_broadcast, userTrunk_broadcast},
    {DIR_BINDING_EXTRA, entryTrunk_fleetBase, userTrunk_fleetBase},
    {DIR_BINDING_NO_EXTRA_BYTE, entryTrunk_threeDigitFleet, userTrunk_threeDigitFleet},
    {DIR_ADDRESS_ENTRY, entryAddress_entry, userAddress_entry},
    {DIR_ADDRESS_KIND, entryAddress_kind, userAddress_kind},
    {DIR_ADDRESS_CONTACT_LIST, entryAddress_contactList, userAddress_contactList},
    {DIR_ADDRESS_UNIT, entryAddress_unit, userAddress_unit},
    {DIR_ADDRESS_GROUP_LIST, entryAddress_groupList, userAddress_groupList},
    {DIR_ADDRESS_SHORT_NAME_LIST, entryAddress_shortNameList, userAddress_shortNameList},
    {DIR_CODE_TEXT, entryCode_code, userCode_code},
};
static_assert(table_IsIndexedBy(&FieldRow::field, fields));

// Of the fields that the user's addresses don't have.
uint32_t programmedOnly(ParamField field, const DirAddress& address, uint32_t otherwise = 0) {
    return address.isUsers() ? otherwise : paramDb_ReadOr(field, address.record, otherwise);
}

std::span<uint16_t> readBindings(DirEntry entry, std::span<uint16_t> room) {
    const ParamField field = dirRec_FieldId(entry.list, DIR_FIELD_BINDINGS);
    if (!paramDb_HasRecord(field, entry.record)) return {};
    return room.first(paramDb_ReadArray(field, entry.record, room));
}

}  // namespace

ParamField dirRec_FieldId(ListType list, DirField field) {
    if (list != LIST_DIRECTORY && list != LIST_USER_DIRECTORY) sysErr_Record(274, list, field);
    return list == LIST_USER_DIRECTORY ? fields[field].user : fields[field].programmed;
}

// --- Entries

uint16_t dirRec_ProgrammedCount() { return paramDb_RecordCount(table_entry); }
uint16_t dirRec_UserCount() {
    return std::min(paramDb_RecordCount(table_userEntry), DIR_MOST_USER_ENTRIES);
}

bool dirRec_Exists(DirEntry entry) {
    if (entry.list == LIST_DIRECTORY) return entry.record < dirRec_ProgrammedCount();
    return entry.isUsers() && entry.record < dirRec_UserCount() && entry.read(DIR_FIELD_NAME) != 0;
}

bool dirRec_IsHidden(DirEntry entry) {
    return !entry.isUsers() && paramDb_ReadOr(entry_hidden, entry.record) == 1;
}

uint8_t dirRec_GroupId(DirEntry entry) { return entry.read(DIR_FIELD_TEAM); }

bool dirRec_Name(DirEntry entry, std::span<char> name) {
    if (entry.isUsers()) return paramDb_ReadTextOrNone(userEntry_name, entry.record, name) > 0;
    const uint16_t item = entry.read(DIR_FIELD_NAME);
    dbList_NameOf(item, name);
    return item != 0;
}

bool dirRec_IsShownName(const char* name) { return static_cast<uint8_t>(name[0]) > ' '; }

bool dirRec_IsCode(const char* text) {
    return strlen(text) == DIR_CODE_LENGTH &&
           strspn(text, "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ*") == DIR_CODE_LENGTH;
}

bool dirRec_CodeText(DirEntry entry, std::span<char> code) {
    char text[DIR_CODE_LENGTH + 1];
    paramDb_ReadTextOrNone(dirRec_FieldId(entry.list, DIR_CODE_TEXT),
                           entry.read(DIR_FIELD_CODE, NONE), text);
    const bool isValid = dirRec_IsCode(text);
    if (!code.empty()) baseLib_StrlcpyUtf8(code.data(), isValid ? text : "", code.size());
    return isValid;
}

bool dirRec_NetworkOption(uint16_t profile) {
    constexpr uint32_t TEXTS_TO_CODES = 2;
    return paramDb_ReadOr(ports_linkOn, 0) && paramDb_ReadOr(profile_textAllowed, profile) &&
           paramDb_ReadOr(profile_textMode, profile) == TEXTS_TO_CODES;
}

// --- Addresses

DirAddress dirRec_AddressOf(DirEntry entry) {
    const DirRecord address{entry.list, static_cast<uint16_t>(entry.read(DIR_FIELD_ADDRESS, NONE))};
    return {address, static_cast<ParamEntryAddressKind>(address.read(DIR_ADDRESS_KIND))};
}

// The user's entries name a place by zone and number, so that they outlast new programming.
uint16_t dirRec_AddressRef(const DirAddress& address) {
    const bool isScanList = address.kind == ENTRY_ADDRESS_KIND_SCAN_LIST;
    if (!address.isUsers()) {
        const uint16_t record = paramDb_ReadOr(entryAddress_reference, address.record, NONE);
        const ParamField table = isScanList ? table_scanList : table_channelEntry;
        return paramDb_HasRecord(table, record) ? record : NONE;
    }
    const uint32_t zone = paramDb_ReadOr(userAddress_zone, address.record);
    const uint32_t number = paramDb_ReadOr(userAddress_number, address.record);
    if (isScanList) return paramDb_FindFirst({{scanList_zone, zone}, {scanList_number, number}});
    return paramDb_FindFirst({{channelEntry_zone, zone}, {channelEntry_number, number}});
}

uint16_t dirRec_ZoneOf(bool isScanList, uint16_t record) {
    return paramDb_ReadOr(isScanList ? scanList_zone : channelEntry_zone, record, NONE);
}

uint16_t dirRec_Kind6Key(const DirAddress& address) {
    return programmedOnly(entryAddress_statusList, address);
}
uint16_t dirRec_Kind7Key(const DirAddress& address) {
    return paramDb_ReadOr(remoteFunction_key, programmedOnly(entryAddress_function, address, NONE));
}
DirParty dirRec_Kind6Selector(const DirAddress& address) {
    return static_cast<DirParty>(programmedOnly(entryAddress_statusTo, address));
}
DirParty dirRec_Kind7Selector(const DirAddress& address) {
    return static_cast<DirParty>(programmedOnly(entryAddress_functionTo, address));
}

// --- Bindings

DirBinding dirRec_Binding(ListType list, uint16_t record) {
    const DirRecord binding{list, record};
    return {binding, static_cast<ParamEntryTrunkKind>(binding.read(DIR_BINDING_KIND))};
}

DirBinding dirRec_FirstBinding(DirEntry entry) {
    uint16_t first[] = {NONE};
    readBindings(entry, first);
    return dirRec_Binding(entry.list, first[0]);
}

DirBinding dirRec_BindingOf(DirEntry entry) {
    uint16_t room[MOST_BINDINGS];
    for (const uint16_t record : readBindings(entry, room)) {
        const DirBinding binding = dirRec_Binding(entry.list, record);
        if (binding.read(DIR_BINDING_SYSTEM, NONE) == listSel_UnitSelector()) return binding;
    }
    return dirRec_Binding(entry.list, NONE);
}

TrkDialRecord dirRec_BindingSummary(const DirBinding& binding) {
    return {.origin = binding.read(DIR_BINDING_ORIGIN) != 0,
            .prefix = static_cast<uint16_t>(binding.read(DIR_BINDING_PREFIX)),
            .ident = static_cast<uint16_t>(binding.read(DIR_BINDING_IDENT)),
            .isBroadcast = binding.read(DIR_BINDING_BROADCAST) != 0,
            .callKind = static_cast<TrunkCallKind>(binding.read(DIR_BINDING_CALL_KIND)),
            .extra = static_cast<uint16_t>(binding.read(DIR_BINDING_EXTRA)),
            .extraByte = binding.read(DIR_BINDING_NO_EXTRA_BYTE) == 0,
            .isGroup = binding.kind == ENTRY_TRUNK_KIND_GROUP,
            .valid = binding.isNumber()};
}

bool dirRec_BindingText(const DirBinding& binding, std::span<char> text) {
    const ParamField field = dirRec_FieldId(binding.list, DIR_BINDING_TEXT);
    return paramDb_ReadTextOrNone(field, binding.record, text) > 0;
}

// --- Presets

DirTarget dirRec_TargetOf(DirEntry entry) {
    const uint16_t preset =
        entry.isUsers() ? NONE : paramDb_ReadOr(entry_preset, entry.record, NONE);
    return {preset,
            static_cast<DirTargetKind>(paramDb_ReadOr(preset_kind, preset, DIR_TARGET_NONE)),
            static_cast<DirTargetType>(paramDb_ReadOr(preset_sends, preset)),
            static_cast<uint16_t>(paramDb_ReadOr(preset_channel, preset, NONE))};
}

uint16_t dirRec_TargetNetwork(const DirTarget& target, ChannelEntry channel) {
    uint16_t profile;
    dbGet_FindProfile(target.kind == DIR_TARGET_NONE ? channel : ChannelEntry{target.place},
                      &profile);
    return profile;
}

uint16_t dirRec_TargetFunction(const DirTarget& target) {
    return paramDb_ReadOr(preset_function, target.preset, NONE);
}

bool dirRec_SendsToCode(DirEntry entry, ChannelEntry channel) {
    return dirRec_CodeText(entry) &&
           dirRec_NetworkOption(dirRec_TargetNetwork(dirRec_TargetOf(entry), channel));
}
