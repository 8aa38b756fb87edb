// For tests of talk groups: what a trunked radio follows and shows, and pages with more groups.
#pragma once
#include <gtest/gtest.h>

#include <set>

#include "sim/testing/dataTerminal.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/groups/groupLists.h"
#include "trunking/system/huntFlags.h"

// Records of the default pages.
constexpr uint16_t SIM_ZONE_CITY = 2, SIM_ZONE_COUNTRY = 3;
enum : uint16_t { SIM_GROUP_101 = 1, SIM_GROUP_102, SIM_GROUP_103, SIM_UNIT_2002, SIM_UNIT_2003 };
enum : uint16_t { SIM_GROUP_6000 = 6, SIM_GROUP_6001, SIM_GROUP_6002 };

inline Personality sim_TrunkedPages(SimSystem system) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, system);
    return pages;
}

// The idents that the signalling listens to: "101 102".
inline std::string sim_Followed() {
    const HuntListedAddress* groups;
    const size_t count = hunt_GetAddressList(&groups);
    std::set<uint16_t> idents;
    for (const HuntListedAddress& group : std::span(groups, count)) {
        idents.insert(trunkAddr_Split({group.scheme, group.address}).ident);
    }
    std::string text;
    for (const uint16_t ident : idents) text += (text.empty() ? "" : " ") + std::to_string(ident);
    return text;
}

// As the user interface would.
inline void sim_Select(TrunkSelectRequest request) {
    pers_PostFor(REQUESTER_UI, request);
    sim_RunFor(50);
}
