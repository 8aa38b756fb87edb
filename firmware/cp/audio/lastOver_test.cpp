#include "cp/audio/lastOver.h"

#include <gtest/gtest.h>

#include "sim/dsp/dspChip.h"
#include "sim/dsp/voiceStore.h"
#include "sim/testing/wholeRadio.h"

namespace {

int first = LAST_OVER_NO_LOCK, second = LAST_OVER_NO_LOCK;

void startAndConfirm() {
    lastOver_MarkStart();
    sim_RunFor(0);
    dspChip_ReportWords(83, 0);
}

}  // namespace

TEST(LastOver, RecordsOnlyWhatTheDspConfirmsAndNobodyForbids) {
    const struct {
        void (*action)();
        LastOverState atOnce, later;
    } steps[] = {
        {lastOver_MarkStart, LoIdle_St, LoIdle_St},  // this DSP can't record
        {[] { voiceStore_SetCanRecord(true); }, LoIdle_St, LoIdle_St},
        {lastOver_MarkStart, LoStarting_St, LoIdle_St},
        {startAndConfirm, LoRecording_St, LoRecording_St},
        {lastOver_MarkEnd, LoEnding_St, LoIdle_St},
        {startAndConfirm, LoRecording_St, LoRecording_St},
        {[] { lastOver_Disable(&first); }, LoEnding_St, LoDisabled_St},
        {[] { lastOver_Disable(&second); }, LoDisabled_St, LoDisabled_St},
        {lastOver_Delete, LoDisabled_St, LoDisabled_St},
        {[] { lastOver_Enable(&first); }, LoDisabled_St, LoDisabled_St},
        {[] { lastOver_Enable(&second); }, LoDeleting_St, LoIdle_St},
    };
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [&] {
        for (const auto& step : steps) {
            step.action();
            sim_RunFor(0);
            EXPECT_EQ(lastOver_State(), step.atOnce) << "step " << &step - steps;
            sim_RunFor(200);
            EXPECT_EQ(lastOver_State(), step.later) << "step " << &step - steps;
        }
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}
