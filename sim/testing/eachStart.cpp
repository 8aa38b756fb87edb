#include "sim/testing/eachStart.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "sim/air/inStep.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/rtcChip.h"
#include "sim/board/stateFiles.h"
#include "sim/board/switchOnDate.h"
#include "sim/boot/crashReason.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"

void eachStart_Run(const std::function<void()>& part) {
    stateFiles_ShareCopy();
    panel_ShareSettings();
    for (int end = RUN_END_OFF; end != EXIT_SUCCESS;) {
        const pid_t start = runEnd_Fork();
        if (start == 0) {
            inStep_TakeOver();
            panel_RepeatSettings();
            const int64_t date =
                switchOnDate() + static_cast<int64_t>(osClock_RawToMs(inStep_Now()) / 1000);
            rtcChip_Set(date);
            gnssChip_SetTime(date);
            const bool keepsRam = end == RUN_END_RESTART || end == RUN_END_WATCHDOG;
            if (end == RUN_END_WATCHDOG) osTask_ForgetBootArgs();  // it has said no last word
            keepsRam ? sim_RestartRadio() : sim_StartRadio();
            part();
            _exit(testing::Test::HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
        }
        int status;
        if (start < 0 || waitpid(start, &status, 0) != start) abort();
        end = WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE;
        EXPECT_NE(end, RUN_END_FATAL_STOP) << crashReason_Text();
        ASSERT_NE(end, EXIT_FAILURE);
    }
}

void eachStart_AwaitEnd() {
    if (testing::Test::HasFailure()) _exit(EXIT_FAILURE);  // the next start wouldn't know of it
    constexpr uint32_t LONGEST_MS = 30'000;
    sim_RunFor(LONGEST_MS);
    ADD_FAILURE() << "it is still on";
    _exit(EXIT_FAILURE);
}

void eachStart_GoOff(const char* panelCommand) {
    panel_Do(panelCommand);
    eachStart_AwaitEnd();
}
