#include "cp/task/stunKill.h"

#include <gtest/gtest.h>

#include "platform/osBoot.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/sim.h"
#include "storage/config/persStore.h"

namespace {

std::string heard;

}  // namespace

TEST(StunKill, AStunNeverTakesAKillBack) {
    const struct {
        StunKillState requested;
        StunKillState result;
    } steps[] = {
        {RADIO_STUNNED, RADIO_STUNNED}, {RADIO_KILLED, RADIO_KILLED}, {RADIO_STUNNED, RADIO_KILLED},
        {RADIO_ENABLED, RADIO_ENABLED}, {RADIO_KILLED, RADIO_KILLED},
    };
    sim_StartErrorLog();
    persStore_Load(false);
    images_ArmKilledState(stateFiles_Map(STATE_NOR));
    osTask_BootOptionFlags()->s = true;
    radioSvc_AddStunKillListener([](StunKillState state) { heard += std::to_string(state); });
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(radioSvc_SetStunKillState(step.requested, STUNNED_ON_CHANNEL), step.result);
        StunKillState state;
        EXPECT_EQ(radioSvc_ReadStunKillState(&state), step.result != RADIO_ENABLED);
        EXPECT_EQ(state, step.result);
        EXPECT_EQ(radioSvc_ReadStunKillOrigin(), STUNNED_ON_CHANNEL);
    }
    EXPECT_EQ(heard, "12202");
    ASSERT_TRUE(persStore_BeginWrite());
    persStore_InvalidateItem(PERS_ITEM_STUN_KILL);  // as an emptied store would be
    persStore_EndWrite();
    EXPECT_TRUE(radioSvc_IsKilled());
}
