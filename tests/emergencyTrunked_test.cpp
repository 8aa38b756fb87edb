// Emergencies at real sites, each in the way of something else.
#include <functional>

#include "pers/core/everyMode.h"
#include "pers/core/persEvents.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionKeyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/trunkMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/place.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"
#include "sim/testing/twoRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callIndications.h"
#include "trunking/reports/trunkedEmergency.h"
#include "ui/engine/uiState.h"

namespace {

constexpr char INTENT[] = "emergency/v0/intent";

struct Sites {
    SimSystem system;
    const char* site;
    const char* group;  // as an application dials it
    const char* unit;   // as the dispatcher calls the radio
};
constexpr Sites sites[] = {{SIM_DMR, "dmr", "dmr-group:101", "2001"},
                           {SIM_MPT, "mpt", "mpt-1343:90", "200"}};

// '+' asks for an emergency, '-' cancels it, 'c' calls the group, 'i' is the dispatcher's call to
// the radio, a number lets it run for so many ms, and all else in brackets is typed at the site.
void play(const char* script, TrunkedRadio& radio, SimApplication& app, const SimSite& site,
          const Sites& at) {
    for (const char* next = script; *next; next++) {
        if (*next == '+') app.put(INTENT);
        if (*next == '-') app.del(INTENT);
        if (*next == 'c') app.dial(at.group);
        if (*next == 'i') site.type("call " + std::string(at.unit));
        if (*next == '[') {
            const std::string line(next + 1, strchr(next, ']'));
            site.type(line);
            next += line.length() + 1;
        }
        if (isdigit(*next)) {
            char* end;
            radio.listen(strtoul(next, &end, 10));
            next = end - 1;
        }
    }
}

// Of one radio, which has just done so.
void callForHelpAtEachSite(const std::function<void(TrunkedRadio&, const SimSite&)>& part,
                           const std::function<void(Personality&, SimSystem)>& change = {}) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto needsHelp = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            app.put(INTENT);
            part(radio, site);
        };
        sim_TrunkedFleet(at.system, {needsHelp}, [&](Personality& pages) {
            if (change) change(pages, at.system);
        });
    }
}

std::function<void(TrunkedRadio&)> needsHelp(uint32_t fromMs, uint32_t untilMs) {
    return [=](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(fromMs);
        app.put(INTENT);
        sim_RunUntil(untilMs);
        app.del(INTENT);
        radio.listen(2000);
    };
}

// In the own turn of a call for help, at each kind of site.
void amidCallForHelp(void (*act)(TrunkedRadio&)) {
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto part = [act](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            app.put(INTENT);
            radio.listen(3000);
            act(radio);
        };
        sim_TrunkedFleet(at.system, {part});
    }
}

void letThemInterrupt(Personality& pages) {
    pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, 1);
}

}  // namespace

TEST(TrunkedEmergencies, AreHeardUnlessTheyAreCancelled) {
    const struct {
        const char* name;
        const char* before;
        const char* script;
        bool isHeard;
    } rows[] = {
        {"after a refused one, cancelled in the pause", "[answer refuse] 300 + 500 - 5000",
         "[answer accept] 300 +", true},
        {"at once after a cancel", "+ 3000 -", "+", true},
        {"soon after a cancel", "+ 3000 - 200", "+", true},
        {"cancelled while a call ends for it", "c 3000", "+ 100 -", false},
        {"as a call begins to ring", "i 100", "+", true},
        {"a little later", "i 160", "+", true},
        {"without a site, until there is one", "[level -140] 100000 + 5000", "[level -60]", true},
    };
    for (const Sites& at : sites) {
        for (const auto& row : rows) {
            SCOPED_TRACE(std::string(at.site) + ": " + row.name);
            SimSite site(at.site);
            const auto part = [&](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                radio.listen(2000);
                play(row.before, radio, app, site, at);
                site.skipPrinted();
                play(row.script, radio, app, site, at);
                EXPECT_EQ(radio.awaitSite(site, "emergency", row.isHeard ? 60'000 : 8000),
                          row.isHeard)
                    << simPanel_Text() << site.printed();
                if (!row.isHeard) return;

                radio.listen(3000);
                const std::string shown = simPanel_Text();
                EXPECT_TRUE(shown.starts_with("Emergency ")) << shown;
                EXPECT_NE(shown.find(" / Hold key to end"), std::string::npos) << shown;
                simPanel_Hold("emergency", 1500);
                radio.listen(4000);
                EXPECT_EQ(simPanel_Text().find("Emergency"), std::string::npos) << simPanel_Text();
            };
            sim_TrunkedFleet(at.system, {part});
        }
    }
}

TEST(TrunkedEmergencies, ReachTheDispatcherByTheNumberThatEverybodyKnows) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            radio.dial("110");
            EXPECT_TRUE(radio.awaitSite(site, "dispatcher: emergency call from", 5000))
                << site.printed();
        };
        sim_TrunkedFleet(at.system, {part}, [&](Personality& pages) {
            pages.set(numbering_specialNumber, at.system, "110");
        });
    }
}

TEST(TrunkedEmergencies, FindAnotherSiteWhereTheirsDeniesTheRadioFromNowOn) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        SimSite site(at.site), other(at.site, 2);
        other.type("level -140");
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            play("5000 [answer refuse] [reregister] 5000 + 2000", radio, app, site, at);
            other.type("level -90");
            EXPECT_TRUE(radio.awaitSite(other, "emergency", 20'000)) << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {part});
    }
}

TEST(TrunkedEmergencies, AreHeardSoonAlsoWhereTheSiteHasDeniedTheRadioBefore) {
    for (const char* script : {"12000 [answer accept] 3000 +", "12000 + 8000 [answer accept]"}) {
        for (const Sites& at : sites) {
            SCOPED_TRACE(std::string(at.site) + ": " + script);
            SimSite site(at.site);
            site.type("answer refuse");
            const auto part = [&](TrunkedRadio& radio) {
                SimApplication app;
                play(script, radio, app, site, at);
                EXPECT_TRUE(radio.awaitSite(site, "emergency", 15'000)) << simPanel_Text();
            };
            sim_TrunkedFleet(at.system, {part});
        }
    }
}

// He may have been in a dead spot. Other requests wait there for the answer to the last of some
// tries.
TEST(TrunkedEmergencies, AreHeardAsSoonAsTheirOnlySiteHearsThemAgain) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        site.type("answer ignore");
        app.put(INTENT);
        radio.listen(8000);
        site.type("answer accept");
        EXPECT_TRUE(radio.awaitUntil(emerg_IsTransmitting, 3000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_MPT, {part}, [](Personality& pages) {
        pages.set(huntingOptions_afterLastTry, SIM_MPT, 0, HUNTING_OPTIONS_AFTER_LAST_TRY_WAITS);
    });
}

TEST(TrunkedEmergencies, TakeWithThemWhatTheUserHasDialledMeanwhile) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        play("+ 5000 [level -140] 30000", radio, app, site, sites[0]);
        pers_PostFor(REQUESTER_UI, TrunkCallRequest{.address = {.ident = 2002}});
        radio.listen(500);
        app.del(INTENT);
        radio.listen(5000);
        site.type("level -60");
        EXPECT_FALSE(radio.awaitSite(site, "2001 to 2002", 30'000));
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

// On MPT1327 the radio keeps the traffic channel, and its call.
TEST(TrunkedEmergencies, AreRepeatedWhenALostSiteIsBack) {
    for (const bool takesTurns : {true, false}) {
        SCOPED_TRACE(takesTurns);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            play("+ 3000 [level -140] 60000", radio, app, site, sites[0]);
            site.skipPrinted();
            site.type("level -60");
            EXPECT_TRUE(radio.awaitSite(site, "emergency", 60'000)) << simPanel_Text();
        };
        sim_TrunkedFleet(SIM_DMR, {part}, [&](Personality& pages) {
            pages.set(trunkEmergency_repeats, SIM_DMR, 0, takesTurns);
        });
    }
}

// After a minute without a site all other calls are refused at once.
TEST(TrunkedEmergencies, WaitForASiteAlsoWhereTheyCallOnlyOnce) {
    for (const Sites& at : sites) {
        for (const bool isTakenBack : {false, true}) {
            SCOPED_TRACE(std::string(at.site) + (isTakenBack ? ", taken back" : ""));
            SimSite site(at.site);
            const auto part = [&](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                play("[level -140] 100000 + 5000", radio, app, site, at);
                EXPECT_TRUE(simPanel_Text().starts_with("Emergency / No service"))
                    << simPanel_Text();
                if (isTakenBack) app.del(INTENT);
                radio.listen(30'000);
                site.type("level -60");
                EXPECT_EQ(radio.awaitSite(site, "emergency", 20'000), !isTakenBack)
                    << simPanel_Text();
                EXPECT_EQ(emerg_IsActive(), !isTakenBack);
            };
            sim_TrunkedFleet(at.system, {part}, [&](Personality& pages) {
                pages.set(trunkEmergency_repeats, at.system, 0, 0);
            });
        }
    }
}

// Without a site nobody can be told that one is over. Its user needn't wait for that.
TEST(TrunkedEmergencies, EndWithoutASiteAndBeginAgainAtOnce) {
    constexpr struct {
        const char* name;
        uint32_t presses;
        bool isCancelled;  // the status that tells of the end
        const char* told;  // once the site is back, unless he has cancelled it
    } cases[] = {
        {"calls again", 3, false, "emergency"},
        {"ends that, too", 4, false, "status 124"},
        {"doesn't wait", 2, true, "status 124"},
    };
    for (const auto& at : cases) {
        SCOPED_TRACE(at.name);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            for (uint32_t press = 1; press <= at.presses; press++) {
                simPanel_Hold("emergency", 1500);
                site.type("level -140");
                radio.listen(5000);
                EXPECT_EQ(uiState_Emergency() == UI_EMERGENCY_SHOWN, press % 2 == 1);
            }
            if (at.isCancelled) {
                simPanel_Press("left");
                radio.listen(6000);
                EXPECT_TRUE(simPanel_Text().ends_with("Menu")) << simPanel_Text();
            }
            site.skipPrinted();
            site.type("level -60");
            EXPECT_EQ(radio.awaitSite(site, at.told, 20'000), !at.isCancelled) << simPanel_Text();
        };
        sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
            pages.set(numbering_emergencyStatus, SIM_DMR, 0, NUMBERING_EMERGENCY_STATUS_WITH_CALL);
        });
    }
}

TEST(TrunkedEmergencies, GoOnWhereTheirSiteMovesTo) {
    constexpr uint32_t BEGINS_MS = 6000;
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(BEGINS_MS);
        play("+ 3000 [move 9]", radio, app, site, sites[0]);
        EXPECT_TRUE(radio.awaitSite(site, "9/2 < Voice 2001 to group 101, emergency", 3000));
        EXPECT_EQ(sim_NewErrors(), "");
        radio.listen(3000);
    };
    const auto alsoInNeed = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(BEGINS_MS + 1500);
        app.put(INTENT);
        EXPECT_NE(radio.await("b58009"), "") << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part, alsoInNeed});
}

// Its idle timeslot is no sign that anybody has ended the call.
TEST(TrunkedEmergencies, GoOnWhereAnotherSiteIsHeardOnTheSameChannel) {
    SimSite lost("dmr"), next("dmr", 2);
    for (const char* line : {"level -140", "answer ignore", "move 5"}) next.type(line);
    const auto caller = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        radio.listen(5000);
        for (const char* line : {"level -140", "answer ignore"}) lost.type(line);
        for (const char* line : {"level -60", "answer accept"}) next.type(line);
        EXPECT_TRUE(radio.awaitSite(next, "TV_GRANT 2001 to 101", 15'000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {caller});
}

// On an analog channel only silence tells that the site is out of reach.
TEST(TrunkedEmergencies, GoToAnotherSiteWhenTheirsIsLost) {
    for (const bool takesTurns : {true, false}) {
        SCOPED_TRACE(takesTurns);
        const SimSite lost("mpt"), next("mpt", 2);
        next.type("level -140");
        const auto caller = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            app.put(INTENT);
            radio.listen(5000);
            lost.type("level -140");
            next.type("level -60");
            for (int overs = 0; overs < 8; overs++) {
                if (!takesTurns) panel_Do("talk on");
                radio.listen(3000);
                panel_Do("talk off");
                radio.listen(5000);
            }
            EXPECT_TRUE(next.hasPrinted("1/200 to 1/6000")) << simPanel_Text();
            app.del(INTENT);
            radio.listen(2000);
        };
        sim_TrunkedFleet(SIM_MPT, {caller}, [&](Personality& pages) {
            pages.set(trunkEmergency_repeats, SIM_MPT, 0, takesTurns);
        });
    }
}

// A site ends the call of a radio that stays silent.
TEST(TrunkedEmergencies, OpenTheMicrophoneAsSoonAsTheSiteIsBack) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        EXPECT_TRUE(radio.awaitSite(site, "Terminator", 20'000));
        play("7000 [level -140] 5000", radio, app, site, sites[0]);
        site.skipPrinted();
        site.type("level -60");
        EXPECT_TRUE(radio.awaitSite(site, "emergency", 2000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

// The site's channel has a time limit of 60 s.
TEST(TrunkedEmergencies, GoOnThoughTheirUserHasTalkedTooLong) {
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            app.put(INTENT);
            radio.listen(5000);
            panel_Do("key talk down");
            radio.listen(62'000);
            EXPECT_TRUE(sim_TransmitsWithin(10'000)) << at.site;
            panel_Do("key talk up");
            radio.listen(1000);
            EXPECT_TRUE(emerg_IsActive()) << at.site;
            app.del(INTENT);
            radio.listen(2000);
            EXPECT_FALSE(emerg_IsActive()) << at.site;
        };
        sim_TrunkedFleet(at.system, {part});
    }
}

TEST(TrunkedEmergencies, AreNotTakenToAnotherGroupByACallBetweenTheirAttempts) {
    constexpr uint32_t TRIES_EACH_MS = 500;
    for (uint32_t ms = 0; ms < TRIES_EACH_MS; ms += 100) {
        SCOPED_TRACE(ms);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            play("+ 5000 [level -140] 30000", radio, app, site, sites[0]);
            app.dial("dmr-group:103");
            radio.listen(2000 + ms);
            site.skipPrinted();
            site.type("level -60");
            EXPECT_TRUE(radio.awaitSite(site, "to 101, group call, emergency", 60'000))
                << simPanel_Text();
            EXPECT_FALSE(site.hasPrinted("to 103"));
        };
        sim_TrunkedFleet(SIM_DMR, {part}, [&](Personality& pages) {
            if (ms == 0) {
                pages.set(numbering_emergencyStatus, SIM_DMR, 0,
                          NUMBERING_EMERGENCY_STATUS_WITH_CALL);
            }
        });
    }
}

TEST(TrunkedEmergencies, CallAsOftenAsOthersIfNobodyTakesTheirStatus) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        play("[answer ignore] 300 + 8000", radio, app, site, sites[0]);
        site.skipPrinted();
        site.type("answer accept");
        EXPECT_TRUE(radio.awaitSite(site, "TV_GRANT 2001 to 101", 10'000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(numbering_emergencyStatus, SIM_DMR, 0,
                  NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL);
    });
}

TEST(TrunkedEmergencies, AreCalledAlsoByWhoeverLacksTheKeyOfHisSpeech) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        radio.listen(2000);
        app.dial("dmr-group:101");
        radio.listen(1000);
        EXPECT_FALSE(site.hasPrinted("TV_GRANT"));
        play("+", radio, app, site, sites[0]);
        EXPECT_TRUE(radio.awaitSite(site, "TV_GRANT 2001 to 101", 3000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part},
                     [](Personality& pages) { pages.set(trunkPrivacy_on, SIM_DMR, 0, 1); });
}

TEST(TrunkedEmergencies, ListenInTurnAlsoWhereTheTurnsAreAsLongAsTheTimeLimit) {
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            play("+55000", radio, app, site, at);
            EXPECT_TRUE(sim_TransmitsWithin(1000));
            radio.listen(7000);
            EXPECT_FALSE(sim_TransmitsWithin(3000)) << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {part}, [](Personality& pages) {
            for (uint16_t system : {SIM_DMR, SIM_MPT})
                pages.set(trunkEmergency_talkSeconds, system, 0, 60);
        });
    }
}

TEST(TrunkedEmergencies, CallTheirGroupAlsoWhereAnotherEmergencyCallIsStillToBegin) {
    constexpr struct {
        const char *text, *call, *help;
    } cases[] = {{"810007D000F748656C6C6F", "*9*2000", "to 101, group call, emergency"},
                 {"810100C700F748656C6C6F", "*9*39", "to 1/6000, special"}};
    for (size_t i = 0; i < std::size(sites); i++) {
        const SimSite site(sites[i].site);
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            radio.send(cases[i].text);
            radio.listen(100);
            radio.dial(cases[i].call);
            radio.listen(100);
            app.put(INTENT);
            EXPECT_TRUE(radio.awaitSite(site, cases[i].help)) << simPanel_Text();
        };
        sim_TrunkedFleet(sites[i].system, {part});
    }
}

TEST(TrunkedEmergencies, LetTheirUserCallSomebodyElseIfTheyReachNobody) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        EXPECT_TRUE(radio.awaitSite(site, "2009 to 2001, not registered", 12'000, 3));
        radio.listen(1000);
        radio.dial("*9*2000");
        EXPECT_TRUE(radio.awaitSite(site, "PV_GRANT 2001 to 2000")) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(numbering_emergencyUnit, SIM_DMR, 0, 2009);
        pages.set(numbering_emergencyIsGroup, SIM_DMR, 0, 0);
    });
}

// "Call cancelled" would sound as if nobody heard its user any more.
TEST(TrunkedEmergencies, StayOnTheDisplayIfATextCantBeSentMeanwhile) {
    const SimSite site("dmr");
    const auto part = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        radio.listen(3000);
        app.sendText("dmr-unit:2002", "Hello");
        EXPECT_FALSE(simPanel_WaitFor("cancelled", 2000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

// He was told "Not during a call" whenever he talked, and had another group afterwards.
TEST(TrunkedEmergencies, StayOnTheDisplayIfTheirUserKnocksAgainstSelectorAndKeys) {
    amidCallForHelp([](TrunkedRadio& radio) {
        panel_Do("selector 3");
        simPanel_Press("star hash");  // they end any other call
        radio.listen(1000);
        panel_Do("key talk down");
        radio.listen(1000);
        EXPECT_TRUE(simPanel_Text().ends_with(" / Hold key to end")) << simPanel_Text();
    });
}

// He was talking already, and would else be heard only after the pause behind a whole turn.
TEST(TrunkedEmergencies, AreHeardAtOnceThoughTheirUserLetsGoOfPtt) {
    SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        panel_Do("key talk down");
        radio.listen(3000);
        app.put(INTENT);
        radio.listen(1200);
        panel_Do("key talk up");
        radio.listen(500);
        site.skipPrinted();
        EXPECT_TRUE(radio.awaitSite(site, "1/200 talks", 3000)) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_MPT, {part});
}

TEST(TrunkedEmergencies, TalkOnIfTheirUserLiftsHisHandset) {
    amidCallForHelp([](TrunkedRadio& radio) {
        radio.send("B202");
        radio.listen(1000);
        EXPECT_TRUE(sim_TransmitsWithin(500));
    });
}

// Nobody could answer him, nor speak to anybody else in his group.
TEST(TrunkedEmergencies, LeaveTimeForAnswersThoughTheirUserLiesOnHisTalkKey) {
    const auto watched = [](Personality& pages) {
        pages.set(manDown_feature, 1, 0, MAN_DOWN_FEATURE_ON);
    };
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            panel_Do("key talk down");
            panel_Do("tilt 0 0 256");
            ASSERT_TRUE(radio.awaitUntil(emerg_IsActive, 40'000));
            radio.listen(15'000);
            EXPECT_FALSE(sim_TransmitsWithin(3000)) << at.site;
            EXPECT_TRUE(sim_TransmitsWithin(12'000)) << at.site;
            panel_Do("key talk up");
            radio.listen(1000);
            panel_Do("key talk down");  // he has come round
            radio.listen(3000);         // beyond the radio's own turn
            EXPECT_TRUE(sim_TransmitsWithin(1000)) << at.site;
        };
        sim_TrunkedFleet(at.system, {part}, watched);
    }
}

// He may press it again at once, and radios may ask before they talk whether the channel is free.
TEST(TrunkedEmergencies, LeaveTimeForAnswersOnceTheirUserHasLetGoOfPtt) {
    constexpr struct {
        bool asks;
        uint32_t againMs;
    } cases[] = {{true, 0}, {false, 100}, {false, 200}, {true, 200}};
    for (const auto& [asks, againMs] : cases) {
        SCOPED_TRACE(testing::Message() << asks << ' ' << againMs);
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            app.put(INTENT);
            radio.listen(12'000);  // beyond the radio's own turn
            panel_Do("key talk down");
            radio.listen(3000);
            if (againMs != 0) {
                panel_Do("key talk up");
                radio.listen(againMs);
                panel_Do("key talk down");
                radio.listen(2000);
            }
            EXPECT_TRUE(sim_TransmitsWithin(500));
            panel_Do("key talk up");
            radio.listen(1000);
            EXPECT_FALSE(sim_TransmitsWithin(3000));
        };
        sim_TrunkedFleet(SIM_DMR, {part},
                         [=](Personality& pages) { pages.set(dmrCalls_probe, SIM_DMR, 0, asks); });
    }
}

TEST(TrunkedEmergencies, CanBeAnsweredAsSoonAsTheirUserHasLetGoOfPtt) {
    constexpr uint32_t TALKS_MS = 28'000, ENDS_MS = 30'000, ANSWER_ENDS_MS = 33'000;
    const auto holdsPtt = [](uint32_t fromMs, uint32_t toMs) {
        sim_RunUntil(fromMs);
        panel_Do("key talk down");
        sim_RunUntil(toMs);
        panel_Do("key talk up");
    };
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto callsForHelp = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(10'000);
            app.put(INTENT);
            holdsPtt(TALKS_MS, ENDS_MS);
            sim_RunUntil(ANSWER_ENDS_MS - 500);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << at.site;
            app.del(INTENT);
            radio.listen(2000);
        };
        const auto answers = [&](TrunkedRadio&) { holdsPtt(ENDS_MS + 100, ANSWER_ENDS_MS); };
        sim_TrunkedFleet(at.system, {callsForHelp, answers});
    }
}

TEST(TrunkedEmergencies, AreAnsweredAloudAlsoWhereTheirUsersSpeakerWasSilenced) {
    constexpr uint32_t ANSWERED_MS = 28'000;
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto callsForHelp = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            osMsg_Send(TASK_ID_PERS,
                       InputFunctionRequest{.function = INPUT_FN_SILENCE, .active = true});
            sim_RunUntil(10'000);
            app.put(INTENT);
            sim_RunUntil(ANSWERED_MS + 2000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << at.site;
        };
        const auto answers = [](TrunkedRadio&) {
            sim_RunUntil(ANSWERED_MS);
            panel_Do("key talk down");
            sim_RunUntil(ANSWERED_MS + 3000);
        };
        sim_TrunkedFleet(at.system, {callsForHelp, answers});
    }
}

TEST(TrunkedEmergencies, LeaveItsUserUndisturbedWhoWantsThat) {
    for (const Sites& at : sites) {
        SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            pers_PostFor(REQUESTER_UI, FunctionRequest{.function = FUNCTION_DO_NOT_DISTURB,
                                                       .action = FUNCTION_ON});
            play("2000 + 8000 - 8000", radio, app, site, at);
            site.type("call " + std::string(at.unit));
            EXPECT_FALSE(simPanel_WaitFor("Answer")) << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {part});
    }
}

// Also where the alarm is a status and no call.
TEST(TrunkedEmergencies, KeepOnARadioThatNobodyTouches) {
    const auto change = [](Personality& pages) {
        pages.set(radio_idleMinutes, 0, 0, 1);
        pages.set(numbering_emergencyStatus, SIM_DMR, 0,
                  NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL);
    };
    const auto part = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        simPanel_Hold("emergency", 1500);
        EXPECT_FALSE(simPanel_WaitFor("Switching off", 70'000));
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    };
    const SimSite site("dmr");
    sim_TrunkedFleet(SIM_DMR, {part}, change);
}

// He lies on his PTT, so that a second alarm would wait until the first one is over.
TEST(TrunkedEmergencies, ThatAreAStatusAloneAreRaisedOnceForEachFall) {
    const auto change = [](Personality& pages) {
        pages.set(numbering_emergencyStatus, SIM_DMR, 0,
                  NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL);
        pages.set(manDown_feature, 1, 0, MAN_DOWN_FEATURE_ON);
    };
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (int fall = 0; fall < 2; fall++) {
            panel_Do("tilt 0 0 256");
            EXPECT_TRUE(radio.awaitSite(site, "2001 to 101, status 126", 25'000));
            radio.listen(3000);
            panel_Do("talk on");
            EXPECT_FALSE(simPanel_WaitFor("Are you well?", 30'000));
            simPanel_Hold("emergency", 1500);
            panel_Do("tilt -256 0 0");
            panel_Do("talk off");
            site.skipPrinted();
            EXPECT_FALSE(radio.awaitSite(site, "status 126", 8000));
        }
    };
    sim_TrunkedFleet(SIM_DMR, {part}, change);
}

// They talk on while he calls the dispatcher or another group, also where his alarm is a status
// alone. At a DMR site they come to that group as well, and talk on there, unless he ends it
// before.
TEST(TrunkedEmergencies, ThatDontCallHisGroupLeaveTheirUserInItsConversation) {
    constexpr uint32_t STARTS_MS = 8000, LAST_WORDS_MS = 20'000;
    constexpr struct {
        Sites at;
        uint32_t called;
        bool isGroup;
        uint32_t lastsMs;
        bool isStatus;
    } cases[] = {
        {sites[0], 2000, false, 6000, false},  // the dispatcher
        {sites[1], 199, false, 6000, false},
        {sites[0], 2000, false, 0, false},   // taken back at once
        {sites[0], 102, true, 1000, false},  // another group
        {sites[0], 102, true, 4500, false},
        {sites[1], 6001, true, 6000, false},
        {sites[0], 101, true, 9000, true},  // his own one, which no status reaches amid its call
        {sites[0], 101, true, 6000, true},
        {sites[0], 102, true, 6000, true},  // its members may be in that call, too
    };
    for (const auto& [at, called, isGroup, lastsMs, isStatus] : cases) {
        SCOPED_TRACE(std::to_string(called) + " for " + std::to_string(lastsMs));
        SimSite site(at.site);
        const auto needsHelp = [&](TrunkedRadio&) {
            SimApplication app;
            sim_RunUntil(STARTS_MS);
            app.put(INTENT);
            sim_RunUntil(std::min(STARTS_MS + lastsMs, LAST_WORDS_MS));
            if (STARTS_MS + lastsMs < LAST_WORDS_MS) app.del(INTENT);
            sim_RunUntil(LAST_WORDS_MS + 1500);
            EXPECT_NE(audioPage_Text().find("MHz"), std::string::npos) << simPanel_Text();
            const std::string call = "to " + std::to_string(called) + ", group call, emergency";
            EXPECT_EQ(site.hasPrinted(call), isGroup && at.system == SIM_DMR);
        };
        const auto talks = [](TrunkedRadio&) {
            for (uint32_t ms = STARTS_MS - 3000; ms <= LAST_WORDS_MS; ms += 3000) {
                sim_RunUntil(ms);
                simPanel_Hold("talk", 2000);
            }
        };
        sim_TrunkedFleet(at.system, {needsHelp, talks}, [&](Personality& pages) {
            pages.set(numbering_emergencyUnit, at.system, 0, called);
            pages.set(numbering_emergencyIsGroup, at.system, 0, isGroup);
            if (isStatus) {
                pages.set(numbering_emergencyStatus, at.system, 0,
                          NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL);
            }
        });
    }
}

// While the site is still told of the end. He means his group, and doesn't call for help again.
TEST(TrunkedEmergencies, LetTheirUserSayAtOnceThatHeIsWell) {
    for (const auto status :
         {NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL, NUMBERING_EMERGENCY_STATUS_WITH_CALL}) {
        for (const uint32_t laterMs : {50, 250, 450, 650}) {
            SCOPED_TRACE(std::to_string(status) + ", " + std::to_string(laterMs));
            SimSite site("dmr");
            const auto part = [&](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                app.put(INTENT);
                radio.listen(5000);
                site.skipPrinted();
                app.del(INTENT);
                sim_RunFor(laterMs);
                panel_Do("talk on");
                EXPECT_TRUE(radio.awaitSite(site, "2001 to 101, group call  ")) << simPanel_Text();
                EXPECT_FALSE(site.hasPrinted("group call, emergency"));
            };
            sim_TrunkedFleet(SIM_DMR, {part}, [&](Personality& pages) {
                pages.set(numbering_emergencyStatus, SIM_DMR, 0, status);
            });
        }
    }
}

// Nobody has heard of the end yet when its site is lost. By the time that it is back, he has let
// go.
TEST(TrunkedEmergencies, CallNobodyLongAfterTheirUserHasPressedPttBehindThem) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        radio.listen(5000);
        app.del(INTENT);
        site.type("level -140");
        sim_RunFor(300);
        simPanel_Hold("talk", 2000);
        sim_RunFor(20'000);
        site.skipPrinted();
        site.type("level -60");
        EXPECT_TRUE(radio.awaitSite(site, "2001 to 101, status 124"));
        sim_RunFor(5000);
        EXPECT_FALSE(site.hasPrinted("2001 to 101, group call"));
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(numbering_emergencyStatus, SIM_DMR, 0, NUMBERING_EMERGENCY_STATUS_WITH_CALL);
    });
}

// Neither is heard while both talk, also if the second one calls in the middle of the first one's
// turn, or both leave the same call of a colleague.
TEST(TrunkedEmergencies, OfTwoAtOnceAreHeardInTurn) {
    constexpr uint32_t START_MS = 10'000, SOON_MS = 25'000;
    for (const Sites& at : sites) {
        for (const uint32_t laterMs : {0, 200, 900, 5000}) {
            SCOPED_TRACE(at.site + std::to_string(laterMs));
            const SimSite site(at.site);
            const auto part = [&](TrunkedRadio& radio, uint32_t startMs) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                sim_RunUntil(startMs);
                app.put(INTENT);
                uint32_t heardMs = 0, firstMs = 0;
                for (uint32_t ms = startMs; ms < 60'000; ms += 100) {
                    radio.listen(100);
                    if (audioPage_Text().find("MHz") == std::string::npos) continue;
                    heardMs += 100;
                    if (heardMs == 1000) firstMs = ms;
                }
                EXPECT_GT(heardMs, 10'000u);
                EXPECT_LT(firstMs, START_MS + SOON_MS);
                EXPECT_FALSE(site.hasPrinted("37 < ?     collision"));
                app.del(INTENT);
                radio.listen(5000);
            };
            const auto later = [&](TrunkedRadio& radio) { part(radio, START_MS + laterMs); };
            const auto first = [&](TrunkedRadio& radio) { part(radio, START_MS); };
            std::vector<TrunkedPart> parts = {first, later};
            if (laterMs == 200) {
                parts.push_back([&](TrunkedRadio& radio) {
                    ASSERT_TRUE(radio.awaitService());
                    sim_RunUntil(START_MS - 3000);
                    simPanel_Hold("talk", 2500);
                });
            }
            sim_TrunkedFleet(at.system, parts);
        }
    }
}

// Colleagues answer each other within half a second, for as long as they like. Whoever presses PTT
// beside them, and isn't heard, doesn't wait behind them for that. The carrier of an MPT1327 site
// may stay up in their pauses, too.
TEST(TrunkedEmergencies, AreHeardAmidALivelyConversation) {
    constexpr uint32_t OVER_MS = 2000, PAUSE_MS = 500, TURN_MS = OVER_MS + PAUSE_MS;
    constexpr uint32_t FIRST_MS = 8000, LAST_MS = 30'000;
    const auto converses = [](uint32_t firstMs) {
        return [=](TrunkedRadio&) {
            for (uint32_t ms = firstMs; ms < LAST_MS; ms += 2 * TURN_MS) {
                sim_RunUntil(ms);
                simPanel_Hold("talk", OVER_MS);
            }
        };
    };
    const auto isInNeed = [](uint32_t pttMs, const char* carrier) {
        return [=](TrunkedRadio& radio) {
            SimApplication app;
            panel_Do(carrier);
            sim_RunUntil(FIRST_MS + 2 * TURN_MS + (pttMs != 0 ? 0 : OVER_MS / 2));
            app.put(INTENT);
            radio.listen(OVER_MS / 2);  // that was its request
            if (pttMs != 0) simPanel_Hold("talk", pttMs);
            sim_RunUntil(FIRST_MS + 2 * TURN_MS + OVER_MS);
            const uint32_t overMs = pttMs != 0 ? TURN_MS : 0;
            EXPECT_TRUE(radio.awaitUntil(callMgr_HoldFlag, overMs + PAUSE_MS + OVER_MS / 2));
            sim_RunUntil(LAST_MS);
            app.del(INTENT);
            radio.listen(5000);
        };
    };
    for (const Sites& at : sites) {
        const auto play = [&](uint32_t pttMs, const char* carrier = "carrier off") {
            SCOPED_TRACE(at.site + (", " + std::to_string(pttMs)) + ", " + carrier);
            const SimSite site(at.site);
            sim_TrunkedFleet(at.system, {isInNeed(pttMs, carrier), converses(FIRST_MS),
                                         converses(FIRST_MS + TURN_MS)});
        };
        play(0);
        play(500);
        if (at.system == SIM_MPT) play(0, "carrier 420.4625 -90");
    }
}

// The site's invitation to the first one's call may come while the second one's request is on its
// way. He has to end that call, too.
TEST(TrunkedEmergencies, OfTwoInOneCallLeaveNoneBehind) {
    for (const uint32_t laterMs : {2900, 3000, 3100}) {
        SCOPED_TRACE(laterMs);
        const SimSite site("dmr");
        const auto part = [&](uint32_t startMs, uint32_t endMs) {
            return [=, &site](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                sim_RunUntil(startMs);
                app.put(INTENT);
                sim_RunUntil(endMs);
                app.del(INTENT);
                sim_RunUntil(43'000);
                EXPECT_FALSE(callMgr_IsEmergencyCall());
            };
        };
        sim_TrunkedFleet(SIM_DMR, {part(6050, 30'050), part(6050 + laterMs, 41'000)});
    }
}

// Who ends his while another one in need talks must still get word of it to the site. It would go
// on to call everybody for him.
TEST(TrunkedEmergencies, AreOverWhateverTheirUserDoesNext) {
    const struct {
        const char* name;
        void (*run)(SimApplication& app, const SimSite& site, const Sites& at);
    } deeds[] = {
        {"writes to the group", [](SimApplication& app, const SimSite&,
                                   const Sites& at) { app.sendText(at.group, "Thanks"); }},
        {"writes to a colleague",
         [](SimApplication& app, const SimSite&, const Sites& at) {
             app.sendText(at.system == SIM_DMR ? "dmr-unit:2002" : "mpt-1343:41", "Thanks");
         }},
        {"is out of reach for a while",
         [](SimApplication&, const SimSite& site, const Sites&) {
             site.type("level -140");
             sim_RunFor(5000);
             site.type("level -60");
         }},
    };
    for (const Sites& at : sites) {
        for (const auto& deed : deeds) {
            SCOPED_TRACE(std::string(at.site) + ": " + deed.name);
            const SimSite site(at.site);
            const auto first = [&](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                sim_RunUntil(8000);
                app.put(INTENT);
                sim_RunUntil(24'000);
                app.del(INTENT);
                deed.run(app, site, at);
                sim_RunUntil(45'000);
                EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text() << site.printed();
                sim_NewErrors();
            };
            const auto second = [](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                sim_RunUntil(12'000);
                app.put(INTENT);
                sim_RunUntil(24'000);
                EXPECT_TRUE(sim_TransmitsWithin(500)) << "it is his turn";
                sim_RunUntil(40'000);
                app.del(INTENT);
                sim_RunUntil(45'000);
            };
            sim_TrunkedFleet(at.system, {first, second});
        }
    }
}

// The grant of its call names only the prefix, and a site that has just repeated it says it again.
TEST(TrunkedEmergencies, AreOverInAGroupOfAnotherPrefixToo) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        radio.listen(5000);
        EXPECT_TRUE(emerg_IsTransmitting()) << simPanel_Text();
        app.del(INTENT);
        radio.listen(1000);
        site.type("send 81FF E812 8320");
        radio.listen(1000);
        EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
        radio.send("A40217700008");  // the same group
        radio.listen(2000);
        EXPECT_TRUE(callMgr_HasCall()) << "his next call is another one";
    };
    sim_TrunkedFleet(SIM_MPT, {part}, [](Personality& pages) {
        pages.set(numbering_emergencyPrefix, SIM_MPT, 0, 2);
        pages.set(permissions_secondGrantWait, SIM_MPT, 0, 1);
        pages.set(trunkAddress_prefix, 7, 0, 2);  // the caller belongs to the group
    });
}

// The site may have missed the end of the first one.
TEST(TrunkedEmergencies, LeaveTheirUserFreeForAColleaguesNextOne) {
    const SimSite site("dmr");
    const auto first = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(14'000);
        app.put(INTENT);
        sim_RunUntil(14'200);
        app.del(INTENT);
        sim_RunUntil(40'700);
        EXPECT_TRUE(callMgr_HasCall()) << simPanel_Text();
        sim_RunUntil(43'000);
    };
    sim_TrunkedFleet(SIM_DMR, {first, needsHelp(40'000, 42'000)});
}

// Nor does he tell the site to end that one where he comes late to it.
TEST(TrunkedEmergencies, OfAColleagueAreNotTakenForAnOwnOneOfLongAgo) {
    SimSite site("dmr");
    const auto first = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        radio.listen(3000);
        app.del(INTENT);
        sim_RunUntil(80'000);
        panel_Do("away on");
        sim_RunUntil(88'000);
        panel_Do("away off");
        site.skipPrinted();
        sim_RunUntil(95'000);
        EXPECT_TRUE(callMgr_HasCall()) << simPanel_Text();
        EXPECT_EQ(site.printed().find("cancel"), std::string::npos) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {first, needsHelp(82'000, 96'000)});
}

// Where his radio ends a silent call before the site does, that still invites him to it.
TEST(TrunkedEmergencies, GoOnInAGroupOfAnotherPrefixThoughNobodyAnswers) {
    const SimSite site("mpt");
    const auto part = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        for (uint32_t ms = 0; ms < 200'000; ms += 1000) {
            radio.listen(1000);
            ASSERT_TRUE(emerg_IsActive()) << ms << simPanel_Text();
        }
        app.del(INTENT);
        radio.listen(2000);
    };
    sim_TrunkedFleet(
        SIM_MPT, {part},
        [](Personality& pages) {
            pages.set(numbering_emergencyPrefix, SIM_MPT, 0, 2);
            pages.set(hunting_inactivity, SIM_MPT, 0, 11);
        },
        1);
}

// His disconnect is lost where the other one begins to talk at the same moment.
TEST(TrunkedEmergencies, AreOverIfTheyEndBetweenTwoTurns) {
    const auto change = [](Personality& pages) {  // the second one waits for his turn
        pages.set(trunkEmergency_listenSeconds, SIM_DMR, 0, 5);
    };
    for (const uint32_t pauseMs : {220, 260, 300}) {
        SCOPED_TRACE(pauseMs);
        const SimSite site("dmr");
        const auto first = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(8000);
            app.put(INTENT);
            sim_RunUntil(12'000);
            while (callMgr_HoldFlag()) sim_RunFor(10);
            sim_RunFor(pauseMs);
            app.del(INTENT);
            sim_RunUntil(31'000);
            EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
        };
        const auto second = [](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(12'000);
            app.put(INTENT);
            sim_RunUntil(25'600);
            app.del(INTENT);
            sim_RunUntil(31'000);
        };
        sim_TrunkedFleet(SIM_DMR, {second, first}, change);
    }
}

namespace {

void callFirstRadio(Personality& pages, const Sites& at) {
    pages.set(numbering_emergencyUnit, at.system, 0, at.system == SIM_DMR ? 2001 : 200);
    pages.set(numbering_emergencyIsGroup, at.system, 0, 0);
}

}  // namespace

TEST(TrunkedEmergencies, ReachAColleagueWhoIsInAGroupCall) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto colleague = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(8000);
            app.dial(at.group);
            sim_RunUntil(25'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text() << site.printed();
            sim_RunUntil(30'000);
        };
        sim_TrunkedFleet(at.system, {colleague, needsHelp(15'000, 26'000)},
                         [&](Personality& pages) {
                             callFirstRadio(pages, at);
                             pages.set(numbering_emergencyToCurrent, at.system, 0, 0);
                         });
    }
}

// It is up amid the second turn of him in need.
TEST(TrunkedEmergencies, AreNotEndedByTheTimeForACallOfWhomTheyReach) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto colleague = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(46'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
            sim_RunUntil(48'000);
        };
        sim_TrunkedFleet(at.system, {colleague, needsHelp(8000, 47'000)}, [&](Personality& pages) {
            callFirstRadio(pages, at);
            pages.set(numbering_emergencySeconds, at.system, 0, 30);
        });
    }
}

// He heard nothing more of it until it was over.
TEST(TrunkedEmergencies, KeepAColleagueWhoKnocksAgainstSelectorOrScrollKey) {
    const SimSite site("dmr");
    const auto colleague = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(18'000);
        panel_Do("selector 2");
        sim_RunFor(1000);
        simPanel_Press("down");
        sim_RunUntil(22'000);
        EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
        // A dispatcher may send all others to another group.
        EXPECT_EQ(user_Chooses("Groups/Group 103"), "Group 103 / City / Groups  Menu");
    };
    sim_TrunkedFleet(SIM_DMR, {colleague, needsHelp(15'000, 24'000)});
}

TEST(TrunkedEmergencies, AreHeardAgainByAColleagueWhoseTimeForACallIsUp) {
    for (const Sites& at : sites) {
        const SimSite site(at.site);
        const auto colleague = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(45'000);
            EXPECT_TRUE(callMgr_HasCall()) << at.site << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {colleague, needsHelp(15'000, 46'000)},
                         [&](Personality& pages) {
                             pages.set(numbering_emergencySeconds, at.system, 0, 20);
                             pages.set(numbering_callSeconds, at.system, 0, 20);
                         });
    }
}

TEST(TrunkedEmergencies, AreShownAlsoAsAColleagueBeginsAnOrdinaryCall) {
    constexpr struct {
        uint32_t laterMs;
        const char* habit;
    } cases[] = {{0, "plainGrants off"},
                 {90, "plainGrants off"},
                 {200, "plainGrants off"},
                 {200, "plainGrants on"},
                 {2000, "plainGrants on"}};
    for (const auto& [laterMs, habit] : cases) {
        SCOPED_TRACE(std::string(habit) + std::to_string(laterMs));
        const SimSite site("dmr");
        site.type(std::string("habit ") + habit);
        const auto calls = [](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(8000);
            app.dial("dmr-group:101");
            sim_RunUntil(14'000);
        };
        const auto listens = [](TrunkedRadio&) {
            sim_RunUntil(12'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
            sim_RunUntil(14'000);
        };
        sim_TrunkedFleet(SIM_DMR, {calls, needsHelp(8000 + laterMs, 13'000), listens});
    }
}

// His site grants a colleague's call first, and he joins it at once.
TEST(TrunkedEmergencies, AreOverForAllAlsoWhereTheSiteHasQueuedThem) {
    const SimSite site("dmr");
    const auto calls = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(8000);
        site.type("answer queue");
        app.dial("dmr-group:101");
        sim_RunUntil(11'000);
        site.type("answer accept");
        sim_RunUntil(16'000);
        EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
        sim_RunUntil(20'000);
        EXPECT_FALSE(callMgr_IsEmergencyCall()) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {calls, needsHelp(9000, 17'000)});
}

// MPT1327 sites don't tell a group what kind of call it is in.
TEST(TrunkedEmergencies, AreStillShownToWhoeverHasBeenAway) {
    const SimSite site("dmr");
    const auto colleague = [](const char* deed, bool hasBeenAway) {
        return [=](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(24'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall());
            if (deed) simPanel_Press(deed);
            sim_RunUntil(60'000);
            const bool isShown = simPanel_Text() == "Emergency call / 2001 / Clear  Call log";
            EXPECT_EQ(isShown, hasBeenAway) << simPanel_Text();
        };
    };
    sim_TrunkedFleet(SIM_DMR, {needsHelp(10'000, 30'000), colleague(nullptr, true),
                               colleague("talk", false), colleague("left", false)});
}

// The site goes on to call everybody to it while a colleague talks.
TEST(TrunkedEmergencies, DoNotTakeBackWhoHasEndedHisAndCallsSomebodyAlone) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto needsHelpThenCalls = [&](TrunkedRadio& radio) {
            SimApplication app;
            sim_RunUntil(10'000);
            app.put(INTENT);
            sim_RunUntil(17'000);
            app.del(INTENT);
            radio.listen(500);
            radio.dial(at.system == SIM_DMR ? "2003" : "42");
            sim_RunUntil(25'000);
            buttons_Talk(true);
            sim_RunUntil(27'000);
            buttons_Talk(false);
        };
        const auto talks = [](TrunkedRadio&) {
            sim_RunUntil(16'000);
            buttons_Talk(true);
            sim_RunUntil(24'000);
            buttons_Talk(false);
            sim_RunUntil(26'000);
            EXPECT_FALSE(audioPage_Text().starts_with("speaker open")) << "what isn't for him";
            sim_RunUntil(27'000);
        };
        const auto isCalledAlone = [](TrunkedRadio& radio) {
            sim_RunUntil(15'000);
            radio.send("86");
            sim_RunUntil(21'000);
            radio.send("B202");
            sim_RunUntil(26'000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
            sim_RunUntil(27'000);
        };
        sim_TrunkedFleet(at.system, {needsHelpThenCalls, talks, isCalledAlone});
    }
}

TEST(TrunkedEmergencies, AreHeardAtOnceAlsoAsABroadcastToTheGroupBegins) {
    for (const Sites& at : sites) {
        for (const char* script :
             {"[call GROUP broadcast] + 2500", "[call GROUP broadcast] 100 + 2500",
              "+ 50 [call GROUP broadcast] 2500"}) {
            SCOPED_TRACE(std::string(at.site) + ": " + script);
            const SimSite site(at.site);
            const auto needsHelp = [&](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                radio.listen(2000);
                std::string deeds = script;
                deeds.replace(deeds.find("GROUP"), 5, at.system == SIM_DMR ? "101" : "6000");
                play(deeds.c_str(), radio, app, site, at);
                EXPECT_TRUE(sim_TransmitsWithin(500)) << simPanel_Text();
            };
            sim_TrunkedFleet(at.system, {needsHelp});
        }
    }
}

TEST(TrunkedEmergencies, WaitForTheirChannelAlsoWhileTheSystemCallsAll) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto needsHelp = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            const std::string all = at.system == SIM_DMR ? "all" : "8191";
            play(("[answer queue] 100 + 2000 [call " + all + " broadcast] 2000").c_str(), radio,
                 app, site, at);
            site.type("answer accept");
            EXPECT_TRUE(simPanel_WaitFor("Emergency 10:00", 3000)) << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {needsHelp});
    }
}

namespace {

// The site doesn't hear of its end, and goes on calling everybody.
void endCallForHelpInDeadSpot(TrunkedRadio& radio, SimApplication& app) {
    ASSERT_TRUE(radio.awaitService());
    sim_RunUntil(8000);
    app.put(INTENT);
    sim_RunUntil(15'800);
    panel_Do("away on");
    sim_RunUntil(16'000);
    app.del(INTENT);
}

}  // namespace

TEST(TrunkedEmergencies, ThatEndInADeadSpotAreOverThoughTheirUserSendsAStatusAtOnce) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto first = [&](TrunkedRadio& radio) {
            SimApplication app;
            endCallForHelpInDeadSpot(radio, app);
            sim_RunUntil(18'300);
            app.sendStatus(at.system == SIM_DMR ? "dmr-unit:2002" : "mpt-1343:41", 5);
            sim_RunUntil(19'000);
            panel_Do("away off");
            sim_RunUntil(26'000);
            EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text() << site.printed();
        };
        const auto second = [](TrunkedRadio&) {
            sim_RunUntil(15'000);
            EXPECT_TRUE(callMgr_HasCall());
            sim_RunUntil(26'000);
            EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
        };
        sim_TrunkedFleet(at.system, {first, second});
    }
}

TEST(TrunkedEmergencies, ThatEndInADeadSpotTakeTheirUserOutOfNoLaterCall) {
    const SimSite site("dmr");
    const auto user = [](TrunkedRadio& radio) {
        SimApplication app;
        endCallForHelpInDeadSpot(radio, app);
        sim_RunUntil(19'000);
        app.dial("dmr-group:102");
        panel_Do("away off");
        sim_RunUntil(30'000);
        EXPECT_TRUE(callMgr_HasCall() && !callMgr_IsEmergencyCall()) << simPanel_Text();
    };
    sim_TrunkedFleet(SIM_DMR, {user});
}

TEST(TrunkedEmergencies, AreHeardByWhoeverTalkedElsewhereWhenTheyBegan) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto colleague = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(10'000);
            site.type("call " + std::string(at.unit));
            EXPECT_TRUE(simPanel_WaitFor("Reject  Answer"));
            simPanel_Press("right");
            sim_RunUntil(20'000);
            simPanel_Press("left");
            EXPECT_TRUE(simPanel_WaitFor("Base / End")) << simPanel_Text();
            sim_RunFor(500);
            simPanel_Press("left");
            sim_RunUntil(28'000);
            EXPECT_FALSE(callMgr_HasCall()) << "he has left, and stays away";
            radio.listen(4000);
        };
        sim_TrunkedFleet(at.system, {colleague, needsHelp(15'000, 30'000)});
    }
}

TEST(TrunkedEmergencies, InterruptWhoeverRingsWhereTheyMay) {
    const SimSite site("dmr");
    const auto colleague = [&](bool calls) {
        return [&, calls](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(10'000);
            if (calls) app.dial("dmr-unit:2002");
            sim_RunUntil(17'000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
            sim_RunUntil(20'000);
            EXPECT_TRUE(calls || simPanel_WaitFor("Call log", 5000)) << simPanel_Text();
            sim_RunUntil(26'000);
        };
    };
    sim_TrunkedFleet(SIM_DMR, {colleague(true), colleague(false), needsHelp(15'000, 18'000)},
                     letThemInterrupt);
}

// Perhaps because of it: he hears it again afterwards.
TEST(TrunkedEmergencies, DontInterruptTheCallForWhichSomebodyHasLeftThem) {
    const SimSite site("dmr");
    const auto colleague = [](bool calls) {
        return [calls](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(15'000);
            simPanel_Press("left");
            sim_RunUntil(17'000);
            if (calls) app.dial("dmr-unit:2002");
            sim_RunUntil(20'000);
            if (!calls) simPanel_Press("right");
            sim_RunUntil(22'000);
            // For longer than a call that he has left is remembered.
            if (calls) panel_Do("talk on");
            sim_RunUntil(34'000);
            if (calls) panel_Do("talk off");
            sim_RunUntil(37'000);
            EXPECT_TRUE(callMgr_HasCall() && !callMgr_IsEmergencyCall()) << simPanel_Text();
            if (calls) simPanel_Press("left");
            sim_RunUntil(41'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
        };
    };
    sim_TrunkedFleet(SIM_DMR, {colleague(true), colleague(false), needsHelp(10'000, 41'000)},
                     letThemInterrupt);
}

// Those who aren't of the group that is called would talk to nobody.
TEST(TrunkedEmergencies, LeaveNobodyAloneInTheCallThatTheyInterrupt) {
    const SimSite site("dmr");
    const auto member = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(20'000);
        app.dial("dmr-unit:2002");
        sim_RunUntil(25'300);
        panel_Do("talk on");  // as he is called away
        sim_RunUntil(26'000);
        EXPECT_EQ(simPanel_Text(), "More urgent call / Clear");
        panel_Do("talk off");
        sim_RunUntil(28'000);
        EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
    };
    const auto partner = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        EXPECT_EQ(user_Chooses("Groups/Group 103"), "Group 103 / City / Groups  Menu");
        sim_RunUntil(22'000);
        simPanel_Press("right");
        sim_RunUntil(24'500);
        EXPECT_TRUE(callMgr_HasCall()) << simPanel_Text();
        sim_RunUntil(28'000);
        EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
    };
    const auto onTelephone = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(20'000);
        radio.dial("011234");
        sim_RunUntil(28'000);
        EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
        EXPECT_TRUE(site.hasPrinted("P_CLEAR telephone")) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {member, partner, needsHelp(25'000, 28'000), onTelephone},
                     letThemInterrupt);
}

TEST(TrunkedEmergencies, InterruptWhoeverHasLeftTheFormerOneOfThatColleague) {
    const SimSite site("dmr");
    const auto leaves = [](bool calls) {
        return [calls](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(12'000);
            simPanel_Press("left");
            sim_RunUntil(14'000);
            if (calls) app.dial("dmr-unit:2002");
            sim_RunUntil(17'000);
            if (!calls) simPanel_Press("right");
            for (uint32_t ms = 20'000; ms < 90'000; ms += 8000) {
                sim_RunUntil(ms);
                if (calls) panel_Do("talk on");
                sim_RunUntil(ms + 3000);
                panel_Do("talk off");
            }
            EXPECT_TRUE(callMgr_HasCall() && !callMgr_IsEmergencyCall()) << simPanel_Text();
            sim_RunUntil(98'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << simPanel_Text();
        };
    };
    const auto colleague = [](TrunkedRadio& radio) {
        needsHelp(9000, 18'000)(radio);
        needsHelp(94'000, 98'000)(radio);
    };
    sim_TrunkedFleet(SIM_DMR, {leaves(true), leaves(false), colleague}, letThemInterrupt);
}

TEST(TrunkedEmergencies, AreNotTalkedOverByWhoeverHoldsPttAmidALongText) {
    for (const uint32_t keyMs : {10'800, 11'500}) {
        SCOPED_TRACE(keyMs);
        const SimSite site("mpt");
        const auto colleague = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(10'000);
            site.type("text 200 " + std::string(95, 'x'));
            sim_RunUntil(keyMs);
            panel_Do("talk on");
            sim_RunUntil(14'500);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << simPanel_Text();
            panel_Do("talk off");
        };
        sim_TrunkedFleet(SIM_MPT, {colleague, needsHelp(10'300, 16'000)});
    }
}

TEST(TrunkedEmergencies, AreHeardWhereASiteKeepsItsCarrierUp) {
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        panel_Do("carrier 420.4625 -70");
        app.put(INTENT);
        uint32_t waitsMs = 0, talksMs = 0;
        for (uint32_t ms = 0; ms < 30'000; ms += 100) {
            radio.listen(100);
            if (rfBlock_OnAir().keyed) talksMs += 100;
            if (talksMs == 0) waitsMs += 100;
        }
        EXPECT_LT(waitsMs, 8000u);
        EXPECT_GT(talksMs, 9000u);
        app.del(INTENT);
        radio.listen(2000);
    };
    sim_TrunkedFleet(SIM_MPT, {part});
}

// Sites do so after some seconds, whatever the call is for. Their carrier may stay up behind his
// words for a moment. Whoever has just spoken may have been answered: then somebody at the site has
// ended it.
TEST(TrunkedEmergencies, GoOnWhereTheSiteEndsACallInWhichNobodyTalks) {
    constexpr uint32_t TALKS_S = 10, SITE_WAITS_S = 20;
    const auto part = [&](TrunkedRadio& radio, const SimSite& site) {
        radio.listen((TALKS_S - 2) * 1000);
        panel_Do("carrier 420.4625 -90");
        radio.listen(4000);
        panel_Do("carrier off");
        radio.listen((SITE_WAITS_S + 3) * 1000);
        EXPECT_TRUE(emerg_IsTransmitting()) << simPanel_Text();
        radio.listen((TALKS_S - 2) * 1000);
        EXPECT_FALSE(emerg_IsTransmitting());
        site.type("clear");
        radio.listen(2000);
        EXPECT_FALSE(callMgr_HasCall() || emerg_IsActive()) << simPanel_Text();
    };
    callForHelpAtEachSite(part, [&](Personality& pages, SimSystem system) {
        pages.set(trunkEmergency_listenSeconds, system, 0, SITE_WAITS_S + 5);
    });
}

// A site may wait for as long as he listens by himself. At MPT1327 sites he learns of it behind his
// words.
TEST(TrunkedEmergencies, GoOnWhereTheSiteEndsTheirSilenceAsTheyTalkAgain) {
    constexpr uint32_t TURN_MS = 13'000, SOON_MS = 6000;
    const auto isSilent = [] { return !emerg_IsTransmitting(); };
    const auto part = [&](TrunkedRadio& radio, const SimSite& site) {
        radio.awaitUntil(emerg_IsTransmitting, SOON_MS);
        radio.awaitUntil(isSilent, TURN_MS);
        radio.awaitUntil(emerg_IsTransmitting, TURN_MS);
        site.type("clear");
        EXPECT_TRUE(radio.awaitUntil(isSilent, TURN_MS));
        EXPECT_TRUE(radio.awaitUntil(emerg_IsTransmitting, SOON_MS)) << simPanel_Text();
    };
    callForHelpAtEachSite(part);
    callForHelpAtEachSite(part, [](Personality& pages, SimSystem) {
        pages.set(dmrCalls_probe, SIM_DMR, 0, 1);  // he asks first whether the channel is free
    });
}

// The key's user wants the end, too, and not the next one.
TEST(TrunkedEmergencies, StayOverIfADispatcherEndsThemAsTheirKeyIsHeld) {
    constexpr uint32_t SOON_MS = 6000, TURN_MS = 13'000;
    const auto part = [&](TrunkedRadio& radio, const SimSite& site) {
        radio.awaitUntil(emerg_IsTransmitting, SOON_MS);
        radio.awaitUntil([] { return !emerg_IsTransmitting(); }, TURN_MS);
        sim_RunFor(1000);
        site.type("clear");
        panel_Do("key emergency down");
        radio.listen(2000);
        panel_Do("key emergency up");
        radio.listen(2000);
        EXPECT_FALSE(emerg_IsActive()) << simPanel_Text();
    };
    callForHelpAtEachSite(part);
}

// His colleagues would be called again and again, long after they have helped him.
TEST(TrunkedEmergencies, AreOverWithASingleCallInWhichNobodyTalksAnyMore) {
    constexpr uint32_t SITE_WAITS_S = 20;
    const auto part = [](TrunkedRadio& radio, const SimSite&) {
        radio.listen(5000);
        EXPECT_TRUE(emerg_IsActive() && callMgr_HasCall()) << simPanel_Text();
        radio.listen(SITE_WAITS_S * 1000);
        EXPECT_FALSE(emerg_IsActive() || callMgr_HasCall()) << simPanel_Text();
    };
    callForHelpAtEachSite(part, [](Personality& pages, SimSystem system) {
        pages.set(trunkEmergency_repeats, system, 0, 0);
    });
}

// The dispatcher has heard him, too, and may take his time.
TEST(TrunkedEmergencies, AreOverWhereTheSiteEndsACallInWhichSomebodyHasAnswered) {
    constexpr uint32_t STARTS_MS = 10'000, ANSWERED_MS = 22'000, CLEARED_MS = 29'000;
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto needsHelp = [&](TrunkedRadio&) {
            SimApplication app;
            sim_RunUntil(STARTS_MS);
            app.put(INTENT);
            sim_RunUntil(CLEARED_MS);
            EXPECT_TRUE(emerg_IsActive());
            site.type("clear");
            sim_RunUntil(CLEARED_MS + 2000);
            EXPECT_FALSE(emerg_IsActive()) << simPanel_Text();
        };
        const auto answers = [](TrunkedRadio&) {
            sim_RunUntil(ANSWERED_MS);
            simPanel_Hold("talk", 2000);
            sim_RunUntil(CLEARED_MS + 2000);
        };
        sim_TrunkedFleet(at.system, {needsHelp, answers});
    }
}

// The site's carrier stays up between two colleagues who talk one after the other.
TEST(TrunkedEmergencies, WaitForWhoeverAnswersLast) {
    const SimSite site("mpt");
    const auto callsForHelp = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        app.put(INTENT);
        sim_RunUntil(34'000);
        while (osClock_Milliseconds() < 44'000) {
            radio.listen(100);
            ASSERT_FALSE(rfBlock_OnAir().keyed) << osClock_Milliseconds();
        }
        app.del(INTENT);
        radio.listen(2000);
    };
    const auto answers = [](uint32_t fromMs, uint32_t toMs) {
        return [=](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(fromMs);
            panel_Do("key talk down");
            sim_RunUntil(toMs);
            panel_Do("key talk up");
            sim_RunUntil(47'000);
        };
    };
    sim_TrunkedFleet(SIM_MPT, {callsForHelp, answers(19'000, 31'000), answers(31'100, 45'000)});
}

TEST(TrunkedEmergencies, OfThreeAtOnceNoneIsKeptFromTalking) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        uint32_t startMs = 9000;
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(startMs);
            app.put(INTENT);
            uint32_t talksMs = 0;
            for (uint32_t ms = startMs; ms < 60'000; ms += 100) {
                radio.listen(100);
                if (callMgr_HoldFlag()) talksMs += 100;
            }
            EXPECT_GT(talksMs, 8000u);
        };
        const auto after = [&](uint32_t ms) {
            return [&, ms](TrunkedRadio& radio) {
                startMs += ms;
                part(radio);
            };
        };
        sim_TrunkedFleet(at.system, {after(0), after(300), after(600)});
    }
}

// They have called while the first one talked, at the same moment as he, or as a colleague who has
// just pressed his talk key.
TEST(TrunkedEmergencies, ThatWaitForTheSameEndBeginOneAfterTheOther) {
    const auto callsAt = [](uint32_t ms) {
        return [ms](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(ms);
            app.put(INTENT);
            sim_RunUntil(36'000);
        };
    };
    const auto talks = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(12'100);
        simPanel_Hold("talk", 2800);
    };
    const struct {
        std::vector<TrunkedPart> radios;
        const char* mustBeHeard;
    } mixtures[] = {
        {{callsAt(8000), callsAt(15'126), callsAt(10'277), callsAt(11'300)}, "2003"},
        {{callsAt(12'071), callsAt(12'163), callsAt(12'111)}, "2003"},
        {{callsAt(12'150), callsAt(12'160), talks}, "2002"},
    };
    for (size_t i = 0; i < std::size(mixtures); i++) {
        for (uint32_t seed = 1; seed <= 3; seed++) {
            SCOPED_TRACE(std::to_string(i) + ", " + std::to_string(seed));
            const SimSite site("dmr");
            sim_TrunkedFleet(SIM_DMR, mixtures[i].radios, {}, seed);
            const std::string voice = "5/2 < Voice_LC_Header ";
            EXPECT_TRUE(site.hasPrinted((voice + mixtures[i].mustBeHeard).c_str()));
            EXPECT_FALSE(site.hasPrinted("5/2 < ? collision"));
        }
    }
}

// Two who need help amid the same speech may begin at once, and hear nothing of each other.
TEST(TrunkedEmergencies, ThatBeginTogetherAreSoonHeard) {
    const auto talks = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(12'000);
        simPanel_Hold("talk", 900);
        sim_RunUntil(22'000);
    };
    for (uint32_t ms = 12'400; ms < 12'600; ms += 20) {
        SCOPED_TRACE(ms);
        const auto calls = [ms](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(ms);
            app.put(INTENT);
            sim_RunUntil(22'000);
        };
        const SimSite site("dmr");
        sim_TrunkedFleet(SIM_DMR, {calls, calls, talks}, {}, ms);
        EXPECT_TRUE(site.hasPrinted("5/2 < Voice 2001") || site.hasPrinted("5/2 < Voice 2002"));
    }
}

TEST(TrunkedEmergencies, ThatBeginInAPauseAreHeardWithoutAGap) {
    const auto listens = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(12'000);
        simPanel_Hold("talk", 900);
        for (uint32_t ms = 15'000; ms < 20'000; ms += 200) {
            sim_RunUntil(ms);
            EXPECT_NE(audioPage_Text().find("DMR"), std::string::npos) << ms;
        }
    };
    const auto calls = [](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(radio.awaitService());
        sim_RunUntil(14'000);
        app.put(INTENT);
        sim_RunUntil(20'000);
    };
    const SimSite site("dmr");
    sim_TrunkedFleet(SIM_DMR, {listens, calls});
}

// Also where the site clears the call that they had in common.
TEST(TrunkedEmergencies, OutlastThoseOfOthers) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto first = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(10'000);
            app.put(INTENT);
            sim_RunUntil(20'000);
            app.del(INTENT);
            sim_RunUntil(30'000);
            site.type("clear");
            sim_RunUntil(40'000);
        };
        const auto second = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(13'000);
            app.put(INTENT);
            sim_RunUntil(29'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << "the other has ended his own";
            sim_RunUntil(39'000);
            EXPECT_TRUE(callMgr_IsEmergencyCall()) << "the call has been cleared";
            app.del(INTENT);
            radio.listen(5000);
            EXPECT_FALSE(callMgr_HasCall());
        };
        sim_TrunkedFleet(system, {first, second});
    }
}

// Else it would end the call with the first one's.
TEST(TrunkedEmergencies, ThatBeginTogetherAreBothKnownToTheSite) {
    const SimSite site("mpt");
    const auto callsAt = [](uint32_t ms) {
        return [=](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(ms);
            app.put(INTENT);
            radio.listen(3000);
            EXPECT_TRUE(callMgr_IsEmergencyCall());
        };
    };
    sim_TrunkedFleet(SIM_MPT, {callsAt(10'000), callsAt(10'250)});
    EXPECT_TRUE(site.hasPrinted("RQE   1/200 to 1/6000"));
    EXPECT_TRUE(site.hasPrinted("RQE   1/201 to 1/6000"));
}

// He may have called for help in a call that a colleague had begun.
TEST(TrunkedEmergencies, AreFollowedByTalkThatTheirCallerHears) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto colleague = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            for (const uint32_t ms : {10'000, 22'000}) {
                sim_RunUntil(ms);
                simPanel_Hold("talk", 3000);
            }
        };
        const auto inNeed = [&](TrunkedRadio& radio) {
            needsHelp(15'000, 19'000)(radio);
            sim_RunUntil(24'000);
            EXPECT_NE(audioPage_Text().find("MHz"), std::string::npos) << simPanel_Text();
        };
        sim_TrunkedFleet(system, {inNeed, colleague});
    }
}

// A change of mode or system restarts the radio.
TEST(TrunkedEmergencies, AreNotLostToAnotherMode) {
    const struct {
        const char* name;
        void (*change)(TrunkedRadio& radio);
    } rows[] = {
        {"dialled", [](TrunkedRadio& radio) { radio.dial("*702#"); }},
        {"chosen from the menu",
         [](TrunkedRadio&) {
             pers_PostFor(REQUESTER_UI,
                          TrunkChoiceRequest{.subject = TRUNK_CHOICE_OF_SYSTEM, .value = SIM_MPT});
         }},
        {"conventional, from the menu",
         [](TrunkedRadio&) {
             pers_Post(SystemChoice{.trunked = false});
             sim_RunFor(400);
             EXPECT_EQ(simPanel_Text(), "Not during a call / Clear");
         }},
        {"by a line",
         [](TrunkedRadio&) {
             osMsg_Send(TASK_ID_PERS,
                        InputFunctionRequest{
                            .function = INPUT_FN_CONVENTIONAL, .active = true, .parameters = {1}});
         }},
        {"a place that has a channel of its own",
         [](TrunkedRadio&) {
             osMsg_Send(
                 TASK_ID_PERS,
                 ChannelActionRequest{
                     .enabled = true, .action = CHANNEL_ACTION_ENTRY, .run = true, .values = {1}});
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            radio.listen(2000);
            play("[level -140] 20000 +", radio, app, site, sites[0]);
            radio.listen(5000);
            row.change(radio);
            radio.listen(10'000);
            site.type("level -60");
            EXPECT_TRUE(radio.awaitSite(site, "emergency", 60'000)) << simPanel_Text();
        };
        sim_TrunkedFleet(SIM_DMR, {part});
    }
}

TEST(TrunkedEmergencies, APlaceWithoutTheSystemWaitsForTheirEndUnlessItIsLeft) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(options_autoZone, 0, 0, 0);
    sim_SetPlace(pages, ZONE_ACTION_KIND_CONVENTIONAL);
    pages.set(zoneDefault_kind, 0, 0, ZONE_DEFAULT_KIND_TRUNKED);
    ASSERT_TRUE(sim_WithNewRadio(pages, [] {}));
    for (const bool isLeft : {true, false}) {
        const SimEnd end = sim_Boot(~0u, [isLeft] {
            sim_StartRadio();
            sim_RunFor(10'000);
            osMsg_Send(TASK_ID_PERS, EmergencyRequest{.code = EMERGENCY_TOGGLE});
            sim_RunFor(1000);
            gnssChip_SetPlace({1, 1});
            sim_RunFor(10'000);
            if (isLeft) gnssChip_SetPlace({2, 2});
            sim_RunFor(5000);
            EXPECT_TRUE(sysman_IsInEmergency());
            osMsg_Send(TASK_ID_PERS, EmergencyRequest{.code = EMERGENCY_TOGGLE});
            sim_RunFor(10'000);
        });
        EXPECT_EQ(end, isLeft ? SIM_FINISHED : SIM_RESTARTED);
    }
}

// Whoever stands beside its user learns nothing from the radio, whatever becomes of the call.
TEST(TrunkedEmergencies, ShowNothingIfTheyAreSilent) {
    constexpr struct {
        bool isRefused, repeats, hasStatus;
    } rows[] = {
        {false, true, false}, {false, true, true}, {true, true, false}, {true, false, false}};
    for (const Sites& at : sites) {
        for (const auto [isRefused, repeats, hasStatus] : rows) {
            SCOPED_TRACE(std::string(at.site) + (isRefused ? ", refused" : "") +
                         (repeats ? "" : ", a single call") + (hasStatus ? ", with a status" : ""));
            SimSite site(at.site);
            const auto part = [&](TrunkedRadio& radio) {
                ASSERT_TRUE(radio.awaitService());
                radio.listen(8000);
                if (isRefused) site.type("answer refuse");
                site.skipPrinted();
                const std::string before = simPanel_Text();
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START_SILENT});
                for (int i = 0; i < 300; i++) {
                    if (i == 100) buttons_Talk(!isRefused);  // which needs no other call
                    if (i == 150) buttons_Talk(false);
                    if (i == 150 && isRefused) site.type("answer accept");
                    radio.listen(50);
                    ASSERT_EQ(simPanel_Text(), before) << 50 * i << " ms";
                }
                EXPECT_TRUE(callMgr_IsEmergencyCall()) << site.printed();
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
                for (int i = 0; i < 100; i++) {
                    radio.listen(50);
                    ASSERT_EQ(simPanel_Text(), before) << "afterwards, " << 50 * i << " ms";
                }
            };
            sim_TrunkedFleet(at.system, {part}, [&](Personality& pages) {
                pages.set(trunkEmergency_repeats, at.system, 0, repeats);
                if (hasStatus) {
                    pages.set(numbering_emergencyStatus, at.system, 0,
                              NUMBERING_EMERGENCY_STATUS_WITH_CALL);
                }
            });
        }
    }
}

TEST(TrunkedEmergencies, NoAnswerToASilentOneSoundsBesideItsUserWhereTheyAreQuiet) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto victim = [](TrunkedRadio& radio) {
            radio.listen(8000);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START_SILENT});
            for (uint32_t ms = 0; ms < 20'000; ms += 50) {
                radio.listen(50);
                ASSERT_EQ(audioPage_Text(), "speaker closed\n") << ms;
            }
            EXPECT_TRUE(callMgr_IsEmergencyCall());
        };
        const auto colleague = [](TrunkedRadio& radio) {
            radio.listen(21'000);  // until it is his turn to listen
            buttons_Talk(true);
            radio.listen(2000);
            EXPECT_TRUE(sim_TransmitsWithin(500)) << simPanel_Text();
            buttons_Talk(false);
            radio.listen(5000);
        };
        sim_TrunkedFleet(at.system, {victim, colleague}, [&](Personality& pages) {
            pages.set(trunkEmergency_quiet, at.system, 0, 1);
        });
    }
}

// Man-down may have called silently: then he doesn't mean to end that.
TEST(TrunkedEmergencies, AreShownOnceTheirUserCallsForHelpHimself) {
    constexpr auto toggle = [] {
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_TOGGLE});
    };
    constexpr void (*callsForHelp[])() = {
        toggle, [] { pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START}); },
        [] { osMsg_Send(TASK_ID_PERS, FunctionUseRequest{.function = 1}); },  // a control head
    };
    const auto silent = [](Personality& pages) {
        pages.set(manDown_feature, 1, 0, MAN_DOWN_FEATURE_ON);
        pages.set(manDown_action, 1, 0, MAN_DOWN_ACTION_SILENT_EMERGENCY);
        pages.set(functionKey_function, 0, 0, 1);
        pages.set(functionKey_mode, 0, 0, 2);
        pages.set(functionKey_action, 0, 0, ACTION_EMERGENCY);
    };
    for (const Sites& at : sites) {
        for (const auto& callForHelp : callsForHelp) {
            SCOPED_TRACE(testing::Message() << at.site << " " << &callForHelp - callsForHelp);
            const SimSite site(at.site);
            const auto part = [&](TrunkedRadio& radio) {
                ASSERT_TRUE(radio.awaitService());
                panel_Do("tilt 0 0 256");
                radio.listen(25'000);
                EXPECT_TRUE(callMgr_IsEmergencyCall());
                EXPECT_FALSE(simPanel_Text().starts_with("Emergency"));
                callForHelp();
                radio.listen(2000);
                EXPECT_TRUE(callMgr_IsEmergencyCall());
                EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
                toggle();
                radio.listen(2000);
                EXPECT_FALSE(callMgr_IsEmergencyCall());
            };
            sim_TrunkedFleet(at.system, {part}, silent);
        }
    }
}

// Man-down has called silently amid a call, which takes a moment to end.
TEST(TrunkedEmergencies, AreShownAsTheyBeginAlsoIfTheirUserPressesTwiceBefore) {
    for (const Sites& at : sites) {
        SCOPED_TRACE(at.site);
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            play("c 3000", radio, app, site, at);
            osMsg_Call<alarmMon_GoOnSilently>(TASK_ID_PERS);
            for (const EmergencyRequestCode code :
                 {EMERGENCY_START_SILENT, EMERGENCY_START, EMERGENCY_TOGGLE})
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = code});
            radio.listen(5000);
            EXPECT_TRUE(emerg_IsActive());
            EXPECT_EQ(uiState_Emergency(), UI_EMERGENCY_SHOWN);
        };
        sim_TrunkedFleet(at.system, {part});
    }
}

TEST(TrunkedEmergencies, StaySilentWhenTheRadioStartsAgain) {
    constexpr uint32_t CALLS_MS = 6000, LOSES_IGNITION_MS = 9000;
    const SimSite site("dmr");
    const auto victim = [] {
        const bool isBack = fleetUser_NowMs() > LOSES_IGNITION_MS;
        if (!isBack) {
            while (fleetUser_NowMs() < CALLS_MS) sim_RunFor(100);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START_SILENT});
            while (fleetUser_NowMs() < LOSES_IGNITION_MS) sim_RunFor(100);
            panel_Do("ignition off 3000");
        }
        for (int i = 0; i < 60; i++) {
            sim_RunFor(50);
            ASSERT_NE(simPanel_Text(), "No service / Clear");
        }
        EXPECT_TRUE(isBack && callMgr_IsEmergencyCall());
    };
    sim_Fleet({{[=] { eachStart_Run(victim); },
                [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); }}});
}

// To tell its last place the radio would stay on for longer than the ignition is off.
TEST(TrunkedEmergencies, GoOnAtOnceWhereTheRadioReportsThatItIsSwitchedOff) {
    constexpr uint32_t CALLS_MS = 6000, STARTS_MS = 9000, IS_BACK_MS = 12'500;
    const SimSite site("mpt");
    const auto victim = [=] {
        if (fleetUser_NowMs() < STARTS_MS) {
            sim_RunUntil(CALLS_MS);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunUntil(STARTS_MS);
            eachStart_GoOff("ignition off 500");
        }
        EXPECT_LT(fleetUser_NowMs(), IS_BACK_MS);
        sim_RunFor(3000);
        EXPECT_TRUE(callMgr_IsEmergencyCall());
    };
    sim_Fleet({{[=] { eachStart_Run(victim); },
                [](Personality& pages) {
                    constexpr uint32_t DISPATCHER = 8393, KEY = 1;
                    sim_PutIntoSystem(pages, SIM_MPT);
                    pages.set(dataOptions_alarmOn, SIM_MPT, 0, KEY);
                    pages.set(dataOptions_alarmUnit, SIM_MPT, 0, DISPATCHER);
                    pages.set(dataOptions_reportUnit, SIM_MPT, 0, DISPATCHER);
                    pages.set(reportTriggers_key, 0, 0, KEY);
                    pages.set(reportTriggers_switchOff, 0, 0, 1);
                }}});
}
