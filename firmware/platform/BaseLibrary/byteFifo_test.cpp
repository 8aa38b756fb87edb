#include "platform/BaseLibrary/byteFifo.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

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

TEST(RunLengths, HaveTheirCode) {
    const struct {
        std::string_view plain, code;
    } cases[] = {
        {"", ""},
        {"aaaaaaaaaabb",
         {"\0\0\x09"
          "abb",
          6}},
        {{"\0\0\0\0\1\1", 6}, {"\2\2\3\0\1\1", 6}},
    };
    for (const auto& c : cases) {
        uint8_t code[16];
        const size_t length = baseLib_RleEncode(reinterpret_cast<const uint8_t*>(c.plain.data()),
                                                code, c.plain.size());
        EXPECT_EQ(std::string_view(reinterpret_cast<char*>(code), length), c.code);
    }
}

TEST(RunLengths, DecodeToWhatWasEncodedAndNeverBeyondEitherEnd) {
    std::vector<uint8_t> plain;
    for (size_t run : {1, 2, 3, 4, 127, 128, 129, 130, 0x8000, 0x8001, 70'000}) {
        plain.insert(plain.end(), run, static_cast<uint8_t>(plain.size()));
    }
    for (int i = 0; i < 256 * 3; i++)
        plain.push_back(static_cast<uint8_t>(i / 3));  // no rare value
    std::vector<uint8_t> code(baseLib_RleLongest(plain.size()));
    code.resize(baseLib_RleEncode(plain.data(), code.data(), plain.size()));

    for (size_t cut = code.size() < 2000 ? 0 : code.size() - 2000; cut <= code.size(); cut++) {
        const std::vector<uint8_t> part(code.begin(), code.begin() + static_cast<long>(cut));
        std::vector<uint8_t> decoded(plain.size());
        size_t capacity = decoded.size();
        const size_t length =
            baseLib_RleDecode(part.data(), decoded.data(), part.size(), &capacity);
        ASSERT_EQ(capacity, length);
        ASSERT_EQ(memcmp(decoded.data(), plain.data(), length), 0);
        ASSERT_EQ(length == plain.size(), cut == code.size());
    }
    size_t capacity = 9;  // three short runs, and not quite the fourth
    uint8_t small[9];
    EXPECT_EQ(baseLib_RleDecode(code.data(), small, code.size(), &capacity), 6u);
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
