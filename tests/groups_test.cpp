// Talk groups, emergencies and reports of a radio at a trunking site.
#include <optional>
#include <random>

#include "cp/task/statusInputs.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "settings/links.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/place.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simClient.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"

namespace {

struct Network {
    SimSystem system;
    const char* site;
    const char* zone;
    const char* home;
    const char* next;  // of its groups
    const char* unit2;
    const char* unitCall;  // to him, as the site prints it
    const char* nextCall;
    const char* emergencyCall;  // as the site prints them
    const char* callEnd;
    const char* dialledReport;
    const char* timedReport;
};
void PrintTo(const Network& network, std::ostream* out) { *out << network.site; }
constexpr Network networks[] = {
    {SIM_DMR, "dmr", "City", "Group 101", "Group 102", "2002", "< C_RAND  2001 to 2002, call",
     "2001 to 102", "2001 to 101, group call, emergency", "2001 disconnects",
     "dispatcher: data of format 9, 13 80 60 41 D0 0B 8A",
     "dispatcher: position 48.13720 N 11.57550 E"},
    {SIM_MPT, "mpt", "Country", "Group 6000", "Group 6001", "41", "< RQS   1/200 to 1/201",
     "1/200 to 1/6001", "RQE   1/200 to 1/6000", "1/200 disconnects",
     "dispatcher: data of format 0, 0A 10 02 4C 08 3A 01 71 42 40",
     "dispatcher: data of format 0, 0C 10 07 4C 08 3A 01 71 42 40"},
};

struct AtASite : testing::TestWithParam<Network> {
    SimSite site{GetParam().site};

    void run(const TrunkedPart& part, const PagesChange& change = {}) {
        sim_TrunkedFleet(GetParam().system, {[&](TrunkedRadio& radio) {
                             ASSERT_TRUE(radio.awaitService());
                             radio.listen(3000);
                             part(radio);
                         }},
                         change);
    }
};
INSTANTIATE_TEST_SUITE_P(Groups, AtASite, testing::ValuesIn(networks),
                         [](const auto& test) { return test.param.site; });

testing::AssertionResult shows(const std::string& words, uint32_t mostMs = 5000) {
    return testing::AssertionResult(simPanel_WaitFor(words, mostMs)) << simPanel_Text();
}

void reportEvery30Seconds(Personality& pages, SimSystem system) {
    pages.set(dataOptions_reportPrefix, system, 0, system == SIM_MPT);
    pages.set(dataOptions_reportUnit, system, 0, system == SIM_MPT ? 199 : 2000);
    pages.set(dataOptions_alarmOn, system, 0, 1);
    pages.set(reportTriggers_everySeconds, 0, 0, 30);
}

// How often the radio ends a transmission in that time.
size_t turnsEnded(TrunkedRadio& radio, const SimSite& site, uint32_t ms) {
    const size_t before = site.timesPrinted("< Terminator");
    size_t carriersEnded = 0;
    bool wasKeyed = false;
    for (uint32_t passed = 0; passed < ms; passed += 500) {
        radio.listen(500);
        carriersEnded += std::exchange(wasKeyed, rfBlock_OnAir().keyed) && !rfBlock_OnAir().keyed;
    }
    return carriersEnded + site.timesPrinted("< Terminator") - before;
}

TEST_P(AtASite, TheUserChoosesAGroupAndTalksInIt) {
    const Network& network = GetParam();
    run([&](TrunkedRadio& radio) {
        EXPECT_TRUE(shows(network.home));
        EXPECT_NE(user_Chooses("Groups").find(network.home), std::string::npos) << simPanel_Text();
        user_Presses("down right");
        EXPECT_TRUE(shows(network.next));
        radio.listen(2000);
        simPanel_Hold("talk", 3000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall));
    });
}

TEST_P(AtASite, WhoTalksRightBehindTheSelectorCallsItsGroup) {
    const Network& network = GetParam();
    run([&](TrunkedRadio& radio) {
        radio.listen(2000);
        panel_Do("selector 2");
        radio.listen(100);
        simPanel_Hold("talk", 3000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall));
        EXPECT_TRUE(shows(network.next));
    });
}

TEST_P(AtASite, WhoPressesPttAsTheSiteEndsTheCallIsHeardInTheNextOne) {
    run([&](TrunkedRadio& radio) {
        for (const uint32_t laterMs : {0, 30, 60, 90}) {
            SCOPED_TRACE(laterMs);
            radio.listen(2000);
            simPanel_Hold("talk", 1000);
            radio.listen(2000);
            site.type("clear");
            sim_RunFor(laterMs);
            panel_Do("talk on");
            radio.listen(2000);
            EXPECT_TRUE(simPanel_Text().ends_with("End  Menu")) << simPanel_Text();
            panel_Do("talk off");
            user_Presses("left");
        }
    });
}

TEST_P(AtASite, HandsFreeInANoisyCabAPressedKeyEndsAsItIsReleased) {
    const auto isHandsFree = [](Personality& pages) { pages.set(voiceKeying_atStart, 0, 0, 1); };
    run(
        [&](TrunkedRadio& radio) {
            panel_Do("speak on");
            simPanel_Hold("talk", 2000);
            radio.listen(2000);
            EXPECT_FALSE(sim_TransmitsWithin(500));
        },
        isHandsFree);
}

TEST_P(AtASite, WhoBrushesTheSelectorAsHeTalksOrIsCalledLosesNoCall) {
    const Network& network = GetParam();
    run([&](TrunkedRadio& radio) {
        radio.listen(2000);
        panel_Do("talk on");
        radio.listen(3000);
        panel_Do("selector 2");
        radio.listen(2000);
        EXPECT_FALSE(site.hasPrinted(network.callEnd));
        panel_Do("talk off");
        user_Presses("left");
        radio.listen(2000);

        site.type(network.system == SIM_DMR ? "call 2001" : "call 200");
        EXPECT_TRUE(shows("Reject  Answer"));
        radio.listen(2000);
        panel_Do("selector 1");
        radio.listen(2000);
        EXPECT_TRUE(simPanel_Text().ends_with("Reject  Answer")) << simPanel_Text();
        user_Presses("right");
        radio.listen(2000);
        panel_Do("selector 2");
        radio.listen(2000);
        EXPECT_TRUE(simPanel_Text().ends_with("End  Menu")) << "as he listens: " << simPanel_Text();
    });
}

TEST_P(AtASite, WhoHasntReadATextCanLeaveHisGroupsCallForAnotherGroup) {
    const Network& network = GetParam();
    const std::string home(network.home);
    run([&](TrunkedRadio& radio) {
        radio.listen(2000);
        site.type(network.system == SIM_DMR ? "text 2001 Hello" : "text 200 Hello");
        EXPECT_TRUE(shows("Hello"));
        site.type("call" + home.substr(home.find(' ')));
        EXPECT_TRUE(shows("End  Menu"));
        radio.listen(2000);
        user_Presses("down");
        EXPECT_TRUE(shows(network.next));
        simPanel_Hold("talk", 3000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall));
    });
}

// Another group has just talked, and the display still offers to answer that one.
TEST_P(AtASite, WhoTalksFromTheListOfGroupsCallsTheOneThatHeSeesThere) {
    const Network& network = GetParam();
    const std::string home(network.home);
    run([&](TrunkedRadio& radio) {
        user_Chooses("Groups");
        user_Presses("down right");
        EXPECT_TRUE(shows(network.next));
        site.type("call" + home.substr(home.find(' ')));
        radio.listen(2000);
        user_Presses("right right");
        site.type("clear");
        radio.listen(1000);
        EXPECT_TRUE(shows(std::string("[") + network.next));
        simPanel_Hold("talk", 3000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall));
    });
}

TEST_P(AtASite, TheQuestionWhetherTheUserIsWellStaysThroughACall) {
    const std::string home(GetParam().home);
    const auto change = [](Personality& pages) {
        for (size_t record : {0, 1}) {
            pages.set(manDown_feature, record, 0, MAN_DOWN_FEATURE_ON);
            pages.set(manDown_machines, record, 0, MAN_DOWN_MACHINES_INACTIVITY);
            pages.set(manDown_inactiveSeconds, record, 0, 30);
        }
    };
    run(
        [&](TrunkedRadio& radio) {
            EXPECT_TRUE(shows("Are you well?", 40'000));
            site.type("call" + home.substr(home.find(' ')));
            radio.listen(3000);
            EXPECT_TRUE(simPanel_Text().starts_with("Are you well?")) << simPanel_Text();
            EXPECT_TRUE(user_Presses("left").ends_with("End  Menu")) << simPanel_Text();
        },
        change);
}

TEST_P(AtASite, WhoEndsACallAndTalksAtOnceIsHeard) {
    const Network& network = GetParam();
    run([&](TrunkedRadio& radio) {
        radio.listen(2000);
        panel_Do("selector 2");
        radio.listen(2000);
        simPanel_Hold("talk", 1000);
        radio.listen(2000);
        panel_Do("key left down");
        radio.listen(50);
        panel_Do("key left up");
        site.skipPrinted();
        simPanel_Hold("talk", 2000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall)) << simPanel_Text();
    });
}

TrunkedPart talks(uint32_t fromMs, uint32_t toMs) {
    return [=](TrunkedRadio&) {
        sim_RunUntil(fromMs);
        panel_Do("talk on");
        sim_RunUntil(toMs);
        const bool wasCutOff = !callMgr_HasCall();
        panel_Do("talk off");
        EXPECT_FALSE(wasCutOff);
    };
}
void isFreeAt(uint32_t ms) {
    sim_RunUntil(ms);
    EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
}
TEST_P(AtASite, AGroupsCallThatHasLastedForTooLongEndsForAllInAPause) {
    const auto hears = [](uint32_t ms) {
        sim_RunUntil(ms);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << ms << simPanel_Text();
    };
    const auto caller = [&](TrunkedRadio& radio) {
        talks(10'000, 12'000)(radio);
        for (const uint32_t ms : {26'000, 29'000}) hears(ms);
        isFreeAt(35'000);
    };
    const auto answers = [&](TrunkedRadio& radio) {
        hears(26'000);
        talks(27'500, 30'000)(radio);
        isFreeAt(35'000);
    };
    sim_TrunkedFleet(
        GetParam().system, {caller, talks(13'000, 27'000), answers},
        [](Personality& pages) { pages.set(numbering_callSeconds, GetParam().system, 0, 10); });
}

// Each alert takes his microphone off the air.
TEST_P(AtASite, WhoeverTalksAsHisGroupsCallEndsSoonHearsThatOnce) {
    const auto talk = [](TrunkedRadio&) {
        uint32_t silentMs = 0;
        panel_Do("talk on");
        sim_RunFor(1500);
        for (uint32_t ms = 0; ms < 8000; ms += 50) {
            sim_RunFor(50);
            silentMs += dspChip_IsRouted(DSP_SINK_OF_MICROPHONE) ? 0 : 50;
        }
        EXPECT_TRUE(shows("Call ends soon"));
        EXPECT_GT(silentMs, 0u);
        EXPECT_LT(silentMs, 1000u);
        panel_Do("talk off");
    };
    run(talk,
        [](Personality& pages) { pages.set(numbering_callSeconds, GetParam().system, 0, 10); });
}

TEST_P(AtASite, WhoeverAnswersAtOnceIsHeardThoughTheOtherOneHasJustLetGo) {
    const auto caller = [](TrunkedRadio& radio) {
        talks(10'000, 12'000)(radio);
        sim_RunUntil(14'000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
    };
    sim_TrunkedFleet(GetParam().system, {caller, talks(12'100, 15'000)});
}

void fadesAt(uint32_t ms) {
    sim_RunUntil(ms);
    panel_Do("away on");
    sim_RunUntil(ms + 400);
    panel_Do("away off");
}

// He misses the site's grants, which it doesn't repeat by itself.
TEST_P(AtASite, WhoseSiteFadesForAMomentAsHeIsAnsweredIsInTheCall) {
    const auto caller = [&](TrunkedRadio& radio) {
        sim_RunUntil(8000);
        radio.dial(GetParam().unit2);
        fadesAt(9000);
        sim_RunUntil(9900);
        EXPECT_EQ(site.timesPrinted(GetParam().unitCall), 2u);
        fadesAt(10'050);
        sim_RunUntil(12'000);
        EXPECT_TRUE(simPanel_Text().ends_with("End  Menu")) << simPanel_Text();
    };
    const auto called = [](TrunkedRadio& radio) {
        sim_RunUntil(10'000);
        radio.send("B202");
        sim_RunUntil(12'000);
    };
    sim_TrunkedFleet(GetParam().system, {caller, called});
}

TEST_P(AtASite, WhoeverDeclinesACallAsItsCallersSiteFadesIsntRungAgain) {
    const auto caller = [](TrunkedRadio& radio) {
        sim_RunUntil(8000);
        radio.dial(GetParam().unit2);
        fadesAt(10'050);
        sim_RunUntil(12'000);
        EXPECT_EQ(simPanel_Text(), "Party busy / Clear");
    };
    const auto called = [](TrunkedRadio&) {
        sim_RunUntil(10'000);
        simPanel_Press("left");
        for (sim_RunUntil(10'400); osClock_Milliseconds() < 12'000; sim_RunFor(50)) {
            EXPECT_EQ(simPanel_Text().find("Reject"), std::string::npos) << osClock_Milliseconds();
        }
    };
    sim_TrunkedFleet(GetParam().system, {caller, called});
}

// The site's word for it may reach him only as he talks.
TEST_P(AtASite, WhoHasBegunToTalkAsADispatcherEndsTheCallIsHeardInTheNextOne) {
    sim_PlaySeeds(3, [&](uint32_t seed) {
        seed += 42;  // the site's word is lost in one of these
        const auto caller = [&](TrunkedRadio& radio) {
            talks(12'000, 14'000)(radio);
            sim_RunUntil(16'000);
            site.type("clear");
            sim_RunUntil(19'000);
        };
        const auto answers = [&](TrunkedRadio&) {
            sim_RunUntil(15'830 + seed * 7 % 60);
            panel_Do("talk on");
            sim_RunUntil(18'000);
            EXPECT_TRUE(simPanel_Text().ends_with("End  Menu")) << simPanel_Text();
        };
        const auto listens = [](TrunkedRadio&) { sim_RunUntil(19'000); };
        sim_TrunkedFleet(GetParam().system, {caller, answers, listens}, {}, seed);
    });
}

TEST_P(AtASite, ACallForTwoThatHasLastedForTooLongEndsInAPause) {
    for (const std::string kind : {"", "*9*"}) {  // the latter: of an emergency, with its own limit
        SCOPED_TRACE(kind);
        const auto caller = [&](TrunkedRadio& radio) {
            sim_RunUntil(8000);
            radio.dial(kind + GetParam().unit2);
            talks(17'000, 24'000)(radio);
            isFreeAt(34'000);
        };
        const auto called = [](TrunkedRadio& radio) {
            sim_RunUntil(10'000);
            radio.send("B202");
            talks(25'500, 28'000)(radio);
            isFreeAt(34'000);
        };
        sim_TrunkedFleet(GetParam().system, {caller, called}, [&](Personality& pages) {
            const ParamField limit =
                kind.empty() ? numbering_callSeconds : numbering_emergencySeconds;
            pages.set(limit, GetParam().system, 0, 10);
        });
    }
}

TEST_P(AtASite, ATestTransmissionCallsTheGroupThatIsShown) {
    const Network& network = GetParam();
    run([&](TrunkedRadio& radio) {
        EXPECT_TRUE(shows(network.home));
        user_Chooses("Groups");
        user_Presses("down right");
        EXPECT_TRUE(shows(network.next));
        radio.listen(2000);
        pers_Post(MeasureControl{.value = MEASURE_TEST_CALL});
        radio.listen(3000);
        EXPECT_TRUE(site.hasPrinted(network.nextCall));
        EXPECT_FALSE(site.hasPrinted(network.callEnd));
        pers_Post(MeasureControl{.value = MEASURE_TEST_CALL, .off = 1});
        radio.listen(2000);
        EXPECT_TRUE(site.hasPrinted(network.callEnd));
    });
}

TEST_P(AtASite, AnApplicationChoosesAGroup) {
    const Network& network = GetParam();
    run([&](TrunkedRadio&) {
        SimClient client;
        const std::string selector = client.get("comms/v0").substr(5);
        const auto info = [&] { return sim_Decoded<api_CommsSelectorInfo>(client.get(selector)); };
        EXPECT_STREQ(info().name, network.zone);
        EXPECT_EQ(info().items, 5u);
        EXPECT_STREQ(sim_Decoded<api_CommsInfo>(client.get(selector + "?index=1")).address.text,
                     network.next);
        EXPECT_EQ(client.put(selector + "?index=1"), "2.04");
        EXPECT_TRUE(shows(network.next));
        EXPECT_EQ(info().current, 1u);
    });
}

TEST_P(AtASite, WhoeverTalksBehindTheChoiceOfAComputerTalksToThatGroup) {
    const Network& network = GetParam();
    for (const bool isTerminal : {false, true}) {
        SCOPED_TRACE(isTerminal);
        run([&](TrunkedRadio& radio) {
            SimClient client;
            const std::string selector = client.get("comms/v0").substr(5);
            site.skipPrinted();
            const auto talks = [&] {
                panel_Do("talk on");
                radio.listen(2000);
                panel_Do("talk off");
                radio.listen(2000);
            };
            talks();
            EXPECT_FALSE(site.hasPrinted(network.nextCall));
            if (isTerminal) {
                radio.dial("*62*2");
                radio.listen(1000);
            } else {
                EXPECT_EQ(client.put(selector + "?index=1"), "2.04");
            }
            talks();
            EXPECT_TRUE(site.hasPrinted(network.nextCall));
        });
    }
}

TEST_P(AtASite, LowPowerHoldsForTheNextCallAndWithinOne) {
    run([](TrunkedRadio& radio) {
        const auto hasLowPower = [] {
            return panel_Do("rf").text.find("1.0 W") != std::string::npos;
        };
        user_Presses("f3");
        panel_Do("talk on");
        radio.listen(2000);
        EXPECT_TRUE(hasLowPower());
        panel_Do("talk off");
        user_Presses("f3");
        panel_Do("talk on");
        radio.listen(1000);
        EXPECT_FALSE(hasLowPower());
    });
}

TEST_P(AtASite, ABarredTalkKeyCallsNobody) {
    const Network& network = GetParam();
    run(
        [&](TrunkedRadio& radio) {
            for (const bool isBarred : {true, false}) {
                pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = isBarred});
                panel_Do("talk on");
                radio.listen(2000);
                panel_Do("talk off");
                EXPECT_EQ(simPanel_Text().find(network.home) != std::string::npos, isBarred);
            }
            pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = 1});
            user_Presses("left 2 0 0 2");
            panel_Do("talk on");
            radio.listen(2000);
            EXPECT_TRUE(simPanel_Text().starts_with("Dial")) << simPanel_Text();
        },
        [](Personality& pages) { pages.set(transmitKey_maybeBarred, TALK_KEY_ACCESSORY, 0, 1); });
}

TEST_P(AtASite, WhoeverBarsTheTalkKeysEndsWhatTheyAndHandsFreeSend) {
    run(
        [&](TrunkedRadio& radio) {
            panel_Do("talk on");
            radio.listen(2000);
            for (const char* speech : {"talk off", "speak off"}) {
                SCOPED_TRACE(speech);
                EXPECT_TRUE(sim_TransmitsWithin(500));
                pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = 1});
                radio.listen(1000);
                EXPECT_FALSE(sim_TransmitsWithin(500));
                panel_Do(speech);
                panel_Do("speak on");
                radio.listen(1000);
                EXPECT_FALSE(sim_TransmitsWithin(500));
                panel_Do("speak off");
                pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = 0});
                radio.listen(1000);
                panel_Do("speak on");
                radio.listen(1000);
            }
        },
        [](Personality& pages) {
            pages.set(voiceKeying_atStart, 0, 0, 1);
            for (const uint16_t key : {TALK_KEY_ACCESSORY, TALK_KEY_HEADSET})
                pages.set(transmitKey_maybeBarred, key, 0, 1);
        });
}

TEST_P(AtASite, AnEmergencyTransmitsAndListensInTurnUntilItIsEnded) {
    run(
        [&](TrunkedRadio& radio) {
            simPanel_Hold("emergency", 1500);
            EXPECT_EQ(turnsEnded(radio, site, 10'000), 2u);
            EXPECT_TRUE(site.hasPrinted(GetParam().emergencyCall));

            simPanel_Hold("emergency", 1500);
            EXPECT_TRUE(shows(GetParam().home));
            radio.listen(1000);
            EXPECT_TRUE(site.hasPrinted(GetParam().callEnd));
            EXPECT_EQ(turnsEnded(radio, site, 6000), 0u);
        },
        [](Personality& pages) {
            pages.set(trunkEmergency_talkSeconds, GetParam().system, 0, 3);
            pages.set(trunkEmergency_listenSeconds, GetParam().system, 0, 2);
        });
}

TEST_P(AtASite, TheGroupHearsAnEmergency) {
    const auto callsForHelp = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(2000);
        simPanel_Hold("emergency", 1500);
        radio.listen(5000);
    };
    const auto hears = [](TrunkedRadio& radio) {
        const auto isOpen = [] { return panel_Do("audio").text.starts_with("speaker open"); };
        ASSERT_TRUE(radio.awaitService());
        EXPECT_TRUE(radio.awaitUntil(isOpen, 8000)) << simPanel_Text();
    };
    sim_TrunkedFleet(GetParam().system, {callsForHelp, hears});
}

TEST_P(AtASite, TheUserTakesHisTimeOverAText) {
    run([&](TrunkedRadio& radio) {
        user_Chooses("Texts/New text");
        user_Presses("4");
        radio.listen(4000);
        user_Presses("6 right");
        user_Chooses("Send/Number");
        user_Presses(GetParam().system == SIM_DMR ? "2 0 0 0 right" : "3 9 right");
        EXPECT_TRUE(radio.awaitSite(site, "dispatcher: text \"Gm\"")) << simPanel_Text();
    });
}

TEST_P(AtASite, ATextThatIsWrittenWithoutServiceGoesOutOnceThereIsSome) {
    run([&](TrunkedRadio& radio) {
        site.type("level -140");
        radio.listen(15'000);
        ASSERT_TRUE(shows("No service"));
        user_Chooses("Texts/New text");
        user_Presses("4 6 right");
        user_Chooses("Send/Number");
        user_Presses(GetParam().system == SIM_DMR ? "2 0 0 0 right" : "3 9 right");
        radio.listen(2000);
        user_Does("talk on");  // in vain
        user_Does("talk off");
        site.type("level -60");
        EXPECT_TRUE(radio.awaitSite(site, "dispatcher: text \"Gm\"", 10'000)) << simPanel_Text();
        radio.listen(2000);
    });
}

// A data terminal would take it. Nobody could tell a group's writer, so the display does.
TEST_P(AtASite, ATextThatFindsNoRoomIsDeclinedAndTheUserReadsWhyHeGetsNoneToTheGroup) {
    constexpr size_t ROOM = 8;
    const SimSystem system = GetParam().system;
    const auto fills = [&] {
        sim_StartRadio();
        sim_RunFor(5000);
        for (size_t text = 1; text <= ROOM + 1; text++) {
            site.type((system == SIM_MPT ? "text 200 N" : "text 2001 N") + std::to_string(text));
            sim_RunFor(3000);
        }
        EXPECT_EQ(site.timesPrinted(": delivered"), ROOM) << site.printed();
        EXPECT_TRUE(site.hasPrinted(": declined")) << site.printed();
        const std::string toGroup = system == SIM_MPT ? "text 6000 " : "text 101 ";
        site.type(toGroup + "To all");
        EXPECT_TRUE(shows("The call log is / full"));
        user_Presses("left f4");  // now he has seen them
        site.type(toGroup + "Once more");
        EXPECT_TRUE(shows("Once more"));
    };
    sim_Fleet({{fills, [system](Personality& pages) {
                    sim_PutIntoSystem(pages, system);
                    pages.set(ports_map27On, 0, 0, 0);
                }}});
}

TEST_P(AtASite, ATextToTheGroupIsNoNewsToItsWriter) {
    run([&](TrunkedRadio& radio) {
        user_Chooses("Texts/New text");
        user_Presses("4 6 right");
        user_Chooses("Send/Group");
        user_Presses("right");
        EXPECT_TRUE(shows("Text sent"));
        radio.listen(6000);
        EXPECT_TRUE(shows(GetParam().home));
    });
}

TEST_P(AtASite, PositionsAreReportedWhenDialledAndByTheClock) {
    const SimSystem system = GetParam().system;
    run(
        [&](TrunkedRadio& radio) {
            gnssChip_SetPlace({48.1372, 11.5755});
            radio.listen(10'000);
            radio.dial("*23*1");
            radio.listen(3000);
            EXPECT_EQ(site.timesPrinted("dispatcher: "), 1u);
            EXPECT_TRUE(site.hasPrinted(GetParam().dialledReport)) << site.printed();
            radio.listen(17'000);
            EXPECT_EQ(site.timesPrinted("dispatcher: "), 2u);
            EXPECT_TRUE(site.hasPrinted(GetParam().timedReport)) << site.printed();
        },
        [&](Personality& pages) { reportEvery30Seconds(pages, system); });
}

TEST_P(AtASite, APositionThatIsDueDuringACallIsReportedBehindIt) {
    const SimSystem system = GetParam().system;
    run(
        [&](TrunkedRadio& radio) {
            gnssChip_SetPlace({48.1372, 11.5755});
            radio.listen(22'000);
            radio.dial(system == SIM_MPT ? "39" : "2000");
            radio.listen(20'000);
            EXPECT_FALSE(site.hasPrinted(GetParam().timedReport)) << site.printed();
            radio.send("86");
            EXPECT_TRUE(radio.awaitSite(site, GetParam().timedReport, 13'000)) << site.printed();
        },
        [&](Personality& pages) { reportEvery30Seconds(pages, system); });
}

// Else all vehicles would do so at the same time from then on.
TEST_P(AtASite, BehindAnOutageOfTheSitePositionsComeAtTheirFormerTimes) {
    constexpr uint64_t PERIOD_MS = 30'000;
    run(
        [&](TrunkedRadio& radio) {
            gnssChip_SetPlace({48.1372, 11.5755});
            const auto awaitReport = [&] {
                site.skipPrinted();
                EXPECT_TRUE(radio.awaitSite(site, GetParam().timedReport, 40'000)) << radio.trace;
                return osClock_Milliseconds();
            };
            const uint64_t beforeMs = awaitReport();
            site.type("level -140");
            radio.listen(100'000);
            site.type("level -70");
            awaitReport();  // which has waited
            EXPECT_LT((awaitReport() - beforeMs + 1000) % PERIOD_MS, 2000u);
        },
        [&](Personality& pages) { reportEvery30Seconds(pages, GetParam().system); });
}

TEST(AtADmrSite, WhoeverPressesPttAsTheCallEndsIsHeardInTheNextOne) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        talks(10'000, 12'000)(radio);
        sim_RunUntil(12'300);
        user_Presses("left");
        sim_RunUntil(15'000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
    };
    const uint32_t leavesChannelMs = 12'390, probesMs = 12'370;
    for (const uint32_t pressedMs : {leavesChannelMs, probesMs}) {
        SCOPED_TRACE(pressedMs);
        sim_TrunkedFleet(SIM_DMR, {caller, talks(pressedMs, 16'000)}, [=](Personality& pages) {
            pages.set(dmrCalls_probe, SIM_DMR, 0, pressedMs == probesMs);
        });
    }
}

TEST(AtADmrSite, WhoeverPressesPttRightBehindSomebodyWhoSaysNothingIsHeard) {
    constexpr uint32_t BEGIN_MS = 10'000, ROUND_MS = 10'000, SHIFT_MS = 30, ROUNDS = 6;
    const SimSite site("dmr");
    const auto touchesPtt = [](TrunkedRadio& radio) {
        for (uint32_t round = 0; round < ROUNDS; round++) {
            const uint32_t ms = BEGIN_MS + round * ROUND_MS;
            talks(ms, ms + 100)(radio);
            sim_RunUntil(ms + 3000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << round;
            sim_RunUntil(ms + 5000);
            user_Presses("left");
        }
    };
    const auto talker = [](TrunkedRadio& radio) {
        for (uint32_t round = 0; round < ROUNDS; round++) {
            const uint32_t ms = BEGIN_MS + round * ROUND_MS;
            talks(ms + (round + 1) * SHIFT_MS, ms + 4000)(radio);
        }
    };
    sim_TrunkedFleet(SIM_DMR, {touchesPtt, talker});
}

TEST(AtADmrSite, WhoeverComesBackToHisGroupInAPauseAndTalksIsHeard) {
    constexpr uint32_t REPEATS_MS = 1020, BEGIN_MS = 12'000, SHIFT_MS = 60;  // of the site's grants
    constexpr uint32_t ROUND_MS = 5 * REPEATS_MS + SHIFT_MS, ROUNDS = REPEATS_MS / SHIFT_MS;
    constexpr uint32_t ANSWERS_MS = 2240;
    const auto eachRound = [](const auto& act) {
        for (uint32_t round = 0; round < ROUNDS; round++) act(BEGIN_MS + round * ROUND_MS);
    };
    const auto member = [&](TrunkedRadio&) {
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        eachRound([](uint32_t ms) {
            sim_RunUntil(ms);
            user_Presses("down");
            sim_RunUntil(ms + 1000);
            user_Presses("up");
            sim_RunUntil(ms + ANSWERS_MS);
            user_Does("key talk down");
            sim_RunUntil(ms + 4500);
            user_Does("key talk up");
        });
    };
    for (const bool hasJustEnded : {false, true}) {  // or nobody has talked for a while
        SCOPED_TRACE(hasJustEnded);
        const SimSite site("dmr");
        site.type("habit lateEntry on");
        const auto caller = [&](TrunkedRadio& radio) {
            talks(10'000, 11'000)(radio);
            eachRound([&](uint32_t ms) {
                if (hasJustEnded) talks(ms + 200, ms + ANSWERS_MS - 100)(radio);
                sim_RunUntil(ms + 4000);
                EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << ms;
            });
        };
        sim_TrunkedFleet(SIM_DMR, {member, caller});
    }
}

// His radio still sends the end of what he has said.
TEST(AtADmrSite, WhoeverIsCutOffAndPressesPttAgainAtOnceIsHeard) {
    SimSite site("dmr");
    const auto clearsCall = [&](TrunkedRadio&) {
        sim_RunUntil(13'800);
        site.type("clear");
        sim_RunUntil(17'000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {[](TrunkedRadio& radio) {
                                   talks(12'000, 14'000)(radio);
                                   talks(14'150, 18'000)(radio);
                               },
                               clearsCall});
}

TEST(AtADmrSite, AnInputThatChangesDuringACallIsReportedBehindIt) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(3000);
        radio.dial("2000");
        radio.listen(4000);
        cp_NotifyListeners(1, true, 1);
        radio.listen(5000);
        EXPECT_EQ(site.timesPrinted("dispatcher: data of format 9"), 0u);
        radio.send("86");
        radio.listen(10'000);
        EXPECT_EQ(site.timesPrinted("dispatcher: data of format 9"), 1u) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
        pages.set(dmrData_reportMode, 0, 0, 1);
    });
}

// Also one that is closed just before, amid a call, which keeps the report waiting.
void reportsDoorClosed(bool amidCall) {
    const SimSite site("dmr");
    const FleetMemory<bool> memory;
    const auto reports = [&] { return site.timesPrinted("dispatcher: data of format 9"); };
    const auto part = [&] {
        static SimEvent closeDoor{.run = [](SimEvent*) { panel_Do("line 36 0"); }};
        sim_RunFor(10'000);
        if (std::exchange(memory.records[0], true)) {
            EXPECT_EQ(reports(), 2u) << site.printed();
            return;
        }
        EXPECT_EQ(reports(), 0u);
        panel_Do("line 36 1");
        sim_RunFor(5000);
        EXPECT_EQ(reports(), 1u) << site.printed();
        if (amidCall) {
            panel_Do("talk on");
            sim_RunFor(1000);
            panel_Do("talk off");
        }
        simClock_At(&closeDoor, simClock_Now() + osClock_MsToRaw(1000));
        if (amidCall) sim_RunFor(2000);
        eachStart_GoOff("ignition off 2000");
    };
    const auto change = [](Personality& pages) {
        constexpr uint16_t SPARE = 8;
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(ioLine_line, SPARE, 0, 27);
        pages.set(ioLine_function, SPARE, 0, INPUT_FN_STATUS_FIRST);
        pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
        pages.set(dmrData_reportMode, 0, 0, 1);
    };
    sim_Fleet({{[&] { eachStart_Run(part); }, change}});
}
TEST(AtADmrSite, APlaceOfTheOtherSystemLeadsThereOnceTheCallIsOver) {
    const SimSite site("dmr");
    const auto drives = [&] {
        if (dbGet_CurrentSelection() == SIM_MPT) return;
        sim_RunFor(10'000);
        simPanel_Hold("talk", 2000);
        gnssChip_SetPlace({1, 1});
        sim_RunFor(5000);
        EXPECT_TRUE(callMgr_HasCall()) << simPanel_Text();
        site.type("clear");
        eachStart_AwaitEnd();
    };
    const auto change = [](Personality& pages) {
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(radio_fixedSystem, 0, 0, 0);
        sim_SetPlace(pages, ZONE_ACTION_KIND_WORKGROUP, SIM_ZONE_COUNTRY);
    };
    sim_Fleet({{[&] { eachStart_Run(drives); }, change}});
}

TEST(AtADmrSite, ADoorThatIsClosedWhileTheRadioIsOffIsReportedAsClosed) {
    reportsDoorClosed(false);
}
TEST(AtADmrSite, ADoorThatIsClosedAmidACallIsReportedAsClosedThoughTheRadioGoesOff) {
    reportsDoorClosed(true);
}

// A dispatcher may want each report in a data call.
TEST(AtAnMptSite, ADoorIsReportedOnceAlsoByCallThoughTheRadioStartsAnew) {
    constexpr char CALL[] = "< RQS   1/200 to 1/201, data";
    const SimSite site("mpt");
    const FleetMemory<bool> memory;
    const auto part = [&] {
        sim_RunFor(10'000);
        if (!std::exchange(memory.records[0], true)) {
            for (const char* door : {"line 36 1", "line 36 0"}) {
                panel_Do(door);
                sim_RunFor(5000);
            }
            eachStart_GoOff("ignition off 2000");
        }
        EXPECT_EQ(site.timesPrinted(CALL), 2u) << site.printed();
    };
    const auto change = [](Personality& pages) {
        constexpr uint16_t SPARE = 8, BY_CALL = 1;
        sim_PutIntoSystem(pages, SIM_MPT);
        pages.set(ioLine_line, SPARE, 0, 27);
        pages.set(ioLine_function, SPARE, 0, INPUT_FN_STATUS_FIRST);
        pages.set(dataOptions_reportPrefix, SIM_MPT, 0, 1);
        pages.set(dataOptions_reportUnit, SIM_MPT, 0, 201);
        pages.set(dataOptions_alarmMode, SIM_MPT, 0, BY_CALL);
        pages.set(dataOptions_dataCalls, SIM_MPT, 0, 1);
        pages.set(dmrData_reportMode, SIM_MPT, 0, 1);
    };
    sim_Fleet({{[&] { eachStart_Run(part); }, change}});
}

TEST(AtADmrSite, AReportThatFailsIsRepeatedWhenThePagesSay) {
    constexpr uint32_t EVERY_S = 300;
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(3000);
        site.type("answer ignore");
        cp_NotifyListeners(1, true, 1);
        radio.listen(10'000);
        site.type("answer accept");
        radio.listen((EVERY_S - 20) * 1000);
        EXPECT_FALSE(site.hasPrinted("dispatcher: data")) << site.printed();
        radio.listen(20'000);
        EXPECT_TRUE(site.hasPrinted("dispatcher: data")) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
        pages.set(dmrData_reportMode, 0, 0, 1);
        pages.set(dataOptions_alarmEvery, SIM_DMR, 0, EVERY_S);
        pages.set(dataOptions_alarmTries, SIM_DMR, 0, 1);
    });
}

TEST(AtADmrSite, TheSystemIsToldOfEachChangeButNotOfTheSameListAgain) {
    SimSite site("dmr");
    sim_TrunkedFleet(
        SIM_DMR, {[&](TrunkedRadio& radio) {
            const auto listsAfter = [&](const TrunkSelectRequest& request) {
                sim_Select(request);
                radio.listen(5000);
                return site.timesPrinted("< C_UDTHU") -
                       site.timesPrinted("0A 01 00 01  ");  // its IP address
            };
            ASSERT_TRUE(radio.awaitService());
            radio.listen(5000);
            EXPECT_TRUE(site.hasPrinted("60 00 00 65 00 00 66 00 00 67")) << site.printed();

            const TrunkSelectRequest off{
                .operation = TRUNK_ENTRY_OFF, .entry = 4, .entryFlags = TRK_ROW_SWITCHABLE};
            EXPECT_EQ(listsAfter(off), 2u);
            EXPECT_TRUE(site.hasPrinted("60 00 00 65 00 00 66 FF FF FF")) << site.printed();
            EXPECT_EQ(listsAfter(off), 2u);
        }},
        [](Personality& pages) {
            pages.set(numbering_sendsGroups, SIM_DMR, 0, 1);
            pages.set(numbering_groupsAfterChange, SIM_DMR, 0, 1);
        });
}

TEST(AtAnMptSite, GroupsAreFollowedAndChosenByTheirCodes) {
    constexpr struct {
        const char *code, *followed, *shown;
    } rows[] = {
        {"#53*91", "6000 6002", "Group 6000"},
        {"*53*91", "6000 6001 6002", "Group 6000"},
        {"#53#", "6000", "Group 6000"},
        {"*53#", "6000 6001 6002", "Group 6000"},
        {"*66*91", "6000 6001 6002", "Group 6001"},
        {"*67*92", "6000 6001 6002", "Group 6002"},
        {"*61*1", "6000 6001 6002", "Group 6001"},
    };
    const SimSite site("mpt");
    sim_TrunkedFleet(SIM_MPT, {[&](TrunkedRadio& radio) {
                         ASSERT_TRUE(radio.awaitService());
                         radio.listen(6000);
                         for (const auto& row : rows) {
                             SCOPED_TRACE(row.code);
                             radio.dial(row.code);
                             radio.listen(1000);
                             EXPECT_EQ(sim_Followed(), row.followed);
                             EXPECT_TRUE(shows(row.shown));
                         }
                     }});
}

// A telephone, say, whose number nobody needs to know.
TEST_P(AtASite, AGroupMayStandForATextToDial) {
    constexpr uint16_t PAIRS_OF_NEXT[] = {1, 6}, TEXT = 1;
    const Network& network = GetParam();
    run(
        [&](TrunkedRadio& radio) {
            EXPECT_TRUE(shows(network.home));
            user_Presses("down");
            EXPECT_TRUE(shows(network.next));
            radio.listen(3000);
            simPanel_Hold("talk", 2000);
            EXPECT_TRUE(site.hasPrinted("for telephone 12345")) << site.printed();
            EXPECT_TRUE(shows(network.next));
        },
        [&](Personality& pages) {
            pages.set(trunkText_text, TEXT, network.system == SIM_DMR ? "0112345" : "012345678");
            pages.set(trunkPair_kind, PAIRS_OF_NEXT[network.system], 0, TRUNK_PAIR_KIND_TEXT);
            pages.set(trunkPair_address, PAIRS_OF_NEXT[network.system], 0, TEXT);
        });
}

// The radio follows no other.
void tellsCurrentGroup(Personality& pages) {
    pages.set(numbering_sendsGroups, SIM_DMR, 0, 2);
    pages.set(numbering_groupsForm, SIM_DMR, 0, 1);
    pages.set(numbering_groupsAfterChange, SIM_DMR, 0, 1);
    for (const uint16_t scanned : {2, 3, 4}) pages.set(selection_chosen, scanned, 0, 0);
}

// Else a network would send that group's calls to other sites alone.
TEST(AtADmrSite, TheSystemIsToldOfTheCurrentGroupThoughTheRadioFollowsNoOther) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        EXPECT_TRUE(site.hasPrinted("2001 attaches to 101"));
        radio.listen(5000);
        simPanel_Press("down");
        EXPECT_TRUE(radio.awaitSite(site, "2001 attaches to 102"));
        for (int i = 0; i < 2; i++) simPanel_Press("down");  // a unit
        radio.listen(10'000);
        EXPECT_EQ(site.timesPrinted("attaches to"), 2u) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {part}, tellsCurrentGroup);
}

TEST(AtADmrSite, TheSystemIsToldOfAGroupThatItHadBeforeTheRadioRegisteredWithAnotherOrNone) {
    constexpr struct {
        unsigned away;  // rows of the list, to another group or a unit
        uint32_t ms;    // until the radio registers
    } rows[] = {{1, 300}, {2, 5000}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.away);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            radio.listen(5000);
            simPanel_Press("down");
            EXPECT_TRUE(radio.awaitSite(site, "2001 attaches to 102"));
            for (unsigned i = 0; i < row.away; i++) simPanel_Press("down");
            radio.listen(row.ms);
            site.type("reregister");
            radio.listen(10'000);
            for (unsigned i = 0; i < row.away; i++) simPanel_Press("up");
            EXPECT_TRUE(radio.awaitSite(site, "2001 attaches to 102", 5000, 2)) << site.printed();
        };
        sim_TrunkedFleet(SIM_DMR, {part}, tellsCurrentGroup);
    }
}

// Whatever comes between his choices and what the site is told of them.
TEST(ToldGroupsChance, ADmrSiteKnowsTheUsersGroupInTheEnd) {
    sim_PlaySeeds(8, [](uint32_t seed) {
        std::mt19937 chance(seed);
        SimSite site("dmr");
        std::optional<SimBearer> bearer;
        const auto leaveBearer = [&] {
            if (bearer) bearer->withdraw();
            bearer.reset();
        };
        const std::function<void(TrunkedRadio & radio)> deeds[] = {
            [](TrunkedRadio&) { simPanel_Press("down"); },
            [](TrunkedRadio&) { simPanel_Press("down"); },
            [](TrunkedRadio&) { simPanel_Press("up"); },
            [](TrunkedRadio& radio) { radio.dial("2002"); },
            [&](TrunkedRadio&) { site.type("reregister"); },
            [&](TrunkedRadio& radio) {
                site.type("level -140");
                radio.listen(4000);
                site.type("level -70");
            },
            [](TrunkedRadio& radio) {
                panel_Do("talk on");
                radio.listen(800);
                panel_Do("talk off");
            },
            [&](TrunkedRadio&) {
                if (bearer) return leaveBearer();
                bearer.emplace();
                bearer->join();
                bearer->choose();
            },
        };
        const auto user = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            for (int round = 0; round < 4; round++) {
                for (int i = 0; i < 4; i++) {
                    deeds[chance() % std::size(deeds)](radio);
                    radio.listen(chance() % (chance() % 4 == 0 ? 6000 : 700));
                }
                leaveBearer();
                radio.listen(20'000);
                site.type("clear");
                radio.listen(20'000);
                const std::string group = sim_Followed();
                if (group.empty()) continue;  // he has chosen a unit
                const std::string printed = site.printed();
                const size_t last = printed.rfind("attaches to ");
                ASSERT_NE(last, printed.npos);
                EXPECT_EQ(printed.substr(last + strlen("attaches to "), 3), group) << printed;
            }
            sim_NewErrors();  // of hunts that a bearer has stopped half-way
        };
        sim_TrunkedFleet(SIM_DMR, {user}, [&](Personality& pages) {
            tellsCurrentGroup(pages);
            pages.set(numbering_sendsGroups, SIM_DMR, 0, 1 + chance() % 2);
        });
    });
}

TEST(AtAnMptSite, TheSystemIsToldOfTheGroupUntilTheRadioGoesOff) {
    const struct {
        const char* name;
        std::function<void(TrunkedRadio& radio)> before;
    } cases[] = {
        {"at rest", [](TrunkedRadio&) {}},
        {"while it calls", [](TrunkedRadio& radio) { radio.dial("39"); }},
        {"in a call",
         [](TrunkedRadio& radio) {
             radio.dial("39");
             EXPECT_NE(radio.await("c4"), "");
             radio.listen(1000);
         }},
        {"while it sends a text",
         [](TrunkedRadio& radio) {
             radio.send("810100C700F74869");
             radio.listen(100);
         }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const SimSite site("mpt");
        sim_TrunkedFleet(
            SIM_MPT, {[&](TrunkedRadio& radio) {
                ASSERT_TRUE(radio.awaitService());
                EXPECT_TRUE(radio.awaitSite(site, "1/200 follows 1/6000")) << site.printed();
                radio.listen(7000);
                EXPECT_EQ(site.timesPrinted("follows"), 1u);
                row.before(radio);
                panel_Do("ignition off");
                EXPECT_TRUE(radio.awaitSite(site, "1/200 follows no group", 3000))
                    << site.printed();
            }},
            [](Personality& pages) { pages.set(numbering_sendsGroups, SIM_MPT, 0, 1); });
    }
}

}  // namespace
