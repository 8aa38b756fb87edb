#include "service/progport/progMemory.h"

#include <span>

#include "pers/channel/scanControl.h"
#include "service/progport/progValue.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/directory.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/position.h"
#include "settings/powerUp.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "trunking/groups/selListItems.h"

namespace {

constexpr PersItem ofChannels[] = {
    PERS_ITEM_SIGNALLING_OVERRIDES,
    PERS_ITEM_CALL_LEVEL,
    PERS_ITEM_CALL_LEVEL_CHANNEL,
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
constexpr PersItem ofScan[] = {PERS_ITEM_SCANNING, PERS_ITEM_SCAN_LIST};
constexpr PersItem ofLines[] = {PERS_ITEM_IO_LINE_OUTPUTS};
constexpr PersItem ofSelectors[] = {PERS_ITEM_SELECTION_LINES};
constexpr PersItem ofTimeZones[] = {PERS_ITEM_TIME_ZONE};
constexpr PersItem ofEventRecords[] = {PERS_ITEM_EVENT_RECORDS_SET};
constexpr PersItem ofLocationZones[] = {PERS_ITEM_POSITION_REPORTS};

// Of four systems each.
constexpr PersItem ofGroups[] = {
    PERS_ITEM_SELECTION_LIST_0,  PERS_ITEM_SELECTION_LIST_1,  PERS_ITEM_SELECTION_LIST_2,
    PERS_ITEM_SELECTION_LIST_3,  PERS_ITEM_SIGNALLED_GROUP_0, PERS_ITEM_SIGNALLED_GROUP_1,
    PERS_ITEM_SIGNALLED_GROUP_2, PERS_ITEM_SIGNALLED_GROUP_3, PERS_ITEM_CANDIDATE_ZONES,
    PERS_ITEM_ZONE_LIST,
};
// Dispatchers give them by their addresses, whatever the settings call them.
constexpr PersItem ofGivenGroups[] = {
    PERS_ITEM_GIVEN_GROUPS_0,
    PERS_ITEM_GIVEN_GROUPS_1,
    PERS_ITEM_GIVEN_GROUPS_2,
    PERS_ITEM_GIVEN_GROUPS_3,
};
constexpr PersItem ofAllGroups[] = {PERS_ITEM_GROUPS_ON};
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
constexpr Remembered scanLists{table_scanList, {scanList_name, scanList_zone}, {}, ofChannels};
constexpr Remembered systems{table_system, {system_name}, {system_number, system_type}, ofSystems};
constexpr Remembered remembered[] = {
    {table_channelEntry,
     {channelEntry_name, channelEntry_zone},
     {channelEntry_channel},
     ofChannels},
    {table_channel,
     {},
     {channel_transmitToneKind, channel_receiveToneKind, channel_transmitTone, channel_receiveTone},
     ofTones},
    scanLists,
    {table_radio, {}, {radio_startsTrunked, radio_startsIn, radio_fixedSystem}, ofStart},
    {table_ioLine, {}, {ioLine_line, ioLine_direction, ioLine_function, ioLine_toggles}, ofLines},
    {table_ioLine, {}, {ioLine_line, ioLine_function, ioLine_parameter1}, ofSelectors},
    {table_selectorCode, {}, {selectorCode_kind, selectorCode_value}, ofSelectors},
    {table_channelEntry,
     {channelEntry_name, channelEntry_zone},
     {channelEntry_channel},
     ofSelectors},  // whose codes name them by their numbers
    {table_timeZone, {timeZone_name}, {timeZone_offset}, ofTimeZones},
    {table_ports,
     {},
     {ports_recordsAtStart, ports_recordsQuality, ports_recordsDiagnostics, ports_recordsLocation,
      ports_recordsKeys},
     ofEventRecords},
    {table_locationZone, {}, {}, ofLocationZones},
    {table_zonePoint, {}, {}, ofLocationZones},
    {table_zoneAction, {}, {}, ofLocationZones},
    systems,
    {table_system, {system_name}, {system_number, system_type}, ofGroups},
    {table_system, {system_name}, {system_number, system_type}, ofGivenGroups},
    {table_system, {system_name}, {system_number, system_type}, ofUnit},
    {table_system, {system_name}, {system_number, system_type}, ofSentNames},
    {table_ownUnit, {}, {ownUnit_sentName}, ofSentNames},
    {table_ownUnit, {}, {ownUnit_unit}, ofUnit},
    {table_numbering, {}, {numbering_plan, numbering_ownPrefix}, ofUnit},
    {table_trunkZone, {trunkZone_name}, {trunkZone_system}, ofGroups},
    {table_trunkGroup, {trunkGroup_name}, {trunkGroup_system}, ofGroups},
    {table_selection, {}, {}, ofGroups},
    {table_directoryUse, {}, {directoryUse_allGroups}, ofAllGroups},
};

struct Comparison {
    const LbmVersion* before;
    const LbmVersion* after;

    bool hasOther(ParamField field, uint16_t record) const {
        return ProgValue(before, field, record) != ProgValue(after, field, record);
    }
    bool hasOtherName(ParamField link, uint16_t record) const {
        return progValue_Name(before, link, record) != progValue_Name(after, link, record);
    }
    // Where a record of before is; PARAM_NO_RECORD: it has gone. Two may have one name.
    template <class IsSame>
    uint16_t recordNow(ParamField table, uint16_t record, IsSame isSame) const {
        if (record >= paramDb_RecordCount(before, table)) return PARAM_NO_RECORD;
        const uint16_t count = paramDb_RecordCount(after, table);
        if (record < count && isSame(record)) return record;
        for (uint16_t now = 0; now < count; now++) {
            if (isSame(now)) return now;
        }
        return PARAM_NO_RECORD;
    }
    bool isNamedAs(ParamField link, uint16_t record, uint16_t now) const {
        return progValue_Name(before, link, record) == progValue_Name(after, link, now);
    }
    uint16_t channelNow(uint16_t entry) const {
        return recordNow(table_channelEntry, entry, [&](uint16_t now) {
            return isNamedAs(channelEntry_name, entry, now) &&
                   isNamedAs(channelEntry_zone, entry, now);
        });
    }
    // Of talk groups and their zones.
    uint16_t ofSystemNow(ParamField table, ParamField name, ParamField system,
                         uint16_t record) const {
        return recordNow(table, record, [&](uint16_t now) {
            return isNamedAs(name, record, now) &&
                   ProgValue(before, system, record) == ProgValue(after, system, now);
        });
    }
    TrkPair pairNow(TrkPair pair) const {
        return {ofSystemNow(table_trunkZone, trunkZone_name, trunkZone_system, pair.zone),
                ofSystemNow(table_trunkGroup, trunkGroup_name, trunkGroup_system, pair.group)};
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

void forget(std::span<const PersItem> items, ParamDbEditSession* edit) {
    for (const PersItem item : items) jointChange_Reset(edit, item);
}

// The place where the radio begins may have got another name.
uint16_t orRenamed(uint16_t now, uint16_t before) { return now == PARAM_NO_RECORD ? before : now; }

// The user stays on his channel, whatever its number is now, unless the radio is to begin
// elsewhere.
void followChannel(const Comparison& settings, ParamDbEditSession* edit) {
    const uint16_t start = ProgValue(settings.before, powerUp_channel, 0).number();
    const bool beginsElsewhere = settings.hasOther(powerUp_mode, 0) ||
                                 settings.hasOther(powerUp_scanList, 0) ||
                                 settings.hasOther(powerUp_last, 0) ||
                                 orRenamed(settings.channelNow(start), start) !=
                                     ProgValue(settings.after, powerUp_channel, 0).number();
    if (beginsElsewhere) return forget(ofStartChannel, edit);
    if (settings.hasOther(scanLists)) forget(ofScan, edit);
    Be16 chosen;
    persStore_ReadItem(PERS_ITEM_USER_CHANNEL, &chosen, sizeof chosen);
    const Be16 now = settings.channelNow(chosen);
    if (now != chosen) jointChange_Write(edit, PERS_ITEM_USER_CHANNEL, &now);
}

// The first of a system's list.
TrkPair homeGroup(const LbmVersion* version, uint16_t system) {
    uint16_t record = 0;
    const uint16_t count = paramDb_RecordCount(version, table_selection);
    while (record < count && ProgValue(version, selection_system, record).number() != system)
        record++;
    return {ProgValue(version, selection_zone, record).number(),
            ProgValue(version, selection_group, record).number()};
}

// And in his talk group, unless the radio is to begin in another one.
void followGroup(const Comparison& settings, uint8_t system, ParamDbEditSession* edit) {
    const auto isSame = [](TrkPair one, TrkPair other) {
        return one.zone == other.zone && one.group == other.group;
    };
    const TrkPair stored = selList_StoredHomePair(system), chosen = settings.pairNow(stored),
                  former = homeGroup(settings.before, system), now = settings.pairNow(former),
                  home{orRenamed(now.zone, former.zone), orRenamed(now.group, former.group)};
    const bool isThere = stored.zone != 0 && stored.group != 0 && chosen.zone != PARAM_NO_RECORD &&
                         chosen.group != PARAM_NO_RECORD;
    if (isThere && isSame(home, homeGroup(settings.after, system)))
        selList_KeepHomePair(edit, system, chosen);
}

}  // namespace

void progPort_EndChoices(const LbmVersion* before, ParamDbEditSession* edit) {
    const Comparison settings{before, paramDb_EditHandle(edit)};
    bool endsGroups = false;
    persScan_ForgetTalkChannel();
    for (const Remembered& row : remembered) {
        if (before != nullptr && !settings.hasOther(row)) continue;
        forget(row.items, edit);
        endsGroups |= row.items.data() == ofGroups;
    }
    if (before == nullptr) return forget(ofStartChannel, edit);
    followChannel(settings, edit);
    if (!endsGroups || settings.hasOther(systems)) return;
    for (uint8_t system = 0; system < SYSTEM_NONE; system++) followGroup(settings, system, edit);
}
