#include "hal/serial/ringDev.h"

#include <gtest/gtest.h>

#include <string>

#include "sim/sim.h"

namespace {

unsigned calls;
void called(uintptr_t) { calls++; }

std::string read(DeviceObject* device) {
    char text[700];
    return {text, dev_Read(device, text, sizeof text)};
}

}  // namespace

TEST(RingDevice, EverybodyElseGetsTheSameBytes) {
    DeviceObject* ends[3] = {ringDev_Create(0), ringDev_Create(1), ringDev_Create(2)};
    dev_SetGroup(ends, 3);
    dev_SetRxCallback(ends[1], 10, 0, called);
    EXPECT_EQ(dev_Write(ends[0], "0123456789", 10), 10);
    EXPECT_EQ(calls, 1u);
    EXPECT_EQ(dev_RxAvailable(ends[0]), 0);
    EXPECT_EQ(read(ends[1]), "0123456789");
    EXPECT_EQ(dev_TxFree(ends[0]), 590);  // the third has yet to read

    dev_SetTxCallback(ends[0], 600, called);
    const std::string much(700, 'x');
    EXPECT_EQ(dev_Write(ends[0], much.data(), 700), 590);
    EXPECT_EQ(read(ends[1]).size(), 590u);
    EXPECT_EQ(calls, 1u);
    EXPECT_EQ(read(ends[2]).size(), 600u);
    EXPECT_EQ(calls, 2u);

    ends[1]->ops->close(ends[1]);
    EXPECT_EQ(dev_Write(ends[0], "a", 1), 1);
    EXPECT_EQ(read(ends[2]), "a");
}

TEST(NullDevice, TakesEverythingAtOnce) {
    DeviceObject* device = nullDev_Create(14);
    EXPECT_EQ(dev_TxFree(device), 0xFFFF);
    EXPECT_EQ(dev_Write(device, "lost", 4), 4);
    dev_SetTxCallback(device, DEVICE_WHEN_ALL_SENT, called);
    EXPECT_EQ(calls, 1u);
}
