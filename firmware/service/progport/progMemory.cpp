#include "service/progport/progMemory.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/directory.h"
#include "settings/ports.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint16_t LONGEST = 32;  // as the names

constexpr PersItem ofChannels[] = {
    PERS_ITEM_SIGNALLING_OVERRIDES,
    PERS_ITEM_CALL_LEVEL,
    PERS_ITEM_CALL_LEVEL_CHANNEL,
    PERS_ITEM_SCANNING,
    PERS_ITEM_USER_CHANNEL,
    PERS_ITEM_SCAN_LIST,
    PERS_ITEM_START_CHANNEL,
    PERS_ITEM_PRESETS,
    PERS_ITEM_POSITION_MEMORY,
    PERS_ITEM_ZONE_LIST,
    PERS_ITEM_API_KEY,  // applications know lists of channels by names that are made with it
};
constexpr PersItem ofTones[] = {PERS_ITEM_SIGNALLING_OVERRIDES};
constexpr PersItem ofStart[] = {
    PERS_ITEM_OPERATING_KIND,
    PERS_ITEM_START_MODE,
    PERS_ITEM_SELECTED_SYSTEM,
};
constexpr PersItem ofStartChannel[] = {
    PERS_ITEM_USER_CHANNEL,
    PERS_ITEM_SCANNING,
    PERS_ITEM_SCAN_LIST,
};
constexpr PersItem ofLines[] = {PERS_ITEM_IO_LINE_OUTPUTS};
constexpr PersItem ofTimeZones[] = {PERS_ITEM_TIME_ZONE};
constexpr PersItem ofEventRecords[] = {PERS_ITEM_EVENT_RECORDS_SET};
constexpr PersItem ofLocationZones[] = {PERS_ITEM_POSITION_REPORTS};

// Of four systems each.
constexpr PersItem ofGroups[] = {
    PERS_ITEM_SELECTION_LIST_0,  PERS_ITEM_SELECTION_LIST_1,  PERS_ITEM_SELECTION_LIST_2,
    PERS_ITEM_SELECTION_LIST_3,  PERS_ITEM_GIVEN_GROUPS_0,    PERS_ITEM_GIVEN_GROUPS_1,
    PERS_ITEM_GIVEN_GROUPS_2,    PERS_ITEM_GIVEN_GROUPS_3,    PERS_ITEM_SIGNALLED_GROUP_0,
    PERS_ITEM_SIGNALLED_GROUP_1, PERS_ITEM_SIGNALLED_GROUP_2, PERS_ITEM_SIGNALLED_GROUP_3,
    PERS_ITEM_CANDIDATE_ZONES,   PERS_ITEM_ZONE_LIST,
};
constexpr PersItem ofSentNames[] = {
    PERS_ITEM_SENT_NAME_0,
    PERS_ITEM_SENT_NAME_1,
    PERS_ITEM_SENT_NAME_2,
    PERS_ITEM_SENT_NAME_3,
};
// A site knows the radio by its number: its registration there, and where its calls are diverted.
constexpr PersItem ofUnit[] = {
    PERS_ITEM_HUNT_RECORD,       PERS_ITEM_TRUNKED_ADDRESS_0, PERS_ITEM_TRUNKED_ADDRESS_1,
    PERS_ITEM_TRUNKED_ADDRESS_2, PERS_ITEM_TRUNKED_ADDRESS_3, PERS_ITEM_ALARM_REPORT,
};
constexpr PersItem ofSystems[] = {
    PERS_ITEM_SELECTED_SYSTEM, PERS_ITEM_STATUS_SYSTEM, PERS_ITEM_TRUNKING_KIND,
    PERS_ITEM_SYSTEMS_STARTED, PERS_ITEM_BEARERS,       PERS_ITEM_LEARNED_CHANNELS,
    PERS_ITEM_LAST_CALL,       PERS_ITEM_LAST_DIALLED,  PERS_ITEM_SHORT_CODE,
};

struct Remembered {
    ParamField table;
    ParamField names[2];   // links to texts, which tell the records apart
    ParamField values[5];  // with neither, every value of the table counts
    std::span<const PersItem> items;
};
constexpr Remembered remembered[] = {
    {table_channelEntry,
     {channelEntry_name, channelEntry_zone},
     {channelEntry_channel},
     ofChannels},
    {table_channel,
     {},
     {channel_transmitToneKind, channel_receiveToneKind, channel_transmitTone, channel_receiveTone},
     ofTones},
    {table_scanList, {scanList_name, scanList_zone}, {}, ofChannels},
    {table_radio, {}, {radio_startsTrunked, radio_startsIn, radio_fixedSystem}, ofStart},
    {table_powerUp, {}, {}, ofStartChannel},
    {table_ioLine, {}, {ioLine_line, ioLine_direction, ioLine_function, ioLine_toggles}, ofLines},
    {table_timeZone, {timeZone_name}, {timeZone_offset}, ofTimeZones},
    {table_ports,
     {},
     {ports_recordsAtStart, ports_recordsQuality, ports_recordsDiagnostics, ports_recordsLocation,
      ports_recordsKeys},
     ofEventRecords},
    {table_locationZone, {}, {}, ofLocationZones},
    {table_zonePoint, {}, {}, ofLocationZones},
    {table_zoneAction, {}, {}, ofLocationZones},
    {table_system, {system_name}, {system_number, system_type}, ofSystems},
    {table_system, {system_name}, {system_number, system_type}, ofGroups},
    {table_system, {system_name}, {system_number, system_type}, ofUnit},
    {table_system, {system_name}, {system_number, system_type}, ofSentNames},
    {table_ownUnit, {}, {ownUnit_sentName}, ofSentNames},
    {table_ownUnit, {}, {ownUnit_unit}, ofUnit},
    {table_numbering, {}, {numbering_plan, numbering_ownPrefix}, ofUnit},
    {table_trunkZone, {trunkZone_name}, {trunkZone_system}, ofGroups},
    {table_trunkGroup, {trunkGroup_name}, {trunkGroup_system}, ofGroups},
    {table_selection, {}, {}, ofGroups},
};

// Other tools may leave out records, fields and whole tables.
struct Value {
    uint32_t elements[LONGEST];
    uint16_t count = 0;

    Value(const LbmVersion* version, ParamField field, uint16_t record) {
        if (!paramDb_HasRecordField(version, field, record)) return;
        count = paramDb_ReadArray(version, field, record, LONGEST, PARAM_LONGS, elements);
    }
    bool operator==(const Value& other) const {
        return count == other.count && std::equal(elements, elements + count, other.elements);
    }
    uint16_t number() const { return static_cast<uint16_t>(count != 0 ? elements[0] : 0); }
};

Value nameOf(const LbmVersion* version, ParamField link, uint16_t record) {
    return {version, listItem_name, Value(version, link, record).number()};
}

struct Comparison {
    const LbmVersion* before;
    const LbmVersion* after;

    bool hasOther(ParamField field, uint16_t record) const {
        return Value(before, field, record) != Value(after, field, record);
    }
    bool hasOtherName(ParamField link, uint16_t record) const {
        return nameOf(before, link, record) != nameOf(after, link, record);
    }
    bool hasOtherFields(ParamField table, uint16_t record) const {
        ParamTableInfo info;
        const auto number = static_cast<uint8_t>(table >> 8);
        if (!paramDb_TableInfo(before, number, &info)) return true;
        for (uint32_t field = 0; field < info.fieldCount; field++) {
            if (hasOther(static_cast<ParamField>((table & ~0xFFu) | field), record)) return true;
        }
        return false;
    }

    bool hasOther(const Remembered& row) const {
        const uint16_t count = paramDb_RecordCount(before, row.table);
        const bool isWhole = row.names[0] == 0 && row.values[0] == 0;
        if (isWhole && count != paramDb_RecordCount(after, row.table)) return true;
        for (uint16_t record = 0; record < count; record++) {
            for (const ParamField link : row.names) {
                if (link != 0 && hasOtherName(link, record)) return true;
            }
            for (const ParamField field : row.values) {
                if (field != 0 && hasOther(field, record)) return true;
            }
            if (isWhole && hasOtherFields(row.table, record)) return true;
        }
        return false;
    }
};

// --- The user's contacts name a channel or a scan list by its zone and its number there, and a
// trunked system by its number. Where zones and systems have other numbers now, they follow.

struct PlaceTable {
    ParamField table, zone, number, name;
    Value (*content)(const LbmVersion* version,
                     uint16_t place);  // tells a new name from another place
};
constexpr PlaceTable channels{table_channelEntry, channelEntry_zone, channelEntry_number,
                              channelEntry_name, [](const LbmVersion* version, uint16_t entry) {
                                  return Value(
                                      version, channel_receiveHz,
                                      Value(version, channelEntry_channel, entry).number());
                              }};
constexpr PlaceTable scanLists{
    table_scanList, scanList_zone, scanList_number, scanList_name,
    [](const LbmVersion* version, uint16_t list) { return Value(version, scanList_listId, list); }};

template <class Test>
uint16_t find(const LbmVersion* version, ParamField table, Test test) {
    const uint16_t count = paramDb_RecordCount(version, table);
    for (uint16_t record = 0; record < count; record++) {
        if (test(record)) return record;
    }
    return PARAM_NO_RECORD;
}

uint16_t placeAt(const LbmVersion* version, const PlaceTable& places, uint16_t zone,
                 uint16_t number) {
    return find(version, places.table, [&](uint16_t record) {
        return Value(version, places.zone, record).number() == zone &&
               Value(version, places.number, record).number() == number;
    });
}

struct Follower {
    Comparison settings;
    ParamDbEditSession* edit;

    bool set(ParamField field, uint16_t contact, uint16_t value) const {
        paramDb_WriteField(edit, field, contact, 0, value);
        return paramDb_WaitEdit(edit) == 0;
    }
    bool leadTo(uint16_t contact, const PlaceTable& places) const {
        const auto [before, after] = settings;
        const uint16_t zone = Value(before, userAddress_zone, contact).number();
        const uint16_t number = Value(before, userAddress_number, contact).number();
        const uint16_t old = placeAt(before, places, zone, number);
        if (old == PARAM_NO_RECORD) return true;
        const Value name = nameOf(before, places.name, old);
        const Value zoneName = nameOf(before, places.zone, old);
        const auto isSame = [&](uint16_t record) {
            return nameOf(after, places.name, record) == name &&
                   nameOf(after, places.zone, record) == zoneName;
        };
        const uint16_t now = placeAt(after, places, zone, number);
        if (now != PARAM_NO_RECORD && isSame(now)) return true;
        const uint16_t moved = find(after, places.table, isSame);
        if (moved != PARAM_NO_RECORD) {
            return set(userAddress_zone, contact, Value(after, places.zone, moved).number()) &&
                   set(userAddress_number, contact, Value(after, places.number, moved).number());
        }
        const bool isRenamed =
            now != PARAM_NO_RECORD && places.content(before, old) == places.content(after, now);
        return isRenamed || set(userAddress_zone, contact, 0);
    }
    bool stayInSystem(uint16_t contact) const {
        const auto [before, after] = settings;
        if (Value(before, userTrunk_kind, contact).number() == ENTRY_TRUNK_KIND_NONE) return true;
        const uint16_t number = Value(before, userTrunk_system, contact).number();
        const uint16_t old = find(before, table_system, [&](uint16_t record) {
            return Value(before, system_number, record).number() == number;
        });
        const Value name = nameOf(before, system_name, old);
        const uint16_t now = find(after, table_system, [&](uint16_t record) {
            return nameOf(after, system_name, record) == name;
        });
        const Value numberNow(after, system_number, now);
        return now == PARAM_NO_RECORD || numberNow.number() == number ||
               set(userTrunk_system, contact, numberNow.number());
    }
    bool follow(uint16_t contact) const {
        if (!settings.hasOther(userTrunk_system, contact) && !stayInSystem(contact)) return false;
        for (const ParamField field : {userAddress_kind, userAddress_zone, userAddress_number}) {
            if (settings.hasOther(field, contact)) return true;  // the new settings' own
        }
        const uint16_t kind = Value(settings.before, userAddress_kind, contact).number();
        if (kind == ENTRY_ADDRESS_KIND_CHANNEL) return leadTo(contact, channels);
        return kind != ENTRY_ADDRESS_KIND_SCAN_LIST || leadTo(contact, scanLists);
    }
};

}  // namespace

bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit) {
    if (before == nullptr) return true;
    ParamEditCallback callback;
    uintptr_t argument;
    paramDb_TakeEditCallback(edit, &callback, &argument);
    const Follower follower{{before, paramDb_EditHandle(edit)}, edit};
    const uint16_t count = paramDb_RecordCount(before, table_userAddress);
    bool isKept = true;
    for (uint16_t contact = 0; contact < count && isKept; contact++) {
        isKept = follower.follow(contact);
    }
    paramDb_SetEditCallback(edit, callback, argument);
    return isKept;
}

void progPort_EndChoices(const LbmVersion* before, ParamDbEditSession* edit) {
    const Comparison settings{before, paramDb_EditHandle(edit)};
    for (const Remembered& row : remembered) {
        if (before != nullptr && !settings.hasOther(row)) continue;
        for (const PersItem item : row.items) jointChange_Reset(edit, item);
    }
}
