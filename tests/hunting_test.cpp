// A radio among MPT1327 sites: it finds one, registers, and moves on when it has to. The first site
// is on channel 5, the second on 21.
#include <gtest/gtest.h>

#include <algorithm>

#include "cp/task/stunKill.h"
#include "platform/osClock.h"
#include "settings/hunting.h"
#include "sim/air/audioPage.h"
#include "sim/air/rfPage.h"
#include "sim/board/flashCells.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"

namespace {

constexpr const char* OFF = "level -140";

bool isInServiceOn(uint16_t channel) {
    return hunt_GetState() == HUNT_IN_SERVICE && hunt_GetCurrentChannel() == channel;
}

testing::AssertionResult arrives(TrunkedRadio& radio, uint16_t channel, uint32_t mostMs = 8000) {
    const bool hasArrived = radio.awaitUntil([channel] { return isInServiceOn(channel); }, mostMs);
    radio.listen(100);  // for the trace, and the site's lines
    if (hasArrived) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "not on " << channel << "\n" << radio.trace;
}

testing::AssertionResult hasTraced(const TrunkedRadio& radio,
                                   std::initializer_list<const char*> texts) {
    size_t place = 0;
    for (const char* text : texts) {
        place = radio.trace.find(text, place);
        if (place == std::string::npos)
            return testing::AssertionFailure() << text << "?\n" << radio.trace;
    }
    return testing::AssertionSuccess();
}

size_t count(const std::string& all, const std::string& text) {
    size_t found = 0;
    for (size_t place = 0; (place = all.find(text, place)) != std::string::npos; place++) found++;
    return found;
}

// The radio is in service on the first site; the second is 10 dB weaker.
struct TwoSites {
    SimSite first{"mpt"};
    SimSite second{"mpt", 2};

    void run(const TrunkedPart& part, const PagesChange& change = {}) const {
        second.type("level -80");
        const auto fromFirst = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 5));
            radio.trace.clear();
            part(radio);
        };
        sim_TrunkedFleet(SIM_MPT, {fromFirst}, change);
    }
};

void movesByMargin(Personality& pages) {
    pages.set(huntingOptions_betterSite, SIM_MPT, 0, HUNTING_OPTIONS_BETTER_SITE_BY_MARGIN);
}

void looksInBackground(Personality& pages) {
    movesByMargin(pages);
    pages.set(huntingOptions_background, SIM_MPT, 0, 1);
    pages.set(hunting_backgroundEvery, SIM_MPT, 0, 3);
}

void mixProtocols(Personality& pages) {
    huntScene_JoinProtocols(pages);
    huntScene_SetList(pages, SIM_MPT, {5, 105});
}

}  // namespace

TEST(Hunting, ANewRadioTakesTheStrongerSiteRegistersOnceAndStays) {
    const TwoSites sites;
    sites.first.type("level -80");
    sim_TrunkedFleet(
        SIM_MPT, {[](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 21));
            EXPECT_TRUE(hasTraced(
                radio, {"PREF HUNT", "HUNT SELECTION CH=0021 RSSI=-0070",
                        "SA ChSelected_St CH=0021", "SA VSys_St", "SysOK VSys_St 123c", "SA Reg_St",
                        "REG ATTEMPT AREA=0007", "RegOK", " SVC MPT mode", "SA Svc_St"}));
            EXPECT_NE(rfPage_Text().find("420.2625"), std::string::npos) << rfPage_Text();
            radio.trace.clear();
            radio.listen(sim_Times(15'000));
            EXPECT_EQ(count(radio.trace, "SA "), 0u) << radio.trace;
        }});
    EXPECT_EQ(sites.second.timesPrinted("8106 4454 0000 D517"), 1u);
    EXPECT_EQ(sites.first.timesPrinted("<"), 0u);
}

TEST(Hunting, ItLeavesASiteThatIsNoLongerOfUse) {
    for (const char* line : {"level -120", "errors 60", OFF, "identity 2234"}) {
        SCOPED_TRACE(line);
        const TwoSites sites;
        sites.run([&](TrunkedRadio& radio) {
            sites.first.type(line);
            ASSERT_TRUE(arrives(radio, 21, 20'000));
            EXPECT_TRUE(hasTraced(radio, {"NO SVC MPT mode", "REG ATTEMPT", " SVC MPT mode"}));
        });
        EXPECT_TRUE(sites.second.hasPrinted("1/200 is registered"));
        EXPECT_EQ(sites.first.timesPrinted("< RQR"), 1u);
    }
}

TEST(Hunting, ItRegistersOnlyWhereItMayBe) {
    const auto allows = [](uint32_t kind, uint32_t value) -> PagesChange {
        return [=](Personality& pages) {
            pages.set(mptAllowed_system, 0, 0, SIM_MPT);
            pages.set(mptAllowed_kind, 0, 0, kind);
            pages.set(mptAllowed_value, 0, 0, value);
        };
    };
    const struct {
        const char* name;
        PagesChange change;
        uint16_t channel;  // 0: it finds none
    } rows[] = {
        {"the site of the second", allows(MPT_ALLOWED_KIND_SITE, 0x7), 21},
        {"its area", allows(MPT_ALLOWED_KIND_AREA, 0x7), 21},
        {"neither", allows(MPT_ALLOWED_KIND_SITE, 0xF), 0},
        {"another network", [](Personality& pages) { pages.set(mptNetwork_network, 0, 0, 37); }, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const SimSite first("mpt"), second("mpt", 2);
        second.type("level -80");
        sim_TrunkedFleet(SIM_MPT, {[&](TrunkedRadio& radio) {
                             if (row.channel != 0) {
                                 EXPECT_TRUE(arrives(radio, row.channel, 20'000));
                             } else {
                                 radio.listen(20'000);
                             }
                         }},
                         row.change);
        EXPECT_EQ(first.timesPrinted("<"), 0u);
        EXPECT_EQ(second.hasPrinted("1/200 is registered"), row.channel != 0);
    }
}

TEST(Hunting, ItSendsNothingToAForeignSystemAndObeysNoneOfItsOrders) {
    constexpr const char* orders[] = {"stun 200",   "call 200",       "serial 200",
                                      "reregister", "text 200 Hello", "status 200 5"};
    const SimSite site("mpt");
    sim_TrunkedFleet(SIM_MPT, {[&](TrunkedRadio& radio) {
                         ASSERT_TRUE(arrives(radio, 5));
                         site.type("identity 2234");
                         radio.listen(500);
                         radio.dial("41");
                         for (int n = 0; n < 12; n++) {  // longer than it takes to leave
                             site.type(orders[n % std::size(orders)]);
                             radio.listen(500);
                         }
                         radio.listen(9000);
                         EXPECT_TRUE(hasTraced(radio, {"NO SVC MPT mode", "COMP HUNT CH=0006"}));
                         EXPECT_FALSE(hunt_IsInService());
                         EXPECT_FALSE(radioSvc_IsStunnedOrKilled());
                     }});
    EXPECT_EQ(site.timesPrinted(" < "), 1u) << site.printed();
}

TEST(Hunting, ASiteThatRefusesOrIgnoresItIsGivenUpForAWeakerOne) {
    for (const auto& [line, requests] : {std::pair{"answer refuse", 1u}, {"answer ignore", 4u}}) {
        SCOPED_TRACE(line);
        const TwoSites sites;
        sites.first.type(line);
        sites.second.type("level -80");
        sim_TrunkedFleet(SIM_MPT, {[](TrunkedRadio& radio) {
                             ASSERT_TRUE(arrives(radio, 21, 40'000));
                             EXPECT_TRUE(hasTraced(radio, {"RegNG", "HUNT SELECTION CH=0021"}));
                         }});
        EXPECT_EQ(sites.first.timesPrinted("< RQR"), requests);
    }
}

TEST(Hunting, TheOnlySiteIsNotAskedAgainAndAgainOnceItHasRefused) {
    const SimSite site("mpt");
    site.type("answer refuse");
    sim_TrunkedFleet(SIM_MPT, {[](TrunkedRadio& radio) { radio.listen(60'000); }});
    EXPECT_EQ(site.timesPrinted("< RQR"), 1u);
}

TEST(Hunting, ItFollowsAMoveAndBeginsThereAfterARestart) {
    const SimSite site("mpt");
    sim_TrunkedRadioTwice(
        SIM_MPT,
        [&](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 5));
            site.type("move 40");
            EXPECT_TRUE(arrives(radio, 40, 2000));
        },
        [&] { site.type("move 40"); },
        [](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 40, 1000));
            EXPECT_TRUE(hasTraced(radio, {"SING CH HUNT CH=0040"}));
            EXPECT_EQ(count(radio.trace, " HUNT"), 1u) << radio.trace;
        });
    EXPECT_EQ(site.timesPrinted("< RQR"), 2u);  // at each start, and not for the move
}

TEST(Hunting, TheSiteThatItsUserHasChosenIsHeldUntilHeLetsGo) {
    const TwoSites sites;
    const auto choose = [&](TrunkedRadio& radio) {
        radio.dial("*50*21");
        ASSERT_TRUE(arrives(radio, 21, 3000));  // the weaker one
        sites.second.type(OFF);
        radio.listen(15'000);
        EXPECT_TRUE(simPanel_WaitFor("No service"));
        EXPECT_EQ(hunt_GetCurrentChannel(), 21);
        sites.second.type("level -80");
        ASSERT_TRUE(arrives(radio, 21, 6000));
        radio.dial("#50#");
        EXPECT_TRUE(arrives(radio, 5));
        EXPECT_TRUE(hasTraced(radio, {"SITE HUNT CH=0021", "SITE HUNT END", "PREF HUNT"}));
    };
    sites.run(choose,
              [](Personality& pages) { pages.set(huntingOptions_dialCode50, SIM_MPT, 0, 1); });
}

TEST(Hunting, ItRegistersAgainWhenAsked) {
    const TwoSites sites;
    sites.run([&](TrunkedRadio& radio) {
        sites.first.type("reregister");
        radio.listen(3000);
        EXPECT_TRUE(hasTraced(radio, {"ForceReg", "RegOK", "SA Svc_St"}));
        EXPECT_TRUE(isInServiceOn(5));
    });
    EXPECT_EQ(sites.first.timesPrinted("< RQR"), 2u);
}

// Its network may want to know the serial number, or take its time.
TEST(Hunting, ItRegistersAlsoWhereItIsAskedSomethingFirst) {
    const struct {
        const char *question, *answer;
    } cases[] = {
        {"reply 8106 445F FFC8", "< SAMIS"},
        {"reply 81FF CC40 1908", "< ACK"},
        {"reply 81FF CC24 1910", "> ACKI"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.question);
        const SimSite site("mpt");
        site.type(row.question);
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitSite(site, row.answer));
            site.type("send 81FF CC20 1900");  // it is registered
            EXPECT_TRUE(arrives(radio, 5, 1000));
        };
        sim_TrunkedFleet(SIM_MPT, {part});
    }
}

TEST(Hunting, ItLooksForASiteAnewWhereItsOwnSaysSo) {
    const struct {
        std::initializer_list<const char*> lines;
        const char* trace;
        uint16_t channel;
    } cases[] = {
        {{"send 8C91 A470 0800"}, "NoActConn", 21},                        // without its network
        {{"send B091 A460 0000", "send B091 A460 0000"}, "PREF HUNT", 5},  // another channel's
        {{"send 8109 6002 84B4"}, "PREF HUNT", 5},                         // for somebody's call
        {{"send 8106 446C 0000"}, "PREF HUNT", 5},
        {{"send 81BB 846C 15A0"}, "SING CH HUNT CH=0021", 21},  // the radio's group, to 21
        {{"send 81BD 3C6C 15A0"}, nullptr, 5},                  // another one
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const TwoSites sites;
        sites.run([&](TrunkedRadio& radio) {
            for (const char* line : row.lines) sites.first.type(line);
            radio.listen(3000);
            EXPECT_TRUE(isInServiceOn(row.channel)) << radio.trace;
            if (row.trace) {
                EXPECT_TRUE(hasTraced(radio, {row.trace, " SVC MPT mode"}));
            } else {
                EXPECT_EQ(count(radio.trace, "HUNT"), 0u) << radio.trace;
            }
        });
    }
}

// The network hasn't heard of who has come meanwhile.
TEST(Hunting, ItRegistersAgainOnceItsSiteIsBackOnItsNetwork) {
    constexpr const char *CUT_OFF = "send 8C91 A470 0800", *BACK = "send 8C91 A470 0000";
    const SimSite site("mpt");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(arrives(radio, 5));
        for (const auto& [line, registrations] :
             {std::pair{CUT_OFF, 2u}, {CUT_OFF, 2u}, {BACK, 3u}, {BACK, 3u}}) {
            site.type(line);
            radio.listen(3000);
            EXPECT_TRUE(isInServiceOn(5)) << radio.trace;
            EXPECT_EQ(site.timesPrinted("< RQR"), registrations) << site.printed();
        }
    };
    sim_TrunkedFleet(SIM_MPT, {part});
}

TEST(Hunting, ItFollowsAVoteFromAWeakSiteIfItsPagesAllowIt) {
    const struct {
        bool isAllowed;
        const char* level;
        uint16_t channel;
    } cases[] = {{true, "level -105", 21}, {true, "level -95", 5}, {false, "level -105", 5}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const TwoSites sites;
        const auto vote = [&](TrunkedRadio& radio) {
            sites.first.type(row.level);
            radio.listen(2000);
            sites.first.type("vote 21");
            radio.listen(2000);
            EXPECT_TRUE(isInServiceOn(row.channel)) << radio.trace;
            EXPECT_EQ(bool(hasTraced(radio, {"VN AVGD LEVEL CH=0021 RSSI=-0080"})), row.isAllowed)
                << radio.trace;
        };
        sites.run(vote, row.isAllowed ? movesByMargin : PagesChange());
    }
}

TEST(Hunting, TheBackgroundHuntFindsABetterSiteOnceItsOwnIsWeak) {
    const TwoSites sites;
    sites.run(
        [&](TrunkedRadio& radio) {
            radio.listen(7000);
            EXPECT_TRUE(
                hasTraced(radio, {"BH SAMPLING CH=0021 RSSI=-0080", "SA ChReselected_St CH=0005"}));
            EXPECT_FALSE(sites.second.hasPrinted("<"));
            sites.first.type("level -105");
            EXPECT_TRUE(arrives(radio, 21, 30'000));
            EXPECT_EQ(count(radio.trace, "SA Huntg_St"), 0u) << radio.trace;
        },
        looksInBackground);
}

TEST(Hunting, TheComprehensiveHuntFindsASiteThatNoListNames) {
    const SimSite site("mpt");
    site.type("move 60");
    sim_TrunkedFleet(
        SIM_MPT, {[](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 60));
            EXPECT_TRUE(hasTraced(radio, {"COMP HUNT CH=0049", "PREF HUNT", "COMP HUNT CH=0050"}));
        }});
}

TEST(Hunting, AnAnnouncedNeighbourIsTriedFirstAlsoAfterARestart) {
    const TwoSites sites;
    const auto knowsOnly5 = [](Personality& pages) { huntScene_SetList(pages, SIM_MPT, {5}); };
    sim_TrunkedRadioTwice(
        SIM_MPT,
        [](TrunkedRadio& radio) {
            EXPECT_TRUE(radio.awaitTrace("ADJ SITE BCAST CH=0021", 12'000));
        },
        [] {},
        [&](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 5));
            sites.first.type(OFF);  // before it has announced anything
            radio.trace.clear();
            ASSERT_TRUE(arrives(radio, 21));
            EXPECT_TRUE(hasTraced(radio, {"ADJ HUNT CH=0021", "HUNT SELECTION CH=0021"}));
            EXPECT_EQ(count(radio.trace, "PREF HUNT") + count(radio.trace, "BCAST"), 0u)
                << radio.trace;
        },
        knowsOnly5);
}

TEST(Hunting, WithoutASiteItNeitherTransmitsNorWritesAndFindsOneThatAppears) {
    const SimSite site("mpt");
    site.type(OFF);
    const std::string air = sim_TrunkedFleet(
        SIM_MPT, {[&](TrunkedRadio& radio) {
            radio.listen(25'000);  // every radio saves something once after its start
            static unsigned flashSteps;
            flashCells_Watch([](const FlashStep&) { flashSteps++; });
            for (uint32_t ms = 0; ms < sim_Times(40'000); ms += 1000) {
                radio.listen(1000);
                radio.trace.clear();
            }
            EXPECT_EQ(flashSteps, 0u);
            EXPECT_FALSE(site.hasPrinted("<"));
            site.type("level -70");
            ASSERT_TRUE(arrives(radio, 5, 4000));
            radio.send("800100C70005");  // a status to the dispatcher: the long search is forgotten
            EXPECT_NE(radio.await("c0"), "");
        }});
    EXPECT_EQ(count(air, "C4D7"), 2u) << air;
}

// What the signalling says of it may come when the radio already tries the next channel.
TEST(Hunting, ACallThatBeginsAsTheSiteIsLostDoesNotHoldItUp) {
    for (const auto begin : {hunt_PostCall, hunt_PostPayloadCall}) {
        const SimSite site("mpt");
        sim_TrunkedFleet(SIM_MPT, {[&](TrunkedRadio& radio) {
                             ASSERT_TRUE(arrives(radio, 5));
                             site.type("level -130");
                             while (hunt_IsInService()) radio.listen(100);
                             site.type("level -70");
                             for (int call = 0; call < 20; call++) {
                                 radio.listen(30);
                                 begin();
                                 hunt_PostCallEnd(0);
                             }
                             EXPECT_TRUE(arrives(radio, 5));
                         }});
    }
}

// The next site knows nothing of the call: it is asked for again, or is over for both.
TEST(Hunting, ACallThatRingsAsItsSiteIsLostHoldsNobodyUpAtTheNextOne) {
    constexpr uint32_t LOST_MS = 17'000, ANSWERED_MS = 29'000, HEARD_MS = 33'000;
    constexpr struct {
        SimSystem system;
        const char *site, *unit;
        bool hangsUp;  // and calls his group there
    } rows[] = {{SIM_MPT, "mpt", "41", false},
                {SIM_MPT, "mpt", "41", true},
                {SIM_DMR, "dmr", "2002", true}};
    for (const auto& row : rows) {
        const std::string name = row.site + std::string(row.hangsUp ? ", hangs up" : "");
        const SimSite lost(row.site), next(row.site, 2);
        next.type(OFF);
        const auto caller = [&](TrunkedRadio& radio) {
            sim_RunUntil(LOST_MS - 2000);
            radio.dial(row.unit);
            sim_RunUntil(LOST_MS);
            lost.type(OFF);
            next.type("level -60");
            if (row.hangsUp) radio.send("86");
            sim_RunUntil(ANSWERED_MS + 2000);
            panel_Do("talk on");
            sim_RunUntil(HEARD_MS + 1000);
        };
        const auto called = [&](TrunkedRadio& radio) {
            sim_RunUntil(ANSWERED_MS);
            if (!row.hangsUp) radio.send("B202");
            sim_RunUntil(HEARD_MS);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << name;
            sim_RunUntil(HEARD_MS + 1000);
        };
        sim_TrunkedFleet(row.system, {caller, called});
    }
}

TEST(Hunting, RandomCodewordsStopNothing) {
    const TwoSites sites;
    sites.run([&](TrunkedRadio& radio) {
        for (const SimSite* site : {&sites.first, &sites.second}) site->type("random 50 200");
        for (uint32_t ms = 0; ms < sim_Times(30'000); ms += 1000) {
            radio.listen(1000);
            radio.trace.clear();
            radio.heard();
            sim_NewErrors();
        }
        for (const SimSite* site : {&sites.first, &sites.second}) site->type("random 0");
        const auto isAtRest = [] {
            return (isInServiceOn(5) || isInServiceOn(21)) && !hunt_IsInCall();
        };
        EXPECT_TRUE(radio.awaitUntil(isAtRest, 60'000)) << radio.trace;
        sim_NewErrors();
    });
}

TEST(Hunting, TenRadiosThatStartTogetherAllRegister) {
    const SimSite site("mpt");  // which fails the test for a request outside an invited slot
    const TrunkedPart part = [](TrunkedRadio& radio) { EXPECT_TRUE(arrives(radio, 5, 30'000)); };
    sim_TrunkedFleet(SIM_MPT, std::vector(10, part));
    for (int unit = 200; unit < 210; unit++) {
        EXPECT_TRUE(site.hasPrinted("1/" + std::to_string(unit) + " is registered")) << unit;
    }
}

TEST(Hunting, SwitchedOffInAnyStateItStopsItsSignallingFirst) {
    const SimSite site("mpt");
    const struct {
        HuntState state;
        HuntKind way;
    } cases[] = {{HUNT_HUNTING, HUNT_KIND_RESTART},
                 {HUNT_CHANNEL_SELECTED, HUNT_KIND_RESTART},
                 {HUNT_REGISTERS, HUNT_KIND_RESTART},
                 {HUNT_IN_SERVICE, HUNT_KIND_NONE},
                 {HUNT_BACKGROUND, HUNT_KIND_BACKGROUND}};
    for (const auto& row : cases) {
        const auto switchOff = [&row](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 5));
            hunt_PostHuntRequest(row.way);
            for (int tick = 0; tick < 200 && hunt_GetState() != row.state; tick++) sim_RunFor(0);
            ASSERT_EQ(hunt_GetState(), row.state);
            panel_Do("ignition off");
            const auto runs = [] { return hunt_GetSignallingOwner() != SIGNALLING_OWNER_NONE; };
            for (int tick = 0; tick < 400 && runs(); tick++) sim_RunFor(0);
            EXPECT_FALSE(runs()) << row.state;
        };
        sim_TrunkedFleet(SIM_MPT, {switchOff}, looksInBackground);
    }
}

TEST(Hunting, OnAMixedSystemItChangesToTheProtocolOfTheSiteThatItFinds) {
    const SimSite analog("mpt"), digital("dmr");
    digital.type(OFF);
    const auto part = [&](TrunkedRadio& radio) {
        constexpr uint16_t DIGITAL = 105 | HUNT_KEY_SLOT_1;
        ASSERT_TRUE(arrives(radio, 5));
        analog.type(OFF);
        digital.type("level -70");
        ASSERT_TRUE(arrives(radio, DIGITAL, 15'000));
        EXPECT_TRUE(hasTraced(radio, {"NO SVC MPT mode", "SA Stopped_St", " SVC DMR mode"}));
        analog.type("level -70");
        digital.type(OFF);
        EXPECT_TRUE(arrives(radio, 5, 15'000));
    };
    sim_TrunkedFleet(SIM_MPT, {part}, mixProtocols);
    EXPECT_TRUE(digital.hasPrinted("is registered"));
}

TEST(Hunting, OnAMixedSystemItFollowsAVoteInEitherProtocol) {
    const struct {
        const char *kind, *vote;
        unsigned number;
        uint16_t channel;
    } cases[] = {{"mpt", "vote 21", 2, 21}, {"dmr", "vote 105", 1, 105 | HUNT_KEY_SLOT_1}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.vote);
        const SimSite own("mpt"), other(row.kind, row.number);
        other.type("level -80");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(arrives(radio, 5));
            own.type("level -105");
            radio.listen(2000);
            for (int votes = 0; votes < 2; votes++) {  // each one tries one of the protocols
                own.type(row.vote);
                radio.listen(3000);
            }
            EXPECT_TRUE(isInServiceOn(row.channel)) << radio.trace;
        };
        sim_TrunkedFleet(SIM_MPT, {part}, [](Personality& pages) {
            mixProtocols(pages);
            movesByMargin(pages);
        });
    }
}

TEST(Hunting, OnAMixedSystemACallForHelpGoesOverToTheOtherProtocol) {
    const SimSite analog("mpt"), digital("dmr");
    digital.type(OFF);
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        ASSERT_TRUE(arrives(radio, 5));
        app.put("emergency/v0/intent");
        ASSERT_TRUE(radio.awaitSite(analog, "special"));
        analog.type(OFF);
        digital.type("level -70");
        EXPECT_TRUE(radio.awaitSite(digital, "emergency", 20'000));
        app.del("emergency/v0/intent");
        radio.listen(2000);
    };
    sim_TrunkedFleet(SIM_MPT, {part}, mixProtocols);
}

TEST(Hunting, OnAMixedSystemATextThatWaitsForServiceGoesOutInEitherProtocol) {
    const SimSite analog("mpt"), digital("dmr");
    digital.type(OFF);
    const auto part = [&](TrunkedRadio& radio) {
        SimApplication app;
        const auto isSentAt = [&](const SimSite& site) {
            radio.listen(15'000);
            app.sendText("mpt-1343:41", "Hello");
            radio.listen(2000);
            site.type("level -70");
            return radio.awaitSite(site, "message", 20'000);
        };
        ASSERT_TRUE(arrives(radio, 5));
        analog.type(OFF);
        EXPECT_TRUE(isSentAt(digital)) << app.latestText();
        radio.listen(5000);
        digital.type(OFF);
        EXPECT_TRUE(isSentAt(analog)) << app.latestText();
    };
    sim_TrunkedFleet(SIM_MPT, {part}, mixProtocols);
}

TEST(Hunting, OnAMixedSystemACallThatEndsATextGoesOutInTheOtherProtocol) {
    const SimSite analog("mpt"), digital("dmr");
    analog.type(OFF);
    const auto part = [&](TrunkedRadio& radio) {
        constexpr uint16_t DIGITAL = 105 | HUNT_KEY_SLOT_1;
        SimApplication app;
        ASSERT_TRUE(arrives(radio, DIGITAL));
        digital.type(OFF);
        app.sendText("mpt-1343:41", "Hello");
        radio.listen(3000);
        analog.type("level -70");
        panel_Do("talk on");
        EXPECT_TRUE(radio.awaitSite(analog, "1/200 to 1/6000 on 37", 20'000));
        panel_Do("talk off");
        radio.listen(2000);
    };
    sim_TrunkedFleet(SIM_MPT, {part}, mixProtocols);
}
