#include "rf/receiver/rfMonitor.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "rf/receiver/rxSwitch.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

std::string heard;

template <char Name>
void onLock(RfLockEvent event) {
    constexpr const char* words[] = {":locked ", ":unlocked ", ":no-room ", ":known "};
    heard += Name;
    heard += words[event];
}

std::string heardAfter(uint32_t ms) {
    sim_RunFor(ms);
    return std::exchange(heard, {});
}

}  // namespace

TEST(LockMonitor, TellsWhenTheReceiverLosesItsFrequency) {
    RunningRf rf;
    rfMon_AddRxListener(onLock<'a'>);
    rfMon_AddTxListener(onLock<'t'>);
    EXPECT_EQ(heardAfter(0), "a:locked t:locked ");
    for (RfLockListener listener : {onLock<'b'>, onLock<'c'>, onLock<'d'>, onLock<'e'>}) {
        rfMon_AddRxListener(listener);
    }
    EXPECT_EQ(heardAfter(0), "b:locked c:locked d:locked e:locked ");
    rfMon_AddRxListener(onLock<'a'>);
    rfMon_AddRxListener(onLock<'f'>);
    EXPECT_EQ(heardAfter(0), "a:known f:no-room ");
    for (RfLockListener listener : {onLock<'b'>, onLock<'c'>, onLock<'d'>, onLock<'e'>}) {
        rfMon_RemoveRxListener(listener);
    }

    const RxProfileParams params{.frequency = 440'100'000, .filter = RX_FILTER_KEEP};
    RxProfile* profile = rx_AllocProfile(params);
    rx_UpdateProfile(profile, nullptr, params);
    rx_RequestRxOn(profile, nullptr);
    EXPECT_EQ(heardAfter(100), "");
    rfBlock_BreakLock(true);
    EXPECT_EQ(heardAfter(50), "a:unlocked ");
    EXPECT_FALSE(rfMon_RxState());
    EXPECT_TRUE(rfMon_TxState());

    rfMon_Hold();
    rfBlock_BreakLock(false);
    EXPECT_EQ(heardAfter(100), "");
    rfMon_Release();
    EXPECT_EQ(heardAfter(50), "a:locked ");
}
