#include "sim/dsp/dspChip.h"

#include <gtest/gtest.h>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "sim/dsp/burstModem.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/hearing.h"
#include "sim/sim.h"
#include "sim/testing/runningDsp.h"

namespace {

template <size_t Words>
struct Record {
    Be16 words[Words];
};

Heard heard;

}  // namespace

// The radio waits for these events, for some of them without end.
TEST(DspChip, AnswersEveryRequestWithItsEvent) {
    const struct {
        const char* event;
        uint32_t withinMs;
        void (*request)();
    } cases[] = {
        {"event 13:", 100,
         [] {
             dsp_Cmd11(Record<8>{{0, 1000, 1000, 50, 9000, 90, 0, 0}});
             dsp_Cmd12();
         }},
        {"event 13:", 10,  // a silent tone that is stopped
         [] {
             dsp_Cmd11(Record<8>{{0, 15000, 15000, 50, 0, 9000, 0, 0}});
             dsp_Cmd12();
             dsp_Cmd13();
         }},
        {"event 14:", 10,  // an empty voice slot
         [] {
             dsp_Cmd11(Record<8>{{1, 0, 0, 0, 0, 0, 7, 8191}});
             dsp_Cmd12();
         }},
        {"event 20:", 200,
         [] {
             Record<42> table{{0x1001, 0x3022}};
             table.words[32] = 40;
             table.words[33] = 60;
             table.words[40] = 4;
             dsp_Cmd23(table);
             dsp_Cmd22();
         }},
        {"event 12:", 700,
         [] {
             Record<43> table{{0x1010, 0x4E21, 0x4443, 0x0045}};
             table.words[33] = 40;
             table.words[34] = 280;
             table.words[35] = 70;
             table.words[41] = 7;
             dsp_Cmd64(table);
             dsp_Cmd63();
         }},
        {"event 57:", 10, dsp_Cmd84},
        {"event 86:", 10, dsp_Cmd124},
        {"event 87: 0001 0000", 10, [] { dsp_Cmd110(Record<19>{}); }},
        {"event 88: 0001 0000", 10, [] { dsp_Cmd111(Record<3>{}); }},
        {"event 93: 0000 01", 10,
         [] {
             dsp_Cmd97(Record<2>{{1, 0x100}});
         }},
        {"event 60: 0001 0002", 100,  // nothing is heard in the timeslot
         [] {
             dsp_Cmd99({100, 1100, 500, 300, 600, 200, 0, 0});
             dsp_Cmd101({1, 0, 3, 0, 1, 0});
         }},
        {"event 62: 0001 0000", 100,
         [] {
             dsp_Cmd103({1, 0, 0});
         }},
        {"event 65: 0001", 400, [] {}},
        {"event 63: 0001", 400, [] { dsp_Cmd104(1); }},
        {"event 61: 0001", 150,
         [] {
             dsp_Cmd105({1, 0, 0, 0, 0, 0}, Record<14>{}, 3);
         }},
        {"event 59:", 10, dsp_Cmd100},
    };
    RunningDsp dsp;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.event);
        dsp.Traffic();
        test.request();
        sim_RunFor(test.withinMs);
        EXPECT_NE(dsp.Traffic().find(test.event), std::string::npos);
    }
}

TEST(DspChip, ReportsWhatTheReceiverHears) {
    RunningDsp dsp;
    audioRoute_SelectReceive();
    ear_Connect({.listen = [] { return heard; }});
    Record<10> thresholds{{0xFB82, 0xFBB4, 0xFEAC, 0xFED4}};  // -115 to -110, -34 to -30 dBm
    dsp_Cmd46(1, thresholds, Record<5>{}, 2);
    const struct {
        const char* description;
        Heard heard;
        std::string events;
    } steps[] = {
        {"noise", {.receiverOn = true}, "event 1: 0000 FB00\nevent 5: 0000\n"},
        {"speech",
         {.receiverOn = true, .speech = true, .level = -1000},
         "event 2: 0001 FC18\nevent 5: 0001\n"},
        {"weaker, but not lost", {.receiverOn = true, .speech = true, .level = -1120}, ""},
        {"a burst of data",
         {.receiverOn = true, .level = -200},
         "event 2: 0003 FF38\nevent 4: 0003 FF38\nevent 5: 0000\n"},
        {"weaker again", {.receiverOn = true, .level = -1300}, "event 3: 0000 FAEC\n"},
        {"off", {.receiverOn = false}, ""},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.description);
        const bool wasOn = heard.receiverOn;
        heard = step.heard;
        dsp.Traffic();
        if (!wasOn) hearing_ReceiverOn();
        hearing_Changed();
        sim_RunFor(20);
        EXPECT_EQ(dsp.Traffic(), step.events);
    }
    uint16_t level;
    EXPECT_EQ(dsp_Cmd40Read(&level), 0);
    EXPECT_EQ(static_cast<int16_t>(level), LEVEL_NOISE);
}

TEST(DspChip, PassesDmrBurstsBothWays) {
    static std::string said;
    Mouth mouth = mouth_Connected();
    mouth.burst = [](const AirBurst& burst) {
        said += std::to_string(burst.type) + ":" + std::to_string(burst.content[0]) + " ";
    };
    mouth_Connect(mouth);
    RunningDsp dsp;
    dsp_Cmd99({});
    dsp_Cmd101({1, 0, 0, 0, 5, 0});
    sim_RunFor(100);
    dsp.Traffic();
    dsp_Cmd105({1, 0, 0, 0, 0, 0}, Record<14>{{0x4200}}, 3);
    sim_RunFor(100);
    EXPECT_NE(dsp.Traffic().find("event 64: 0001 0006"), std::string::npos);  // no repeater
    dsp_Cmd105({1, 0, 0, 0, 0, 0}, Record<14>{{0xB800}}, 3);                  // wakes one
    sim_RunFor(150);
    EXPECT_EQ(said, "3:184 ");
    EXPECT_NE(dsp.Traffic().find("event 64: 0001 0000"), std::string::npos);

    burstModem_Hear({.slot = 1, .type = 3, .sync = SYNC_DATA, .colourCode = 6});
    burstModem_Hear({.slot = 0, .type = 3, .sync = SYNC_DATA, .colourCode = 5});
    EXPECT_EQ(dsp.Traffic(), "");
    burstModem_Hear({.slot = 1, .type = 3, .sync = SYNC_DATA, .syncParameter = 1, .colourCode = 5});
    const std::string traffic = dsp.Traffic();
    EXPECT_EQ(traffic.find("event 60: 0001 0001 0001 0005 0000\nevent 66: 0001 "), 0u);
    EXPECT_NE(traffic.find(" 0003 0000\n"), std::string::npos);
    sim_RunFor(200);
    EXPECT_NE(dsp.Traffic().find("event 60: 0001 0002"), std::string::npos);  // lost again
}

TEST(DspChip, ShowsNobodyThePrivacyKey) {
    RunningDsp dsp;
    dsp.Traffic();
    dsp_Cmd110(Record<19>{{0, 0, 0, 0, 0xA1A2, 0xA3A4}});
    sim_RunFor(10);
    const std::string traffic = dsp.Traffic();
    EXPECT_NE(traffic.find("110"), std::string::npos);
    EXPECT_EQ(traffic.find("A1A2"), std::string::npos) << traffic;
}

TEST(DspChip, KeepsAnnouncements) {
    RunningDsp dsp;
    uint8_t bytes[86];
    for (uint8_t i = 0; i < sizeof bytes; i++) bytes[i] = i;
    const auto expect = [&dsp](const char* events) {
        dsp.Traffic();
        sim_RunFor(10);
        EXPECT_EQ(dsp.Traffic(), events);
    };
    dsp_Cmd133(4, 2);
    expect("event 81: 0002 0002\n");  // empty
    dsp_Cmd133(1, 2);
    expect("event 81: 0008 0000\n");
    for (uint16_t length : {86, 86, 84}) dsp_Cmd134(length, bytes);
    expect("event 81: 0003 0000\n");
    dsp_Cmd134(4, bytes);
    dsp_Cmd133(2, 2);
    expect("event 81: 0004 0000\n");
    dsp_Cmd133(4, 2);
    sim_RunFor(10);
    const std::string read = dsp.Traffic();
    EXPECT_NE(read.find("event 82: 0076 0001 0203"), std::string::npos);
    EXPECT_NE(read.find("event 82: 0018 "), std::string::npos);  // 260 = 118 + 118 + 24
    EXPECT_NE(read.find("event 81: 0006"), std::string::npos);
}
