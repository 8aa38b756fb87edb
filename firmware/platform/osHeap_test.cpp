#include "platform/osHeap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "sim/sim.h"

namespace {

constexpr uint32_t QUARANTINE = 256 * 1024;

// The one who answers for the block.
[[gnu::noinline]] uint8_t* takeBlock(size_t size) {
    auto* block = static_cast<uint8_t*>(osHeap_Alloc(size));
    asm volatile("");
    return block;
}

bool isInTakeBlock(uint32_t codeAddress) {
    return codeAddress - reinterpret_cast<uintptr_t>(&takeBlock) < 300;
}

// As a program without address checks would.
[[gnu::no_sanitize_address, gnu::noinline]] void poke(uint8_t* address) { *address = 0x55; }

void churnQuarantine() {
    for (uint32_t bytes = 0; bytes <= QUARANTINE; bytes += 8'000) osHeap_Free(osHeap_Alloc(8'000));
}

}  // namespace

TEST(OsHeap, MisuseStopsTheRadioAndNamesWhoTookTheBlock) {
    const struct {
        const char* what;
        size_t size;
        void (*misuse)(uint8_t* block);
    } cases[] = {
        {"freed twice", 20, [](uint8_t* block) { osHeap_Free(block), osHeap_Free(block); }},
        {"one byte over", 20, [](uint8_t* block) { poke(block + 20), osHeap_Free(block); }},
        {"one byte over nothing", 0, [](uint8_t* block) { poke(block), osHeap_Free(block); }},
        {"written after free", 20,
         [](uint8_t* block) { osHeap_Free(block), poke(block + 15), churnQuarantine(); }},
        {"behind a freed block", 20,
         [](uint8_t* block) { osHeap_Free(block), poke(block + 20), churnQuarantine(); }},
    };
    for (const auto& misuseCase : cases) {
        SCOPED_TRACE(misuseCase.what);
        const SimStop stop = sim_StopOf([&] { misuseCase.misuse(takeBlock(misuseCase.size)); });
        EXPECT_TRUE(stop.stopped);
        EXPECT_TRUE(isInTakeBlock(stop.a)) << std::hex << stop.a;
    }
    static uint8_t foreign[64];
    const SimStop stop = sim_StopOf([] { osHeap_Free(foreign + 32); });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(foreign + 32)));
}

TEST(OsHeap, BlocksKeepTheirContentWhateverElseComesAndGoes) {
    struct Live {
        uint8_t* bytes;
        size_t size;
        uint8_t fill;
    };
    std::vector<Live> live;
    std::mt19937 random(7);
    size_t bytes = 0, mostBytes = 0, mostBlocks = 0;
    const HeapStatistics start = osHeap_statistics;
    for (int step = 0; step < 20'000; step++) {
        if (live.size() < 100 && random() % 2) {
            const size_t size = random() % 4 ? random() % 40 : random() % 3'000;
            const bool zeroed = random() % 2;
            void* block = zeroed ? osHeap_Calloc(1, size) : osHeap_Alloc(size);
            const Live added{static_cast<uint8_t*>(block), size, static_cast<uint8_t>(step)};
            const bool blank = std::all_of(added.bytes, added.bytes + size,
                                           [](uint8_t byte) { return byte == 0; });
            ASSERT_TRUE(blank || !zeroed);
            memset(added.bytes, added.fill, size);
            live.push_back(added);
            bytes += size;
        } else if (!live.empty()) {
            std::swap(live[random() % live.size()], live.back());
            const Live& freed = live.back();
            ASSERT_EQ(std::count(freed.bytes, freed.bytes + freed.size, freed.fill),
                      ssize_t(freed.size));
            osHeap_Free(freed.bytes);
            bytes -= freed.size;
            live.pop_back();
        }
        mostBytes = std::max(mostBytes, bytes);
        mostBlocks = std::max(mostBlocks, live.size());
        ASSERT_EQ(osHeap_statistics.bytes - start.bytes, bytes);
        ASSERT_EQ(osHeap_statistics.blocks - start.blocks, live.size());
        ASSERT_LE(osHeap_statistics.quarantineBytes, QUARANTINE);
    }
    EXPECT_EQ(osHeap_statistics.mostBytes - start.bytes, mostBytes);
    EXPECT_EQ(osHeap_statistics.mostBlocks - start.blocks, mostBlocks);
    EXPECT_GT(osHeap_statistics.quarantineBytes, QUARANTINE / 2);
}

TEST(OsHeap, AnExhaustedHeapGivesBackItsQuarantineBeforeItStopsTheRadio) {
    const auto fill = [] {
        constexpr size_t size = 50'000;
        std::vector<void*> blocks;
        for (int i = 0; i < 8; i++) blocks.push_back(osHeap_Alloc(size));
        for (int i = 0; i < 5; i++) osHeap_Free(blocks[i]);
        const uint32_t held = osHeap_statistics.quarantineBytes;
        EXPECT_GT(held, 4 * size);
        while (osHeap_statistics.quarantineBytes == held) (void)osHeap_Alloc(size);
    };
    fill();
    const SimStop stop = sim_StopOf([] {
        for (;;) (void)osHeap_Alloc(10'000);
    });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, 10'000u);
    EXPECT_TRUE(sim_StopOf([] { (void)osHeap_Calloc(SIZE_MAX / 2, 3); }).stopped);
}

TEST(OsHeap, ServesThreeDecompressionStreams) {
    void* states[3];
    for (void*& state : states) {
        state = osHeap_ZlibAlloc(nullptr, 1, 7'116);
        ASSERT_NE(state, nullptr);
        ASSERT_NE(osHeap_ZlibAlloc(nullptr, 1 << 15, 1), nullptr);
    }
    EXPECT_EQ(osHeap_ZlibAlloc(nullptr, 1, 7'116), nullptr);
    EXPECT_EQ(osHeap_ZlibAlloc(nullptr, 1 << 15, 1), nullptr);
    EXPECT_EQ(osHeap_ZlibAlloc(nullptr, 3, 4'000), nullptr);
    osHeap_ZlibFree(nullptr, states[1]);
    EXPECT_EQ(osHeap_ZlibAlloc(nullptr, 1, 7'116), states[1]);
}
