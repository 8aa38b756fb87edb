// The channels that scan and vote (scanVote_) watches: what has been measured of each, their ranks,
// and two walks over them (scanWalk_). A place is an index of the list. In the CP task.
#pragma once
#include "cp/scan/chanSweep.h"
#include "cp/scan/scanList.h"
#include "cp/scan/scanRouting.h"
#include "storage/config/channelNumbers.h"

constexpr uint16_t VOTE_NO_PLACE = VOTE_MOST_MEMBERS;

struct ScanListEntry {
    ChannelEntry channel;  // record of table channelEntry
    bool deleted;          // by the user, until the next start
    bool visited;
    bool measured;
    bool signalValid;
    int16_t level = SWEEP_NO_LEVEL;
    uint32_t voteRank;  // 1: the best; 0: none
};

size_t scanVote_BuildList(uint16_t list);  // how many members it has
const ScanListEntry& scanVote_Entry(uint16_t place);
const ScanChannelDescriptor& scanVote_Descriptor(uint16_t place);
const ScanMeasurement& scanVote_Measurement(uint16_t place);
uint16_t scanVote_FindChannel(ChannelEntry channel);
size_t scanVote_UsableCount();
void scanVote_Delete(uint16_t place);

[[nodiscard]] uint32_t scanVote_StartSweep(const SweepParams& params,
                                           const SweepCallbacks& callbacks,
                                           uint16_t leftOut = VOTE_NO_PLACE);

// --- Where the radio is

[[nodiscard]] bool scanVote_TuneToEntry(uint16_t place, const ChannelUsageRecord& usage);
void scanVote_NoteEntered();
void scanVote_NoteLeft();
uint16_t scanVote_Entered();  // VOTE_NO_PLACE: on none of them

// Where a channel has CTCSS or DCS, its squelch is closed a little further each time that noise has
// opened it, and comes back with time.
void scanVote_RaiseDetectSetting(uint16_t place);
void scanVote_RelaxDetectSettings();

// --- The vote

void scanVote_ForgetLevels();
void scanVote_NoteLevel(uint16_t place, bool signalValid, int16_t level);
bool scanVote_IsBest(int16_t level);  // so far
void scanVote_Rank();
uint16_t scanVote_FindRank(uint32_t rank);

// --- Walks

uint16_t scanWalk_Restart();
uint16_t scanWalk_Next();
void scanWalk_ClearVisited();
void scanWalk_BeginVote(uint16_t place);
uint16_t scanWalk_NextVote();  // VOTE_NO_PLACE: all have been measured
