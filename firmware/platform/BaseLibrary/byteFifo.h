// Bytes on their way: a plain ring, and a FIFO whose writer waits for room.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/kernel.h"

// A ring of bytes. It has no lock; a broken one stops the radio.
struct ByteRing {
    uint32_t size;  // one more than it holds
    uint32_t writeIndex;
    uint32_t readIndex;
    uint8_t* data;
};
ByteRing* baseLib_RingNew(uint16_t capacity);
void baseLib_RingFree(ByteRing* ring);
int baseLib_RingCheck(const ByteRing* ring);  // 0: sound
bool baseLib_RingIsEmpty(const ByteRing* ring);
size_t baseLib_RingUsed(const ByteRing* ring);
size_t baseLib_RingFreeSpace(const ByteRing* ring);
// These give how many bytes they moved.
size_t baseLib_RingWrite(ByteRing* ring, const void* source, size_t count);
size_t baseLib_RingRead(ByteRing* ring, void* destination, size_t count);
void baseLib_RingClear(ByteRing* ring);

// One task writes, another reads. The writer waits until the room has reached the mark, and both
// work in place:
//     uint8_t* place = baseLib_ByteFifoWriteReserve(&fifo, &room);  ...Commit(&fifo, written);
//     const uint8_t* bytes = baseLib_ByteFifoReadLock(&fifo, &waiting);  ...Consume(&fifo, read);
struct ByteFifo {
    uint32_t size;
    uint32_t mark;
    uint32_t readPosition;
    uint32_t writePosition;
    KernelMutex readerMutex;
    KernelMutex writerMutex;
    KernelCondition room;  // of the reader mutex
    uint8_t* buffer;
};
void baseLib_ByteFifoInit(ByteFifo* fifo, void* buffer, uint32_t mark, uint32_t size);  // 0: size/3
void baseLib_ByteFifoDestroy(ByteFifo* fifo);
uint8_t* baseLib_ByteFifoWriteReserve(ByteFifo* fifo, uint32_t* room);
void baseLib_ByteFifoWriteCommit(ByteFifo* fifo, uint32_t count);  // 0: only gives the place back
const uint8_t* baseLib_ByteFifoReadLock(ByteFifo* fifo, uint32_t* waiting);
const uint8_t* baseLib_ByteFifoReadTryLock(ByteFifo* fifo, uint32_t* waiting);  // null: busy
void baseLib_ByteFifoConsume(ByteFifo* fifo, uint32_t count);                   // 0: only unlocks
void baseLib_ByteFifoReset(ByteFifo* fifo);
uint32_t baseLib_ByteFifoUsed(ByteFifo* fifo);
uint32_t baseLib_ByteFifoFree(ByteFifo* fifo);
void baseLib_ByteFifoCheck(const ByteFifo* fifo);
