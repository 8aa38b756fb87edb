#include "hal/controls/leds.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "hal/board/boardPorts.h"
#include "hal/board/spi.h"
#include "sim/board/headChip.h"
#include "sim/sim.h"

namespace {

constexpr uint32_t LED = 7;

// One character each 50 ms.
std::string seenFor(uint32_t periods) {
    std::string seen;
    for (uint32_t i = 0; i < periods; i++) {
        seen += headChip_Port(0) & 4 ? '#' : '.';
        cyg_thread_delay(5);
    }
    return seen;
}

}  // namespace

TEST(Leds, BlinkAndStay) {
    const struct {
        void (*step)();
        const char* seen;
    } steps[] = {
        {[] { led_Blink(LED, true, 100, 100, 0); }, "##..##..##"},
        {[] { led_Off(LED); }, "......"},
        {[] { led_On(LED); }, "###..##."},  // the blinking goes on where it stopped
        {[] { led_Blink(LED, true, 1, 0, 0); }, "########"},
        {[] { led_Blink(LED, true, 0, 50, 250); }, "#.#.#....."},
        {[] { led_On(LED + 5); }, "....."},
        {[] { led_Blink(LED, false, 100, 100, 0); }, "....."},
    };
    spi_Init();
    portOut_Init();
    led_Init();
    sim_StartTask(TASK_ID_PERIODIC_INDICATOR);
    sim_RunFor(0);
    for (const auto& row : steps) {
        SCOPED_TRACE(&row - steps);
        row.step();
        cyg_thread_delay(5);
        EXPECT_EQ(seenFor(static_cast<uint32_t>(strlen(row.seen))), row.seen);
    }
}
