#include "hal/controls/motion.h"

#include <gtest/gtest.h>

#include <string>

#include "cp/task/cpEvents.h"
#include "hal/board/spi.h"
#include "sim/board/accelChip.h"
#include "sim/sim.h"

namespace {

std::string seen;

bool onMessage(const TaskMessageBody& body) {
    EXPECT_EQ(body.id, MotionReport::ID);
    seen += static_cast<const MotionReport&>(body).state == MOTION_MAN_DOWN ? "down " : "up ";
    return true;
}

void sampleFor(uint32_t ms) {
    for (uint32_t i = 0; i < ms / 50; i++) {
        tilt_Step();
        cyg_thread_delay(5);
    }
}

void watch(MotionMode mode) {
    spi_Init();
    sim_StartTask(TASK_ID_PERS, onMessage);
    sim_StartTask(TASK_ID_IO_HI, nullptr);
    tilt_Configure({{}, mode, MotionReport::ID, 60, 45});
    sampleFor(100);  // the chip settles
}

std::string seenAfter(int16_t x, int16_t y, int16_t z, uint32_t ms) {
    accelChip_Set(x, y, z);
    sampleFor(ms);
    return std::exchange(seen, {});
}

}  // namespace

TEST(Motion, ARadioThatLiesRaisesTheAlarm) {
    watch(MOTION_MODE_TILT);
    EXPECT_EQ(seenAfter(-256, 0, 0, 1000), "up ");
    EXPECT_EQ(seenAfter(0, 0, -256, 1000), "");
    EXPECT_EQ(seenAfter(0, 0, -256, 1000), "down ");
    EXPECT_EQ(seenAfter(-160, 0, -200, 2000), "");  // between the two angles
    EXPECT_EQ(seenAfter(-250, 0, 0, 1000), "up ");
}

TEST(Motion, OnlyLastingStillnessRaisesTheAlarm) {
    watch(MOTION_MODE_STILLNESS);
    seen.clear();
    for (int i = 0; i < 100; i++) {  // it rests for a moment again and again
        EXPECT_EQ(seenAfter(i % 2 ? 0 : -256, 0, 0, 800), i == 0 ? "up " : "");
    }
    EXPECT_EQ(seenAfter(0, 0, 0, 3000), "down ");
}
