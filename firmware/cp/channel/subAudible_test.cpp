#include "cp/channel/subAudible.h"

#include <gtest/gtest.h>

#include "cp/channel/signallingOverrides.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t PLAIN = 1, CTCSS = 3, DCS = 4;

void expectPart(const std::string& traffic, const char* part) {
    EXPECT_NE(traffic.find(part), std::string::npos) << traffic;
}

std::string textOf(const SubAudibleCodes& codes) {  // what the radio sends / waits for
    char text[40];
    snprintf(text, sizeof text, "%d:%d / %d:%d", codes.txType, codes.txCode, codes.rxType,
             codes.rxCode);
    return text + std::string(codes.overridden ? " by the user" : "");
}

}  // namespace

TEST(SubAud, TheDspGetsTheChannelsTonesAndCodes) {
    const struct {
        uint16_t channel;
        const char* receive;
        const char* transmit;
    } rows[] = {
        {CTCSS, "47: 0375 0000 0000\n", "48: 0375 0000 0082 223D\n54: 4000\n"},
        {DCS, "49: 0076 3813 0000 0000 0000 0000\n",
         "50: 0076 3813 0000 00B4 223D 0000\n54: 4000\n"},
    };
    RunningCp cp;
    cp.Start();
    for (const auto& row : rows) {
        cp.Select(row.channel);
        expectPart(cp.Traffic(), row.receive);
        osMsg_Send(TASK_ID_CP, TxRequest{});
        sim_RunFor(50);
        expectPart(cp.Traffic(), row.transmit);
        osMsg_Send(TASK_ID_CP, TxCancel{});
        sim_RunFor(500);
    }
}

TEST(SubAud, TheUserChoosesFromPresets) {
    constexpr uint16_t NO_PRESET = 0, DCS_PRESET = 1, DAMAGED_PRESET = 2;
    Personality radio = pages_Default();
    radio.set(tonePreset_receiveKind, DCS_PRESET, 0, SUB_SIG_CODE);
    radio.set(tonePreset_receiveTone, DCS_PRESET, 0, 1);
    radio.set(tonePreset_transmitKind, DAMAGED_PRESET, 0, SUB_SIG_TONE);
    radio.set(tonePreset_transmitTone, DAMAGED_PRESET, 0, 900);
    radio.set(channel_profile, CTCSS, 0, 2);
    radio.set(profile_toneChoice, 2, 0, 1);  // a profile whose channels keep their own
    const struct {
        uint16_t channel;
        uint16_t preset;
        const char* told;
        const char* codes;
    } steps[] = {
        {CTCSS, NO_PRESET, "", "1:1 / 1:1"},
        {CTCSS, DAMAGED_PRESET, "", "1:1 / 1:1"},
        {CTCSS, DCS_PRESET, "tones-changed ", "0:0 / 2:1 by the user"},
        {CTCSS, NO_PRESET, "tones-changed ", "1:1 / 1:1"},
        {PLAIN, DCS_PRESET, "tones-changed ", "0:0 / 2:1"},
        {PLAIN, NO_PRESET, "", "0:0 / 2:1"},
    };
    RunningCp cp(radio);
    cp.Start();
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        cp.Select(step.channel);
        osMsg_Send(TASK_ID_CP,
                   SubAudiblePreset{.preset = step.preset, .entry = ChannelEntry{step.channel}});
        sim_RunFor(500);
        EXPECT_EQ(cp.Told(), step.told);
        osMsg_Send(TASK_ID_CP, SubAudibleCodesQuery{.channel = ChannelEntry{step.channel}});
        sim_RunFor(1);
        EXPECT_EQ(textOf(static_cast<const SubAudibleCodes&>(cp.Last())), step.codes);
        cp.Select(step.channel);
        const bool isDcs = std::string(step.codes).find("/ 2") != std::string::npos;
        EXPECT_EQ(subSig_DecoderType(), isDcs ? SUB_SIG_CODE : SUB_SIG_TONE);
    }
}

TEST(SubAud, RemembersTenChoices) {
    constexpr uint16_t MOST = 10;
    RunningCp cp;
    const SignallingOverride choice{.txType = 2, .txCode = 1, .rxType = 1, .rxCode = 7};
    for (uint16_t channel = 0; channel <= MOST; channel++) {
        SignallingOverride entry = choice;
        entry.channel = RadioChannel{channel};
        convChan_LoadOverrides();  // as after a restart
        EXPECT_EQ(convChan_StoreOverride(entry), channel < MOST);
    }
    SignallingOverride found{};
    convChan_LoadOverrides();
    EXPECT_TRUE(convChan_RemoveOverride(3));
    EXPECT_FALSE(convChan_FindOverride(3, nullptr));
    EXPECT_TRUE(convChan_FindOverride(9, &found));
    EXPECT_EQ(found.rxCode, choice.rxCode);
    convChan_ResetOverrides();
    convChan_LoadOverrides();
    EXPECT_FALSE(convChan_FindOverride(9, nullptr));
}

TEST(SubAud, TonesAreSetByHand) {
    RunningCp cp;
    cp.Start();
    cp.Select(PLAIN);
    cp.Traffic();
    osMsg_Send(TASK_ID_CP, ReceiveCtcss{.code = 1000});
    osMsg_Send(TASK_ID_CP, TransmitDcs{.code = 19});
    sim_RunFor(100);
    expectPart(cp.Traffic(), "47: 03E8 0000 0000\n");
    EXPECT_EQ(subSig_EncoderGetConfig().parameter, 180);
    osMsg_Send(TASK_ID_CP, ReceiveCtcss{});
    osMsg_Send(TASK_ID_CP, TransmitDcs{});
    sim_RunFor(100);
    EXPECT_FALSE(subSig_DecoderActive());
    EXPECT_FALSE(subSig_EncoderActive());
}
