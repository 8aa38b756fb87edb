// From a request to the carrier and back to receiving.
#include <gtest/gtest.h>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"
#include "platform/osClock.h"
#include "platform/osHiRes.h"
#include "rf/transmitter/txSupervision.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr uint32_t CHANNEL_HZ = 440'100'000;

std::string edges;  // "on 6 off 1003 ": ms since the press
uint64_t pressedUs;

void watchCarrier() {
    static bool carrier;
    if (rfBlock_OnAir().keyed == carrier) return;
    carrier = !carrier;
    edges += carrier ? "on " : "off ";
    edges += std::to_string((osClock_Microseconds() - pressedUs) / 1000) + " ";
}

struct Keying : testing::Test {
    Keying() {
        radio.Start();
        EXPECT_EQ(radio.Told(), "started ");
        EXPECT_EQ(radio.Enter(runningCp_Channel(CHANNEL_HZ)), CONTEXT_SWITCHES);
        EXPECT_EQ(radio.Told(), "free ");
        rfBlock_SetListener(watchCarrier);
        radio.Traffic();
    }
    void AddTone() {
        ChannelRecord channel = runningCp_Channel(CHANNEL_HZ);
        channel.subAudible.transmit = {
            .type = SUB_SIG_TONE, .tone = 885, .level = 8765, .tailMs = 150};
        ASSERT_EQ(radio.Enter(channel), CONTEXT_SWITCHES);
    }
    RunningCp radio;
};

void press(uint8_t key) {
    pressedUs = osClock_Microseconds();
    TxRequest request{};
    request.key = key;
    osMsg_Send(TASK_ID_CP, request);
}
void release(uint8_t key) {
    TxCancel cancel{};
    cancel.key = key;
    osMsg_Send(TASK_ID_CP, cancel);
}

// PERS runs into its guard when a request gets no end.
size_t countEnds(const std::string& told) {
    size_t ends = 0;
    for (const char* end : {"aborted:", "ended:", "refused:"}) {
        for (size_t at = 0; (at = told.find(end, at)) != std::string::npos; at++) ends++;
    }
    return ends;
}

void expectPart(const std::string& traffic, const char* part) {
    EXPECT_NE(traffic.find(part), std::string::npos) << traffic;
}

void expectReceiving() {
    const RfOnAir now = rfBlock_OnAir();
    EXPECT_FALSE(now.keyed);
    EXPECT_TRUE(now.receives);
    EXPECT_NEAR(now.receiveHz, CHANNEL_HZ, 10);
    EXPECT_FALSE(cp_IsTransmitBusy());
}

}  // namespace

TEST_F(Keying, LastsFromThePressToTheRelease) {
    press(3);
    sim_RunFor(990);
    EXPECT_EQ(radio.Told(), "accepted:3 tx-on tx-on ");
    EXPECT_NEAR(rfBlock_OnAir().transmitHz, CHANNEL_HZ, 10);
    expectPart(radio.Traffic(), "35: 0000\n9: 2904\n4\n6\n");
    release(3);
    sim_RunFor(20);
    EXPECT_EQ(radio.Told(), "ended:3 tx-off ");
    EXPECT_EQ(edges, "on 6 off 1002 ");
    const std::string traffic = radio.Traffic();
    EXPECT_TRUE(traffic.starts_with("35: 0000\n5\n79: ")) << traffic;
    expectPart(traffic, "35: 0001\n75\n");
    expectReceiving();
}

TEST_F(Keying, WhateverFollowsAPressEndsInReceiving) {
    static constexpr void (*interruptions[])() = {
        [] { release(3); },
        [] { release(3), press(2), release(2); },
        [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL); },
        [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL), press(2), release(2); },
        [] { osMsg_Send(TASK_ID_CP, TxInhibit{.path = PATH_SIGNALLING}), release(3); },
        [] { release(3), press(2); },
        [] { rfBlock_BreakLock(true); },
    };
    for (uint32_t us = 0; us <= 30'000; us += 500) {
        if (us == 15'000) AddTone();
        for (const auto& interrupt : interruptions) {
            SCOPED_TRACE(testing::Message() << us << " us, " << &interrupt - interruptions);
            press(3);
            const auto run = [](uintptr_t which) { interruptions[which](); };
            ASSERT_EQ(osHiRes_Insert(us + 1, &interrupt - interruptions, run), 0);
            sim_RunFor(300);
            rfBlock_BreakLock(false);
            osMsg_Send(TASK_ID_CP, TxInhibit{});
            release(2);
            sim_RunFor(100);
            expectReceiving();
            const std::string told = radio.Told();
            EXPECT_GE(countEnds(told), 1u) << told;
            ASSERT_FALSE(HasFailure()) << told << edges;
        }
    }
}

TEST_F(Keying, SurvivesLostReports) {
    const auto loseReports = [] {
        cyg_interrupt_mask(VECTOR_BASEBAND);
        sim_RunFor(20);
        rf_ReadBasebandField(BB_TX_EVENT);
        rf_ReadBasebandField(BB_RX_EVENT);
        cyg_interrupt_unmask(VECTOR_BASEBAND);
    };
    press(3);
    loseReports();
    EXPECT_EQ(radio.Told(), "accepted:3 tx-on ");
    sim_RunFor(100);
    EXPECT_EQ(radio.Told(), "tx-on ");
    release(3);
    loseReports();
    sim_RunFor(100);
    EXPECT_EQ(radio.Told(), "ended:3 tx-off ");
    expectReceiving();
}

TEST_F(Keying, KeepsTheCarrierForTheTailOfATone) {
    AddTone();
    press(3);
    sim_RunFor(90);
    release(3);
    sim_RunFor(60);
    EXPECT_EQ(edges, "on 6 ");
    press(2);  // before the tail is over
    sim_RunFor(300);
    EXPECT_EQ(edges, "on 6 ");
    release(2);
    sim_RunFor(300);
    EXPECT_EQ(edges, "on 6 off 469 ");
    expectReceiving();
}

TEST_F(Keying, EndsWhenTheTransmitterIsTooHot) {
    ASSERT_TRUE(txSup_Start());
    press(3);
    sim_RunFor(1000);
    radio.Told();
    panel_Do("temp 90");
    sim_RunFor(1000);
    EXPECT_EQ(radio.Told(), "heat:1 heat:2 aborted:3 heat:3 tx-off ");
    expectReceiving();
    press(3);
    sim_RunFor(10);
    EXPECT_EQ(radio.Told(), "refused:3(blocked) ");
    panel_Do("temp 25");
    sim_RunFor(1000);
    press(3);
    sim_RunFor(10);
    EXPECT_TRUE(rfBlock_OnAir().keyed);
}
