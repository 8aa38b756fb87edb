#include "hal/serial/serialInterrupt.h"

#include <gtest/gtest.h>

#include "sim/sim.h"

namespace {

struct {
    uint32_t count;
    uint32_t watchStatus;
} last;
void onEvent(uintptr_t, uint32_t count, uint32_t watchStatus, bool, bool) {
    last = {count, watchStatus};
}

}  // namespace

TEST(SerialInterrupt, ARingKeepsWhatItHasRoomFor) {
    SimTerminal terminal(1);  // hardware channel 0
    uint8_t ring[16];
    hal_InstallSerialInterrupts();
    ASSERT_EQ(serBlk_ChannelOpen(0, 0, ring, ring, onEvent), SERIAL_RING_BAD_BUFFER);
    ASSERT_EQ(serBlk_ChannelOpen(3, 0, ring, ring + 15, onEvent), SERIAL_RING_NO_CHANNEL);
    ASSERT_EQ(serBlk_ChannelOpen(0, 0, ring, ring + 15, onEvent), SERIAL_RING_OK);
    ASSERT_EQ(serBlk_ChannelOpen(0, 0, ring, ring + 15, onEvent), SERIAL_RING_ALREADY_OPEN);
    serBlk_EnableSources(SERIAL_SOURCE_CHANNEL_0);

    uint8_t read[100];
    terminal.type("0123456789");
    sim_RunFor(10);
    EXPECT_EQ(serBlk_ChannelRead(0, 8, read), 8);
    terminal.type("abcdefghijklmnopqrst");
    sim_RunFor(10);
    EXPECT_EQ(last.count, 16u);
    const uint16_t count = serBlk_ChannelRead(0, sizeof read, read);
    EXPECT_EQ(std::string(read, read + count), "89abcdefghijklmn");

    serBlk_ChannelWatch(0, '+', '\r');
    terminal.type("a\rb");
    sim_RunFor(10);
    EXPECT_EQ(last.count, 2u);
    EXPECT_EQ(last.watchStatus, 2u);
    terminal.type("c");
    sim_RunFor(10);
    EXPECT_EQ(last.watchStatus, 0u);
    EXPECT_EQ(serBlk_ChannelFlush(0), 3u);
}
