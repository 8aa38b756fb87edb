#include "trunking/dialling/trunkNames.h"

#include <cstring>
#include <string_view>

#include "pers/directory/dirLookup.h"
#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dialling.h"
#include "settings/trunkGroups.h"
#include "trunking/calls/callRecord.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"

namespace {

// The codes with which a stored number may ask for such a call.
using CallCodes = BoundedList<const char*, 3>;
CallCodes codesFor(uint16_t flags, std::string_view dialled) {
    constexpr const char* priorities[] = {nullptr, "*83*", "*82*", "*81*"};
    if (dialled == "*9#" || flags & TRUNK_CALL_EMERGENCY) return {{"*9*", "*9*1*"}, 2};
    const unsigned priority = (flags & TRUNK_CALL_KIND) / TRUNK_CALL_PRIORITY;
    if (priority != 0) return {{priorities[priority], "*8*", "*8*1*"}, 3};
    if (flags & TRUNK_CALL_BROADCAST) return {{"*11*"}, 1};
    if (flags & TRUNK_CALL_GROUP) return {{"*1*"}, 1};
    return {};
}

bool lookUpWithCodes(const CallCodes& codes, const char* digits, std::span<char> name) {
    return digits[0] != '\0' && std::ranges::any_of(codes, [&](const char* code) {
               char text[TRUNK_TEXT_SIZE];
               baseLib_Snprintf(text, sizeof text, "%s%s", code, digits);
               return trkName_LookupDialString(text, name);
           });
}

// A stored number may name the party with prefix and fleet. Plain numbers have only one form, and
// the same digits may be a group's and a unit's.
bool nameOfStoredNumber(const TrunkNameQuery& party, const char* dialled, std::span<char> name) {
    const bool isGroup = party.flags & TRUNK_CALL_GROUP;
    const bool isPlain = tcfg_GetSystemKind() == DIAL_PLAN_DIRECT24;
    char complete[36] = "";
    if (!isPlain) {
        dialPlan_FormatAddress(party.address.prefix, party.address.ident, false, {}, !isGroup,
                               complete);
        *std::remove(complete, complete + strlen(complete), '-') = '\0';
    }
    const CallCodes codes = codesFor(party.flags, dialled);
    if (lookUpWithCodes(codes, party.digits, name) || lookUpWithCodes(codes, complete, name))
        return true;
    if (isPlain && isGroup) return false;
    return trkName_LookupDialString(dialled, name) ||
           trkName_LookupDialString(party.digits, name) || trkName_LookupDialString(complete, name);
}

void findPair(const TrunkNameQuery& party, TrunkChoice* choice) {
    if (trkDir_InRangeB(choice->group)) return;
    const bool individual = !(party.flags & TRUNK_CALL_GROUP);
    TrkPair pair;
    if (!trkScan_FindByRange(SELECTION_POSITION_NONE, party.address, individual, &pair)) {
        pair = trkScan_PairForAddress(party.address.prefix, party.address.ident, individual);
    }
    choice->zone = pair.zone;
    choice->group = pair.group;
}

}  // namespace

bool trkName_ForAddress(const TrunkNameQuery& party, const char* dialled, TrunkChoice* choice,
                        std::span<char> name) {
    TrunkChoice unasked{};
    if (!choice) choice = &unasked;
    const TrunkAddressParts& address = party.address;
    const bool individual = !(party.flags & TRUNK_CALL_GROUP);

    name[0] = '\0';
    if (!individual && trkScan_CachedName(address, name)) return true;
    if (dirLookup_NameForAddress({address.prefix, address.ident, individual, party.flags},
                                 {.withGroup = party.withTeam}, &choice->positionWord, name)) {
        return true;
    }
    findPair(party, choice);
    if (nameOfStoredNumber(party, dialled, name) ||
        trkName_ForPair(choice->zone, choice->group, name)) {
        return true;
    }
    if (address.ident != 0)
        dialPlan_FormatOwnFleetAddress(address.prefix, address.ident, individual, name);
    return name[0] != '\0';
}

bool trkName_LookupDialString(const char* dialled, std::span<char> name) {
    uint16_t record;
    if (dialled[0] == '\0' || !callMgr_FindAbbreviated(dialled, &record)) return false;
    if (const uint16_t item = paramDb_ReadField(storedNumber_name, record); item != 0) {
        dbList_NameOf(item, name);
    } else {
        baseLib_U32ToDecimalString(paramDb_ReadField(storedNumber_code, record), name.data(),
                                   name.size());
    }
    return true;
}

bool trkName_ForPair(uint16_t zone, uint16_t group, std::span<char> name) {
    if (!trkDir_InRangeA(zone) || !trkDir_InRangeB(group)) return false;
    char groupName[33];
    trkDir_NameB(zone, group, groupName);
    name[0] = '\0';
    if (trkDir_HasMultipleA()) {
        trkDir_NameA(zone, name);
        baseLib_StrlcatUtf8(name.data(), "\n", name.size());
    }
    baseLib_StrlcatUtf8(name.data(), groupName, name.size());
    return true;
}
