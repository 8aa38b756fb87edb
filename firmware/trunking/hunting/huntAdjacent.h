// The neighbours that sites announce (hunt_): the hunt that tries them first when a site is lost,
// and the store that remembers them over a restart. In the CP task.
#pragma once
#include "trunking/hunting/huntController.h"
#include "trunking/hunting/huntList.h"

void hunt_StartAdjacentHunt();
void hunt_OnAdjacentReport(const HuntReport& report);
void hunt_ContinueAdjacentHunt();
void hunt_StopAdjacentHunt();

// --- Each system has an equal share of 200 sites, each site room for 20 neighbours. Nothing is
// ever forgotten, and what has no room is not learned.

struct HuntSite {
    uint16_t system;
    uint16_t controlChannel;
    TrunkMode mode;
};

void hunt_LoadLearnedChannels();
// An info that is 0 leaves the stored one.
void hunt_LearnAdjacentChannel(HuntSite site, uint8_t siteInfo, HuntNeighbour neighbour);
uint8_t hunt_LearnedSiteInfo(HuntSite site);
uint8_t hunt_QueryLearnedAdjacent(HuntSite site, std::span<HuntNeighbour> neighbours);  // how many
void hunt_QueryLearnedChannels(HuntSite site);  // puts them into the list, as if just announced
