#include "cp/audio/alertRecords.h"

#include <iterator>

#include "platform/BaseLibrary/tables.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dialling.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"

namespace {

// --- Voice slots: the one that belongs to a record, 0 without one

uint32_t slotAt(ParamField table, ParamField field, uint32_t record) {
    if (record >= paramDb_RecordCount(table)) return 0;
    return paramDb_ReadField(field, static_cast<uint16_t>(record));
}

uint32_t slotOfChannel(uint16_t number, uint16_t zone) {
    if (number == PARAM_NO_RECORD) return 0;
    const ChannelEntry entry = dbGet_FindEntry(zone, number, false);
    if (entry != ENTRY_NONE) {
        return paramDb_ReadField(channel_spokenName, dbGet_ChannelOfEntry(entry));
    }
    const uint16_t list = dbGet_FindScanList(zone, number);
    return list == PARAM_NO_RECORD ? 0 : paramDb_ReadField(scanList_spokenName, list);
}
uint32_t slotOfSystem(uint16_t number, uint16_t) {
    for (uint16_t record = 0; record < paramDb_RecordCount(table_system); record++) {
        if (paramDb_ReadField(system_number, record) == number) {
            return paramDb_ReadField(system_spokenName, record);
        }
    }
    return 0;
}
uint32_t slotOfState(uint16_t subject, uint16_t state) {
    if (subject == 49) {
        return slotAt(table_spokenState, state != 0 ? spokenState_off : spokenState_on, 0);
    }
    if (subject == 98) {
        return slotAt(table_spokenState, state == 1 ? spokenState_on : spokenState_off, 5);
    }
    return 0;
}
uint32_t slotOfFixed(uint16_t number, uint16_t) {
    uint8_t slots[3];
    if (!paramDb_FillArray(spokenFixed_slots, 0, slots)) {
        sysErr_Record(189);
        return 0;
    }
    return number >= 1 && number <= std::size(slots) ? slots[number - 1] : 0;
}

template <ParamField Table, ParamField Field, uint32_t First = 0>
uint32_t slotOfRecord(uint16_t number, uint16_t) {
    return slotAt(Table, Field, uint32_t{number} - First);
}
template <ParamField Field>
uint32_t slotOfOption(uint16_t, uint16_t) {
    return paramDb_ReadField(Field);
}

struct SpokenType {
    SpokenSubject subject;
    uint16_t classRecord;  // of table spokenClass
    uint32_t (*slotOf)(uint16_t number, uint16_t detail);
};
constexpr SpokenType spokenTypes[] = {
    {SPOKEN_NOTHING, 0, nullptr},
    {SPOKEN_CHANNEL, 1, slotOfChannel},
    {SPOKEN_NUMBER, 2, slotOfRecord<table_spokenNumber, spokenNumber_slot, 1>},
    {SPOKEN_POSITION, 4, slotOfRecord<table_channelPosition, channelPosition_spokenName, 1>},
    {SPOKEN_TRUNK_ZONE, 14, slotOfRecord<table_trunkZone, trunkZone_spokenName>},
    {SPOKEN_TRUNK_GROUP, 15, slotOfRecord<table_trunkGroup, trunkGroup_spokenName>},
    {SPOKEN_STORED_NUMBER, 13, slotOfRecord<table_storedNumber, storedNumber_spokenName>},
    {SPOKEN_SYSTEM, 12, slotOfSystem},
    {SPOKEN_STATE, 6, slotOfState},
    {SPOKEN_ON, 8, slotOfOption<options_spokenOn>},
    {SPOKEN_FIXED, 11, slotOfFixed},
    {SPOKEN_OFF, 9, slotOfOption<options_spokenOff>},
    {SPOKEN_ALERT, 10, slotOfRecord<table_spokenAlert, spokenAlert_slot>},
};
static_assert(table_IsIndexedBy(&SpokenType::subject, spokenTypes));

const SpokenType* typeOf(SpokenSubject subject) {
    const bool exists = subject != SPOKEN_NOTHING && subject < std::size(spokenTypes);
    return exists ? &spokenTypes[subject] : nullptr;
}

// --- Tones

uint16_t findTone(uint32_t toneSet, uint32_t tone) {
    for (uint16_t record = 0; record < paramDb_RecordCount(table_alertTone); record++) {
        if (paramDb_ReadField(alertTone_toneSet, record) == toneSet &&
            paramDb_ReadField(alertTone_tone, record) == tone) {
            return record;
        }
    }
    return PARAM_NO_RECORD;
}

uint16_t frequencyOf(ParamField field, uint16_t pattern) {  // 0.1 Hz
    constexpr uint16_t frequencies[] = {0,      3'000, 5'000, 8'000, 10'000, 15'000,
                                        20'000, 6'000, 8'200, 9'000, 11'000, 12'000};
    const uint32_t index = paramDb_ReadField(field, pattern);
    return index < std::size(frequencies) ? frequencies[index] : 0;
}

bool takesTime(uint32_t first, uint32_t count) {
    for (uint32_t pattern = first; pattern < first + count; pattern++) {
        if (paramDb_ReadField(tonePattern_slotCount, pattern) != 0 &&
            paramDb_ReadField(tonePattern_slotMs, pattern) != 0)
            return true;
    }
    return false;
}

bool flag(ParamField field, uint16_t record) { return paramDb_ReadField(field, record) != 0; }

}  // namespace

bool alertQ_ReadTone(uint32_t tone, AlertRecord* record) {
    const uint16_t place = alertQ_ToneRecord(tone);
    if (place == PARAM_NO_RECORD) return false;
    *record = {.priority = paramDb_ReadField(alertTone_priority, place),
               .alertClass = paramDb_ReadField(alertTone_alertClass, place),
               .repeats = flag(alertTone_repeats, place),
               .isOn = flag(alertTone_on, place),
               .inRestrictedMode = flag(alertTone_inRestrictedMode, place),
               .inAlternateMode = flag(alertTone_inAlternateMode, place)};
    return true;
}

bool alertQ_ReadAnnouncement(SpokenSubject subject, uint16_t number, AlertRecord* record) {
    const SpokenType* type = typeOf(subject);
    if (!type) return false;
    const uint16_t place = type->classRecord;
    *record = {.priority = paramDb_ReadField(spokenClass_priority, place),
               .alertClass = paramDb_ReadField(spokenClass_alertClass, place),
               .repeats = flag(spokenClass_repeats, place),
               .isOn = true,
               .inRestrictedMode = flag(spokenClass_inRestrictedMode, place),
               .inAlternateMode = flag(spokenClass_inAlternateMode, place)};
    if (subject == SPOKEN_ALERT) {
        record->repeats |= slotAt(table_spokenAlert, spokenAlert_repeats, number) != 0 ||
                           slotAt(table_spokenAlert, spokenAlert_otherRepeats, number) != 0;
    }
    return true;
}

uint16_t alertQ_ToneRecord(uint32_t tone) {
    if (!paramDb_IsLoaded(1)) return PARAM_NO_RECORD;
    const uint16_t record = findTone(paramDb_ReadField(listOptions_toneSet), tone);
    return record != PARAM_NO_RECORD ? record : findTone(0, tone);
}

ToneSequenceRecord* alertQ_BuildToneList(uint32_t tone) {
    const uint16_t record = alertQ_ToneRecord(tone);
    if (record == PARAM_NO_RECORD) return nullptr;
    const uint32_t count = paramDb_ReadField(alertTone_patterns, record);
    const uint32_t first = paramDb_ReadField(alertTone_firstPattern, record);
    if (count == 0 || first + count > paramDb_RecordCount(table_tonePattern)) return nullptr;
    if (!takesTime(first, count)) return nullptr;
    auto* list = static_cast<ToneSequenceRecord*>(osHeap_Calloc(count, sizeof(ToneSequenceRecord)));
    for (uint32_t i = 0; i < count; i++) {
        const auto pattern = static_cast<uint16_t>(first + i);
        list[i] = {.pattern = static_cast<uint16_t>(paramDb_ReadField(tonePattern_slots, pattern)),
                   .slots = static_cast<uint8_t>(paramDb_ReadField(tonePattern_slotCount, pattern)),
                   .frequency1 = frequencyOf(tonePattern_frequency, pattern),
                   .frequency2 = frequencyOf(tonePattern_secondFrequency, pattern),
                   .slotMs = static_cast<uint16_t>(paramDb_ReadField(tonePattern_slotMs, pattern)),
                   .following = static_cast<uint8_t>(count - 1 - i)};
    }
    return list;
}

uint32_t alertQ_SlotOf(SpokenSubject subject, uint16_t number, uint16_t detail) {
    const SpokenType* type = typeOf(subject);
    return type ? type->slotOf(number, detail) : 0;
}
