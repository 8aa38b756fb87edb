// A radio and DMR tier III sites: finding one, registering, challenges, stun, announcements, and
// going from one site to the other.
#include <gtest/gtest.h>

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrCall.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"

namespace {

constexpr char REGISTERS[] = "2001 registers";

void alone(const TrunkedPart& part, const PagesChange& change = {}) {
    sim_TrunkedFleet(SIM_DMR, {part}, change);
}

// On that control channel, within the time.
bool getsService(TrunkedRadio& radio, uint16_t channel, uint32_t mostMs = 20'000) {
    const auto isThere = [=] {
        return hunt_GetState() == HUNT_IN_SERVICE && hunt_GetCurrentChannelNumber() == channel;
    };
    return radio.awaitUntil(isThere, mostMs);
}

bool callsGroup(TrunkedRadio& radio, const SimSite& site) {
    const size_t grants = site.timesPrinted("TV_GRANT 2001");
    radio.listen(1000);
    radio.heard();
    radio.dial("*1*101");
    return radio.awaitSite(site, "TV_GRANT 2001", 2000, grants + 1) && radio.await("c4") != "";
}

TEST(DmrSiteService, ARadioRegistersAndLeavesWhenItIsSwitchedOff) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService(5000)) << radio.trace;
        for (const char* line : {"T 1 9f00020e0012370007d10000 RAND_REG_AUTH",
                                 "R 1 a00000c40007d1fffec6cff4 ACK", "SVC DMR mode"}) {
            EXPECT_TRUE(radio.awaitTrace(line, 0)) << line << radio.trace;
        }
        radio.listen(12'000);
        EXPECT_EQ(site.timesPrinted(REGISTERS), 1u);
        panel_Do("ignition off");
        EXPECT_TRUE(radio.awaitSite(site, "2001 deregisters", 1000));
    });
    EXPECT_TRUE(site.hasPrinted("9F 00 02 0E 00 12 37 00 07 D1 BE B1"));
}

TEST(DmrSiteService, WhateverTheFirstAnswerTheRadioEndsUpRegistered) {
    const struct {
        const char* what;
        const char* line;
        size_t requests;
        uint32_t leastMs;  // after switching on
    } cases[] = {
        {"all response bits set", "habit fullResponse on", 1, 0},
        {"an answer for another radio", "reply A0 00 00 C4 00 07 D2 FF FE C6", 2, 0},
        {"wait, and nothing more", "reply A0 00 01 C0 00 07 D1 FF FE C6", 2, 10'000},
        {"accepted, and nothing more", "reply A0 00 00 C0 00 07 D1 FF FE C6", 2, 10'000},
        {"refused", "reply A0 00 00 54 00 07 D1 FF FE C6", 2, 0},
        {"denied, which holds for a minute", "reply A0 00 00 56 00 07 D1 FF FE C6", 2, 60'000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        const SimSite site("dmr");
        site.type(row.line);
        alone([&](TrunkedRadio& radio) {
            EXPECT_FALSE(row.leastMs != 0 && radio.awaitService(row.leastMs - TRUNKED_READY_MS));
            EXPECT_TRUE(radio.awaitService()) << radio.trace;
        });
        EXPECT_EQ(site.timesPrinted(REGISTERS), row.requests) << site.printed();
    }
}

TEST(DmrSiteService, AChallengeAdmitsOnlyTheRadioWithTheRightKey) {
    const PagesChange withOwnKey = [](Personality& pages) {
        pages.set(dmrAccess_keyState, SIM_DMR, 0, DMR_ACCESS_KEY_STATE_NEW);
        for (uint8_t i = 0; i < DMR_AUTH_KEY_SIZE; i++) pages.set(dmrAccess_key, SIM_DMR, i, i);
    };
    const struct {
        const char* siteKnows;
        PagesChange change;
        bool admitted;
    } cases[] = {
        {"serial 2001 2001", {}, true},
        {"serial 2001 2002", {}, false},
        {"key 2001 000102030405060708090A0B0C0D0E0F", withOwnKey, true},
        {"serial 2001 2001", withOwnKey, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.siteKnows);
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            if (row.change) {  // as after programming
                EXPECT_TRUE(simDmr_ImportKeys());
                EXPECT_EQ(paramDb_ReadField(dmrAccess_key, SIM_DMR, 1), 0u);  // nobody can read it
                dmrTrunkCfg_Unload();
                dmrTrunkCfg_Load(SIM_DMR);
            }
            for (const char* line : {"challenge on", row.siteKnows, "reregister"}) site.type(line);
            radio.listen(3000);
            EXPECT_EQ(hunt_IsInService(), row.admitted);
        };
        alone(part, row.change);
        EXPECT_TRUE(site.hasPrinted("2001 responds")) << site.printed();
    }
}

// Nor does it obey one, though it hears its orders whenever it looks at that channel.
TEST(DmrSiteService, ItSendsNothingToAnotherNetwork) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        for (int seconds = 0; seconds < 30; seconds++) {
            site.type("stun 2001");
            radio.listen(1000);
        }
        EXPECT_FALSE(radioSvc_IsStunnedOrKilled());
    };
    alone(part, [](Personality& pages) {
        pages.set(dmrNetwork_network, 0, 0, 146);
        pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0);
    });
    EXPECT_EQ(site.timesPrinted("<"), 0u) << site.printed();
}

TEST(DmrSiteService, ASiteThatBecomesAnotherNetworksIsNoLongerObeyed) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("identity 2237");
        radio.listen(500);
        site.skipPrinted();
        radio.dial("2002");
        for (int seconds = 0; seconds < 15; seconds++) {
            site.type(seconds % 2 == 0 ? "stun 2001" : "call 2001");
            radio.listen(1000);
        }
        EXPECT_EQ(site.timesPrinted("<"), 0u) << site.printed();
        EXPECT_FALSE(radioSvc_IsStunnedOrKilled());
    };
    alone(part, [](Personality& pages) { pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0); });
}

// Its own request only ends some seconds later, as the site doesn't answer.
TEST(DmrSiteService, ARadioStunnedWhileItAsksForACallTakesNoOther) {
    for (const char* call : {"call 2001", "call 2001 emergency"}) {
        SCOPED_TRACE(call);
        SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            site.type("answer ignore");
            radio.dial("2002");
            radio.listen(500);
            site.type("stun 2001");
            ASSERT_TRUE(radio.awaitSite(site, "2001 is stunned"));
            site.type(call);
            radio.listen(1000);
            EXPECT_TRUE(site.hasPrinted("call to 2001: declined")) << site.printed();
            EXPECT_TRUE(hunt_IsOnControlChannel());
        };
        alone(part, [](Personality& pages) { pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0); });
    }
}

// Its line "transmits" would otherwise stay on until it transmits again, and so would its display.
TEST(DmrSiteService, ARadioThatLeavesRightAfterAnAnswerNoLongerTransmits) {
    SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        for (uint32_t afterMs = 0; afterMs < 200; afterMs += 20) {
            SCOPED_TRACE(afterMs);
            ASSERT_TRUE(radio.awaitService());
            radio.listen(3000);
            site.skipPrinted();
            site.type("revive 2001");
            ASSERT_TRUE(radio.awaitSite(site, "challenges the site"));
            radio.listen(afterMs);
            hunt_PostHuntRequest(HUNT_KIND_RESTART);
            site.type("level -140");
            radio.listen(1000);
            EXPECT_EQ(panel_Do("line 39").text.find('1'), std::string::npos);
            site.type("level -60");
        }
    };
    const std::string air = sim_TrunkedFleet(SIM_DMR, {part});
    EXPECT_EQ(air.find("radio 1  460.2625"), std::string::npos) << "it takes its carrier along";
}

TEST(DmrSiteService, AStunNeedsTheResponseToTheRadiosChallenge) {
    const auto setting = [](ParamField field) -> PagesChange {
        return [=](Personality& pages) { pages.set(field, SIM_DMR, 0, 0); };
    };
    const struct {
        const char* line;
        PagesChange change;
        bool challenges;
        bool stunned;
    } cases[] = {
        {"habit version 3", {}, true, true},
        {"habit version 0", {}, true, true},
        {"serial 2001 2002", {}, true, false},
        {"serial 2001 2002", setting(dmrAccess_stunChallenged), false, true},
        {"habit version 3", setting(dmrAccess_stunAccepted), false, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const SimSite site("dmr");
        site.type(row.line);
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            site.type("stun 2002");
            radio.listen(1000);
            EXPECT_FALSE(radioSvc_IsStunnedOrKilled()) << "it was for another radio";
            site.type("stun 2001");
            EXPECT_TRUE(radio.awaitSite(site, row.stunned ? "2001 is stunned" : "2001 refuses"));
            EXPECT_EQ(site.hasPrinted("challenges the site"), row.challenges);
            EXPECT_EQ(radioSvc_IsStunnedOrKilled(), row.stunned);
            if (row.stunned) {
                EXPECT_FALSE(callsGroup(radio, site));
                site.type("revive 2001");
                EXPECT_TRUE(radio.awaitSite(site, "2001 is revived"));
                radio.listen(1000);
            }
            EXPECT_TRUE(callsGroup(radio, site)) << site.printed();
        };
        alone(part, row.change);
    }
}

// The site knows the radio on the payload channel, and can't wait until the others hang up.
TEST(DmrSiteService, AStunReachesTheRadioInACall) {
    for (const bool isChallenged : {false, true}) {
        SCOPED_TRACE(isChallenged);
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            site.type("call 102");
            radio.listen(1000);
            ASSERT_EQ(dmrCall_GetPhase(), DMR_CALL_PAYLOAD);
            site.type("send on 5/2 9C 00 00 0D 0007D1 FFFECC");
            radio.listen(1000);
            EXPECT_EQ(radioSvc_IsStunnedOrKilled(), !isChallenged);
            EXPECT_EQ(site.hasPrinted("challenges the site"), isChallenged) << site.printed();
            EXPECT_EQ(dmrCall_GetPhase() == DMR_CALL_PAYLOAD, isChallenged);
            site.type("clear");
            radio.listen(1000);
        };
        alone(part, [=](Personality& pages) {
            pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, isChallenged);
        });
    }
}

TEST(DmrSiteService, NeitherAKillNorAnAnswerWithoutAQuestionDisablesTheRadio) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("send 9C 00 00 0D 00 07 D1 FF FE CF");
        EXPECT_TRUE(radio.awaitSite(site, "00 FF FE CF 00 07 D1"));
        site.type("send 9C 00 00 0D 00 07 D1 FF FE CC");
        EXPECT_TRUE(radio.awaitSite(site, "challenges the site"));
        radio.listen(1000);
        site.type("send A0 00 00 C8 00 07 D1 12 34 56");
        radio.listen(1000);
        EXPECT_EQ(site.timesPrinted("< C_ACKU"), 1u);
        EXPECT_FALSE(radioSvc_IsStunnedOrKilled());
    });
}

TEST(DmrSiteService, ItRegistersAgainWhenAllAreAskedToButNotDuringACall) {
    const SimSite site("dmr");
    site.type("habit secondSlot on");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("reregister");
        EXPECT_TRUE(radio.awaitSite(site, REGISTERS, 2000, 2));
        radio.listen(2000);

        site.type(
            "burst 5/2 3 A8 00 20 08 11 12 37 00 00 00");  // in the second timeslot, within 1 s
        EXPECT_TRUE(radio.awaitSite(site, REGISTERS, 2000, 3)) << site.printed();
        radio.listen(2000);

        site.type("send A8 00 20 0B 11 12 37 00 07 D2");  // only unit 2002
        EXPECT_FALSE(radio.awaitSite(site, REGISTERS, 3000, 4));

        site.type("reregister");
        site.type("call 101");
        radio.listen(5000);
        site.type("clear");
        EXPECT_TRUE(radio.awaitSite(site, REGISTERS, 3000, 4));
        radio.listen(3000);
        EXPECT_TRUE(callsGroup(radio, site)) << site.printed();
    });
}

// The site calls the radio alone; its user answers behind that moment.
TEST(DmrSiteService, ACallThatRingsAsTheRadioShouldRegisterAgainCanBeAnswered) {
    constexpr uint32_t HOUR_MS = 3'600'000;
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(HOUR_MS - 5000);
        site.type("call 2001");
        radio.listen(8000);
        radio.heard();
        radio.send("B202");
        EXPECT_NE(radio.await("c5"), "") << site.printed();
        EXPECT_EQ(site.timesPrinted(REGISTERS), 1u);
        site.type("clear");
        EXPECT_TRUE(radio.awaitSite(site, REGISTERS, 12'000, 2)) << site.printed();
    };
    alone(part, [](Personality& pages) { pages.set(dmrAccess_registerHours, SIM_DMR, 0, 1); });
}

// The site may have started anew.
TEST(DmrSiteService, ARadioOfWhichItsSiteKnowsNothingRegistersAgain) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(2000);
        site.type("reply A0 00 00 5A 0007D1 000065");
        EXPECT_FALSE(callsGroup(radio, site));
        EXPECT_TRUE(radio.awaitSite(site, REGISTERS, 1000, 2)) << site.printed();
        EXPECT_TRUE(callsGroup(radio, site)) << site.printed();
    });
}

TEST(DmrSiteService, AnAnnouncedTimerEndsACall) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("timers 0 0 6 0");
        radio.listen(500);
        ASSERT_TRUE(callsGroup(radio, site));
        EXPECT_FALSE(radio.awaitSite(site, "2001 disconnects", 5000));
        EXPECT_TRUE(radio.awaitSite(site, "2001 disconnects", 2000));
    });
}

TEST(DmrSiteService, ItGoesToTheOtherSiteAndComesBack) {
    const struct {
        const char* leave;
        const char* back;
    } cases[] = {
        {"level -125", "level -70"},
        {"errors 100", "errors 0"},
        {"identity 1257", "identity 1237"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.leave);
        const SimSite one("dmr"), two("dmr", 2);
        two.type("level -125");
        alone([&](TrunkedRadio& radio) {
            ASSERT_TRUE(getsService(radio, 5));
            two.type("level -70");
            one.type(row.leave);
            ASSERT_TRUE(getsService(radio, 21, 10'000)) << radio.trace;
            one.type(row.back);
            two.type("level -125");
            ASSERT_TRUE(getsService(radio, 5, 10'000)) << radio.trace;
            EXPECT_TRUE(callsGroup(radio, one));
        });
        EXPECT_EQ(one.timesPrinted(REGISTERS), 2u);
        EXPECT_EQ(two.timesPrinted(REGISTERS), 1u);
    }
}

// It tells its IP address only where it is registered.
TEST(DmrSiteService, WhatTheLostSiteHasNotAnsweredWaitsForTheRegistrationAtTheNextOne) {
    const SimSite lost("dmr"), next("dmr", 2);
    next.type("level -140");
    next.type("answer ignore");
    alone([&](TrunkedRadio& radio) {
        lost.type("reregister");
        ASSERT_TRUE(radio.awaitSite(lost, "2001 is registered", 5000, 3));
        lost.type("answer ignore");
        ASSERT_TRUE(radio.awaitSite(lost, "2001 to 4663, registration", 1000, 2));
        lost.type("level -140");
        next.type("level -70");
        ASSERT_TRUE(radio.awaitSite(next, REGISTERS, 20'000));
        radio.listen(2000);
        EXPECT_FALSE(next.hasPrinted(", registration"));
        next.type("answer accept");
        EXPECT_TRUE(radio.awaitSite(next, ", registration", 10'000));
        radio.listen(1000);
    });
}

TEST(DmrSiteService, ItKeepsItsSiteWhileEveryTenthBurstIsSpoiled) {
    const SimSite site("dmr");
    site.type("errors 10");
    alone([](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.trace.clear();
        radio.listen(30'000);
        EXPECT_FALSE(radio.awaitTrace("NO SVC", 0)) << radio.trace;
    });
}

TEST(DmrSiteService, ItFollowsAMoveWithoutRegisteringAgain) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("move 9");
        EXPECT_TRUE(getsService(radio, 9, 2000)) << radio.trace;
        EXPECT_TRUE(callsGroup(radio, site));
    });
    EXPECT_EQ(site.timesPrinted(REGISTERS), 1u);
}

TEST(DmrSiteService, ItFindsAStrongerSiteWhenAdvisedToOrInTheBackground) {
    for (const bool byItself : {false, true}) {
        SCOPED_TRACE(byItself);
        const SimSite one("dmr"), two("dmr", 2);
        one.type("level -100");
        two.type("level -125");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(getsService(radio, 5));
            radio.listen(2000);
            two.type("level -104");
            one.type("vote 21");
            EXPECT_FALSE(getsService(radio, 21, 15'000));
            EXPECT_TRUE(getsService(radio, 5, 2000)) << radio.trace;
            two.type("level -70");
            if (!byItself) one.type("vote 21");
            EXPECT_TRUE(getsService(radio, 21, byItself ? 30'000 : 5000)) << radio.trace;
        };
        alone(part, [=](Personality& pages) {
            pages.set(huntingOptions_betterSite, SIM_DMR, 0, HUNTING_OPTIONS_BETTER_SITE_BY_MARGIN);
            pages.set(huntingOptions_voteMargin, SIM_DMR, 0, 6);
            pages.set(huntingOptions_background, SIM_DMR, 0, byItself);
            pages.set(hunting_backgroundEvery, SIM_DMR, 0, 5);
            pages.set(hunting_backgroundSlots, SIM_DMR, 0, 3);
        });
        EXPECT_EQ(one.timesPrinted(REGISTERS), 1u);
    }
}

TEST(DmrSiteService, WhenItsSiteDiesDuringACallItStopsTransmittingAndRegistersAtTheOther) {
    const SimSite one("dmr"), two("dmr", 2);
    two.type("level -125");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        ASSERT_TRUE(callsGroup(radio, one));
        two.type("level -70");
        panel_Do("talk on");
        radio.listen(2000);
        one.type("level -140");
        radio.listen(2000);
        panel_Do("talk off");
        EXPECT_TRUE(getsService(radio, 21, 30'000)) << radio.trace;
        EXPECT_TRUE(callsGroup(radio, two));
    });
}

TEST(DmrSiteService, TheFirstCallWorksAfterASearchOfFiveMinutes) {
    const SimSite site("dmr");
    site.type("level -140");
    alone([&](TrunkedRadio& radio) {
        sim_RunFor(300'000);
        site.type("level -70");
        ASSERT_TRUE(radio.awaitService());
        EXPECT_TRUE(callsGroup(radio, site));
    });
}

// An hour with SOAK=60.
TEST(DmrSiteService, RandomBurstsWithRightChecksStopNothing) {
    const SimSite site("dmr");
    alone([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        site.type("random 60 2001");
        sim_RunFor(sim_Times(60'000));
        site.type("random 0");
        site.type("clear");
        radio.listen(25'000);
        radio.send("86");
        ASSERT_TRUE(getsService(radio, 5)) << radio.trace.substr(radio.trace.size() - 3000);
        radio.listen(2000);
        radio.heard();
        EXPECT_TRUE(callsGroup(radio, site));
        sim_NewErrors();
    });
}

}  // namespace
