// A file travels as numbered blocks. Both ends keep a bit for each: received or sent, or still
// outstanding. In FS_CLIENT.
#pragma once
#include <cstdint>
#include <span>

struct FsFileRecord;

struct OtapRange {  // of blocks, both included
    uint32_t first;
    uint32_t last;
    bool operator==(const OtapRange&) const = default;
};

struct OtapBlockMap {
    uint32_t* bits;  // from osHeap_; 1: done
    uint32_t count;
    uint32_t outstanding;
};
OtapBlockMap otap_NewBlockMap(uint32_t count);  // all are outstanding
OtapBlockMap otap_CloneBlockMap(const OtapBlockMap& map);
void otap_FreeBlockMap(OtapBlockMap* map);
bool otap_BlockMapTest(const OtapBlockMap& map, uint32_t block);
void otap_BlockMapSet(OtapBlockMap* map, uint32_t block);
void otap_BlockMapClear(OtapBlockMap* map, uint32_t block);
void otap_MarkAllDone(OtapBlockMap* map);
void otap_MarkHole(OtapBlockMap* map, OtapRange hole);  // as far as the map reaches
// The first run of outstanding blocks from one on. False: there is none.
bool otap_NextHole(const OtapBlockMap& map, uint32_t from, OtapRange* hole);

struct OtapTransfer {
    uint32_t sufi;
    uint32_t entityAddress;  // that the server has named: the radio's own
    uint32_t peerId;
    uint16_t blockSize;
    OtapBlockMap map;
};

// How far a reception has come is kept in a file, so that it goes on after a restart.
std::span<uint8_t> otap_WriteTransferMap(const OtapTransfer& transfer);  // from osHeap_
// Takes over the blocks that are done. False: the file is of another transfer, or damaged.
bool otap_ReadTransferMap(FsFileRecord* file, OtapTransfer* transfer);
