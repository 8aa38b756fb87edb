// Speech calls at an MPT1327 site, as the radios' terminals and the site see them.
#include <cinttypes>
#include <random>
#include <sstream>

#include "pers/interface/audioMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/messages/dataPortReg.h"
#include "pers/records/inbox.h"
#include "settings/controls.h"
#include "settings/hunting.h"
#include "settings/links.h"
#include "settings/screens.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/mptRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptMessages.h"
#include "ui/home/homeContent.h"

namespace {

const std::string HEARS_37 = "speaker open, level 207, no tone, 420.4625 MHz";

void expectPrinted(const SimSite& site, std::initializer_list<const char*> inOrder) {
    const std::string printed = site.printed();
    size_t place = 0;
    for (const char* text : inOrder) {
        place = printed.find(text, place);
        ASSERT_NE(place, std::string::npos) << text << " in\n" << printed;
    }
}

void answerCall(TrunkedRadio& radio) {
    ASSERT_NE(radio.await("a4", 10'000), "");
    radio.send("B202");
    ASSERT_NE(radio.await("c5"), "");
}

void driveThroughDeadSpot(TrunkedRadio& radio, double fromS, double untilS) {
    listenUntil(radio, fromS);
    panel_Do("away on");
    listenUntil(radio, untilS);
    panel_Do("away off");
}

void talkBetween(TrunkedRadio& radio, double fromS, double untilS) {
    listenUntil(radio, fromS);
    panel_Do("talk on");
    listenUntil(radio, untilS);
    panel_Do("talk off");
}

void expectNextCallWorks(TrunkedRadio& radio) {
    radio.heard();
    radio.dial("39");
    EXPECT_EQ(radio.await("c4"), "c40100c70000");
    radio.listen(300);
    radio.send("86");
    toldFor(radio, 1);
    EXPECT_TRUE(isOnControlChannel());
}

// Each radio does its part of one row after the other, so many seconds each.
template <class Rows, class Step>
TrunkedPart rowByRow(const Rows& rows, double seconds, Step step) {
    return [&rows, seconds, step](TrunkedRadio& radio) {
        double begin = 0;
        for (const auto& row : rows) {
            SCOPED_TRACE(row.dialled);
            step(radio, row, begin);
            toldUntil(radio, begin += seconds);
        }
    };
}

TEST(MptCalls, OneCallsAnotherAndThenTheGroup) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& a) {
        a.send("B741");
        EXPECT_EQ(toldUntil(a, 1), "d40100c90001");
        EXPECT_EQ(toldUntil(a, 2), "c40100c90000");
        panel_Do("talk on");
        listenUntil(a, 3);
        EXPECT_TRUE(panelSays("rf", "410.4625"));
        panel_Do("talk off");
        listenUntil(a, 4);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        EXPECT_EQ(toldUntil(a, 6), "0b0100c90001 0b0000000000 860100c80b");
        EXPECT_TRUE(isOnControlChannel());

        a.send("B790");
        EXPECT_EQ(toldUntil(a, 7), "c40117700000");
        panel_Do("talk on");
        listenUntil(a, 8);
        a.send("86");
        listenUntil(a, 9);
        EXPECT_TRUE(isOnControlChannel());
    };
    const auto member = [](TrunkedRadio& radio) {
        EXPECT_EQ(toldUntil(radio, 7), "a40100c80020 c50100c80000");
        listenUntil(radio, 7.8);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        listenUntil(radio, 9);
        EXPECT_TRUE(isOnControlChannel());
    };
    const auto called = [&](TrunkedRadio& b) {
        EXPECT_EQ(toldUntil(b, 1), "a40100c80008");
        b.send("B202");
        EXPECT_EQ(toldUntil(b, 2), "c50100c80000");
        listenUntil(b, 2.8);
        EXPECT_TRUE(panelSays("audio", HEARS_37)) << panel_Do("audio").text;
        listenUntil(b, 3.4);
        b.send("B203");
        listenUntil(b, 4.2);
        b.send("B202");
        toldUntil(b, 4.8);
        b.send("86");
        EXPECT_EQ(toldUntil(b, 6), "a60100c901");
        EXPECT_TRUE(isOnControlChannel());
        member(b);
    };
    const auto third = [&](TrunkedRadio& c) {
        listenUntil(c, 2.8);
        EXPECT_FALSE(panelSays("audio", "speaker open"));
        EXPECT_EQ(toldUntil(c, 6), "");
        member(c);
    };
    sim_MptFleet(site, {caller, called, third});
    expectPrinted(site, {"< RQS", "8106 4C40 1908 BA54", "> AHY", "< ACKI", "< RQQ", "> GTC",
                         "< MAINT", "8106 4464 2500 B68F", "8106 4464 2520 F1C6", "> CLEAR"});
}

TEST(MptCalls, WhoeverHasTalkedIntoAnAccessoryHearsTheAnswerThere) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        panel_Do("accessory in");
        panel_Do("key talk down");
        listenUntil(radio, 3);
        panel_Do("key talk up");
        listenUntil(radio, 5);
        EXPECT_TRUE(panelSays("audio", "accessory open"));
        EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_RECEIVER));
    };
    const auto answers = [](TrunkedRadio& radio) {
        listenUntil(radio, 3.5);
        panel_Do("talk on");
        listenUntil(radio, 5.5);
    };
    sim_MptFleet(site, {caller, answers});
}

TEST(MptCalls, OfThreeWhoPressPttAtOnceOneTalksAndTheOthersHearHim) {
    const SimSite site("mpt");
    const auto user = [](TrunkedRadio& radio) {
        listenUntil(radio, 1);
        panel_Do("talk on");
        listenUntil(radio, 5);
        EXPECT_TRUE(panelSays("audio", HEARS_37) || !panelSays("rf", "transmitter  off"));
        panel_Do("talk off");
        listenUntil(radio, 6);
    };
    sim_MptFleet(site, {user, user, user});
    EXPECT_EQ(site.timesPrinted(" talks "), 1u) << site.printed();
    EXPECT_FALSE(site.hasPrinted("37 < ?")) << site.printed();
}

// Who says so little that the other one may think that he is heard.
TEST(MptCalls, WhoeverHoldsPttAsAColleagueWasFasterIsToldThatNobodyHearsHim) {
    const SimSite site("mpt");
    const auto faster = [](TrunkedRadio& radio) {
        listenUntil(radio, 2);
        panel_Do("talk on");
        listenUntil(radio, 2.8);
        panel_Do("talk off");
        listenUntil(radio, 4);
    };
    const auto holder = [](TrunkedRadio& radio) {
        listenUntil(radio, 2.25);
        panel_Do("talk on");
        listenUntil(radio, 2.8);
        bool isTold = false;
        for (double second = 2.8; second < 3.5; second += 0.05) {
            listenUntil(radio, second);
            isTold |= panelSays("audio", "an alert");
        }
        EXPECT_TRUE(isTold);
        panel_Do("talk off");
        listenUntil(radio, 4);
    };
    sim_MptFleet(site, {faster, holder});
}

TEST(MptCalls, WhoHoldsPttSinceHisCallHasFailedHearsTheNextOne) {
    const SimSite site("mpt");
    const auto holder = [&](TrunkedRadio& radio) {
        site.type("answer refuse");
        listenUntil(radio, 1);
        panel_Do("talk on");
        listenUntil(radio, 3);
        site.type("answer accept");
        listenUntil(radio, 6);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        panel_Do("talk off");
        listenUntil(radio, 8);
        panel_Do("talk on");
        listenUntil(radio, 9);
        EXPECT_FALSE(panelSays("rf", "transmitter  off"));
        panel_Do("talk off");
    };
    const auto talker = [](TrunkedRadio& radio) {
        listenUntil(radio, 4);
        panel_Do("talk on");
        listenUntil(radio, 7);
        panel_Do("talk off");
        listenUntil(radio, 9);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
    };
    sim_MptFleet(site, {holder, talker});
}

TEST(MptCalls, WhoeverKeysBeforeTheCallerIsHeardDoesntTalkOverHim) {
    constexpr double ROUND_S = 4, FIRST_S = 0.2, LAST_S = 0.7, STEP_S = 0.1;
    const SimSite site("mpt");
    const auto eachRound = [](auto play) {
        double from = 1;
        for (double after = FIRST_S; after < LAST_S; after += STEP_S, from += ROUND_S) {
            play(from, after);
        }
    };
    const auto caller = [&](TrunkedRadio& radio) {
        eachRound([&](double from, double) {
            listenUntil(radio, from);
            panel_Do("talk on");
            listenUntil(radio, from + 2);
            panel_Do("talk off");
            listenUntil(radio, from + 2.5);
            radio.send("86");
            listenUntil(radio, from + 3.5);
        });
    };
    const auto member = [&](TrunkedRadio& radio) {
        eachRound([&](double from, double after) {
            listenUntil(radio, from + after);
            panel_Do("talk on");
            listenUntil(radio, from + 1.5);
            EXPECT_TRUE(panelSays("audio", HEARS_37)) << after;
            panel_Do("talk off");
            listenUntil(radio, from + 3.5);
        });
    };
    sim_MptFleet(site, {caller, member});
    EXPECT_FALSE(site.hasPrinted("37 < ?")) << site.printed();
}

// The caller still holds PTT as he is answered.
TEST(MptCalls, OfTwoWhoHoldPttWhoHasAnsweredIsHeardFirst) {
    for (const bool answersWithPtt : {true, false}) {
        SCOPED_TRACE(answersWithPtt);
        const SimSite site("mpt");
        const auto caller = [](TrunkedRadio& radio) {
            listenUntil(radio, 1);
            radio.dial("41");
            listenUntil(radio, 2);
            panel_Do("key talk down");
            listenUntil(radio, 4);
            panel_Do("key talk up");
            listenUntil(radio, 5);
        };
        const auto called = [&](TrunkedRadio& radio) {
            listenUntil(radio, 3);
            if (answersWithPtt) {
                panel_Do("key talk down");
            } else {
                radio.send("B202");
            }
            listenUntil(radio, 3.9);
            EXPECT_EQ(panelSays("audio", HEARS_37), !answersWithPtt);
            panel_Do("key talk up");
            listenUntil(radio, 5);
        };
        sim_MptFleet(site, {caller, called});
        EXPECT_FALSE(site.hasPrinted("37 < ?")) << site.printed();
    }
}

struct MptCtcss : testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, MptCtcss, testing::Bool());

TEST_P(MptCtcss, OnlyATalkerWhoSendsTheToneIsHeard) {
    const bool sendsTone = GetParam();
    const SimSite site("mpt");
    const auto talker = [&](TrunkedRadio& a) {
        a.send("B790");
        for (const double second : {1, 2}) {
            listenUntil(a, second);
            panel_Do("talk on");
            listenUntil(a, second + 0.9);
            panel_Do("talk off");
        }
        listenUntil(a, 3.6);
        // With a tone the pause between his two overs is shorter than the release delay.
        EXPECT_EQ(site.timesPrinted("1/200 releases"), sendsTone ? 1u : 2u);
        a.send("86");
        listenUntil(a, 4.5);
        EXPECT_TRUE(isOnControlChannel());
    };
    const auto listener = [&](TrunkedRadio& b) {
        for (const double second : {1.8, 2.8}) {
            listenUntil(b, second);
            EXPECT_EQ(panelSays("audio", "speaker open"), sendsTone) << "at " << second;
        }
        listenUntil(b, 3.5);
        EXPECT_FALSE(panelSays("audio", "speaker open"));
        listenUntil(b, 4.5);
        EXPECT_TRUE(isOnControlChannel());
    };
    sim_MptFleet(site, {talker, listener}, [&](Personality& pages) {
        pages.set(trunkBandSignalling_receiveTone, SIM_MPT, 0, 1);
        pages.set(trunkBandSignalling_receiveToneOf, SIM_MPT, 0, 0);
        pages.set(trunkBandSignalling_transmitTone, SIM_MPT, 0, sendsTone);
        pages.set(trunkBandSignalling_transmitToneOf, SIM_MPT, 0, 0);
        pages.set(trunkBandSignalling_toneEndsFirst, SIM_MPT, 0, 1);
    });
}

TEST(MptCalls, EveryKindOfCallReachesItsParty) {
    static constexpr struct {
        const char *dialled, *printed, *caller, *called;
    } cases[] = {
        {"*9*41", "< RQE", "d40100c90005 c40100c90000", "a50100c80000 c50100c80000"},
        {"*8*90", "priority", "c40117700000", "a40100c80020 c50100c80000"},
        {"*11*90", "broadcast", "c40117700000", "a40100c80020 c50100c80000 d50100c80001"},
        {"*1987#", "to all", "c4011fff0000", "a40100c80000 c50100c80000"},
        {"1234", "for extension 234", "c4011fa60000", ""},
        {"712345", "for extension 712345", "c4011fa60000", ""},
        {"012345678", "for telephone 12345678", "c4011fa50000", ""},
        {"0123456789012345", "for telephone 123456789012345", "c4011fa50000", ""},
        {"111", "for extension 8171", "c4011feb0000", ""},
        {"999", "for extension 8180", "d4011ff40005 c4011ff40000", ""},
    };
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& a, const auto& row, double begin) {
        a.dial(row.dialled);
        EXPECT_EQ(toldUntil(a, begin + 1.5), row.caller);
        EXPECT_TRUE(site.hasPrinted(row.printed));
        a.send("86");
    };
    const auto called = [](TrunkedRadio& b, const auto& row, double begin) {
        EXPECT_EQ(toldUntil(b, begin + 1.5), row.called);
    };
    sim_MptFleet(site, {rowByRow(cases, 2.5, caller), rowByRow(cases, 2.5, called)});
}

TEST(MptCalls, AnotherPrefixGetsCallsStatusesAndTexts) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& a) {
        a.dial("202209041");
        EXPECT_EQ(toldUntil(a, 2), "d40200c90001 c4011ffd0000");
        a.send("86");
        toldUntil(a, 3);
        a.send("800200C90005");
        EXPECT_EQ(toldUntil(a, 4.5), "c00200c90000");
        a.send("810200C900F74869");
        EXPECT_EQ(toldUntil(a, 6), "c00200c90000");
    };
    const auto called = [](TrunkedRadio& b) {
        EXPECT_EQ(b.await("a4"), "a40100c80008");
        b.send("B202");
        EXPECT_EQ(toldUntil(b, 2), "c5021ffd0000");
        toldUntil(b, 3);
        EXPECT_EQ(toldUntil(b, 6), "800100c80005 810100c800f1486900000000");
    };
    unsigned prefix = 0;
    sim_MptFleet(site, {caller, called},
                 [&](Personality& pages) { pages.set(numbering_ownPrefix, SIM_MPT, 0, ++prefix); });
}

// For ACK, ACKI, ACKQ, ACKX, ACKV, ACKE, ACKT and ACKB, each without and with its qualifier: the
// first message's type and cause, and a + if the radio still waits.
// The site names the group first, and its caller in a second message.
TEST(MptCalls, ToGroupsOfAnotherPrefixAreNotMistakenForOthersCalls) {
    constexpr struct {
        const char* dialled;
        const char* othersCall;
    } rows[] = {
        {"A40217700008", "call 6000 broadcast"},  // 2/6000, and 1/6000
        {"A4021FFF0008", nullptr},                // everybody there
    };
    SimSite site("mpt");
    const auto calls = [&](TrunkedRadio& a, const auto& row, double begin) {
        if (row.othersCall != nullptr) site.type(row.othersCall);
        a.send(row.dialled);
        EXPECT_EQ(toldUntil(a, begin + 2), "c4011ffd0000");
        site.skipPrinted();
        panel_Do("talk on");
        toldUntil(a, begin + 3);
        panel_Do("talk off");
        EXPECT_TRUE(site.hasPrinted("1/200 talks")) << row.dialled;
        toldUntil(a, begin + 4);
        a.send("86");
        site.type("clear");
    };
    sim_MptFleet(site, {rowByRow(rows, 8, calls)});
}

TEST(MptCalls, EachAnswerOfTheSiteReachesTheTerminal) {
    constexpr struct {
        const char *request, *told;
    } requests[] = {
        {"B741",
         "c400+ e408+ d401+ -+ d402+ d40a+ e403 e40b e404 e40c d405+ d405+ d426+ -+ e407 -+"},
        {"800100C90005",
         "c000 e008+ d001+ -+ d002+ d00a+ e003 e00b e004 e00c d005+ d005+ d026+ -+ e007+ -+"},
        {"870100C90000",
         "c700 e708+ d701+ -+ d702+ d70a+ e703 e70b e704 e70c+ d705+ d705+ -+ -+ e707+ -+"},
    };
    const SimSite site("mpt");
    sim_MptFleet(
        site, {[&](TrunkedRadio& radio) {
            for (const auto& row : requests) {
                std::string told;
                for (uint64_t answer = 0; answer < 16; answer++) {
                    char line[32];
                    snprintf(line, sizeof line, "reply %012" PRIX64,
                             0x81064C201900 | answer / 2 << 18 | answer % 2 << 4);
                    const size_t acknowledgements = site.timesPrinted("> ACK");
                    site.type(line);
                    radio.send(row.request);
                    ASSERT_TRUE(radio.awaitSite(site, "> ACK", 5000, acknowledgements + 1));
                    std::string first = toldFor(radio, 0.15) + " ";
                    first.resize(first.find(' '));
                    told += first.empty()
                                ? " -"
                                : " " + first.substr(0, 2) + first.substr(first.size() - 2);
                    if (mpt_GetCallPhase() != MPT_PHASE_INACTIVE) told += '+';
                    radio.send("86");
                    ASSERT_TRUE(radio.awaitUntil(
                        [] { return mpt_GetCallPhase() == MPT_PHASE_INACTIVE; }, 4000));
                    toldFor(radio, 0.2);
                }
                EXPECT_EQ(told.substr(1), row.told) << row.request;
            }
        }});
}

TEST(MptCalls, ACallThatFailsEndsWithItsCauseAndTheNextWorks) {
    static constexpr struct {
        const char *dialled, *atSite, *atCalled, *told;
    } cases[] = {
        {"45", "answer accept", "B003", "e40100cd0004"},
        {"41", "answer accept", "B739", "e40100c9000c"},
        {"41", "answer accept", "B7B49C", "e40100c9000c"},               // not to be disturbed
        {"41", "answer accept", "B7C49C", "d40100c90001 e40100c9000c"},  // nobody answers
        {"41", "answer refuse", "B003", "e40100c90003"},
        {"41", "answer queue", "B003", "d40100c90002 e40100c90008"},
        {"41", "answer ignore", "B003", "a60100c801"},
    };
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& a, const auto& row, double begin) {
        listenUntil(a, begin + 0.5);
        site.type(row.atSite);
        a.dial(row.dialled);
        EXPECT_EQ(toldUntil(a, begin + 4.5), row.told) << row.atSite << ", " << row.atCalled;
        site.type("answer ignore");  // it forgets what it has queued
        site.type("answer accept");
        ASSERT_TRUE(a.awaitService());
        expectNextCallWorks(a);
    };
    const auto called = [](TrunkedRadio& b, const auto& row, double begin) {
        b.send(row.atCalled);
        listenUntil(b, begin + 4.5);
        b.send("86");
    };
    sim_MptFleet(site, {rowByRow(cases, 6.5, caller), rowByRow(cases, 6.5, called)},
                 [](Personality& pages) {
                     pages.set(hunting_ringing, SIM_MPT, 0, 2);
                     pages.set(hunting_callAnswer, SIM_MPT, 0, 3);
                 });
}

TEST(MptCalls, WhoeverWaitsForABusyGroupComesToItsCallUnlessHeHasGivenUp) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        for (const bool givesUp : {false, true}) {
            site.type("reply 81BD14301910");  // 1/6050 is busy, and isn't this radio's own group
            radio.send("A40117A22008");
            ASSERT_TRUE(radio.awaitSite(site, "> ACKV", 2000, givesUp + 1u));
            toldFor(radio, 1);
            if (givesUp) radio.send("86");
            toldFor(radio, 2);
            site.type("call 6050");
            toldFor(radio, 1);
            EXPECT_EQ(isOnControlChannel(), givesUp);
            site.type("clear");
            toldFor(radio, 2);
        }
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(permissions_keepsWaiting, SIM_MPT, 0, 1); });
}

TEST(MptCalls, ACallThatRingsTooLongForItsCallerStopsRinging) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& a) {
        a.send("B741");
        EXPECT_EQ(toldUntil(a, 4), "d40100c90001 e40100c90008");
        listenUntil(a, 7);
        EXPECT_TRUE(isOnControlChannel());
    };
    const auto called = [](TrunkedRadio& b) {
        EXPECT_EQ(toldUntil(b, 4), "a40100c80008 e50100c80003");
        b.send("B202");
        listenUntil(b, 7);
        EXPECT_TRUE(isOnControlChannel());
    };
    sim_MptFleet(site, {caller, called},
                 [](Personality& pages) { pages.set(hunting_callAnswer, SIM_MPT, 0, 3); });
}

TEST(MptCalls, ACallIsRefusedInALongHuntAndWorksAfterIt) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("level -140");
        toldUntil(radio, sim_Times(10));
        radio.dial("39");
        EXPECT_EQ(toldFor(radio, 0.5), "a60100c804");
        site.type("level -70");
        ASSERT_TRUE(radio.awaitService());
        expectNextCallWorks(radio);
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(hunting_longestSearch, SIM_MPT, 0, 2); });
}

// The radio is deaf while it asks for the call.
TEST(MptCalls, WhoTalksBeforeTheRadioKnowsItsSiteIsSoonHeard) {
    const SimSite site("mpt");
    for (const uint32_t ms : {700, 900, 1100}) {
        SCOPED_TRACE(ms);
        const auto talksAtOnce = [&, ms] {
            const bool isNew = fleetUser_NowMs() < MPT_ALL_REGISTERED_MS;
            sim_RunFor(isNew ? MPT_ALL_REGISTERED_MS : ms);
            panel_Do(isNew ? "cut" : "talk on");
            sim_RunFor(3000);
            EXPECT_TRUE(panelSays("rf", "420.4625")) << site.printed();
        };
        sim_Fleet({{[&] { eachStart_Run(talksAtOnce); },
                    [](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT); }}});
    }
}

TEST(MptCalls, BehindARefusalOnlyACallForHelpGoesOutAtOnce) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("answer refuse");
        for (const char* talk : {"talk on", "talk off", "talk on", "talk off"}) {
            panel_Do(talk);
            toldFor(radio, 1);
        }
        EXPECT_EQ(site.timesPrinted("< RQS"), 1u);
        site.type("answer accept");
        osMsg_Send(TASK_ID_PERS, EmergencyRequest{.code = EMERGENCY_START});
        EXPECT_TRUE(radio.awaitSite(site, "< RQE", 1000));
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(hunting_blocked, SIM_MPT, 0, 15); });
}

TEST(MptCalls, EitherSideEndsACallThatRings) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[](TrunkedRadio& a) {
                            a.dial("41");
                            toldUntil(a, 1);
                            a.send("86");
                            EXPECT_EQ(toldUntil(a, 2.5), "e40100c90008");
                            a.dial("41");
                            EXPECT_EQ(toldUntil(a, 5), "d40100c90001 e40100c9000c");
                        },
                        [](TrunkedRadio& b) {
                            EXPECT_EQ(toldUntil(b, 2.5), "a40100c80008 e50100c80003");
                            toldUntil(b, 3.5);
                            b.send("86");
                            EXPECT_EQ(toldUntil(b, 5), "a60100c901");
                        }});
    expectPrinted(site, {"8106 4C48 1900 B2E4", "> AHYX", "< RQS", "< RQQ", "> ACKV"});
    EXPECT_FALSE(site.hasPrinted("GTC"));
}

TEST(MptCalls, WhoHasCalledARadioIsToldWhenItIsSwitchedOff) {
    const struct {
        const char* answer;
        const char* told;
    } cases[] = {{"", "e40100c9000c"}, {"B202", "c40100c90000 860100c80b"}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.told);
        const SimSite site("mpt");
        sim_MptFleet(site, {[&](TrunkedRadio& a) {
                                a.dial("41");
                                EXPECT_EQ(toldUntil(a, 1), "d40100c90001");
                                EXPECT_EQ(toldUntil(a, 3), row.told);
                            },
                            [&](TrunkedRadio& b) {
                                listenUntil(b, 1);
                                if (row.answer[0] != '\0') b.send(row.answer);
                                listenUntil(b, 2);
                                panel_Do("ignition off");
                                listenUntil(b, 2.5);
                            }});
    }
}

TEST(MptCalls, WhoRangBeforeAnotherCallerIsNotedAsMissed) {
    const SimSite site("mpt");
    const auto called = [&](TrunkedRadio& radio) {
        site.type("send 8106 4440 1924");  // 1/201 calls 1/200
        listenUntil(radio, 1);
        site.type("send 8106 4440 1944");  // and 1/202
        EXPECT_EQ(toldUntil(radio, 2), "a40100c90008 a40100ca0008");
        site.type("send 8106 4448 1940");  // who gives up
        listenUntil(radio, 8);
        const uint16_t idents[] = {201, 202};
        for (const uint16_t caller : idents) EXPECT_GE(recQueue_Find(caller, 1), 0) << caller;
    };
    sim_MptFleet(site, {called},
                 [](Personality& pages) { pages.set(permissions_serviceMode, SIM_MPT, 0, 1); });
}

TEST(MptCalls, CallsAreDivertedUntilThatIsEnded) {
    static constexpr struct {
        unsigned setter;
        const char* dialled;
        unsigned ender;
        const char *end, *told;  // to 200, who dials 41
    } cases[] = {
        {201, "*41*42#", 201, "#41#", "d4000000530100ca26 d40100ca0001"},
        {202, "*441*41*42#", 202, "#45#", "d4000000530100ca26 d40100ca0001"},
        {201, "*41*012345678#", 202, "#44*41#", "d400000067011fa51234567826 c4011fa50000"},
    };
    const SimSite site("mpt");
    const auto part = [](unsigned unit) {
        return rowByRow(cases, 7, [unit](TrunkedRadio& radio, const auto& row, double begin) {
            const auto dials = [&](unsigned who, const char* number, double until) {
                if (who == unit) radio.dial(number);
                return toldUntil(radio, begin + until);
            };
            EXPECT_EQ(dials(row.setter, row.dialled, 1).starts_with("c7"), unit == row.setter);
            const std::string told = dials(200, "41", 3);
            EXPECT_TRUE(unit == 202 || told == (unit == 200 ? row.told : "")) << told;
            dials(200, "*#", 4.3);
            EXPECT_EQ(dials(row.ender, row.end, 5).starts_with("c7"), unit == row.ender);
            EXPECT_EQ(dials(200, "41", 6).starts_with("a4"), unit == 201);
            dials(200, "*#", 7);
        });
    };
    sim_MptFleet(site, {part(200), part(201), part(202)});
}

TEST(MptCalls, WhoIsAwayIsAskedToCallBackButHearsACallForHelp) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& a) {
        a.dial("*0*41#");
        EXPECT_EQ(toldUntil(a, 1), "c00100c90000");
        a.dial("#0*41#");
        EXPECT_EQ(toldUntil(a, 2.2), "c00100c90000");
        a.dial("41");
        EXPECT_EQ(toldUntil(a, 3.5), "e40100c90007");
        a.dial("*9*41");
        EXPECT_EQ(toldUntil(a, 5), "d40100c90005 c40100c90000");
    };
    const auto away = [](TrunkedRadio& b) {
        EXPECT_EQ(toldUntil(b, 2), "");
        b.dial("*48#");
        EXPECT_EQ(toldUntil(b, 3.5), "e50100c80007");
        EXPECT_EQ(toldUntil(b, 5), "a50100c80000 c50100c80000");
    };
    sim_MptFleet(site, {caller, away}, [](Personality& pages) {
        pages.set(permissions_serviceMode, SIM_MPT, 0, PERMISSIONS_SERVICE_MODE_CALL_BACKS);
    });
}

TEST(MptCalls, AThirdCallGetsTheFirstFreeChannel) {
    const SimSite site("mpt");
    const auto callsDispatcher = [](double from, double until, const char* told, const char* rf) {
        return [=](TrunkedRadio& radio) {
            listenUntil(radio, from);
            radio.dial("39");
            EXPECT_EQ(toldUntil(radio, until), told);
            EXPECT_TRUE(panelSays("rf", rf));
            radio.send("86");
            radio.listen(300);
        };
    };
    sim_MptFleet(site, {callsDispatcher(0, 4, "c40100c70000", "420.4625"),
                        callsDispatcher(0.6, 2.5, "c40100c70000", "420.475"),
                        callsDispatcher(1.2, 4, "d40100c70002 c40100c70000", "420.475")});
}

TEST(MptCalls, OfTwoWhoWaitForAChannelToTheSameUnitOneIsConnectedAndTheOtherTold) {
    const SimSite site("mpt");
    const auto calls = [](double seconds, const char* told) {
        return [=](TrunkedRadio& radio) {
            toldUntil(radio, seconds);
            radio.dial("40");
            EXPECT_EQ(toldUntil(radio, 25), told);
        };
    };
    sim_MptFleet(site, {[&](TrunkedRadio& called) {
                            site.type("call 5905");  // until 20 s have passed
                            site.type("call 5906");
                            EXPECT_EQ(toldUntil(called, 22), "a40100c90008");
                            called.send("B202");
                            EXPECT_EQ(toldUntil(called, 25), "c50100c90000");
                        },
                        calls(1, "d40100c80002 d40100c80001 c40100c80000"),
                        calls(2, "d40100c80002 e40100c8000c")});
}

// The site says once more how the call stands, and doesn't ask for the number again.
TEST(MptCalls, WhoeverWaitsForATelephoneCallAndLosesTheSiteForAMomentWaitsOn) {
    const SimSite site("mpt");
    for (const double seconds : {0.4, 6.0}) {
        sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                         site.type("call 5905");  // until 20 s have passed
                         site.type("call 5906");
                         toldUntil(radio, 1);
                         radio.dial("0123456789012345");
                         driveThroughDeadSpot(radio, 5, 5 + seconds);
                         EXPECT_EQ(toldUntil(radio, 23), "d4011fa50002 d4011fa50002 c4011fa50000");
                     }});
    }
    EXPECT_EQ(site.timesPrinted("< RQS"), 4u);
}

TEST(MptCalls, WhoeverMissesManySlotsNeitherFillsTheChannelNorRingsForEver) {
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& radio) {
        radio.dial("41");
        ASSERT_NE(radio.await("d40100c90001"), "");
        site.type("errors 30");
        listenUntil(radio, 32);
        EXPECT_FALSE(simPanel_Text().starts_with("Ringing"));
        EXPECT_LE(site.timesPrinted("< RQS"), 15u);
    };
    sim_MptFleet(site, {caller, [](TrunkedRadio& called) { listenUntil(called, 32); }});
}

// The site would take a question behind its end for a new call.
TEST(MptCalls, ACallThatNobodyAnswersDoesntRingAnewAsItsCallersSiteFades) {
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& radio) {
        radio.dial("41");
        ASSERT_NE(radio.await("d40100c90001"), "");
        driveThroughDeadSpot(radio, 24.9, 25.6);
        listenUntil(radio, 32);
        EXPECT_EQ(site.timesPrinted("not in contact"), 1u);
        EXPECT_EQ(site.timesPrinted("< RQS"), 1u);
    };
    sim_MptFleet(site, {caller, [](TrunkedRadio& called) { listenUntil(called, 32); }});
}

TEST(MptCalls, TimersEndACallThatNobodyEnds) {
    static constexpr struct {
        const char *dialled, *atSite, *atPanel;
        double seconds;
    } cases[] = {
        {"39", "level -70", "talk off", 2},  // the other has gone
        {"39", "level -140", "talk off", 2},
        {"39", "level -70", "talk on", 4},
    };
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio, const auto& row, double) {
        radio.dial(row.dialled);
        ASSERT_NE(radio.await("c4"), "");
        site.type(row.atSite);
        panel_Do(row.atPanel);
        EXPECT_EQ(toldFor(radio, row.seconds - 0.3), "");
        EXPECT_EQ(toldFor(radio, 0.8), "a60100c801");
        EXPECT_TRUE(panelSays("rf", "transmitter  off"));
        panel_Do("talk off");
        site.type("level -70");
        ASSERT_TRUE(radio.awaitService());
    };
    sim_MptFleet(site, {rowByRow(cases, 7, part)}, [](Personality& pages) {
        pages.set(hunting_inactivity, SIM_MPT, 0, 2);
        pages.set(hunting_talk, SIM_MPT, 0, 4);
    });
}

// Whoever answers may take longer than that.
TEST(MptCalls, TheTimeToTalkEndsWithTheOver) {
    const SimSite site("mpt");
    const auto part = [](TrunkedRadio& radio) {
        radio.dial("39");
        ASSERT_NE(radio.await("c4"), "");
        panel_Do("talk on");
        radio.listen(2000);
        panel_Do("talk off");
        EXPECT_EQ(toldFor(radio, 5), "");
    };
    sim_MptFleet(site, {part}, [](Personality& pages) { pages.set(hunting_talk, SIM_MPT, 0, 4); });
}

// He may sit on his key, and would be deaf to the others elsewhere.
TEST(MptCalls, AMemberWhoHasTalkedForTooLongStaysInHisGroupsCall) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B790");
        listenUntil(radio, 8);
        panel_Do("talk on");
        listenUntil(radio, 10);
        panel_Do("talk off");
        listenUntil(radio, 11.8);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
    };
    const auto member = [](TrunkedRadio& radio) {
        listenUntil(radio, 2);
        panel_Do("key talk down");
        listenUntil(radio, 5);
        EXPECT_FALSE(panelSays("rf", "transmitter  off"));
        listenUntil(radio, 7);
        EXPECT_TRUE(panelSays("rf", "transmitter  off"));
        listenUntil(radio, 8.8);
        EXPECT_TRUE(panelSays("audio", HEARS_37)) << "though he still holds it";
        panel_Do("key talk up");
        listenUntil(radio, 11);
        panel_Do("key talk down");
        listenUntil(radio, 12);
        panel_Do("key talk up");
    };
    sim_MptFleet(site, {caller, member},
                 [](Personality& pages) { pages.set(hunting_talk, SIM_MPT, 0, 4); });
}

// He hears the site's carrier before its message, and behind End the radio still says goodbye. He
// talked to nobody until he let go.
TEST(MptCalls, WhoeverPressesPttAsACallEndsTalksInTheNextOne) {
    const struct {
        bool byUser;
        uint32_t afterMs;
    } ends[] = {{false, 40}, {false, 60}, {false, 80}, {true, 20}, {true, 80}, {true, 140}};
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        size_t calls = 0;
        for (const auto& end : ends) {
            SCOPED_TRACE(&end - ends);
            radio.dial("90");
            radio.listen(2000);
            if (end.byUser) {
                radio.send("86");
            } else {
                site.type("clear");
            }
            sim_RunFor(end.afterMs);
            panel_Do("talk on");
            radio.listen(1500);
            calls += 2;
            EXPECT_EQ(site.timesPrinted("< RQS"), calls);
            panel_Do("talk off");
            radio.listen(200);
            radio.send("86");
            radio.listen(2000);
        }
    };
    sim_MptFleet(site, {part});
}

// He waits for a moment, in which whoever has begun the call would speak.
TEST(MptCalls, PttAsAnothersCallBeginsTalksInTheNextOneUnlessItsUserLeavesThatGroup) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (const bool leaves : {false, true}) {
            SCOPED_TRACE(leaves);
            site.type("call 6000");
            ASSERT_NE(radio.await("c5"), "");
            panel_Do("talk on");
            sim_RunFor(150);
            leaves ? simPanel_Press("down") : site.type("clear");
            radio.listen(1500);
            EXPECT_EQ(site.timesPrinted("1/200 talks"), 1);
            panel_Do("talk off");
            radio.listen(200);
            radio.send("86");
            radio.listen(2000);
        }
    };
    sim_MptFleet(site, {part});
}

TEST(MptCalls, WhoeverTalksIntoARadioThatMayNotTransmitIsToldThatNobodyHearsHim) {
    const SimSite site("mpt");
    const auto bar = [](bool on) {
        pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = on});
    };
    const auto beHot = [](bool on) { panel_Do(on ? "temp 90" : "temp 25"); };
    const auto talks = [&](TrunkedRadio& radio) {
        pers_Post(AlertCommand{.command = KEYS_OFF});
        radio.send("B790");
        ASSERT_NE(radio.await("c4"), "");
        for (void (*hinder)(bool on) : {+bar, +beHot}) {
            for (const bool mayNot : {true, false}) {
                hinder(mayNot);
                radio.listen(3000);
                panel_Do("talk on");
                radio.listen(100);
                EXPECT_EQ(panelSays("audio", "an alert"), mayNot);
                radio.listen(400);
                EXPECT_EQ(panelSays("rf", "transmitter  off"), mayNot);
                panel_Do("talk off");
            }
        }
    };
    sim_MptFleet(site, {talks}, [](Personality& pages) {
        pages.set(transmitKey_maybeBarred, 0, 0, 1);
        pages.set(transmitKey_maybeBarred, 1, 0, 1);
    });
}

TEST(MptCalls, WhoeverPressesPttWhereThatCallsNobodyIsToldSo) {
    const SimSite site("mpt");
    const auto talks = [&](TrunkedRadio& radio) {
        pers_Post(AlertCommand{.command = KEYS_OFF});
        radio.listen(3000);
        for (const bool isWrittenTo : {false, true}) {
            SCOPED_TRACE(isWrittenTo);
            if (isWrittenTo) site.type("text 200 Hello");
            radio.listen(3000);
            panel_Do("talk on");
            radio.listen(100);
            EXPECT_TRUE(panelSays("audio", "an alert")) << simPanel_Text();
            panel_Do("talk off");
        }
    };
    sim_MptFleet(site, {talks}, [](Personality& pages) {
        pages.set(trunkedHome_style, 0, 0, HOME_STYLE_LAST_CALL);
    });
}

// The end of the call was still on its way to whoever passes the key on.
TEST(MptCalls, AKeyThatIsPressedAsACallEndsDoesntTalkInTheNextOne) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_SET_OPTION0, TRUNK_KEY_DOWN);
                     site.type("call 6000");
                     ASSERT_NE(radio.await("c5"), "");
                     radio.listen(1500);
                     EXPECT_TRUE(panelSays("rf", "transmitter  off"));
                 }});
}

// His radio takes that for the pause in which the call ends. The other one talks on.
TEST(MptCalls, ACallerInADeadSpotAtTheTimeLimitStaysInHisGroupsCall) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B790");
        driveThroughDeadSpot(radio, 6, 11);
        listenUntil(radio, 12.5);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        listenUntil(radio, 16);
    };
    const auto member = [](TrunkedRadio& radio) {
        listenUntil(radio, 5);
        panel_Do("talk on");
        listenUntil(radio, 14);
        panel_Do("talk off");
        listenUntil(radio, 16);
    };
    sim_MptFleet(site, {caller, member},
                 [](Personality& pages) { pages.set(numbering_callSeconds, SIM_MPT, 0, 8); });
}

// He has missed how his colleague's words ended, and perhaps the call's end. The next call may come
// elsewhere; here somebody only thinks for a while.
TEST(MptCalls, WhoeverLosesATalkerInADeadSpotLooksForOtherCallsAndComesBack) {
    const SimSite site("mpt");
    const auto talks = [](TrunkedRadio& radio) {
        radio.send("B790");
        for (const double begin : {2, 19}) {
            listenUntil(radio, begin);
            panel_Do("talk on");
            listenUntil(radio, begin + 4);
            panel_Do("talk off");
        }
    };
    const auto member = [](TrunkedRadio& radio) {
        driveThroughDeadSpot(radio, 4, 7);
        listenUntil(radio, 16);
        EXPECT_TRUE(isOnControlChannel());
        listenUntil(radio, 20);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        listenUntil(radio, 23);
    };
    sim_MptFleet(site, {talks, member});
}

// Behind the site's edge each of his words would else keep him there for another 30 s.
TEST(MptCalls, WhoeverTalksOutOfReachLooksForAnotherSiteAndComesBackToHisGroup) {
    constexpr uint32_t INACTIVITY_S[] = {30, 0};  // 0: only the site ends a silent call
    const auto talks = [](TrunkedRadio& radio) {
        radio.send("B790");
        for (const double begin : {2, 10, 18, 26, 34}) talkBetween(radio, begin, begin + 5);
    };
    const auto member = [](TrunkedRadio& radio) {
        talkBetween(radio, 8, 9);
        panel_Do("away on");
        talkBetween(radio, 10, 11);
        talkBetween(radio, 16, 17);
        EXPECT_TRUE(toldUntil(radio, 27).ends_with("a60100c901"));
        panel_Do("away off");
        listenUntil(radio, 36);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
    };
    for (const uint32_t seconds : INACTIVITY_S) {
        SCOPED_TRACE(seconds);
        const SimSite site("mpt");
        sim_MptFleet(site, {talks, member}, [=](Personality& pages) {
            pages.set(hunting_inactivity, SIM_MPT, 0, seconds);
        });
    }
}

// He hears how a colleague ends, and then nothing more.
TEST(MptCalls, WhoeverListensOutOfReachComesBackToHisGroup) {
    const SimSite site("mpt");
    const auto talks = [](TrunkedRadio& radio) {
        radio.send("B790");
        for (const double begin : {2, 10, 18, 26, 34, 42}) talkBetween(radio, begin, begin + 5);
    };
    const auto member = [](TrunkedRadio& radio) {
        driveThroughDeadSpot(radio, 8, 40);
        listenUntil(radio, 46);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
    };
    sim_MptFleet(site, {talks, member});
}

TEST(MptCalls, WhoeverStartsHisEngineAmidHisGroupsCallHearsTheRestOfItUnlessHeHasLeftIt) {
    constexpr uint32_t STARTS_MS = 9000, HEARS_MS = 14'000;
    for (const bool hasLeft : {false, true}) {
        SCOPED_TRACE(hasLeft);
        const SimSite site("mpt");
        const auto driver = [=] {
            if (fleetUser_NowMs() < STARTS_MS) {
                sim_RunUntil(STARTS_MS - 1000);
                if (hasLeft) simPanel_Press("left");
                sim_RunUntil(STARTS_MS);
                eachStart_GoOff("ignition off 1000");
            }
            sim_RunFor(HEARS_MS - fleetUser_NowMs());
            EXPECT_NE(panelSays("audio", HEARS_37), hasLeft);
        };
        const auto talker = [](TrunkedRadio& radio) { talkBetween(radio, 2, 16); };
        sim_Fleet({{[=] { eachStart_Run(driver); },
                    [](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT); }},
                   sim_TrunkedRadio(SIM_MPT, talker)});
    }
}

// To the site he is another talker of a call that goes on, to his radio its caller.
TEST(MptCalls, WhoeverTalksAgainBehindAPauseStillHearsHisGroupOnceHeHasSteppedToAnotherAndBack) {
    const SimSite site("mpt");
    const auto shortPauses = [](Personality& pages) {
        pages.set(hunting_inactivity, SIM_MPT, 0, 5);
    };
    const auto colleague = [](TrunkedRadio& radio) {
        talkBetween(radio, 1, 2);
        talkBetween(radio, 16, 20);
    };
    const auto member = [](TrunkedRadio& radio) {
        talkBetween(radio, 10, 11);
        listenUntil(radio, 12);
        simPanel_Press("down");
        listenUntil(radio, 14);
        simPanel_Press("up");
        listenUntil(radio, 18);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
    };
    sim_MptFleet(site, {colleague, member}, shortPauses);
}

// Then that call is long over.
TEST(MptCalls, WhoeverHasBeenElsewhereSinceHisGroupsCallIsWithinReachAtOnce) {
    const SimSite site("mpt");
    const FleetMemory<unsigned> starts;
    const auto change = [](const char* mode) {
        sim_RunFor(2000);
        user_Chooses(mode);
        simPanel_Press("right");
        eachStart_AwaitEnd();
    };
    const auto member = [&] {
        const unsigned start = starts.records[0]++;
        if (start == 0) {
            sim_RunUntil(5000);
            change("Settings/Conventional mode");
        }
        if (start == 1) {
            site.type("clear");
            change("Settings/Trunked mode");
        }
        sim_RunFor(3000);
        site.type("status 201 5");
        sim_RunFor(1000);
        EXPECT_TRUE(site.hasPrinted("status 5 to 1/201: delivered")) << site.printed();
    };
    const auto talker = [](TrunkedRadio& radio) { talkBetween(radio, 2, 6); };
    sim_Fleet({sim_TrunkedRadio(SIM_MPT, talker),
               {[&] { eachStart_Run(member); },
                [](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT); }}});
}

// Whoever comes out of a long tunnel would else talk to his group in place of his partner.
TEST(MptCalls, WhoeverTalksOutOfReachComesBackToHisPartner) {
    for (const double back : {45, 39}) {  // amid the other one's words, or while he takes breath
        SCOPED_TRACE(back);
        const SimSite site("mpt");
        const auto drives = [&](TrunkedRadio& radio) {
            radio.send("B741");
            listenUntil(radio, 3);
            panel_Do("away on");
            talkBetween(radio, 4, 5);
            talkBetween(radio, 12, 13);
            EXPECT_TRUE(toldUntil(radio, 29).ends_with("a60100c801"));  // there may be another site
            listenUntil(radio, back);
            panel_Do("away off");
            listenUntil(radio, 51);
            EXPECT_TRUE(panelSays("audio", HEARS_37));
        };
        const auto partner = [](TrunkedRadio& radio) {
            answerCall(radio);
            for (const double begin : {12, 28, 44}) talkBetween(radio, begin, begin + 8);
        };
        sim_MptFleet(site, {drives, partner});
    }
}

TEST(MptCalls, TheDispatcherCallsClearsAndBroadcasts) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     site.type("call 200");
                     answerCall(radio);
                     toldFor(radio, 0.5);
                     site.type("clear");
                     EXPECT_EQ(toldFor(radio, 1), "860100c80b");
                     site.type("call 6000 broadcast");
                     toldFor(radio, 1.5);
                     panel_Do("talk on");
                     radio.listen(500);
                     EXPECT_TRUE(panelSays("rf", "transmitter  off"));
                 }});
}

// A site ends the calls of those who don't answer.
TEST(MptCalls, WhoeverIsAskedWhetherHeIsThereSaysSo) {
    const struct {
        const char *question, *answer;
    } cases[] = {
        {"send on 37 8106 4457 FFC0", "37 < ACK   site to 1/200"},
        {"send on 37 8106 4443 FFC0", "37 < ACK   site to 1/200"},
        {"send on 37 81BB 8457 FFC0", "37 < ACK   site to 1/6000"},  // his group
        {"send on 37 81BB 8C57 FFC0", nullptr},                      // another one
        {"send on 37 8106 4C43 FFC0", nullptr},
    };
    SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("reply 81BB 8428 1900");  // all channels are taken
        radio.listen(100);
        panel_Do("talk on");
        ASSERT_TRUE(radio.awaitSite(site, "1/6000, queued"));
        radio.listen(500);
        site.type("send 81BB 8440 1908");  // one is free: does the caller still wait?
        EXPECT_TRUE(radio.awaitSite(site, "5 < ACK   1/200 to 1/6000"));
        panel_Do("talk off");
        radio.send("86");
        radio.listen(3000);

        talkBetween(radio, secondsNow(), secondsNow() + 2);
        for (const auto& row : cases) {
            radio.listen(1000);
            site.skipPrinted();
            site.type(row.question);
            radio.listen(500);
            EXPECT_TRUE(site.hasPrinted(row.answer ? row.answer : "> AHY")) << row.question;
            EXPECT_EQ(site.hasPrinted("< "), row.answer != nullptr) << row.question;
        }
    };
    sim_MptFleet(site, {part});
}

// The radio then looks at others first. Who talks in that slot would be on any of their channels.
TEST(MptCalls, WhoeverComesToACallAsItsSiteLosesItsNetworkTalksOnNoOtherChannel) {
    for (const uint32_t ms : {50, 150, 250, 350}) {
        const SimSite site("mpt");
        const auto part = [&](TrunkedRadio& radio) {
            radio.listen(1000);
            radio.send("800100C70005");  // so that he misses the call's beginning
            radio.listen(30);
            site.type("call 6000");
            radio.listen(ms);
            site.type("send 8C91 A470 0800");
            radio.listen(1500);
            panel_Do("talk on");
            radio.listen(3000);
            panel_Do("talk off");
        };
        std::istringstream air(sim_MptFleet(site, {part}));
        for (std::string line; getline(air, line);) {
            const bool isOfSite = line.find("410.0625") != line.npos ||
                                  line.find("410.4625") != line.npos ||
                                  line.find("site") != line.npos;
            EXPECT_TRUE(isOfSite) << ms << line;
        }
    }
}

TEST(MptCalls, ASiteSaysHowLongCallsLastAndWhetherTalkersTellOfThemselves) {
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& radio) {
        site.type("send 8891 A472 0814");  // 20 s, and nobody need say that he talks
        radio.listen(1000);
        panel_Do("talk on");
        radio.listen(7000);
        EXPECT_TRUE(simPanel_Text().starts_with("00:1")) << simPanel_Text();
        panel_Do("talk off");
        radio.listen(1000);
    };
    const auto member = [](TrunkedRadio& radio) {
        ASSERT_NE(radio.await("c5"), "");
        for (int i = 0; i < 4; i++) {
            radio.listen(1500);
            EXPECT_EQ(panel_Do("audio").text.substr(0, HEARS_37.size()), HEARS_37);
        }
    };
    sim_MptFleet(site, {caller, member});
    EXPECT_FALSE(site.hasPrinted("talks")) << site.printed();
}

TEST(MptCalls, AGrantOnTheChannelMovesTheCallAndChangesItsKind) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        radio.dial("39");
        ASSERT_NE(radio.await("c4"), "");
        radio.listen(300);
        site.type("send on 37 8106 3813 0320");  // to 38
        radio.listen(300);
        EXPECT_TRUE(panelSays("rf", "420.475"));
        site.type("send on 38 8106 3A12 8320");  // to 37, for data
        radio.listen(500);
        EXPECT_TRUE(panelSays("rf", "420.4625"));
        radio.send("86");
        radio.listen(1000);
        expectNextCallWorks(radio);
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(dataOptions_dataCalls, SIM_MPT, 0, 1); });
}

TEST(MptCalls, WhoeverBeginsToTalkAsHisCallIsMovedIsHeardOnTheNewChannel) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     radio.dial("39");
                     ASSERT_NE(radio.await("c4"), "");
                     radio.listen(300);
                     site.type("send on 37 8106 3813 0320");  // to 38
                     radio.listen(100);
                     panel_Do("talk on");
                     radio.listen(500);
                     EXPECT_TRUE(panelSays("rf", "410.475")) << panel_Do("rf").text;
                 }});
}

TEST(MptCalls, AStunEndsTheCallOfItsRadio) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     radio.dial("39");
                     ASSERT_NE(radio.await("c4"), "");
                     radio.listen(300);
                     site.type("send on 37 8106 444F FFC0");
                     radio.listen(1000);
                     panel_Do("talk on");
                     radio.listen(500);
                     EXPECT_TRUE(isOnControlChannel());
                 }});
}

void leaveGroupCall(const SimSite& site, TrunkedRadio& radio) {
    site.type("call 6000");
    ASSERT_NE(radio.await("c5"), "");
    radio.send("86");
    radio.listen(1000);
}

// Choosing another group ends his call, but not for those who talk.
TEST(MptCalls, WhoeverHasBegunItAndTouchesAScrollKeyHearsHisGroupAgainOnceHeIsBack) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        listenUntil(radio, 8);
        radio.send("B790");
        listenUntil(radio, 12);
        EXPECT_TRUE(panelSays("audio", HEARS_37));
        simPanel_Press("down");
        listenUntil(radio, 13);
        EXPECT_FALSE(panelSays("audio", HEARS_37));
        simPanel_Press("up");
        listenUntil(radio, 16);
        EXPECT_TRUE(panelSays("audio", HEARS_37)) << simPanel_Text();
    };
    const auto colleague = [](TrunkedRadio& radio) {
        listenUntil(radio, 10);
        panel_Do("talk on");
        listenUntil(radio, 17);
        panel_Do("talk off");
    };
    sim_MptFleet(site, {caller, colleague});
}

TEST(MptCalls, WhoeverChoosesAnotherGroupTwiceInAPauseHearsHisOwnOnceHeIsBack) {
    const SimSite site("mpt");
    const auto talks = [](TrunkedRadio& radio) {
        for (const double begin : {8, 17}) {
            listenUntil(radio, begin);
            panel_Do("talk on");
            listenUntil(radio, begin + 2);
            panel_Do("talk off");
        }
    };
    const auto member = [](TrunkedRadio& radio) {
        for (const double second : {11, 14}) {
            listenUntil(radio, second);
            simPanel_Press("down");
            listenUntil(radio, second + 1);
            simPanel_Press("up");
        }
        listenUntil(radio, 18.5);
        EXPECT_TRUE(panelSays("audio", HEARS_37)) << simPanel_Text();
    };
    sim_MptFleet(site, {talks, member});
}

// Its site names a group's call once.
TEST(MptCalls, WhoeverComesBackToHisGroupHearsItsCallButNobodyElseOnItsChannel) {
    constexpr struct {
        const char* meanwhile;
        double leaves;
        const char* called;  // by the site, in the group where he is
        bool isOver;         // and strangers have got its channel
    } rows[] = {
        {"it begins", 8, ""},
        {"he is called in the other group", 12, "call 6001"},
        {"that, and strangers have got the channel", 12, "call 6001", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.meanwhile);
        const SimSite site("mpt");
        const auto talks = [&](TrunkedRadio& radio) {
            listenUntil(radio, 10);
            panel_Do("talk on");
            listenUntil(radio, row.isOver ? 14 : 25);
            panel_Do("talk off");
            radio.send("86");
            listenUntil(radio, 25);
        };
        const auto member = [&](TrunkedRadio& radio) {
            listenUntil(radio, 4);
            simPanel_Press("f2");  // he follows one group alone
            listenUntil(radio, row.leaves);
            simPanel_Press("down");
            listenUntil(radio, 13);
            site.type(row.called);
            listenUntil(radio, 17);
            simPanel_Press("up");
            for (const double second : {19, 20, 21, 22, 23}) {
                listenUntil(radio, second);
                EXPECT_FALSE(row.isOver && panelSays("audio", HEARS_37)) << simPanel_Text();
            }
            EXPECT_TRUE(row.isOver || panelSays("audio", HEARS_37)) << simPanel_Text();
        };
        const auto stranger = [&](TrunkedRadio& radio) {
            listenUntil(radio, 15);
            if (!row.isOver) return;
            radio.send("B792");
            listenUntil(radio, 16);
            panel_Do("talk on");
            listenUntil(radio, 17);
            EXPECT_TRUE(panelSays("rf", "410.4625")) << panel_Do("rf").text;
            listenUntil(radio, 25);
            panel_Do("talk off");
        };
        sim_MptFleet(site, {talks, member, stranger});
    }
}

// Its channel may have become another call's meanwhile, and only the site knows.
TEST(MptCalls, WhoeverComesBackFromAnotherGroupsCallAndTalksAtOnceIsHeard) {
    const SimSite site("mpt");
    const auto member = [&](TrunkedRadio& radio) {
        listenUntil(radio, 5);
        simPanel_Press("down");
        listenUntil(radio, 6);
        site.type("call 6001");
        listenUntil(radio, 8);
        simPanel_Press("up");
        sim_RunFor(100);
        talkBetween(radio, 8, 12);
    };
    const auto colleague = [](TrunkedRadio& radio) {
        talkBetween(radio, 2, 4);
        listenUntil(radio, 11);
        EXPECT_TRUE(panelSays("audio", HEARS_37)) << simPanel_Text();
    };
    sim_MptFleet(site, {member, colleague});
}

TEST(MptCalls, WhoeverChoosesAGroupWhoseCallIsOverIsSoonWithinReach) {
    const SimSite site("mpt");
    const auto talks = [](TrunkedRadio& radio) {
        listenUntil(radio, 8);
        radio.send("B791");
        listenUntil(radio, 10);
        radio.send("86");
    };
    const auto member = [](TrunkedRadio& radio) {
        listenUntil(radio, 4);
        simPanel_Press("f2");  // he follows one group alone
        listenUntil(radio, 12);
        simPanel_Press("down");
        listenUntil(radio, 13);
        EXPECT_FALSE(isOnControlChannel());  // the call may go on
        listenUntil(radio, 18);
        EXPECT_TRUE(isOnControlChannel());
    };
    sim_MptFleet(site, {talks, member});
}

// The call of his former group began as he was written to.
TEST(MptCalls, WhoeverChoosesAnotherGroupAsATextArrivesHearsNothingOfTheFormerOne) {
    const SimSite site("mpt");
    const auto reader = [&](TrunkedRadio& radio) {
        listenUntil(radio, 8);
        simPanel_Press("f2");  // he follows one group alone
        listenUntil(radio, 12);
        site.type("text 200 " + std::string(90, 'x'));
        listenUntil(radio, 13);
        simPanel_Press("down");
        listenUntil(radio, 17);
        EXPECT_TRUE(isOnControlChannel()) << simPanel_Text();
    };
    const auto colleague = [](TrunkedRadio& radio) {
        listenUntil(radio, 12.6);
        panel_Do("talk on");
        listenUntil(radio, 17);
        panel_Do("talk off");
    };
    sim_MptFleet(site, {reader, colleague});
}

// The site may keep its carrier up. His choice has ended the call, and the next one may come
// elsewhere.
TEST(MptCalls, WhoeverHasBegunItAndTouchesAScrollKeyInAPauseIsFree) {
    const SimSite site("mpt");
    const auto part = [](TrunkedRadio& radio) {
        panel_Do("carrier 420.4625 -90");
        listenUntil(radio, 8);
        radio.send("B790");
        listenUntil(radio, 10);
        simPanel_Press("down");
        listenUntil(radio, 11);
        simPanel_Press("up");
        listenUntil(radio, 13);
        EXPECT_TRUE(isOnControlChannel());
    };
    sim_MptFleet(site, {part});
}

TEST(MptCalls, SoIsHeWhereNobodySaysThatHeHasTalked) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        listenUntil(radio, 8);
        radio.send("B790");
        listenUntil(radio, 12);
        simPanel_Press("down");
        listenUntil(radio, 13);
        simPanel_Press("up");
        listenUntil(radio, 15);
        EXPECT_TRUE(isOnControlChannel());
    };
    const auto colleague = [](TrunkedRadio& radio) {
        listenUntil(radio, 10);
        simPanel_Hold("talk", 1000);
        listenUntil(radio, 15);
    };
    sim_MptFleet(site, {caller, colleague},
                 [](Personality& pages) { pages.set(mptAir_releaseMessages, SIM_MPT, 0, 0); });
}

TEST(MptCalls, AGroupCallThatTheUserHasLeftLetsHimGo) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        leaveGroupCall(site, radio);
        const struct {
            uint32_t afterMs;
            bool joins;
        } grants[] = {{0, false}, {1000, false}, {1500, false}, {2500, true}};
        for (const auto& grant : grants) {  // each but the last begins the time anew
            radio.listen(grant.afterMs);
            site.type("send 81BB 8012 831C");
            radio.listen(500);
            EXPECT_EQ(!isOnControlChannel(), grant.joins) << "after " << grant.afterMs;
        }
    };
    sim_MptFleet(site, {part}, [](Personality& pages) {
        pages.set(permissions_leftGroupSeconds, SIM_MPT, 0, 2);
    });
}

TEST(MptCalls, WhoeverHasLeftAGroupCallHearsTheNextOneIfOthersHaveHadItsChannel) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        leaveGroupCall(site, radio);
        site.type("send 8109 6012 831C");  // 1/300 is called there
        radio.listen(1000);
        site.type("send 81BB 8012 831C");
        radio.listen(500);
        EXPECT_FALSE(isOnControlChannel());
    };
    sim_MptFleet(site, {part});
}

TEST(MptCalls, WhoeverHasLeftAGroupCallHearsTheCallForHelpAfterIt) {
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& a) {
        a.send("A40117700008");
        toldUntil(a, 3);
        a.send("86");
        toldUntil(a, 5);
        a.send("A50117700000");
        EXPECT_TRUE(a.awaitSite(site, "RQE"));
        toldUntil(a, 10);
    };
    const auto called = [](TrunkedRadio& b) {
        EXPECT_NE(b.await("c5"), "");
        b.send("86");
        toldUntil(b, 5);
        EXPECT_NE(b.await("c5"), "");
        toldUntil(b, 10);
    };
    unsigned prefix = 0;  // a grant names no caller of another one
    sim_MptFleet(site, {called, caller},
                 [&](Personality& pages) { pages.set(numbering_ownPrefix, SIM_MPT, 0, ++prefix); });
}

TEST(MptCalls, ASecondGrantNamesTheCallerOfAnotherPrefix) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("send 81BB 8012 FFF4");  // somebody calls 1/6000
        site.type("send 82FF E812 84B0");  // 2/300 does
        EXPECT_EQ(toldFor(radio, 1), "a402012c0020 c502012c0000");
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(permissions_secondGrantWait, SIM_MPT, 0, 1); });
}

TEST(MptCalls, ACallGoesOnAfterASessionHasBorrowedTheModem) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        radio.dial("39");
        ASSERT_NE(radio.await("c4"), "");
        radio.send("900000");
        EXPECT_EQ(toldFor(radio, 0.2), "90000000");
        const auto setLine = [](LinkControl control) {
            osMsg_Call<dataPortReg_Escape>(TASK_ID_PERS, control, true);
        };
        setLine(LINK_CONTROL_CHANNEL);
        radio.send("91000048656C6C6F");
        EXPECT_EQ(toldFor(radio, 0.2), "9000000b 90000007");
        setLine(LINK_CONTROL_KEY);
        EXPECT_EQ(toldFor(radio, 2), "90000008 9000000c");
        site.type("clear");
        EXPECT_EQ(toldFor(radio, 1), "860100c80b");
        expectNextCallWorks(radio);
    };
    sim_MptFleet(site, {part}, [](Personality& pages) {
        pages.set(dataLink_frameLength, 0, 0, 5);
        pages.set(dataLink_syncWord, 0, 0, 0xB433);
        pages.set(dataLink_idleSeconds, 0, 0, 1);
    });
}

// Between them comes the message with which a talker keeps his channel.
TEST(MptCalls, KeysSendTonesDuringACall) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        radio.dial("39");
        ASSERT_NE(radio.await("c4"), "");
        const auto press = [&](uint8_t key) {
            for (const bool released : {false, true}) {
                pers_Post(ToneKey{.released = released, .character = key});
                radio.listen(250);
            }
        };
        for (const uint8_t key : {'1', '2', '3', '4', '5', '6'}) press(key);
        radio.listen(2000);
        EXPECT_TRUE(panelSays("rf", "transmitter  off"));
        panel_Do("talk on");
        press('7');
        radio.listen(3000);
        EXPECT_FALSE(panelSays("rf", "transmitter  off")) << "he still talks";
        panel_Do("talk off");
        radio.listen(1000);
        EXPECT_TRUE(panelSays("rf", "transmitter  off"));
    };
    sim_MptFleet(site, {part}, [](Personality& pages) {
        pages.set(callDtmf_on, SIM_MPT, 0, 1);
        pages.set(hunting_maintenanceEvery, SIM_MPT, 0, 2);
    });
    EXPECT_EQ(site.timesPrinted("tone "), 7u) << site.printed();
    expectPrinted(site, {"talks", "tone  1", "tone  2", "8106 4464 2540 381E", "tone  6",
                         "releases", "talks", "tone  7", "releases"});
}

TEST(MptCalls, AKeysToneAsSomebodyElsesCallBeginsLeavesNoTransmitterOn) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*90");
        radio.listen(4000);
    };
    const auto member = [](TrunkedRadio& radio) {
        ASSERT_NE(radio.await("a4"), "");
        for (const bool released : {false, true})
            pers_Post(ToneKey{.released = released, .character = '5'});
        radio.listen(1500);
        EXPECT_TRUE(panelSays("rf", "transmitter  off"));
    };
    sim_MptFleet(site, {caller, member}, [](Personality& pages) {
        pages.set(callDtmf_on, SIM_MPT, 0, 1);
        pages.set(callDtmf_leadMs, SIM_MPT, 0, 20);
        pages.set(callDtmf_toneMs, SIM_MPT, 0, 50);
        pages.set(callDtmf_gapMs, SIM_MPT, 0, 20);
        pages.set(callDtmf_hangMs, SIM_MPT, 0, 30);
    });
    EXPECT_TRUE(site.hasPrinted("releases")) << site.printed();
}

TEST(MptCalls, AKeyThatIsTouchedAsAColleagueTalksDoesntCoverHim) {
    const SimSite site("mpt");
    const auto caller = [](TrunkedRadio& radio) {
        panel_Do("talk on");
        radio.listen(5000);
        panel_Do("talk off");
        radio.listen(4000);
    };
    const auto member = [](TrunkedRadio& radio) {
        ASSERT_NE(radio.await("a4"), "");
        radio.listen(1500);
        for (const bool isTalkedTo : {true, false}) {
            for (const bool released : {false, true})
                pers_Post(ToneKey{.released = released, .character = '5'});
            EXPECT_EQ(sim_TransmitsWithin(1500), !isTalkedTo);
            radio.listen(3000);
        }
    };
    sim_MptFleet(site, {caller, member},
                 [](Personality& pages) { pages.set(callDtmf_on, SIM_MPT, 0, 1); });
}

TEST(MptCalls, RadiosThatActAtRandomEndInServiceWithNoChannelTaken) {
    const char* const actions[] = {"B740", "B741",     "B742", "B790",         "B791",
                                   "B739", "B7B9B41F", "B202", "B202",         "B203",
                                   "B203", "86",       "86",   "800100C90005", "810100CA00F74869"};
    sim_PlaySeeds(1, [&](uint32_t seed) {
        const SimSite site("mpt");
        const auto part = [&](uint32_t unit) {
            return [&, unit](TrunkedRadio& radio) {
                std::mt19937 random(3 * seed + unit);
                while (secondsNow() < 8) {
                    radio.send(actions[random() % std::size(actions)]);
                    toldFor(radio, random() % (random() % 2 != 0 ? 200 : 1500) / 1000.0);
                }
                for (const double end : {11, 14, 17}) {  // a request may still have been on its way
                    radio.send("86");
                    toldUntil(radio, end);
                }
                EXPECT_TRUE(isOnControlChannel()) << radio.trace;
                EXPECT_TRUE(radio.awaitService(100)) << radio.trace;
                if (unit == 2) return;
                radio.dial("*9*39");
                EXPECT_TRUE(radio.awaitSite(site, "dispatcher: emergency call", 25'000, 2))
                    << radio.trace;
            };
        };
        sim_MptFleet(site, {part(0), part(1), part(2)}, {}, seed);
    });
}

}  // namespace
