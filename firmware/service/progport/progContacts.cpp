#include "service/progport/progContacts.h"

#include <algorithm>
#include <span>

#include "platform/BaseLibrary/checksum.h"
#include "service/progport/progMemory.h"
#include "service/progport/progValue.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

namespace {

template <class Test>
uint16_t find(const LbmVersion* version, ParamField table, Test test) {
    const uint16_t count = paramDb_RecordCount(version, table);
    for (uint16_t record = 0; record < count; record++) {
        if (test(record)) return record;
    }
    return PARAM_NO_RECORD;
}

// --- A contact names a channel or a scan list by its zone and its number there.

struct PlaceTable {
    ParamField table, zone, number, name;
    // Tells a new name from another place.
    ProgValue (*content)(const LbmVersion* version, uint16_t place);
};
constexpr PlaceTable channels{table_channelEntry, channelEntry_zone, channelEntry_number,
                              channelEntry_name, [](const LbmVersion* version, uint16_t entry) {
                                  const ProgValue channel(version, channelEntry_channel, entry);
                                  return ProgValue(version, channel_receiveHz, channel.number());
                              }};
constexpr PlaceTable scanLists{table_scanList, scanList_zone, scanList_number, scanList_name,
                               [](const LbmVersion* version, uint16_t list) {
                                   return ProgValue(version, scanList_listId, list);
                               }};

uint16_t placeAt(const LbmVersion* version, const PlaceTable& places, uint16_t zone,
                 uint16_t number) {
    return find(version, places.table, [&](uint16_t record) {
        return ProgValue(version, places.zone, record).number() == zone &&
               ProgValue(version, places.number, record).number() == number;
    });
}

// --- And a trunked system by its number.

uint16_t systemOf(const LbmVersion* version, uint16_t number) {
    return find(version, table_system, [&](uint16_t record) {
        return ProgValue(version, system_number, record).number() == number;
    });
}

// The first network that is accepted there.
ProgValue networkOf(const LbmVersion* version, ParamField system, ParamField network,
                    uint16_t number) {
    const uint16_t first = find(version, ParamField{system | 0xFFu}, [&](uint16_t record) {
        return ProgValue(version, system, record).number() == number;
    });
    return {version, network, first};
}

// --- Where a contact leads

struct Lead {
    uint16_t system;
    uint16_t zone;  // 0: to no place
    uint16_t number;

    Lead(const LbmVersion* version, uint16_t contact)
        : system(ProgValue(version, userTrunk_system, contact).number()),
          zone(ProgValue(version, userAddress_zone, contact).number()),
          number(ProgValue(version, userAddress_number, contact).number()) {}
};

struct Follower {
    const LbmVersion* before;
    const LbmVersion* after;

    void followPlace(Lead& lead, const PlaceTable& places) const {
        const uint16_t old = placeAt(before, places, lead.zone, lead.number);
        if (old == PARAM_NO_RECORD) return;
        const ProgValue name = progValue_Name(before, places.name, old);
        const ProgValue zoneName = progValue_Name(before, places.zone, old);
        const auto isSame = [&](uint16_t record) {
            return progValue_Name(after, places.name, record) == name &&
                   progValue_Name(after, places.zone, record) == zoneName;
        };
        const uint16_t now = placeAt(after, places, lead.zone, lead.number);
        if (now != PARAM_NO_RECORD && isSame(now)) return;
        const uint16_t moved = find(after, places.table, isSame);
        if (moved != PARAM_NO_RECORD) {
            lead.zone = ProgValue(after, places.zone, moved).number();
            lead.number = ProgValue(after, places.number, moved).number();
            return;
        }
        const bool isRenamed =
            now != PARAM_NO_RECORD && places.content(before, old) == places.content(after, now);
        if (!isRenamed) lead.zone = 0;
    }

    bool isSystemRenamed(uint16_t number) const {
        const auto isSame = [&](ParamField system, ParamField network) {
            return networkOf(before, system, network, number) ==
                   networkOf(after, system, network, number);
        };
        return ProgValue(before, system_type, systemOf(before, number)) ==
                   ProgValue(after, system_type, systemOf(after, number)) &&
               isSame(dmrNetwork_system, dmrNetwork_network) &&
               isSame(mptNetwork_system, mptNetwork_network);
    }
    // The number of the contact's system now. In another one it may be somebody else's.
    uint16_t systemNow(uint16_t number) const {
        const uint16_t old = systemOf(before, number);
        if (old == PARAM_NO_RECORD) return SYSTEM_NONE;
        const ProgValue name = progValue_Name(before, system_name, old);
        const uint16_t now = find(after, table_system, [&](uint16_t record) {
            return progValue_Name(after, system_name, record) == name;
        });
        if (now != PARAM_NO_RECORD) return ProgValue(after, system_number, now).number();
        return isSystemRenamed(number) ? number : SYSTEM_NONE;
    }

    // Where a contact of the settings of before leads in the others.
    Lead follow(uint16_t contact) const {
        Lead lead(before, contact);
        if (ProgValue(before, userTrunk_kind, contact).number() != ENTRY_TRUNK_KIND_NONE) {
            lead.system = systemNow(lead.system);
        }
        const uint16_t kind = ProgValue(before, userAddress_kind, contact).number();
        if (kind == ENTRY_ADDRESS_KIND_CHANNEL) followPlace(lead, channels);
        if (kind == ENTRY_ADDRESS_KIND_SCAN_LIST) followPlace(lead, scanLists);
        return lead;
    }

    bool hasOther(ParamField field, uint16_t contact) const {
        return ProgValue(before, field, contact) != ProgValue(after, field, contact);
    }
};

// --- Writing, in a copy whose steps end with a callback

struct Writer {
    ParamDbEditSession* edit;
    ParamEditCallback callback;
    uintptr_t argument;

    explicit Writer(ParamDbEditSession* session) : edit(session) {
        paramDb_TakeEditCallback(edit, &callback, &argument);
    }
    ~Writer() { paramDb_SetEditCallback(edit, callback, argument); }
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    bool set(ParamField field, uint16_t contact, uint16_t value) const {
        paramDb_WriteField(edit, field, contact, 0, value);
        return paramDb_WaitEdit(edit) == 0;
    }
    bool setPlace(uint16_t contact, const Lead& lead) const {
        return set(userAddress_zone, contact, lead.zone) &&
               set(userAddress_number, contact, lead.number);
    }
    bool put(ParamField field, uint16_t contact, const ProgValue& value) const {
        paramDb_WriteCount(edit, field, contact, value.count);
        if (paramDb_WaitEdit(edit) != 0) return false;
        paramDb_WriteArray(edit, field, contact, value.count, PARAM_LONGS, value.elements);
        return paramDb_WaitEdit(edit) == 0;
    }
};

// What the new settings themselves say of a contact holds.
bool keep(const Follower& settings, const Writer& writer, uint16_t contact) {
    const Lead old(settings.before, contact), now = settings.follow(contact);
    if (now.system != old.system && !settings.hasOther(userTrunk_system, contact) &&
        !writer.set(userTrunk_system, contact, now.system)) {
        return false;
    }
    for (const ParamField field : {userAddress_kind, userAddress_zone, userAddress_number}) {
        if (settings.hasOther(field, contact)) return true;
    }
    return (now.zone == old.zone && now.number == old.number) || writer.setPlace(contact, now);
}

// --- What its user changes in the radio

constexpr ParamField contactTables[] = {table_userEntry, table_userTrunk, table_userAddress,
                                        table_userCode};

// Until visit says false.
template <class Visit>
bool eachField(const LbmVersion* version, std::span<const ParamField> tables, Visit visit) {
    for (const ParamField table : tables) {
        ParamTableInfo info;
        if (!paramDb_TableInfo(version, static_cast<uint8_t>(table >> 8), &info)) continue;
        for (uint32_t field = 0; field < info.fieldCount; field++) {
            if (!visit(static_cast<ParamField>((table & ~0xFFu) | field))) return false;
        }
    }
    return true;
}

uint32_t addToMark(uint32_t mark, const ProgValue& value) {
    return baseLib_Crc32Update(value.elements, value.count * sizeof *value.elements, mark);
}

uint32_t markOf(const LbmVersion* settings, uint16_t contact) {
    uint32_t mark = 0;
    eachField(settings, contactTables, [&](ParamField field) {
        mark = addToMark(mark, {settings, field, contact});
        return true;
    });
    return mark;
}

// Members of scan lists, and tones of channels.
template <class Visit>
bool eachListValue(const LbmVersion* version, Visit visit) {
    constexpr ParamField tables[] = {table_scanList, table_scanMember};
    constexpr ParamField tones[] = {channel_transmitToneKind, channel_transmitTone,
                                    channel_receiveToneKind, channel_receiveTone};
    const auto visitRecords = [&](ParamField field) {
        const uint16_t records = paramDb_RecordCount(version, ParamField{field | 0xFFu});
        for (uint16_t record = 0; record < records; record++) {
            if (!visit(field, record)) return false;
        }
        return true;
    };
    return eachField(version, tables, visitRecords) && std::ranges::all_of(tones, visitRecords);
}

// With the channels and tones that they name by number.
uint32_t markOfLists(const LbmVersion* settings) {
    uint32_t mark = 0;
    const auto add = [&](ParamField field, uint16_t record) {
        mark = addToMark(mark, {settings, field, record});
        return true;
    };
    eachListValue(settings, add);
    for (uint16_t tone = 0; tone < paramDb_RecordCount(settings, table_ctcssTone); tone++)
        add(ctcssTone_tone, tone);
    for (uint16_t code = 0; code < paramDb_RecordCount(settings, table_dcsCode); code++)
        add(dcsCode_code, code);
    for (uint16_t entry = 0; entry < paramDb_RecordCount(settings, table_channelEntry); entry++) {
        add(channelEntry_channel, entry);
        mark = addToMark(mark, progValue_Name(settings, channelEntry_name, entry));
    }
    return mark;
}

void markUserSettings(const LbmVersion* settings, OtapUserMarks* marks) {
    for (uint16_t contact = 0; contact < marks->contacts.size(); contact++) {
        marks->contacts[contact] = markOf(settings, contact);
    }
    marks->lists = markOfLists(settings);
}

// Where the update has left them as they were, they stay as its user has made them since.
bool takeListsBack(uint32_t mark, const LbmVersion* present, const Writer& writer) {
    const LbmVersion* former = paramDb_EditHandle(writer.edit);
    if (markOfLists(former) != mark) return true;
    return eachListValue(present, [&](ParamField field, uint16_t record) {
        const ProgValue value(present, field, record);
        return value == ProgValue(former, field, record) || writer.put(field, record, value);
    });
}

bool takeContactsBack(const OtapUserMarks& marks, const LbmVersion* present, const Writer& writer) {
    const LbmVersion* former = paramDb_EditHandle(writer.edit);
    const auto count =
        std::min<size_t>(paramDb_RecordCount(former, table_userEntry), marks.contacts.size());
    for (uint16_t contact = 0; contact < count; contact++) {
        if (markOf(present, contact) == marks.contacts[contact]) continue;
        const Lead lead = Follower{present, former}.follow(contact);
        const auto put = [&](ParamField field) {
            return !paramDb_HasRecordField(present, field, contact) ||
                   writer.put(field, contact, {present, field, contact});
        };
        if (!eachField(present, contactTables, put) ||
            !writer.set(userTrunk_system, contact, lead.system) ||
            !writer.setPlace(contact, lead)) {
            return false;
        }
    }
    return true;
}

// Settings that were to move him have come, and go with the rest of an update that has failed.
void leaveOnChannel(ParamDbEditSession* edit) {
    Be16 channel;
    if (persStore_ReadItem(PERS_ITEM_FORMER_USER_CHANNEL, &channel, sizeof channel))
        jointChange_Write(edit, PERS_ITEM_USER_CHANNEL, &channel);
}

bool takeUserSettingsBack(const OtapUserMarks* marks, const LbmVersion* present,
                          ParamDbEditSession* edit) {
    const Writer writer(edit);
    if (marks != nullptr && (!takeListsBack(marks->lists, present, writer) ||
                             !takeContactsBack(*marks, present, writer))) {
        return false;
    }
    progPort_EndChoices(present, edit);
    if (marks == nullptr) leaveOnChannel(edit);
    return true;
}

}  // namespace

bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit) {
    if (before == nullptr) return true;
    const Writer writer(edit);
    const Follower settings{before, paramDb_EditHandle(edit)};
    const uint16_t count = paramDb_RecordCount(before, table_userAddress);
    for (uint16_t contact = 0; contact < count; contact++) {
        if (!keep(settings, writer, contact)) return false;
    }
    return true;
}

const OtapContactsOps progPort_contactsOps = {.mark = markUserSettings,
                                              .takeBack = takeUserSettingsBack};
