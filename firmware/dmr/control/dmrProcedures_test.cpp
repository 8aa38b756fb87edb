#include "dmr/control/dmrProcedures.h"

#include <gtest/gtest.h>

#include <utility>

#include "sim/testing/huntScene.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string ran;
void note(char name) { ran += name; }

void submit(DmrProcKind kind, uint16_t slots, char name) {
    dmrProc_Submit<note>(kind, slots, name);
}

std::string runOf(const std::function<void()>& steps) {
    huntScene_InCp(steps);
    sim_RunFor(1);
    return std::exchange(ran, "");
}

}  // namespace

TEST(DmrProcedures, AReservationHoldsBackWhatNeedsItsTimeslotUntilItsOwnerEndsIt) {
    huntScene_Start(SIM_DMR);
    EXPECT_EQ(runOf([] {
                  dmrProc_ReserveSlots(DMR_SLOT_1, DMR_PROC_VOICE_STARTED);
                  submit(DMR_PROC_STATUS, DMR_SLOT_1, '1');
                  submit(DMR_PROC_STATUS, DMR_SLOT_2, '2');
                  submit(DMR_PROC_STATUS, DMR_SLOTS, 'b');
                  submit(DMR_PROC_STATUS, 0, 'n');
                  submit(DMR_PROC_CALL_MODE, DMR_SLOT_1, 'U');
                  submit(DMR_PROC_SIGNALLING_SENT, DMR_SLOT_1, 'V');  // not the owner
              }),
              "UV2");
    EXPECT_EQ(runOf([] { submit(DMR_PROC_VOICE_STARTED, DMR_SLOT_1, 'R'); }), "R1bn");
    sim_RunFor(10'000);
    EXPECT_EQ(sim_NewErrors(), "");
}

TEST(DmrProcedures, OfTalkKeysTheLastWordCountsAndAnEqualNoticeIsToldOnce) {
    huntScene_Start(SIM_DMR);
    EXPECT_EQ(runOf([] {
                  for (char name : {'r', 'P'}) submit(DMR_PROC_PTT, DMR_SLOT_1, name);
                  for (char name : {'a', 'a', 'b', 'a'})
                      submit(DMR_PROC_LINK_NOTICE, DMR_SLOT_1, name);
              }),
              "Paba");
    EXPECT_EQ(runOf([] {
                  submit(DMR_PROC_STATUS, DMR_SLOT_1, 'x');
                  dmrProc_Stop();
                  submit(DMR_PROC_STATUS, DMR_SLOT_1, 'y');
              }),
              "");
}

TEST(DmrProcedures, AFloodFromOutsideLeavesRoomForTheEndOfAReservation) {
    huntScene_Start(SIM_DMR);
    for (const DmrProcKind kind : {DMR_PROC_RECEIVED, DMR_PROC_ANSWER, DMR_PROC_SEND_DATA}) {
        const std::string run = runOf([=] {
            dmrProc_ReserveSlots(DMR_SLOTS, DMR_PROC_SIGNALLING_SENT);
            for (int i = 0; i < 30; i++) submit(kind, DMR_SLOT_1, '.');
            submit(DMR_PROC_SIGNALLING_SENT, DMR_SLOTS, 'R');
        });
        EXPECT_TRUE(run.starts_with("R........")) << kind << ": " << run;
        EXPECT_NE(sim_NewErrors(), "");
    }
}

TEST(DmrProcedures, TheEndOfACallIsAskedForOnceUntilSomethingElseIs) {
    huntScene_Start(SIM_DMR);
    EXPECT_EQ(runOf([] {
                  dmrProc_ReserveSlots(DMR_SLOTS, DMR_PROC_SIGNALLING_SENT);
                  for (int i = 0; i < 30; i++) submit(DMR_PROC_RELEASE, DMR_SLOT_1, 'e');
                  submit(DMR_PROC_VOICE_CALL, DMR_SLOT_1, 'c');
                  submit(DMR_PROC_RELEASE, DMR_SLOT_1, 'e');
                  submit(DMR_PROC_SIGNALLING_SENT, DMR_SLOTS, 'R');
              }),
              "Rece");
    EXPECT_EQ(sim_NewErrors(), "");
}
