#include "service/progport/progContacts.h"

#include "service/progport/progValue.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"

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

struct Follower {
    const LbmVersion* before;
    const LbmVersion* after;
    ParamDbEditSession* edit;

    bool isChanged(ParamField field, uint16_t contact) const {  // by the new settings
        return ProgValue(before, field, contact) != ProgValue(after, field, contact);
    }
    bool set(ParamField field, uint16_t contact, uint16_t value) const {
        paramDb_WriteField(edit, field, contact, 0, value);
        return paramDb_WaitEdit(edit) == 0;
    }

    bool leadTo(uint16_t contact, const PlaceTable& places) const {
        const uint16_t zone = ProgValue(before, userAddress_zone, contact).number();
        const uint16_t number = ProgValue(before, userAddress_number, contact).number();
        const uint16_t old = placeAt(before, places, zone, number);
        if (old == PARAM_NO_RECORD) return true;
        const ProgValue name = progValue_Name(before, places.name, old);
        const ProgValue zoneName = progValue_Name(before, places.zone, old);
        const auto isSame = [&](uint16_t record) {
            return progValue_Name(after, places.name, record) == name &&
                   progValue_Name(after, places.zone, record) == zoneName;
        };
        const uint16_t now = placeAt(after, places, zone, number);
        if (now != PARAM_NO_RECORD && isSame(now)) return true;
        const uint16_t moved = find(after, places.table, isSame);
        if (moved != PARAM_NO_RECORD) {
            return set(userAddress_zone, contact, ProgValue(after, places.zone, moved).number()) &&
                   set(userAddress_number, contact,
                       ProgValue(after, places.number, moved).number());
        }
        const bool isRenamed =
            now != PARAM_NO_RECORD && places.content(before, old) == places.content(after, now);
        return isRenamed || set(userAddress_zone, contact, 0);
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
    bool stayInSystem(uint16_t contact) const {
        if (ProgValue(before, userTrunk_kind, contact).number() == ENTRY_TRUNK_KIND_NONE)
            return true;
        const uint16_t number = ProgValue(before, userTrunk_system, contact).number();
        const uint16_t now = systemNow(number);
        return now == number || set(userTrunk_system, contact, now);
    }

    bool follow(uint16_t contact) const {
        if (!isChanged(userTrunk_system, contact) && !stayInSystem(contact)) return false;
        for (const ParamField field : {userAddress_kind, userAddress_zone, userAddress_number}) {
            if (isChanged(field, contact)) return true;
        }
        const uint16_t kind = ProgValue(before, userAddress_kind, contact).number();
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
    const Follower follower{before, paramDb_EditHandle(edit), edit};
    const uint16_t count = paramDb_RecordCount(before, table_userAddress);
    bool isKept = true;
    for (uint16_t contact = 0; contact < count && isKept; contact++) {
        isKept = follower.follow(contact);
    }
    paramDb_SetEditCallback(edit, callback, argument);
    return isKept;
}
