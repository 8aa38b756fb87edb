#include "platform/BaseLibrary/byteFifo.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/BaseLibrary/numbers.h"

TEST(ByteRing, KeepsTheOrderAtAnyFill) {
    ByteRing* ring = baseLib_RingNew(7);
    std::string model;
    uint8_t next = 0;
    for (int i = 0; i < 2000; i++) {
        char bytes[10];
        const size_t count = baseLib_Random(sizeof bytes + 1);
        if (baseLib_Random(2) == 0) {
            for (char& byte : bytes) byte = static_cast<char>(next++);
            const size_t written = baseLib_RingWrite(ring, bytes, count);
            ASSERT_EQ(written, std::min(count, 7 - model.size()));
            model.append(bytes, written);
        } else {
            const size_t read = baseLib_RingRead(ring, bytes, count);
            ASSERT_EQ(std::string(bytes, read), model.substr(0, count));
            model.erase(0, read);
        }
        ASSERT_EQ(baseLib_RingUsed(ring), model.size());
        ASSERT_EQ(baseLib_RingFreeSpace(ring), 7 - model.size());
        ASSERT_EQ(baseLib_RingIsEmpty(ring), model.empty());
    }
    baseLib_RingClear(ring);
    EXPECT_TRUE(baseLib_RingIsEmpty(ring));
    ring->readIndex = 9;
    EXPECT_EQ(baseLib_RingCheck(ring), 84);
    EXPECT_DEATH(baseLib_RingFree(ring), "");
}

namespace {

struct Transfer {
    uint8_t storage[300];
    ByteFifo fifo;
    KernelThread writer;
    uint32_t room;
} transfer;

void reserveOnce(uintptr_t) {
    baseLib_ByteFifoWriteReserve(&transfer.fifo, &transfer.room);
    baseLib_ByteFifoWriteCommit(&transfer.fifo, 0);
}

void fill(uint32_t count) {
    uint32_t room;
    uint8_t* place = baseLib_ByteFifoWriteReserve(&transfer.fifo, &room);
    ASSERT_GE(room, count);
    for (uint32_t i = 0; i < count; i++) place[i] = static_cast<uint8_t>(i);
    baseLib_ByteFifoWriteCommit(&transfer.fifo, count);
}

}  // namespace

TEST(ByteFifo, AWriterWaitsForRoomUpToTheMark) {
    ByteFifo* fifo = &transfer.fifo;
    baseLib_ByteFifoInit(fifo, transfer.storage, 0, sizeof transfer.storage);
    EXPECT_EQ(fifo->mark, 100u);
    fill(250);
    cyg_thread_create(10, reserveOnce, 0, "writer", nullptr, 0, &transfer.writer);
    cyg_thread_resume(&transfer.writer);

    uint32_t waiting;
    baseLib_ByteFifoReadLock(fifo, &waiting);
    EXPECT_EQ(waiting, 250u);
    baseLib_ByteFifoConsume(fifo, 49);
    EXPECT_EQ(transfer.room, 0u);
    baseLib_ByteFifoReadLock(fifo, &waiting);
    baseLib_ByteFifoConsume(fifo, 1);
    EXPECT_EQ(transfer.room, 100u);
    const uint8_t* bytes = baseLib_ByteFifoReadLock(fifo, &waiting);
    EXPECT_EQ(waiting, 200u);
    EXPECT_EQ(bytes, transfer.storage);
    EXPECT_EQ(bytes[0], 50);
    baseLib_ByteFifoConsume(fifo, 200);

    baseLib_ByteFifoWriteReserve(fifo, &transfer.room);
    EXPECT_EQ(transfer.room, 300u);
    baseLib_ByteFifoReset(fifo);
    baseLib_ByteFifoWriteCommit(fifo, 299);
    EXPECT_EQ(baseLib_ByteFifoUsed(fifo), 299u);
    EXPECT_EQ(baseLib_ByteFifoFree(fifo), 1u);
    baseLib_ByteFifoDestroy(fifo);
    EXPECT_EQ(fifo->size, 0u);
}
