#include "cp/channel/signallingOverrides.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/persStore.h"

namespace {

constexpr size_t ENTRIES = 10;
constexpr uint16_t FREE = 0xFFFF;

struct StoredEntry {
    Be16 channel;
    Be16 txType;
    Be16 txCode;
    Be16 rxType;
    Be16 rxCode;
};
static_assert(sizeof(StoredEntry[ENTRIES]) == 100);

constinit struct { StoredEntry entries[ENTRIES]; } self{};

StoredEntry* find(RadioChannel channel) {
    const auto end = std::end(self.entries);
    const auto found = std::find_if(std::begin(self.entries), end, [channel](const auto& entry) {
        return entry.channel == channel;
    });
    return found == end ? nullptr : found;
}

void save() {
    if (!persStore_BeginWrite()) return;  // no store: it holds until the radio is switched off
    persStore_WriteItem(PERS_ITEM_SIGNALLING_OVERRIDES, self.entries, sizeof self.entries);
    persStore_EndWrite();
}

}  // namespace

void convChan_LoadOverrides() {
    persStore_ReadItem(PERS_ITEM_SIGNALLING_OVERRIDES, self.entries, sizeof self.entries);
}

bool convChan_FindOverride(RadioChannel channel, SignallingOverride* found) {
    const StoredEntry* entry = channel == FREE ? nullptr : find(channel);
    if (!entry) return false;
    if (found) *found = {channel, entry->txType, entry->txCode, entry->rxType, entry->rxCode};
    return true;
}

bool convChan_StoreOverride(const SignallingOverride& entry) {
    StoredEntry* place = find(entry.channel);
    if (!place) place = find(FREE);
    if (!place) return false;
    *place = {entry.channel.record, entry.txType, entry.txCode, entry.rxType, entry.rxCode};
    save();
    return true;
}

bool convChan_RemoveOverride(RadioChannel channel) {
    StoredEntry* entry = channel == FREE ? nullptr : find(channel);
    if (!entry) return false;
    entry->channel = FREE;
    save();
    return true;
}

void convChan_ResetOverrides() {
    if (!persStore_BeginWrite()) return;
    persStore_InvalidateItem(PERS_ITEM_SIGNALLING_OVERRIDES);
    persStore_EndWrite();
}
