#include "sim/air/air.h"

#include <gtest/gtest.h>

#include <sstream>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/rfPath.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "sim/testing/twoRadios.h"

namespace {

constexpr uint32_t HZ = 440'100'000;

void talk() {
    RunningRf rf;
    const TxKey key{.frequency = HZ, .powerRow = 1};
    TxConfigObject* object = rf_AllocTxObject(key);
    rf_PostTxObjectConfigure(object, nullptr, key);
    sim_RunFor(50);
    const Mouth& mouth = mouth_Connected();
    mouth.subAudible(SUB_AUDIBLE_TONE, 885);
    rf_RequestKey(object, nullptr);
    sim_RunFor(100);
    mouth.word(0x1234);
    for (uint32_t code : {5, 7}) {  // without a gap
        mouth.tone(TONE_SELCALL, 40, code);
        cyg_thread_delay(4);
    }
    sim_RunFor(20);
    rf_RequestStop(object, nullptr);
    sim_RunFor(50);
}

void receive() {
    RunningRf rf;
    const RxProfileParams params{.frequency = HZ, .filter = RX_FILTER_KEEP};
    RxProfile* profile = rx_AllocProfile(params);
    rx_UpdateProfile(profile, nullptr, params);
    rx_RequestRxOn(profile, nullptr);
    audioRoute_Row63On();  // to the selective-call decoder
    audioRoute_ModemRxOn();
    audioRoute_SelectReceive();
    const Be16 modem[10] = {1500, 1, 0x1234};  // the word to wait for
    dsp_Cmd14(modem);
    sim_RunFor(30);
    EXPECT_EQ(ear_Connected().listen().level, LEVEL_NOISE);
    sim_RunFor(70);
    const Heard heard = ear_Connected().listen();
    EXPECT_EQ(heard.level, -700);
    EXPECT_TRUE(heard.speech);
    EXPECT_EQ(heard.subAudible, SUB_AUDIBLE_TONE);
    EXPECT_EQ(heard.subAudibleValue, 885);
    rf.Traffic();
    sim_RunFor(250);
    EXPECT_EQ(ear_Connected().listen().level, LEVEL_NOISE);
    std::string told;
    std::istringstream traffic(rf.Traffic());
    for (std::string line; std::getline(traffic, line);) {
        if (line.starts_with("event 1") || line.starts_with("event 74")) told += line + "; ";
    }
    EXPECT_EQ(told, "event 74: 0002 1234; event 10: 0005; event 10: 0007; event 11: 0000; ");
}

// Hands the transmitter to the DSP, which opens the first timeslot with this colour code.
void openDmr(uint16_t colourCode) {
    const RxProfileParams params{.frequency = HZ, .filter = RX_FILTER_KEEP};
    RxProfile* profile = rx_AllocProfile(params);
    TxConfigObject* object = rf_AllocTxObject({});
    rf_PostPathConfig({.profile = profile,
                       .params = params,
                       .object = object,
                       .key = {.frequency = HZ, .powerRow = 3},
                       .mode = TX_PATH_DSP});
    sim_RunFor(20);
    dsp_Cmd99({});
    dsp_Cmd101({0, 0, 3, 1, colourCode, 0});
}

void sendBurst() {
    RunningRf rf;
    openDmr(5);
    sim_RunFor(200);
    constexpr uint8_t content[28] = {0xAB, 0xCD};
    dsp_Cmd105({}, content, 3);
    sim_RunFor(200);
}

void hearBurst() {
    RunningRf rf;
    openDmr(5);
    sim_RunFor(400);
    EXPECT_NE(rf.Traffic().find(" ABCD 0000"), std::string::npos);
}

void hearNothing() {
    RunningRf rf;
    openDmr(6);
    sim_RunFor(400);
    EXPECT_EQ(rf.Traffic().find(" ABCD 0000"), std::string::npos);
}

}  // namespace

TEST(Air, BurstsReachRadiosOfTheSameColour) {
    EXPECT_NE(sim_TwoRadios(sendBurst, hearBurst).find("burst 3 in slot 1 ABCD"),
              std::string::npos);
    sim_TwoRadios(sendBurst, hearNothing);
}

TEST(Air, TwoRadiosHearEachOtherTheSameWayEachTime) {
    constexpr uint64_t SEED = 5;
    const std::string air = sim_TwoRadios(talk, receive, SEED);
    for (const char* sent :
         {"analog carrier, -70.0 dBm, tone 88.5 Hz", "word 1234", "carrier off"}) {
        EXPECT_NE(air.find(sent), std::string::npos) << air;
    }
    EXPECT_EQ(sim_TwoRadios(talk, receive, SEED), air);
}

TEST(Air, TheStrongestCarrierNearbyIsHeard) {
    struct Sender {
        uint32_t hz;
        int16_t level;
    };
    const struct {
        Sender senders[2];
        int16_t level;
        bool disturbed;
    } rows[] = {
        {{{HZ + 2'500, -900}, {HZ, -800}}, -800, false},
        {{{HZ, -800}, {HZ, -860}}, -800, true},
        {{{HZ, -800}, {HZ, -861}}, -800, false},
        {{{HZ + 2'501, -500}, {HZ, -900}}, -900, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        for (uint32_t i = 0; i < 2; i++) {
            AirMessage message = air_Message(AIR_CARRIER);
            message.sender = 100 + i;
            message.hz = row.senders[i].hz;
            message.level = static_cast<uint16_t>(row.senders[i].level);
            message.carrier.modulation = AIR_ANALOG;
            air_Take(message);
        }
        const AirReception reception = air_ReceptionAt(HZ, air_Sender());
        ASSERT_NE(reception.carrier, nullptr);
        EXPECT_EQ(static_cast<int16_t>(uint16_t{reception.carrier->level}), row.level);
        EXPECT_EQ(reception.disturbed, row.disturbed);
    }
    air_ForgetOthers();
    EXPECT_EQ(air_ReceptionAt(HZ, air_Sender()).carrier, nullptr);
}
