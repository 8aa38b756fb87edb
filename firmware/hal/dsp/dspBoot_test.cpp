#include "hal/dsp/dspBoot.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "sim/board/pins.h"
#include "sim/board/registers.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"

namespace {

// A DSP that looks at its program, in the place of the one that doesn't.
enum Behaviour { GOOD, NEVER_READY, SILENT, FORGETFUL };
Behaviour behaviour;
std::vector<uint32_t> words;
size_t releasedAfter;

bool isReleased() { return pins_ControlPort() & CONTROL_PORT_DSP_RUN; }

uint32_t read(uint32_t address) {
    if (address == 0x800000E0) {
        const uint32_t word = words[words.size() - 8];
        words.push_back(behaviour == FORGETFUL ? 0 : word);
        return words.back();
    }
    if (isReleased() && releasedAfter == 0) releasedAfter = words.size();
    const uint32_t fill =
        isReleased() ? 0 : static_cast<uint32_t>(std::min<size_t>(words.size(), 255));
    return fill << 24 | (behaviour == NEVER_READY ? 0 : 4) | (behaviour == SILENT ? 0 : 2);
}
void write(uint32_t address, uint32_t value) {
    if (address == 0x800000E0) words.push_back(value);
}
RegisterRange range{0x800000E0, 0x800000E4, read, write, nullptr};

void store(uint32_t length) {
    uint8_t* partition = stateFiles_Map(STATE_NOR) + 0x360000;
    const Be32 stored = length;
    memcpy(partition + 256, &stored, sizeof stored);
    for (uint32_t i = 0; i < length / 4 && i < 0x10000; i++) {
        const Be32 word = i * 7;
        memcpy(partition + 260 + i * sizeof word, &word, sizeof word);
    }
}

}  // namespace

TEST(DspBoot, SendsTheProgramAndLetsTheDspGoWhenItsQueueIsFull) {
    const struct {
        uint32_t words;
        size_t releasedAfter;
    } cases[] = {{1, 1}, {255, 255}, {256, 192}, {30'000, 192}};  // the last one spans two blocks
    registers_Attach(&range);
    for (const auto& test : cases) {
        SCOPED_TRACE(test.words);
        words.clear();
        releasedAfter = 0;
        store(test.words * 4);
        ASSERT_TRUE(dsp_BootLoad());
        EXPECT_EQ(releasedAfter, test.releasedAfter);
        ASSERT_EQ(words.size(), test.words + 16);
        for (uint32_t i = 0; i < test.words; i++) ASSERT_EQ(words[i], i * 7);
    }
}

TEST(DspBoot, RefusesDamagedImagesAndDsps) {
    for (uint32_t length : {0u, 6u, 5u * 0x10000 - 256, ~0u}) {
        SCOPED_TRACE(length);
        store(length);
        EXPECT_FALSE(dsp_BootLoad());
    }
    store(400);
    registers_Attach(&range);
    behaviour = FORGETFUL;
    EXPECT_FALSE(dsp_BootLoad());
    behaviour = NEVER_READY;
    EXPECT_EQ(sim_StopOf([] { (void)dsp_BootLoad(); }).b, 2'000'000u);
    behaviour = SILENT;
    EXPECT_EQ(sim_StopOf([] { (void)dsp_BootLoad(); }).b, 100'000u);
}
