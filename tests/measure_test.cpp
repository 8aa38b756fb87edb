// A technician measures and aligns one radio, and sends test signals to a second one.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "hal/dsp/dspHealth.h"
#include "pers/interface/headMessages.h"
#include "rf/synth/baseband.h"
#include "service/testmode/commandTable.h"
#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/voiceStore.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/technician.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr const char* DONE = "\r-";
constexpr const char* WRONG = "{C02}\r-";
constexpr const char* REFUSED = "{C03}\r-";

void newRadio() {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
}

template <class User>
void startFor(const std::function<void(User& user)>& work) {
    const SimEnd end = sim_Boot(~0u, [&] {
        User user;
        work(user);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

void onChannel1(const std::function<void(Technician& technician)>& work) {
    newRadio();
    startFor<Technician>([&](Technician& technician) {
        EXPECT_EQ(technician.ask("400 1"), DONE);
        sim_RunFor(200);
        sim_NewErrors();
        work(technician);
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

struct Step {
    std::string line;
    std::string answer = DONE;
    std::string toDsp = "";  // one of the commands that the DSP gets for it
};

void expectAnswers(SimPrompted& user, std::initializer_list<Step> steps) {
    for (const Step& step : steps) {
        std::string traffic = "\n";
        dspChip_Watch(&traffic);
        EXPECT_EQ(user.ask(step.line), step.answer) << step.line;
        dspChip_Watch(nullptr);
        EXPECT_NE(traffic.find('\n' + step.toDsp), std::string::npos) << step.line << traffic;
    }
}

bool hears(const char* text) { return audioPage_Text().find(text) != std::string::npos; }

std::string announcement(size_t size, unsigned seed) {
    std::minstd_rand random(seed);
    std::string bytes;
    while (bytes.size() < size) bytes += static_cast<char>(random() >> 8);
    return bytes;
}

}  // namespace

TEST(Measure, FindsLevelSquelchAndBestTuning) {
    onChannel1([](Technician& technician) {
        expectAnswers(technician, {{"25", " 0\r-"}, {"378", " -1280\r-"}});
        air_PutTestCarrier(440'100'000, -800, 0);
        sim_RunFor(200);
        expectAnswers(technician, {{"25", " 1\r-"},
                                   {"378", " -800\r-"},
                                   {"376 1000"},
                                   {"378", " -859\r-"},
                                   {"313 -700", " 0\r 100\r-"},
                                   {"87 1"},
                                   {"119 -70 3"}});
        sim_RunFor(200);
        expectAnswers(technician, {{"25", " 0\r-"},  // the carrier is too weak for it now
                                   {"117 440100000 0", WRONG},
                                   {"117 440100000", " 144\r -800\r-"},
                                   {"376", " 1694\r-"}});
        air_PutTestCarrier(470'000'000, -600, 0);
        expectAnswers(technician, {{"117 470000000 1 150", " 252\r -600\r-"}});
    });
}

TEST(Measure, LeavesTheReceiverToTheDsp) {
    onChannel1([](Technician& technician) {
        expectAnswers(technician, {{"711 1", "Selected DMR L1 Timer\r-"},
                                   {"117 440100000", REFUSED},
                                   {"297 440100000", REFUSED},
                                   {"300 0", REFUSED},
                                   {"711 0", "Selected MPU\r-"}});
    });
}

TEST(Measure, ASecondSweepOrMeanStartsAnew) {
    onChannel1([](Technician& technician) {
        const auto interrupt = [&](const char* line) {
            technician.type(line);
            sim_RunFor(600);
            sidata_ReplyTextFinal(0, "report");  // lets him type again
            EXPECT_EQ(technician.answer(), "report\r-");
        };
        air_PutTestCarrier(440'100'000, -500, 0);
        interrupt("117 440100000\r");
        air_PutTestCarrier(405'000'000, -900, 0);
        expectAnswers(technician, {{"117 405000000", " 18\r -900\r-"}, {"379 3000"}});
        interrupt("313 0\r");
        expectAnswers(technician, {{"387", " 0\r-"}});
        sim_RunFor(3000);
        EXPECT_EQ(technician.written, "");
    });
}

TEST(Measure, AForcedLineHoldsTheTransmitterOrTheReceiver) {
    onChannel1([](Technician& technician) {
        const auto after = [&](const char* line) {
            EXPECT_EQ(technician.ask(line), DONE) << line;
            sim_RunFor(200);
            return rfBlock_OnAir();
        };
        EXPECT_FALSE(after("374 41 0").receives);
        EXPECT_TRUE(after("374 41 1").receives);
        EXPECT_TRUE(after("33").keyed);
        EXPECT_FALSE(after("374 43 1").keyed);
        EXPECT_TRUE(after("374 43 0").keyed);
        EXPECT_FALSE(after("374 42 0").keyed);
    });
}

TEST(Measure, SwitchesWhatItSays) {
    onChannel1([](Technician& technician) {
        expectAnswers(technician,
                      {{"46", " 7498\r 2346\r-"},
                       {"44 1001"},
                       {"44", " 0\r-"},
                       {"374 43 1"},
                       {"374 43", " 1\r-"},
                       {"374 43 0"},
                       {"374 43", " 0\r-"},
                       {"374 44", WRONG},
                       {"374 61 0", REFUSED},
                       {"375 1"},
                       {"374 62", " 0\r-"},
                       {"330 300", WRONG},
                       {"330 104 2000"},
                       {"330 360", " 2000\r-"},
                       {"338 5 1abcd", "Set r5 (0x5) = 1ABC\r-"},
                       {"338 126", WRONG},
                       {"507 77"},
                       {"507", " 77\r-"},
                       {"118 7", WRONG},
                       {"118 12", DONE, "74:"},
                       {"88", " 3\r-"},
                       {"402 4", WRONG},
                       {"402 12", WRONG},
                       {"402 2"},
                       {"402 7",
                        "Automatic PinSwitch Control On\rRx Front-end Attenuation Switched In\r"
                        "Pin Switch switching status Off\r\r-"},
                       {"362 1 100"},
                       {"362 1 7000", WRONG},
                       {"362 1", "Mixing Frequency. 100\r-"},
                       {"362 5 3", WRONG},
                       {"362 5 3 4"},
                       {"362 5", "Confidence time tone, gap. 3 4\r-"},
                       {"362 99 1", WRONG},
                       {"361 99 5"},
                       {"321 131", DONE, "122: 001F"},
                       {"321 132", WRONG},
                       {"322 R1 C 1000 100", WRONG},
                       {"322 R1 F 1000 100", DONE, "29: 0001, 0005, 0064, 0064"},
                       {"323 R1 C", WRONG},
                       {"323 R1 E", DONE, "28: 0001, 0003"},
                       {"324 R2", DONE, "28: 0002, 0002"},
                       {"308 RH 0", DONE, "26:"},
                       {"24"},
                       {"26"},
                       {"137", " 0\r-"},
                       {"705 1", "0\r\r-"},
                       {"705 1"},
                       {"704 3", WRONG},
                       {"710 23", WRONG},
                       {"710 3", DONE, "107: 0003"},
                       {"716 0", DONE, "36: 0000"},
                       {"502 70 40 123", REFUSED},
                       {"504 " + std::string(50, 'R'), WRONG},
                       {"517 t", "IOAPAS_VA_ERROR_INVALID_SLOT_NUM\r-"},
                       {"518 t", "Recording time stamp unavailable.\r-"},
                       {"402 4 100"}});
        unsigned changes = 0;
        for (uint32_t was = 1, ms = 0; ms < 1060; ms += 20) {
            sim_RunFor(10);
            changes += std::exchange(was, rf_ReadBasebandField(BB_RX_ATTENUATOR)) != was;
        }
        EXPECT_EQ(changes, 10u);

        expectAnswers(technician, {{"513 48"}});
        sim_RunFor(60);
        EXPECT_TRUE(hears("an alert")) << audioPage_Text();
    });
}

TEST(Measure, ReportsWhatTheDspAndTheControlHeadSay) {
    onChannel1([](Technician& technician) {
        expectAnswers(technician, {{"903 assign 3 r1", WRONG},
                                   {"903 report 8", WRONG},
                                   {"903 assign 3 R9", "Assigned tap 10 to stream 3\r-"},
                                   {"903 report 3", "min, max\r\r-"},
                                   {"903 resume"}});
        sim_RunFor(220);
        expectAnswers(technician, {{"903 pause"},
                                   {"903 report 3", "min, max\r0, 0\r0, 0\r-"},
                                   {"903 report 2", "min, max\rnull, null, \rnull, null, \r-"},
                                   {"903 resume"}});
        sim_RunFor(11'000);
        const std::string all = technician.ask("903 report-all");
        EXPECT_EQ(std::ranges::count(all, '\r'), 1 + DSP_INSTR_RECORDS);

        dspChip_ReportWords(73, 0, 0x2121, 0x6162, 0x6364, 0x6566, 0x6768, 0x696A, 0x6B6C);
        sim_RunFor(50);
        EXPECT_EQ(std::exchange(technician.written, {}),
                  "\xEE\xEE"
                  "abcdefghijkl!");

        pers_Post(HeadErrorDump{.error = 7, .file = "keys.c", .line = 12, .taskName = "scan"});
        EXPECT_EQ(technician.answer(),
                  "CH: System Error Dump\rSystem Error:  0x00000007\r - in File:    keys.c\r"
                  " - in Line:    12\r - aux. Info:  0x00000000 0x00000000\r"
                  "ActiveTask Id: 0 scan\r\r-");
    });
}

TEST(Measure, ASecondRadioHearsTheTestSignals) {
    const auto send = [] {
        Technician technician;
        expectAnswers(technician, {{"400 1"}, {"366 1 885 0 130 8765", WRONG}, {"10 1 12", WRONG}});
        sim_RunUntil(3000);
        technician.type("33\r");  // a program types on before the carrier stands
        for (int i = 0; i < 1000 && !technician.written.ends_with(DONE); i++) {
            const SchedulerLock othersRunAtItsEnd;
            cpu_WaitUntil(simClock_Now() + UART_BYTE_TIME);
        }
        EXPECT_EQ(std::exchange(technician.written, {}), DONE);
        expectAnswers(technician, {{"366 1 885 0 130 8765"}, {"368 1 885 0 0", WRONG}});
        sim_RunUntil(4000);
        expectAnswers(technician, {{"32"}, {"366 0"}, {"10 0 1234", REFUSED}, {"33"}});
        sim_RunUntil(5000);
        expectAnswers(technician, {{"10 6", REFUSED}, {"10 0 41FF1234"}, {"32", REFUSED}});
        sim_RunUntil(6000);
        expectAnswers(technician, {{"10"}, {"32"}, {"400 5"}});
        sim_RunUntil(7000);
        expectAnswers(technician, {{"33"}, {"502 70 40 12a", WRONG}});
        sim_RunUntil(8000);
        expectAnswers(technician, {{"502 70 40 12346-123457"}, {"32"}});
        sim_RunUntil(10'000);
        expectAnswers(technician, {{"361 1 17500"}, {"361 2 300"}, {"360", DONE, "68:"}});
        EXPECT_EQ(air_ReceptionAt(441'500'000, 0).carrier, nullptr);
    };
    const auto receive = [] {
        Technician technician;
        expectAnswers(technician, {{"400 1"}, {"368 1 885 0 0"}, {"17", " 0\r-"}});
        sim_RunUntil(3800);
        EXPECT_TRUE(hears("88.5")) << audioPage_Text();
        expectAnswers(technician, {{"17", " 1\r-"}, {"368 0"}, {"10 6"}, {"25", REFUSED}});
        sim_RunUntil(4900);
        EXPECT_FALSE(hears("88.5")) << audioPage_Text();
        sim_RunUntil(6500);
        const std::string words = std::exchange(technician.written, {});
        EXPECT_TRUE(words.starts_with("\n\r3b28 41ff 1234 41ff 1234 41ff ")) << words;
        expectAnswers(technician, {{"10"}, {"400 5"}});
        sim_RunUntil(9900);
        technician.written.clear();
        expectAnswers(technician, {{"503", " 1 12345 7 0 1\r\r-"}, {"503", " 0 0 0 0 0\r\r-"}});
    };
    sim_Fleet({{send}, {receive}});
}

TEST(Announcements, AreStoredReadAndPlayedAfterARestart) {
    constexpr size_t WHOLE_BLOCKS = 4 * 1024;  // as the DSP reads them out
    const std::string first = announcement(WHOLE_BLOCKS, 1), second = announcement(3000, 2);
    newRadio();
    startFor<VoiceTool>([&](VoiceTool& tool) {
        expectAnswers(tool, {{"van", "0008F8\r>"},
                             {"varm", "{C30}\r>"},  // not before b
                             {"b", ">"},
                             {"varm", ">", "133: 0000, 0007"},
                             {"varm0008", "{C26}\r>"},
                             {"var0008", "{C26}\r>"},
                             {"var0000", "{C28}\r>"},
                             {"vaf0000", "{C30}\r>"},
                             {"vac00", "{C05}\r>"},
                             {"vaw000000015500", "{C02}\r>"},
                             {"vaw" + tool.part(0, first, 9, 10), "{C03}\r>"}});
        EXPECT_EQ(tool.send(0, first), ">");
        expectAnswers(tool, {{"var0001", "{C30}\r>"}, {"vaf0000", ">"}, {"vac0000", ">"}});
        EXPECT_TRUE(tool.holds(0, first));
        EXPECT_EQ(tool.send(2, second), ">");
        expectAnswers(tool, {{"vaf0002", ">"}, {"vav", ">"}, {"b", ">"}});
        const std::string part = "vaw" + tool.part(3, first, 0, 200);
        expectAnswers(tool, {{part, ">"}, {"a", ">"}, {"b", ">"}, {part, ">"}, {"b", ">"}});
        EXPECT_EQ(tool.send(1, first), ">");  // and the power fails
    });
    startFor<VoiceTool>([&](VoiceTool& tool) {
        EXPECT_TRUE(tool.holds(0, first));
        EXPECT_TRUE(tool.holds(2, second));
        EXPECT_EQ(tool.ask("var0001"), "{C28}\r>");
    });
    startFor<Technician>([](Technician& technician) {
        expectAnswers(technician, {{"400 1"}, {"516 0"}});
        sim_RunFor(1000);
        EXPECT_TRUE(hears("an alert")) << audioPage_Text();
        EXPECT_EQ(technician.answer(), "Playback Done\r-");
    });
}

TEST(Announcements, ADspWithEnoughSlotsPassesTheFlashTest) {
    voiceStore_SetCount(64);
    onChannel1([](Technician& technician) {
        expectAnswers(technician, {{"517 T", "Slot verification passed\rTest Command Successful\r-",
                                    "133: 0007, 0001"}});
    });
}
