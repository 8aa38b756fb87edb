#include "service/sercmd/serCmd.h"

#include <gtest/gtest.h>

#include "cp/task/stunKill.h"
#include "pers/channel/userChannel.h"
#include "pers/talk/volumeLevel.h"
#include "personality/pages.h"
#include "platform/osVersion.h"
#include "service/sercmd/serTestBridge.h"
#include "service/testmode/commandTable.h"
#include "settings/radio.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr const char* CHANNEL_3 = "g01305\r";
constexpr const char* ON_CHANNEL_3 = ".p0921001000370\r.";

std::string answerTo(SimController& controller, const std::string& typed) {
    controller.written.clear();
    controller.type(typed);
    sim_RunFor(200);
    return controller.written;
}

SimEnd withRadio(void (*test)(SimController& controller)) {
    sim_MakeRadio();
    return sim_Boot(~0u, [test] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimController controller;
        test(controller);
    });
}

struct Step {
    std::string command;
    std::string frames;
};
void expectAnswers(SimController& controller, const std::vector<Step>& steps) {
    for (const Step& step : steps)
        EXPECT_EQ(controller.ask(step.command), step.frames) << step.command;
}

}  // namespace

TEST(SerCmd, AnswersEachLineByteForByte) {
    const auto test = [](SimController& controller) {
        const Step steps[] = {
            {"q002F\r", ".m0862103.069B\r."},
            {"q01aCD\r", ".c0100C\r."},
            {"q01dCA\r", ".q050DC1111\r."},
            {"q0453185A\r", "..e03202A4\r."},
            {CHANNEL_3, ON_CHANNEL_3},
            {"f030559D\r", ".p08311CTCSS13\r."},
            {"g01702\r", ".e03002A6\r."},      // wrong checksum
            {"k0035\r", ".e03001A7\r."},       // no such command
            {"g051234535\r", ".e03003A5\r."},  // five digits
            {"\n 7e01109\r", "."},
            {std::string(300, 'g') + "\r", ".e03002A6\r."},
            {"f*\r", "."},
            {"g01300\r", ".05\rp0921001000370\r."},  // helped with the checksum
            {"f!\r", "."},
            {"g01300\r", ".e03002A6\r."},
        };
        for (const auto& [typed, answer] : steps) EXPECT_EQ(answerTo(controller, typed), answer);
        EXPECT_NE(answerTo(controller, "fv\r").find(baseLib_VersionString()), std::string::npos);
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, ChangesChannelsAndSaysWhereItIs) {
    const auto test = [](SimController& controller) {
        expectAnswers(controller, {
                                      {"g9", "e003"},
                                      {"g030002", "p210030002"},
                                      {"g030009", "e003"},
                                      {"g1", "p210030001"},  // within the zone
                                      {"f052", "p210030001"},
                                      {"f055", "p311Region A"},
                                      {"f91", "p07"},
                                      {"g2", "e005"},  // not while it transmits
                                      {"f90", "p08"},
                                      {"v0020", "p07 p23000"},  // the talk key
                                      {"v0120", "p08 p23001"},
                                      {"f052", "p210030001"},
                                      {"f054", ""},
                                  });
        pers_SelectUserChannel(1);  // the same number in another zone
        sim_RunFor(100);
        EXPECT_EQ(controller.heard(), "p210010001 p311Simplex");
        expectAnswers(controller, {{"f040", ""}, {"g2", ""}, {"qa", "c0"}});
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, AnswersQueriesAndRefusesWhatIsWrong) {
    const auto test = [](SimController& controller) {
        expectAnswers(controller, {
                                      {"q81", "q08012001"},
                                      {"q87", "q080710.0.0.2"},
                                      {"q80", "e001"},
                                      {"q88", "e006"},
                                      {"qA", "e003"},
                                      {"q9", "e001"},
                                      {"qb", "f0"},
                                      {"qc", "q0C000000"},
                                      {"q1", "s"},
                                      {"q5412", "e003"},
                                      {"d31234", "e006"},
                                      {"d31201", "e003"},
                                      {"d41234", "e003"},
                                      {"d0123G", "e003"},
                                      {"d70", "e003"},
                                      {"d816776416", "e003"},
                                      {"d9520024", "e003"},
                                      {"d9812", "e003"},
                                      {"c4", "e003"},
                                      {"v0441", "e003"},
                                      {"v0035", ""},
                                      {"b12345", "e001"},
                                      {"u00", "e001"},
                                      {"f00", "e006"},
                                      {"f01", "e003"},
                                      {"f005", "e003"},
                                      {"f0104", "e003"},
                                      {"f062", "e003"},
                                      {"fa1", "e003"},
                                      {"fb1", "e001"},
                                      {"f22", "e006"},
                                      {"f52", "e001"},
                                      {"f92", "e003"},
                                      {"f314", "e003"},
                                      {"f3254", "e003"},
                                      {"t+H", "e006"},
                                      {"t+1", "e003"},
                                      {"z105ABC", "e003"},
                                      {"z105AB", "p22050A"},
                                      {"z205", "p220506"},
                                      {"z305", "e006"},
                                      {"w1005001", "e001"},
                                      {"f061", ""},
                                      {"w1005001", "w1000001008"},
                                      {"w1005002", "e003"},
                                      {"w1000001", ""},
                                      {"w1005001", "e003"},
                                      {"w1001001", ""},
                                      {"w1006001007", "w1001001007FFFF000000000000"},
                                      {"w1006001008", "e003"},
                                      {"w0402110", "e003"},
                                      {"w0802", "e003"},
                                      {"w0800$GPRMC", "e006"},  // it has its own receiver
                                      {"w1100", "w0B0000"},
                                      {"w0900", "e003"},
                                      {"w0002", "?TxRx:440.100000:440.100000"},
                                  });
        EXPECT_EQ(controller.ask("q547").substr(0, 7), "j04725 ");
        osMsg_PostCall(TASK_ID_PERS, [] {
            const SchedulerLock together;
            EXPECT_TRUE(serCmd_RunTestCommand("47", 47));
            sidata_ReplyTextFinal(SICCTM_CMD_ID_DSP_READ_123, "the answer to somebody else");
        });
        sim_RunFor(100);
        EXPECT_EQ(controller.heard().substr(0, 7), "j04725 ");
        EXPECT_EQ(controller.ask("q3").substr(0, 3), "v00");
        EXPECT_EQ(controller.ask("w00031000005", 120).substr(0, 3), "?D:");
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, SetsTheVolumeOnlyWhileItHasIt) {
    Personality pages = pages_Default();
    for (const uint32_t isTrunked : {0, 1}) {
        pages.set(radio_startsTrunked, 0, 0, isTrunked);
        EXPECT_TRUE(sim_WithNewRadio(pages, [] {
            sim_RunFor(2000);
            const uint8_t usersLevel = pers_GetSelectedUnit();
            SimController controller;
            expectAnswers(controller,
                          {{"f0205", "e006"}, {"f011", ""}, {"f0205", ""}, {"f0226", "e003"}});
            EXPECT_EQ(pers_GetSelectedUnit(), 51);
            expectAnswers(controller, {{"f010", ""}, {"f0225", "e006"}});
            EXPECT_EQ(pers_GetSelectedUnit(), usersLevel);
        })) << isTrunked;
    }
}

// Whatever a line does to a frame, the next good one is understood; in the worst case after a
// pause, which shows that a payload doesn't go on behind the Return.
TEST(SerCmd, GetsOverDamagedFrames) {
    const auto test = [](SimController& controller) {
        for (const std::string frame : {"g01206\r", "s0A001234567818\r", "a7F\r"}) {
            for (size_t i = 0; i + 1 < frame.size(); i++) {
                std::string dropped = frame, doubled = frame, damaged = frame;
                dropped.erase(i, 1);
                doubled.insert(i, 1, frame[i]);
                damaged[i] = 'F';
                for (const std::string& line : {dropped, doubled, damaged}) {
                    answerTo(controller, line);
                    sim_RunFor(1000);
                    EXPECT_EQ(controller.ask("q"), "m62103.06") << line;
                }
            }
        }
        EXPECT_EQ(answerTo(controller, "s7A001234567818\r"), ".e03002A6\r.");  // at once
        EXPECT_EQ(controller.ask("q"), "m62103.06");
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, ASlowReaderLosesWholeFrames) {
    const auto test = [](SimController& controller) {
        controller.written.clear();
        controller.setRoom(7);
        for (int i = 0; i < 300; i++) {
            controller.send(i % 2 == 0 ? "q3" : "g2");
            sim_RunFor(10);
        }
        controller.send("g3");
        sim_RunFor(100);
        EXPECT_EQ(pers_GetUserChannel(), 3);
        controller.setRoom(SIZE_MAX);
        sim_RunFor(2000);
        const std::string heard = controller.heard();
        EXPECT_GT(heard.size(), 100u);
        EXPECT_EQ(heard.find('?'), std::string::npos) << heard;
        EXPECT_EQ(controller.ask("qa"), "c0");
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, AKilledRadioTakesNoCommands) {
    const auto test = [](SimController& controller) {
        radioSvc_SetStunKillState(RADIO_KILLED, STUNNED_ON_CHANNEL);
        sim_RunFor(500);
        EXPECT_EQ(answerTo(controller, "q002F\rg01305\rf0291CE\r"), "");
        EXPECT_EQ(pers_GetUserChannel(), 1);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    };
    EXPECT_EQ(withRadio(test), SIM_FINISHED);
}

TEST(SerCmd, ACaretRestartsTheRadio) {
    const auto test = [](SimController& controller) {
        controller.type("^");
        sim_RunFor(20'000);
    };
    EXPECT_EQ(withRadio(test), SIM_RESTARTED);
}
