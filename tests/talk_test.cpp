// Two whole radios on one air: one talks, the other opens its speaker.
#include <gtest/gtest.h>

#include <random>

#include "cp/task/cpMessages.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/userChannel.h"
#include "pers/interface/keyMessages.h"
#include "pers/talk/talkKeys.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/simLine.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr uint32_t START_MS = 2000, PRESSED_MS = 4000, RELEASED_MS = 5000, END_MS = 6000;

// Channels of the first zone. On the last two others than the radio's own signal are silent.
enum Channel : unsigned { PLAIN = 1, WITH_TONE = 3, WITH_CODE = 4 };

void makeRadio() {
    Personality radio = pages_Default();
    for (const uint16_t record : {1, 3, 4}) {
        radio.set(channel_receiveHz, record, 0, 440'100'000);
        radio.set(channel_transmitHz, record, 0, 440'100'000);
        radio.set(channel_bandwidth, record, 0, 0);
    }
    sim_StartDatabases(radio);
}

void runUntil(uint32_t ms) { sim_RunFor(ms - static_cast<uint32_t>(osClock_Milliseconds())); }

// A controller at the serial port chooses the channel.
void start(Channel channel) {
    sim_StartRadio();
    runUntil(START_MS);
    SimTerminal controller(0);
    constexpr const char* commands[] = {"", "g01107\r", "", "g01305\r", "g01404\r"};
    controller.type(commands[channel]);
    sim_RunFor(500);
    EXPECT_EQ(pers_GetUserChannel(), channel);
}

void talk(Channel channel) {
    start(channel);
    runUntil(PRESSED_MS);
    buttons_Talk(true);
    runUntil(RELEASED_MS);
    buttons_Talk(false);
    runUntil(END_MS);
    EXPECT_FALSE(rfBlock_OnAir().keyed);
}

bool isOpen() { return audioPage_Text() != "speaker closed\n"; }

void listen(Channel channel, uint32_t opensMs) {  // 0: nothing is to be heard
    constexpr uint32_t CLOSES_MS = 200;
    start(channel);
    runUntil(PRESSED_MS);
    EXPECT_FALSE(isOpen());
    runUntil(PRESSED_MS + (opensMs != 0 ? opensMs : 900));
    EXPECT_EQ(isOpen(), opensMs != 0);
    runUntil(RELEASED_MS + CLOSES_MS);
    EXPECT_FALSE(isOpen());
}

// --- Chance

std::mt19937 generator;
uint32_t chance(uint32_t n) { return generator() % n; }

void pressMicrophone(bool pressed) {
    pers_Post(TransmitKey{.pressed = pressed, .source = TALK_KEY_MICROPHONE});
}

// Keys, channels and a supply that fails, each a moment after the last one.
void fumble() {
    constexpr const char* channels[] = {"g01107\r", "g01206\r", "g01305\r", "g01404\r"};
    constexpr uint32_t pausesMs[] = {1, 3, 10, 30, 100, 1000};
    SimTerminal controller(0);
    for (int i = 0; i < 200; i++) {
        switch (chance(8)) {
            case 0:
                controller.type(channels[chance(std::size(channels))]);
                break;
            case 1:
                osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
                break;
            case 2:
            case 3:
                pressMicrophone(chance(2) == 0);
                break;
            default:
                buttons_Talk(chance(2) == 0);
        }
        sim_RunFor(1 + chance(pausesMs[chance(std::size(pausesMs))]));
    }
    buttons_Talk(false);
    pressMicrophone(false);
    sim_RunFor(5000);
}

}  // namespace

TEST(Talk, IsHeardWithTheRightSignal) {
    const struct {
        Channel talker;
        Channel listener;
        uint32_t opensMs;
    } cases[] = {
        {PLAIN, PLAIN, 100},         {WITH_TONE, PLAIN, 100}, {WITH_TONE, WITH_TONE, 240},
        {WITH_CODE, WITH_CODE, 400}, {PLAIN, WITH_TONE, 0},   {WITH_CODE, WITH_TONE, 0},
    };
    ASSERT_EQ(sim_Boot(~0u, makeRadio), SIM_FINISHED);
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        sim_TwoRadios([&] { talk(test.talker); }, [&] { listen(test.listener, test.opensMs); });
    }
}

// He finds the tail of a carrier whose tone has ended, or a repeater that has just fallen asleep.
TEST(Talk, IsHeardRightBehindAnothersOnAChannelThatIsLockedWhileBusy) {
    constexpr uint32_t FOREIGN = 2, DIGITAL = 5;
    constexpr struct {
        uint16_t channel;
        uint32_t lockout, answersMs;
    } cases[] = {{WITH_TONE, FOREIGN, 5100},
                 {WITH_TONE, FOREIGN, 5150},
                 {SIM_DMR_REPEATER, DIGITAL, 13'480},
                 {SIM_DMR_REPEATER, DIGITAL, 13'500},
                 {SIM_DMR_REPEATER, DIGITAL, 13'520}};
    const SimSite repeater("repeater");
    for (const auto& [channel, lockout, answersMs] : cases) {
        SCOPED_TRACE(std::to_string(channel) + " at " + std::to_string(answersMs));
        const auto locks = [=](Personality& pages) {
            pages.set(channel_busyLockout, channel, 0, lockout);
        };
        const auto asks = [=] {
            simDmr_Talk(3000, 5000);
            sim_RunUntil(answersMs + 900);
            EXPECT_TRUE(isOpen());
        };
        const auto answers = [=] { simDmr_Talk(answersMs, answersMs + 1500); };
        const auto record = static_cast<SimDmrChannel>(channel);
        sim_Fleet({simDmr_Radio(record, asks, locks), simDmr_Radio(record, answers, locks)});
    }
}

// PERS has 2 s to end a transmission whose time is over. They aren't for the next one.
TEST(Talk, GoesOnAtOnceWhenItsTimeIsOver) {
    Personality pages = pages_Default();
    pages.set(profile_timeout, 1, 0, 1);
    pages.set(profile_timeoutSeconds, 1, 0, 10);
    pages.set(profile_lockoutSeconds, 1, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        buttons_Talk(true);
        sim_RunFor(10'500);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        buttons_Talk(false);
        sim_RunFor(200);
        buttons_Talk(true);
        sim_RunFor(4000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
    }));
}

TEST(Talk, HandsFreeInANoisyCabEndsWithItsTime) {
    Personality pages = pages_Default();
    pages.set(voiceKeying_atStart, 0, 0, 1);
    pages.set(profile_timeoutSeconds, 1, 0, 10);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        sim_RunFor(1000);
        for (int speech = 0; speech < 2; speech++) {
            panel_Do("speak on");
            sim_RunFor(9000);
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            sim_RunFor(4000);
            EXPECT_FALSE(rfBlock_OnAir().keyed);
            panel_Do("speak off");
            sim_RunFor(1000);
        }
    }));
}

TEST(Talk, HandsFreeWordsToANeighbourCoverNobody) {
    Personality pages = pages_Default();
    pages.set(voiceKeying_atStart, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        sim_RunFor(START_MS);
        panel_Do("carrier 440.1 -70");
        sim_RunFor(1000);
        panel_Do("speak on");
        sim_RunFor(3000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        panel_Do("carrier off");
        sim_RunFor(1500);
        EXPECT_TRUE(rfBlock_OnAir().keyed) << "he still speaks";
    }));
}

// Else they would cover each other's answers.
TEST(Talk, HandsFreeOfTwoWhoAnswerTooSoonOneBegins) {
    const auto answers = [](uint32_t beginsMs, bool first) {
        return [=] {
            start(PLAIN);
            runUntil(beginsMs);
            panel_Do("speak on");
            runUntil(RELEASED_MS + 1500);
            EXPECT_EQ(rfBlock_OnAir().keyed, first);
        };
    };
    const auto change = [](Personality& pages) { pages.set(voiceKeying_atStart, 0, 0, 1); };
    sim_Fleet({{[] { talk(PLAIN); }, change},
               {answers(PRESSED_MS + 300, true), change},
               {answers(PRESSED_MS + 700, false), change}});
}

// Of another crew on his frequency he hears nothing. Where he hears somebody he knows.
TEST(Talk, HandsFreeWordsThatALockOutKeepsOffTheAirAreToldOf) {
    Personality pages = pages_Default();
    pages.set(voiceKeying_atStart, 0, 0, 1);
    pages.set(powerUp_channel, 0, 0, WITH_TONE);
    pages.set(channel_busyLockout, WITH_TONE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        sim_RunFor(START_MS);
        for (const bool isHeard : {false, true}) {
            SCOPED_TRACE(isHeard);
            panel_Do(isHeard ? "carrier 449.4 -70 tone 88.5" : "carrier 449.4 -70");
            sim_RunFor(1000);
            panel_Do("speak on");
            sim_RunFor(500);
            EXPECT_FALSE(rfBlock_OnAir().keyed);
            EXPECT_EQ(simPanel_Text().starts_with("Channel busy"), !isHeard) << simPanel_Text();
            for (int i = 0; i < 30; i++) {  // once for each speech, though it tries again
                sim_RunFor(100);
                EXPECT_EQ(audioPage_Text().find("an alert"), std::string::npos) << i;
            }
            panel_Do("speak off");
            panel_Do("carrier off");
            sim_RunFor(4000);
        }
    }));
}

// It would take the first words of each phrase off the air.
TEST(Talk, OnlyWhoeverHoldsAKeyWaitsForTheGoAhead) {
    const auto isToldWithin = [](uint32_t ms) {
        bool isTold = false;
        for (uint32_t passed = 0; passed < ms; passed += 10) {
            sim_RunFor(0);
            isTold |= audioPage_Text().ends_with("an alert\n");
        }
        return isTold;
    };
    for (const uint16_t channel : {uint16_t{PLAIN}, uint16_t{SIM_DMR_DIRECT}}) {
        SCOPED_TRACE(channel);
        Personality pages = pages_Default();
        pages.set(voiceKeying_atStart, 0, 0, 1);
        pages.set(powerUp_channel, 0, 0, channel);
        pages.set(profile_talkPermitTone, 1, 0, 1);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            sim_RunFor(START_MS);
            panel_Do("speak on");
            EXPECT_FALSE(isToldWithin(1000));
            EXPECT_TRUE(sim_TransmitsWithin(500));
            panel_Do("speak off");
            sim_RunFor(2000);
            panel_Do("talk on");
            EXPECT_TRUE(isToldWithin(1000));
            panel_Do("talk off");
            sim_RunFor(1000);
        }));
    }
}

TEST(Talk, HandsFreeInANoisyCabAPressedKeyEndsAsItIsReleased) {
    Personality pages = pages_Default();
    pages.set(voiceKeying_atStart, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        sim_RunFor(1000);
        panel_Do("speak on");
        panel_Do("talk on");
        sim_RunFor(2000);
        panel_Do("talk off");
        sim_RunFor(2000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        panel_Do("speak off");
        sim_RunFor(1000);
        panel_Do("speak on");
        sim_RunFor(1000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
    }));
}

TEST(Talk, EndsAlsoWhereItsIdentityWouldTakeMinutes) {
    constexpr uint16_t SELECTIVE = 5, MDC = 11, PROFILES = 5;
    for (const uint16_t channel : {SELECTIVE, MDC}) {
        SCOPED_TRACE(channel);
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channel);
        pages.set(channel_identityCall, channel, 0, 1);
        for (uint16_t profile = 1; profile < PROFILES; profile++) {
            pages.set(profile_identityAfterSpeech, profile, 0, 1);
            pages.set(profile_identityOfMicrophone, profile, 0, 1);
        }
        pages.set(callTiming_toneMs, 0, 0, UINT16_MAX);
        pages.set(mdcProfile_tailMs, 0, 0, UINT16_MAX);
        EXPECT_TRUE(sim_WithNewRadio(pages, [] {
            sim_RunFor(START_MS);
            for (int times = 0; times < 2; times++) {
                buttons_Talk(true);
                sim_RunFor(1000);
                EXPECT_TRUE(rfBlock_OnAir().keyed);
                buttons_Talk(false);
                sim_RunFor(30'000);
                EXPECT_FALSE(rfBlock_OnAir().keyed);
            }
        }));
    }
}

class TalkByChance : public testing::TestWithParam<unsigned> {};
TEST_P(TalkByChance, AlwaysEndsInReceive) {
    ASSERT_EQ(sim_Boot(~0u, makeRadio), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        const unsigned seed = sim_Asked("SEED", GetParam());
        simClock_Seed(seed);
        generator.seed(seed);
        sim_StartRadio();
        runUntil(START_MS);
        fumble();
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        EXPECT_FALSE(linkSlot_AnyBusy());
        EXPECT_FALSE(pers_ChanUserAnyActive());
        buttons_Talk(true);
        sim_RunFor(100);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        EXPECT_EQ(sysErr_FatalCounter(), 0);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}
INSTANTIATE_TEST_SUITE_P(Seeds, TalkByChance, testing::Range(1u, 5u));
