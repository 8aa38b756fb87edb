// The members of the scan list that runs (convScanList_), and what the user changes in the stored
// lists. A channel is a record of table channelEntry here. In the CP task, unless said.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "cp/task/cpEvents.h"
#include "storage/config/channelNumbers.h"

constexpr ChannelEntry SCAN_NO_CHANNEL = ENTRY_NONE;
constexpr size_t SCAN_MOST_MEMBERS = 100;
constexpr size_t VOTE_MOST_MEMBERS = 50;

struct ScanEntryRef {
    ChannelEntry channel = SCAN_NO_CHANNEL;
    bool votes = false;  // it is a member of a voting list within the scan list
    uint16_t list = 0xFFFF;

    bool exists() const { return channel != SCAN_NO_CHANNEL; }
    bool operator==(const ScanEntryRef&) const = default;
};
// None for a channel that doesn't exist or is damaged.
ScanEntryRef convScanList_Entry(uint16_t list, ChannelEntry channel);

// The usable channels of a list's ring, and how many they are. None at all when there is no room
// for them or the ring is broken.
size_t convScanList_ReadRing(uint16_t list, std::span<ScanEntryRef> members);

// --- The list that runs: the priority channels, the ring, perhaps the user's channel

size_t convScanList_Build(uint16_t list, ChannelEntry selected);  // how many there are to scan
void convScanList_Drop();

// Two walks; behind its last member each gives none.
ScanEntryRef convScanList_FirstPriority();
ScanEntryRef convScanList_NextPriority();
ScanEntryRef convScanList_FirstEntry();
ScanEntryRef convScanList_NextEntry();
ScanEntryRef convScanList_EntryAt();  // where the walk stands; none if that has been removed

ScanEntryRef convScanList_Find(ChannelEntry channel);
void convScanList_SetSelected(ChannelEntry channel);
ScanEntryRef convScanList_SelectedChannel();
size_t convScanList_Remove(ChannelEntry channel);  // until the next start; how often it stood there
size_t convScanList_DistinctCount();
size_t convScanList_PriorityCount();
bool convScanList_Contains(ChannelEntry channel);

struct ScanRoles {  // a channel may have several
    bool priority1;
    bool priority2;
    bool selected;
};
ScanRoles convScanList_Classify(ChannelEntry channel);

// --- The stored lists

uint16_t convScanList_FewestMembers(uint16_t list);  // with so many left, none can be removed

struct ScanListEdit {
    uint16_t list;
    ChannelEntry channel;
    uint32_t operation;             // a ScanEditOperation
    void (*done)(uint32_t result);  // a ScanEditResult; in the CP task
};
void convScanList_PostEdit(const ScanListEdit& edit);  // any task
