// Speech on conventional DMR channels, from radio to radio and through the repeater.
#include <random>

#include "dmr/conventional/dmrMessages.h"
#include "pers/channel/channelJobs.h"
#include "pers/interface/keyMessages.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/scanning.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"

namespace {

constexpr char HEADER[] = "burst 1 in slot 1 0000000000650007D19A8240";  // 2001 to group 101
constexpr char TERMINATOR[] = "burst 2 in slot 1 0000000000650007D1958D4F";
constexpr char WAKE_UP[] = "burst 3 in slot 1 B8000000FFFFFF0007D15EC6";

void talkOnce() {
    simDmr_Talk(2500, 4000);
    EXPECT_FALSE(simDmr_HearsAt(4800));
    sim_RunUntil(5000);
}
void hearIt() {
    EXPECT_FALSE(simDmr_HearsAt(2500));
    EXPECT_TRUE(simDmr_HearsAt(3000));
    EXPECT_TRUE(simDmr_HearsAt(3900));
    EXPECT_FALSE(simDmr_HearsAt(4700));
}
void hearNothing() {
    for (uint32_t ms = 2500; ms < 5000; ms += 20) EXPECT_FALSE(simDmr_HearsAt(ms)) << ms;
}

auto changing(ParamField field, uint16_t record, uint32_t value) {
    return [=](Personality& pages) { pages.set(field, record, 0, value); };
}

}  // namespace

TEST(DmrSpeech, ReachesTheGroupInItsColourAndTimeslotOnly) {
    const auto otherGroup = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
        pages.set(channel_receiveGroups, SIM_DMR_DIRECT, 0, 0);
    };
    const std::string air = sim_Fleet({
        simDmr_Radio(SIM_DMR_DIRECT, talkOnce),
        simDmr_Radio(SIM_DMR_DIRECT, hearIt),
        simDmr_Radio(SIM_DMR_DIRECT, hearNothing, otherGroup),
        simDmr_Radio(SIM_DMR_DIRECT, hearNothing, changing(channel_colourCode, SIM_DMR_DIRECT, 2)),
        simDmr_Radio(SIM_DMR_DIRECT, hearNothing, changing(channel_timeslot2, SIM_DMR_DIRECT, 1)),
    });
    EXPECT_EQ(simDmr_Count(air, HEADER), 2u) << air;
    EXPECT_EQ(simDmr_Count(air, TERMINATOR), 1u);
    EXPECT_EQ(simDmr_Count(air, WAKE_UP), 0u);
}

TEST(DmrSpeech, WakesTheRepeaterOnceAndIsAnsweredInItsGroup) {
    const SimSite repeater("repeater");
    const auto callAndListen = [] {
        talkOnce();
        EXPECT_TRUE(simDmr_HearsAt(6000));
        sim_RunUntil(12000);
    };
    // In the hang time the key answers the call, not the radio's own group.
    const auto answer = [] {
        hearIt();
        simDmr_Talk(5500, 6500);
        simDmr_Talk(11000, 11500);
        sim_RunUntil(12000);
    };
    const std::string air = sim_Fleet({
        simDmr_Radio(SIM_DMR_REPEATER, callAndListen),
        simDmr_Radio(SIM_DMR_REPEATER, answer, changing(channel_defaultGroup, SIM_DMR_REPEATER, 2)),
    });
    EXPECT_EQ(simDmr_Count(air, WAKE_UP), 1u);
    const std::string trace = repeater.printed();
    EXPECT_EQ(simDmr_Count(trace, "< Voice_LC_Header 2002 to group 101"), 2u);
    EXPECT_EQ(simDmr_Count(trace, "< Voice_LC_Header 2002 to group 102"), 2u);
}

TEST(DmrSpeech, BeginsWhenItsProbeComesBack) {
    for (const uint32_t tenths : {4, 0}) {  // 0: the usual time
        SCOPED_TRACE(tenths);
        const SimSite repeater("repeater");
        const auto probes = [=](Personality& pages) {
            pages.set(channel_busyLockout, SIM_DMR_REPEATER, 0, 5);
            pages.set(dmrProfile_probe, SIM_DMR_SETTINGS, 0, 1);
            pages.set(dmrProfile_probeWait, SIM_DMR_SETTINGS, 0, tenths);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, talkOnce, probes),
                   simDmr_Radio(SIM_DMR_REPEATER, hearIt)});
        EXPECT_EQ(simDmr_Count(repeater.printed(), "< Voice_LC_Header 2001 to group 101"), 3u);
    }
}

TEST(DmrSpeech, WhoeverIsTooHotToTalkOnHearsSoAndPressesAnew) {
    const auto talks = [] {
        SimController port;
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunUntil(5000);
        port.heard();
        panel_Do("temp 90");
        sim_RunUntil(7000);
        EXPECT_NE(port.heard().find("p02"), std::string::npos);
        panel_Do("temp 25");
        sim_RunUntil(9000);
        buttons_Talk(false);
        simDmr_Talk(12'000, 14'000);
    };
    const auto listens = [] {
        EXPECT_TRUE(simDmr_HearsAt(4500));
        EXPECT_FALSE(simDmr_HearsAt(6500));
        EXPECT_FALSE(simDmr_HearsAt(8500));
        EXPECT_TRUE(simDmr_HearsAt(13'500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, listens)});
}

// Somebody who is away leaves the text without its confirmation.
TEST(DmrSpeech, OfARadioThatProbesDoesntWaitForItsOwnText) {
    constexpr uint32_t WRITES_MS = 3000;
    const auto probes = [](Personality& pages) {
        pages.set(channel_busyLockout, SIM_DMR_REPEATER, 0, 5);
        pages.set(dmrProfile_probe, SIM_DMR_SETTINGS, 0, 1);
    };
    for (const uint32_t behindMs : {250, 500, 1300}) {  // amid its probe, its packet, its wait
        SCOPED_TRACE(behindMs);
        const SimSite repeater("repeater");
        const uint32_t talksMs = WRITES_MS + behindMs;
        const auto writes = [=] {
            sim_RunUntil(WRITES_MS);
            simDmr_SendText(ChannelEntry{SIM_DMR_REPEATER}, 2009, "Hello");
            simDmr_Talk(talksMs, talksMs + 2500);
            sim_RunUntil(talksMs + 4000);
        };
        const auto listens = [=] { EXPECT_TRUE(simDmr_HearsAt(talksMs + 1500)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, writes, probes),
                   simDmr_Radio(SIM_DMR_REPEATER, listens)});
        EXPECT_TRUE(repeater.hasPrinted("< Rate_3/4_Data")) << "the text goes out, too";
    }
}

TEST(DmrSpeech, GivesUpWithoutARepeater) {
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, [] {
        SimController port;
        buttons_Talk(true);
        sim_RunUntil(5000);
        EXPECT_TRUE(port.heard().ends_with("p02"));  // refused, with the key still held
        EXPECT_EQ(simPanel_Text(), "No repeater found / Clear");
    })});
    EXPECT_EQ(simDmr_Count(air, WAKE_UP), 3u);
    EXPECT_EQ(simDmr_Count(air, "burst"), 3u);
}

// The second key waits until the first one's call is over.
TEST(DmrSpeech, WithTwoKeysLeavesTheRadioFreeForCallsWhereNoRepeaterAnswers) {
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, [] {
        buttons_Talk(true);
        sim_RunUntil(2100);
        pers_Post(TalkRequest{.source = TALK_KEY_MICROPHONE});
        sim_RunUntil(3500);
        buttons_Talk(false);
        pers_Post(TalkRequest{.released = 1, .source = TALK_KEY_MICROPHONE});
        sim_RunUntil(5000);
        EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
    })});
}

TEST(DmrSpeech, IsJoinedLateAndEndsWhenTheTalkerVanishes) {
    const auto vanish = [] {
        buttons_Talk(true);
        sim_RunUntil(5000);
    };
    const auto comeLate = [] {
        SimController port;
        sim_RunUntil(3000);
        port.ask("g020001");
        EXPECT_TRUE(simDmr_HearsAt(3700));
        EXPECT_TRUE(simDmr_HearsAt(4900));
        EXPECT_FALSE(simDmr_HearsAt(5700));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, vanish), simDmr_Radio(SIM_DMR_REPEATER, comeLate)});
}

TEST(DmrSpeech, IsFoundByAScanAndAnsweredThere) {
    const SimSite repeater("repeater");
    const auto scan = [] {
        scene_StartScan(LIST_WATCH);
        EXPECT_TRUE(simDmr_HearsAt(3700));
        EXPECT_FALSE(simDmr_HearsAt(4700));
        EXPECT_TRUE(simDmr_HearsAt(12'700));
        EXPECT_FALSE(simDmr_HearsAt(13'700));
        simDmr_Talk(14'000, 15'000);
    };
    const auto overBoth = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, SIM_DMR_REPEATER});
    };
    const auto talkDirectly = [] {
        simDmr_Talk(3000, 4000);
        sim_RunUntil(15'000);
    };
    const auto talkAndListen = [] {
        simDmr_Talk(12'000, 13'000);
        EXPECT_TRUE(simDmr_HearsAt(14'500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scan, overBoth),
               simDmr_Radio(SIM_DMR_DIRECT, talkDirectly),
               simDmr_Radio(SIM_DMR_REPEATER, talkAndListen)});
}

TEST(DmrSpeech, IsHeardBetweenAScansLooksAtItsPriorityChannel) {
    const auto scan = [] {
        scene_StartScan(LIST_WATCH);
        int heard = 0;
        for (uint32_t ms = 4000; ms < 10'000; ms += 100) heard += simDmr_HearsAt(ms);
        EXPECT_GT(heard, 30);  // of 60
    };
    const auto withPriority = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
        scene_SetPriority(pages, LIST_WATCH, SIMPLEX);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scan, withPriority),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(3000, 10'000); })});
}

// Nothing can be measured there while the scan stands on a DMR channel.
TEST(DmrSpeech, OnAScansPriorityChannelIsHeardAmidTheCallOfAnotherChannel) {
    const SimSite repeater("repeater");
    const auto scan = [] {
        scene_StartScan(LIST_WATCH);
        EXPECT_TRUE(simDmr_HearsAt(4000));
        EXPECT_NE(audioPage_Text().find("446.5000 MHz"), std::string::npos);
        EXPECT_TRUE(simDmr_HearsAt(8500));
        EXPECT_NE(audioPage_Text().find("445.1000 MHz"), std::string::npos);
    };
    const auto withPriority = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, SIM_DMR_REPEATER});
        scene_SetPriority(pages, LIST_WATCH, SIM_DMR_REPEATER);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scan, withPriority),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(3000, 9000); }),
               simDmr_Radio(SIM_DMR_REPEATER, [] { simDmr_Talk(5000, 9000); })});
}

// The repeater goes on telling of it for some seconds.
TEST(DmrSpeech, OnAScansPriorityChannelCostsNobodyHisConversationOnceItIsOver) {
    constexpr struct {
        SimDmrChannel home;
        bool isForHim;
    } cases[] = {{SIM_DMR_DIRECT}, {SimDmrChannel{SIMPLEX}}, {SIM_DMR_DIRECT, true}};
    for (const auto& [home, isForHim] : cases) {
        SCOPED_TRACE(testing::Message() << home << isForHim);
        const SimSite repeater("repeater");
        const auto scan = [=] {
            scene_StartScan(LIST_WATCH);
            sim_RunUntil(8000);
            EXPECT_EQ(audioPage_Text().find("speaker open") == std::string::npos, isForHim);
        };
        const auto withPriority = [=](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {home, SIM_DMR_REPEATER});
            scene_SetPriority(pages, LIST_WATCH, SIM_DMR_REPEATER);
        };
        const auto call = [=] {
            SimController port;
            sim_RunUntil(5000);  // the choice of a unit lasts 3 s
            if (isForHim) port.send("d72001");
            simDmr_Talk(5500, 6200);
        };
        sim_Fleet({simDmr_Radio(home, scan, withPriority),
                   simDmr_Radio(home, [] { simDmr_Talk(3000, 9000); }),
                   simDmr_Radio(SIM_DMR_REPEATER, call)});
    }
}

// Its receiver may just be at the priority channel, or on its way back.
TEST(DmrSpeech, ThatAnswersAPrivateCallOnAScanIsForTheCallerAlone) {
    constexpr uint32_t CALLS_MS = 3000, ENDS_MS = 5000;
    for (uint32_t answersMs = 5400; answersMs < 5750; answersMs += 50) {
        SCOPED_TRACE(answersMs);
        const auto answer = [=] {
            scene_StartScan(LIST_WATCH);
            simDmr_Talk(answersMs, answersMs + 1500);
        };
        const auto looksOften = [](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
            scene_SetPriority(pages, LIST_WATCH, SIMPLEX);
            pages.set(scanList_priorityStandingMs, LIST_WATCH, 0, 300);
        };
        const auto call = [=] {
            SimController port;
            port.send("d72001");
            simDmr_Talk(CALLS_MS, ENDS_MS);
            EXPECT_TRUE(simDmr_HearsAt(answersMs + 1000));
        };
        const auto other = [=] { EXPECT_FALSE(simDmr_HearsAt(answersMs + 1000)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, answer, looksOften),
                   simDmr_Radio(SIM_DMR_DIRECT, call), simDmr_Radio(SIM_DMR_DIRECT, other)});
    }
}

TEST(DmrSpeech, PoliteRadioDoesNotTalkOverAnother) {
    const auto interrupt = [] {
        simDmr_Talk(3200, 3600);
        sim_RunUntil(5000);
    };
    const std::string air = sim_Fleet({
        simDmr_Radio(SIM_DMR_DIRECT, talkOnce),
        simDmr_Radio(SIM_DMR_DIRECT, interrupt, changing(channel_busyLockout, SIM_DMR_DIRECT, 5)),
    });
    EXPECT_EQ(simDmr_Count(air, "radio 2"), 0u) << air;
}

// Some share a frequency with a fleet of analog radios.
TEST(DmrSpeech, RadioThatLetsEverybodyFinishDoesNotTalkOverAnalogSpeech) {
    const auto interrupt = [] {
        panel_Do("carrier 446.5 -80");
        sim_RunUntil(3200);
        buttons_Talk(true);
        EXPECT_FALSE(sim_TransmitsWithin(500));
        buttons_Talk(false);
        panel_Do("carrier off");
        sim_RunFor(500);
        buttons_Talk(true);
        EXPECT_TRUE(sim_TransmitsWithin(500));
        buttons_Talk(false);
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, interrupt,
                      changing(channel_busyLockout, SIM_DMR_DIRECT, CHANNEL_BUSY_LOCKOUT_BUSY))});
}

// The analog radios may have the same repeater.
TEST(DmrSpeech, RadioThatLetsEverybodyFinishSendsNoMessageOverAnalogSpeech) {
    const auto change = [](Personality& pages) {
        for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER})
            pages.set(channel_busyLockout, channel, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        simDmr_AllowPositions(pages);
    };
    for (const bool isReport : {false, true}) {
        for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
            SCOPED_TRACE(testing::Message() << (isReport ? "position on " : "text on ") << channel);
            const auto sender = [channel, isReport] {
                SimController port;
                SimApplication application;
                panel_Do(channel == SIM_DMR_DIRECT ? "carrier 446.5 -80" : "carrier 445.1 -80");
                sim_RunUntil(3200);
                if (isReport) {
                    application.post("location/v0");
                } else {
                    port.send("s0500002002Hello");
                }
                EXPECT_FALSE(sim_TransmitsWithin(3000));
                panel_Do("carrier off");
                EXPECT_TRUE(sim_TransmitsWithin(20'000));
            };
            sim_Fleet({simDmr_Radio(channel, sender, change)});
        }
    }
}

// His radio is heard until the superframe is over. Whom he has answered goes before others.
TEST(DmrSpeech, PoliteRadioAnswersRightBehindTheReleasedKeyOfAnother) {
    constexpr uint32_t ENDS_MS = 8000;
    const SimSite repeater("repeater");
    const auto talkElsewhere = [] {
        SimController port;
        port.ask("g020002");
        simDmr_Talk(3000, 4000);
        sim_RunUntil(5500);
        port.ask("g020001");
    };
    const auto polite = changing(channel_busyLockout, SIM_DMR_DIRECT, 5);
    for (uint32_t answersMs = ENDS_MS + 50; answersMs <= ENDS_MS + 300; answersMs += 50) {
        for (const bool amongOthers : {false, true}) {
            SCOPED_TRACE(testing::Message() << answersMs << (amongOthers ? " among others" : ""));
            const uint32_t heardMs = amongOthers ? ENDS_MS + 700 : answersMs + 900;
            const auto talks = [=] {
                simDmr_Talk(6000, ENDS_MS);
                EXPECT_TRUE(simDmr_HearsAt(heardMs));
                sim_RunUntil(answersMs + 2000);
            };
            const auto isAnswered = [=] {
                if (!amongOthers) return;
                simDmr_Talk(4000, 5000);
                simDmr_Talk(answersMs, answersMs + 2000);
            };
            const auto other = [=] {
                if (amongOthers) talkElsewhere();  // what comes here is no answer to that
                sim_RunUntil(answersMs);
                buttons_Talk(true);
                EXPECT_EQ(simDmr_HearsAt(answersMs + 1900), amongOthers);
                buttons_Talk(false);
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks),
                       simDmr_Radio(SIM_DMR_DIRECT, isAnswered, polite),
                       simDmr_Radio(SIM_DMR_DIRECT, other, polite)});
        }
    }
}

// They are soon over, and he who holds the key needn't press it again.
TEST(DmrSpeech, PoliteRadioTalksBehindTheDataOfAnother) {
    constexpr uint32_t WRITES_MS = 3000, LONGEST_WAIT_MS = 1200, ENDS_MS = 12'000;
    for (uint32_t behindMs = 200; behindMs <= 700; behindMs += 20) {
        SCOPED_TRACE(behindMs);
        const uint32_t talksMs = WRITES_MS + behindMs;
        const auto writes = [] {
            sim_RunUntil(WRITES_MS);
            simDmr_SendText(SIM_DMR_DIRECT, 2003, "Hello");
            sim_RunUntil(ENDS_MS);
        };
        const auto talks = [=] { simDmr_Talk(talksMs, talksMs + 3000); };
        const auto listens = [=] {
            EXPECT_TRUE(simDmr_HearsAt(talksMs + LONGEST_WAIT_MS));
            sim_RunUntil(ENDS_MS);
            EXPECT_EQ(simPanel_Text(), "Unit 2001 / Hello / Clear  Call log");
        };
        sim_Fleet(
            {simDmr_Radio(SIM_DMR_DIRECT, writes),
             simDmr_Radio(SIM_DMR_DIRECT, talks, changing(channel_busyLockout, SIM_DMR_DIRECT, 5)),
             simDmr_Radio(SIM_DMR_DIRECT, listens)});
    }
}

// The hang time of the call ends as he waits for the end of the text.
TEST(DmrSpeech, WhoeverAnswersAloneAmidTheDataOfAnotherIsHeardByTheCallerAlone) {
    constexpr uint32_t CALLS_MS = 4000, WRITES_MS = 8700, LONGEST_WAIT_MS = 1200;
    for (uint32_t answersMs = 9550; answersMs <= 9650; answersMs += 50) {
        SCOPED_TRACE(answersMs);
        const auto calls = [=] {
            sim_RunUntil(CALLS_MS - 1000);
            SimController().ask("d72002", 50);
            simDmr_Talk(CALLS_MS, CALLS_MS + 2000);
            EXPECT_TRUE(simDmr_HearsAt(answersMs + LONGEST_WAIT_MS));
        };
        const auto answers = [=] { simDmr_Talk(answersMs, answersMs + 2000); };
        const auto writes = [=] {
            sim_RunUntil(WRITES_MS);
            simDmr_SendText(SIM_DMR_DIRECT, 2001, "Hello");
            EXPECT_FALSE(simDmr_HearsAt(answersMs + LONGEST_WAIT_MS));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls),
                   simDmr_Radio(SIM_DMR_DIRECT, answers,
                                changing(channel_busyLockout, SIM_DMR_DIRECT, 5)),
                   simDmr_Radio(SIM_DMR_DIRECT, writes)});
    }
}

TEST(DmrSpeech, WhoHasTalkedOverAnotherHearsHisRest) {
    const auto interrupts = [] {
        simDmr_Talk(4000, 4500);
        EXPECT_TRUE(simDmr_HearsAt(6500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(2000, 8000); }),
               simDmr_Radio(SIM_DMR_DIRECT, interrupts)});
}

// Two users who press keys, change channels and send texts at any moment, and then behave.
TEST(DmrSpeech, SurvivesRestlessUsersAndLostBursts) {
    const SimSite repeater("repeater");
    const auto user = [](uint64_t seed, bool talksLast) {
        SimController port;
        std::mt19937_64 random(2 * seed + talksLast);
        simDmr_Lose([&random](const AirBurst&) { return random() % 10 == 0; });
        for (uint32_t ms = 2000; ms < 20'000; ms += 5 + random() % (random() % 2 ? 80 : 900)) {
            constexpr const char* commands[] = {"g020001", "g020002", "g010001",
                                                "d72001",  "d72002",  "c"};
            sim_RunUntil(ms);
            const uint64_t action = random() % 10;
            if (action < 3) {
                port.send(commands[random() % std::size(commands)]);
            } else if (action == 3) {
                simDmr_SendText(ChannelEntry{SIM_DMR_DIRECT + random() % 2}, 2001 + talksLast,
                                "Where are you?");
            } else {
                buttons_Talk(random() % 2);
            }
        }
        buttons_Talk(false);
        simDmr_Lose([](const AirBurst&) { return false; });
        sim_RunUntil(90'000);  // texts that nobody answers take long
        port.send(seed % 2 ? "g020001" : "g020002");
        sim_RunUntil(91'000);
        buttons_Talk(talksLast);
        EXPECT_EQ(simDmr_HearsAt(92'000), !talksLast);
        sim_RunUntil(92'500);
    };
    sim_PlaySeeds(4, [&](uint32_t seed) {
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [=] { user(seed, true); }),
                   simDmr_Radio(SIM_DMR_DIRECT, [=] { user(seed, false); })},
                  seed);
    });
}
