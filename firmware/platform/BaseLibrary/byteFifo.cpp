#include "platform/BaseLibrary/byteFifo.h"

#include <algorithm>
#include <cstring>

#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

void checkRing(const ByteRing* ring) {
    const int fault = baseLib_RingCheck(ring);
    if (fault != 0) sysErr_FatalStop(static_cast<uintptr_t>(fault));
}

void checkPositions(const ByteFifo* fifo) {
    if (fifo->buffer == nullptr) sysErr_FatalStop();
    if (fifo->mark == 0 || fifo->size <= fifo->mark) sysErr_FatalStop(fifo->size, fifo->mark);
    if (fifo->readPosition > fifo->writePosition || fifo->writePosition > fifo->size) {
        sysErr_FatalStop(fifo->readPosition, fifo->writePosition);
    }
}

uint32_t usedBytes(const ByteFifo* fifo) { return fifo->writePosition - fifo->readPosition; }
uint32_t freeBytes(const ByteFifo* fifo) { return fifo->size - usedBytes(fifo); }

}  // namespace

ByteRing* baseLib_RingNew(uint16_t capacity) {
    ByteRing* ring = osHeap_New<ByteRing>();
    ring->size = capacity + 1u;
    ring->data = static_cast<uint8_t*>(osHeap_Alloc(ring->size));
    return ring;
}

void baseLib_RingFree(ByteRing* ring) {
    checkRing(ring);
    osHeap_Free(ring->data);
    osHeap_Free(ring);
}

int baseLib_RingCheck(const ByteRing* ring) {
    if (ring == nullptr) return 81;
    if (ring->data == nullptr) return 82;
    if (ring->writeIndex > ring->size) return 83;
    if (ring->readIndex > ring->size) return 84;
    return 0;
}

bool baseLib_RingIsEmpty(const ByteRing* ring) { return baseLib_RingUsed(ring) == 0; }

size_t baseLib_RingUsed(const ByteRing* ring) {
    checkRing(ring);
    return (ring->writeIndex + ring->size - ring->readIndex) % ring->size;
}

size_t baseLib_RingFreeSpace(const ByteRing* ring) {
    return ring->size - 1 - baseLib_RingUsed(ring);
}

size_t baseLib_RingWrite(ByteRing* ring, const void* source, size_t count) {
    count = std::min(count, baseLib_RingFreeSpace(ring));
    const size_t first = std::min<size_t>(count, ring->size - ring->writeIndex);
    if (count > 0) {
        memcpy(ring->data + ring->writeIndex, source, first);
        memcpy(ring->data, static_cast<const uint8_t*>(source) + first, count - first);
    }
    ring->writeIndex = static_cast<uint32_t>((ring->writeIndex + count) % ring->size);
    return count;
}

size_t baseLib_RingRead(ByteRing* ring, void* destination, size_t count) {
    count = std::min(count, baseLib_RingUsed(ring));
    const size_t first = std::min<size_t>(count, ring->size - ring->readIndex);
    if (count > 0) {
        memcpy(destination, ring->data + ring->readIndex, first);
        memcpy(static_cast<uint8_t*>(destination) + first, ring->data, count - first);
    }
    ring->readIndex = static_cast<uint32_t>((ring->readIndex + count) % ring->size);
    return count;
}

void baseLib_RingClear(ByteRing* ring) {
    checkRing(ring);
    ring->writeIndex = ring->readIndex = 0;
}

void baseLib_ByteFifoInit(ByteFifo* fifo, void* buffer, uint32_t mark, uint32_t size) {
    *fifo = {
        .size = size, .mark = mark != 0 ? mark : size / 3, .buffer = static_cast<uint8_t*>(buffer)};
    cyg_mutex_init(&fifo->readerMutex);
    cyg_mutex_init(&fifo->writerMutex);
    cyg_cond_init(&fifo->room, &fifo->readerMutex);
    baseLib_ByteFifoCheck(fifo);
}

void baseLib_ByteFifoDestroy(ByteFifo* fifo) {
    checkPositions(fifo);  // unread bytes are nobody's fault
    cyg_cond_destroy(&fifo->room);
    cyg_mutex_destroy(&fifo->writerMutex);
    cyg_mutex_destroy(&fifo->readerMutex);
    fifo->size = 0;
    fifo->readPosition = fifo->writePosition = 0xFFFF;
}

uint8_t* baseLib_ByteFifoWriteReserve(ByteFifo* fifo, uint32_t* room) {
    cyg_mutex_lock(&fifo->readerMutex);
    cyg_mutex_lock(&fifo->writerMutex);
    if (usedBytes(fifo) == 0) fifo->readPosition = fifo->writePosition = 0;
    if (fifo->size - fifo->writePosition < fifo->mark) {
        while (freeBytes(fifo) < fifo->mark) {
            cyg_mutex_unlock(&fifo->writerMutex);
            cyg_cond_wait(&fifo->room);
            cyg_mutex_lock(&fifo->writerMutex);
        }
        const uint32_t used = usedBytes(fifo);
        memmove(fifo->buffer, fifo->buffer + fifo->readPosition, used);
        fifo->readPosition = 0;
        fifo->writePosition = used;
    }
    baseLib_ByteFifoCheck(fifo);
    *room = fifo->size - fifo->writePosition;
    uint8_t* place = fifo->buffer + fifo->writePosition;
    cyg_mutex_unlock(&fifo->readerMutex);
    return place;
}

void baseLib_ByteFifoWriteCommit(ByteFifo* fifo, uint32_t count) {
    const uint32_t room = fifo->size - fifo->writePosition;
    if (count > room) sysErr_FatalStop(count, room);
    fifo->writePosition += count;
    cyg_mutex_unlock(&fifo->writerMutex);
}

const uint8_t* baseLib_ByteFifoReadLock(ByteFifo* fifo, uint32_t* waiting) {
    cyg_mutex_lock(&fifo->readerMutex);
    *waiting = usedBytes(fifo);
    return fifo->buffer + fifo->readPosition;
}

const uint8_t* baseLib_ByteFifoReadTryLock(ByteFifo* fifo, uint32_t* waiting) {
    if (!cyg_mutex_trylock(&fifo->readerMutex)) return nullptr;
    *waiting = usedBytes(fifo);
    return fifo->buffer + fifo->readPosition;
}

void baseLib_ByteFifoConsume(ByteFifo* fifo, uint32_t count) {
    if (count > usedBytes(fifo)) sysErr_FatalStop(count, usedBytes(fifo));
    fifo->readPosition += count;
    if (count > 0 && freeBytes(fifo) >= fifo->mark) cyg_cond_signal(&fifo->room);
    cyg_mutex_unlock(&fifo->readerMutex);
}

// Leaves the place that a writer may hold where it is.
void baseLib_ByteFifoReset(ByteFifo* fifo) {
    uint32_t waiting;
    baseLib_ByteFifoReadLock(fifo, &waiting);
    baseLib_ByteFifoConsume(fifo, waiting);
}

uint32_t baseLib_ByteFifoUsed(ByteFifo* fifo) {
    cyg_mutex_lock(&fifo->readerMutex);
    const uint32_t used = usedBytes(fifo);
    cyg_mutex_unlock(&fifo->readerMutex);
    return used;
}

uint32_t baseLib_ByteFifoFree(ByteFifo* fifo) {
    cyg_mutex_lock(&fifo->writerMutex);
    const uint32_t room = freeBytes(fifo);
    cyg_mutex_unlock(&fifo->writerMutex);
    return room;
}

void baseLib_ByteFifoCheck(const ByteFifo* fifo) {
    checkPositions(fifo);
    if (freeBytes(fifo) < fifo->mark) sysErr_FatalStop(freeBytes(fifo), fifo->mark);
}
