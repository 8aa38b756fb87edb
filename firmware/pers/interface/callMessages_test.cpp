#include "pers/interface/callMessages.h"

#include <gtest/gtest.h>

#include <string>

#include "pers/interface/dialMessages.h"
#include "sim/sim.h"

namespace {

std::string heard;
unsigned releases;

void onJob(const JobNotice& notice) {
    heard +=
        std::to_string(notice.result.jobClass) + "," + std::to_string(notice.result.code) + " ";
}
void onLockFree(const RequestLockFree&) { heard += "free "; }
void onAnswer(const DialAnswer& answer) {
    heard += "answer " + std::to_string(answer.tag) + "," + std::to_string(answer.result) + " ";
}
constexpr MsgRow messages[] = {
    on<JobNotice::ID, onJob>,
    on<CallNotice::ID, [] {}>,
    on<RequestLockFree::ID, onLockFree>,
    on<DialAnswer::ID, onAnswer>,
};

uint32_t dial(const DialRequest& request) { return request.textLength; }

}  // namespace

TEST(PersMessages, TheEndOfACallFreesTheRequestLock) {
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    const struct {
        JobResult result;
        std::string heard;
        bool taken;
        unsigned requests;  // counted since the last step
    } steps[] = {
        {{JOB_PRESENTED, 5, 0}, "5,5 ", true, 0},     {{JOB_CLEARED, 2, 0}, "1,2 ", true, 0},
        {{JOB_CLEARED, 8, 0}, "1,8 ", true, 0},       {{JOB_FAILED, 19, 0}, "7,19 free ", false, 1},
        {{JOB_CLEARED, 5, 0}, "1,5 free ", false, 0},
    };
    uint8_t out;
    EXPECT_TRUE(pers_TryTakeRequestLock(5, &out));
    EXPECT_TRUE(pers_TryTakeRequestLock(5, &out));
    EXPECT_FALSE(pers_TryTakeRequestLock(6, &out));
    pers_SetLockReleaseCallback([](uint8_t) { releases++; });
    pers_PostRequest1c13Own(CallRecord{.incoming = 0});
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        heard.clear();
        pers_PostResultNotice({.result = step.result});
        EXPECT_EQ(heard, step.heard);
        EXPECT_EQ(pers_IsRequestLockTaken(), step.taken);
        EXPECT_EQ(pers_ReadRequestCount(true), step.requests);
    }
    EXPECT_EQ(releases, 1u);
}

TEST(PersMessages, ARequestToDialFindsItsMethod) {
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    const DialService services[] = {{.service = 1, .method = 4, .dial = dial},
                                    {.service = 3, .method = 1}};
    const struct {
        uint32_t method;
        std::string heard;
    } rows[] = {{4, "answer 9,12 "}, {1, "answer 9,0 "}, {2, "answer 9,0 "}};
    for (const auto& row : rows) {
        heard.clear();
        pers_AnswerHandler({.method = row.method, .tag = 9, .textLength = 12}, services, 2);
        EXPECT_EQ(heard, row.heard);
    }
}
