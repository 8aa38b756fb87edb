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

// Run lengths: a count up to 2 stands for the marker itself, a value follows a higher one.
constexpr size_t RLE_LONGEST_RUN = 0x8000;
constexpr uint8_t RLE_LARGEST_SHORT_COUNT = 2;
constexpr uint8_t RLE_TWO_BYTE_COUNT = 0x80;

uint8_t rarestValue(const uint8_t* source, size_t length) {
    size_t counts[256] = {};
    for (size_t i = 0; i < length; i++) counts[source[i]]++;
    return static_cast<uint8_t>(std::min_element(counts, counts + 256) - counts);
}

struct RleItem {
    size_t size;  // in the code; 0: cut off
    size_t runLength;
    uint8_t value;
};

RleItem readItem(uint8_t marker, const uint8_t* source, size_t length) {
    if (source[0] != marker) return {1, 1, source[0]};
    if (length < 2) return {};
    const uint8_t count = source[1];
    if (count <= RLE_LARGEST_SHORT_COUNT) return {2, count + 1u, marker};
    if (length < 3) return {};
    if ((count & RLE_TWO_BYTE_COUNT) == 0) return {3, count + 1u, source[2]};
    if (length < 4) return {};
    return {4, ((count & 0x7Fu) << 8 | source[2]) + 1u, source[3]};
}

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

void baseLib_BufferDescInit(BufferDesc* descriptor, void* data, uint32_t capacity) {
    *descriptor = {.data = static_cast<uint8_t*>(data), .capacity = capacity};
}

size_t baseLib_RleEncode(const uint8_t* source, uint8_t* destination, size_t length) {
    if (length == 0) return 0;
    const uint8_t marker = rarestValue(source, length);
    size_t position = 0;
    destination[position++] = marker;
    for (size_t start = 0, end; start < length; start = end) {
        end = start + 1;
        while (end < length && source[end] == source[start] && end - start < RLE_LONGEST_RUN) end++;
        baseLib_RleEmitRun(destination, &position, marker, source[start], end - start);
    }
    return position;
}

size_t baseLib_RleDecode(const uint8_t* source, uint8_t* destination, size_t length,
                         size_t* capacity) {
    size_t decoded = 0;
    for (size_t position = 1; position < length;) {
        const RleItem item = readItem(source[0], source + position, length - position);
        if (item.size == 0 || item.runLength > *capacity - decoded) break;
        memset(destination + decoded, item.value, item.runLength);
        decoded += item.runLength;
        position += item.size;
    }
    *capacity = decoded;
    return decoded;
}

void baseLib_RleEmitRun(uint8_t* destination, size_t* position, uint8_t marker, uint8_t value,
                        size_t runLength) {
    uint8_t* out = destination + *position;
    const size_t count = runLength - 1;
    if (count <= RLE_LARGEST_SHORT_COUNT && value != marker) {
        for (size_t i = 0; i < runLength; i++) *out++ = value;
    } else {
        *out++ = marker;
        if (count >= RLE_TWO_BYTE_COUNT)
            *out++ = static_cast<uint8_t>(RLE_TWO_BYTE_COUNT | count >> 8);
        *out++ = static_cast<uint8_t>(count);
        if (count > RLE_LARGEST_SHORT_COUNT) *out++ = value;
    }
    *position = static_cast<size_t>(out - destination);
}
