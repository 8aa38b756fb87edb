// Trunked radios on a site, worked by their keys.
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "settings/screens.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSite.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callIndications.h"
#include "ui/home/homeContent.h"
#include "ui/popups/popup.h"
#include "ui/screens/screen.h"

namespace {

#define EXPECT_SHOWN(words, ...) \
    EXPECT_TRUE(simPanel_WaitFor(words __VA_OPT__(, ) __VA_ARGS__)) << simPanel_Text()

struct System {
    SimSystem system;
    const char* site;
    const char* keysOfBase;
    const char* home;
    const char* nextGroup;
    const char* alarmsBase;
    std::vector<const char*> takesAllChannels;  // for groups of others
};
const System MPT{SIM_MPT,
                 "mpt",
                 "4 1 #",
                 "Group 6000 / Country",
                 "Group 6001 / End",
                 "call 201 emergency",
                 {"call 5905", "call 5906"}};
const System DMR{SIM_DMR,
                 "dmr",
                 "2 0 0 2 #",
                 "Group 101 / City",
                 "Group 102 / End",
                 "call 2002 emergency",
                 {"call 905", "call 906", "call 907"}};

// A site, and users whose radios show their home screens there.
struct Site : SimSite {
    System system;

    explicit Site(const System& its) : SimSite(its.site), system(its) {}

    void meets(const std::vector<TrunkedPart>& users, const PagesChange& change = {}) const {
        std::vector<TrunkedPart> parts;
        for (const TrunkedPart& user : users) {
            parts.push_back([&](TrunkedRadio& radio) {
                EXPECT_TRUE(radio.awaitService());
                EXPECT_SHOWN(system.home, 10'000);
                user_Waits(3000);
                user(radio);
            });
        }
        sim_TrunkedFleet(system.system, parts, change);
    }
};

void atBothSites(const std::function<void(const Site& site)>& test) {
    for (const System& system : {MPT, DMR}) {
        SCOPED_TRACE(system.site);
        test(Site(system));
    }
}

// A site may disable such radios without proving who it is.
void obeysAnySite(Personality& pages) { pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0); }

// The button calls unit 2, until it is released.
void withCallButton(Personality& pages) {
    constexpr uint16_t EMERGENCY_LINE = 2;
    pages.set(ioLine_function, EMERGENCY_LINE, 0, INPUT_FN_CALL_KEY);
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        pages.set(trunkEmergency_keyNumber, system, system == SIM_DMR ? "2002" : "41");
        pages.set(trunkEmergency_keyClears, system, 0, 1);
    }
}

void talkFor(uint32_t ms) {
    user_Does("key talk down");
    user_Waits(ms);
    user_Does("key talk up");
}
void talk() {
    user_Does("key talk down");
    user_Waits(2000);
    EXPECT_TRUE(callMgr_HoldFlag()) << simPanel_Text();
    user_Does("key talk up");
    EXPECT_FALSE(callMgr_HoldFlag());
}
void talkTo(const char* whom) {
    SCOPED_TRACE(whom);
    user_Does("key talk down");
    EXPECT_SHOWN(whom);
    user_Waits(1000);
    EXPECT_TRUE(callMgr_HoldFlag()) << simPanel_Text();
    user_Does("key talk up");
}

// He calls Base, and his radio goes off as they talk. `afterwards` is for its further starts.
void isOffAmidCall(void (*goesOff)(), void (*afterwards)(unsigned start)) {
    atBothSites([=](const Site& site) {
        const FleetMemory<unsigned> starts;
        const auto driver = [&] {
            const unsigned start = starts.records[0]++;
            if (start != 0) return afterwards(start);
            EXPECT_SHOWN(site.system.home, 15'000);
            user_Waits(3000);
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Base / End", 8000);
            user_Waits(3000);
            goesOff();
            eachStart_AwaitEnd();
        };
        const auto base = [](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 20'000);
            user_Presses("right");
            EXPECT_SHOWN("/ End");
        };
        sim_Fleet({{[&] { eachStart_Run(driver); },
                    [&](Personality& pages) { sim_PutIntoSystem(pages, site.system.system); }},
                   sim_TrunkedRadio(site.system.system, base)});
    });
}

TrunkedPart callsBaseAndGivesUp(const Site& site) {
    return [&](TrunkedRadio&) {
        user_Presses(site.system.keysOfBase);
        EXPECT_SHOWN("Ringing / Base");
        user_Presses("left");
    };
}

// Groups without names: all but the first group are on.
void takeNamesAway(Personality& pages) {
    pages.set(directoryUse_directory, 0, 0, 0);
    for (uint16_t entry = 0; entry < 5; entry++) {
        pages.set(selection_zone, entry, 0, 0);
        pages.set(selection_unit, entry, 0, 101 + entry);
        pages.set(selection_kind, entry, 0, SELECTION_KIND_CATEGORY_B);
        pages.set(selection_category, entry, 0, 1);
        pages.set(selection_chosen, entry, 0, entry > 0);
    }
}

}  // namespace

TEST(TrunkedKeypad, AUnitIsDialledAnswersAndIsSpokenTo) {
    atBothSites([](const Site& site) {
        const auto caller = [&](TrunkedRadio&) {
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Ringing / Base");
            EXPECT_SHOWN("Base / End");
            talk();
            user_Presses("left");
            EXPECT_SHOWN("Last call / Base");
        };
        const auto called = [](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 15'000);
            user_Waits(1000);
            user_Does("knob 40");
            EXPECT_SHOWN("Volume / Answer", 500);
            user_Presses("right");
            EXPECT_SHOWN("/ End");
            EXPECT_SHOWN("Last caller", 10'000);
        };
        site.meets({caller, called});
    });
}

TEST(TrunkedKeypad, BehindACallPttCallsItsPartyThoughAnotherCallWasMissedBefore) {
    atBothSites([](const Site& site) {
        const auto base = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 15'000);
            EXPECT_SHOWN("Missed call", 10'000);
            std::string keysOfThird = site.system.keysOfBase;
            keysOfThird[keysOfThird.length() - 3]++;
            user_Presses(keysOfThird);
            EXPECT_SHOWN("/ End");
            EXPECT_SHOWN("Last call /");
        };
        const auto third = [](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 30'000);
            user_Presses("right");
            EXPECT_SHOWN("/ End");
            user_Waits(1000);
            user_Presses("left");
            EXPECT_SHOWN("Last caller");
        };
        site.meets({callsBaseAndGivesUp(site), base, third});
    });
}

TEST(TrunkedKeypad, AnOwnContactMayBeATelephone) {
    atBothSites([](const Site& site) {
        site.meets({[](TrunkedRadio&) {
            user_Chooses("My contacts");
            user_Presses("right 2 right");
            EXPECT_SHOWN("Number");
            user_Presses("0 1 1 2 3 4 5 6 7 8 right");
            EXPECT_SHOWN("My contacts / [A]", 5000);
            user_Waits(1000);
            user_Presses("right");
            user_Chooses("Call");
            EXPECT_SHOWN("A / End", 5000);
            talk();
        }});
        EXPECT_TRUE(site.hasPrinted("for telephone 1")) << site.printed();
        EXPECT_TRUE(site.hasPrinted("12345678")) << site.printed();
    });
}

TEST(TrunkedKeypad, AMissedTelephoneIsCalledThatAndCannotBeCalledBack) {
    const Site site(MPT);
    site.meets({[&](TrunkedRadio&) {
        site.type("send 8106 4443 F4A4");
        EXPECT_SHOWN("Call from / Phone");
        site.type("send 8106 444B F4A0");
        EXPECT_SHOWN("Missed call / Phone");
        EXPECT_TRUE(user_Presses("right").starts_with("Phone  1/1"));
        EXPECT_EQ(user_Presses("right"), "Options / [Delete] / Back  Select");
    }});
}

TEST(TrunkedKeypad, RightBehindAMissedCallOrOneToAllPttCallsTheGroup) {
    atBothSites([](const Site& site) {
        const auto called = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Missed call", 20'000);
            user_Presses("left");
            talk();
            EXPECT_SHOWN("Workshop / End");
            user_Presses("left");
            EXPECT_SHOWN(site.system.home, 10'000);
            site.type(site.system.system == SIM_MPT ? "call 8191" : "call all");
            EXPECT_SHOWN("System call");
            site.type("clear");
            user_Waits(1000);
            talk();
            EXPECT_SHOWN("Workshop / End");
            user_Presses("left");
        };
        site.meets({callsBaseAndGivesUp(site), called});
    });
}

// He would talk to his whole group.
TEST(TrunkedKeypad, WhoeverAnswersACallerWhoHasJustGivenUpIsHeardByNobody) {
    atBothSites([](const Site& site) {
        const auto called = [](TrunkedRadio&) {
            EXPECT_SHOWN("Call cancelled", 20'000);
            user_Does("key talk down");
            user_Waits(2000);
            EXPECT_FALSE(callMgr_HoldFlag()) << simPanel_Text();
            user_Does("key talk up");
            talk();
        };
        site.meets({callsBaseAndGivesUp(site), called});
    });
}

// He would tell the caller what he means for his group.
TEST(TrunkedKeypad, WhoeverPressesPttAsACallBeginsToRingHasntAnsweredIt) {
    atBothSites([](const Site& site) {
        for (const auto& [press, release] :
             {std::pair{"key talk down", "key talk up"}, {"line 32 1", "line 32 0"}}) {
            SCOPED_TRACE(press);
            const auto caller = [&](TrunkedRadio&) { user_Presses(site.system.keysOfBase); };
            const auto called = [&](TrunkedRadio& radio) {
                EXPECT_NE(radio.await("a4", 15'000), "");
                user_Does(press);
                user_Waits(1000);
                EXPECT_SHOWN("Reject  Answer");
                user_Does(release);
                user_Does(press);
                EXPECT_SHOWN("End  Menu");
                user_Does(release);
            };
            site.meets({caller, called});
        }
    });
}

// Also as long as the site hasn't heard that he rejects it.
TEST(TrunkedKeypad, WhoeverRejectsACallAndTalksCallsHisGroupAndNotTheCaller) {
    atBothSites([](const Site& site) {
        const struct {
            std::vector<const char*> keys;
            uint32_t laterMs;
        } ways[] = {{{"key left"}, 0}, {{"key left"}, 900}, {{"key *", "key #"}, 900}};
        for (const auto& [keys, laterMs] : ways) {
            SCOPED_TRACE(std::string(keys.back()) + " " + std::to_string(laterMs));
            const auto caller = [&](TrunkedRadio&) { user_Presses(site.system.keysOfBase); };
            const auto called = [&](TrunkedRadio&) {
                EXPECT_SHOWN("Reject  Answer", 15'000);
                user_Waits(1000);
                for (const char* key : keys) {
                    panel_Do(key);
                    user_Waits(100);
                }
                user_Waits(laterMs);
                user_Does("key talk down");
                EXPECT_SHOWN("Workshop / End", 3000);
                user_Does("key talk up");
            };
            site.meets({caller, called});
        }
    });
}

TEST(TrunkedKeypad, AMessageThatIsLostAsACallBeginsIsToldOfBehindIt) {
    const Site site(MPT);
    site.meets({[&](TrunkedRadio&) {
        user_Chooses("Statuses/Busy/Number");
        user_Presses("4 1 right");
        EXPECT_SHOWN("Not delivered", 10'000);
        site.type("call 6000");
        EXPECT_SHOWN("Workshop /", 1000);
        user_Waits(8000);
        site.type("clear");
        EXPECT_SHOWN("Not reached / Base", 8000);
        talk();  // to his group all the same
        EXPECT_SHOWN("Workshop / End");
    }});
}

TEST(TrunkedKeypad, AGroupIsNotNamedAsTheOneWhoTalksInItsCall) {
    const auto namesTalkers = [](Personality& pages) {
        pages.set(permissions_showsGroupTalkers, SIM_MPT, 0, 1);
    };
    const auto begins = [](TrunkedRadio&) {
        talk();
        EXPECT_FALSE(simPanel_WaitFor("201-5000-90", 8000));
        EXPECT_SHOWN("Workshop / End");
    };
    const auto answers = [](TrunkedRadio&) {
        EXPECT_SHOWN("Workshop /", 10'000);
        user_Waits(4000);
        talk();
        user_Waits(4000);
    };
    Site(MPT).meets({begins, answers}, namesTalkers);
}

TEST(TrunkedKeypad, AUnitWithTheNumberOfItsDmrGroupIsNamedAsItTalks) {
    const Site site(DMR);
    constexpr uint32_t NUMBER_OF_GROUP = 101;
    const auto talks = [](TrunkedRadio& radio) {
        EXPECT_TRUE(radio.awaitService());
        user_Waits(8000);
        talk();
    };
    const auto hears = [](TrunkedRadio&) { EXPECT_SHOWN("Workshop / Unit 2001", 15'000); };
    sim_Fleet({sim_TrunkedRadio(SIM_DMR, talks,
                                [](Personality& pages) {
                                    pages.set(ownUnit_unit, SIM_DMR, 0, NUMBER_OF_GROUP);
                                }),
               sim_TrunkedRadio(SIM_DMR, hears, [](Personality& pages) {
                   pages.set(permissions_showsGroupTalkers, SIM_DMR, 0, 1);
               })});
}

TEST(TrunkedKeypad, WhoeverRangAsTheRadioWasSwitchedOffIsNewsAfterwards) {
    constexpr uint32_t OFF_MS = 20'000;
    atBothSites([](const Site& site) {
        const auto called = [&] {
            if (fleetUser_NowMs() < OFF_MS) {
                EXPECT_SHOWN("Reject  Answer", OFF_MS);
                while (fleetUser_NowMs() < OFF_MS) sim_RunFor(100);
                eachStart_GoOff("ignition off 1000");
            }
            EXPECT_SHOWN("Missed call / ", 20'000);
            user_Waits(2000);
            user_Presses("left");
            EXPECT_FALSE(simPanel_WaitFor("Last caller", 2000));  // whom PTT would call
            user_Presses("f4");
            EXPECT_SHOWN("1/1 / Missed call");
        };
        const auto caller = [&](TrunkedRadio&) {
            user_Waits(OFF_MS - 5000);
            user_Presses(site.system.system == SIM_MPT ? "4 0 #" : "2 0 0 1 #");
            EXPECT_SHOWN("Ringing /");
        };
        sim_Fleet({{[&] { eachStart_Run(called); },
                    [&](Personality& pages) { sim_PutIntoSystem(pages, site.system.system); }},
                   sim_TrunkedRadio(site.system.system, caller)});
    });
}

TEST(TrunkedKeypad, WhoeverStartsHisEngineAmidACallBetweenTwoStillTalksToHisPartner) {
    isOffAmidCall([] { panel_Do("ignition off 1000"); },
                  [](unsigned) {
                      EXPECT_SHOWN("Last call / Base", 10'000);
                      user_Waits(12'000);  // he may not have noticed that he has to call again
                      user_Does("key talk down");
                      EXPECT_SHOWN("Base / Cancel", 2000);
                      user_Does("key talk up");
                  });
}

// His call is over.
TEST(TrunkedKeypad, WhoeverEndsACallBetweenTwoAndStartsHisEngineTalksToHisGroup) {
    isOffAmidCall(
        [] {
            user_Presses("left");
            EXPECT_SHOWN("Last call / Base");
            user_Waits(1000);
            panel_Do("ignition off 1000");
        },
        [](unsigned) {
            EXPECT_SHOWN("Clear  Menu", 10'000);
            EXPECT_EQ(simPanel_Text().find("Last call"), std::string::npos);
        });
}

TEST(TrunkedKeypad, WhoeverLosesHisSiteAmidACallBetweenTwoTalksToHisPartnerBehindATunnelAlone) {
    constexpr struct {
        const char* what;
        uint32_t awayMs;
        bool endsItBefore, hearsGroupBehind, isForPartner;
    } outages[] = {
        {"tunnel", 60'000, false, false, true},
        {"cellar", 600'000, false, false, false},
        {"ended", 60'000, true, false, false},
        {"group talks", 60'000, false, true, false},
    };
    for (const auto& outage : outages) {
        SCOPED_TRACE(outage.what);
        atBothSites([&](const Site& site) {
            const auto driver = [&](TrunkedRadio&) {
                user_Presses(site.system.keysOfBase);
                EXPECT_SHOWN("Base / End", 8000);
                user_Waits(3000);
                if (outage.endsItBefore) user_Presses("left");
                site.type("level -140");
                user_Waits(outage.awayMs);
                site.type("level -60");
                user_Waits(15'000);
                const bool isOffered = simPanel_Text().starts_with("Last call / Base");
                EXPECT_EQ(isOffered, outage.isForPartner) << simPanel_Text();
            };
            const auto base = [](TrunkedRadio&) {
                EXPECT_SHOWN("Reject  Answer", 20'000);
                user_Presses("right");
                EXPECT_SHOWN("/ End");
            };
            const auto colleague = [&](TrunkedRadio&) {
                if (!outage.hearsGroupBehind) return;
                EXPECT_SHOWN("No service", 30'000);
                EXPECT_SHOWN(site.system.home, 90'000);
                user_Waits(2000);
                talk();
                user_Presses("left");
            };
            site.meets({driver, base, colleague},
                       [&](Personality& pages) { pages.set(trunkedHome_holdSeconds, 0, 0, 10); });
        });
    }
}

// PTT calls nobody else there.
TEST(TrunkedKeypad, WhereTheHomeScreenIsTheLastCallThatOutlastsCallsOfOthersAndTheNight) {
    atBothSites([](const Site& site) {
        const FleetMemory<unsigned> starts;
        const auto driver = [&] {
            if (starts.records[0]++ == 0) {
                EXPECT_TRUE(simPanel_WaitFor("Groups  Menu", 15'000));
                user_Waits(3000);
                user_Presses(site.system.keysOfBase);
                EXPECT_SHOWN("Base / End", 8000);
                user_Waits(1000);
                user_Presses("left");
                EXPECT_SHOWN("Reject  Answer", 20'000);
                user_Presses("right");
                EXPECT_SHOWN("/ End");
                user_Waits(1000);
                user_Presses("left");
                user_Waits(10'000);
                EXPECT_EQ(simPanel_Text(), "Last call / Base / Groups  Menu");
                eachStart_GoOff("ignition off 15000");
            }
            EXPECT_SHOWN("Last call / Base / Groups  Menu", 20'000);
        };
        const auto base = [](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 30'000);
            user_Presses("right");
            EXPECT_SHOWN("Last caller", 10'000);
            user_Waits(2000);
            user_Presses("talk");
            user_Waits(30'000);
        };
        const auto change = [&](Personality& pages) {
            sim_PutIntoSystem(pages, site.system.system);
            pages.set(trunkedHome_style, 0, 0, HOME_STYLE_LAST_CALL);
        };
        sim_Fleet(
            {{[&] { eachStart_Run(driver); }, change}, sim_TrunkedRadio(site.system.system, base)});
    });
}

TEST(TrunkedKeypad, WhoeverWasSwitchedOffAmidACallTalksToHisGroupBehindTheNextEngineStart) {
    isOffAmidCall([] { panel_Do("ignition off 15000"); },
                  [](unsigned start) {
                      EXPECT_SHOWN("Clear  Menu", 10'000);
                      EXPECT_EQ(simPanel_Text().find("Last call"), std::string::npos) << start;
                      if (start != 1) return;
                      eachStart_GoOff("ignition off 1000");
                  });
}

TEST(TrunkedKeypad, WhoeverWentToHisChannelsAmidACallTalksToHisGroupWhenHeIsBackInTheSystem) {
    isOffAmidCall(
        [] {
            user_Chooses("Settings/Conventional mode");
            user_Presses("right");
        },
        [](unsigned start) {
            if (start == 1) {
                user_Waits(5000);
                user_Chooses("Settings/Trunked mode");
                user_Presses("right");
                eachStart_AwaitEnd();
            }
            EXPECT_SHOWN("Clear  Menu", 10'000);
            EXPECT_EQ(simPanel_Text().find("Last call"), std::string::npos);
        });
}

TEST(TrunkedKeypad, ATextThatStandsBehindAnEngineStartHidesNoLastCallerForLong) {
    atBothSites([](const Site& site) {
        const bool isMpt = site.system.system == SIM_MPT;
        const FleetMemory<bool> hasStarted;
        const auto driver = [&] {
            if (!std::exchange(hasStarted.records[0], true)) {
                EXPECT_SHOWN(site.system.home, 15'000);
                site.type(isMpt ? "text 200 Hello" : "text 2001 Hello");
                EXPECT_SHOWN("Reject  Answer", 20'000);
                user_Presses("right");
                EXPECT_SHOWN("Base / End");
                eachStart_GoOff("ignition off 1000");
            }
            EXPECT_SHOWN("Hello", 10'000);
            EXPECT_FALSE(simPanel_WaitFor("Unit 200", 8000));
            user_Presses("left");
            EXPECT_FALSE(simPanel_WaitFor("Last caller", 2000));  // whom PTT would call
        };
        const auto base = [=](TrunkedRadio&) {
            user_Waits(15'000);
            user_Presses(isMpt ? "4 0 #" : "2 0 0 1 #");
            user_Waits(5000);
        };
        sim_Fleet({{[&] { eachStart_Run(driver); },
                    [&](Personality& pages) { sim_PutIntoSystem(pages, site.system.system); }},
                   sim_TrunkedRadio(site.system.system, base)});
    });
}

TEST(TrunkedKeypad, AStatusThatAnEngineStartHasEndedIsNotShownAsSent) {
    atBothSites([](const Site& site) {
        const FleetMemory<bool> hasStarted;
        const auto driver = [&] {
            if (!std::exchange(hasStarted.records[0], true)) {
                EXPECT_SHOWN(site.system.home, 15'000);
                user_Chooses("Contacts/Base/Send status/On site");
                EXPECT_SHOWN("Sending status / Base / Cancel");
                eachStart_GoOff("ignition off 1000");
            }
            EXPECT_FALSE(simPanel_WaitFor("Status sent", 8000));  // Base is switched off
        };
        sim_Fleet({{[&] { eachStart_Run(driver); },
                    [&](Personality& pages) { sim_PutIntoSystem(pages, site.system.system); }}});
    });
}

// Choosing ends his call, but he didn't want to leave that one.
TEST(TrunkedKeypad, WhoeverTouchesAScrollKeyAmidHisGroupsCallHearsItAgainOnceHeIsBack) {
    atBothSites([](const Site& site) {
        const auto talker = [](TrunkedRadio&) { talkFor(12'000); };
        const auto member = [&](TrunkedRadio&) {
            EXPECT_SHOWN("/ End");
            user_Waits(2000);
            user_Presses("down");
            EXPECT_SHOWN(std::string(site.system.nextGroup).substr(0, 10), 2000);
            user_Waits(1500);
            user_Presses("up");
            EXPECT_SHOWN(site.system.home, 2000);
            user_Waits(2000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
        };
        site.meets({talker, member});
    });
}

TEST(TrunkedKeypad, WhoeverIsCalledInAnotherGroupAtADmrSiteStillComesBackToHisOwnCall) {
    const Site site(DMR);
    const auto talker = [](TrunkedRadio&) {
        user_Waits(10'000);
        talkFor(25'000);
    };
    const auto member = [&](TrunkedRadio&) {
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        EXPECT_SHOWN("/ End", 15'000);
        user_Waits(1000);
        user_Presses("down");
        user_Waits(1000);
        site.type("call 102");
        EXPECT_SHOWN("/ End");
        user_Waits(12'000);
        user_Presses("up");
        user_Waits(3000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
    };
    site.meets({talker, member});
}

// Its call was granted while somebody rang, and was over before his own one.
TEST(TrunkedKeypad, WhoeverNoLongerScansAGroupAtADmrSiteIsNotLedIntoItsCalls) {
    const Site site(DMR);
    site.meets({[&](TrunkedRadio&) {
        site.type("call 2001");
        EXPECT_SHOWN("Reject  Answer");
        site.type("call 102");
        user_Waits(500);
        user_Presses("right");
        talkFor(18'000);
        talkFor(18'000);
        site.type("clear");
        user_Waits(2000);
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        EXPECT_SHOWN(site.system.home, 10'000);
        site.type("call 102");
        talkFor(2000);
        user_Presses("left");
        user_Waits(3000);
        EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
    }});
}

TEST(TrunkedKeypad, WhoeverChoosesAGroupAtADmrSiteAmidItsCallHearsIt) {
    for (const char* habit : {"habit frequencies off", "habit frequencies on"}) {
        SCOPED_TRACE(habit);
        const Site site(DMR);
        site.type(habit);
        const auto talker = [](TrunkedRadio&) {
            user_Waits(8000);
            talkFor(10'000);
        };
        const auto member = [&](TrunkedRadio&) {
            user_Chooses("Scan/Scanning/Off");
            user_Presses("left left left down");
            user_Waits(6000);
            site.type("call 104");
            user_Waits(3000);
            user_Presses("up");
            user_Waits(3000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
        };
        site.meets({talker, member});
    }
}

TEST(TrunkedKeypad, WhoeverLeavesAGroupAtADmrSiteAsItsCallDrawsHimInHearsItOnceHeIsBack) {
    const Site site(DMR);
    const auto talker = [](TrunkedRadio&) {
        user_Waits(8000);
        talkFor(15'000);
    };
    const auto member = [](TrunkedRadio&) {
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left down");
        user_Waits(9000);
        panel_Do("key up");
        sim_RunFor(575);  // nobody is heard yet
        panel_Do("key down");
        user_Waits(3000);
        user_Presses("up");
        user_Waits(3000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
    };
    site.meets({talker, member});
}

TEST(TrunkedKeypad, WhoeverComesBackToHisGroupAtADmrSiteIsNotKeptOnTheChannelOfACallThatIsOver) {
    const Site site(DMR);
    site.meets({[&](TrunkedRadio&) {
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        for (const char* next : {"", "call 104"}) {  // who has got the channel since
            SCOPED_TRACE(next);
            EXPECT_SHOWN(site.system.home, 10'000);
            site.type("call 101");
            EXPECT_SHOWN("/ End");
            user_Presses("down");
            user_Waits(1000);
            site.type("clear");
            site.type(next);
            user_Waits(500);
            user_Presses("up");
            user_Waits(1500);
            EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
            EXPECT_EQ(simPanel_Text().find("Last group"), std::string::npos) << simPanel_Text();
            site.type("clear");
        }
    }});
}

TEST(TrunkedKeypad, WhoeverComesBackToHisGroupAtADmrSiteIsNotAlarmedByACallForHelpThatIsOver) {
    const Site site(DMR);
    site.meets({[&](TrunkedRadio&) {
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        site.type("call 101 emergency");
        EXPECT_SHOWN("Emergency");
        user_Waits(3000);
        user_Presses("left");
        site.type("clear");
        user_Waits(1000);
        user_Presses("down");
        user_Waits(1000);
        user_Presses("up");
        for (uint32_t ms = 0; ms < 3000; ms += 100) {
            sim_RunFor(100);
            EXPECT_FALSE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
        }
    }});
}

// Its call may go on without a talker, or the channel may be that of the group he comes from.
TEST(TrunkedKeypad, WhoeverComesBackToHisGroupAtADmrSiteAndTalksAtOnceIsHeard) {
    for (const bool isTaken : {false, true}) {
        for (const uint32_t afterMs : {200, 800}) {
            SCOPED_TRACE(testing::Message() << "taken " << isTaken << ", after " << afterMs);
            const Site site(DMR);
            const auto member = [&](TrunkedRadio&) {
                user_Chooses("Scan/Scanning/Off");
                user_Presses("left left left");
                user_Waits(5000);
                user_Presses("down");
                user_Waits(7000);
                panel_Do("key up");
                sim_RunFor(afterMs);
                talkFor(5000);
            };
            const auto colleague = [&](TrunkedRadio&) {
                user_Chooses("Scan/Scanning/Off");
                user_Presses("left left left");
                user_Waits(2000);
                talkFor(5000);
                if (isTaken) site.type("clear");
                user_Waits(7000);
                EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
            };
            const auto stranger = [&](TrunkedRadio&) {
                user_Chooses("Scan/Scanning/Off");
                user_Presses("left left left down left");
                user_Waits(9000);
                if (isTaken) talkFor(10'000);
            };
            site.meets({member, colleague, stranger});
        }
    }
}

// Its site repeats no grants.
TEST(TrunkedKeypad, WhoeverComesBackToHisGroupsCallAtAnMptSiteHearsItThoughNobodyTalksAtOnce) {
    const auto talker = [](TrunkedRadio&) {
        for (int i = 0; i < 2; i++) {
            talkFor(3000);
            user_Waits(9000);
        }
    };
    const auto member = [](TrunkedRadio&) {
        EXPECT_SHOWN("/ End");
        user_Waits(3000);
        user_Presses("down");
        user_Waits(1500);
        user_Presses("up");
        EXPECT_SHOWN("/ End", 12'000);
    };
    const auto leaver = [](TrunkedRadio&) {
        EXPECT_SHOWN("/ End");
        user_Waits(3000);
        for (const char* key : {"down", "up", "down"}) {
            user_Presses(key);
            user_Waits(1500);
        }
        EXPECT_FALSE(simPanel_WaitFor("/ End", 12'000)) << simPanel_Text();
    };
    Site(MPT).meets({talker, member, leaver});
}

TEST(TrunkedKeypad, WhoeverPassesABusyGroupIsNotKeptInItsCall) {
    atBothSites([](const Site& site) {
        const bool isDmr = site.system.system == SIM_DMR;
        const char* callsNextGroup = isDmr ? "call 102" : "call 6001";
        if (isDmr) site.type("habit lateEntry on");  // each second
        site.meets({[&](TrunkedRadio&) {
            user_Chooses("Scan/Scanning/Off");
            user_Presses("left left left");
            EXPECT_SHOWN(site.system.home, 10'000);
            const auto expectOwnGroup = [&] {
                user_Waits(1500);
                EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
                EXPECT_SHOWN(site.system.home, 100);  // whom PTT calls
                site.type("clear");
                EXPECT_SHOWN(site.system.home, 10'000);
            };
            for (uint32_t ms = 0; ms < 1000; ms += 200) {
                SCOPED_TRACE(ms);
                site.type(callsNextGroup);
                user_Waits(2000 + ms);
                user_Presses("down");
                user_Waits(300);
                user_Presses("up");
                expectOwnGroup();
            }
            for (uint32_t ms = 0; ms < 400; ms += 100) {
                SCOPED_TRACE(ms);
                user_Presses("down");
                user_Waits(500);
                user_Presses("up");
                user_Waits(ms);
                site.type(callsNextGroup);
                expectOwnGroup();
            }
        }});
    });
}

TEST(TrunkedKeypad, WhoeverHangsUpWhileTheOtherOneTalksDoesNotLeaveHimAlone) {
    const auto test = [](const Site& site, bool callerTalks) {
        const auto isInCall = [](bool talks, const char* wasInCall) {
            EXPECT_SHOWN("/ End");
            user_Waits(500);
            if (talks) user_Does("key talk down");
            user_Waits(1500);
            if (!talks) user_Presses("left");
            user_Waits(1500);
            if (talks) user_Does("key talk up");
            EXPECT_SHOWN(wasInCall, 1000);
        };
        const auto caller = [&](TrunkedRadio&) {
            user_Presses(site.system.keysOfBase);
            isInCall(callerTalks, "Last call / Base");
        };
        const auto called = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 15'000);
            user_Presses("right");
            isInCall(!callerTalks, "Last caller");
        };
        site.meets({caller, called});
    };
    for (const bool callerTalks : {false, true}) {
        SCOPED_TRACE(callerTalks);
        atBothSites([&](const Site& site) { test(site, callerTalks); });
    }
}

// He who talks doesn't hear that his call is over, and would stay in the next one there.
TEST(TrunkedKeypad, NoCallBeginsWhereSomebodyTalksOnInAnEarlierOne) {
    const auto caller = [](TrunkedRadio&) {
        user_Presses(MPT.keysOfBase);
        EXPECT_SHOWN("Base / End");
        user_Waits(1500);
        user_Presses("left left");
        EXPECT_SHOWN(MPT.home);
        user_Waits(500);
        user_Does("key talk down");
        EXPECT_SHOWN("Workshop / End");
        user_Waits(3000);
        user_Does("key talk up");
    };
    const auto called = [](TrunkedRadio&) {
        EXPECT_SHOWN("Reject  Answer", 15'000);
        user_Presses("right");
        EXPECT_SHOWN("/ End");
        talkFor(4000);
        EXPECT_SHOWN("Last caller", 1000);
    };
    Site(MPT).meets({caller, called});
}

TEST(TrunkedKeypad, ADialledCallCanBeCancelled) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            site.type("answer ignore");
            user_Waits(100);
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Calling / Base / Cancel", 500);
            user_Presses("left");
            user_Does("talk on");  // the site hasn't heard of it yet
            EXPECT_SHOWN("Not during a call", 1000);
            user_Does("talk off");
            EXPECT_SHOWN("Call cancelled");
        }});
    });
}

TEST(TrunkedKeypad, ACallMadeDuringDoNotDisturbIsNotOfferedAgainWhenThatEnds) {
    const auto caller = [](TrunkedRadio&) {
        user_Presses("* 4 9 #");
        EXPECT_SHOWN("Do not disturb / Groups");
        user_Presses(MPT.keysOfBase);
        EXPECT_SHOWN("Ringing / Base");
        user_Waits(500);
        user_Presses("left");
        EXPECT_SHOWN("Do not disturb / Groups");
        user_Waits(10'000);
        user_Presses("# 4 9 #");
        EXPECT_SHOWN("off / Clear");
        user_Presses("left");
        EXPECT_SHOWN(MPT.home, 1000);  // and PTT calls the group
    };
    Site(MPT).meets({caller, [](TrunkedRadio&) { EXPECT_SHOWN("Reject  Answer", 25'000); }});
}

TEST(TrunkedKeypad, ACallIsNotOfferedAgainOnceTheNewsBehindItHaveBeenRead) {
    const Site site(MPT);
    const auto caller = [&](TrunkedRadio&) {
        site.type("status 200 2");
        EXPECT_SHOWN("Busy / Clear");
        user_Presses(MPT.keysOfBase);
        EXPECT_SHOWN("Ringing / Base");
        user_Waits(500);
        user_Presses("left");
        EXPECT_SHOWN("Busy / Clear");
        user_Waits(10'000);
        user_Presses("left");
        EXPECT_SHOWN(MPT.home, 1000);
    };
    site.meets({caller, [](TrunkedRadio&) { EXPECT_SHOWN("Reject  Answer", 25'000); }});
}

TEST(TrunkedKeypad, ACallThatNobodyAnswersHasNotBeenCancelledByItsCaller) {
    atBothSites([](const Site& site) {
        const auto caller = [&](TrunkedRadio&) {
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Ringing / Base");
            EXPECT_SHOWN("Not reached / Base", 40'000);
        };
        site.meets({caller, [](TrunkedRadio&) { EXPECT_SHOWN("Missed call", 50'000); }});
    });
}

TEST(TrunkedKeypad, WhoeverAnswersAtABusySiteReadsThatHeWaitsLikeHisCaller) {
    const auto test = [](const Site& site, bool callerGivesUp) {
        const auto caller = [&](TrunkedRadio&) {
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Ringing / Base");
            EXPECT_SHOWN("Queued / Base");
            user_Waits(1000);
            if (!callerGivesUp) {
                EXPECT_SHOWN("Base / End", 25'000);
            }
            user_Waits(500);
            user_Presses("left");
        };
        const auto called = [&](TrunkedRadio& radio) {
            EXPECT_SHOWN("Reject  Answer", 15'000);
            for (const char* call : site.system.takesAllChannels) site.type(call);
            user_Waits(1000);
            radio.send("B202");  // at his terminal: it rings no longer all the same
            EXPECT_SHOWN("Queued", 2000);
            EXPECT_EQ(audioPage_Text().find("alert"), std::string::npos) << audioPage_Text();
            if (!callerGivesUp) {
                EXPECT_SHOWN("/ End", 25'000);
            }
            EXPECT_SHOWN("Last caller", 10'000);  // and not that he has missed him
        };
        site.meets({caller, called});
    };
    for (const bool callerGivesUp : {false, true}) {
        SCOPED_TRACE(callerGivesUp);
        atBothSites([&](const Site& site) { test(site, callerGivesUp); });
    }
}

TEST(TrunkedKeypad, WhoRangUntilAnAlarmCameIsShownOnceThatIsOver) {
    atBothSites([](const Site& site) {
        const auto caller = [&](TrunkedRadio&) {
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Party busy", 15'000);
        };
        const auto called = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Reject  Answer", 15'000);
            site.type(site.system.alarmsBase);
            EXPECT_SHOWN("/ End");
            talk();
            user_Presses("left");
            EXPECT_SHOWN("Missed call");
        };
        site.meets({caller, called});
    });
}

TEST(TrunkedKeypad, AButtonThatCallsEndsItsOwnCallAlone) {
    atBothSites([](const Site& site) {
        const auto driver = [](TrunkedRadio&) {
            EXPECT_SHOWN("Workshop", 5000);
            user_Does("line 33 1");
            EXPECT_SHOWN("Not during a call");
            user_Does("line 33 0");
            user_Waits(4000);
            EXPECT_SHOWN("/ End");
            EXPECT_SHOWN("Last group", 10'000);
            user_Waits(7000);
            user_Does("line 33 1");
            EXPECT_SHOWN("/ End", 5000);
            user_Does("line 33 0");
            EXPECT_SHOWN("Last call", 2000);
        };
        const auto colleague = [](TrunkedRadio&) {
            talkFor(8000);
            user_Waits(1000);
            user_Presses("left");
            EXPECT_SHOWN("Reject  Answer", 20'000);
            user_Presses("right");
            EXPECT_SHOWN("Last caller", 10'000);
        };
        site.meets({driver, colleague}, withCallButton);
    });
}

TEST(TrunkedKeypad, ACallThatCrossesAButtonsOwnOutlastsItsRelease) {
    atBothSites([&](const Site& site) {
        const auto isCalled = [&](TrunkedRadio&) {
            int crossings = 0;
            for (uint32_t delayMs = 0; delayMs < 400; delayMs += 50) {
                site.type(site.system.system == SIM_DMR ? "call 2001" : "call 200");
                user_Waits(delayMs);
                panel_Do("line 33 1");
                user_Waits(1000);
                if (simPanel_Text().find("Reject  Answer") != std::string::npos) {
                    crossings++;
                    user_Presses("right");
                    EXPECT_SHOWN("/ End", 5000);
                    panel_Do("line 33 0");
                    user_Waits(1500);
                    EXPECT_SHOWN("/ End", 0);
                }
                panel_Do("line 33 0");
                user_Presses("left");
                user_Waits(12'000);
            }
            EXPECT_GT(crossings, 0);
        };
        site.meets({isCalled}, withCallButton);
    });
}

TEST(TrunkedKeypad, AButtonWhoseNumberDoesntExistEndsNoCall) {
    atBothSites([](const Site& site) {
        const auto user = [](TrunkedRadio&) {
            user_Does("line 33 1");
            user_Does("line 33 0");
            user_Waits(1000);
            talkFor(2000);
            user_Does("line 33 1");
            user_Does("line 33 0");
            user_Waits(4000);
            EXPECT_SHOWN("/ End", 0);
        };
        site.meets({user}, [](Personality& pages) {
            withCallButton(pages);
            for (const SimSystem system : {SIM_DMR, SIM_MPT})
                pages.set(trunkEmergency_keyNumber, system, "*999");
        });
    });
}

TEST(TrunkedKeypad, ACallGoesOnRingingWhileAButtonThatCallsIsRefused) {
    atBothSites([&](const Site& site) {
        const auto isCalled = [&](TrunkedRadio&) {
            site.type(site.system.system == SIM_DMR ? "call 2001" : "call 200");
            EXPECT_SHOWN("Call from");
            panel_Do("line 33 1");
            EXPECT_SHOWN("Not during a call");
            user_Waits(3000);
            bool rings = false;
            for (int i = 0; i < 40; i++) {
                user_Waits(100);
                rings |= audioPage_Text().find("an alert") != std::string::npos;
            }
            EXPECT_TRUE(rings);
        };
        site.meets({isCalled}, withCallButton);
    });
}

TEST(TrunkedKeypad, HandsFreeNobodyTalksOverHisGroup) {
    atBothSites([](const Site& site) {
        const auto talker = [](TrunkedRadio&) {
            talkFor(4000);
            user_Waits(4000);
        };
        const auto listener = [](TrunkedRadio&) {
            user_Waits(2000);
            user_Does("speak on");  // to his neighbour
            user_Waits(500);
            EXPECT_FALSE(callMgr_HoldFlag());
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
            user_Does("speak off");
            user_Waits(1100);
            user_Does("speak on");  // he answers a moment too soon
            user_Waits(1500);
            EXPECT_TRUE(callMgr_HoldFlag());
            user_Does("speak off");
            user_Waits(900);
            user_Does("speak on");
            user_Waits(500);
            EXPECT_TRUE(callMgr_HoldFlag());
            user_Does("speak off");
        };
        site.meets({talker, listener},
                   [](Personality& pages) { pages.set(voiceKeying_atStart, 0, 0, 1); });
    });
}

TEST(TrunkedKeypad, ACallThatIsDivertedInACircleFails) {
    const auto diverting = [](const char* keys) {
        return [keys](TrunkedRadio& radio) {
            radio.dial(keys);
            EXPECT_SHOWN("All diverted");
            user_Waits(15'000);
        };
    };
    const auto caller = [](TrunkedRadio&) {
        user_Waits(2000);
        user_Presses("4 1 #");
        EXPECT_SHOWN("Call diverted");
        EXPECT_SHOWN("Not reached / Unit 202", 10'000);
        user_Presses("9 0 #");  // which nobody has diverted
        EXPECT_FALSE(simPanel_WaitFor("Call diverted", 2000)) << simPanel_Text();
    };
    Site(MPT).meets({caller, diverting("*41*42"), diverting("*41*41")});

    const auto computer = [](TrunkedRadio&) {
        SimApplication application;
        user_Waits(2000);
        application.dial("dmr-unit:2002");
        EXPECT_SHOWN("Call diverted");
        EXPECT_SHOWN("Not reached / Unit 2003", 10'000);
        user_Waits(500);
        EXPECT_SHOWN("Not reached / Unit 2003", 0);
    };
    Site(DMR).meets({computer, diverting("*41*2003"), diverting("*41*2002")});
}

TEST(TrunkedKeypad, WhoeverPressesSendTwiceCallsOnce) {
    const Site site(DMR);
    const auto caller = [&](TrunkedRadio& radio) {
        // His call waits for the end of a message that the site has taken.
        SimApplication computer;
        site.type("answer queue");
        user_Presses("5 5");
        computer.sendText("dmr-unit:2002", "Hello");
        EXPECT_TRUE(radio.awaitSite(site, "queued"));
        for (int i = 0; i < 3; i++) {
            EXPECT_EQ(user_Presses("right"), "Dial / 55 / Clear  Send");
        }
        EXPECT_SHOWN("Calling / 55 / Cancel", 20'000);
    };
    site.meets({caller});
}

TEST(TrunkedKeypad, AStatusIsCalledSentOnceItIs) {
    const Site site(MPT);
    const auto sender = [&](TrunkedRadio&) {
        site.type("answer ignore");
        user_Chooses("Contacts/Base/Send status/On site");
        EXPECT_SHOWN("Sending status / Base / Cancel");
        user_Presses("left");
        EXPECT_FALSE(simPanel_WaitFor("Status sent", 10'000)) << simPanel_Text();
        site.type("answer accept");
        user_Chooses("Contacts/Base/Send status/On site");
        EXPECT_SHOWN("Status sent / Base", 10'000);
        user_Waits(10'000);
        site.type("answer refuse");
        user_Chooses("Contacts/Base/Send status/On site");
        EXPECT_SHOWN("Cannot be reached");
        EXPECT_SHOWN("Not reached / Base");
    };
    site.meets({sender, [](TrunkedRadio& receiver) { receiver.listen(50'000); }});
}

// Statuses, the second one, "Group", and the first of these.
TEST(TrunkedKeypad, AStatusGoesOutHoweverQuicklyItsKeysAreTyped) {
    const Site site(DMR);
    const auto sender = [&](TrunkedRadio&) {
        for (uint32_t gapMs = 70; gapMs <= 220; gapMs += 15) {
            for (const char key : std::string("rdddddddrdrrr")) {
                panel_Do(key == 'r' ? "key right" : "key down");
                sim_RunFor(gapMs);
            }
            EXPECT_SHOWN("Status sent", 5000) << ", " << gapMs;
            user_Waits(10'000);
        }
    };
    site.meets({sender});
}

TEST(TrunkedKeypad, AWishToBeCalledBackIsTakenBackAndNeverMadeAnew) {
    const struct {
        const System& system;
        uint8_t statusOfWithdrawal;
    } rows[] = {{MPT, 0}, {DMR, 31}, {DMR, 0}};  // MPT1327 has its own
    for (const auto& [system, status] : rows) {
        const Site site(system);
        const bool isPossible = system.system == SIM_MPT || status != 0;
        const auto asks = [&](TrunkedRadio&) {
            user_Presses(std::string("* 0 * ") + system.keysOfBase);
            EXPECT_SHOWN("Status sent");
            user_Waits(8000);
            user_Presses(std::string("# 0 * ") + system.keysOfBase);
            EXPECT_SHOWN(isPossible ? "Status sent" : "Not available");
            user_Waits(3000);
        };
        const auto isAsked = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Missed call", 5000);
            bool isHeard = false;
            for (int i = 0; i < 20; i++) {
                user_Waits(50);
                isHeard |= audioPage_Text().find("an alert") != std::string::npos;
            }
            EXPECT_TRUE(isHeard) << "nobody looks at the display all day";
            user_Waits(15'000);
            EXPECT_SHOWN(isPossible ? system.home : "Missed call", 0);
        };
        site.meets({asks, isAsked}, [&](Personality& pages) {
            pages.set(permissions_serviceMode, system.system, 0,
                      PERMISSIONS_SERVICE_MODE_CALL_BACKS);
            pages.set(dmrCalls_reservedStatusB, SIM_DMR, 0, status);
        });
    }
}

TEST(TrunkedKeypad, WhoeverAsksToBeCalledBackAmidACallIsToldThatItDidNotGo) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio& radio) {
            site.type(site.system.system == SIM_MPT ? "call 6000" : "call 101");
            EXPECT_SHOWN("/ End");
            radio.dial("*0*" + std::string(site.system.system == SIM_MPT ? "39" : "2000"));
            EXPECT_SHOWN("Not during a call", 1000);
        }});
    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheGroupWhateverTheDisplayTells) {
    const Site site(DMR);
    const struct {
        const char *shown, *dialled, *typed;
    } rows[] = {{"Unit 2001 / 2001 / Clear"},  // just switched on
                {"Volume"},
                {"/ Hello /", nullptr, "text 2001 Hello"},
                {"Sending status / 2000", "*0*2000"},
                {"Status sent / Clear", "*0*2000"},
                {"Status sent / 2000", "*0*2000"},
                {"Emergency / 2000", nullptr, "status 2001 126"},
                {"Do not disturb", "*49#", "status 2001 124"},  // his emergency is over
                {"All diverted / Base", "*41*2002"}};
    size_t calls = 0;
    const auto user = [&](TrunkedRadio& radio) {
        EXPECT_TRUE(radio.awaitService());
        for (const auto& row : rows) {
            if (std::string(row.shown) == "Volume") user_Does("knob 5");
            if (row.dialled) radio.dial(row.dialled);
            if (row.typed) site.type(row.typed);
            EXPECT_SHOWN(row.shown);
            panel_Do("talk on");
            EXPECT_TRUE(radio.awaitSite(site, "2001 to 101, group call", 2000, ++calls))
                << simPanel_Text();
            radio.listen(1000);
            panel_Do("talk off");
            radio.send("86");
            radio.listen(6000);
        }
    };
    sim_TrunkedFleet(site.system.system, {user});
    EXPECT_EQ(site.timesPrinted("2001 to 2000, status 0"), 3u);
}

TEST(TrunkedKeypad, OneKeyKeepsCallersAwayAndLetsThemRingAgain) {
    constexpr uint32_t KEY_DO_NOT_DISTURB = 37;
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            for (const bool rings : {false, true}) {
                osMsg_Send(TASK_ID_PERS, FunctionKeyRequest{.keyFunction = KEY_DO_NOT_DISTURB});
                user_Waits(500);
                site.type(site.system.system == SIM_MPT ? "call 200" : "call 2001");
                EXPECT_EQ(simPanel_WaitFor("Answer"), rings) << simPanel_Text();
            }
            user_Presses("left");
            user_Waits(1000);
        }});
    });
}

TEST(TrunkedKeypad, ACallToAllIsCalledThat) {
    const Site site(DMR);
    site.meets({[&](TrunkedRadio&) {
        site.type("call all");
        EXPECT_SHOWN("System call / ");
        user_Waits(1000);
    }});
}

TEST(TrunkedKeypad, ARadioThatIsDisabledInACallHasItsHomeScreenOnceItIsRevived) {
    const Site site(DMR);
    const auto talker = [&](TrunkedRadio& one) {
        user_Presses(site.system.keysOfBase);
        EXPECT_SHOWN("Base / End", 10'000);
        user_Does("talk on");
        one.listen(4000);
        user_Does("talk off");
        one.listen(25'000);
    };
    const auto disabled = [&](TrunkedRadio& two) {
        EXPECT_SHOWN("Answer", 20'000);
        user_Presses("right");
        EXPECT_SHOWN("/ End");
        two.listen(500);
        site.type("send on 5/2 9C 00 00 0D 0007D2 FFFECC");  // a stun, in the call
        EXPECT_SHOWN("disabled");
        site.type("clear");
        two.listen(8000);
        site.type("revive 2002");
        EXPECT_SHOWN("Groups  Menu", 10'000);
    };
    site.meets({talker, disabled}, obeysAnySite);
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheGroupOnTheDisplay) {
    atBothSites([](const Site& site) {
        const auto caller = [](TrunkedRadio&) {
            talk();
            user_Presses("left");
            user_Waits(1000);
        };
        const auto member = [](TrunkedRadio&) {
            EXPECT_SHOWN("Workshop", 10'000);
            EXPECT_SHOWN("Last group / Workshop", 10'000);
            user_Waits(1000);
            talk();
        };
        site.meets({caller, member});
        EXPECT_TRUE(
            site.hasPrinted(site.system.system == SIM_MPT ? "1/201 to 1/6000" : "2002 to 101"));
    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheContactOrGroupUnderTheCursor) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            user_Chooses("Contacts");
            user_Presses("down");
            user_Does("key talk down");
            EXPECT_SHOWN("Workshop / End");
            EXPECT_TRUE(callMgr_HoldFlag());
            user_Does("key talk up");
            user_Presses("left");
            EXPECT_SHOWN("Last group call");
            talk();
            user_Presses("left");
            EXPECT_SHOWN("Last group call");
            user_Presses("left");
            user_Waits(3000);

            user_Chooses("Groups");
            user_Presses("down");
            talkTo(site.system.nextGroup);
        }});
    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheGroupFromAScreenThatHasNoUseForIt) {
    atBothSites([](const Site& site) {
        for (const auto& [row, shown] : {std::pair{"My contacts", "No contacts yet"},
                                         std::pair{"Calls/Dial", "Dial / Back"}}) {
            SCOPED_TRACE(row);
            site.meets({[&](TrunkedRadio&) {
                user_Chooses(row);
                EXPECT_SHOWN(shown);
                talk();
            }});
        }
    });
}

// On his belt, say, and he doesn't look at the display.
TEST(TrunkedKeypad, TheTalkKeyCallsTheGroupBehindAKeyThatWasTouched) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            const auto triesToTalk = [] { talkFor(3000); };
            for (const char* key : {"0", "*"}) {
                user_Presses(key);
                if (*key == '0') triesToTalk();  // he is told that it is no number
                talk();
                EXPECT_SHOWN("Workshop / End");
                user_Presses("left");
                EXPECT_SHOWN(site.system.home, 10'000);
            }

            if (site.system.system != SIM_DMR) return;
            user_Presses("2 0 0 2 0 0 0");  // once that is mended, it is dialled
            triesToTalk();
            EXPECT_SHOWN("Dial / 2002000");
            user_Presses("left left left");
            triesToTalk();
            EXPECT_SHOWN("/ Base / ");
        }});
    });
}

// A press in a call mustn't count for the next one, which dials.
TEST(TrunkedKeypad, TheTalkKeyDialsANumberAlsoBehindAGroupsCall) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            for (int i = 0; i < 2; i++) talk();
            user_Presses("left");
            EXPECT_SHOWN(site.system.home, 10'000);
            user_Presses(site.system.system == SIM_DMR ? "2 0 0 2" : "4 1");
            user_Does("key talk down");
            user_Waits(700);
            EXPECT_NE(simPanel_Text(), "Not during a call / Clear");
            user_Does("key talk up");
        }});
    });
}

// The left key hangs up there: what has been typed has gone out already.
TEST(TrunkedKeypad, TheKeyThatEndsACallSaysSoAlsoUnderTheDigitsThatGoOutInIt) {
    atBothSites([](const Site& site) {
        const auto caller = [&](TrunkedRadio& radio) {
            radio.dial(site.system.system == SIM_DMR ? "2000" : "39");  // the dispatcher
            user_Waits(2000);
            user_Presses("4 1");
            EXPECT_SHOWN("41 / End", 500);
        };
        site.meets({caller},
                   [&](Personality& pages) { pages.set(callDtmf_on, site.system.system, 0, 1); });
    });
}

// He would take them for a number that the talk key calls, and talk to all of them.
TEST(TrunkedKeypad, DigitsAreNoTonesInTheCallOfAGroup) {
    atBothSites([](const Site& site) {
        const auto dials = [] {
            user_Presses("4 1");
            EXPECT_SHOWN("Workshop", 0);
        };
        const auto caller = [&](TrunkedRadio&) {
            talk();
            user_Waits(2000);
            dials();
            user_Waits(6000);
        };
        const auto member = [&](TrunkedRadio&) {
            EXPECT_SHOWN("Workshop", 10'000);
            user_Waits(5000);
            dials();
        };
        site.meets({caller, member},
                   [&](Personality& pages) { pages.set(callDtmf_on, site.system.system, 0, 1); });
    });
}

TEST(TrunkedKeypad, WhatTheUserTypesStaysWhileHisTerminalDialsTheCodeOfAGroup) {
    atBothSites([](const Site& site) {
        site.meets({[](TrunkedRadio& radio) {
            user_Presses("2 0 0");
            radio.ask("B7B62B2CFF");  // *62*2#
            EXPECT_EQ(user_Presses("1"), "Dial / 2001 / Clear  Send");
        }});
    });
}

TEST(TrunkedKeypad, ATextIsKeptThoughItsNumberIsInvalidAndTheTalkKeyIsPressedTwice) {
    atBothSites([](const Site& site) {
        site.meets({[](TrunkedRadio&) {
            user_Chooses("Texts/New text");
            user_Presses("4 right");
            user_Chooses("Send/Number");
            user_Presses("0");
            for (int times = 0; times < 2; times++) {
                talkFor(1000);
            }
            EXPECT_SHOWN("Send to number / 0 / Clear  Send");
        }});
    });
}

TEST(TrunkedKeypad, WhoeverSpeaksRightBehindSendIsNotHeardByTheGroupWhenTheNumberIsInvalid) {
    atBothSites([](const Site& site) {
        site.meets({[](TrunkedRadio&) {
            for (const char* sends : {"0 right", "hash"}) {
                EXPECT_EQ(user_Presses(sends), "Invalid number / Clear");
                user_Does("key talk down");
                user_Waits(1000);
                EXPECT_EQ(simPanel_Text(), "Invalid number / Clear");
                user_Does("key talk up");
                user_Waits(5000);
            }
        }});
    });
}

TEST(TrunkedKeypad, WhoeverMendsHisNumberUnderThePopupDoesNotCallTheGroup) {
    atBothSites([](const Site& site) {
        site.meets({[](TrunkedRadio&) {
            user_Presses("0");
            for (const char* mends : {"5", "right", "down"}) {
                talkFor(500);
                EXPECT_EQ(user_Presses(mends), "Invalid number / Clear") << mends;
            }
        }});
    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheChosenGroupUnderThePopupThatNamesIt) {
    System withZone = DMR;
    withZone.home = "City";
    const Site site(withZone);
    const auto chooses = [](TrunkedRadio&) {
        user_Chooses("Groups");
        user_Presses("down");
        talkTo(DMR.nextGroup);
        simPanel_Save("groupPopup");
    };
    site.meets({chooses},
               [](Personality& pages) { pages.set(trunkedHome_style, 0, 0, HOME_STYLE_ZONE); });
}

TEST(TrunkedKeypad, TheScrollKeysStepOnUnderThePopupThatNamesAGroup) {
    System withZone = DMR;
    withZone.home = "City";
    const auto steps = [](TrunkedRadio&) {
        user_Presses("down");
        EXPECT_SHOWN("Group 102 / Clear");
        user_Presses("down");
        EXPECT_SHOWN("Group 103 / Clear");
        user_Presses("up");
        EXPECT_SHOWN("Group 102 / Clear");
        user_Waits(3000);
        EXPECT_TRUE(user_Presses("left").starts_with("Groups / [Group 102]")) << simPanel_Text();
    };
    Site(withZone).meets(
        {steps}, [](Personality& pages) { pages.set(trunkedHome_style, 0, 0, HOME_STYLE_ZONE); });
}

TEST(TrunkedKeypad, TheTalkKeyCallsWhateverIsAnnounced) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            panel_Do("bt near Headset");
            user_Chooses("Bluetooth/Search");
            EXPECT_SHOWN("Cancel  Connect");
            user_Presses("right");
            EXPECT_SHOWN("Connected to");
            user_Presses("left left left");
            user_Waits(5000);
            for (const auto& [does, shown] : {std::pair{"knob 40", "Volume"},
                                              {"key f3", "Low power on"},
                                              {"bt away Headset", "Headset lost"}}) {
                panel_Do(does);
                EXPECT_SHOWN(shown, 1000);
                user_Does("key talk down");
                EXPECT_SHOWN("Workshop / End");
                user_Does("key talk up");
                user_Presses("left");
                user_Waits(10'000);
            }
        }});
    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsTheGroupOfAListThatAPopupCovers) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            user_Chooses("Groups");
            user_Presses("down");
            panel_Do("knob 40");
            EXPECT_SHOWN("Volume", 1000);
            talkTo(site.system.nextGroup);
        }});
    });
}

TEST(TrunkedKeypad, TheTalkKeyTalksInTheZoneThatItTakesFromAList) {
    Site(DMR).meets({[](TrunkedRadio&) {
                        user_Chooses("Zones");
                        user_Presses("down");
                        talkTo("Country");
                    }},
                    [](Personality& pages) {
                        constexpr uint16_t PAIR_IN_COUNTRY = 1;
                        pages.set(trunkZone_system, SIM_ZONE_COUNTRY, 0, SIM_DMR);
                        pages.set(trunkPair_group, PAIR_IN_COUNTRY, 0, SIM_GROUP_101);
                        pages.set(trunkPair_zone, PAIR_IN_COUNTRY, 0, SIM_ZONE_COUNTRY);
                    });
}

TEST(TrunkedKeypad, TheTalkKeyCallsAGroupOfAnotherZoneAsSoonAsItIsShown) {
    Site(DMR).meets({[](TrunkedRadio&) {
                        user_Presses("down");
                        EXPECT_SHOWN("Group 102 / City");
                        user_Waits(300);
                        talkTo("Group 102 / Country");
                    }},
                    [](Personality& pages) {
                        constexpr uint16_t PAIR_OF_102 = 1;
                        pages.set(trunkZone_system, SIM_ZONE_COUNTRY, 0, SIM_DMR);
                        pages.set(trunkPair_zone, PAIR_OF_102, 0, SIM_ZONE_COUNTRY);
                        pages.set(trunkedHome_scroll, 0, 0, TRUNKED_HOME_SCROLL_STEP_ALL);
                    });
}

TEST(TrunkedKeypad, WhereGroupsHaveNoNamesTheirListIsForLookingChoosingAndTalking) {
    System withNumbers = DMR;
    withNumbers.home = "Several groups";
    const auto looks = [](TrunkedRadio&) {
        EXPECT_TRUE(user_Presses("left").starts_with("My groups / [102]")) << simPanel_Text();
        user_Waits(5000);
        EXPECT_SHOWN("Several groups");
        user_Presses("left");
        user_Presses("down");
        user_Waits(5000);
        EXPECT_SHOWN("Group / 103");
        EXPECT_TRUE(user_Presses("left").starts_with("My groups / [103]")) << simPanel_Text();

        user_Presses("down");
        talkTo("Group / 104");
    };
    Site(withNumbers).meets({looks}, takeNamesAway);
}

TEST(TrunkedKeypad, GroupsThatTheUserMayNotSwitchAreNotSaidToBeAdded) {
    System withNumbers = DMR;
    withNumbers.home = "Several groups";
    const auto chooses = [](TrunkedRadio&) {
        user_Presses("left down right");
        EXPECT_SHOWN("This group cannot / be switched");
        user_Waits(5000);
        EXPECT_EQ(user_Chooses("My groups"), "Listen to all / groups? / No  Yes");
        EXPECT_EQ(user_Presses("right"), "Not available / Clear");
    };
    Site(withNumbers).meets({chooses}, [](Personality& pages) {
        constexpr uint16_t MY_GROUPS = 4;
        takeNamesAway(pages);
        pages.set(ownUnit_maySwitchGroups, SIM_DMR, 0, 0);
        pages.set(menuRow_screen, MY_GROUPS, 0, SCREEN_ALL_GROUPS_ON);
    });
}

TEST(TrunkedKeypad, WithoutNamesAFollowedGroupIsCalledAndWrittenTo) {
    System withNumbers = DMR;
    withNumbers.home = "Several groups";
    const Site site(withNumbers);
    const auto writes = [](TrunkedRadio&) {
        user_Chooses("My groups");
        EXPECT_EQ(user_Presses("down"), "Call a group / Workshop / [102] / 103 / 104 / Back  Call");
        user_Presses("right");
        EXPECT_SHOWN("102 / End");
        user_Waits(2000);
        user_Presses("left");
        user_Waits(8000);
        user_Chooses("Statuses");
        user_Presses("right right");
        EXPECT_EQ(user_Presses("down"), "My groups / Workshop / [102] / 103 / 104 / Back  Send");
        user_Presses("right");
        EXPECT_SHOWN("Status sent");
        user_Waits(8000);
        user_Chooses("Texts/New text");
        user_Presses("2 right right right down right");
        EXPECT_SHOWN("Text sent");
    };
    const auto reads = [](TrunkedRadio&) {
        for (const char* news : {"End  Menu", "2001 / On site", "2001 / A /"}) {
            EXPECT_SHOWN(news, 30'000);
        }
    };
    site.meets({writes, reads}, [](Personality& pages) {
        constexpr uint16_t MY_GROUPS = 4, SEND_TO_GROUP = 74;
        takeNamesAway(pages);
        pages.set(menuRow_screen, MY_GROUPS, 0, SCREEN_TRUNK_TARGETS);
        pages.set(menuRow_screen, SEND_TO_GROUP, 0, SCREEN_SEND_TO_TARGET);
    });
}

// PTT went to the group instead.
TEST(TrunkedKeypad, WhoeverLooksAtTheSignalAsHeIsCalledTalksToHisPartnerAlsoBehindTheCall) {
    atBothSites([](const Site& site) {
        const auto caller = [&](TrunkedRadio&) {
            user_Waits(7000);
            user_Presses(site.system.keysOfBase);
            EXPECT_SHOWN("Base / End", 10'000);
            user_Waits(1000);
            user_Presses("left");
        };
        const auto base = [](TrunkedRadio&) {
            user_Chooses("Radio info/Signal");
            EXPECT_SHOWN("Reject  Answer", 20'000);
            user_Waits(1000);
            user_Presses("right");
            EXPECT_SHOWN("Last caller", 10'000);
        };
        site.meets({caller, base});
    });
}

TEST(TrunkedKeypad, PrivacyIsSwitchedOffAndOnWhereADmrSystemHasIt) {
    const auto user = [](TrunkedRadio&) {
        for (const auto& [keys, says] :
             {std::pair{"up right", "Privacy off"}, {"down right", "Privacy on"}}) {
            user_Chooses("Settings/Privacy");
            user_Presses(keys);
            EXPECT_TRUE(simPanel_WaitFor(says)) << simPanel_Text();
            user_Presses("left left left");
        }
    };
    for (const ParamSystemType type : {SYSTEM_TYPE_DMR_TIER3, SYSTEM_TYPE_BOTH}) {
        SCOPED_TRACE(type);
        Site(DMR).meets({user}, [=](Personality& pages) {
            pages.set(system_type, SIM_DMR, 0, type);
            pages.set(trunkPrivacy_on, SIM_DMR, 0, 1);
        });
    }
}

// Whether that call still goes on or has ended meanwhile.
TEST(TrunkedKeypad, TheTalkKeyTalksAlsoWhereSomethingCouldntBeDoneDuringACall) {
    atBothSites([](const Site& site) {
        site.meets({[&](TrunkedRadio&) {
            for (const bool hasCall : {false, true}) {
                EXPECT_EQ(callMgr_HasCall(), hasCall);
                osMsg_Call<popup_ShowText>(TASK_ID_UIMMI_ENGINE, TEXT_NOT_DURING_CALL);
                EXPECT_SHOWN("Not during a call");
                user_Does("key talk down");
                user_Waits(1500);
                EXPECT_TRUE(callMgr_HoldFlag());
                EXPECT_FALSE(simPanel_WaitFor("Not during", 0)) << simPanel_Text();
                user_Does("key talk up");
                user_Waits(1000);
            }
        }});
    });
}

TEST(TrunkedKeypad, TheListOfGroupsTakesOneByItselfAndSignsMayStandBehindThem) {
    const auto chooses = [](TrunkedRadio&) {
        user_Chooses("Groups");
        user_Presses("down");
        EXPECT_TRUE(user_Waits(1500).starts_with("Groups")) << simPanel_Text();
        EXPECT_SHOWN("Group 102 / City");
        EXPECT_TRUE(user_Chooses("My groups").starts_with("My groups / [Group 102] / No group / "))
            << simPanel_Text();
        EXPECT_TRUE(simPanel_Shows(ICON_OVERRIDE_GROUP) && simPanel_Shows(ICON_HOME_GROUP));
        simPanel_Save("groupSigns");
    };
    Site(DMR).meets({chooses}, [](Personality& pages) {
        pages.set(trunkedHome_groupsSeconds, 0, 0, 2);
        pages.set(trunkedHome_groupMarks, 0, 0, 0);
    });
}

TEST(TrunkedKeypad, TheHomeGroupStandsBesideItsZoneAndItsMark) {
    Site(DMR).meets(
        {[](TrunkedRadio&) {
            EXPECT_TRUE(user_Chooses("My groups")
                            .starts_with("My groups / [City Group 101 home] / No group "))
                << simPanel_Text();
        }},
        [](Personality& pages) { pages.set(trunkZone_system, SIM_ZONE_COUNTRY, 0, SIM_DMR); });
}

TEST(TrunkedKeypad, AGroupIsRemovedAndATextToNobodyIsNotDelivered) {
    Site(MPT).meets({[](TrunkedRadio&) {
        user_Chooses("My groups");
        user_Presses("down down down right");
        EXPECT_EQ(user_Chooses("Remove"), "Remove Group / 6001? / No  Yes");
        EXPECT_TRUE(user_Presses("right").starts_with("My groups / [Group 6002]"))
            << simPanel_Text();
        user_Presses("left left");

        user_Chooses("Texts/New text");
        user_Presses("4 right");
        EXPECT_EQ(user_Chooses("Send/Number"), "Send to number / Back");
        EXPECT_EQ(user_Presses("9 9 9 9 9 9 right"), "Invalid number / Clear");
        EXPECT_EQ(user_Waits(4000), "Send to number / 999999 / Clear  Send");
        user_Presses("left left left left left left 4 1 right");
        EXPECT_SHOWN("Not delivered");
        user_Presses("f2");
        EXPECT_SHOWN("Scanning off");
    }});
}

TEST(TrunkedKeypad, AFleetMayLetItsUsersChangeTheirNames) {
    constexpr uint16_t MY_GROUPS = 4;
    const auto change = [](Personality& pages) {
        pages.set(menuRow_screen, MY_GROUPS, 0, SCREEN_UNIT_ALIAS);
        for (const uint16_t unit : {0, 1, 2}) pages.set(ownUnit_nameLimited, unit, 0, 1);
    };
    const auto user = [](TrunkedRadio&) {
        EXPECT_EQ(user_Chooses("My groups"), "My groups / Unit 2001 / Back  Edit");
        user_Presses("right left left left left 1");
        EXPECT_TRUE(user_Presses("right").starts_with("Menu / "));
        EXPECT_EQ(user_Chooses("My groups"), "My groups / Unit . / Back  Edit");
    };
    Site(DMR).meets({user}, change);
}

TEST(TrunkedKeypad, AFleetsMenuDecidesHowItsContactsAreCalled) {
    constexpr uint16_t MAIN_MENU = 1;
    for (const auto& [kind, heard] : {std::pair{MENU_KIND_PRIORITY, ", priority"},
                                      {MENU_KIND_BROADCAST, ", broadcast"},
                                      {MENU_KIND_EMERGENCY, ", emergency"}}) {
        const Site site(DMR);
        const auto change = [kind = kind](Personality& pages) {
            pages.set(menuRow_kind, MAIN_MENU, 0, kind);
        };
        const auto caller = [&, heard = heard](TrunkedRadio& radio) {
            user_Chooses("Contacts/Workshop");
            user_Chooses("Call");
            EXPECT_TRUE(radio.awaitSite(site, heard)) << heard;
        };
        site.meets({caller}, change);
    }
}

TEST(TrunkedKeypad, TheRadioGoesFromItsChannelsToEachSystemAndBack) {
    const auto restartsAfter = [](const std::function<void()>& step) {
        const SimEnd end = sim_Boot(~0u, [&] {
            sim_StartRadio();
            sim_RunFor(10'000);
            step();
            sim_RunFor(4000);
            ADD_FAILURE() << simPanel_Text();
        });
        EXPECT_EQ(end, SIM_RESTARTED);
    };
    sim_MakeRadio();
    restartsAfter([] {
        user_Chooses("Settings/Trunked mode");
        user_Presses("right");
    });
    EXPECT_TRUE(sim_WithSameRadio([] {  // the supply fails in between
        sim_RunFor(10'000);
        EXPECT_SHOWN("Group 101");
    }));
    restartsAfter([] {
        EXPECT_SHOWN("Group 101");
        user_Presses("* 7 0 2 #");
    });
    restartsAfter([] {
        EXPECT_SHOWN("Group 6000");
        user_Chooses("Settings/Conventional mode");
        user_Presses("right");
    });
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_SHOWN(USER_HOME); }));
}
