#include "cp/channel/contextSwitch.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

std::string trace;
void (*releaseContinues)();

// A context that writes down what is asked of it, under its letter.
struct Context : ContextRecord {
    char letter;
};
Context contexts[2];

template <size_t Which>
constexpr ChannelHandlerSet handlersOf{
    .create = []() -> ContextRecord* {
        trace += contexts[Which].letter + std::string("create ");
        return &contexts[Which];
    },
    .prepare = [](ContextRecord*) { trace += contexts[Which].letter + std::string("prepare "); },
    .entered = [](ContextRecord*) { trace += contexts[Which].letter + std::string("entered "); },
    .release =
        [](ContextRecord*, void (*released)()) {
            trace += contexts[Which].letter + std::string("release ");
            releaseContinues = released;
            return Which == 0;
        },
    .destroy = [](ContextRecord*) { trace += contexts[Which].letter + std::string("destroy "); },
};

// A kind that stands on another one.
template <char Letter>
constexpr ContextKindEntry kindOf{
    .parent = Letter == 'C' ? CONTEXT_KIND_2 : CONTEXT_NONE,
    .start =
        [](const ContextRecord*) {
            trace += Letter + std::string("start ");
            ctxKind_OnEvent(Letter == 'C' ? CONTEXT_KIND_1 : CONTEXT_KIND_2, CONTEXT_STARTED);
        },
    .stop =
        [] {
            trace += Letter + std::string("stop ");
            ctxKind_OnEvent(Letter == 'C' ? CONTEXT_KIND_1 : CONTEXT_KIND_2, CONTEXT_STOPPED);
        },
    .enter = [] { trace += Letter + std::string("enter "); },
    .end = [] { trace += Letter + std::string("end "); },
};

ContextAnswer answer;
template <ContextRequest Request, size_t Which>
void request() {
    answer = ctxSw_RequestSwitch(Request, handlersOf<Which>);
}

}  // namespace

TEST(ContextSwitch, GoesFromOneContextToTheNext) {
    const struct {
        void (*request)();
        ContextAnswer answer;
        const char* trace;
    } steps[] = {
        {request<CONTEXT_LEAVE, 0>, CONTEXT_HAS_NONE, ""},
        {request<CONTEXT_ENTER, 0>, CONTEXT_SWITCHES,
         "Acreate Penter Center Aprepare Pstart Cstart Aentered "},
        {request<CONTEXT_ENTER, 1>, CONTEXT_SWITCHES,
         "Cstop Pstop Arelease Cend Pend "
         "Bcreate Bprepare Adestroy Bentered "},
        {request<CONTEXT_LEAVE, 0>, CONTEXT_SWITCHES, "Brelease "},  // which takes its time
        {request<CONTEXT_ENTER, 0>, CONTEXT_CHANGES_ALREADY, ""},
        {[] { releaseContinues(); }, CONTEXT_CHANGES_ALREADY, "Bdestroy Adestroy "},  // A has asked
        {request<CONTEXT_LEAVE, 0>, CONTEXT_HAS_NONE, ""},
    };
    RunningCp radio;
    radio.Start();
    ctxKind_Register(CONTEXT_KIND_1, kindOf<'C'>);
    ctxKind_Register(CONTEXT_KIND_2, kindOf<'P'>);
    contexts[0].letter = 'A';
    contexts[0].contextKind = CONTEXT_KIND_1;
    contexts[1].letter = 'B';
    contexts[1].rxFrequency = 441'000'000;
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        osMsg_PostCall(TASK_ID_CP, step.request);
        sim_RunFor(100);
        EXPECT_EQ(answer, step.answer);
        EXPECT_EQ(std::exchange(trace, {}), step.trace);
    }
}

TEST(ContextSwitch, WaitsForTheEndOfATransmission) {
    RunningCp radio;
    radio.Start();
    ASSERT_EQ(radio.Enter(runningCp_Channel(440'100'000)), CONTEXT_SWITCHES);
    osMsg_Send(TASK_ID_CP, TxRequest{});
    sim_RunFor(20);
    EXPECT_EQ(radio.Enter(runningCp_Channel(441'000'000)), CONTEXT_TRANSMITS);
    osMsg_Send(TASK_ID_CP, TxCancel{});
    sim_RunFor(20);
    EXPECT_EQ(radio.Enter(runningCp_Channel(441'000'000)), CONTEXT_SWITCHES);
    EXPECT_NEAR(rfBlock_OnAir().receiveHz, 441'000'000, 10);
}
