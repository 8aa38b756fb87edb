// A DMR tier III radio at controllers that others have written.
#include "settings/hunting.h"
#include "settings/systems.h"
#include "sim/testing/dmrCallers.h"

TEST(DmrSiteManners, WhatAGatewayAcknowledgesIsDone) {
    static constexpr struct {
        const char* sent;
        const char* told;
    } requests[] = {
        {"8100006520F74869", "c0000065"},  // a text to the group
        {"810007D200F74869", "c00007d2"},
        {"870007D20000", "c70007d2"},  // a diversion
        {"A70000000000", "c7"},
    };
    const SimSite site("dmr");
    site.type("habit gatewayAcks on");
    const auto sender = [&](TrunkedRadio& radio) {
        for (const auto& request : requests) {
            SCOPED_TRACE(request.sent);
            radio.heard();
            radio.send(request.sent);
            EXPECT_NE(radio.await(request.told, 2000), "") << site.printed();
            radio.listen(1000);
        }
    };
    simDmr_Calls(site, {sender, [](TrunkedRadio&) { simDmr_At(14); }});
}

// It says once more that the text before has arrived.
TEST(DmrSiteManners, ATextHasNotArrivedBeforeTheSiteHasFetchedIt) {
    const SimSite site("dmr");
    const auto sender = [&](TrunkedRadio& radio) {
        site.type("reply A0 00 00 C0 0007D1 0007D2");
        radio.listen(100);
        radio.send("810007D200F74869");
        EXPECT_NE(radio.await("c00007d2"), "");
        EXPECT_TRUE(site.hasPrinted("text \"Hi\"")) << site.printed();
    };
    simDmr_Calls(site, {sender, [](TrunkedRadio& radio) { EXPECT_NE(radio.await("81"), ""); }});
}

TEST(DmrSiteManners, AStatusIsReadAtASiteOfVersion0) {
    const SimSite site("dmr");
    site.type("habit version 0");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("status 2001 5");
                     EXPECT_EQ(radio.await("80"), "800007d00005");
                     radio.send("800007D00006");
                     EXPECT_NE(radio.await("c0"), "");
                     EXPECT_TRUE(site.hasPrinted("status 6 from 2001")) << site.printed();
                 }});
}

TEST(DmrSiteManners, ADeclinedCallIsOverSoonWhenTheSiteSaysNothing) {
    const SimSite site("dmr");
    site.type("habit silentDecline on");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("call 2001");
                     radio.listen(1000);
                     EXPECT_EQ(simDmr_Whereabouts(), "5/1 rings");
                     radio.send("86");
                     radio.listen(3000);
                     EXPECT_EQ(simDmr_Whereabouts(), "5/1 idle");
                 }});
}

// The site tells it inside the speech of the first call.
TEST(DmrSiteManners, WhoIsToldAmidACallOfAnotherOneThatHasBegunIsTakenThere) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("call 102");
                     site.type("call 101");
                     radio.listen(2000);
                     EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call");
                     site.type("burst 5/2 16 31 58 02 54 00 00 65 00 00");  // 101 on 37/1
                     radio.listen(2000);
                     EXPECT_EQ(simDmr_Whereabouts(), "37/1 in a call");
                     site.type("clear");
                     radio.listen(1000);
                 }});
}

// Its caller has gone: whoever has asked waits for the answer.
TEST(DmrSiteManners, TheEndOfARingingCallIsAnsweredToWhoAskedForIt) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("call 2001");
                     radio.listen(1000);
                     site.type("send 9C 00 00 0F 0007D1 FFFECA");
                     radio.listen(1000);
                     EXPECT_TRUE(site.hasPrinted("A1 00 1A 88 FF FE CA 00 07 D1"))
                         << site.printed();
                     site.type("clear");
                 }});
}

TEST(DmrSiteManners, ARequestThatTheSiteDoesNotKnowIsGivenUp) {
    const SimSite site("dmr");
    site.type("habit standardOnly on");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(100'000);
        const size_t requests = site.timesPrinted("< C_RAND");
        EXPECT_GT(requests, 10u);
        radio.listen(60'000);
        EXPECT_EQ(site.timesPrinted("< C_RAND"), requests);
    };
    sim_TrunkedFleet(SIM_DMR, {part},
                     [](Personality& pages) { pages.set(numbering_sendsGroups, SIM_DMR, 0, 1); });
}

// An interval of 0 s to look for a better site means that the radio doesn't. A look of 3 slots is
// shorter than the time in which a site tells of a call.
TEST(DmrSiteManners, WhoLooksForABetterSiteForAMomentOrNeverHearsEachCall) {
    for (const auto& [everySeconds, slots] : {std::pair{0, 6}, {1, 3}}) {
        SCOPED_TRACE(everySeconds);
        const SimSite one("dmr"), two("dmr", 2);
        two.type("level -90");
        const auto part = [&](TrunkedRadio& radio) {
            for (int calls = 0; calls < 12; calls++) {
                one.type("call 101");
                radio.listen(700);
                EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call") << calls;
                one.type("clear");
                radio.listen(800 + calls * 50);
            }
        };
        simDmr_Calls(one, {part}, [=](Personality& pages) {
            pages.set(huntingOptions_betterSite, SIM_DMR, 0, 1);
            pages.set(huntingOptions_background, SIM_DMR, 0, 1);
            pages.set(hunting_backgroundEvery, SIM_DMR, 0, everySeconds);
            pages.set(hunting_backgroundSlots, SIM_DMR, 0, slots);
        });
    }
}
