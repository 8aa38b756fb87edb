// Statuses, texts, polls and lists of groups on the control channel of a DMR tier III site.
#include <algorithm>

#include "settings/dmrSystems.h"
#include "settings/links.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/testing/dmrCallers.h"
#include "sim/testing/frontPanel.h"
#include "trunking/system/huntCallEvents.h"

namespace {

// The first message that the site hears behind a typed line, in its words. Empty: none.
std::string answerTo(const SimSite& site, TrunkedRadio& radio, const std::string& line) {
    const size_t before = site.printed().size();
    site.type(line);
    radio.listen(900);
    const std::string printed = site.printed();
    const size_t heard = printed.find("< ", before);
    return heard == std::string::npos ? ""
                                      : printed.substr(heard, printed.find('\n', heard) - heard);
}

struct Question {
    const char* what;
    const char* line;
    const char* answer;     // a part of it; empty: there is none
    const char* told = "";  // the terminal
};
void ask(const SimSite& site, TrunkedRadio& radio, std::initializer_list<Question> questions) {
    for (const Question& question : questions) {
        SCOPED_TRACE(question.what);
        radio.heard();
        const std::string answer = answerTo(site, radio, question.line);
        EXPECT_TRUE(*question.answer ? answer.find(question.answer) != std::string::npos
                                     : answer == "")
            << answer;
        EXPECT_EQ(simDmr_Told(radio), question.told);
    }
}

bool follows(uint32_t group) {
    const HuntListedAddress* list;
    const uint8_t count = hunt_GetAddressList(&list);
    return std::ranges::count(std::span(list, count), group, &HuntListedAddress::address) != 0;
}

void withGroupLists(Personality& pages) { pages.set(numbering_groupLists, SIM_DMR, 0, 1); }

}  // namespace

TEST(DmrSiteMessages, GoFromOneTerminalToAnother) {
    static const struct {
        std::string sent;
        std::string arrives;
    } messages[] = {
        {"800007D20005", "800007d10005"},
        {"800007D20063", "800007d10063"},
        {"800000652007", "800007d10007"},  // to group 101
        {"810007D200F74869", "810007d100f74869"},
        {"810007D200F7" + std::string(92, '4'), "820007d100f7" + std::string(92, '4')},
        {"810007D200B7" + std::string(104, '3'), "820007d100b7" + std::string(104, '3')},  // 7 bits
        {"810007D2005704180432", "810007d1005704180432"},                                  // 16
        {"810007D20097010203", "810007d10097010203"},                                      // digits
        {"810007D20082A5E0", "810007d10082a5e0"},  // 11 bits
        {"8100006520F74869", "810007d100f74869"},
    };
    SimSite site("dmr");
    const auto sender = [](TrunkedRadio& radio) {
        for (const auto& message : messages) {
            simDmr_At(2.0 * (&message - messages));
            radio.send(message.sent);
            radio.listen(1900);
            EXPECT_TRUE(simDmr_Told(radio).starts_with("c0")) << message.sent;
        }
    };
    const auto receiver = [](TrunkedRadio& radio) {
        for (const auto& message : messages) {
            simDmr_At(2.0 * (&message - messages) + 1.9);
            EXPECT_EQ(simDmr_Told(radio), message.arrives);
        }
    };
    simDmr_Calls(site, {sender, receiver});
    EXPECT_TRUE(site.hasPrinted("40 04 00 07 D2 00 07 D1 80 1B"));
}

// Each has asked the site before the other one's message comes.
TEST(DmrSiteMessages, TwoWhoWriteToEachOtherAtOnceReadBoth) {
    const SimSite site("dmr");
    const auto writes = [](const char* message, const char* arrives) {
        return [=](TrunkedRadio& radio) {
            radio.send(message);
            simDmr_At(6);
            const std::string told = simDmr_Told(radio);
            EXPECT_NE(told.find(arrives), std::string::npos) << told;
        };
    };
    simDmr_Calls(site, {writes("800007D20005", "800007d20006"),  // statuses
                        writes("800007D10006", "800007d10005")});
    simDmr_Calls(site, {writes("810007D200F74869", "810007d200f74f6b"),  // texts
                        writes("810007D100F74F6B", "810007d100f74869")});
}

TEST(DmrSiteMessages, ATerminalIsToldThatACallHasEndedItsMessage) {
    const SimSite site("dmr");
    const auto writes = [&](TrunkedRadio& radio) {
        radio.send("810007D000F74869");
        radio.listen(20);
        site.type("call 101");
        simDmr_At(3);
        EXPECT_TRUE(simDmr_Told(radio).starts_with("a60007d101 a40007d00020"));
        site.type("clear");
    };
    simDmr_Calls(site, {writes});
}

// Else the other one's request covers the receiver's answer, and the site repeats the message.
TEST(DmrSiteMessages, ComeOnceThoughAnotherRadioAsksForSomethingMeanwhile) {
    SimSite site("dmr");
    constexpr unsigned TURNS = 5;
    constexpr double TURN_S = 2, LATER_S = 0.1, STEP_S = 0.02;
    const auto sends = [](const char* message, double laterS, double stepS) {
        return [=](TrunkedRadio& radio) {
            for (unsigned turn = 0; turn < TURNS; turn++) {
                simDmr_At(turn * (TURN_S + stepS) + laterS);
                radio.send(message);
            }
            simDmr_At(TURNS * TURN_S + 1);
        };
    };
    const auto receives = [&](TrunkedRadio& radio) {
        simDmr_At(TURNS * TURN_S + 1);
        EXPECT_EQ(simDmr_Count(simDmr_Told(radio), "800007d10005"), TURNS);
    };
    simDmr_Calls(site,
                 {sends("800007D20005", 0, 0), receives, sends("800007D00006", LATER_S, STEP_S)});
}

TEST(DmrSiteMessages, OneThatTheSiteSendsAgainForWantOfAnAnswerComesOnce) {
    constexpr struct {
        const char *sent, *told, *again;
    } cases[] = {{"udt 40 04 0007D1 0007D0 80 1A 4869", "810007d000f74869", "text 2001 Hi"},
                 {"send 9C 00 02 07 00 07 D1 00 07 D0", "800007d00004", "status 2001 4"}};
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     for (const auto& row : cases) {
                         for (int tries = 0; tries < 4; tries++) {
                             site.type(row.sent);
                             radio.listen(480);
                         }
                         EXPECT_EQ(simDmr_Told(radio), row.told);
                         radio.listen(1500);
                         site.type(row.again);
                         EXPECT_EQ(radio.await("8"), row.told);
                     }
                     EXPECT_EQ(site.timesPrinted("2001 to 2000, accepted"), 10u);
                 }});
}

TEST(DmrSiteMessages, AnIdleRadioAnswersWhatItIsAsked) {
    SimSite site("dmr");
    simDmr_Calls(
        site, {[&](TrunkedRadio& radio) {
            ask(site, radio,
                {
                    {"a duplex call", "send 9C 00 00 0A 0007D1 0007D0", "reason 22"},
                    {"a group's data call", "send 9C 00 00 03 0007D1 0007D0", ""},
                    {"is its group there", "send 9C 00 00 41 000065 0007D0", "accepted"},
                    {"its own old request", "send 9C 00 00 00 0007D2 0007D1", ""},
                    {"a cancel of nothing", "send 9C 00 00 0F 0007D1 0007D0", "accepted"},
                    {"its status", "status 2001 127", "has status 0", "800007d0007f"},
                    {"a status of the system", "status 2001 110", "not supported"},
                    {"an alarm", "status 2001 126", "accepted", "800007d0007e"},
                    {"no position", "locate 2001", "not supported"},
                    {"nor in one block", "burst 5/1 11 00 00 00 00 00 00 00 0007D1", "not supp"},
                    {"its IP address", "send 9C 00 0C 06 0007D1 0007D0", "format 6, 0A 01 00 01"},
                    {"its board", "send 9C 58 00 06 0007D1 FFFEF0", "format 9, 2"},
                    {"its name", "send 9C 58 06 06 0007D1 FFFEF0", "09 55 6E 69 74 20 32"},
                    {"no such item", "send 9C 58 0A 06 0007D1 FFFEF0", "refused"},
                    {"its level, -70 dBm", "send 9C 58 00 06 0007D1 FFFEF1", "4B E8 C"},
                    {"groups, without leave", "groups 2001 500", "not supported"},
                    {"an IP address", "udt 4006 0007D1 0007D0 601A 0A010001", "not supp"},
                    {"a text to everybody", "udt 0004 FFFFFF 0007D0 801A 4869", "",
                     "810007d000f74869"},
                    {"a text that is all padding", "udt 4004 0007D1 0007D0 F81A 41", "accepted",
                     "810007d000f7"},
                    {"a grant outside the band", "send B1 00 3E80 000065 0007D0", ""},
                    {"a grant without frequencies", "send B1 00 FFF0 000065 0007D0", ""},
                });
        }});
}

TEST(DmrSiteMessages, ATerminalIsLentNoModem) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[](TrunkedRadio& radio) {
                     EXPECT_EQ(radio.ask("900000"), "90000002");
                     EXPECT_EQ(radio.ask("9100004869"), "9000000a");
                 }},
                 [](Personality& pages) { pages.set(dataLink_frameLength, 0, 0, 2); });
}

TEST(DmrSiteMessages, ARadioThatIsNotToBeDisturbedRefuses) {
    SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     radio.dial("*49#");
                     radio.listen(200);
                     ask(site, radio,
                         {{"a call", "call 2001", "refused", "e50007d00007"},
                          {"a group's call", "call 101", ""},
                          {"a status", "status 2001 5", "refused"},
                          {"a text", "text 2001 Hi", "refused"}});
                     EXPECT_EQ(simDmr_Whereabouts(), "5/1 idle");
                     radio.dial("#49#");
                     radio.listen(200);
                     ask(site, radio, {{"again", "status 2001 5", "accepted", "800007d00005"}});
                 }});
}

TEST(DmrSiteMessages, WhoTakesNoCallsTakesNoneWhileHeAsksForSomethingEither) {
    constexpr uint32_t CALL_BACKS = 3;
    constexpr struct {
        const char* dials;
        uint32_t serviceMode;
        const char* answer;
    } rows[] = {{"*49#", 0, "refused by the unit"}, {"", CALL_BACKS, "will call back"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.answer);
        SimSite site("dmr");
        const auto play = [&](TrunkedRadio& radio) {
            radio.dial(row.dials);
            radio.listen(200);
            site.type("answer ignore");
            radio.send("800007D20005");
            ASSERT_TRUE(radio.awaitSite(site, "status 5", 1000));
            site.type("call 2001");
            EXPECT_TRUE(radio.awaitSite(site, row.answer, 1000)) << site.printed();
            if (*row.dials) site.type("call 101");
            radio.listen(500);
            EXPECT_EQ(simDmr_Whereabouts(), "5/1 sets up");
            site.type("answer accept");
            radio.listen(4000);
        };
        simDmr_Calls(site, {play}, [&](Personality& pages) {
            pages.set(permissions_serviceMode, SIM_DMR, 0, row.serviceMode);
        });
    }
}

TEST(DmrSiteMessages, WhoTakesNoCallsHearsOfSomebodyInNeedWhileHeAsksForSomething) {
    for (const char* call : {"call 101 emergency", "call 2001 emergency"}) {
        SCOPED_TRACE(call);
        SimSite site("dmr");
        const auto play = [&](TrunkedRadio& radio) {
            radio.dial("*49#");
            radio.listen(200);
            site.type("answer ignore");
            radio.send("800007D20005");
            ASSERT_TRUE(radio.awaitSite(site, "status 5", 1000));
            site.type(call);
            radio.listen(1000);
            EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call");
            site.type("clear");
            radio.listen(2000);
        };
        simDmr_Calls(site, {play});
    }
}

// Some sites tell those in a call of others.
TEST(DmrSiteMessages, WhoIsNotToBeDisturbedStaysInHisOwnCallThoughHisGroupIsCalled) {
    constexpr struct {
        bool isBarred;
        const char *grant, *leadsTo;
    } rows[] = {{false, "B1 00 02 50 00 00 65 00 07 D0", "37/1 in a call"},
                {true, "B1 00 02 50 00 00 65 00 07 D0", "5/2 in a call"},
                {true, "B1 00 02 52 00 00 65 00 07 D0", "37/1 in a call"}};  // somebody needs help
    for (const auto& row : rows) {
        SimSite site("dmr");
        const auto play = [&](TrunkedRadio& radio) {
            if (row.isBarred) radio.dial("*49#");
            radio.dial("*1*102");
            radio.listen(2000);
            site.type("call 101");
            site.type(std::string("send on 5/2 ") + row.grant);
            radio.listen(1000);
            EXPECT_EQ(simDmr_Whereabouts(), row.leadsTo);
            site.type("clear");
            radio.listen(2000);
        };
        simDmr_Calls(site, {play});
    }
}

TEST(DmrSiteMessages, APositionIsPolledAndGoesAlongWithRequests) {
    SimSite site("dmr");
    const auto asker = [](TrunkedRadio& radio) {
        radio.send("840007D20005");
        EXPECT_TRUE(radio.await("81").starts_with("810007d20037"));
        radio.listen(500);
        radio.send("800007D00005");
        EXPECT_NE(radio.await("c0"), "");
    };
    const auto asked = [&](TrunkedRadio& radio) {
        simDmr_At(4);
        ask(site, radio,
            {{"in one block", "burst 5/1 11 00 00 00 00 00 00 00 0007D2", "USBD"},
             {"two frames later", "burst 5/1 11 08 00 00 00 00 00 00 0007D2", "USBD"}});
    };
    simDmr_Calls(site, {asker, asked}, [](Personality& pages) {
        pages.set(airOptions_fixedPosition, 0, 0, 1);  // a fixed position
        pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        pages.set(dmrData_statusPriority, SIM_DMR, 0, 1);
    });
    EXPECT_TRUE(
        simDmr_Printed(site, {"C_UDTHU 2002 to 2001", "C_UDTHU 2001 to site", "status 5 from"}));
}

// As a control room's computer, which polls one vehicle after the other.
TEST(DmrSiteMessages, WhoeverPollsIsReachedByOthersMeanwhile) {
    for (const std::string line : {"status 2001 5", "text 2001 Hi", "locate 2001"}) {
        SCOPED_TRACE(line);
        SimSite site("dmr");
        const auto asker = [&](TrunkedRadio& radio) {
            simDmr_At(4);
            site.type(line);
            radio.send("840007D20005");
            EXPECT_NE(radio.await("810007d2", 2000), "");
        };
        const auto asked = [](TrunkedRadio& radio) { radio.listen(8000); };
        simDmr_Calls(site, {asker, asked}, [](Personality& pages) {
            pages.set(airOptions_fixedPosition, 0, 0, 1);
            pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        });
        EXPECT_EQ(site.timesPrinted("C_AHOY  2000 to 2001"), 1u) << site.printed();
    }
}

TEST(DmrSiteMessages, APollForTheStatusGetsThePositionOnlyWhereThePagesAllowIt) {
    for (const bool allowed : {false, true}) {
        SCOPED_TRACE(allowed);
        SimSite site("dmr");
        const auto play = [&](TrunkedRadio& radio) {
            EXPECT_NE(answerTo(site, radio, "status 2001 127").find("has status 0"),
                      std::string::npos);
        };
        simDmr_Calls(site, {play}, [=](Personality& pages) {
            pages.set(airOptions_fixedPosition, 0, 0, 1);  // a fixed position
            pages.set(dataOptions_reportsOn, SIM_DMR, 0, allowed);
        });
        EXPECT_EQ(site.hasPrinted("C_UDTHU 2001 to 2000"), allowed) << site.printed();
    }
}

TEST(DmrSiteMessages, TheSiteAssignsGroups) {
    SimSite site("dmr");
    const auto play = [&](TrunkedRadio& radio) {
        EXPECT_NE(answerTo(site, radio, "groups 2001 500 501").find("accepted"), std::string::npos);
        EXPECT_TRUE(follows(500) && follows(501));
        site.type("call 501");
        EXPECT_NE(radio.await("a4"), "");
        radio.listen(500);
        site.type("clear");
        radio.listen(1500);
        ask(site, radio,
            {{"no address", "udt 4001 0007D1 FFFED6 0024 01FFFEC0000000000000", "refused"},
             {"one with a name", "udt 400A 0007D1 FFFED6 0024 00 0001F6 004F00700073",
              "accepted"}});
        EXPECT_TRUE(follows(500));
        site.type("call 502");
        EXPECT_NE(radio.await("a4"), "");
        radio.listen(500);
        EXPECT_EQ(simPanel_Text(), "Ops / 2000 / End  Menu");
        site.type("clear");
        radio.listen(1500);
        answerTo(site, radio, "groups 2001");
        EXPECT_FALSE(follows(500));
    };
    simDmr_Calls(site, {play}, withGroupLists);
}

TEST(DmrSiteMessages, ATerminalSetsAndReadsTheGroupsOfAnotherRadio) {
    SimSite site("dmr");
    const auto dispatcher = [](TrunkedRadio& radio) {
        radio.send("850007D2000001000001F40001F5");
        EXPECT_NE(radio.await("c0"), "");
        simDmr_At(3);
        radio.send("850007D20001");
        EXPECT_NE(radio.await("8").find("0001f40001f5"), std::string::npos);
    };
    const auto member = [](TrunkedRadio&) {
        simDmr_At(3);
        EXPECT_TRUE(follows(500) && follows(501));
        simDmr_At(5);
    };
    simDmr_Calls(site, {dispatcher, member}, withGroupLists);
}

TEST(DmrSiteMessages, TheRadioTellsTheSiteItsGroups) {
    for (const uint32_t form : {0, 1}) {
        SimSite site("dmr");
        simDmr_Calls(site, {[](TrunkedRadio&) { simDmr_At(4); }}, [form](Personality& pages) {
            pages.set(numbering_sendsGroups, SIM_DMR, 0, 1);
            pages.set(numbering_groupsForm, SIM_DMR, 0, form);
        });
        EXPECT_TRUE(simDmr_Printed(site, {"is registered", "C_UDTHU",
                                          form == 0 ? "00 00 65 00 00 66 00 00 67" : "101 102 103",
                                          form == 0 ? "done" : "attached"}));
    }
}

TEST(DmrSiteMessages, ARequestThatDiversionsLeadInACircleEnds) {
    const SimSite site("dmr");
    const auto sender = [](TrunkedRadio& radio) {
        simDmr_At(2);
        radio.send("800007D20005");
        EXPECT_EQ(radio.await("b4", 8000), "b403");
        radio.listen(500);
        radio.dial("2000");
        EXPECT_NE(radio.await("c4", 8000), "");
        radio.send("86");
    };
    const auto diverted = [](TrunkedRadio& radio) {
        radio.send("870007D20000");  // to itself
        EXPECT_NE(radio.await("c7"), "");
        simDmr_At(20);
    };
    simDmr_Calls(site, {sender, diverted});
}

TEST(DmrSiteMessages, WhoAsksWhileTheRadioRegistersAgainIsServedBehindThat) {
    constexpr struct {
        const char* request;
        const char* atSite;
    } rows[] = {{"800007D00005", "status 5 from 2001"},
                {"A40007D00008", " call from 2001"},
                {"A50007D00008", "emergency call from 2001"}};
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     for (const auto& row : rows) {
                         site.type("answer ignore");
                         site.type("reregister");
                         ASSERT_TRUE(radio.awaitTrace("ForceReg"));
                         radio.send(row.request);
                         radio.listen(500);
                         site.type("answer accept");
                         EXPECT_TRUE(radio.awaitSite(site, row.atSite, 3000));
                         radio.listen(1000);
                         radio.send("86");
                         radio.listen(4000);
                     }
                 }});
}

TEST(DmrSiteMessages, ATextToItsGroupComesWhileTheRadioRegistersAgain) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("answer ignore");
                     site.type("reregister");
                     ASSERT_TRUE(radio.awaitTrace("ForceReg"));
                     site.type("text 101 Hello");
                     EXPECT_NE(radio.await("81"), "");
                     site.type("answer accept");
                     radio.listen(5000);
                 }});
}

// The site grants that call only once.
TEST(DmrSiteMessages, WhoeverWritesAsSoonAsHeHasRegisteredJoinsTheCallThatHisGroupHasMeanwhile) {
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) {
                     site.type("answer ignore");
                     site.type("reregister");
                     ASSERT_TRUE(radio.awaitTrace("ForceReg"));
                     site.type("call 101");
                     radio.listen(500);
                     radio.send("800007D00005");
                     site.type("answer accept");
                     radio.listen(5000);
                     EXPECT_EQ(simDmr_Whereabouts(), "5/2 in a call");
                     site.type("clear");
                     radio.listen(1000);
                 }});
}
