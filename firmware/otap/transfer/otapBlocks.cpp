#include "otap/transfer/otapBlocks.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "storage/files/flashFs.h"

namespace {

constexpr int ERROR_NO_SUCH_BLOCK = 1;

struct MapFileHead {  // the words of the map follow
    Be32 sufi;
    Be32 blockCount;
    Be16 blockSize;
    Be32 entityAddress;
    Be32 peerId;
    Be32 mapCount;
    Be32 outstanding;
};
static_assert(sizeof(MapFileHead) == 26);

uint32_t wordsFor(uint32_t blocks) { return (blocks + 31) / 32; }
uint32_t bitOf(uint32_t block) { return 1u << block % 32; }
uint32_t fileSizeOf(const OtapBlockMap& map) {
    return sizeof(MapFileHead) + wordsFor(map.count) * sizeof(Be32);
}

bool has(const OtapBlockMap& map, uint32_t block) {
    if (block >= map.count) sysErr_Record(ERROR_NO_SUCH_BLOCK, block, map.count);
    return block < map.count;
}

}  // namespace

OtapBlockMap otap_NewBlockMap(uint32_t count) {
    void* bits = osHeap_Calloc(std::max(wordsFor(count), 1u), sizeof(uint32_t));
    return {static_cast<uint32_t*>(bits), count, count};
}

OtapBlockMap otap_CloneBlockMap(const OtapBlockMap& map) {
    OtapBlockMap clone = otap_NewBlockMap(map.count);
    std::copy_n(map.bits, wordsFor(map.count), clone.bits);
    clone.outstanding = map.outstanding;
    return clone;
}

void otap_FreeBlockMap(OtapBlockMap* map) {
    osHeap_Free(map->bits);
    *map = {};
}

bool otap_BlockMapTest(const OtapBlockMap& map, uint32_t block) {
    return has(map, block) && (map.bits[block / 32] & bitOf(block)) != 0;
}

void otap_BlockMapSet(OtapBlockMap* map, uint32_t block) {
    if (!has(*map, block) || otap_BlockMapTest(*map, block)) return;
    map->bits[block / 32] |= bitOf(block);
    map->outstanding--;
}

void otap_BlockMapClear(OtapBlockMap* map, uint32_t block) {
    if (!otap_BlockMapTest(*map, block)) return;
    map->bits[block / 32] &= ~bitOf(block);
    map->outstanding++;
}

void otap_MarkAllDone(OtapBlockMap* map) {
    std::fill_n(map->bits, wordsFor(map->count), UINT32_MAX);
    map->outstanding = 0;
}

void otap_MarkHole(OtapBlockMap* map, OtapRange hole) {
    for (uint32_t block = hole.first; block <= hole.last && block < map->count; block++) {
        otap_BlockMapClear(map, block);
    }
}

bool otap_NextHole(const OtapBlockMap& map, uint32_t from, OtapRange* hole) {
    while (from < map.count && otap_BlockMapTest(map, from)) from++;
    if (from >= map.count) return false;
    *hole = {from, from};
    while (hole->last + 1 < map.count && !otap_BlockMapTest(map, hole->last + 1)) hole->last++;
    return true;
}

std::span<uint8_t> otap_WriteTransferMap(const OtapTransfer& transfer) {
    const OtapBlockMap& map = transfer.map;
    auto* head = static_cast<MapFileHead*>(osHeap_Alloc(fileSizeOf(map)));
    *head = {.sufi = transfer.sufi,
             .blockCount = map.count,
             .blockSize = transfer.blockSize,
             .entityAddress = transfer.entityAddress,
             .peerId = transfer.peerId,
             .mapCount = map.count,
             .outstanding = map.outstanding};
    std::copy_n(map.bits, wordsFor(map.count), reinterpret_cast<Be32*>(head + 1));
    return {reinterpret_cast<uint8_t*>(head), fileSizeOf(map)};
}

bool otap_ReadTransferMap(FsFileRecord* file, OtapTransfer* transfer) {
    OtapBlockMap& map = transfer->map;
    if (flashFs_Size(file) != fileSizeOf(map)) return false;
    MapFileHead head;
    flashFs_Read(file, 0, sizeof head, &head);
    if (head.sufi != transfer->sufi || head.blockSize != transfer->blockSize ||
        head.blockCount != map.count || head.mapCount != map.count) {
        return false;
    }
    Be32 word;
    for (uint32_t block = 0; block < map.count; block++) {
        if (block % 32 == 0) flashFs_Read(file, sizeof head + block / 8, sizeof word, &word);
        if (word & bitOf(block)) otap_BlockMapSet(&map, block);
    }
    return true;
}
