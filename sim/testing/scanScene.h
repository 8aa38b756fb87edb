// For tests of scanning and voting: the default pages' channels and lists, and carriers on them.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "personality/pages.h"
#include "settings/position.h"

enum SceneChannel : uint16_t {  // records of table channelEntry
    SIMPLEX = 1,
    REPEATER,
    WITH_CTCSS,
    WITH_DCS,
    SELECTIVE,
    REGION_A = 8,
    REGION_B,
    REGION_C,
    MDC1200,
};
enum SceneList : uint16_t { LIST_SCAN, LIST_VOTING, LIST_WATCH };  // records of table scanList
constexpr uint16_t SCENE_TONE = 885;                               // of WITH_CTCSS; 0.1 Hz

// Gives the list a new ring. A member above SCENE_INNER_LIST is that list within it.
constexpr uint16_t SCENE_INNER_LIST = 0x8000;
uint16_t scene_SetMembers(Personality& pages, SceneList list, const std::vector<uint16_t>& members);

void scene_SetPriority(Personality& pages, SceneList list, uint16_t channel);  // a fixed one
void scene_StartScan(SceneList list);
void scene_HearInScan(SceneList list, SceneChannel channel);  // somebody there, who has ended

// Receivers on this record of table channel open for the tone burst that each over begins with.
void scene_OpenByToneBurst(Personality& pages, uint32_t channel);

// A contact that channels can call by tones (DTMF), and the call to him as a menu asks for it: 111
// connects, 222 dials, 333 disconnects.
constexpr uint16_t SCENE_TELEPHONE = 3;
void scene_AddStoredCall(Personality& pages);
void scene_SendStoredCall(SceneChannel channel);
// "Call" at this entry of the directory leads to the channel, and sends the operation of that kind.
void scene_CallFromContacts(Personality& pages, uint16_t entry, uint16_t channel,
                            ParamPresetSends sends, uint32_t operation);

// Somebody transmits where the channel receives; one on each.
void scene_Carrier(SceneChannel channel, int dbm = -80, uint16_t tone = 0);
void scene_Silence(SceneChannel channel);

// The channel's name, or "nothing".
std::string scene_Heard();
std::string scene_Transmits();

// One of a fleet has called for help, and is on air there when his radio loses its supply for a
// moment. Then it goes on there.
void scene_GoesOnCalling(const char* channel, uint32_t losesSupplyMs,
                         const std::function<void()>& callForHelp);
