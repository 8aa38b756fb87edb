#include "pers/core/callArbiter.h"

#include <gtest/gtest.h>

#include "cp/task/radioEvents.h"
#include "sim/sim.h"

namespace {

SlotClient a, b, c;
std::string told;

void tell(const uintptr_t* name, const char* what) {
    told += static_cast<char>(*name) + std::string(what);
}

void start() {
    sim_StartTask(TASK_ID_PERS, nullptr);
    radioSvc_InitEvents();
    radioSvc_AddEventListener(
        [](RadioEvent event) { told += event == RADIO_EVENT_CALLS_BUSY ? "busy " : "idle "; });
    uintptr_t name = 'a';
    for (SlotClient* client : {&a, &b, &c}) {
        pers_RegisterSlotClient(
            client, [](const uintptr_t* who) { tell(who, " has it "); },
            [](const uintptr_t* who) { tell(who, " must go "); },
            [](const uintptr_t* who) { tell(who, " waits "); }, name++);
    }
}

}  // namespace

TEST(CallArbiter, OneHoldsItAndTheMostUrgentIsNext) {
    const struct {
        void (*action)();
        const char* told;
    } steps[] = {
        {[] { pers_PostSlotRequest(&b, 5); }, "busy b has it "},
        {[] { pers_PostSlotRequest(&a, 5); }, "a waits "},  // an equal takes nothing away
        {[] { pers_PostSlotRelease(&c); }, ""},
        {[] { pers_PostSlotRequest(&c, 7); }, "b must go "},
        {[] { sim_RunFor(5900); }, ""},
        {[] { pers_PostSlotStepAside(&b); }, "c has it "},
        {[] { sim_RunFor(7000); }, ""},
        {[] { pers_PostSlotRelease(&a); }, ""},
        {[] { pers_PostSlotRelease(&c); }, "b has it "},
        {[] { pers_PostSlotRequest(&a, 6); }, "b must go "},
        {[] { pers_PostSlotRequest(&c, 9); }, ""},
        {[] { pers_PostSlotUnregister(&b, [](const uintptr_t* who) { tell(who, " is gone "); }); },
         "c has it a waits b is gone "},
        {[] { pers_PostSlotRelease(&c); }, "a has it "},
        {[] { pers_PostSlotRequest(&b, 8); }, "a must go "},
        {[] { pers_PostSlotRelease(&b); }, ""},
        {[] { pers_PostSlotStepAside(&a); }, "a has it "},  // for nobody
        {[] { pers_PostSlotRelease(&a); }, "idle "},
    };
    start();
    for (const auto& step : steps) {
        told.clear();
        step.action();
        EXPECT_EQ(told, step.told) << "step " << &step - steps;
    }
}

TEST(CallArbiter, AHolderWhoNeverGivesWayStopsTheRadio) {
    start();
    pers_PostSlotRequest(&a, 3);
    const SimStop stop = sim_StopOf([] {
        pers_PostSlotRequest(&b, 7);
        sim_RunFor(6100);
    });
    EXPECT_TRUE(stop.stopped && stop.a == 3 && stop.b == 7);
}
