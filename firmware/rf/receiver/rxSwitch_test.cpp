#include "rf/receiver/rxSwitch.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "sim/air/air.h"
#include "sim/air/rfPage.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/runningDsp.h"
#include "sim/sim.h"

TEST(ReceiverSwitch, Tries) {
    sim_StartDatabases(pages_Default());
    RunningDsp dsp;
    sim_StartTask(TASK_ID_IO_HI, nullptr);
    rf_StartLayer();
    printf("%s", dsp.Traffic().c_str());
    RxProfile* p = rx_AllocProfile({.frequency = 440'100'000, .filter = RX_FILTER_KEEP});
    rx_UpdateProfile(p, nullptr, {.frequency = 440'100'000, .filter = RX_FILTER_KEEP});
    rx_RequestRxOn(p, [](const RxCompletion& c) { printf("done %d %d\n", c.kind, c.result); });
    air_PutTestCarrier(440'100'100, -900, 885);
    sim_RunFor(200);
    printf("%s", dsp.Traffic().c_str());
    printf("%s%s", rfPage_Text().c_str(), air_Text().c_str());
}
