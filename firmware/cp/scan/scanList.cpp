#include "cp/scan/scanList.h"

#include <algorithm>

#include "cp/channel/channelCheck.h"
#include "cp/channel/convChan.h"
#include "settings/channels.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t NO_PLACE = SIZE_MAX;

constinit struct {
    ScanEntryRef entries[SCAN_MOST_MEMBERS + 1];  // the user's channel stands behind the ring
    uint16_t list;
    size_t count;  // of those that are scanned
    size_t priorities;
    size_t priority1 = NO_PLACE;
    size_t priority2 = NO_PLACE;
    size_t followsSelected = NO_PLACE;  // the priority channel that is the user's
    size_t selected;

    size_t priorityCursor;
    size_t cursor;
} self{};

std::span<ScanEntryRef> scanned() { return {self.entries, self.count}; }

// False: the ring doesn't close, or the visitor has had enough.
template <class Visitor>
bool walkRing(uint16_t list, Visitor visit) {
    const uint16_t records = paramDb_RecordCount(table_scanMember);
    const uint16_t first = paramDb_ReadField(scanList_firstMember, list);
    if (first == 0) return true;
    uint16_t member = first;
    for (uint16_t steps = 0; steps < records && member != 0 && member < records; steps++) {
        const uint16_t value = paramDb_ReadField(scanMember_entry, member);
        if (!visit(value, paramDb_ReadField(scanMember_isList, member) != 0)) return false;
        member = paramDb_ReadField(scanMember_next, member);
        if (member == first) return true;
    }
    return false;
}

struct Gathering {
    std::span<ScanEntryRef> room;
    size_t count;

    bool add(const ScanEntryRef& entry) {
        if (!entry.exists()) return true;
        if (count == room.size()) return false;
        room[count++] = entry;
        return true;
    }
};

// A list within the list. It is voted over only where a vote could start.
bool gatherInner(Gathering& members, uint16_t outer, uint16_t inner) {
    uint16_t listKind;
    if (!dbGet_FindScanListKind(inner, &listKind)) return true;
    const size_t before = members.count;
    const bool isWhole = walkRing(inner, [&](uint16_t value, bool isList) {
        return isList || members.add(convScanList_Entry(outer, ChannelEntry{value}));
    });
    const auto added = members.room.subspan(before, members.count - before);
    if (listKind == SCAN_LIST_KIND_VOTE && added.size() >= 2 && added.size() <= VOTE_MOST_MEMBERS) {
        for (ScanEntryRef& entry : added) entry = {entry.channel, true, inner};
    }
    return isWhole;
}

bool gather(Gathering& members, uint16_t list) {
    return walkRing(list, [&](uint16_t value, bool isList) {
        if (isList) return gatherInner(members, list, value);
        return members.add(convScanList_Entry(list, ChannelEntry{value}));
    });
}

// Gives its place.
size_t addPriority(ParamField kindField, ParamField channelField, const ScanEntryRef& selected) {
    const uint32_t priorityKind = paramDb_ReadField(kindField, self.list);
    if (priorityKind == SCAN_LIST_PRIORITY1_NONE) return NO_PLACE;
    const size_t place = self.priorities++;
    if (priorityKind == SCAN_LIST_PRIORITY1_SELECTED) {
        self.entries[place] = selected;
        self.followsSelected = std::min(self.followsSelected, place);
    } else {
        self.entries[place] =
            convScanList_Entry(self.list, ChannelEntry(paramDb_ReadField(channelField, self.list)));
    }
    return place;
}

ScanEntryRef walk(size_t* cursor, size_t from, size_t end) {
    for (size_t place = from; place < end; place++) {
        if (!self.entries[place].exists()) continue;
        *cursor = place;
        return self.entries[place];
    }
    return {};
}

bool holds(size_t place, ChannelEntry channel) {
    return place < self.count && self.entries[place].channel == channel;
}

}  // namespace

ScanEntryRef convScanList_Entry(uint16_t list, ChannelEntry channel) {
    const bool exists = channel != 0 && channel < paramDb_RecordCount(table_channelEntry);
    if (!exists || !convChan_IsUsable(dbGet_ChannelOfEntry(channel))) return {};
    const bool receives = paramDb_ReadField(channel_receiveHz, dbGet_ChannelOfEntry(channel)) != 0;
    return receives ? ScanEntryRef{.channel = channel, .list = list} : ScanEntryRef{};
}

size_t convScanList_ReadRing(uint16_t list, std::span<ScanEntryRef> members) {
    Gathering ring{members};
    return gather(ring, list) ? ring.count : 0;
}

size_t convScanList_Build(uint16_t list, ChannelEntry selected) {
    convChan_EmptyCache();
    convScanList_Drop();
    self.list = list;
    const ScanEntryRef user = convScanList_Entry(list, selected);
    self.priority1 = addPriority(scanList_priority1, scanList_priorityChannel1, user);
    self.priority2 = addPriority(scanList_priority2, scanList_priorityChannel2, user);

    const size_t included = paramDb_ReadField(scanList_withSelected, list);
    Gathering members{{self.entries, SCAN_MOST_MEMBERS - included}, self.priorities};
    if (!gather(members, list)) return 0;
    self.selected = members.count;
    self.entries[self.selected] = user;
    self.count = members.count + included;
    return std::ranges::count_if(scanned(), &ScanEntryRef::exists);
}

void convScanList_Drop() { self = {}; }

ScanEntryRef convScanList_FirstPriority() { return walk(&self.priorityCursor, 0, self.priorities); }
ScanEntryRef convScanList_NextPriority() {
    return walk(&self.priorityCursor, self.priorityCursor + 1, self.priorities);
}
ScanEntryRef convScanList_FirstEntry() { return walk(&self.cursor, 0, self.count); }
ScanEntryRef convScanList_NextEntry() { return walk(&self.cursor, self.cursor + 1, self.count); }
ScanEntryRef convScanList_EntryAt() { return self.entries[self.cursor]; }

ScanEntryRef convScanList_Find(ChannelEntry channel) {
    const auto entries = scanned();
    const auto found = std::ranges::find(entries, channel, &ScanEntryRef::channel);
    return found == entries.end() ? ScanEntryRef{} : *found;
}

void convScanList_SetSelected(ChannelEntry channel) {
    const ScanEntryRef user = convScanList_Entry(self.list, channel);
    self.entries[self.selected] = user;
    if (self.followsSelected != NO_PLACE) self.entries[self.followsSelected] = user;
}
ScanEntryRef convScanList_SelectedChannel() { return self.entries[self.selected]; }

size_t convScanList_Remove(ChannelEntry channel) {
    size_t removed = 0;
    for (ScanEntryRef& entry : scanned().first(self.selected)) {
        if (entry.channel != channel) continue;
        entry = {};
        removed++;
    }
    return removed;
}

size_t convScanList_DistinctCount() {
    const auto entries = scanned();
    return std::ranges::count_if(entries, [&](const ScanEntryRef& entry) {
        return entry.exists() &&
               &*std::ranges::find(entries, entry.channel, &ScanEntryRef::channel) == &entry;
    });
}

size_t convScanList_PriorityCount() { return self.priorities; }
bool convScanList_Contains(ChannelEntry channel) { return convScanList_Find(channel).exists(); }

ScanRoles convScanList_Classify(ChannelEntry channel) {
    return {.priority1 = holds(self.priority1, channel),
            .priority2 = holds(self.priority2, channel),
            .selected = holds(self.selected, channel)};
}
