// Calls through a DMR tier III site, as the user, his data terminal and the site see them.
#include "dmr/conventional/dmrMessages.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "pers/core/persEvents.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionKeyMessages.h"
#include "pers/lines/alertOut.h"
#include "pers/records/inbox.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/screens.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrCallers.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint16_t GROUP_101 = 1;  // its record
constexpr const char* ON_CONTROL = "5/1 idle";

bool has(const std::string& text, const std::string& part) {
    return text.find(part) != std::string::npos;
}

void hangUp(TrunkedRadio& radio, double atS) {
    simDmr_At(atS);
    radio.send("86");
}

void driveThroughDeadSpot(double fromS, double untilS) {
    simDmr_At(fromS);
    panel_Do("away on");
    simDmr_At(untilS);
    panel_Do("away off");
}

void press(TrunkedRadio& radio, std::string_view keys) {
    for (const uint8_t key : keys) {
        for (const bool released : {false, true}) {
            pers_Post(ToneKey{.released = released, .character = key});
            radio.listen(150);
        }
    }
}

void mayInterrupt(Personality& pages) {
    pages.set(dmrCalls_interrupts, SIM_DMR, 0, 1);
    pages.set(dmrCalls_interruptSeconds, SIM_DMR, 0, 3);
    pages.set(trunkGroup_mayInterrupt, GROUP_101, 0, 1);
}

void mayListen(Personality& pages) {
    pages.set(dmrCalls_ambientListening, SIM_DMR, 0, 1);
    pages.set(dmrCalls_holdSeconds, SIM_DMR, 0, 5);
    pages.set(dmrCalls_dialCode13, SIM_DMR, 0, 1);
}

PagesChange withKey(uint8_t keyId) {
    return [=](Personality& pages) {
        pages.set(trunkPrivacy_on, SIM_DMR, 0, 1);
        simDmr_PutKey(pages, keyId);
    };
}
void takeKeys() {
    constexpr uint16_t OF_THE_SYSTEM = 0xFFFF;
    EXPECT_TRUE(simDmr_ImportKeys());
    dmrData_PostPair(false, OF_THE_SYSTEM);
    dmrData_PostModeByte(true);
}

void playGroupCall(const SimSite& site) {
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B7B1B101");
        EXPECT_EQ(simDmr_WhereAt(1), "5/2 in a call");
        EXPECT_EQ(simDmr_Told(radio), "c40000650000");
        simDmr_Speak(1, 4);
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call, hears");
        hangUp(radio, 8);
        EXPECT_EQ(simDmr_WhereAt(9.5), ON_CONTROL);
        EXPECT_TRUE(simDmr_Told(radio).ends_with("a60007d101"));
    };
    const auto member = [](TrunkedRadio& radio) {
        EXPECT_EQ(simDmr_WhereAt(1), "5/2 in a call");
        EXPECT_EQ(simDmr_Told(radio), "a40007d10020 c50007d10000");
        simDmr_At(3.9);
        EXPECT_EQ(audioPage_Text(), "speaker open, level 207, DMR, 450.0625 MHz\n");
        // Who talks, and then his name: "Unit 2001".
        EXPECT_EQ(simDmr_Told(radio), "0b0007d10001 0c0007d100f7556e69742032303031");
        EXPECT_EQ(simDmr_WhereAt(4.9), "5/2 in a call");
        simDmr_Speak(5, 7);
        EXPECT_EQ(simDmr_WhereAt(9.5), ON_CONTROL);
        EXPECT_TRUE(simDmr_Told(radio).ends_with("860007d20b"));
    };
    simDmr_Calls(site, {caller, member});
}

void playIndividualCall(const SimSite& site) {
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B72002");
        EXPECT_EQ(simDmr_WhereAt(2), "5/1 sets up");
        EXPECT_EQ(simDmr_Told(radio), "d40007d20001");
        EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call, hears");
        EXPECT_EQ(simDmr_WhereAt(8.5), ON_CONTROL);
    };
    const auto called = [](TrunkedRadio& radio) {
        EXPECT_EQ(simDmr_WhereAt(2), "5/1 rings");
        EXPECT_EQ(simDmr_Told(radio), "a40007d10008");
        radio.send("B202");
        simDmr_Speak(4, 6);
        hangUp(radio, 7);
    };
    const auto bystander = [](TrunkedRadio& radio) {
        EXPECT_EQ(simDmr_WhereAt(5), ON_CONTROL);
        EXPECT_EQ(simDmr_Told(radio), "");
    };
    simDmr_Calls(site, {caller, called, bystander});
}

}  // namespace

// A talker can't hear the site in his own timeslot.
TEST(DmrSiteCalls, WhoTalksForLongStaysInHisCall) {
    const SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        panel_Do("talk on");
        radio.listen(20'000);
        EXPECT_EQ(simDmr_WhereAt(0), "5/2 in a call, talks");
    };
    sim_TrunkedFleet(SIM_DMR, {talker});
}

TEST(DmrSiteCalls, AGroupTalks) {
    SimSite site("dmr");
    playGroupCall(site);
    EXPECT_TRUE(simDmr_Printed(
        site, {"9F 00 00 01 00 00 65 00 07 D1 63 74", "TV_GRANT 2001 to 101 on 5/2",
               "00 00 00 00 00 65 00 07 D1 9A 82 40", "2001 disconnects", "P_CLEAR"}));
}

TEST(DmrSiteCalls, WhoseCallIsClearedBehindHisWordsTalksOnInTheNextOne) {
    for (const double clearsAt : {6.5, 6.56}) {
        SCOPED_TRACE(clearsAt);
        SimSite site("dmr");
        const auto caller = [&](TrunkedRadio&) {
            simDmr_At(4);
            buttons_Talk(true);
            simDmr_At(6.2);
            buttons_Talk(false);
            simDmr_At(clearsAt);
            site.type("clear");
            simDmr_At(7);
            buttons_Talk(true);
            EXPECT_TRUE(simDmr_WhereAt(9).ends_with("in a call, talks"));
            buttons_Talk(false);
            simDmr_At(10);
            site.type("clear");
            simDmr_At(11);
        };
        simDmr_Calls(site, {caller});
    }
}

TEST(DmrSiteCalls, WhoBeginsToTalkAsHisCallIsClearedTalksInTheNextOne) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 4);
        EXPECT_EQ(simDmr_WhereAt(6), "37/1 in a call, hears");
        simDmr_At(9);
    };
    const auto late = [](TrunkedRadio& radio) {
        simDmr_At(4);
        buttons_Talk(true);
        EXPECT_EQ(simDmr_WhereAt(4.5), "5/2 in a call, talks");
        EXPECT_EQ(simDmr_WhereAt(6), "37/1 in a call, talks");
        buttons_Talk(false);
        hangUp(radio, 7);
        simDmr_At(9);
    };
    simDmr_Calls(site, {caller, late});
}

TEST(DmrSiteCalls, AUnitRingsAndIsAnswered) {
    SimSite site("dmr");
    playIndividualCall(site);
    EXPECT_TRUE(simDmr_Printed(site, {"2001 to 2002, call", "2002 to 2001, rings", "2002 answers",
                                      "PV_GRANT 2001 to 2002", "2002 disconnects"}));
}

TEST(DmrSiteCalls, WhoeverAnswersInTheLastMomentOfTheRingingIsInTheCall) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B72002");
        simDmr_At(8);
    };
    const auto called = [](TrunkedRadio& radio) {
        simDmr_At(4.1);
        radio.send("B202");
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call");
        hangUp(radio, 7);
        simDmr_At(8);
    };
    simDmr_Calls(site, {caller, called},
                 [](Personality& pages) { pages.set(hunting_ringing, SIM_DMR, 0, 4); });
}

TEST(DmrSiteCalls, WhoeverAnswersACallerWhoHasHungUpInHisDeadSpotIsFreeAtOnce) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B72002");
        simDmr_At(2);
        radio.send("86");
        simDmr_At(8);
    };
    const auto called = [](TrunkedRadio& radio) {
        driveThroughDeadSpot(1.9, 4);
        EXPECT_EQ(simDmr_WhereAt(6), "5/1 rings");
        radio.send("B202");
        EXPECT_EQ(simDmr_WhereAt(7), ON_CONTROL);
        simDmr_At(8);
    };
    simDmr_Calls(site, {caller, called});
}

// People do because the other one has fallen silent. He would sit there until the site ends the
// call.
TEST(DmrSiteCalls, WhoeverHangsUpInADeadSpotLeavesNobodyAloneInTheCall) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B72002");
        simDmr_At(4);
        panel_Do("away on");
        hangUp(radio, 5);
        simDmr_At(7);
        panel_Do("away off");
        simDmr_At(9);
    };
    const auto called = [](TrunkedRadio& radio) {
        simDmr_At(2);
        radio.send("B202");
        EXPECT_EQ(simDmr_WhereAt(6.5), "5/2 in a call");
        EXPECT_EQ(simDmr_WhereAt(8), ON_CONTROL);
        simDmr_At(9);
    };
    simDmr_Calls(site, {caller, called});
}

// Both have hung up, and the site has ended the call long since.
TEST(DmrSiteCalls, WhoeverHasHungUpInADeadSpotIsRungAnewAsSoonAsHeIsBack) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B72002");
        hangUp(radio, 4.5);
        simDmr_At(5.5);
        radio.send("B72002");
        hangUp(radio, 8);
        simDmr_At(9);
    };
    const auto called = [](TrunkedRadio& radio) {
        simDmr_At(2);
        radio.send("B202");
        simDmr_At(3.5);
        panel_Do("away on");
        hangUp(radio, 4);
        simDmr_At(5.8);
        panel_Do("away off");
        EXPECT_EQ(simDmr_WhereAt(7), "5/1 rings");
        simDmr_At(9);
    };
    simDmr_Calls(site, {caller, called});
}

// It asks again then, and need not be heard: the site still has its call.
TEST(DmrSiteCalls, ACallThatWaitsOutlastsAFadeAlsoWhereNobodyAnswersItsRadio) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     for (const char* call : {"call 201", "call 202", "call 203"}) site.type(call);
                     simDmr_At(1);  // they last for 20 s
                     radio.dial("2000");
                     simDmr_At(2);
                     site.type("answer ignore");
                     driveThroughDeadSpot(2, 2.4);
                     EXPECT_EQ(simDmr_WhereAt(8), "5/1 sets up");
                     site.type("answer accept");
                     EXPECT_TRUE(simDmr_WhereAt(21).ends_with("in a call"));
                     hangUp(radio, 21);
                 }});
}

TEST(DmrSiteCalls, ACallThatNobodyAnswersRingsForNoLongerAsItsSiteFades) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("2002");
        for (const double fade : {7, 14, 20}) {
            driveThroughDeadSpot(fade, fade + 0.4);
        }
        EXPECT_EQ(simDmr_WhereAt(23), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, [](TrunkedRadio&) { EXPECT_EQ(simDmr_WhereAt(23), ON_CONTROL); }});
}

TEST(DmrSiteCalls, TheHabitsOfOtherControllersChangeNothing) {
    const std::vector<std::string> controllers[] = {
        {"lateEntry on", "acksFirst on", "clearsAll on", "version 0"},
        {"frequencies on", "fullResponse on", "secondSlot on"}};
    for (const auto& habits : controllers) {
        SCOPED_TRACE(habits[0]);
        SimSite site("dmr");
        for (const std::string& habit : habits) site.type("habit " + habit);
        const auto caller = [](TrunkedRadio& radio) {
            radio.dial("*1*101");
            simDmr_Speak(1.5, 3);
            hangUp(radio, 4);
            simDmr_At(5.5);
            radio.dial("2002");
            EXPECT_TRUE(simDmr_WhereAt(9).ends_with("in a call, hears"));
            hangUp(radio, 10.5);
        };
        const auto called = [](TrunkedRadio& radio) {
            EXPECT_TRUE(simDmr_WhereAt(2.9).ends_with("in a call, hears"));
            EXPECT_EQ(simDmr_WhereAt(5.4), ON_CONTROL);
            EXPECT_EQ(simDmr_WhereAt(6.5), "5/1 rings");
            radio.send("B202");
            simDmr_Speak(8, 9.5);
            simDmr_At(11);
        };
        simDmr_Calls(site, {caller, called});
    }
}

TEST(DmrSiteCalls, EachKindOfCallIsAskedForAndShownAsWhatItIs) {
    static constexpr struct {
        const char* dialled;
        const char* request;
        const char* shown;  // at the other radio
        const char* withPtt;
    } kinds[] = {
        {"*9*1*101", "2001 to 101, group call, emergency", "a50007d10020", "5/2 in a call, talks"},
        {"*9*2002", "2001 to 2002, call, emergency", "a50007d10008", "5/2 in a call, talks"},
        {"*81*1*101", "2001 to 101, group call, priority", "a40007d10020", "5/2 in a call, talks"},
        {"*11*101", "2001 to 101, group call, broadcast", "a40007d10020", "5/2 in a call"},
        {"*1987#", "2001 to all, group call, broadcast", "a40007d10020", "5/2 in a call"},
        {"0212345", "call from 2001 for extension 12345", "", ON_CONTROL},
        {"0112345678901234567890123", "telephone 12345678901234567890123", "", ON_CONTROL},
    };
    const auto each = [](const auto& play) {
        for (size_t i = 0; i < std::size(kinds); i++) {
            SCOPED_TRACE(kinds[i].dialled);
            simDmr_At(5.0 * i);
            play(kinds[i], 5.0 * i);
        }
    };
    SimSite site("dmr");
    const auto caller = [&](TrunkedRadio& radio) {
        each([&](const auto& kind, double fromS) {
            radio.dial(kind.dialled);
            EXPECT_EQ(simDmr_WhereAt(fromS + 1.4), "5/2 in a call");
            EXPECT_TRUE(site.hasPrinted(kind.request));
            hangUp(radio, fromS + 3.3);
        });
    };
    const auto other = [&](TrunkedRadio& radio) {
        each([&](const auto& kind, double fromS) {
            radio.heard();
            simDmr_At(fromS + 1.4);
            EXPECT_EQ(simDmr_Told(radio).substr(0, 12), kind.shown);
            if (*kind.shown) buttons_Talk(true);
            EXPECT_EQ(simDmr_WhereAt(fromS + 2.4), kind.withPtt);
            buttons_Talk(false);
        });
    };
    simDmr_Calls(site, {caller, other});
}

TEST(DmrSiteCalls, ACallThatFailsSaysWhyAndTheNextOneWorks) {
    const struct {
        const char* manner;
        const char* dialled;
        const char* told;
        double withinS;
    } cases[] = {
        {"refuse", "*1*101", "e40000650003", 1},
        {"accept", "2009", "e40007d90004", 3},               // nobody has that number
        {"queue", "*1*101", "d40000650002 a60007d101", 22},  // the radio cancels
        {"ignore", "*1*101", "a60007d101", 8},
    };
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     for (const auto& one : cases) {
                         SCOPED_TRACE(one.manner);
                         site.type(std::string("answer ") + one.manner);
                         radio.listen(100);
                         radio.dial(one.dialled);
                         radio.listen(static_cast<uint32_t>(one.withinS * 1000));
                         EXPECT_EQ(simDmr_Told(radio), one.told);
                         EXPECT_EQ(simDmr_Whereabouts(), ON_CONTROL);

                         site.type("answer accept");
                         radio.listen(100);
                         radio.dial("*1*101");
                         EXPECT_EQ(radio.await("c4", 1000), "c40000650000");
                         radio.ask("86", 1500);
                     }
                 }});
    EXPECT_TRUE(site.hasPrinted("2001 to 101, cancel"));
}

// Else he would hear the call connected, and talk to nobody.
TEST(DmrSiteCalls, ATooHotRadioReachesNoSiteAndSaysSo) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     panel_Do("temp 90");
                     radio.listen(3000);
                     panel_Do("talk on");
                     EXPECT_TRUE(simPanel_WaitFor("Call failed"));
                     panel_Do("talk off");
                     EXPECT_FALSE(site.hasPrinted("2001 to 101"));
                     panel_Do("temp 25");
                     radio.listen(3000);
                     panel_Do("talk on");
                     radio.listen(1000);
                     EXPECT_TRUE(site.hasPrinted("2001 to 101"));
                     panel_Do("talk off");
                     radio.ask("86", 1500);
                 }});
}

// Until the site has answered the user's status, or hasn't, a call has to wait.
TEST(DmrSiteCalls, ACallThatWaitsForItsTurnIsNotMadeOnceTheUserHasHungUp) {
    const TrunkStatusSend status{.address = {TRUNK_SCHEME_LONG, 0, 2002}, .status = 5};
    const struct {
        const char* line;
        const char* call;
        const char* hangsUp;
    } cases[] = {{"B7B1B101", "2001 to 101", "86"},
                 {"B7B1B101", "2001 to 101", "B7BC"},  // *#
                 {"B7B1B101", "2001 to 101", "B200"},  // the handset on its hook
                 {"A40007D30018", "2001 to 2003", "86"}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.call + std::string(", ") + one.hangsUp);
        SimSite site("dmr");
        simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                         site.type("answer ignore");
                         radio.listen(100);
                         pers_Post(TrunkStatusSend{status});
                         radio.listen(500);
                         radio.send(one.line);
                         radio.listen(300);
                         radio.send(one.hangsUp);
                         site.type("answer accept");
                         radio.listen(6000);
                         EXPECT_TRUE(site.hasPrinted("2001 to 2002"));
                         EXPECT_FALSE(site.hasPrinted(one.call));
                         radio.send(one.line);
                         radio.listen(1000);
                         radio.send("86");
                     }});
        EXPECT_TRUE(site.hasPrinted(one.call));
    }
}

TEST(DmrSiteCalls, AQueuedCallIsConnectedWhenItsTurnHasCome) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("answer queue");
                     simDmr_At(0.1);
                     radio.dial("*1*101");
                     EXPECT_EQ(simDmr_WhereAt(10), "5/1 sets up");
                     site.type("answer accept");
                     EXPECT_EQ(simDmr_WhereAt(11), "5/2 in a call");
                     hangUp(radio, 11);
                 }});
}

TEST(DmrSiteCalls, RingingEndsWhenTheCallerCancelsOrTheCalledDeclinesOrNobodyComes) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("2002");
        hangUp(radio, 2);
        EXPECT_EQ(simDmr_WhereAt(3), ON_CONTROL);
        radio.heard();
        radio.dial("2002");
        EXPECT_EQ(simDmr_WhereAt(6), ON_CONTROL);
        EXPECT_EQ(simDmr_Told(radio), "d40007d20001 e40007d2000c");
        radio.dial("2002");
        EXPECT_EQ(simDmr_WhereAt(12), ON_CONTROL);
        EXPECT_EQ(simDmr_Told(radio), "d40007d20001 e40007d2000c");
    };
    const auto called = [](TrunkedRadio& radio) {
        EXPECT_EQ(simDmr_WhereAt(3), ON_CONTROL);
        EXPECT_EQ(simDmr_Told(radio), "a40007d10008 e50007d10003 a60007d20e");
        EXPECT_EQ(simDmr_WhereAt(4), "5/1 rings");
        radio.send("86");
        EXPECT_EQ(simDmr_WhereAt(5.9), ON_CONTROL);
        EXPECT_EQ(simDmr_WhereAt(10), "5/1 rings");
        EXPECT_EQ(simDmr_WhereAt(12), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, called},
                 [](Personality& pages) { pages.set(hunting_ringing, SIM_DMR, 0, 4); });
    EXPECT_TRUE(simDmr_Printed(site, {"2001 to 2002, cancel", "2002 rejects", "2002 rejects"}));
    EXPECT_FALSE(site.hasPrinted("GRANT"));
}

TEST(DmrSiteCalls, WhoseGroupIsCalledWhileAnotherCallRingsHearsItAfterwards) {
    const SimSite site("dmr");  // which grants a call once
    const auto hearsHisGroup = [] {
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call, hears");
        EXPECT_EQ(simDmr_WhereAt(10), ON_CONTROL);
    };
    const auto caller = [=](TrunkedRadio& radio) {
        radio.send("B72002");
        hangUp(radio, 4);
        hearsHisGroup();
    };
    const auto called = [=](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(3.5), "5/1 rings");
        hearsHisGroup();
    };
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(2, 8);
        hangUp(radio, 9);
        simDmr_At(10);
    };
    simDmr_Calls(site, {caller, called, talker});
}

// What he says was meant for the colleague who has declined, not for all.
TEST(DmrSiteCalls, WhoeverHoldsHisKeyAsACallRingsInVainSaysNothingToHisGroupUntilHePressesAnew) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("2002");
        simDmr_At(3.5);
        panel_Do("talk on");
        EXPECT_EQ(simDmr_WhereAt(5.5), "5/2 in a call");
        panel_Do("talk off");
        simDmr_At(6);
        panel_Do("talk on");
        EXPECT_EQ(simDmr_WhereAt(7), "5/2 in a call, talks");
        panel_Do("talk off");
        simDmr_At(10);
    };
    const auto called = [](TrunkedRadio& radio) {
        hangUp(radio, 4);
        simDmr_At(10);
    };
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(1, 3);
        hangUp(radio, 9);
        simDmr_At(10);
    };
    simDmr_Calls(site, {caller, called, talker});
}

// It would miss a call that is granted right behind that.
TEST(DmrSiteCalls, ARadioWhoseOwnCallIsCancelledAsTheSiteGrantsItStaysOnTheControlChannel) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B7B1B101");
        hangUp(radio, 0.1);
        for (double seconds = 0.3; seconds < 1; seconds += 0.02) {
            EXPECT_FALSE(has(simDmr_WhereAt(seconds), "in a call")) << seconds;
        }
    };
    simDmr_Calls(site, {caller});
    EXPECT_TRUE(site.hasPrinted("TV_GRANT 2001 to 101"));
}

TEST(DmrSiteCalls, WhoLosesHisSiteAmidHisGroupsCallHearsTheGroupOnceHeIsBack) {
    const SimSite site("dmr");  // which grants a call once
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(1, 4);
        simDmr_Speak(17, 22);
        hangUp(radio, 23);
        simDmr_At(24);
    };
    const auto member = [](TrunkedRadio&) {
        driveThroughDeadSpot(2, 14);
        EXPECT_EQ(simDmr_WhereAt(21), "5/2 in a call, hears");
        EXPECT_EQ(simDmr_WhereAt(24), ON_CONTROL);
    };
    simDmr_Calls(site, {talker, member});
}

TEST(DmrSiteCalls, WhoStartsHisEngineAmidHisGroupsCallHearsTheRestOfIt) {
    constexpr uint32_t STARTS_MS = 9000, HEARS_MS = 14'000;
    const SimSite site("dmr");  // which grants a call once
    const auto driver = [] {
        if (fleetUser_NowMs() < STARTS_MS) {
            sim_RunUntil(STARTS_MS);
            eachStart_GoOff("ignition off 1000");
        }
        sim_RunFor(HEARS_MS - fleetUser_NowMs());
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, hears");
    };
    const auto talker = [](TrunkedRadio&) { simDmr_Speak(0, 10); };
    sim_Fleet({{[=] { eachStart_Run(driver); },
                [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); }},
               sim_TrunkedRadio(SIM_DMR, talker)});
}

TEST(DmrSiteCalls, ARadioEntersLateAndStaysAwayOnceItsUserHasLeft) {
    SimSite site("dmr");
    site.type("habit lateEntry on");
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_At(1.5);
        radio.dial("*1*101");
        simDmr_Speak(2.5, 20);
        hangUp(radio, 21);
    };
    const auto late = [](TrunkedRadio& radio) {
        radio.dial("2000");
        hangUp(radio, 4);
        EXPECT_EQ(simDmr_WhereAt(7), "37/1 in a call, hears");
        hangUp(radio, 7);
        simDmr_At(8);
        radio.dial("2009");                         // who isn't there
        EXPECT_EQ(simDmr_WhereAt(19), ON_CONTROL);  // for longer than leftGroupSeconds
        radio.dial("*1*101");
        EXPECT_EQ(simDmr_WhereAt(19.9), "37/1 in a call, hears");
        simDmr_At(22);
    };
    simDmr_Calls(site, {talker, late});
}

TEST(DmrSiteCalls, WhoLeavesHisGroupInAPauseEndsTheCallForNobodyElse) {
    SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_Speak(1.5, 3);
        simDmr_Speak(6, 7);
        hangUp(radio, 8);
    };
    const auto leaver = [&](TrunkedRadio& radio) {
        EXPECT_TRUE(simDmr_WhereAt(3.7).ends_with("in a call"));
        hangUp(radio, 4);
        EXPECT_EQ(simDmr_WhereAt(5.5), ON_CONTROL);
        EXPECT_FALSE(site.hasPrinted("2002 disconnects"));
        simDmr_At(9);
    };
    const auto listener = [](TrunkedRadio&) {
        EXPECT_TRUE(simDmr_WhereAt(6.9).ends_with("in a call, hears"));
        simDmr_At(9);
    };
    simDmr_Calls(site, {talker, leaver, listener});
}

TEST(DmrSiteCalls, WhoHasLeftATalkerStillHearsHimCallForHelp) {
    for (const auto& [second, where] :
         {std::pair{"*1*101", ON_CONTROL}, {"*9*1*101", "5/2 in a call, hears"}}) {
        SimSite site("dmr");
        site.type("habit version 2");  // which marks no repeats
        const auto talker = [&, second](TrunkedRadio& radio) {
            radio.dial("*1*101");
            simDmr_Speak(1, 3);
            hangUp(radio, 4);
            simDmr_At(5);
            radio.dial(second);
            simDmr_Speak(6.5, 9);
            hangUp(radio, 10);
        };
        const auto listener = [&, where](TrunkedRadio& radio) {
            hangUp(radio, 2);
            EXPECT_EQ(simDmr_WhereAt(8), where);
            simDmr_At(11);
        };
        simDmr_Calls(site, {talker, listener});
    }
}

TEST(DmrSiteCalls, WhoeverTellsTheDispatcherOfACallForHelpHearsItAgainAfterwards) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*9*1*101");
        simDmr_Speak(1, 3);
        simDmr_Speak(9, 11);
        hangUp(radio, 12);
    };
    const auto listener = [](TrunkedRadio& radio) {
        simDmr_At(3.5);
        radio.dial("*9*2000");
        hangUp(radio, 7);
        EXPECT_TRUE(simDmr_WhereAt(10).starts_with("5/2 in a call, hears"));
        simDmr_At(13);
    };
    simDmr_Calls(site, {caller, listener});
}

TEST(DmrSiteCalls, TwoCallsShareAFrequencyAndARequestPassesBesideATalker) {
    SimSite site("dmr");
    const auto talks = [](const char* unit, double fromS, const char* where) {
        return [=](TrunkedRadio& radio) {
            simDmr_At(fromS);
            radio.dial(unit);
            simDmr_Speak(fromS + 2.5, 10);
            EXPECT_EQ(simDmr_Whereabouts(), where + std::string(" in a call, talks"));
            hangUp(radio, 11);
        };
    };
    const auto hears = [](const char* where) {
        return [=](TrunkedRadio& radio) {
            EXPECT_NE(radio.await("a4", 8000), "");
            radio.send("B202");
            EXPECT_EQ(simDmr_WhereAt(9.5), where + std::string(" in a call, hears"));
            simDmr_At(11);
        };
    };
    simDmr_Calls(site, {talks("2002", 0, "5/2"), hears("5/2"), talks("2004", 3, "37/1"),
                        hears("37/1"), talks("2006", 5, "37/2"), hears("37/2")});
}

TEST(DmrSiteCalls, CallsAreDivertedAndComeBack) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        simDmr_At(2);
        radio.dial("2002");
        EXPECT_NE(radio.await("d4000000"), "");
        hangUp(radio, 5);
        simDmr_At(8);
        radio.dial("2002");
        hangUp(radio, 10);
    };
    const auto away = [](TrunkedRadio& radio) {
        radio.dial("*41*2003");
        EXPECT_EQ(radio.await("c7"), "c70007d30000");
        EXPECT_EQ(simDmr_WhereAt(4.5), ON_CONTROL);
        simDmr_At(6);
        radio.dial("#41#");
        EXPECT_EQ(radio.await("c7"), "c70000000000");
        EXPECT_EQ(simDmr_WhereAt(9.5), "5/1 rings");
    };
    const auto deputy = [](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(4.5), "5/1 rings");
        EXPECT_EQ(simDmr_WhereAt(9.5), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, away, deputy});
}

TEST(DmrSiteCalls, OnlyARadioThatAllowsItIsListenedTo) {
    SimSite site("dmr");
    const auto listener = [](TrunkedRadio& radio) {
        radio.dial("*13*2003");
        EXPECT_EQ(simDmr_WhereAt(1.5), ON_CONTROL);
        radio.dial("*13*2002");
        EXPECT_EQ(simDmr_WhereAt(4), "5/2 in a call, hears");
        simDmr_At(12);
    };
    const auto listenedTo = [](TrunkedRadio&) {
        for (double second = 1; second < 4; second += 0.05) {
            simDmr_At(second);
            ASSERT_EQ(audioPage_Text(), "speaker closed\n") << second;
        }
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
        simDmr_At(12);
    };
    sim_Fleet({simDmr_Caller(listener, mayListen), simDmr_Caller(listenedTo, mayListen),
               simDmr_Caller([](TrunkedRadio&) { simDmr_At(2); })});
    EXPECT_TRUE(
        simDmr_Printed(site, {"2003 to 2001, not supported", "2001 to 2002, call, ambient"}));
}

// Behind any other call to a unit PTT calls that again, and its radio rings.
TEST(DmrSiteCalls, WhoeverHasListenedToSomebodyTalksToHisGroup) {
    SimSite site("dmr");
    const auto listener = [](TrunkedRadio& radio) {
        simDmr_At(1.5);
        radio.dial("*13*2002");
        simDmr_At(4);
        radio.send("86");
        simDmr_At(6);
        panel_Do("talk on");
        simDmr_At(8);
        panel_Do("talk off");
        simDmr_At(9);
        radio.send("86");
        simDmr_At(10);
    };
    const auto listenedTo = [](TrunkedRadio&) { simDmr_At(10); };
    sim_Fleet({simDmr_Caller(listener, mayListen), simDmr_Caller(listenedTo, mayListen)});
    EXPECT_TRUE(simDmr_Printed(site, {"2001 to 2002, call, ambient", "2001 to 101, group call"}));
}

TEST(DmrSiteCalls, ADisabledRadioTalksNoLongerThanSomebodyListensToIt) {
    for (const double pressedAt : {0.5, 4.0}) {
        SCOPED_TRACE(pressedAt);
        const SimSite site("dmr");
        const auto listener = [](TrunkedRadio& radio) {
            simDmr_At(1.5);
            radio.dial("*13*2002");
            simDmr_At(12);
        };
        const auto listenedTo = [=](TrunkedRadio&) {
            if (pressedAt < 1) panel_Do("talk on");
            simDmr_At(1);
            hunt_SendCallMgrWordA(STUN_WORD_STUN);
            simDmr_At(4);
            EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
            if (pressedAt > 1) panel_Do("talk on");
            simDmr_At(9);
            EXPECT_EQ(simDmr_Whereabouts(), ON_CONTROL);
            simDmr_At(12);
        };
        sim_Fleet({simDmr_Caller(listener, mayListen), simDmr_Caller(listenedTo, mayListen)});
    }
}

TEST(DmrSiteCalls, AListenerInterruptsTheTalker) {
    SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_At(1);
        buttons_Talk(true);
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call, hears");
        buttons_Talk(false);
        simDmr_Speak(8, 13);
        hangUp(radio, 14);
    };
    const auto listener = [&](TrunkedRadio&) {
        simDmr_Speak(3, 7);
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
        site.type("answer refuse");
        simDmr_Speak(9, 12);
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, hears");
        simDmr_At(14);
    };
    simDmr_Calls(site, {talker, listener}, mayInterrupt);
    EXPECT_TRUE(
        simDmr_Printed(site, {"2002 to 101, status 125", "cease", "2002 to 101, status 125"}));
}

// The first one lets go of his key at the third second.
static void speakRightBehindATalker(const SimSite& site, double fromSecond,
                                    const PagesChange& change) {
    const auto talker = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_Speak(1, 3);
        hangUp(radio, 8);
    };
    const auto listener = [fromSecond](TrunkedRadio&) {
        simDmr_Speak(fromSecond, 7);
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
        simDmr_At(9);
    };
    simDmr_Calls(site, {talker, listener}, change);
}

TEST(DmrSiteCalls, WhoeverInterruptsATalkerWhoHasJustEndedTalksOn) {
    const SimSite site("dmr");
    speakRightBehindATalker(site, 3.3, mayInterrupt);
    EXPECT_TRUE(site.hasPrinted("cease"));
}

TEST(DmrSiteCalls, WhoeverHasNoTimeToInterruptATalkerSpeaksBehindHim) {
    const SimSite site("dmr");
    speakRightBehindATalker(site, 3.2, [](Personality& pages) {
        mayInterrupt(pages);
        pages.set(dmrCalls_interruptSeconds, SIM_DMR, 0, 0);
    });
}

TEST(DmrSiteCalls, TheCallerHangsUpWhileAnotherOneTalks) {
    SimSite site("dmr");
    site.type("habit version 4");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 3);
        EXPECT_EQ(simDmr_WhereAt(5), ON_CONTROL);
    };
    const auto talker = [](TrunkedRadio&) {
        simDmr_Speak(1, 6);
        EXPECT_EQ(simDmr_Whereabouts(), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, talker}, mayInterrupt);
    EXPECT_TRUE(site.hasPrinted("2001 to 101, status 123"));
}

TEST(DmrSiteCalls, WhoeverBeginsToTalkAsTheOtherOneHangsUpIsNotLeftAloneInTheirCall) {
    for (const double later : {-0.05, 0.0, 0.05}) {
        SCOPED_TRACE(later);
        const SimSite site("dmr");
        const auto caller = [](TrunkedRadio& radio) {
            radio.dial("2002");
            hangUp(radio, 4);
            EXPECT_EQ(simDmr_WhereAt(5.5), ON_CONTROL);
        };
        const auto talker = [=](TrunkedRadio& radio) {
            simDmr_At(2);
            radio.send("B202");
            simDmr_At(4 + later);
            buttons_Talk(true);
            EXPECT_EQ(simDmr_WhereAt(5.5), ON_CONTROL);
            buttons_Talk(false);
        };
        simDmr_Calls(site, {caller, talker});
    }
}

TEST(DmrSiteCalls, WhoeverHangsUpAsksForNothingMoreIfTheCarrierGoesOffWithTheCall) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("2002");
        simDmr_At(8);
    };
    const auto called = [&](TrunkedRadio& radio) {
        simDmr_At(2);
        radio.send("B202");
        hangUp(radio, 4);
        site.type("level -140");
        simDmr_At(5);
        site.type("level -70");
        EXPECT_EQ(simDmr_WhereAt(8), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, called});
    EXPECT_FALSE(site.hasPrinted("2002 rejects"));
}

TEST(DmrSiteCalls, PttJustBehindTheEndOfACallBetweenTwoCallsAgain) {
    for (const double later : {0.2, 0.24, 0.28}) {
        SCOPED_TRACE(later);
        const SimSite site("dmr");
        const auto caller = [=](TrunkedRadio& radio) {
            radio.dial("2002");
            hangUp(radio, 4);
            simDmr_At(4 + later);
            buttons_Talk(true);
            EXPECT_EQ(simDmr_WhereAt(5.5), "5/1 sets up");
            buttons_Talk(false);
            hangUp(radio, 6);
            simDmr_At(8);
        };
        const auto called = [](TrunkedRadio& radio) {
            simDmr_At(2);
            radio.send("B202");
            simDmr_At(8);
        };
        simDmr_Calls(site, {caller, called});
    }
}

TEST(DmrSiteCalls, OfTwoWhoDialAnEmergencyTogetherTheSiteKnowsBoth) {
    for (const double later : {0.0, 0.19, 0.23}) {
        SCOPED_TRACE(later);
        const SimSite site("dmr");
        const auto first = [](TrunkedRadio& radio) {
            simDmr_At(1);
            radio.dial("*9*1*101");
            hangUp(radio, 4);
            simDmr_At(9);
        };
        const auto second = [=](TrunkedRadio& radio) {
            simDmr_At(1 + later);
            radio.dial("*9*1*101");
            EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call");
            hangUp(radio, 8);
        };
        simDmr_Calls(site, {first, second});
    }
}

TEST(DmrSiteCalls, WhoHasHadNoTimeToInterruptTheTalkerStillHangsUpAtOnce) {
    constexpr uint16_t INTERRUPT = 1, IN_TRUNKED_MODE = 2;
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*9*1*101");
        simDmr_At(3);
        osMsg_Send(TASK_ID_PERS, FunctionUseRequest{.function = INTERRUPT});
        hangUp(radio, 5);
        EXPECT_EQ(simDmr_WhereAt(6), ON_CONTROL);
    };
    const auto talker = [](TrunkedRadio&) { simDmr_Speak(2, 7); };
    simDmr_Calls(site, {caller, talker}, [](Personality& pages) {
        pages.set(dmrCalls_interrupts, SIM_DMR, 0, 1);
        pages.set(dmrCalls_mayInterrupt, SIM_DMR, 0, 1);
        pages.set(trunkGroup_mayInterrupt, GROUP_101, 0, 1);
        pages.set(functionKey_function, 0, 0, INTERRUPT);
        pages.set(functionKey_mode, 0, 0, IN_TRUNKED_MODE);
        pages.set(functionKey_action, 0, 0, ACTION_INTERRUPT_TALKER);
    });
}

TEST(DmrSiteCalls, AGroupHearsItsTalkerWithoutAGapWhenTheCallerHangsUp) {
    const SimSite site("dmr");
    site.type("habit lateEntry on");  // doesn't lead the caller back
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 3);
        EXPECT_EQ(simDmr_WhereAt(5), ON_CONTROL);
    };
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(1, 6);
        hangUp(radio, 7);
    };
    const auto listener = [](TrunkedRadio& radio) {
        for (const double second : {2.5, 3.1, 3.3, 3.5, 3.7, 3.9, 4.2}) {
            simDmr_At(second);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open"))
                << second << ": " << audioPage_Text();
        }
        hangUp(radio, 7);
    };
    simDmr_Calls(site, {caller, talker, listener});
}

TEST(DmrSiteCalls, TheCallerEndsHisGroupsCallRightAsAColleagueHasSpoken) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 4);
    };
    const auto talker = [](TrunkedRadio&) {
        simDmr_Speak(2, 4);
        EXPECT_EQ(simDmr_WhereAt(5.5), ON_CONTROL);
    };
    simDmr_Calls(site, {caller, talker});
}

TEST(DmrSiteCalls, WhoeverEndsHisGroupsCallAmidAColleaguesWordsHearsOneTone) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 4);
        int tones = 0;
        bool sounded = false;
        for (double second = 4; second < 6; second += 0.01) {
            simDmr_At(second);
            const bool sounds = has(audioPage_Text(), "an alert");
            tones += sounds && !sounded;
            sounded = sounds;
        }
        EXPECT_EQ(tones, 1);
    };
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(2, 8);
        hangUp(radio, 9);
    };
    simDmr_Calls(site, {caller, talker});
}

TEST(DmrSiteCalls, PttWaitsForTheTalkerAndAProbeFindsTheChannelFree) {
    SimSite site("dmr");
    const auto first = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_Speak(1, 1.04);  // only touched: the probe comes back all the same
        simDmr_Speak(1.3, 4);
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
        EXPECT_EQ(simDmr_WhereAt(6.5), "5/2 in a call, hears");
        hangUp(radio, 8);
    };
    const auto second = [](TrunkedRadio&) {
        simDmr_At(2.5);
        buttons_Talk(true);
        simDmr_At(3);
        EXPECT_TRUE(audioPage_Text().ends_with("an alert\n")) << "he is told that nobody hears him";
        simDmr_At(3.5);
        buttons_Talk(false);
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, hears");
        simDmr_Speak(5, 7);
        simDmr_At(8);
    };
    simDmr_Calls(site, {first, second}, [](Personality& pages) {
        pages.set(dmrCalls_probe, SIM_DMR, 0, 1);  // waits the usual time
        pages.set(dmrCalls_talkPermit, SIM_DMR, 0, 1);
    });
}

TEST(DmrSiteCalls, KeysSendTonesUnlessAnotherOneTalks) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B7B1B101");
        simDmr_At(1);
        press(radio, "12#");
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, talks");
        EXPECT_EQ(simDmr_WhereAt(4.5), "5/2 in a call");
        simDmr_At(6);
        press(radio, "3");
        EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call, hears");
        simDmr_At(8);
        press(radio, "45");
        radio.send("86");  // between the tones
        simDmr_At(11);
        radio.send("B7B1B101");
        simDmr_At(12);
        press(radio, "6");
        EXPECT_EQ(simDmr_WhereAt(15), "5/2 in a call");
        EXPECT_EQ(sim_NewErrors(), "");
        press(radio, "-");  // the generator has no such tone
        EXPECT_EQ(simDmr_WhereAt(17), "5/2 in a call");
        EXPECT_EQ(sim_NewErrors(), "542(0x10,0x0) ");
        press(radio, "7");
        simDmr_Speak(17.8, 18);  // the over ends before the tones' hang time
        simDmr_At(20);
        press(radio, "8");
        EXPECT_EQ(simDmr_WhereAt(21), "5/2 in a call, talks");
        radio.send("86");
    };
    const auto member = [](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(2), "5/2 in a call, hears");
        simDmr_Speak(5, 7);
        EXPECT_EQ(simDmr_WhereAt(10.5), ON_CONTROL);
        EXPECT_EQ(simDmr_WhereAt(13), "5/2 in a call, hears");
        simDmr_At(21.5);
    };
    for (const bool toldWhenToTalk : {false, true}) {
        SCOPED_TRACE(toldWhenToTalk);
        simDmr_Calls(site, {caller, member}, [=](Personality& pages) {
            pages.set(callDtmf_on, SIM_DMR, 0, 1);
            pages.set(dmrCalls_talkPermit, SIM_DMR, 0, toldWhenToTalk);
        });
    }
}

TEST(DmrSiteCalls, TonesDoNotEndTheOverOfOneWhoHoldsPtt) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B7B1B101");
        simDmr_At(1);
        buttons_Talk(true);
        simDmr_At(2);
        press(radio, "1");
        EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call, talks");
        buttons_Talk(false);
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call");
        press(radio, "2");
        buttons_Talk(true);  // before the tones' over has ended
        EXPECT_EQ(simDmr_WhereAt(9), "5/2 in a call, talks");
        buttons_Talk(false);
        EXPECT_EQ(simDmr_WhereAt(10), "5/2 in a call");
        radio.send("86");
    };
    simDmr_Calls(site, {caller}, [](Personality& pages) { pages.set(callDtmf_on, SIM_DMR, 0, 1); });
}

// The tones' sequence is still on its last pause as he begins.
TEST(DmrSiteCalls, WhoeverAnswersAShortOverBehindADigitIsHeard) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.send("B7B1B101");
        simDmr_At(2);
        press(radio, "1");
        simDmr_Speak(2.2, 2.5);
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call, hears");
        simDmr_At(8);
        radio.send("86");
    };
    const auto member = [](TrunkedRadio&) { simDmr_Speak(3, 7); };
    simDmr_Calls(site, {caller, member},
                 [](Personality& pages) { pages.set(callDtmf_on, SIM_DMR, 0, 1); });
}

// Speech names its key once, maybe before he listens.
TEST(DmrSiteCalls, WhoComesBackToHisGroupAmidEncryptedSpeechHearsTheRestOfIt) {
    SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        takeKeys();
        simDmr_At(0.5);
        radio.dial("*1*101");
        simDmr_Speak(1.5, 12);
        hangUp(radio, 13);
    };
    const auto member = [](TrunkedRadio& radio) {
        takeKeys();
        EXPECT_EQ(simDmr_WhereAt(3), "5/2 in a call, hears");
        radio.dial("*62*2");
        simDmr_At(5);
        radio.dial("*62*1");
        EXPECT_EQ(simDmr_WhereAt(9), "5/2 in a call, hears");
        simDmr_At(13);
    };
    simDmr_Calls(site, {talker, member}, withKey(7));
}

TEST(DmrSiteCalls, OnlyWhoHasTheKeyHearsEncryptedSpeech) {
    SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        takeKeys();
        simDmr_At(0.5);
        radio.dial("*1*101");
        simDmr_Speak(1.5, 3);
        for (double second = 3.5; second < 4.5; second += 0.13) simDmr_Speak(second, second + 0.01);
        EXPECT_EQ(simDmr_WhereAt(5.5), "5/2 in a call");
        hangUp(radio, 5.5);
    };
    const auto listener = [](bool hasKey) {
        return [hasKey](TrunkedRadio&) {
            takeKeys();
            bool heard = false;
            for (double second = 2; second < 3.4; second += 0.01) {
                heard |= simDmr_WhereAt(second).ends_with("hears");
            }
            EXPECT_EQ(heard, hasKey);
            simDmr_At(5.5);
        };
    };
    sim_Fleet({simDmr_Caller(talker, withKey(7)), simDmr_Caller(listener(true), withKey(7)),
               simDmr_Caller(listener(false), withKey(8))});
    EXPECT_TRUE(site.hasPrinted("21 10 07"));
}

// The key comes with the first burst that he hears, before he has joined the call.
TEST(DmrSiteCalls, WhoeverJoinsEncryptedSpeechLateHearsTheRestOfIt) {
    for (const uint32_t seed : {1, 2}) {
        SCOPED_TRACE(seed);
        const SimSite site("dmr");
        for (const char* habit : {"lateEntry", "secondSlot"})
            site.type(std::string("habit ") + habit + " on");
        const auto talker = [](TrunkedRadio& radio) {
            takeKeys();
            simDmr_At(0.5);
            radio.dial("*1*101");
            simDmr_Speak(1.5, 8);
            hangUp(radio, 9);
        };
        const auto late = [](TrunkedRadio& radio) {
            takeKeys();
            radio.dial("2000");
            hangUp(radio, 3);
            EXPECT_TRUE(simDmr_WhereAt(6).ends_with("in a call, hears")) << simDmr_Whereabouts();
            simDmr_At(10);
        };
        sim_Fleet({simDmr_Caller(talker, withKey(7)), simDmr_Caller(late, withKey(7))}, seed);
    }
}

TEST(DmrSiteCalls, EncryptedSpeechIsHeardWhateverIsSaidInTheOtherTimeslot) {
    const SimSite site("dmr");
    site.type("habit secondSlot on");
    const auto other = [](TrunkedRadio& radio) {
        takeKeys();
        simDmr_At(0.5);
        radio.dial("*1*109");
        for (double second = 3.5; second < 7; second += 1) simDmr_Speak(second, second + 0.5);
        EXPECT_EQ(simDmr_Whereabouts(), "37/1 in a call, talks");
        hangUp(radio, 9);
    };
    const auto talker = [](TrunkedRadio& radio) {
        takeKeys();
        simDmr_At(1.5);
        radio.dial("*1*101");
        simDmr_Speak(3, 8);
        hangUp(radio, 9);
    };
    const auto listener = [](TrunkedRadio&) {
        takeKeys();
        for (const double second : {4.4, 5.4, 6.4, 7.4})
            EXPECT_EQ(simDmr_WhereAt(second), "37/2 in a call, hears") << second;
        simDmr_At(10);
    };
    sim_Fleet({simDmr_Caller(other, withKey(9)), simDmr_Caller(talker, withKey(7)),
               simDmr_Caller(listener, withKey(7))});
}

// He may sit on his key, and would be deaf to the others elsewhere.
TEST(DmrSiteCalls, AMemberWhoHasTalkedForTooLongStaysInHisGroupsCall) {
    SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        takeKeys();
        simDmr_At(1);
        radio.dial("*1*101");
        simDmr_Speak(2, 3);
        simDmr_Speak(12, 14);
        hangUp(radio, 18);
    };
    const auto member = [](TrunkedRadio&) {
        takeKeys();
        simDmr_At(4);
        buttons_Talk(true);
        EXPECT_EQ(simDmr_WhereAt(9), "5/2 in a call, talks");
        EXPECT_EQ(simDmr_WhereAt(11.5), "5/2 in a call");
        EXPECT_EQ(simDmr_WhereAt(13), "5/2 in a call, hears") << "though he still holds it";
        buttons_Talk(false);
        simDmr_At(15);
        buttons_Talk(true);
        EXPECT_EQ(simDmr_WhereAt(16), "5/2 in a call, talks");
        buttons_Talk(false);
        simDmr_At(19);
    };
    simDmr_Calls(site, {caller, member},
                 [](Personality& pages) { pages.set(dmrAccess_talkSeconds, SIM_DMR, 0, 6); });
}

TEST(DmrSiteCalls, TimeLimitsEndATalkerAndACall) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     radio.dial("*1*101");
                     simDmr_Speak(1, 5);
                     EXPECT_EQ(simDmr_WhereAt(10), "5/2 in a call") << "he only listens";
                     buttons_Talk(true);
                     EXPECT_EQ(simDmr_WhereAt(15), "5/2 in a call, talks");
                     EXPECT_EQ(simDmr_WhereAt(18), ON_CONTROL);
                     EXPECT_TRUE(simDmr_Told(radio).ends_with("a60007d105"));
                     buttons_Talk(false);

                     site.type("timers 0 0 5 0");  // 5 s between units
                     simDmr_At(19);
                     radio.dial("2000");
                     EXPECT_EQ(simDmr_WhereAt(24), "5/2 in a call");
                     EXPECT_EQ(simDmr_WhereAt(26), ON_CONTROL);
                 }},
                 [](Personality& pages) { pages.set(dmrAccess_talkSeconds, SIM_DMR, 0, 6); });
}

// His radio takes that for the pause in which the call ends. The other one talks on.
TEST(DmrSiteCalls, ACallerInADeadSpotAtTheTimeLimitStaysInHisGroupsCall) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        driveThroughDeadSpot(6, 11);
        EXPECT_EQ(simDmr_WhereAt(12.5), "5/2 in a call, hears");
        hangUp(radio, 15);
        simDmr_At(17);
    };
    const auto member = [](TrunkedRadio&) {
        simDmr_Speak(5, 14);
        simDmr_At(17);
    };
    simDmr_Calls(site, {caller, member},
                 [](Personality& pages) { pages.set(numbering_callSeconds, SIM_DMR, 0, 8); });
}

TEST(DmrSiteCalls, ATalkerWhoseSiteDiesStopsAndRegistersAtTheOther) {
    for (const double untilS : {9.0, 13.5}) {
        SimSite site("dmr"), other("dmr", 2);
        other.type("level -140");
        simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                         radio.dial("*1*101");
                         simDmr_At(1);
                         buttons_Talk(true);
                         simDmr_At(2);
                         site.type("level -140");
                         other.type("level -70");
                         simDmr_At(untilS);
                         buttons_Talk(false);
                         EXPECT_FALSE(has(simDmr_WhereAt(13.5), "talks"));
                         EXPECT_EQ(simDmr_WhereAt(16), "21/1 idle") << untilS;
                         radio.dial("*1*101");
                         EXPECT_EQ(simDmr_WhereAt(17), "21/2 in a call");
                         hangUp(radio, 17);
                     }});
        EXPECT_TRUE(other.hasPrinted("2001 is registered"));
    }
}

// The radio has just asked whether the channel is free, and still learns that it was in step.
TEST(DmrSiteCalls, ATalkerWhoseSiteDiesAsHeBeginsStopsAsSoon) {
    const SimSite site("dmr"), other("dmr", 2);
    other.type("level -140");
    const auto talker = [&](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_At(2);
        buttons_Talk(true);
        simDmr_At(2.09);
        site.type("level -140");
        other.type("level -70");
        EXPECT_FALSE(has(simDmr_WhereAt(14), "talks"));
        buttons_Talk(false);
        EXPECT_EQ(simDmr_WhereAt(20), "21/1 idle");
    };
    const auto probes = [](Personality& pages) { pages.set(dmrCalls_probe, SIM_DMR, 0, 1); };
    simDmr_Calls(site, {talker}, probes, 1);
}

// He is deaf again before his own timeslot has told him of the signal, or of its level.
TEST(DmrSiteCalls, ATalkerWhoHadNoSignalBetweenTwoOversStaysInTheCall) {
    for (const double backS : {5.1, 5.2}) {
        SCOPED_TRACE(backS);
        const SimSite site("dmr");
        const auto talker = [&](TrunkedRadio& radio) {
            radio.dial("*1*101");
            simDmr_At(2);
            buttons_Talk(true);
            simDmr_At(3.3);
            site.type("level -140");
            simDmr_At(5);
            buttons_Talk(false);
            simDmr_At(backS);
            site.type("level -60");
            simDmr_Speak(5.4, 17);
            EXPECT_EQ(simDmr_WhereAt(17.5), "5/2 in a call");
            hangUp(radio, 18);
        };
        simDmr_Calls(site, {talker});
    }
}

TEST(DmrSiteCalls, ACallThatRingsAsItsSiteDiesRingsAgainAtTheOther) {
    for (const char* identity :
         {"identity 123B", "identity 1237"}) {  // the latter needs no request
        SCOPED_TRACE(identity);
        SimSite site("dmr"), other("dmr", 2);
        other.type("level -140");
        other.type(identity);
        const auto caller = [&](TrunkedRadio& radio) {
            radio.dial("2002");
            simDmr_At(1.5);
            site.type("level -140");
            other.type("level -70");
            EXPECT_EQ(simDmr_WhereAt(12), "21/2 in a call");
            hangUp(radio, 12);
        };
        const auto called = [](TrunkedRadio& radio) {
            EXPECT_EQ(simDmr_WhereAt(10), "21/1 rings");
            radio.send("B202");
            simDmr_At(13);
        };
        simDmr_Calls(site, {caller, called});
    }
}

TEST(DmrSiteCalls, WhoseTextEndsAsHisSiteDiesIsAtTheOtherInTime) {
    SimSite site("dmr"), other("dmr", 2);
    other.type("level -140");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     radio.send("810007D200F74869");
                     simDmr_At(0.2);
                     site.type("level -140");
                     other.type("level -70");
                     simDmr_At(1.5);
                     radio.send("86");
                     EXPECT_EQ(simDmr_WhereAt(7), "21/1 idle");
                 }});
}

// The dispatcher has called group 102, and the radio has pressed PTT half a second after the
// message.
TEST(DmrSiteCalls, WhatTheSiteSaysOnThePayloadChannel) {
    const struct {
        const char* what;
        const char* line;
        const char* then;
    } cases[] = {
        {"no PTT", "send on 5/2 AF 00 00 01 000066 FFFECA", "5/2 in a call"},
        {"no PTT in another group", "send on 5/2 AF 00 00 01 000099 FFFECA",
         "5/2 in a call, talks"},
        {"the channel is another group's", "send on 5/2 AF 00 00 05 000099 FFFECA", ON_CONTROL},
        {"it is granted to another one", "send on 5/2 B1 00 0058 000099 0007D0", ON_CONTROL},
        {"another group is cleared", "send on 5/2 AE 00 0051 000099 FFFECA",
         "5/2 in a call, talks"},
        {"cancelled", "send on 5/2 9C 00 00 0F 0007D1 0007D0", ON_CONTROL},
        {"moved out of the band", "send on 5/2 B1 00 3E80 000066 0007D0", "5/2 in a call, talks"},
        {"moved to no frequency", "send on 5/2 B1 00 FFF0 000066 0007D0", "5/2 in a call, talks"},
        {"moved to an empty channel", "send on 5/2 B1 00 0280 000066 0007D0", "40/1 in a call"},
    };
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     for (const auto& one : cases) {
                         SCOPED_TRACE(one.what);
                         site.type("call 102");
                         radio.listen(1000);
                         site.type(one.line);
                         radio.listen(1000);
                         buttons_Talk(dmrCall_GetPhase() == DMR_CALL_PAYLOAD);
                         radio.listen(700);
                         EXPECT_EQ(simDmr_Whereabouts(), one.then);
                         buttons_Talk(false);
                         radio.listen(500);
                         site.type("clear");
                         radio.listen(1000);
                     }
                     radio.listen(9000);  // no sync there
                 }});
    EXPECT_TRUE(site.hasPrinted("P_ACKU"));
}

TEST(DmrSiteCalls, AnEmergencyTakesRadiosOutOfTheirCallBetweenTwoOvers) {
    SimSite site("dmr");
    const auto callsForHelp = [](TrunkedRadio&) {
        simDmr_At(4);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        simDmr_At(12);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        simDmr_At(14);
    };
    const auto joinsHim = [](TrunkedRadio& radio) {
        EXPECT_EQ(simDmr_WhereAt(8), "37/1 in a call, hears");
        EXPECT_EQ(simPanel_Text(), "More urgent call / Clear");
        EXPECT_TRUE(has(simDmr_Told(radio), "a50007d1"));
        EXPECT_TRUE(simPanel_WaitFor("Emergency / 2001", 3000)) << simPanel_Text();
        simDmr_At(14);
    };
    const auto talker = [&](TrunkedRadio& radio) {
        radio.dial("2003");
        simDmr_Speak(2.5, 6);
        joinsHim(radio);
    };
    const auto listener = [&](TrunkedRadio& radio) {
        simDmr_At(1.5);
        radio.send("B202");
        EXPECT_EQ(simDmr_WhereAt(5.5), "5/2 in a call, hears");
        joinsHim(radio);
    };
    simDmr_Calls(site, {callsForHelp, talker, listener}, [](Personality& pages) {
        pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, 1);
    });
}

TEST(DmrSiteCalls, ACallGoesAlongWithASiteThatMovesItsControlChannel) {
    SimSite site("dmr");
    const auto talker = [&](TrunkedRadio& radio) {
        radio.dial("*1*101");
        simDmr_At(1);
        buttons_Talk(true);
        simDmr_At(2);
        site.type("move 9");
        EXPECT_EQ(simDmr_WhereAt(3), "9/2 in a call, talks");
        buttons_Talk(false);
        simDmr_At(4);
        site.type("clear");
        EXPECT_EQ(simDmr_WhereAt(5), "9/1 idle");
    };
    const auto member = [](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(3), "9/2 in a call, hears");
        EXPECT_EQ(simDmr_WhereAt(5), "9/1 idle");
    };
    simDmr_Calls(site, {talker, member});
}

// A called radio may be on the call's channel before the caller's first word.
TEST(DmrSiteCalls, WhoeverKeysBeforeTheCallerIsHeardDoesntTalkOverHim) {
    constexpr double ROUND_S = 4, FIRST_S = 0.1, LAST_S = 0.4, STEP_S = 0.05;
    SimSite site("dmr");
    const auto eachRound = [](auto play) {
        double from = 1;
        for (double after = FIRST_S; after < LAST_S; after += STEP_S, from += ROUND_S) {
            play(from, after);
        }
        simDmr_At(from);
    };
    const auto caller = [&](TrunkedRadio& radio) {
        site.skipPrinted();
        eachRound([&](double from, double) {
            simDmr_Speak(from, from + 1.5);
            hangUp(radio, from + 2.5);
        });
        EXPECT_FALSE(site.hasPrinted("collision")) << site.printed();
    };
    const auto called = [&](TrunkedRadio&) {
        eachRound([&](double from, double after) { simDmr_Speak(from + after, from + 1); });
    };
    simDmr_Calls(site, {caller, called});
}

TEST(DmrSiteCalls, WhoeverKeysEarlyTalksIfTheCallerIsSilent) {
    SimSite site("dmr");
    const auto caller = [](bool hears) {
        return [hears](TrunkedRadio& radio) {
            radio.dial("*1*101");
            EXPECT_EQ(simDmr_WhereAt(1.5), hears ? "5/2 in a call, hears" : "5/2 in a call");
            hangUp(radio, 3);
        };
    };
    const auto called = [](bool touchesPtt) {
        return [touchesPtt](TrunkedRadio&) {
            while (dmrTch_State() < TCH_LISTEN_FIRST) sim_RunFor(10);
            buttons_Talk(true);
            if (touchesPtt) sim_RunFor(60);
            if (touchesPtt) buttons_Talk(false);
            EXPECT_EQ(simDmr_WhereAt(1.5), touchesPtt ? "5/2 in a call" : "5/2 in a call, talks");
            buttons_Talk(false);
            simDmr_At(4);
        };
    };
    for (const bool touchesPtt : {false, true})
        simDmr_Calls(site, {caller(!touchesPtt), called(touchesPtt)});
}

TEST(DmrSiteCalls, WhoeverKeysBeforeTheSiteIsHeardOnTheCallsChannelTalksThere) {
    const SimSite site("dmr");
    site.type("call 102");  // has the control channel's other timeslot
    const auto caller = [](TrunkedRadio& radio) {
        radio.dial("*1*101");
        hangUp(radio, 4);
    };
    const auto called = [&](TrunkedRadio&) {
        while (dmrTch_State() < TCH_JOINING) sim_RunFor(5);
        site.type("level -140");
        sim_RunFor(200);
        EXPECT_EQ(dmrTch_State(), TCH_JOIN_WAIT);
        buttons_Talk(true);
        site.type("level -70");
        EXPECT_EQ(simDmr_WhereAt(2), "37/1 in a call, talks");
        buttons_Talk(false);
        simDmr_At(5);
    };
    simDmr_Calls(site, {caller, called});
}

// The caller still holds PTT as he is answered, and talks on behind that.
TEST(DmrSiteCalls, OfTwoWhoHoldPttWhoHasAnsweredIsHeardFirst) {
    for (const bool answersWithPtt : {true, false}) {
        SCOPED_TRACE(answersWithPtt);
        const SimSite site("dmr");
        const auto caller = [&](TrunkedRadio& radio) {
            radio.dial("2002");
            simDmr_At(1);
            buttons_Talk(true);
            EXPECT_EQ(simDmr_WhereAt(3),
                      answersWithPtt ? "5/2 in a call, hears" : "5/2 in a call, talks");
            EXPECT_EQ(simDmr_WhereAt(4.9), "5/2 in a call, talks");
            simDmr_At(5);
            buttons_Talk(false);
            hangUp(radio, 6);
        };
        const auto called = [&](TrunkedRadio& radio) {
            simDmr_At(2);
            if (answersWithPtt) {
                simDmr_Speak(2, 4);
            } else {
                radio.send("B202");
                EXPECT_EQ(simDmr_WhereAt(3), "5/2 in a call, hears");
            }
            simDmr_At(7);
        };
        simDmr_Calls(site, {caller, called});
    }
}

TEST(DmrSiteCalls, ACallComesInWhileTheRadioWaitsForItsOwn) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("answer queue");
                     simDmr_At(0.1);
                     radio.dial("*1*101");
                     simDmr_At(1);
                     site.type("call 2001");
                     EXPECT_EQ(simDmr_WhereAt(2), "5/1 rings");
                     radio.send("B202");
                     EXPECT_EQ(simDmr_WhereAt(3), "5/2 in a call");
                     hangUp(radio, 3);
                 }});
}

TEST(DmrSiteCalls, WhoeverCallsAUnitWithItsGroupsNumberIsntTakenIntoTheGroupsCall) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("answer queue");
                     simDmr_At(0.1);
                     radio.dial("101");
                     simDmr_At(1);
                     site.type("call 101");
                     EXPECT_EQ(simDmr_WhereAt(3), "5/1 sets up");
                     EXPECT_TRUE(simDmr_Printed(site, {"2001 to 101, call", "2000 to 101 on"}));
                     hangUp(radio, 3);
                     site.type("clear");
                     simDmr_At(5);
                 }});
}

TEST(DmrSiteCalls, WhoeverWasCalledRingsNoLongerOnceTheCallerIsCalledHimself) {
    SimSite site("dmr");
    const auto busy = [](TrunkedRadio& radio) {
        radio.dial("2003");
        EXPECT_EQ(simDmr_WhereAt(3), "5/1 rings");
        radio.send("B202");
        EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call");
        hangUp(radio, 6);
    };
    const auto caller = [](TrunkedRadio& radio) {
        simDmr_At(1.5);
        radio.dial("2001");
        EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call");
        simDmr_At(6);
    };
    const auto called = [](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(1.5), "5/1 rings");
        EXPECT_EQ(simDmr_WhereAt(4), ON_CONTROL);
        simDmr_At(6);
    };
    simDmr_Calls(site, {busy, caller, called});
}

TEST(DmrSiteCalls, WhoeverWasCalledRingsNoLongerAlsoIfTheSecondCallerHangsUpAtOnce) {
    SimSite site("dmr");
    const auto busy = [](TrunkedRadio& radio) {
        radio.dial("2003");
        EXPECT_EQ(simDmr_WhereAt(4), ON_CONTROL);
    };
    const auto caller = [](TrunkedRadio& radio) {
        simDmr_At(1.5);
        radio.dial("2001");
        simDmr_At(1.6);
        radio.send("86");
        simDmr_At(4);
    };
    const auto called = [](TrunkedRadio&) {
        EXPECT_EQ(simDmr_WhereAt(1.5), "5/1 rings");
        EXPECT_EQ(simDmr_WhereAt(4), ON_CONTROL);
    };
    simDmr_Calls(site, {busy, caller, called});
}

TEST(DmrSiteCalls, TwoWhoCallEachOtherAtOnceHaveOneCall) {
    SimSite site("dmr");
    const auto caller = [&](TrunkedRadio& radio) {
        radio.dial("2002");
        simDmr_At(1.5);
        site.type("send 9C 00 01 00 0007D1 0007D2");  // what the other one has asked for meanwhile
        EXPECT_EQ(simDmr_WhereAt(3), "5/1 sets up");
        EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call");
        hangUp(radio, 5);
    };
    const auto called = [](TrunkedRadio& radio) {
        simDmr_At(3);
        radio.send("B202");
        simDmr_At(6);
    };
    simDmr_Calls(site, {caller, called});
}

TEST(DmrSiteCalls, MessagesReachWhoeverCallsOrRings) {
    SimSite site("dmr");
    const auto hears = [](TrunkedRadio& radio) {
        simDmr_At(5);
        const std::string told = simDmr_Told(radio);
        EXPECT_TRUE(has(told, "f74869")) << told;    // "Hi" to the group
        EXPECT_TRUE(has(told, "f74f6e65")) << told;  // "One" to the unit
        EXPECT_TRUE(has(told, "800007d0")) << told;  // the dispatcher's status
    };
    const auto caller = [&](TrunkedRadio& radio) {
        radio.dial("2002");
        simDmr_At(2);
        for (const char* line : {"text 101 Hi", "text 2001 One", "text 2002 One", "status 101 6"}) {
            site.type(line);
            radio.listen(600);
        }
        hears(radio);
        EXPECT_EQ(simDmr_WhereAt(6), "5/2 in a call");
        hangUp(radio, 6);
    };
    const auto called = [&](TrunkedRadio& radio) {
        hears(radio);
        radio.send("B202");
        simDmr_At(7);
    };
    simDmr_Calls(site, {caller, called});
}

TEST(DmrSiteCalls, AnAlarmIsShownToWhoeverCallsOrRingsAndStaysBehindTheCall) {
    SimSite site("dmr");
    const auto isShown = [](const char* text) {
        EXPECT_TRUE(simPanel_WaitFor(text, 500)) << simPanel_Text();
    };
    const auto caller = [&](TrunkedRadio& radio) {
        radio.dial("2002");
        simDmr_At(2);
        site.type("status 101 126");
        isShown("Emergency / 2000");
        simPanel_Press("right");
        isShown("Ringing");
        simDmr_At(5);
        radio.send("86");
        simDmr_At(7);
        isShown("Emergency / 2000");
    };
    const auto called = [&](TrunkedRadio&) {
        simDmr_At(2.3);
        isShown("Emergency / 2000");
        simPanel_Press("right");
        isShown("Call from");
        simPanel_Press("right");
        EXPECT_EQ(simDmr_WhereAt(4), "5/2 in a call");
        simDmr_At(7);
        isShown("Emergency / 2000");
    };
    simDmr_Calls(site, {caller, called});
}

TEST(DmrSiteCalls, WhoCallsForHelpIsNamedAlsoWhereTalkersAreNot) {
    SimSite site("dmr");
    const auto callsForHelp = [](TrunkedRadio&) {
        simDmr_At(1);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        simDmr_At(4.5);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        simDmr_At(8);
    };
    const auto looks = [](TrunkedRadio&) {
        simDmr_At(4);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency / 2001")) << simPanel_Text();
        simDmr_At(8);
    };
    simDmr_Calls(site, {callsForHelp, looks}, [](Personality& pages) {
        pages.set(trunkedHome_textHold, 0, 0, 1);
        pages.set(trunkedHome_textCountdown, 0, 0, 1);
    });
}

// The site gives him his group's call where that stands already. Behind it PTT calls the group,
// also right after "Clear".
TEST(DmrSiteCalls, WhoeverTalksWithAGroupSeesWhoCallsItForHelp) {
    SimSite site("dmr");
    const auto talker = [](TrunkedRadio& radio) {
        simDmr_Speak(0.5, 2);
        simDmr_At(4);
        EXPECT_EQ(simPanel_Text(), "Emergency / Base / OK");
        simPanel_Press("right");
        for (const double second : {6, 15, 16}) {  // nor when another one answers him
            simDmr_At(second);
            EXPECT_EQ(simPanel_Text().find("Emergency"), std::string::npos) << second;
        }
        hangUp(radio, 18);
        simDmr_At(19);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Base / Clear  Call log");
        simPanel_Press("left");
        simDmr_Speak(20, 21);
        EXPECT_EQ(simDmr_WhereAt(21.5), "5/2 in a call");
        hangUp(radio, 22);
    };
    const auto callsForHelp = [](TrunkedRadio&) {
        simDmr_At(3);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        simDmr_At(16.2);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        simDmr_At(17.9);
        EXPECT_EQ(simPanel_Text().find("Emergency"), std::string::npos) << simPanel_Text();
        simDmr_At(22.5);
    };
    const auto joinsForHisSake = [](TrunkedRadio& radio) {
        hangUp(radio, 2.5);
        simDmr_At(4);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency / Base")) << simPanel_Text();
        simDmr_Speak(14, 15.5);
        simDmr_At(22.5);
    };
    simDmr_Calls(site, {talker, callsForHelp, joinsForHisSake});
}

// He does so while the site deals with an application's text.
template <class Then>
void pressesPttAmidAText(SimSite& site, const char* answer, double second, Then then) {
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     SimApplication app;
                     site.type(answer);
                     simDmr_At(0.1);
                     app.sendText("dmr-unit:2002", "Hello");
                     simDmr_At(second);
                     panel_Do("talk on");
                     then();
                     panel_Do("talk off");
                     radio.send("86");
                     simDmr_At(4);
                 }});
}

TEST(DmrSiteCalls, ATextThatMakesWayForTheTalkKeyLetsACallerRingAtOnce) {
    SimSite site("dmr");
    pressesPttAmidAText(site, "answer queue", 1, [&] {
        simDmr_At(1.2);
        site.type("send 9C 00 01 00 0007D1 0007D3");
        EXPECT_EQ(simDmr_WhereAt(2), "5/1 rings");
    });
}

TEST(DmrSiteCalls, PttDoesNotWaitForAMessageThatTheSiteHasNotHeard) {
    SimSite site("dmr");
    pressesPttAmidAText(site, "answer ignore", 1, [&] {
        simDmr_At(1.6);
        EXPECT_TRUE(site.hasPrinted("2001 to 101, group call"));
        site.type("answer accept");
    });
}

TEST(DmrSiteCalls, ASiteThatAsksAgainForAMessageThatHasMadeWayDoesNotHoldUpTheCall) {
    SimSite site("dmr");
    pressesPttAmidAText(site, "answer ignore", 0.4, [&] {
        simDmr_At(1.1);
        site.type("send 9C 00 00 04 00 07D1 FFFEC5");
        simDmr_At(1.3);
        EXPECT_TRUE(site.hasPrinted("2001 to site, refused by the unit"));
        site.type("answer accept");
        simDmr_At(3);
        EXPECT_TRUE(site.hasPrinted("Voice_LC_Header 2001 to group 101"));
    });
}

TEST(DmrSiteCalls, ACallForHelpReachesARadioThatRingsOrWaitsForItsOwnCall) {
    const auto change = [](Personality& pages) {
        pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, 1);
        pages.set(permissions_serviceMode, SIM_DMR, 0, 1);
    };
    for (const bool rings : {true, false}) {
        SimSite site("dmr");
        const auto talker = [](TrunkedRadio& radio) {
            simDmr_At(2);
            radio.dial("*9*1*101");
            simDmr_Speak(3.5, 6);
            hangUp(radio, 7);
            simDmr_At(9);
        };
        const auto busy = [&, rings](TrunkedRadio& radio) {
            site.type(rings ? "call 2002" : "answer queue");
            if (!rings) radio.dial("2003");
            EXPECT_EQ(simDmr_WhereAt(1.5), rings ? "5/1 rings" : "5/1 sets up");
            site.type("answer accept");
            EXPECT_EQ(simDmr_WhereAt(5), "5/2 in a call, hears");
            EXPECT_EQ(recQueue_Find(2000, 0), rings ? 0 : -1) << "whose call was missed";
            simDmr_At(9);
        };
        simDmr_Calls(site, {talker, busy}, change);
    }
}

TEST(DmrSiteCalls, WhoRangBeforeAnotherCallerIsNotedAsMissed) {
    SimSite site("dmr");
    const auto called = [&](TrunkedRadio& radio) {
        site.type("send 9C 00 01 00 0007D1 0007D2");
        EXPECT_EQ(simDmr_WhereAt(1), "5/1 rings");
        site.type("send 9C 00 01 00 0007D1 0007D3");
        simDmr_At(2);
        EXPECT_EQ(simDmr_Told(radio), "a40007d20008 a40007d30008");
        site.type("send 9C 00 01 0F 0007D1 0007D3");
        simDmr_At(8);
        const uint16_t numbers[] = {2002, 2003};
        for (const uint16_t caller : numbers) EXPECT_GE(recQueue_Find(caller, 0), 0) << caller;
    };
    simDmr_Calls(site, {called},
                 [](Personality& pages) { pages.set(permissions_serviceMode, SIM_DMR, 0, 1); });
}

TEST(DmrSiteCalls, RequestsAreRepeatedAlthoughTheSiteSpeaksOfAnotherUnit) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("reply 9C 00 00 04 0007D1 0007D2");
                     simDmr_At(0.1);
                     radio.dial("*9*1*101");
                     EXPECT_EQ(simDmr_WhereAt(3), "5/2 in a call");
                     hangUp(radio, 3);

                     simDmr_At(4);
                     site.type("call 2001");
                     simDmr_At(5);
                     site.type("reply A0 00 00 4C 0007D1 0007D3");
                     simDmr_At(5.1);
                     radio.send("B202");
                     EXPECT_EQ(simDmr_WhereAt(8), "5/2 in a call");
                     hangUp(radio, 8);
                 }});
}

// Neither an alarm by a status alone nor one amid his group's call is a call that comes.
TEST(DmrSiteCalls, TheHornAlsoTellsOfACallForHelpWithoutACallOfItsOwn) {
    for (const uint32_t status :
         {NUMBERING_EMERGENCY_STATUS_NONE, NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL}) {
        SCOPED_TRACE(status);
        SimSite site("dmr");
        const bool isAmidCall = status == NUMBERING_EMERGENCY_STATUS_NONE;
        const auto talks = [&](TrunkedRadio& radio) {
            if (isAmidCall) simDmr_Speak(0.5, 2);
            if (isAmidCall) hangUp(radio, 7);
            simDmr_At(9);
        };
        const auto isOutside = [&](TrunkedRadio&) {
            osMsg_Call<alertOut_Toggle>(TASK_ID_PERS);
            simDmr_At(2.9);
            EXPECT_FALSE(alertOut_AnyRunning()) << "it has told of the group's call";
            simDmr_At(4);
            EXPECT_TRUE(alertOut_AnyRunning());
            simDmr_At(9);
        };
        const auto callsForHelp = [](TrunkedRadio&) {
            simDmr_At(3);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            simDmr_At(6);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
            simDmr_At(9);
        };
        simDmr_Calls(site, {talks, isOutside, callsForHelp}, [&](Personality& pages) {
            pages.set(numbering_emergencyStatus, SIM_DMR, 0, status);
            pages.set(alertOptions_seconds, 0, 0, 2);
            pages.set(alertOptions_otherSeconds, 0, 0, 2);
        });
    }
}
