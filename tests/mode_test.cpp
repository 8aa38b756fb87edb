// Which mode the whole radio comes up in, and how it goes off.
#include <gtest/gtest.h>

#include "cp/task/powerDown.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "platform/osClock.h"
#include "sim/powerCut.h"
#include "sim/sim.h"
#include "storage/config/persStore.h"

namespace {

void makeRadio() { sim_StartDatabases(pages_Default()); }

void expectStart(char command, PersMode mode, StartStatus status) {
    SCOPED_TRACE(command);
    const SimEnd end = sim_Boot(~0u, [=] {
        sim_StartRadio(command);
        sim_RunFor(2000);
        EXPECT_EQ(sysman_GetModeHandlerIndex(), mode);
        EXPECT_EQ(sysman_GetStartStatus(), status);
        EXPECT_EQ(sysErr_FatalCounter(), 0);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

}  // namespace

TEST(Mode, FollowsSettingsAndBootLoader) {
    expectStart(0, PERS_MODE_MINIMAL, START_WITHOUT_SETTINGS);
    expectStart('%', PERS_MODE_MINIMAL, START_WITHOUT_SETTINGS);
    ASSERT_EQ(sim_Boot(~0u, makeRadio), SIM_FINISHED);
    expectStart(0, PERS_MODE_NORMAL, START_TO_PROGRAM);
    expectStart('%', PERS_MODE_RESTRICTED, START_TO_PROGRAM);
    expectStart('#', PERS_MODE_MINIMAL, START_TO_PROGRAM);
    expectStart('!', PERS_MODE_MINIMAL, START_BY_MARK_11);
}
