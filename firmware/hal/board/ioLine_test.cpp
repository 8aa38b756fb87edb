#include "hal/board/ioLine.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/gpio.h"
#include "hal/serial/serialInterrupt.h"
#include "sim/board/pins.h"
#include "sim/sim.h"

namespace {

std::string reports;

void onChange(uint32_t line, bool active) {
    reports += (line == IO_LINE_IGNITION ? "" : "?") + std::string(active ? "1" : "0");
}

}  // namespace

TEST(IoLine, ReportsChangesOnceTheyAreSteady) {
    constexpr uint32_t PIN = 2;  // high at the start
    const struct {
        uint32_t debounceMs;
        IoLineDebounce mode;
        const char* levels;  // one each 10 ms
        const char* expected;
    } cases[] = {
        {0, IO_LINE_REPORT_LATE, "0101", "0101"},
        {50, IO_LINE_REPORT_LATE, "0", "0"},
        {50, IO_LINE_REPORT_LATE, "010100000000000", "0"},
        {50, IO_LINE_REPORT_LATE, "0101", "1"},  // told although nothing has changed
        {50, IO_LINE_REPORT_TWICE, "0", "10"},   // its first guess: the opposite of "inactive"
        {50, IO_LINE_REPORT_TWICE, "0101", "1"},
    };
    hal_InstallSerialInterrupts();
    gpio_Init();
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        pins_SetLevel(PIN, true);
        ASSERT_EQ(ioLine_OpenInput(IO_LINE_IGNITION, 1, row.debounceMs, row.mode), IO_LINE_OK);
        ASSERT_EQ(ioLine_SetCallback(IO_LINE_IGNITION, onChange), IO_LINE_OK);
        for (const char* level = row.levels; *level != 0; level++) {
            pins_SetLevel(PIN, *level == '1');
            cyg_thread_delay(1);
        }
        sim_RunFor(200);
        EXPECT_EQ(std::exchange(reports, {}), row.expected);
        EXPECT_EQ(ioLine_Close(IO_LINE_IGNITION), IO_LINE_OK);
    }
    pins_SetLevel(PIN, false);
    sim_RunFor(100);
    EXPECT_EQ(reports, "");  // a closed line tells nothing
}

TEST(IoLine, RefusesWhatTheBoardDoesNotHave) {
    gpio_Init();
    EXPECT_EQ(ioLine_OpenInput(1, 1, 0, IO_LINE_REPORT_LATE), IO_LINE_NO_INPUT_PIN);
    EXPECT_EQ(ioLine_OpenInput(IO_LINE_NONE, 1, 0, IO_LINE_REPORT_LATE), IO_LINE_UNKNOWN);
    EXPECT_EQ(ioLine_OpenOutput(14, 1), IO_LINE_NO_OUTPUT_PIN);
    EXPECT_EQ(ioLine_SetCallback(IO_LINE_IGNITION, onChange), IO_LINE_NOT_INPUT);
    ASSERT_EQ(ioLine_OpenInput(IO_LINE_IGNITION, 1, 0, IO_LINE_REPORT_LATE), IO_LINE_OK);
    EXPECT_EQ(ioLine_OpenInput(IO_LINE_IGNITION, 1, 0, IO_LINE_REPORT_LATE), IO_LINE_BUSY);
    EXPECT_EQ(ioLine_SetCallback(IO_LINE_IGNITION, nullptr), IO_LINE_NO_CALLBACK);
    EXPECT_EQ(ioLine_Drive(IO_LINE_IGNITION, true), IO_LINE_NOT_OUTPUT);
}

TEST(Gpio, DrivesAndSensesAPinSeparately) {
    gpio_Init();
    gpio_PortBitClear(GPIO_VOICE_CODEC_OFF);
    EXPECT_FALSE(pins_Driven(GPIO_VOICE_CODEC_OFF));
    EXPECT_TRUE(gpio_PinRead(GPIO_VOICE_CODEC_OFF));
    gpio_PortBitSet(GPIO_VOICE_CODEC_OFF);
    EXPECT_TRUE(gpio_OutputLatchRead(GPIO_VOICE_CODEC_OFF));
    gpio_PortBitSet(GPIO_NONE);  // nothing there
    EXPECT_FALSE(gpio_PinRead(GPIO_NONE));
}
