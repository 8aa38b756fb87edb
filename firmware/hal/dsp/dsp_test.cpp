#include "hal/dsp/dsp.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "hal/dsp/dspCommands.h"
#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/dspMailbox.h"
#include "sim/sim.h"
#include "sim/testing/runningDsp.h"

namespace {

constexpr uint16_t UNKNOWN_COMMAND = 10;  // the DSP doesn't answer

struct DspLink : testing::Test {
    RunningDsp dsp;
};

struct Numbers {
    Be16 values[30];
};

std::vector<std::string> received;
void take(const uint8_t* payload) {
    received.emplace_back(reinterpret_cast<const char*>(payload), sizeof(Numbers));
}

void send(const std::vector<uint8_t>& message) { dspMailbox_Send(message.data(), message.size()); }

std::vector<uint8_t> event(uint8_t id, uint8_t declared, size_t sent, uint8_t first = 0) {
    std::vector<uint8_t> message = {0, 3, 0, 0, 0, id, 0, declared};
    message.resize(message.size() + sent, first);
    return message;
}

}  // namespace

TEST_F(DspLink, CarriesCommandsOfEveryLength) {
    uint8_t bytes[116];
    for (uint8_t i = 0; i < sizeof bytes; i++) bytes[i] = i + 1;
    for (uint16_t length : {0, 1, 3, 18, 19, 48, 49, 116}) {
        SCOPED_TRACE(length);
        ASSERT_TRUE(dsp_Command(71, {dsp_InBytes(bytes, length)}));
        ASSERT_EQ(dspChip_Last(71).parameters[0].length, length);
        EXPECT_EQ(memcmp(dspChip_Bytes(dspChip_Last(71), 0), bytes, length), 0);
    }
    // Outputs go there and back, each from an even place on.
    uint8_t odd[3] = {1, 2, 3};
    uint16_t word = 0x1234;
    uint16_t reply = 0xFFFF;
    dsp.Traffic();
    ASSERT_TRUE(dsp_Command(118, {dsp_OutBytes(odd, 3), dsp_In16(7), dsp_Out16(&word)}, &reply));
    EXPECT_EQ(dsp.Traffic(), "118: 0102 03, 0007, 1234\nanswer: 0102 0300 1234 0000\n");
    EXPECT_EQ(odd[2], 3);
    EXPECT_EQ(word, 0x1234);
    EXPECT_EQ(reply, 0);
}

TEST_F(DspLink, TakesOnlyAnswersToItsQuestions) {
    send({0, 1, 0, 99});  // that nobody asked for
    sim_RunFor(10);
    EXPECT_EQ(dsp_Cmd0(), 1);

    const SimStop silent = sim_StopOf([] {
        uint16_t reply;
        (void)dsp_Command(UNKNOWN_COMMAND, {}, &reply);
    });
    EXPECT_TRUE(silent.stopped);
    EXPECT_EQ(silent.a, UNKNOWN_COMMAND);
    EXPECT_EQ(silent.b, 0);  // the command before

    dsp_LinkDown();
    dsp.Traffic();
    EXPECT_FALSE(dsp_Command(4, {}));
    dsp_Cmd5();
    EXPECT_EQ(dsp.Traffic(), "");
}

TEST_F(DspLink, HandsOnWellFormedEvents) {
    static const DspEventRow rows[] = {{1, take}, {74, take}, {96, take}};
    dsp_AddEvents(rows);
    const struct {
        const char* description;
        std::vector<uint8_t> message;
        size_t taken;
    } cases[] = {
        {"as declared", event(1, 4, 4), 1},
        {"longest", event(96, 120, 120), 1},
        {"nobody cares", event(22, 4, 4), 0},
        {"odd", event(1, 3, 3), 0},
        {"longer than what came", event(1, 6, 4), 0},
        {"longer than any", event(96, 121, 120), 0},
        {"unknown", event(97, 4, 4), 0},
        {"cut short", {0, 3, 0, 0, 0, 1, 0}, 0},
        {"not a message", {0, 7, 0, 0, 0, 1, 0, 0}, 0},
        {"one byte", {0}, 0},
        {"bytes behind a count", event(74, 4, 4, 2), 0},
        {"as many as counted", {0, 3, 0, 0, 0, 74, 0, 4, 0, 2, 1, 2}, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.description);
        received.clear();
        send(test.message);
        sim_RunFor(10);
        EXPECT_EQ(received.size(), test.taken);
    }
}

// While nobody serves the link, frames get lost; no message is ever put together from two.
TEST_F(DspLink, LosesWholeMessagesOnly) {
    static const DspEventRow rows[] = {{1, take}};
    dsp_AddEvents(rows);
    for (uint32_t us = 100; us <= 8000; us = us < 400 ? us + 7 : us * 2) {
        SCOPED_TRACE(us);
        received.clear();
        {
            const SchedulerLock lock;
            for (uint8_t i = 1; i <= 100; i++) send(event(1, 60, 60, i));  // 3 frames each
            osClock_BusyWaitUs(us);
        }
        sim_RunFor(50);
        for (const std::string& payload : received) {
            EXPECT_EQ(payload, std::string(60, payload[0]));
        }
        send(event(1, 60, 60, 0x7F));
        sim_RunFor(10);
        EXPECT_EQ(received.back(), std::string(60, 0x7F));
    }
}

TEST_F(DspLink, SendsSelectorsAgainWithEachListOfRoutes) {
    constexpr DspRoute routes[] = {{3, 10}, {42, 65}};
    dsp_SetSelectorA(5, 1000);
    dsp_SetSelectorB(5, 1001);
    dsp_SetSelectorC(5, 1, 2, 3);
    dsp_Cmd31();
    dsp.Traffic();
    dsp_SetRouteList(routes, 2);
    EXPECT_EQ(dsp.Traffic(),
              "26: 0002, 030A 2A41\n"
              "27: 0005, 03E8, 0AFE\n"
              "29: 0005, 0001, 0002, 0003\n");

    static constexpr DspRoute twice[] = {{3, 10}, {4, 10}};
    EXPECT_EQ(sim_StopOf([] { dsp_SetRouteList(twice, 2); }).a, 10u);
}
