#include "storage/config/dbGet.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "platform/sysErr.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "settings/zones.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint8_t NO_STATUS = 255;

constinit struct {
    bool flagA;
    bool flagB;
    uint16_t firstZone = PARAM_NO_RECORD;
    uint16_t lastZone;
    bool (*isTrunked)();
} self{};

// --- Finding records

constexpr ParamField tableOf(ParamField field) { return static_cast<ParamField>(field | 0xFF); }

// The first record with a value in one field, or in two by which the table is sorted.
uint16_t findRecord(ParamField field, uint32_t value) {
    uint16_t low = 0;
    uint16_t high = paramDb_RecordCount(tableOf(field));
    return paramDb_FindValue(nullptr, field, value, &low, &high) ? low : PARAM_NO_RECORD;
}

uint16_t findRecord(ParamField first, uint32_t value, ParamField second, uint32_t secondValue) {
    uint16_t low = 0;
    uint16_t high = paramDb_RecordCount(tableOf(first));
    const bool found = paramDb_FindValue(nullptr, first, value, &low, &high) &&
                       paramDb_FindValue(nullptr, second, secondValue, &low, &high);
    return found ? low : PARAM_NO_RECORD;
}

uint32_t readIfFound(ParamField field, uint16_t record) {
    return record == PARAM_NO_RECORD ? 0 : paramDb_ReadField(field, record);
}

// The first record of a ring that is wanted; 0: none. A damaged ring ends as well.
template <class IsWanted>
uint16_t findInRing(ParamField next, uint16_t first, IsWanted isWanted) {
    uint16_t record = first;
    const uint16_t records = paramDb_RecordCount(tableOf(next));
    for (uint32_t left = records; left > 0 && record != 0 && record < records; left--) {
        if (isWanted(record)) return record;
        record = paramDb_ReadField(next, record);
        if (record == first) break;
    }
    return 0;
}

bool valueInRing(uint16_t first, uint16_t steps, uint16_t* value) {
    const auto isThere = [&](uint16_t) { return steps-- == 0; };
    const uint16_t item = findInRing(listItem_next, first, isThere);
    *value = item == 0 ? 0 : paramDb_ReadField(listItem_value, item);
    return item != 0;
}

// --- Texts

size_t readText(ParamField field, uint16_t record, char* text, size_t size, uint8_t how = 0) {
    if (size == 0) return 0;
    const auto capacity = static_cast<uint16_t>(std::min<size_t>(size - 1, UINT16_MAX));
    const size_t length = paramDb_ReadRecordField(nullptr, field, record, capacity, text, how);
    text[length] = '\0';
    return length;
}

size_t zoneText(uint16_t zone, char* text, size_t size, uint32_t* zoneNumber) {
    constexpr uint16_t ROOT_OF_ZONES = 1;
    *zoneNumber = zone == 0 ? 0 : zone - paramDb_ReadField(listRoot_first, ROOT_OF_ZONES);
    return readText(listItem_name, zone, text, size);  // that of item 0 is empty
}

// --- What a channel is

ChannelClass classOfPlan(ParamNumberingPlan plan) {
    switch (plan) {
        case NUMBERING_PLAN_FLEETS:
            return CHANNEL_CLASS_FLEETS;
        case NUMBERING_PLAN_BLOCKS:
            return CHANNEL_CLASS_BLOCKS;
        case NUMBERING_PLAN_PLAIN:
            return CHANNEL_CLASS_PLAIN;
        case NUMBERING_PLAN_IDENT_BANDS:
            return CHANNEL_CLASS_IDENT_BANDS;
        case NUMBERING_PLAN_DMR_FLEETS:
            return CHANNEL_CLASS_DMR_FLEETS;
    }
    return CHANNEL_CLASS_OTHER;
}

ChannelClass classOfKind(uint16_t kind) {
    if (kind == PROFILE_KIND_TONE_SIGNALLING) return CHANNEL_CLASS_TONE_SIGNALLING;
    if (kind == PROFILE_KIND_SELECTIVE_CALL) return CHANNEL_CLASS_SELECTIVE_CALL;
    if (kind == PROFILE_KIND_P25) return CHANNEL_CLASS_P25;
    if (kind == PROFILE_KIND_DMR_PROFILE) return CHANNEL_CLASS_DMR;
    return CHANNEL_CLASS_OTHER;
}

bool ofSystemWhileTrunked(ParamField permission) {
    if (self.isTrunked == nullptr || !self.isTrunked()) return false;
    return readIfFound(permission, dbGet_CurrentSelectionIndex());
}

// --- The fields behind a code

constexpr struct {
    uint32_t callType;
    ParamField settings;
} settingsOfCalls[] = {
    {3, profile_callSettingsOfEmergency},      {4, profile_callSettingsOfGroup},
    {5, profile_callSettingsOfPriority},       {10, profile_callSettings},
    {11, profile_callSettingsOfSecondAddress}, {12, profile_callSettingsOfAll},
    {18, profile_callSettingsOfEmergency},
};

constexpr struct {
    ParamField digits;
    ParamField gap;
} storedCallGroups[] = {
    {storedCall_digitsA, storedCall_gapA},
    {storedCall_digitsB, storedCall_gapB},
    {storedCall_digitsC, storedCall_gapC},
    {storedCall_digitsD, storedCall_gapD},
};

constexpr ParamField callDefinitionParts[] = {callDefinition_prefix, callDefinition_called,
                                              callDefinition_caller, callDefinition_status};

constexpr ParamField statusDigits[] = {dtmfStatus_digitsStatus, dtmfStatus_digitsBefore,
                                       dtmfStatus_digitsAfter};

constexpr uint8_t MOST_CODES = 12;  // in a field

}  // namespace

// --- One setting each

RadioChannel dbGet_ChannelOfEntry(ChannelEntry entry) {
    return RadioChannel(paramDb_ReadField(channelEntry_channel, entry));
}
uint16_t dbGet_Profile(RadioChannel channel) { return paramDb_ReadField(channel_profile, channel); }
uint16_t dbGet_ProfileOfEntry(ChannelEntry entry) {
    return dbGet_Profile(dbGet_ChannelOfEntry(entry));
}
bool dbGet_IsSimplex(ChannelEntry entry) {
    const RadioChannel channel = dbGet_ChannelOfEntry(entry);
    return paramDb_ReadField(channel_transmitHz, channel) ==
           paramDb_ReadField(channel_receiveHz, channel);
}
uint16_t dbGet_SignallingOfChannel(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_signalling, PARAM_NO_RECORD);
}
uint16_t dbGet_KindOfChannel(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_kind);
}
bool dbGet_IsDmrChannel(ChannelEntry channel) {
    return dbGet_KindOfChannel(channel) == PROFILE_KIND_DMR_PROFILE;
}
uint16_t dbGet_StatusList(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_statusList);
}
uint16_t dbGet_ContactList(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_contactList);
}
bool dbGet_AllowsTexts(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_textAllowed);
}
uint16_t dbGet_RemoteList(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_remoteList);
}
uint16_t dbGet_ShortNameList(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_shortNameList);
}
uint16_t dbGet_ZoneOfEntry(ChannelEntry entry) {
    return paramDb_ReadField(channelEntry_zone, entry);
}
bool dbGet_IsEntryHidden(ChannelEntry entry) {
    return paramDb_ReadField(channel_hidden, dbGet_ChannelOfEntry(entry));
}
bool dbGet_TakesTonePreset(ChannelEntry entry) {
    return paramDb_ReadField(channel_takesTonePreset, dbGet_ChannelOfEntry(entry));
}
uint16_t dbGet_StoredKind(uint16_t profile) { return paramDb_ReadField(profile_kind, profile); }
bool dbGet_IsDmrProfile(uint16_t profile) {
    return dbGet_Kind(profile) == PROFILE_KIND_DMR_PROFILE;
}
uint16_t dbGet_Signalling(uint16_t profile) {
    return paramDb_ReadField(profile_signalling, profile);
}
uint16_t dbGet_ContactListOfProfile(uint16_t profile) {
    return paramDb_ReadField(profile_contactList, profile);
}
uint16_t dbGet_ZoneOfScanList(uint16_t list) { return paramDb_ReadField(scanList_zone, list); }
uint8_t dbGet_UnitNet(uint16_t dmr) { return paramDb_ReadField(dmrProfile_unitNet, dmr); }
uint8_t dbGet_GroupNet(uint16_t dmr) { return paramDb_ReadField(dmrProfile_groupNet, dmr); }
uint16_t dbGet_LargestPacket(uint16_t dmr) {
    return paramDb_ReadField(dmrProfile_largestPacket, dmr);
}
bool dbGet_HasShortHeader(uint16_t dmr) { return paramDb_ReadField(dmrProfile_shortHeader, dmr); }
uint16_t dbGet_PortA(uint16_t dmr) { return paramDb_ReadField(dmrProfile_portA, dmr); }
uint8_t dbGet_PortIdA(uint16_t dmr) { return paramDb_ReadField(dmrProfile_portIdA, dmr); }
uint16_t dbGet_PortB(uint16_t dmr) { return paramDb_ReadField(dmrProfile_portB, dmr); }
uint8_t dbGet_PortIdB(uint16_t dmr) { return paramDb_ReadField(dmrProfile_portIdB, dmr); }
uint16_t dbGet_NumberingRecord() { return dbGet_FindCurrentIn(numbering_system, 0); }
uint16_t dbGet_PermissionsRecord() { return dbGet_FindCurrentIn(permissions_system, 0); }
bool dbGet_RemembersAlert() { return paramDb_ReadField(radio_remembersAlert); }
bool dbGet_IsVariantOne() { return paramDb_ReadField(radio_variant) == 1; }
bool dbGet_HasEmergencyKey() { return paramDb_ReadField(options_emergencyKey); }
uint32_t dbGet_CountdownMs() { return paramDb_ReadField(options_countdownSeconds) * 1000; }
bool dbGet_StartsWhereItWas() { return !paramDb_IsLoaded(1) || paramDb_ReadField(powerUp_last); }

// --- Channels

ChannelEntry dbGet_EntryOfChannel(RadioChannel channel) {
    const uint16_t entries = paramDb_RecordCount(table_channelEntry);
    const auto leadsThere = [channel](uint16_t entry) {
        return dbGet_ChannelOfEntry(ChannelEntry{entry}) == channel;
    };
    if (channel < entries && leadsThere(channel)) return ChannelEntry{channel.record};
    for (uint16_t entry = 0; entry < entries; entry++) {
        if (leadsThere(entry)) return ChannelEntry{entry};
    }
    return ENTRY_NONE;
}

bool dbGet_IsChannel(ChannelEntry channel, ChannelEntry* valid) {
    const bool exists = channel < paramDb_RecordCount(table_channelEntry) &&
                        dbGet_ChannelOfEntry(channel) < paramDb_RecordCount(table_channel);
    *valid = exists ? channel : ENTRY_NONE;
    return exists;
}

bool dbGet_FindProfile(ChannelEntry channel, uint16_t* profile) {
    ChannelEntry valid;
    const bool exists = dbGet_IsChannel(channel, &valid);
    *profile = exists ? dbGet_ProfileOfEntry(channel) : PARAM_NO_RECORD;
    return exists;
}

bool dbGet_CallRingItem(ChannelEntry channel, uint16_t steps, uint16_t* value) {
    return valueInRing(paramDb_ReadField(channel_callRing, dbGet_ChannelOfEntry(channel)), steps,
                       value);
}

uint32_t dbGet_ProfileOf(ChannelEntry channel, ParamField field, uint32_t withoutChannel) {
    uint16_t profile;
    return dbGet_FindProfile(channel, &profile) ? paramDb_ReadField(field, profile)
                                                : withoutChannel;
}

bool dbGet_FindEmergency(ChannelEntry channel, uint16_t* emergency) {
    *emergency = dbGet_ProfileOf(channel, profile_emergency, PARAM_NO_RECORD);
    ChannelEntry valid;
    return dbGet_IsChannel(channel, &valid);
}

bool dbGet_SignallingRingItemOfChannel(ChannelEntry channel, uint16_t steps, uint16_t* value) {
    *value = 0;
    uint16_t profile;
    return dbGet_FindProfile(channel, &profile) && dbGet_SignallingRingItem(profile, steps, value);
}

uint8_t dbGet_NameListNumber(ChannelEntry channel) {
    constexpr uint8_t NONE = 255;
    if (channel != CHANNEL_OF_SYSTEM) return dbGet_ProfileOf(channel, profile_nameList, NONE);
    const uint8_t system = dbGet_CurrentSelection();
    return system == SYSTEM_NONE ? NONE : system + 1;
}

void dbGet_LocalName(ChannelEntry channel, char* text, size_t size) {
    const uint8_t number = dbGet_NameListNumber(channel);
    baseLib_Snprintf(text, size, number == 255 ? "" : "local-%u", number);
}

ChannelClass dbGet_ClassOfChannel(ChannelEntry channel) {
    if (channel == CHANNEL_OF_SYSTEM) return dbGet_CurrentKindClass();
    if (channel == CHANNEL_INVALID) {
        sysErr_Record(2416);
        return CHANNEL_CLASS_OTHER;
    }
    return classOfKind(dbGet_KindOfChannel(channel));
}

uint32_t dbGet_OwnNumber(ChannelEntry channel) {
    if (channel == CHANNEL_OF_SYSTEM) return readIfFound(ownUnit_unit, dbGet_NumberingRecord());
    if (channel == CHANNEL_INVALID) sysErr_Record(2182);
    if (!dbGet_IsDmrChannel(channel)) return 0;
    return paramDb_ReadField(dmrProfile_ownUnit, dbGet_SignallingOfChannel(channel));
}

bool dbGet_HasStatuses(ChannelEntry channel) {
    if (channel == CHANNEL_OF_SYSTEM) {
        return readIfFound(permissions_statuses, dbGet_PermissionsRecord());
    }
    if (channel == CHANNEL_INVALID) sysErr_Record(1716);
    return dbGet_ProfileOf(channel, profile_statusAllowed);
}

uint8_t dbGet_FirstStatus(ChannelEntry channel) {
    if (!dbGet_HasStatuses(channel)) return NO_STATUS;
    return dbGet_KindOfChannel(channel) == PROFILE_KIND_P25;
}

uint8_t dbGet_LastStatus(ChannelEntry channel) {
    if (!dbGet_HasStatuses(channel)) return NO_STATUS;
    if (channel == CHANNEL_OF_SYSTEM) {
        const uint8_t type = dbGet_SystemType();
        if (type == SYSTEM_TYPE_DMR_TIER3 || type == SYSTEM_TYPE_BOTH) return 127;
        return type == SYSTEM_TYPE_MPT1327 ? 31 : NO_STATUS;
    }
    const uint16_t kind = dbGet_KindOfChannel(channel);
    if (kind == PROFILE_KIND_P25) return 239;
    return kind == PROFILE_KIND_DMR_PROFILE ? 99 : NO_STATUS;
}

ParamProfileTextKind dbGet_TextKind(ChannelEntry channel) {
    if (!dbGet_AllowsTexts(channel)) return PROFILE_TEXT_KIND_NONE;
    const uint16_t kind = dbGet_KindOfChannel(channel);
    if (kind == PROFILE_KIND_OWN_DATA) return PROFILE_TEXT_KIND_NONE;
    if (kind == PROFILE_KIND_P25) return PROFILE_TEXT_KIND_OWN_FRAMES;
    return static_cast<ParamProfileTextKind>(dbGet_ProfileOf(channel, profile_textKind));
}

TextMode dbGet_TextMode(ChannelEntry channel) {
    constexpr int LARGEST_PACKET = 1266;
    constexpr int LONG_HEADER = 23;  // more than the short one
    constexpr int TEXT_HEADER = 5;
    const uint16_t kind = dbGet_KindOfChannel(channel);
    switch (dbGet_TextKind(channel)) {
        case PROFILE_TEXT_KIND_NONE:
            break;
        case PROFILE_TEXT_KIND_OWN_FRAMES:
            if (kind < PROFILE_KIND_P25 || kind == PROFILE_KIND_DMR_PROFILE) {
                return {.longest = 128, .method = 1, .coding = 1};
            }
            break;
        case PROFILE_TEXT_KIND_IP: {
            const uint16_t dmr = dbGet_SignallingOfChannel(channel);
            const int packet = std::min<int>(dbGet_LargestPacket(dmr), LARGEST_PACKET);
            const int room = packet - (dbGet_HasShortHeader(dmr) ? 0 : LONG_HEADER) - TEXT_HEADER;
            return {.longest = static_cast<uint16_t>(std::max(room / 2 - 1, 0)),
                    .method = 2,
                    .coding = 6};
        }
    }
    return {};
}

// --- Channel entries

ChannelEntry dbGet_FindEntry(uint16_t zone, uint16_t number, bool refuseHidden) {
    const ChannelEntry entry{findRecord(channelEntry_zone, zone, channelEntry_number, number)};
    const bool refused = entry != ENTRY_NONE && refuseHidden && dbGet_IsEntryHidden(entry);
    return refused ? ENTRY_NONE : entry;
}

size_t dbGet_EntryName(ChannelEntry entry, char* text, size_t size) {
    return readText(listItem_name, paramDb_ReadField(channelEntry_name, entry), text, size);
}

size_t dbGet_ZoneNameOfEntry(ChannelEntry entry, char* text, size_t size, uint32_t* zoneNumber) {
    return zoneText(dbGet_ZoneOfEntry(entry), text, size, zoneNumber);
}

// --- Profiles

uint16_t dbGet_Kind(uint16_t profile) { return self.flagA ? 0 : dbGet_StoredKind(profile); }

uint8_t dbGet_LocationParameter(uint16_t profile) {
    if (paramDb_ReadField(profile_locationChannel, profile) == 0) return 0;
    return paramDb_ReadField(profile_locationParameter, profile);
}

uint16_t dbGet_FindReportTriggers(uint8_t key) {
    const uint16_t count = paramDb_RecordCount(table_reportTriggers);
    for (uint16_t record = 0; record < count; record++) {
        if (paramDb_ReadField(reportTriggers_key, record) == key) return record;
    }
    return PARAM_NO_RECORD;
}

uint16_t dbGet_ReportTriggers(uint16_t profile) {
    const uint8_t key = dbGet_LocationParameter(profile);
    if (key == 0) return PARAM_NO_RECORD;
    const uint16_t record = paramDb_ReadField(profile_reportTriggers, profile);
    return record != PARAM_NO_RECORD ? record : dbGet_FindReportTriggers(key);
}

uint16_t dbGet_CallSettings(uint16_t profile, uint32_t callType) {
    for (const auto& row : settingsOfCalls) {
        if (row.callType == callType) return paramDb_ReadField(row.settings, profile);
    }
    sysErr_Record(576, callType);
    return paramDb_ReadField(profile_callSettings, profile);
}

bool dbGet_MaySendStatuses(uint16_t profile) {
    const uint16_t signalling = dbGet_Signalling(profile);
    switch (dbGet_Kind(profile)) {
        case PROFILE_KIND_SELECTIVE_CALL:
            return paramDb_ReadField(selectiveCall_statusesShown, signalling);
        case PROFILE_KIND_TONE_SIGNALLING:
            return paramDb_ReadField(toneSignalling_statusesShown, signalling);
        case PROFILE_KIND_DMR_PROFILE:
            return paramDb_ReadField(profile_userEntries, profile);
    }
    return false;
}

uint8_t dbGet_AltDigits(uint16_t profile) {
    if (dbGet_Kind(profile) != PROFILE_KIND_TONE_SIGNALLING) return 1;
    return paramDb_ReadField(toneSignalling_altDigits, dbGet_Signalling(profile)) == 1 ? 2 : 1;
}

char dbGet_GroupCodeChar(uint16_t profile) {
    if (dbGet_Kind(profile) != PROFILE_KIND_SELECTIVE_CALL) return 0;
    return dbGet_TimingCodeChar(callTiming_groupCode, dbGet_Signalling(profile), 'A');
}

bool dbGet_HasIp(uint16_t profile) {
    return dbGet_IsDmrProfile(profile) &&
           paramDb_ReadField(dmrProfile_ipOn, dbGet_Signalling(profile));
}

bool dbGet_SignallingRingItem(uint16_t profile, uint16_t steps, uint16_t* value) {
    const uint16_t signalling = dbGet_Signalling(profile);
    uint16_t first = 0;
    switch (dbGet_Kind(profile)) {
        case PROFILE_KIND_SELECTIVE_CALL:
            first = paramDb_ReadField(selectiveCall_callRing, signalling);
            break;
        case PROFILE_KIND_TONE_SIGNALLING:
            first = paramDb_ReadField(toneSignalling_callRing, signalling);
            break;
    }
    return valueInRing(first, steps, value);
}

// --- Scan lists

size_t dbGet_ZoneNameOfScanList(uint16_t list, char* text, size_t size, uint32_t* zoneNumber) {
    return zoneText(dbGet_ZoneOfScanList(list), text, size, zoneNumber);
}

uint16_t dbGet_FindScanList(uint16_t zone, uint16_t number) {
    return findRecord(scanList_zone, zone, scanList_number, number);
}

bool dbGet_FindScanListKind(uint16_t list, uint16_t* kind) {
    const bool exists = list < paramDb_RecordCount(table_scanList);
    *kind = exists ? paramDb_ReadField(scanList_kind, list) : SCAN_LIST_KIND_VOTE;
    return exists;
}

uint16_t dbGet_MemberCount(uint16_t list) {
    uint16_t members = 0;
    const auto count = [&](uint16_t) {
        members++;
        return false;
    };
    findInRing(scanMember_next, paramDb_ReadField(scanList_firstMember, list), count);
    return members;
}

uint16_t dbGet_MemberCountWithInner(uint16_t list) {
    uint16_t members = 0;
    const auto add = [&](uint16_t member) {
        const bool isList = paramDb_ReadField(scanMember_isList, member);
        members += isList ? dbGet_MemberCount(paramDb_ReadField(scanMember_entry, member)) : 1;
        return false;
    };
    findInRing(scanMember_next, paramDb_ReadField(scanList_firstMember, list), add);
    return members;
}

ChannelEntry dbGet_FirstMember(uint16_t list) {
    const uint16_t first = paramDb_ReadField(scanList_firstMember, list);
    return ChannelEntry(paramDb_ReadField(scanMember_entry, first));
}

bool dbGet_IsMember(uint16_t list, ChannelEntry entry, uint16_t* member) {
    const uint16_t first = paramDb_ReadField(scanList_firstMember, list);
    if (first == 0) sysErr_Record(1299, list, entry);
    const uint16_t found = findInRing(scanMember_next, first, [&](uint16_t record) {
        return paramDb_ReadField(scanMember_entry, record) == entry;
    });
    if (member) *member = found;
    return found != 0;
}

bool dbGet_FindTalkEntry(uint16_t list, ChannelEntry* entry) {
    // A priority channel that is fixed, or that is the selected one.
    const auto priority = [&](ParamField kind, ParamField channel) -> ChannelEntry {
        switch (paramDb_ReadField(kind, list)) {
            case SCAN_LIST_PRIORITY1_FIXED:
                return ChannelEntry(paramDb_ReadField(channel, list));
            case SCAN_LIST_PRIORITY1_OTHER_FIXED:
                return dbGet_FirstMember(list);
        }
        return ENTRY_NONE;
    };
    const auto talkOn = [&]() -> ChannelEntry {
        if (paramDb_ReadField(scanList_kind, list) == SCAN_LIST_KIND_VOTE) {
            return dbGet_FirstMember(list);
        }
        switch (static_cast<ParamScanListTalkOn>(paramDb_ReadField(scanList_talkOn, list))) {
            case SCAN_LIST_TALK_ON_TALK_CHANNEL:
                return ChannelEntry(paramDb_ReadField(scanList_talkChannel, list));
            case SCAN_LIST_TALK_ON_LAST_ACTIVE:
            case SCAN_LIST_TALK_ON_LAST_CHECKED:
                return dbGet_FirstMember(list);
            case SCAN_LIST_TALK_ON_SELECTED:
                break;
            case SCAN_LIST_TALK_ON_PRIORITY1:
                return priority(scanList_priority1, scanList_priorityChannel1);
            case SCAN_LIST_TALK_ON_PRIORITY2:
                return priority(scanList_priority2, scanList_priorityChannel2);
        }
        return ENTRY_NONE;
    };
    *entry = talkOn();
    return *entry != ENTRY_NONE;
}

bool dbGet_FindScanListOfEntry(ChannelEntry entry, uint16_t* list) {
    constexpr uint16_t ROOT_OF_SCAN_LISTS = 43;
    *list = 0;
    const uint16_t first = paramDb_ReadField(listRoot_first, ROOT_OF_SCAN_LISTS);
    if (paramDb_ReadField(listItem_kind, first) == LIST_ITEM_KIND_TEXT) return false;
    const uint16_t zone = dbGet_ZoneOfEntry(entry);
    const uint16_t item = findInRing(listItem_next, first, [&](uint16_t record) {
        return dbGet_ZoneOfScanList(paramDb_ReadField(listItem_value, record)) == zone;
    });
    if (item == 0) return false;  // a zone needs no scan list
    *list = paramDb_ReadField(listItem_value, item);
    return true;
}

bool dbGet_IsOnScanListOfZone(ChannelEntry entry) {
    uint16_t list;
    return dbGet_FindScanListOfEntry(entry, &list) && dbGet_IsMember(list, entry);
}

bool dbGet_FirstEntryBehind(uint16_t item, ChannelEntry* entry) {
    const uint16_t first = paramDb_ReadField(listItem_value, item);
    const uint16_t found = findInRing(listItem_next, first, [](uint16_t record) {
        return paramDb_ReadField(listItem_kind, record) == LIST_ITEM_KIND_CHANNEL;
    });
    *entry = ChannelEntry(found == 0 ? 0 : paramDb_ReadField(listItem_value, found));
    return found != 0;
}

// --- Selective calls

char dbGet_CodeChar(uint8_t code) {
    constexpr char letters[] = "0123456789ABCDEF-GVQX";
    static_assert(sizeof letters - 1 == CALL_CODE_END);
    return code < CALL_CODE_END ? letters[code] : '\0';
}

char dbGet_TimingCodeChar(ParamField field, uint16_t call, char withoutTiming) {
    const uint16_t timing = findRecord(callTiming_key, paramDb_ReadField(selectiveCall_key, call));
    if (timing == PARAM_NO_RECORD) return withoutTiming;
    return dbGet_CodeChar(paramDb_ReadField(field, timing));
}

CallLevelEntry dbGet_CallLevel(uint16_t call, uint8_t level) {
    constexpr CallLevelEntry NOTHING{13, false, false};
    if (call == PARAM_NO_RECORD) return NOTHING;
    const uint16_t record = findRecord(callLevel_key, paramDb_ReadField(selectiveCall_key, call),
                                       callLevel_level, level);
    if (record == PARAM_NO_RECORD) return NOTHING;
    return {.service = static_cast<uint8_t>(paramDb_ReadField(callLevel_service, record)),
            .enabled = paramDb_ReadField(callLevel_enabled, record) != 0,
            .option = paramDb_ReadField(callLevel_sentWithCalls, record) != 0};
}

bool dbGet_DecodeCode(const uint8_t* codes, uint8_t digits, uint8_t* level) {
    *level = CALL_LEVEL_NONE;
    if (digits == 1 && codes[0] <= 15) *level = codes[0];
    if (digits == 2 && codes[0] <= 9 && codes[1] <= 9) *level = codes[0] * 10 + codes[1];
    return *level != CALL_LEVEL_NONE;
}

bool dbGet_MapCode(uint8_t* level, const uint8_t* codes, uint8_t digits) {
    constexpr uint8_t V = 18;
    constexpr uint8_t Q = 19;
    if (digits == 0 || (codes[0] != V && codes[0] != Q)) {
        return dbGet_DecodeCode(codes, digits, level);
    }
    *level = codes[0] == V ? CALL_LEVEL_STORED : CALL_LEVEL_OF_CALLER;
    return true;
}

uint8_t dbGet_LinkedCodes(uint16_t record, ParamField field, uint8_t* codes, uint8_t most) {
    codes[0] = CALL_CODE_END;
    const bool mayBeAbsent = field == callDefinition_status;
    if (mayBeAbsent && !paramDb_HasRecordField(nullptr, field, record)) return 0;
    const uint16_t string = paramDb_ReadField(field, record);
    if (string == 0) return 0;
    const std::span<uint8_t> room(codes, most);
    const uint16_t count = paramDb_ReadArray(toneString_codes, string, room, PARAM_CHECKED);
    codes[count] = CALL_CODE_END;
    return static_cast<uint8_t>(count);
}

uint8_t dbGet_LevelOfDefinition(uint16_t callDefinition) {
    uint8_t codes[MOST_CODES + 1];
    const uint8_t count =
        dbGet_LinkedCodes(callDefinition, callDefinition_status, codes, MOST_CODES);
    uint8_t level;
    dbGet_MapCode(&level, codes, count);
    return level;
}

size_t dbGet_CodesToText(std::span<const uint8_t> codes, char* text, size_t position, size_t size) {
    for (const uint8_t code : codes) {
        if (position + 1 >= size) break;
        if (const char letter = dbGet_CodeChar(code)) text[position++] = letter;
    }
    if (position < size) text[position] = '\0';
    return position;
}

size_t dbGet_AppendDashes(size_t count, char* text, size_t position, size_t size) {
    while (count-- > 0 && position + 1 < size) text[position++] = '-';
    if (position < size) text[position] = '\0';
    return position;
}

size_t dbGet_FieldCodesText(ParamField field, uint16_t record, char* text, size_t position,
                            size_t size) {
    uint8_t codes[13];
    const uint16_t count =
        paramDb_ReadArray(field, record, std::span<uint8_t>(codes), PARAM_CHECKED);
    return dbGet_CodesToText({codes, count}, text, position, size);
}

size_t dbGet_StoredCallText(uint16_t storedCall, char* text, size_t size) {
    size_t length = 0;
    for (const auto& group : storedCallGroups) {
        length = dbGet_FieldCodesText(group.digits, storedCall, text, length, size);
        length = dbGet_AppendDashes(paramDb_ReadField(group.gap, storedCall), text, length, size);
    }
    return dbGet_FieldCodesText(storedCall_number, storedCall, text, length, size);
}

size_t dbGet_CallDefinitionText(uint16_t callDefinition, char* text, size_t size) {
    size_t length = dbGet_AppendDashes(0, text, 0, size);
    for (const ParamField part : callDefinitionParts) {
        uint8_t codes[MOST_CODES + 1];
        const uint8_t count = dbGet_LinkedCodes(callDefinition, part, codes, MOST_CODES);
        if (count == 0) continue;
        if (length > 0) length = dbGet_AppendDashes(1, text, length, size);
        length = dbGet_CodesToText({codes, count}, text, length, size);
    }
    return length;
}

// --- DTMF

bool dbGet_FindDtmf(uint16_t profile, uint16_t* dtmf) {
    const uint32_t key = paramDb_ReadField(profile_nameList, profile);
    *dtmf = key == 0 ? PARAM_NO_RECORD : findRecord(dtmf_key, key);
    return *dtmf != PARAM_NO_RECORD;
}

bool dbGet_DtmfCallsListed(uint16_t profile) {
    uint16_t dtmf;
    return dbGet_FindDtmf(profile, &dtmf) && paramDb_ReadField(dtmf_numberList, dtmf);
}

bool dbGet_DtmfCallsOthers(uint16_t profile) {
    uint16_t dtmf;
    return dbGet_FindDtmf(profile, &dtmf) && paramDb_ReadField(dtmf_freeNumber, dtmf);
}

uint8_t dbGet_DtmfClass(uint16_t profile) {
    uint16_t dtmf;
    const bool isFirst =
        dbGet_FindDtmf(profile, &dtmf) && paramDb_ReadField(dtmf_callClass, dtmf) == 0;
    return isFirst ? 1 : 2;
}

uint8_t dbGet_DtmfDialling(uint16_t profile) {
    uint16_t dtmf;
    return dbGet_FindDtmf(profile, &dtmf) ? paramDb_ReadField(dtmf_dialMode, dtmf) : 0;
}

ParamField dbGet_StatusDigitsField(uint32_t part) {
    if (part >= std::size(statusDigits)) sysErr_FatalStop(part);
    return statusDigits[part];
}

bool dbGet_FindDtmfStatus(uint16_t target, uint16_t profile, uint16_t* status) {
    const uint32_t key = paramDb_ReadField(profile_nameList, profile);
    *status = findRecord(dtmfStatus_key, key, dtmfStatus_target, target);
    return *status != PARAM_NO_RECORD;
}

uint8_t dbGet_StatusDigitCount(ChannelEntry channel, uint16_t target, uint32_t part) {
    uint16_t profile;
    uint16_t status;
    if (!dbGet_FindProfile(channel, &profile)) return 0;
    if (!dbGet_FindDtmfStatus(target, profile, &status)) return 0;
    return paramDb_ElementCount(nullptr, dbGet_StatusDigitsField(part), status);
}

bool dbGet_HasStatusDigits(ChannelEntry channel, uint16_t target) {
    for (uint32_t part = 0; part < std::size(statusDigits); part++) {
        if (dbGet_StatusDigitCount(channel, target, part) != 0) return true;
    }
    return false;
}

// --- DMR and MDC1200

uint32_t dbGet_HighestDmrNumber(ChannelEntry channel) {
    constexpr uint32_t LAST_DMR_ADDRESS = 0xFFFCDF;  // those above belong to gateways and services
    return dbGet_IsDmrChannel(channel) ? LAST_DMR_ADDRESS : 0;
}

NumberCheck dbGet_CheckNumber(ChannelEntry channel, const char* text, uint32_t* number,
                              bool allowOwn) {
    uint32_t value;
    if (!baseLib_ParseDecimal(&value, strlen(text), text)) return NUMBER_OUT_OF_RANGE;
    if (!allowOwn && value == dbGet_OwnNumber(channel)) return NUMBER_OWN;
    if (value == 0 || value > dbGet_HighestDmrNumber(channel)) return NUMBER_OUT_OF_RANGE;
    *number = value;
    return NUMBER_VALID;
}

uint16_t dbGet_Mdc1200Unit(ChannelEntry channel) {
    if (dbGet_KindOfChannel(channel) != PROFILE_KIND_MDC_PROFILE) return 0;
    return paramDb_ReadField(mdcProfile_ownUnit, dbGet_SignallingOfChannel(channel));
}

size_t dbGet_Mdc1200GroupName(ChannelEntry channel, char* text, size_t size) {
    if (size > 0) *text = '\0';
    if (dbGet_KindOfChannel(channel) != PROFILE_KIND_MDC_PROFILE) return 0;
    const uint16_t group = findRecord(groupName_list, dbGet_ProfileOf(channel, profile_groupNames),
                                      groupName_group, dbGet_Mdc1200Unit(channel));
    return readText(listItem_name, readIfFound(groupName_name, group), text, size, PARAM_CHECKED);
}

// --- Trunked systems

bool dbGet_IsSystem(uint8_t system) {
    return dbGet_FindOffset(system_number, 0, system) != PARAM_NO_RECORD;
}

uint8_t dbGet_CurrentSelection() {
    if (paramDb_RecordCount(table_system) == 0) return SYSTEM_NONE;
    uint8_t system;
    if (persStore_ReadItem(PERS_ITEM_SELECTED_SYSTEM, &system, sizeof system) &&
        dbGet_IsSystem(system)) {
        return system;
    }
    const auto fixed = static_cast<uint8_t>(paramDb_ReadField(radio_fixedSystem));
    system = paramDb_ReadField(system_number);
    if (fixed != 0 && dbGet_IsSystem(fixed - 1)) system = fixed - 1;
    dbGet_SetCurrentSelection(system);
    return system;
}

void dbGet_SetCurrentSelection(uint8_t system) {
    if (!dbGet_IsSystem(system)) sysErr_FatalStop(system);
    persStore_SaveItem(PERS_ITEM_SELECTED_SYSTEM, &system, sizeof system);
}

uint8_t dbGet_SystemType() {
    const uint16_t system = dbGet_CurrentSelectionIndex();
    if (system == PARAM_NO_RECORD) return SYSTEM_TYPE_NONE;
    // One that other settings know counts as both.
    return std::min<uint32_t>(paramDb_ReadField(system_type, system), SYSTEM_TYPE_BOTH);
}

uint16_t dbGet_CurrentSelectionIndex() { return dbGet_FindCurrentIn(system_number, 0); }

uint16_t dbGet_FindOffset(ParamField field, uint16_t offset, uint32_t value) {
    const uint16_t records = paramDb_RecordCount(tableOf(field));
    if (records == 0) return PARAM_NO_RECORD;
    const uint32_t first = findRecord(field, value);
    return first + offset < records ? first + offset : PARAM_NO_RECORD;
}

uint16_t dbGet_FindCurrentIn(ParamField field, uint16_t offset) {
    return dbGet_FindOffset(field, offset, dbGet_CurrentSelection());
}

bool dbGet_ListOption() {
    return readIfFound(permissions_showsGroupTalkers, dbGet_PermissionsRecord());
}

bool dbGet_AllowsOutsideBearers() { return ofSystemWhileTrunked(permissions_bearers); }
bool dbGet_ChoosesBearerItself() { return ofSystemWhileTrunked(permissions_choosesBearer); }
void dbGet_SetTrunkedTest(bool (*isTrunked)()) { self.isTrunked = isTrunked; }

uint32_t dbGet_OwnSystemAddress() {
    constexpr uint32_t LONGEST_SHORT_UNIT = 0x1FFF;
    const uint16_t record = dbGet_NumberingRecord();
    if (record == PARAM_NO_RECORD) return 0;
    const uint32_t plan = paramDb_ReadField(numbering_plan, record);
    const uint32_t prefix = paramDb_ReadField(numbering_ownPrefix, record);
    const uint32_t unit = paramDb_ReadField(ownUnit_unit, record);
    const bool isDmr = plan == NUMBERING_PLAN_PLAIN || plan == NUMBERING_PLAN_DMR_FLEETS;
    if (isDmr) return prefix << 15 | unit;
    return prefix << (unit > LONGEST_SHORT_UNIT ? 16 : 13) | unit;
}

ChannelClass dbGet_KindOfSelection(uint8_t system) {
    const uint16_t record = dbGet_FindOffset(numbering_system, 0, system);
    if (record == PARAM_NO_RECORD) return CHANNEL_CLASS_OTHER;
    return classOfPlan(static_cast<ParamNumberingPlan>(paramDb_ReadField(numbering_plan, record)));
}

uint8_t dbGet_NumberStyle() {
    const ChannelClass kind = dbGet_CurrentKindClass();
    return kind == CHANNEL_CLASS_DMR_FLEETS || kind == CHANNEL_CLASS_PLAIN ? 2 : 1;
}

bool dbGet_FindGroupZone(uint16_t zone, uint8_t* system, uint16_t* place) {
    constexpr uint16_t FIRST_USED = 2;
    const uint16_t zones = paramDb_RecordCount(table_trunkZone);
    if (zone >= zones) {
        *system = 0;
        if (place) *place = 0;
        return false;
    }
    *system = paramDb_ReadField(trunkZone_system, zone);
    uint16_t low = std::min(FIRST_USED, zones);
    uint16_t high = zones;
    const bool found = paramDb_FindValue(nullptr, trunkZone_system, *system, &low, &high);
    if (!found) sysErr_Record(2395, zone, *system);
    if (place) *place = found ? zone - low + 1 : 0;
    return true;
}

void dbGet_SetBase(uint16_t firstZone, uint16_t lastZone) {
    self.firstZone = firstZone;
    self.lastZone = lastZone;
}

uint16_t dbGet_OffsetFromBase(uint16_t place) {
    if (place == 0 || self.firstZone == PARAM_NO_RECORD) return PARAM_NO_RECORD;
    return self.firstZone + place - 1;
}

uint16_t dbGet_IndexFromBase(uint16_t zone) {
    if (self.firstZone == PARAM_NO_RECORD) return 0;
    return zone < self.firstZone || zone > self.lastZone ? 0 : zone - self.firstZone + 1;
}

// --- The radio

void dbGet_PortIdentityText(ChannelEntry channel, char (&text)[9]) {
    std::fill(std::begin(text), std::end(text), '\0');
    const uint16_t kind = dbGet_KindOfChannel(channel);
    if (kind == PROFILE_KIND_DMR_PROFILE || kind == PROFILE_KIND_OWN_DATA) return;
    readText(ports_ownIdentity, 0, text, sizeof text, PARAM_CHECKED);
}

uint8_t dbGet_AlertIsOn() {
    uint8_t on = 0;
    if (dbGet_RemembersAlert()) persStore_ReadItem(PERS_ITEM_ALERT_OUTPUT, &on, sizeof on);
    return on;
}

uint8_t dbGet_StoreAlertIsOn(uint8_t on) {
    if (dbGet_RemembersAlert() && persStore_BeginWrite()) {
        persStore_WriteItem(PERS_ITEM_ALERT_OUTPUT, &on, sizeof on);
        persStore_EndWrite();
    }
    return on;
}

bool dbGet_FlagA() { return self.flagA; }
void dbGet_SetFlagA(bool on) { self.flagA = on; }
bool dbGet_FlagB() { return self.flagB; }
void dbGet_SetFlagB(bool on) { self.flagB = on; }
