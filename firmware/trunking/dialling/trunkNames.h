// The name that is shown for a party on a trunked system (trkName_). In the task PERS.
#pragma once
#include <span>

#include "pers/interface/trunkMessages.h"

struct TrunkNameQuery {
    TrunkAddressParts address;
    uint16_t flags;           // TrunkCallFlags
    const char* digits = "";  // the party's number
    bool withTeam;            // as the user's directory may show it, on a second line
};
// From the first that knows the party: the groups that the system has named, the directories of
// contacts, the stored numbers, the talk-group directory. The choice may be null; what it lacks is
// filled in. False, with an empty text: there is no name.
bool trkName_ForAddress(const TrunkNameQuery& party, const char* dialled, TrunkChoice* choice,
                        std::span<char> name);
inline bool trkName_ForAddressDefault(const TrunkNameQuery& party, TrunkChoice* choice,
                                      std::span<char> name) {
    return trkName_ForAddress(party, "", choice, name);
}

// Of a stored number.
bool trkName_LookupDialString(const char* dialled, std::span<char> name);
// The group's name, under that of its zone where there are several.
bool trkName_ForPair(uint16_t zone, uint16_t group, std::span<char> name);
