// Statuses, texts and data between radios at an MPT1327 site, and what the site asks of them.
#include "pers/interface/lineMessages.h"
#include "settings/dialling.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/mptRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/soak.h"
#include "trunking/hunting/huntChannel.h"

namespace {

std::string hexOf(size_t octets, uint8_t below = 0xFF, uint8_t from = 0) {
    std::string hex;
    for (size_t i = 0; i < octets; i++) {
        char pair[3];
        snprintf(pair, sizeof pair, "%02x",
                 static_cast<uint8_t>(from + (i * 7 + 1) % (below - from)));
        hex += pair;
    }
    return hex;
}

TEST(MptMessages, StatusesAndShortDataArrive) {
    const struct {
        std::string sent, told, received;
    } cases[] = {
        {"800100C90005", "c00100c90000", "800100c80005"},
        {"800117700006", "c00117700000", "800100c80006"},
        {"810100C900F74869", "c00100c90000", "810100c800f1486900000000"},
        {"820100C900F7" + hexOf(88), "c00100c90000", "820100c800f7" + hexOf(88)},
        {"8201177000F7" + hexOf(44), "820100c800f7" + hexOf(44) + " c00117700000",  // a member too
         "820100c800f7" + hexOf(44)},
        {"820100C90087" + hexOf(66), "c00100c90000", "820100c80087" + hexOf(66)},
        {"810100C90007" + hexOf(23), "c00100c90000", "810100c80007" + hexOf(23)},
        {"820100C90097" + hexOf(70, 10), "c00100c90000", "820100c80097" + hexOf(70, 10)},
        {"820100C900A7" + hexOf(70, 32), "c00100c90000", "820100c800a7" + hexOf(70, 32)},
        {"820100C900B7" + hexOf(100, 127, 32), "c00100c90000", ""},
        {"820100C900F7" + hexOf(89), "a60100c805", ""},
    };
    const SimSite site("mpt");
    const auto part = [&](bool sends) {
        return [&, sends](TrunkedRadio& radio) {
            double end = 0;
            for (const auto& row : cases) {
                if (sends) radio.send(row.sent);
                EXPECT_EQ(toldUntil(radio, end += 1.2 + row.sent.size() / 55.0),
                          sends ? row.told : row.received)
                    << row.sent;
            }
        };
    };
    sim_MptFleet(site, {part(true), part(false)});
    EXPECT_TRUE(site.hasPrinted("8106 4C58 1905 B0F6"));
}

// They are the user's: a terminal beside him never gets them.
TEST(MptMessages, ATextThatTheCallLogHasNoRoomForFails) {
    const SimSite site("mpt");
    const auto sends = [](TrunkedRadio& radio) {
        const std::string taken = "c00100c90000", refused = "e00100c90003";
        std::string told;
        for (uint32_t n = 0; n < 8 && told != refused; n++) {
            radio.send("820100C900B7" + hexOf(100, 127, 32 + n));
            told = toldFor(radio, 6);
            EXPECT_TRUE(told == taken || (n > 0 && told == refused)) << n << ": " << told;
        }
        EXPECT_EQ(told, refused);
    };
    sim_MptFleet(site, {sends, [](TrunkedRadio& radio) { listenUntil(radio, 48); }});
}

// It would go on waiting for more, and meanwhile miss its group's calls.
TEST(MptMessages, ARadioThatAsksForSomethingHearsTheEndOfATextForIt) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     site.type("answer ignore");
                     radio.send("800100C70005");
                     radio.listen(300);
                     site.type("text 200 Hi");
                     EXPECT_TRUE(radio.awaitSite(site, "message to 1/200, cancelled"));
                 }});
}

TEST(MptMessages, WhoHasGotATextOrLostItsRestHearsAndReadsHisGroup) {
    for (const bool isWhole : {true, false}) {
        SCOPED_TRACE(isWhole);
        const SimSite site("mpt");
        sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                         site.type(isWhole ? "send 8106 44C0 20C7 5D23 4800 0000"
                                           : "text 200 " + std::string(95, 'x'));
                         radio.listen(1000);
                         if (!isWhole) site.type("level -140");
                         radio.listen(isWhole ? 0 : 6000);
                         site.type("level -70");
                         radio.listen(isWhole ? 0 : 2000);
                         site.type("call 6000");
                         EXPECT_NE(radio.await("c5", 3000), "") << site.printed();
                         site.type("clear");
                         radio.listen(8000);
                         site.type("text 6000 Hello");
                         EXPECT_TRUE(simPanel_WaitFor("Hello", 2000)) << simPanel_Text();
                     }});
    }
}

TEST(MptMessages, ATextComesOnceOrFailsWhenCodewordsAreSpoilt) {
    constexpr uint32_t TEXTS = 3;
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& a) {
                            site.type("errors 10");
                            for (uint32_t n = 0; n < TEXTS; n++) {
                                a.send("820100C900F7" + hexOf(44, 200, n));
                                EXPECT_EQ(toldUntil(a, 8 * (n + 1)), "c00100c90000") << n;
                            }
                        },
                        [](TrunkedRadio& b) {
                            for (uint32_t n = 0; n < TEXTS; n++)
                                EXPECT_EQ(toldUntil(b, 8 * (n + 1)),
                                          "820100c800f7" + hexOf(44, 200, n));
                        }});
}

TEST(MptMessages, AStatusThatTheSiteSendsAgainForWantOfAnAnswerComesOnce) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     for (int tries = 0; tries < 4; tries++) {
                         site.type("send 8106 4458 1925");
                         radio.listen(533);
                     }
                     EXPECT_EQ(toldUntil(radio, 4), "800100c90005");
                     EXPECT_EQ(site.timesPrinted("1/201 to 1/200, done"), 4u);
                     site.type("send 8106 4458 1925");
                     EXPECT_EQ(toldUntil(radio, 5), "800100c90005");
                 }});
}

TEST(MptMessages, WhoAsksWhileALongOneArrivesWaitsForItsEndUnlessHeNeedsHelp) {
    const struct {
        const char *asked, *told;
        bool arrives;
    } cases[] = {{"800100C80005", "c00100c80000", true}, {"A50100C80008", "c40100c80000", false}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.asked);
        const SimSite site("mpt");
        sim_MptFleet(site, {[](TrunkedRadio& radio) {
                                radio.send("820100C900F7" + hexOf(88));
                                toldUntil(radio, 14);
                            },
                            [&](TrunkedRadio& radio) {
                                toldUntil(radio, 2.6);
                                radio.send(row.asked);
                                const std::string told = toldUntil(radio, 12);
                                EXPECT_NE(told.find(row.told), std::string::npos) << told;
                                EXPECT_EQ(told.find(hexOf(88)) != std::string::npos, row.arrives);
                                radio.send("86");
                                toldUntil(radio, 14);
                            }});
    }
}

TEST(MptMessages, TwoLongOnesToTheSameUnitComeOneAfterTheOther) {
    const SimSite site("mpt");
    const auto sends = [](TrunkedRadio& radio) {
        radio.send("820100CA00F7" + hexOf(44));
        EXPECT_EQ(toldUntil(radio, 7), "c00100ca0000");
    };
    const auto receives = [](TrunkedRadio& radio) {
        const std::string told = toldUntil(radio, 7);
        for (const char* sender : {"820100c800f7", "820100c900f7"})
            EXPECT_NE(told.find(sender + hexOf(44)), told.npos) << told;
    };
    sim_MptFleet(site, {sends, sends, receives});
}

TEST(MptMessages, OneThatItsSendersNextCallFollowsArrivesAndHeIsToldSo) {
    const struct {
        std::string sent, received;
    } cases[] = {{"800100C90005", "800100c80005"},
                 {"810100C900F74869", "810100c800f1486900000000"},
                 {"820100C900F7" + hexOf(44), "820100c800f7" + hexOf(44)}};
    const SimSite site("mpt");
    const auto sends = [&](TrunkedRadio& radio) {
        double end = 0;
        for (const auto& row : cases) {
            radio.send(row.sent);
            radio.listen(200);
            radio.dial("39");
            EXPECT_EQ(toldUntil(radio, end += 4), "c00100c90000 c40100c70000") << row.sent;
            radio.send("86");
            toldUntil(radio, end += 2);
        }
    };
    const auto receives = [&](TrunkedRadio& radio) {
        double end = 0;
        for (const auto& row : cases) EXPECT_EQ(toldUntil(radio, end += 6), row.received);
    };
    sim_MptFleet(site, {sends, receives});
}

TEST(MptMessages, OneThatDiversionsLeadInACircleEnds) {
    const SimSite site("mpt");
    const auto sender = [](TrunkedRadio& radio) {
        listenUntil(radio, 2);
        radio.send("800100C90005");
        EXPECT_EQ(radio.await("b4", 15'000), "b403");
        radio.listen(500);
        radio.dial("39");
        EXPECT_NE(radio.await("c4", 8000), "");
        radio.send("86");
        radio.listen(1000);
    };
    const auto diverted = [](TrunkedRadio& radio) {
        radio.send("870100C90000");  // to itself
        EXPECT_NE(radio.await("c7"), "");
        listenUntil(radio, 25);
    };
    sim_MptFleet(site, {sender, diverted});
}

// The call was asked for later, but goes first.
TEST(MptMessages, OneThatWaitsBehindACallInACircleHasItsOwnAnswer) {
    const SimSite site("mpt");
    const auto sender = [&](TrunkedRadio& radio) {
        listenUntil(radio, 2);
        site.type("level -140");
        ASSERT_TRUE(radio.awaitUntil([] { return !hunt_IsInService(); }, 10'000));
        radio.send("800100C90005");
        radio.listen(300);
        radio.dial("41");
        site.type("level -70");
        for (int answer = 0; answer < 2; answer++) EXPECT_EQ(radio.await("b4", 15'000), "b403");
    };
    const auto diverted = [](TrunkedRadio& radio) {
        radio.send("870100C90000");  // to itself
        listenUntil(radio, 25);
    };
    sim_MptFleet(site, {sender, diverted});
}

TEST(MptMessages, TheDispatcherSendsAndGetsThem) {
    const SimSite site("mpt");
    sim_MptFleet(site, {[&](TrunkedRadio& radio) {
                     site.type("status 200 3");
                     EXPECT_EQ(toldFor(radio, 1), "800100c70003");
                     site.type("text 200 Hello");
                     EXPECT_EQ(toldFor(radio, 1), "");
                     site.type("serial 200");
                     radio.listen(1000);
                     radio.send("810100C700B74869");
                     EXPECT_EQ(toldFor(radio, 1), "c00100c70000");
                 }});
    EXPECT_TRUE(site.hasPrinted("dispatcher: text \"Hi\" from 1/200"));
    EXPECT_TRUE(site.hasPrinted("text \"Hello\" to 1/200: delivered"));
    EXPECT_TRUE(site.hasPrinted("1/200 has serial number"));
}

TEST(MptMessages, StatusesRunTheirActions) {
    constexpr uint32_t FIRST_OUTPUT_ON = 1, FIRST_ALERT = 7;  // actions
    constexpr uint32_t FIRST_OUTPUT = 26;
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        unsigned outputs = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            const auto* request = sim_As<OutputRequest>(body);
            outputs += request && request->function == FIRST_OUTPUT && request->active;
        });
        for (const char* line : {"status 200 1", "status 200 2", "status 200 3"}) {
            site.type(line);
            radio.listen(600);
        }
        EXPECT_EQ(toldFor(radio, 0), "800100c70001 800100c70002");
        EXPECT_EQ(outputs, 1u);
    };
    sim_MptFleet(site, {part}, [](Personality& pages) {
        constexpr uint16_t FIRST = 3;  // behind those of DMR
        pages.set(trunkStatus_action, FIRST, 0, FIRST_OUTPUT_ON);
        pages.set(trunkStatus_actionFlags, FIRST, 0, TRUNK_STATUS_ACTION_FLAGS_ACTS);
        pages.set(trunkStatus_action, FIRST + 1, 0, FIRST_ALERT);
        pages.set(trunkStatus_actionFlags, FIRST + 1, 0, TRUNK_STATUS_ACTION_FLAGS_BOTH);
        pages.set(trunkStatus_actionFlags, FIRST + 2, 0, TRUNK_STATUS_ACTION_FLAGS_NOTHING);
    });
    EXPECT_TRUE(site.hasPrinted("status 1 to 1/200: delivered"));
    EXPECT_TRUE(site.hasPrinted("status 3 to 1/200: declined"));
}

TEST(MptMessages, AStatusMayAskForThePosition) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("status 200 9");
        EXPECT_TRUE(radio.awaitSite(site, "data of format 0, 0C 10 07"));
    };
    sim_MptFleet(site, {part}, [](Personality& pages) {
        pages.set(dataOptions_reportsOn, SIM_MPT, 0, 1);
        pages.set(dataOptions_statusAsksPosition, SIM_MPT, 0, 1);
        pages.set(dataOptions_specialStatusValue, SIM_MPT, 0, 9);
    });
}

// Whoever hasn't got the answer asks again, in the same words.
TEST(MptMessages, EachQuestionForThePositionIsAnswered) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        constexpr struct {
            const char *question, *answer;
        } cases[] = {
            {"send 810644C020C7440840040000", "data of format 0, 0A 10 02"},
            {"send 810644C020C7440840180000", "data of format 0, 0C 10 07"},  // as in an alarm
        };
        for (const auto& row : cases) {
            for (const size_t times : {1, 2, 3}) {
                site.type(row.question);
                EXPECT_TRUE(radio.awaitSite(site, row.answer, 5000, times)) << times;
            }
        }
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(dataOptions_reportsOn, SIM_MPT, 0, 1); });
}

// Each time the sender misses group calls for two seconds.
TEST(MptMessages, WhatIsRepeatedForSomebodyAwayIsSoonRepeatedMoreRarely) {
    const struct {
        const char *dialled, *startStatus;
    } cases[] = {{"*24*1*49", ""}, {"", "*05*49"}};
    for (const auto& row : cases) {
        const SimSite site("mpt");
        const auto part = [&](TrunkedRadio& radio) {
            if (*row.dialled) radio.dial(row.dialled);
            radio.listen(90'000);
        };
        sim_MptFleet(site, {part}, [&](Personality& pages) {
            pages.set(numbering_startStatus, SIM_MPT, row.startStatus);
        });
        EXPECT_GE(site.timesPrinted("not in contact"), 5u) << row.dialled;
        EXPECT_LE(site.timesPrinted("not in contact"), 10u) << row.dialled;
    }
}

TEST(MptMessages, ASiteNamesAGroupToFollow) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        const struct {
            const char* named;
            bool follows;
        } cases[] = {
            {"level -70", false}, {"send 8106 4446 F440", true}, {"send 8106 4444 0000", false}};
        for (const auto& next : cases) {
            site.type(next.named);
            radio.listen(1000);
            site.type("call 6050");
            radio.listen(1000);
            EXPECT_EQ(!isOnControlChannel(), next.follows) << next.named;
            site.type("clear");
            radio.listen(1000);
        }
    };
    sim_MptFleet(site, {part},
                 [](Personality& pages) { pages.set(numbering_groupByRadioCheck, SIM_MPT, 0, 1); });
}

TEST(MptMessages, AStunnedRadioStaysSoUntilItIsRevived) {
    const SimSite site("mpt");
    const auto stun = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("stun 200");
        EXPECT_TRUE(radio.awaitSite(site, "1/200 is stunned"));
    };
    const auto revive = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitSite(site, "is registered", 5000, 2));
        EXPECT_EQ(radio.ask("B739"), "b403");
        site.type("call 200");
        EXPECT_TRUE(radio.awaitSite(site, "call to 1/200: declined"));
        site.type("call 6000");
        radio.listen(1000);
        EXPECT_TRUE(isOnControlChannel());
        site.type("revive 200");
        ASSERT_TRUE(radio.awaitSite(site, "1/200 is revived"));
        radio.listen(500);
        radio.dial("39");
        EXPECT_EQ(radio.await("c4"), "c40100c70000");
    };
    sim_TrunkedRadioTwice(
        SIM_MPT, stun, [] {}, revive);
    EXPECT_FALSE(HasFailure()) << site.printed();
}

// --- Data calls

void allowDataCalls(Personality& pages) { pages.set(dataOptions_dataCalls, SIM_MPT, 0, 1); }

void makeDataCall(TrunkedRadio& radio, const char* number = "*31*41") {
    radio.dial(number);
    ASSERT_NE(radio.await("c4"), "");
}

// He drives out of the garage a moment later.
TEST(MptMessages, WhatWaitsForTheSiteAsTheEngineIsStartedGoesOutBehindItButNotTheNextDay) {
    const struct {
        const char *menu, *keys, *isOff, *sent;
        bool comes;
    } rows[] = {
        {"Statuses/On site", "down right 3 9 right", "ignition off 800", "dispatcher: status 1",
         true},
        {"Texts/New text", "4 right right down right 3 9 right", "ignition off 800",
         "dispatcher: text \"G\"", true},
        {"Statuses/On site", "down right 3 9 right", "ignition off 12000", "dispatcher: status 1",
         false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.menu) + ", " + row.isOff);
        const SimSite site("mpt");
        const FleetMemory<bool> hasStarted;
        const auto driver = [&] {
            if (!std::exchange(hasStarted.records[0], true)) {
                sim_RunFor(3000);
                site.type("level -140");
                sim_RunFor(15'000);
                user_Chooses(row.menu);
                simPanel_Press(row.keys);
                sim_RunFor(2000);
                eachStart_GoOff(row.isOff);
            }
            sim_RunFor(5000);
            site.type("level -70");
            sim_RunFor(15'000);
            EXPECT_EQ(site.timesPrinted(row.sent), row.comes ? 1u : 0u) << site.printed();
        };
        sim_Fleet({{[&] { eachStart_Run(driver); },
                    [](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT); }}});
    }
}

// It begins each day on its channels, and its user goes to his system by the menu.
TEST(MptMessages, WhatWaitedForTheSiteTheDayBeforeIsNotSentOnceTheUserIsBackInHisSystem) {
    const SimSite site("mpt");
    const FleetMemory<unsigned> starts;
    const auto goesToSystem = [] {
        sim_RunFor(3000);
        user_Chooses("Settings/Trunked mode");
        simPanel_Press("right");
        eachStart_AwaitEnd();
    };
    const auto writesStatus = [&] {
        sim_RunFor(3000);
        site.type("level -140");
        sim_RunFor(15'000);
        user_Chooses("Statuses/On site");
        simPanel_Press("down right 3 9 right");
        sim_RunFor(2000);
        eachStart_GoOff("ignition off 12000");
    };
    const auto part = [&] {
        const unsigned start = starts.records[0]++;
        if (start == 1) return writesStatus();
        if (start < 3) return goesToSystem();
        site.type("level -70");
        sim_RunFor(20'000);
        EXPECT_EQ(site.timesPrinted("dispatcher: status 1"), 0u) << site.printed();
    };
    sim_Fleet({{[&] { eachStart_Run(part); },
                [](Personality& pages) {
                    sim_PutIntoSystem(pages, SIM_MPT);
                    pages.set(radio_startsIn, 0, 0, 0);
                    pages.set(radio_startsTrunked, 0, 0, 0);
                }}});
    EXPECT_EQ(starts.records[0], 4u);
}

TEST(MptData, TerminalsExchangeAcknowledgedBlocks) {
    const SimSite site("mpt");
    sim_MptFleet(site,
                 {[](TrunkedRadio& a) {
                      makeDataCall(a);
                      a.send("A3" + hexOf(60));
                      EXPECT_EQ(toldUntil(a, 3), "d102 c100");
                      EXPECT_EQ(toldUntil(a, 5), "a3" + hexOf(3));
                      a.send("86");
                      listenUntil(a, 6);
                      EXPECT_TRUE(isOnControlChannel());
                  },
                  [](TrunkedRadio& b) {
                      EXPECT_EQ(toldUntil(b, 3), "a40100c80010 c50100c80000 a3" + hexOf(60));
                      b.send("A3" + hexOf(3));
                      EXPECT_EQ(toldUntil(b, 5), "d102 c100");
                      listenUntil(b, 6);
                      EXPECT_TRUE(isOnControlChannel());
                  }},
                 allowDataCalls);
}

TEST(MptData, WhoeverPressesPttMeanwhileIsToldThatNobodyHearsHim) {
    const SimSite site("mpt");
    const auto press = [](TrunkedRadio& radio) {
        listenUntil(radio, 3);
        panel_Do("talk on");
        radio.listen(100);
        EXPECT_TRUE(panelSays("audio", "an alert"));
    };
    sim_MptFleet(site,
                 {[&](TrunkedRadio& a) {
                      makeDataCall(a);
                      press(a);
                  },
                  press},
                 allowDataCalls);
}

TEST(MptData, AGroupGetsThemOnce) {
    const SimSite site("mpt");
    const auto member = [](TrunkedRadio& radio) {
        EXPECT_TRUE(
            toldUntil(radio, 5).ends_with("c50100c80000 a3" + hexOf(20) + " a3" + hexOf(9)));
    };
    sim_MptFleet(site,
                 {[](TrunkedRadio& a) {
                      makeDataCall(a, "*31*90");
                      a.send("A3" + hexOf(20));
                      EXPECT_EQ(toldUntil(a, 3), "d102 c100");
                      a.send("A3" + hexOf(9));
                      EXPECT_EQ(toldUntil(a, 5), "d102 c100");
                  },
                  member, member},
                 allowDataCalls);
}

TEST(MptData, WithLostCodewordsDataArriveWholeOrAreRefused) {
    constexpr size_t sizes[] = {1, 3, 47, 111, 112, 206, 2048}, MOST_TAKEN = 111;
    constexpr double EACH = 8;
    const FleetMemory<bool> shared;
    volatile bool& hasArrived = *shared.records;
    sim_PlaySeeds(1, [&](uint32_t seed) {
        const SimSite site("mpt");
        const auto sender = [&](TrunkedRadio& a) {
            unsigned sent = 0;
            for (double end = EACH; const size_t size : sizes) {
                makeDataCall(a);
                site.type("errors 10");
                a.send("A3" + hexOf(size));
                const std::string told = toldUntil(a, end - 1.5);
                site.type("errors 0");
                const bool isSent = told.starts_with("d102 c100");
                // That of what is too long may be lost again and again.
                const bool isRefusal = told.starts_with("b404") || told.starts_with("d102 e1");
                EXPECT_TRUE(isSent ? hasArrived : isRefusal || size > MOST_TAKEN)
                    << size << ": " << told;
                sent += isSent;
                a.send("86");
                toldUntil(a, std::exchange(end, end + EACH));
            }
            EXPECT_GE(sent, 1u);
        };
        const auto receiver = [&](TrunkedRadio& b) {
            for (double end = EACH; const size_t size : sizes) {
                hasArrived = false;
                const std::string data = b.await("a3", (end - 1.5 - secondsNow()) * 1000);
                hasArrived = !data.empty();
                EXPECT_TRUE(data.empty() || (data == "a3" + hexOf(size) && size <= MOST_TAKEN))
                    << data;
                EXPECT_EQ(toldUntil(b, std::exchange(end, end + EACH)).find("a3"),
                          std::string::npos);
            }
        };
        sim_MptFleet(site, {sender, receiver}, allowDataCalls, seed);
    });
}

}  // namespace
