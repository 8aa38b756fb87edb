#include "pers/records/inboxStore.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_DAMAGED = 301;

PersItem blockItem(const InboxStore& store) {
    return store.isSecond ? PERS_ITEM_RECEIVED_ITEMS_2 : PERS_ITEM_RECEIVED_ITEMS;
}
PersItem poolItem(const InboxStore& store) {
    return store.isSecond ? PERS_ITEM_RECEIVED_TEXTS_2 : PERS_ITEM_RECEIVED_TEXTS;
}

template <size_t Size>
bool isSound(const CountedText<Size>& text) {
    return text.length <= Size;
}

// Counts and places are indexes later on.
bool isSound(const InboxBlock& block, const InboxPool& pool) {
    if (block.count > std::size(block.entries) || block.current >= std::max<int>(block.count, 1) ||
        pool.used == 0 || pool.used > sizeof pool.bytes) {
        return false;
    }
    uint32_t slotsNamed = 0, ordinary = 0, bytes = 1;
    for (const InboxEntry& entry : std::span(block.entries, block.count)) {
        if (entry.kind() > CALL_LOG_ALERT || !isSound(entry.senderName) ||
            !isSound(entry.senderText) || !isSound(entry.label)) {
            return false;
        }
        if (!entry.isText()) {
            ordinary++;
            continue;
        }
        const uint32_t slot = entry.textSlot - 1u;
        if (slot >= INBOX_MOST_TEXTS || (slotsNamed >> slot & 1)) return false;
        slotsNamed |= 1u << slot;
    }
    for (uint32_t i = 0; i < INBOX_MOST_TEXTS; i++) {
        const auto& slot = pool.slots[i];
        if ((slot.offset != 0) != (slotsNamed >> i & 1)) return false;
        if (slot.offset == 0) continue;
        if (slot.offset + slot.length > pool.used) return false;
        bytes += slot.length;
    }
    return ordinary == block.ordinaryCount && ordinary <= INBOX_MOST_ORDINARY && bytes == pool.used;
}

uint8_t storeText(InboxPool& pool, std::string_view text) {
    auto* slot =
        std::ranges::find_if(pool.slots, [](const auto& each) { return each.offset == 0; });
    if (slot == std::end(pool.slots) || pool.used + text.size() > sizeof pool.bytes) {
        sysErr_FatalStop(pool.used, text.size());
    }
    *slot = {pool.used, static_cast<uint16_t>(text.size())};
    text.copy(pool.bytes + pool.used, text.size());
    pool.used = static_cast<uint16_t>(pool.used + text.size());
    return static_cast<uint8_t>(slot - pool.slots + 1);
}

void freeText(InboxPool& pool, uint8_t textSlot) {
    const uint16_t offset = pool.slots[textSlot - 1].offset,
                   length = pool.slots[textSlot - 1].length;
    pool.slots[textSlot - 1] = {};
    memmove(pool.bytes + offset, pool.bytes + offset + length, pool.used - offset - length);
    pool.used = static_cast<uint16_t>(pool.used - length);
    memset(pool.bytes + pool.used, 0, length);
    for (auto& slot : pool.slots) {
        if (slot.offset > offset) slot.offset = static_cast<uint16_t>(slot.offset - length);
    }
}

}  // namespace

bool inboxStore_Load(InboxStore& store) {
    if (!persStore_ReadItem(blockItem(store), &store.block, sizeof store.block) ||
        !persStore_ReadItem(poolItem(store), &store.pool, sizeof store.pool)) {
        return false;
    }
    if (isSound(store.block, store.pool)) return true;
    sysErr_Record(ERROR_DAMAGED, store.pool.used, store.block.count);
    return false;
}

void inboxStore_Save(const InboxStore& store) {
    if (!persStore_BeginWrite()) return;
    persStore_WriteItem(blockItem(store), &store.block, sizeof store.block);
    persStore_WriteItem(poolItem(store), &store.pool, sizeof store.pool);
    persStore_EndWrite();
}

void inboxStore_Empty(InboxStore& store) {
    std::ranges::fill(store.block.entries, InboxEntry{});
    store.block.current = store.block.count = store.block.ordinaryCount = 0;
    store.pool = {.used = 1};
}

std::string_view inboxStore_Text(const InboxStore& store, const InboxEntry& entry) {
    if (!entry.isText()) return {};
    const auto& slot = store.pool.slots[entry.textSlot - 1];
    return {store.pool.bytes + slot.offset, slot.length};
}

size_t inboxStore_FreeTextBytes(const InboxStore& store) {
    return sizeof store.pool.bytes - store.pool.used;
}

void inboxStore_Insert(InboxStore& store, uint8_t index, InboxEntry entry, std::string_view text) {
    InboxBlock& block = store.block;
    if (entry.isText()) {
        entry.textSlot = storeText(store.pool, text);
    } else {
        block.ordinaryCount++;
    }
    block.count++;
    std::shift_right(block.entries + index, block.entries + block.count, 1);
    block.entries[index] = entry;
}

void inboxStore_Erase(InboxStore& store, uint8_t index) {
    InboxBlock& block = store.block;
    if (block.entries[index].isText()) {
        freeText(store.pool, block.entries[index].textSlot);
    } else {
        block.ordinaryCount--;
    }
    std::shift_left(block.entries + index, block.entries + block.count, 1);
    block.entries[--block.count] = {};
}
