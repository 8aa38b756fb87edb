// Applications work whole radios at a trunking site through the device API.
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr char INTENT[] = "voice/v0/talk/intent";
constexpr uint32_t IN_SERVICE_MS = 12'000;

struct Network {
    SimSystem system;
    const char* site;
    std::string first, second, group, missing;
};
void PrintTo(const Network& network, std::ostream* out) { *out << network.site; }
const Network networks[] = {
    {SIM_MPT, "mpt", "mpt-1343:40", "mpt-1343:41", "mpt-1343:90", "mpt-1343:49"},
    {SIM_DMR, "dmr", "dmr-unit:2001", "dmr-unit:2002", "dmr-group:101", "dmr-unit:2009"},
};

struct ApplicationsAtASite : testing::TestWithParam<Network> {
    using Part = std::function<void(SimApplication& app)>;
    void run(const Part& first, const Part& second, const PagesChange& change = {}) {
        const SimSite site(GetParam().site);
        const auto inService = [](const Part& part) {
            return [&part](TrunkedRadio&) {
                SimApplication app;
                sim_RunUntil(IN_SERVICE_MS);
                part(app);
            };
        };
        sim_TrunkedFleet(GetParam().system, {inService(first), inService(second)}, change);
    }
};

}  // namespace

TEST_P(ApplicationsAtASite, DialAnswerTalkAndHangUp) {
    const Network& net = GetParam();
    const std::string parties = net.first + " > " + net.second;
    const auto calls = [&](SimApplication& app) {
        EXPECT_EQ(sim_Decoded<api_RadioNetworkStatus>(app.get("network/v0")).status, 5u);
        EXPECT_TRUE(sim_Decoded<api_Identity>(app.get("identity/v0")).has_uri);
        EXPECT_EQ(app.dial(net.second.c_str(), 12), "4.00 Payload empty or no target");
        EXPECT_EQ(app.dial(net.second.c_str()), "2.01");
        sim_RunUntil(17'000);
        EXPECT_EQ(app.session(), "180 out " + parties);
        EXPECT_EQ(app.answer(), "5.03 Can't answer own call");
        sim_RunUntil(21'000);
        EXPECT_EQ(app.session(), "200 out " + parties);
        app.put(INTENT);
        sim_RunUntil(24'000);
        EXPECT_EQ(app.talkState(), "talking");
        EXPECT_EQ(app.talker(), "own");
        app.del(INTENT);
        sim_RunUntil(29'000);
        EXPECT_EQ(app.session(), "487 out " + parties);

        EXPECT_EQ(app.dial(net.missing.c_str()), "2.01");
        sim_RunUntil(45'000);
        app.sessionPath = "voice/v0/sessions/01";
        EXPECT_GT(std::stoi(app.session()), 400);
        EXPECT_EQ(app.dial(net.group.c_str()), "2.01");
        sim_RunUntil(50'000);
    };
    const auto answers = [&](SimApplication& app) {
        sim_RunUntil(18'000);
        EXPECT_EQ(app.session(), "180 in " + parties);
        EXPECT_EQ(app.answer(), "2.01");
        sim_RunUntil(23'000);
        EXPECT_EQ(app.session(), "200 in " + parties);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open"));
        EXPECT_TRUE(app.talker().starts_with("remote"));
        sim_RunUntil(26'000);
        EXPECT_EQ(app.hangUp(), "2.02");
        sim_RunUntil(29'000);
        EXPECT_EQ(app.session(), "487 in " + parties);
        sim_RunUntil(49'000);
        EXPECT_EQ(app.session(), "200 in " + net.first + " > " + net.group);
        EXPECT_EQ(app.dial(net.missing.c_str()), "5.03") << "the radio is in the group's call";
    };
    run(calls, answers);
}

TEST_P(ApplicationsAtASite, TalkToTheChosenGroupWhateverTheUserLooksAtOrWrites) {
    const Network& net = GetParam();
    const auto talks = [&](SimApplication& app) {
        for (const char* row : {"Contacts", "Calls/Dial", "My contacts/No contacts yet"}) {
            user_Chooses(row);
            simPanel_Press("4 4 4");
            app.put(INTENT);
            sim_RunFor(4000);
            EXPECT_EQ(app.session(), "200 out " + net.first + " > " + net.group) << row;
            app.del(INTENT);
            app.hangUp();
            sim_RunFor(10'000);
        }
    };
    run(talks, [](SimApplication&) { sim_RunFor(60'000); });
}

TEST_P(ApplicationsAtASite, TalkToTheGroupThatTheUserHasJustTurnedTo) {
    const Network& net = GetParam();
    const auto talks = [&](SimApplication& app) {
        panel_Do("selector 2");
        sim_RunFor(100);
        app.put(INTENT);
        sim_RunFor(4000);
        std::string next = net.group;
        next.back()++;
        EXPECT_EQ(app.session(), "200 out " + net.first + " > " + next);
    };
    run(talks, [](SimApplication&) { sim_RunFor(10'000); });
}

TEST_P(ApplicationsAtASite, TalkThoughTheirKeyIsPressedAsTheLastCallEnds) {
    constexpr uint32_t ENDS_MS = 24'000, LATER_MS = 12'000;
    constexpr uint32_t delaysMs[] = {200, 300, 400};
    const Network& net = GetParam();
    const auto talks = [&](SimApplication& app) {
        for (uint32_t i = 0; i < std::size(delaysMs); i++) {
            const uint32_t endsMs = ENDS_MS + i * LATER_MS;
            sim_RunUntil(endsMs - 7000);
            EXPECT_EQ(app.dial(net.second.c_str()), "2.01");
            sim_RunUntil(endsMs + delaysMs[i]);
            app.put(INTENT);
            sim_RunFor(2500);
            EXPECT_EQ(app.talkState(), "talking") << delaysMs[i];
            app.del(INTENT);
            app.hangUp();
        }
    };
    const auto hangsUp = [&](SimApplication& app) {
        for (uint32_t i = 0; i < std::size(delaysMs); i++) {
            sim_RunUntil(ENDS_MS + i * LATER_MS - 3000);
            app.answer();
            sim_RunUntil(ENDS_MS + i * LATER_MS);
            app.hangUp();
        }
    };
    run(talks, hangsUp);
}

// The radio is still telling the site that the call is over.
TEST_P(ApplicationsAtASite, HangUpAndTalkToTheirGroupAtOnce) {
    const Network& net = GetParam();
    const auto talks = [&](SimApplication& app) {
        EXPECT_EQ(app.dial(net.second.c_str()), "2.01");
        sim_RunFor(5000);
        app.hangUp();
        app.put(INTENT);
        sim_RunFor(3000);
        EXPECT_EQ(app.talkState(), "talking");
        EXPECT_EQ(app.session(), "200 out " + net.first + " > " + net.group);
    };
    const auto answers = [](SimApplication& app) {
        sim_RunFor(3000);
        app.answer();
        sim_RunFor(10'000);
    };
    run(talks, answers);
}

// Else his application would talk in whatever call comes next.
TEST_P(ApplicationsAtASite, StopTalkingAsTheirPartnerEndsTheCall) {
    const Network& net = GetParam();
    const auto talks = [&](SimApplication& app) {
        EXPECT_EQ(app.dial(net.second.c_str()), "2.01");
        sim_RunUntil(17'000);
        app.put(INTENT);
        sim_RunUntil(19'000);
        EXPECT_EQ(app.talkState(), "talking");
        sim_RunUntil(22'000);
        // At an MPT1327 site nobody who talks hears of that.
        EXPECT_EQ(app.talkState(), net.system == SIM_DMR ? "ended" : "talking");
    };
    const auto hangsUp = [&](SimApplication& app) {
        sim_RunUntil(15'000);
        app.answer();
        sim_RunUntil(20'000);
        app.hangUp();
        sim_RunUntil(22'000);
    };
    run(talks, hangsUp);
}

// Neither the ringing of a call nor what another application says in it ends with the refusal.
TEST_P(ApplicationsAtASite, AloneHearThatTheyCantCallBesideAnotherCall) {
    const Network& net = GetParam();
    const auto isCalled = [&](SimApplication& app) {
        sim_RunUntil(17'000);
        EXPECT_EQ(app.dial(net.group.c_str()), "5.03");
        EXPECT_TRUE(simPanel_Text().starts_with("Call from")) << simPanel_Text();
        bool rings = false;
        for (int i = 0; i < 50; i++) {
            sim_RunFor(100);
            rings |= audioPage_Text().find("an alert") != std::string::npos;
        }
        EXPECT_TRUE(rings);
        EXPECT_EQ(app.answer(), "2.01");
        sim_RunFor(2000);
        app.put(INTENT);
        sim_RunFor(1000);
        EXPECT_EQ(app.dial(net.group.c_str()), "5.03");
        EXPECT_EQ(app.talkState(), "talking");
    };
    const auto calls = [&](SimApplication& app) {
        EXPECT_EQ(app.dial(net.first.c_str()), "2.01");
        sim_RunUntil(35'000);
    };
    run(isCalled, calls);
}

TEST_P(ApplicationsAtASite, SendTextsAndStatuses) {
    const Network& net = GetParam();
    const std::string scheme = net.first.substr(0, net.first.find(':'));
    const auto sends = [&](SimApplication& app) {
        const auto limits = sim_Decoded<api_StatusMessageSchemeCapabilities>(
            app.get("status-msg/v0?scheme=" + scheme));
        EXPECT_EQ(limits.lowest, 1u);  // 0 asks to be called back
        EXPECT_EQ(app.sendStatus(net.second.c_str(), 0),
                  "4.00 Request info for sending prep error");
        const std::string lost = app.sendText(net.missing.c_str(), "Nobody");
        const std::string unheard = app.sendStatus(net.missing.c_str(), 4);
        EXPECT_FALSE(simPanel_WaitFor("Not available", 20'000)) << "which its user hasn't sent";
        sim_RunUntil(50'000);
        EXPECT_TRUE(app.text(lost).starts_with("failed")) << app.text(lost);
        EXPECT_TRUE(app.status(unheard).starts_with("failed")) << app.status(unheard);
        const std::string text = app.sendText(net.second.c_str(), "hi*26#");
        sim_RunUntil(55'000);
        const std::string status = app.sendStatus(net.second.c_str(), 5);
        sim_RunUntil(60'000);
        EXPECT_EQ(app.text(text), "delivered 'hi*26#' " + net.first + " > " + net.second);
        EXPECT_EQ(app.status(status), "delivered 5 " + scheme + ":self > " + net.second);
        app.sendText(net.group.c_str(), "All");
        sim_RunUntil(65'000);
    };
    const auto receives = [&](SimApplication& app) {
        sim_RunUntil(59'000);
        EXPECT_EQ(app.latestText(), "received 'hi*26#' " + net.first + " > " + net.second);
        EXPECT_TRUE(app.latestStatus().starts_with("received 5 " + net.first))
            << app.latestStatus();
        sim_RunUntil(65'000);
        EXPECT_EQ(app.latestText(), "received 'All' " + net.first + " > " + net.group);
    };
    // No unit has the group's number, and the receiver is a dispatcher who takes no calls.
    run(sends, receives, [](Personality& pages) {
        pages.set(ownUnit_lowestUnit, SIM_DMR, 0, 2000);
        pages.set(numbering_homeUnit, SIM_MPT, 0, 201);
        pages.set(permissions_homeNumber, SIM_MPT, 0, 0);
    });
}

TEST_P(ApplicationsAtASite, AreToldThatACallToAllHasTakenTheirTextsPlace) {
    const SimSite site(GetParam().site);
    const auto sends = [&](TrunkedRadio&) {
        SimApplication app;
        sim_RunUntil(IN_SERVICE_MS);
        const std::string text = app.sendText(GetParam().missing.c_str(), "Nobody");
        sim_RunFor(600);
        site.type(GetParam().system == SIM_DMR ? "call all broadcast" : "call 8191 broadcast");
        EXPECT_TRUE(simPanel_WaitFor("System call", 2000)) << simPanel_Text();
        site.type("clear");
        sim_RunFor(5000);
        EXPECT_TRUE(app.text(text).starts_with("failed")) << app.text(text);
    };
    sim_TrunkedFleet(GetParam().system, {sends});
}

TEST_P(ApplicationsAtASite, StartAndEndAnEmergency) {
    const auto isInTrouble = [](SimApplication& app) {
        const auto isActive = [&] {
            return sim_Decoded<api_EmergencyStatus>(app.get("emergency/v0")).active;
        };
        EXPECT_EQ(app.put("emergency/v0/intent"), "2.01");
        sim_RunUntil(18'000);
        EXPECT_TRUE(isActive());
        EXPECT_EQ(app.del("emergency/v0/intent"), "2.02");
        sim_RunUntil(24'000);
        EXPECT_FALSE(isActive());
    };
    run(isInTrouble, [](SimApplication&) { sim_RunUntil(24'000); });
}

TEST_P(ApplicationsAtASite, SpoiledRequestsStopNothing) {
    const uint32_t requests = sim_Times(10'000), calmMs = 3 * requests + 150'000;
    const auto isPestered = [&](SimApplication& app) {
        fleetHealth_NoteHeap();
        app.pester(1, requests);
        sim_RunUntil(calmMs - 20'000);
        app.hangUp();
        sim_RunUntil(calmMs);
        EXPECT_EQ(fleetHealth_Heap(), "");
        EXPECT_EQ(app.dial(GetParam().group.c_str()), "2.01");
        sim_RunFor(2000);
        EXPECT_TRUE(app.session().starts_with("200 out")) << app.session();
        sim_NewErrors();
    };
    const auto answers = [&](SimApplication& app) {
        for (uint32_t ms = IN_SERVICE_MS; ms < calmMs - 30'000; ms += 3000) {
            sim_RunUntil(ms);
            app.answer();
        }
        sim_RunUntil(calmMs + 5000);
        sim_NewErrors();
    };
    run(isPestered, answers);
}

INSTANTIATE_TEST_SUITE_P(, ApplicationsAtASite, testing::ValuesIn(networks),
                         [](const auto& network) { return network.param.site; });
