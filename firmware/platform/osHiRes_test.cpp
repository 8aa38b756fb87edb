#include "platform/osHiRes.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/osClock.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "sim/sim.h"

namespace {

struct Run {
    uintptr_t argument;
    RawTime at;
};
std::vector<Run> runs;
std::vector<TaskId> identities;

void note(uintptr_t argument) {
    runs.push_back({argument, osClock_RawNow()});
    if (osTask_CurrentId() != TASK_ID_HIRES_TIMER) runs.clear();
}

}  // namespace

TEST(OsHiRes, RunsEveryEntryOnTimeAlsoWhenAFurtherOneIsRefused) {
    const uint32_t delaysUs[] = {5'831,  4'165, 250, 0,     15'000, 401,    299,
                                 12'000, 4'165, 450, 9'999, 20'000, 30'000, 700};
    std::vector<RawTime> due;
    const auto insert = [&](uint32_t delayUs) {
        due.push_back(osClock_RawNow() + osClock_UsToRaw(delayUs));
        return osHiRes_Insert(delayUs, due.size() - 1, note);
    };
    for (const uint32_t delayUs : delaysUs) ASSERT_EQ(insert(delayUs), 0);
    ASSERT_GE(runs.size(), 3u);  // what was due at once has given its place back
    while (insert(25'000) == 0) ASSERT_LT(due.size(), 20u);
    due.pop_back();
    sim_RunFor(40);
    ASSERT_EQ(runs.size(), due.size());
    for (size_t i = 0; i < runs.size(); i++) {
        EXPECT_EQ(runs[i].at, due[runs[i].argument]);
        if (i == 0) continue;
        EXPECT_GE(runs[i].at, runs[i - 1].at);
        EXPECT_TRUE(runs[i].at > runs[i - 1].at || runs[i].argument > runs[i - 1].argument);
    }
}

TEST(OsHiRes, NestsInsideTimersAndItself) {
    SoftTimer* timer = osTimer_CreateFunction([] {
        EXPECT_EQ(osTimer_HiResStart(100,
                                     [] {
                                         identities.push_back(osTask_CurrentId());
                                         (void)osTimer_HiResStart(1'000, [] {
                                             identities.push_back(osTask_CurrentId());
                                         });
                                     }),
                  0);
        identities.push_back(osTask_CurrentId());
    });
    osTimer_Start(timer, 10);
    sim_RunFor(20);
    const std::vector<TaskId> expected{TASK_ID_HIRES_TIMER, TASK_ID_TIMER, TASK_ID_HIRES_TIMER};
    EXPECT_EQ(identities, expected);
    EXPECT_EQ(osTask_CurrentId(), TASK_ID_FOREIGN);
}
