#include "cp/channel/convChan.h"

#include <gtest/gtest.h>

#include <random>

#include "cp/channel/channelParams.h"
#include "cp/task/cpMessages.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t FIRST_HZ = 440'000'000;
constexpr uint32_t STEP_HZ = 25'000;
constexpr char ENTERED[] = "changes entered ";
constexpr char ENTERED_FIRST[] =
    "changes entered free ";  // nobody transmits, as before from then on

uint32_t hzOf(uint16_t channel) { return FIRST_HZ + channel * STEP_HZ; }

void expectOn(uint32_t receiveHz) {
    EXPECT_TRUE(rfBlock_OnAir().receives);
    EXPECT_NEAR(rfBlock_OnAir().receiveHz, receiveHz, 10);
}

void press() { osMsg_Send(TASK_ID_CP, TxRequest{}); }
void release() { osMsg_Send(TASK_ID_CP, TxCancel{}); }

}  // namespace

TEST(ConvChan, GoesFromChannelToChannel) {
    constexpr uint16_t CHANNELS = 60;  // more than are cached
    Personality radio = pages_Default();
    for (uint16_t channel = 1; channel <= CHANNELS; channel++) {
        radio.set(channel_receiveHz, channel, 0, hzOf(channel));
        radio.set(channel_profile, channel, 0, 1);
    }
    RunningCp cp(radio);
    cp.Start();
    cp.Told();
    EXPECT_EQ(cp.Select(CHANNELS), ENTERED_FIRST);
    for (int round = 0; round < 2; round++) {
        for (uint16_t channel = 1; channel <= CHANNELS; channel++) {
            SCOPED_TRACE(channel);
            ASSERT_EQ(cp.Select(channel), ENTERED);
            expectOn(hzOf(channel));
            EXPECT_EQ(convChan_CurrentFreqRecord(), channel);
        }
    }
}

TEST(ConvChan, RefusesWhatIsDamagedAndStays) {
    constexpr uint16_t SOUND = 1, MISSING = 900;
    constexpr uint32_t OTHER_DTMF = 2;
    const struct {
        ParamField field;
        uint32_t value;
    } damages[] = {
        {channel_receiveHz, 150'000'000},
        {channel_bandwidth, 3},
        {channel_squelchPreset, 3},
        {channel_profile, MISSING},
        {channel_singleTone, MISSING},
        {channel_receiveToneKind, 3},
        {channel_transmitTone, MISSING},
        {profile_kind, 3},  // the personality has none of these
        {profile_kind, 5},
        {profile_kind, 8},
        {profile_kind, PROFILE_KIND_DMR_PROFILE},  // nobody serves it
        {profile_signalling, MISSING},
        {profile_toneBurst, MISSING},
        {profile_emergency, MISSING},
        {profile_nameList, OTHER_DTMF},
        {selectiveCall_key, 200},
        {callTiming_tonePlan, MISSING},
    };
    // Each damage has a channel with selective calls of its own.
    Personality radio = pages_Default();
    radio.set(dtmf_key, 1, 0, OTHER_DTMF);
    radio.set(dtmf_timing, 1, 0, MISSING);
    const auto setUp = [&radio](uint16_t number) {
        radio.set(channel_receiveHz, number, 0, hzOf(number));
        radio.set(channel_transmitToneKind, number, 0, SUB_SIG_TONE);
        radio.set(channel_profile, number, 0, number);
        radio.set(profile_kind, number, 0, PROFILE_KIND_SELECTIVE_CALL);
        radio.set(profile_signalling, number, 0, number);
        radio.set(toneSettings_ctcssTail, number, 0, 0);
        radio.set(selectiveCall_key, number, 0, number);
        radio.set(callTiming_key, number, 0, number);
    };
    constexpr uint16_t FIRST = 20;
    uint16_t number = FIRST;
    for (const auto& damage : damages) {
        setUp(number);
        radio.set(damage.field, number++, 0, damage.value);
    }
    setUp(number);
    RunningCp cp(radio);
    cp.Start();
    cp.Told();
    EXPECT_EQ(cp.Select(number), ENTERED_FIRST);  // without damage
    EXPECT_EQ(cp.Select(SOUND), ENTERED);
    for (const uint16_t damaged : {uint16_t{0}, MISSING})
        EXPECT_EQ(cp.Select(damaged), "kept:unusable ");
    while (--number >= FIRST) {
        SCOPED_TRACE(number - FIRST);
        EXPECT_EQ(cp.Select(number), "kept:unusable ");
    }
    EXPECT_EQ(convChan_CurrentFreqRecord(), SOUND);
    expectOn(440'100'000);
}

TEST(ConvChan, AnswersEachRequestInEveryState) {
    RunningCp cp;
    cp.Start();
    cp.Told();
    const auto deselect = [&cp] {
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_CHANNEL_DESELECT);
        sim_RunFor(60);
        return cp.Told();
    };
    EXPECT_EQ(deselect(), "entered ");
    EXPECT_EQ(cp.Select(1), ENTERED_FIRST);
    EXPECT_EQ(deselect(), "changes entered ");
    EXPECT_EQ(deselect(), "entered ");
    osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = 1});
    EXPECT_EQ(cp.Select(2), "changes kept:changing entered ");
    expectOn(440'100'000);
    press();
    sim_RunFor(50);
    EXPECT_EQ(cp.Told(), "accepted:0 tx-on tx-on ");
    EXPECT_EQ(cp.Select(2), "kept:transmits ");
    release();
    sim_RunFor(50);
    EXPECT_EQ(cp.Told(), "ended:0 tx-off ");
    EXPECT_EQ(cp.Select(2), ENTERED);
}

TEST(ConvChan, TalksAroundTheRepeater) {
    constexpr uint16_t REPEATER = 2;
    constexpr uint32_t INPUT_HZ = 430'200'000, OUTPUT_HZ = 440'200'000;
    static int refusals;
    const auto setTalkAround = [](bool off) {
        convChan_PostTalkAround(off, [](bool refused) { refusals += refused; });
        sim_RunFor(1);
        return ctxParam_TxFrequency();
    };
    RunningCp cp;
    cp.Start();
    cp.Told();
    setTalkAround(false);
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(cp.Select(REPEATER, true), ENTERED_FIRST);  // also the first time
    EXPECT_EQ(ctxParam_TxFrequency(), OUTPUT_HZ);
    EXPECT_EQ(setTalkAround(true), INPUT_HZ);
    EXPECT_EQ(setTalkAround(false), OUTPUT_HZ);
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(cp.Select(REPEATER), ENTERED);
    EXPECT_EQ(ctxParam_TxFrequency(), INPUT_HZ);
}

// Whatever keys, channels and carriers do, and whenever: afterwards the radio goes to the channel
// that it is told, and transmits there.
TEST(ConvChan, SurvivesEveryOrderOfEvents) {
    Personality radio = pages_Default();
    for (uint16_t channel = 1; channel <= 4; channel++) {
        radio.set(channel_busyLockout, channel, 0, channel - 1u);
    }
    RunningCp cp(radio);
    cp.Start();
    std::mt19937 random(1);
    const auto upTo = [&random](uint32_t most) { return random() % (most + 1); };
    for (int run = 0; run < 300; run++) {
        SCOPED_TRACE(run);
        for (int step = 0; step < 20; step++) {
            const auto channel = static_cast<RadioChannel>(1 + upTo(3));
            switch (upTo(7)) {
                case 0:
                case 1:
                    osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = channel});
                    break;
                case 2:
                    osMsg_SendEvent(TASK_ID_CP, CP_MSG_CHANNEL_DESELECT);
                    break;
                case 3:
                case 4:
                    press();
                    break;
                case 5:
                    release();
                    break;
                case 6:
                    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
                    break;
                case 7:
                    air_PutTestCarrier(upTo(1) ? 440'100'000 : 449'400'000, -600, upTo(1) * 885);
                    break;
            }
            sim_RunFor(upTo(3) ? upTo(12) : 100);
        }
        air_PutTestCarrier(0, 0, 0);
        for (int i = 0; i < 20; i++) release();
        sim_RunFor(800);
        cp.Select(1);
        sim_RunFor(100);
        expectOn(440'100'000);
        press();
        sim_RunFor(50);
        ASSERT_TRUE(rfBlock_OnAir().keyed) << cp.Told();
        release();
        sim_RunFor(50);
        ASSERT_FALSE(rfBlock_OnAir().keyed);
        cp.Told();
    }
}
