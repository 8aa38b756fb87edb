// An outside application carries the calls and messages of a whole radio.
#include <gtest/gtest.h>

#include "cp/task/stunKill.h"
#include "hal/dsp/dspFunctions.h"
#include "otap/transfer/otapEntity.h"
#include "pers/core/callArbiter.h"
#include "pers/core/persNotices.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/dmrSystems.h"
#include "settings/links.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/boot/factory.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/place.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simCaller.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr char IN_NEED_HERE[] = "position to dmr-unit:2000: 48.13720 11.57550, in an emergency";
constexpr char INTENT[] = "voice/v0/talk/intent", PREFERENCE[] = "bearer/v0/preference";

Personality pagesOn(SimSystem system) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, system);
    return pages;
}

// What the bearer says of the last text that the radio has sent, and where.
enum TextState : int32_t { AT_HIS_RADIO = 2, TAKEN_BY_HIM = 7 };
std::string sayOfText(SimBearer& bearer, TextState state) {
    const std::string path = "texts/messages/send/" + std::to_string(bearer.lastId);
    bearer.resources[path].payload = example_Encode(api_BearerMessageInfo{true, state});
    const api_BearerMessageResponse taken{true, 1};
    if (state == TAKEN_BY_HIM) bearer.resources[path + "/response"] = {205, example_Encode(taken)};
    return path;
}

Personality pagesWithPlace() {  // that prefers a bearer of the example's type
    constexpr uint32_t TYPE_3 = 2;
    Personality pages = pagesOn(SIM_DMR);
    sim_SetPlace(pages, ZONE_ACTION_KIND_BEARER, TYPE_3);
    return pages;
}

struct Scene {
    SimDataTerminal terminal;
    SimApplication app;
    SimBearer bearer;

    void takeBearer() {
        ASSERT_EQ(bearer.join(), "2.01 bearer/v0/example");
        ASSERT_EQ(bearer.choose(), "2.04");
        ASSERT_TRUE(bearer.await("taken"));
    }
    void callAndTalk() {
        app.dial("dmr-unit:9001");
        app.put(INTENT);
        EXPECT_TRUE(bearer.await("talk"));
    }
    std::string preferred() { return sim_Decoded<api_BearerPreference>(app.get(PREFERENCE)).id; }
    bool hasService() {
        return sim_Decoded<api_RadioNetworkStatus>(app.get("network/v0")).sub_detail == 1;
    }
};

std::function<void()> playing(const std::function<void(Scene&)>& test) {
    return [test] {
        sim_RunFor(3000);
        Scene scene;
        sim_NewErrors();
        test(scene);
    };
}

// Without a site. The radio may record no errors but those that the test has read, and the one of a
// hunt that is stopped half-way.
void withRadio(const std::function<void(Scene&)>& test,
               const Personality& pages = pagesOn(SIM_DMR)) {
    EXPECT_TRUE(sim_WithNewRadio(pages, playing([&](Scene& scene) {
                                     test(scene);
                                     std::string errors = sim_NewErrors();
                                     for (size_t at; (at = errors.find("380(")) != errors.npos;) {
                                         errors.erase(at, errors.find(' ', at) + 1 - at);
                                     }
                                     EXPECT_EQ(errors, "");
                                 })));
}

// Where an alarm begins with a status.
void withAlarmStatus(ParamNumberingEmergencyStatus status, const std::function<void(Scene&)>& test,
                     Personality pages = pagesOn(SIM_DMR)) {
    pages.set(numbering_emergencyStatus, SIM_DMR, 0, status);
    withRadio(test, pages);
}

}  // namespace

TEST(Bearers, CarryCallsAndMessagesBothWays) {
    const struct {
        SimSystem system;
        std::string own, partner;
        const char* dialled;
    } rows[] = {{SIM_DMR, "dmr-unit:2001", "dmr-unit:9001", "dmr-unit:9001"},
                {SIM_MPT, "mpt-unit:8392", "mpt-unit:8393", "mpt-1343:41"}};
    for (const auto& row : rows) {
        const auto test = [&row](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            EXPECT_FALSE(scene.hasService());
            scene.takeBearer();
            EXPECT_TRUE(scene.hasService());
            EXPECT_EQ(bearer.radio, row.own);

            EXPECT_EQ(app.dial(row.dialled), "2.01");
            EXPECT_EQ(bearer.printed(), "call to " + row.partner);
            EXPECT_TRUE(app.session().starts_with("200 out")) << app.session();
            app.put(INTENT);
            EXPECT_EQ(bearer.printed(), "talk");
            EXPECT_EQ(app.talkState(), "talking");
            app.del(INTENT);
            EXPECT_EQ(bearer.printed(), "talk over");
            app.hangUp();
            EXPECT_EQ(bearer.printed(), "call over");
            EXPECT_FALSE(callMgr_HasCall());

            app.put(INTENT);  // calls the last party, and talks
            EXPECT_TRUE(bearer.await("talk"));
            app.del(INTENT);
            app.hangUp();
            EXPECT_EQ(bearer.printed(), "talk over, call over");

            bearer.type("call");
            EXPECT_EQ(bearer.printed(), "ringing");
            EXPECT_TRUE(app.session().starts_with("180 in")) << app.session();
            app.answer();
            EXPECT_EQ(bearer.printed(), "answered");
            bearer.type("talk on");
            sim_RunFor(500);
            EXPECT_TRUE(app.talker().starts_with("remote")) << app.talker();
            bearer.type("talk off");
            bearer.type("hangup");
            EXPECT_EQ(bearer.printed(), "call over");
            EXPECT_FALSE(callMgr_HasCall());

            const std::string text = app.sendText(row.dialled, "Hello");
            EXPECT_EQ(bearer.printed(), "text to " + row.partner + ": Hello");
            EXPECT_TRUE(app.text(text).starts_with("delivered")) << text;
            EXPECT_TRUE(app.latestText().starts_with("received 'Hello'")) << app.latestText();
            const std::string status = app.sendStatus(row.dialled, 5);
            EXPECT_EQ(bearer.printed(), "status to " + row.partner + ": 5");
            EXPECT_TRUE(app.status(status).starts_with("delivered")) << status;
            EXPECT_TRUE(app.latestStatus().starts_with("received 5")) << app.latestStatus();

            EXPECT_EQ(bearer.withdraw(), "2.02");
            sim_RunFor(2000);
            EXPECT_EQ(bearerSel_GetActive(), BEARER_OWN);
            EXPECT_FALSE(callMgr_GetStartRecord().callControlCapable);
        };
        withRadio(test, pagesOn(row.system));
    }
}

TEST(Bearers, RefuseWrongRegistrationsAndChangeNothing) {
    withRadio([](Scene& scene) {
        SimApplication& app = scene.app;
        scene.takeBearer();
        const std::string before = app.get("bearer/v0/example");
        const auto good = example_Decode<api_BearerRegistrationInfo>(
            scene.bearer.registration("coap://10.0.0.9:9"));
        const auto named = [&](const char* id) {
            api_BearerRegistrationInfo info = good;
            pbw_SetText(&info.has_id, info.id, id);
            return sim_Encoded(info);
        };
        api_BearerRegistrationInfo incomplete = good;
        incomplete.uris.has_presence = false;
        const std::pair<std::string, const char*> rows[] = {
            {"", "4.00 Empty payload"},
            {"\xFF", "4.00 rbpb_BearerRegistrationInfo decoding error"},
            {named("two words"), "4.00 Invalid bearer ID"},
            {named("preference"), "4.00 Invalid bearer ID"},
            {named("local-0"), "4.00 Invalid bearer ID"},
            {sim_Encoded(incomplete), "4.00 Presence URI conversion error"},
            {named("second"), "2.01 bearer/v0/second"},
            {named("third"), "2.01 bearer/v0/third"},
            {named("fourth"), "5.03 No room for new bearer regsitration"},
        };
        const std::string own = sim_Decoded<api_BearerList>(app.get("bearer/v0")).item[0].id;
        for (const auto& [payload, answer] : rows) {
            EXPECT_EQ(
                app.post("bearer/v0", payload == named("local-0") ? named(own.c_str()) : payload),
                answer);
        }
        EXPECT_EQ(app.get("bearer/v0/example"), before);
        EXPECT_EQ(app.del("bearer/v0/" + own), "4.00 Cannot derigister MPT/DMR bearer");
        EXPECT_EQ(app.get("bearer/v0/fourth"), "4.04 bearer not found");
        EXPECT_EQ(app.put(PREFERENCE, "\x0A\x01x"), "4.00 Wrong info in pb_BearerPreference");
    });
}

TEST(Bearers, OnlyOneThatAgreesAndIsReadyIsTaken) {
    withRadio([](Scene& scene) {
        SimBearer other("other", 50'010);
        other.join();
        EXPECT_EQ(other.choose(false), "2.04");
        other.printed();
        scene.bearer.join();
        scene.bearer.codes["presence"] = 403;
        for (const bool lasting : {false, true}) {
            EXPECT_EQ(scene.bearer.choose(lasting), "5.03 Preference update failed (example)");
            EXPECT_EQ(other.printed(), "released, taken");
            EXPECT_EQ(scene.preferred(), "other");
        }
        scene.bearer.codes = {{"network", 404}};
        scene.bearer.join();
        EXPECT_EQ(scene.bearer.choose(), "5.03 Preference update failed (example)");
        EXPECT_TRUE(scene.bearer.await("released"));
        EXPECT_EQ(bearerSel_GetActive(), BEARER_OWN);

        radioSvc_SetStunKillState(RADIO_STUNNED, STUNNED_BY_TRUNKED_SYSTEM);
        EXPECT_EQ(other.choose(), "5.03 Preference update failed (other)");
        hunt_SendCallMgrWordA(STUN_WORD_STUN);
        sim_RunFor(1000);
        EXPECT_EQ(other.choose(), "5.03 Radio is disabled");
    });
}

TEST(Bearers, OneThatFailsAtFirstLearnsWhetherTheRadioUsesIt) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        SimBearer other("other", 50'010);
        scene.takeBearer();
        other.join();
        bool hasFailed = false;
        bearer.servesItself = [&](ExampleMethod, const std::string& path, const std::string&) {
            const bool fails = path == "presence" && !std::exchange(hasFailed, true);
            return ExampleAnswer{fails ? 503 : 0};
        };
        other.delayMs = 2500;  // the first one is asked for its network meanwhile
        EXPECT_EQ(other.choose(), "2.04");
        other.delayMs = 0;
        EXPECT_TRUE(bearer.await("released"));

        scene.bearer.choose();
        bearer.withdraw();
        sim_RunFor(5000);
        bearer.codes["presence"] = 503;
        bearer.join();
        bearer.codes.clear();
        bearer.lines.clear();
        EXPECT_TRUE(bearer.await("taken")) << "its user has chosen it";
    });
}

TEST(Bearers, TheLastingChoiceOutlivesApplicationAndRadio) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        scene.callAndTalk();
        bearer.isSilent = true;
        sim_RunFor(22'000);
        EXPECT_FALSE(callMgr_HasCall());
        EXPECT_FALSE(scene.hasService());
        app.del(INTENT);
        app.dial("dmr-unit:9001");
        EXPECT_FALSE(extCall_IsActive());
        sim_RunFor(60'000);

        bearer.join();
        EXPECT_TRUE(bearer.await("taken"));
        EXPECT_TRUE(scene.hasService());
        bearer.type("text Again");
        sim_RunFor(1500);
        EXPECT_TRUE(app.latestText().starts_with("received 'Again'"));
        bearer.withdraw();
        sim_RunFor(2000);
        bearer.join();
        EXPECT_TRUE(bearer.await("taken"));
        sim_RunFor(5000);
        sim_NewErrors();  // of the requests that weren't answered
    });
    factory_Finish(1);  // the first start had no image, so this one has other software
    EXPECT_TRUE(sim_WithSameRadio(playing([](Scene& scene) {
        scene.bearer.join();
        EXPECT_TRUE(scene.bearer.await("taken"));
    })));
    const SimEnd end = sim_Boot(~0u, [] {  // sooner than the radio knows what its user has chosen
        sim_StartRadio();
        SimBearer bearer;
        bearer.client.send({.method = COAP_POST,
                            .path = "bearer/v0",
                            .payload = bearer.registration("coap://10.0.0.1:50000"),
                            .id = 0x8000});
        EXPECT_TRUE(bearer.await("taken"));
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

TEST(Bearers, ALateAnswerCountsForNoOtherCall) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 3500;
        app.dial("dmr-unit:9001");
        sim_RunFor(2200);
        EXPECT_FALSE(callMgr_HasCall());
        bearer.delayMs = 0;
        EXPECT_EQ(bearer.printed(2000), "call to dmr-unit:9001, call over");
        bearer.isSilent = true;  // a dial whose answer never comes
        bearer.serve(EXAMPLE_POST, "voice/dialler",
                     example_Encode(api_Dial{true, "dmr-unit:9003"}));
        bearer.isSilent = false;
        EXPECT_TRUE(bearer.await("call over")) << "nobody is left alone in a call";
        app.dial("dmr-unit:9002");
        EXPECT_TRUE(app.session().starts_with("200 out dmr-unit:2001 > dmr-unit:9002"));
    });
}

TEST(Bearers, ATerminalHearsWhyItsCallHasFailed) {
    constexpr std::pair<uint32_t, const char*> rows[] = {{486, "e4002329000c"},
                                                         {404, "e40023290004"}};
    withRadio([&](Scene& scene) {
        scene.takeBearer();
        for (const auto& [answer, report] : rows) {
            scene.bearer.partnerAnswers = answer;
            scene.terminal.heard();
            scene.terminal.dial("9001");
            EXPECT_NE(scene.terminal.await(report), "") << answer << ": " << scene.terminal.trace;
            sim_RunFor(3000);
        }
    });
}

TEST(Bearers, ATerminalHearsThatItsTelephoneCallStands) {
    const struct {
        SimSystem system;
        const char *dialled, *number, *gateway;
    } rows[] = {{SIM_DMR, "0112345", "pstn:12345", "fffec0"},
                {SIM_DMR, "0212345", "pabx:12345", "fffec1"},
                {SIM_MPT, "012345678", "pstn:12345678", "011fa5"},
                {SIM_MPT, "1234", "pabx:1234", "011fa6"}};
    for (const auto& row : rows) {
        const auto test = [&](Scene& scene) {
            const std::string party = row.gateway + std::string("0000");
            scene.takeBearer();
            scene.terminal.dial(row.dialled);
            EXPECT_EQ(scene.terminal.await("c4"), "c4" + party);
            EXPECT_EQ(scene.bearer.printed(), std::string("call to ") + row.number);
            scene.terminal.send("86");
            EXPECT_TRUE(scene.bearer.await("call over"));
            sim_RunFor(3000);

            scene.bearer.partner = row.number;
            scene.bearer.type("call");
            EXPECT_TRUE(scene.bearer.await("ringing"));
            scene.terminal.send("B202");
            EXPECT_EQ(scene.terminal.await("c5"), "c5" + party);
        };
        withRadio(test, pagesOn(row.system));
    }
}

TEST(Bearers, ACallFollowsWhereItIsDiverted) {
    for (const char* target : {"dmr-unit:2003", "dmr-group:102", "pstn:12345"}) {
        withRadio([target](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            bearer.partnerAnswers = 180;
            app.dial("dmr-unit:9001");
            EXPECT_EQ(bearer.printed(), "call to dmr-unit:9001");
            bearer.session.progress = 302;
            bearer.session.has_diverted_to = true;
            bearer.session.diverted_to = {.uri_count = 1};
            baseLib_StrlcpyUtf8(bearer.session.diverted_to.uri[0], target,
                                sizeof bearer.session.diverted_to.uri[0]);
            const std::string path = "voice/sessions/" + std::to_string(bearer.sessionId);
            bearer.resources[path].payload = example_Encode(bearer.session);
            bearer.changed(path);
            EXPECT_EQ(bearer.printed(), std::string("call over, call to ") + target);
        });
    }
}

TEST(Bearers, AnEmergencyCallThatTakesTheGroupsPlaceCanBeAnsweredAtOnce) {
    const auto test = [](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(2000);

        api_SessionInfo second = bearer.session;
        second.progress = 180;
        second.called = second.calling;
        snprintf(second.called.uri[0], sizeof second.called.uri[0], "%s", bearer.radio.c_str());
        second.has_emergency = second.emergency = true;
        bearer.resources["voice/sessions/77"] = {205, example_Encode(second)};
        bearer.codes["voice/sessions/77/membership"] = 204;
        const std::string entry = example_Encode(api_SessionRef{true, 77, true, 180});
        bearer.resources["voice/sessions"] = {205,
                                              "\x0A" + std::string(1, char(entry.size())) + entry};
        bearer.changed("voice/sessions");
        EXPECT_TRUE(simPanel_WaitFor("Reject  Answer", 1000)) << simPanel_Text();
    };
    for (const bool groupsInterrupt : {false, true}) {
        Personality pages = pagesOn(SIM_DMR);
        pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, groupsInterrupt);
        withRadio(test, pages);
    }
}

namespace {

// The radio's joining is answered with this code; 0: as ever.
void callUnheard(SimBearer& bearer, int joiningCode, bool forHelp) {
    bearer.isSilent = true;
    bearer.type("call 101");
    const std::string path = "voice/sessions/" + std::to_string(bearer.sessionId);
    bearer.session.has_emergency = bearer.session.emergency = forHelp;
    bearer.resources[path].payload = example_Encode(bearer.session);
    if (joiningCode != 0) bearer.codes[path + "/membership"] = joiningCode;
    bearer.isSilent = false;
}

}  // namespace

TEST(Bearers, AGroupsCallIsHeardThoughTheOfferIsLostOrJoiningRefused) {
    for (const int row : {0, 1, 2, 3}) {
        const bool isRefused = row % 2 != 0, forHelp = row / 2 != 0;
        SCOPED_TRACE(row);
        withRadio([=](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            callUnheard(bearer, isRefused ? 503 : 0, forHelp);
            sim_RunFor(4000);
            bearer.codes.clear();
            EXPECT_TRUE(bearer.await("answered", isRefused ? 4000 : 1));
        });
    }
}

TEST(Bearers, OneThatNeverLetsTheRadioInLeavesItsUserTheDisplay) {
    for (const bool forHelp : {false, true}) {
        SCOPED_TRACE(forHelp);
        withRadio([forHelp](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            callUnheard(bearer, 403, forHelp);
            uint32_t coveredSeconds = 0;
            for (uint32_t second = 0; second < 60; second++) {
                sim_RunFor(999);
                coveredSeconds += simPanel_Text().find("cancelled") != std::string::npos;
            }
            EXPECT_LT(coveredSeconds, forHelp ? 15u : 4u);
        });
    }
}

TEST(Bearers, AnEmergencyIsPatientWithASlowOneAndNoticesWhenOthersHaveEnded) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 3500;
        app.put("emergency/v0/intent");
        EXPECT_EQ(bearer.printed(8000), "emergency call to dmr-group:101, talk");
        bearer.delayMs = 0;
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        bearer.type("talk on");
        sim_RunFor(1000);
        bearer.isSilent = true;
        bearer.type("talk off");
        bearer.isSilent = false;
        EXPECT_TRUE(bearer.await("talk", 15'000));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

// Behind what somebody has said, the end is meant for it.
TEST(Bearers, AnEmergencyGoesOnWhereItsCallEndsBecauseNobodyTalks) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        sim_RunFor(6000);
        bearer.type("hangup");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        for (int i = 0; i < 120 && !emerg_IsTransmitting(); i++) sim_RunFor(100);
        bearer.type("hangup");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101")) << "just as he talks again";
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        bearer.type("hangup");
        sim_RunFor(2000);
        EXPECT_FALSE(emerg_IsActive());
    });
}

TEST(Bearers, AnEmergencyThatIsCancelledAtOnceKeepsNoDispatcherFromEndingTheNextOne) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        sim_RunFor(1500);
        bearer.delayMs = 5000;  // that call has yet to end
        app.put("emergency/v0/intent");
        app.del("emergency/v0/intent");
        EXPECT_TRUE(callMgr_HasCall());
        sim_RunFor(8000);
        bearer.delayMs = 0;
        bearer.type("hangup");
        sim_RunFor(8000);
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        bearer.type("hangup");
        sim_RunFor(2000);
        EXPECT_FALSE(emerg_IsActive());
    });
}

TEST(Bearers, AnEmergencyWithoutTurnsIsOverWhereItsCallEndsBecauseNobodyTalks) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(trunkEmergency_repeats, SIM_DMR, 0, 0);
    const auto test = [](Scene& scene) {
        scene.takeBearer();
        scene.app.put("emergency/v0/intent");
        EXPECT_TRUE(scene.bearer.await("emergency call to dmr-group:101"));
        sim_RunFor(8000);
        EXPECT_TRUE(emerg_IsActive());
        scene.bearer.type("hangup");
        sim_RunFor(2000);
        EXPECT_FALSE(emerg_IsActive());
    };
    withRadio(test, pages);
}

TEST(Bearers, AnEmergencyCallsAgainWhereItsCallIsRefusedOnlyOnce) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.codes["voice/sessions/" + std::to_string(bearer.lastId + 1)] = 403;
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        sim_RunFor(300);
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await("talk"));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

TEST(Bearers, AnEmergencyIsNotEndedByAnEarlierDialThatComesLate) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.isSilent = true;
        app.dial("dmr-unit:9001");
        sim_RunFor(500);
        app.put("emergency/v0/intent");
        sim_RunFor(1000);
        bearer.isSilent = false;
        EXPECT_EQ(bearer.printed(5000), "emergency call to dmr-group:101, talk");
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
        sim_NewErrors();
    });
}

TEST(Bearers, ACallGoesOnThoughTheAnswerToItsDialIsLost) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        const auto serves = bearer.server.serves;
        bearer.server.serves = [serves, dials = 0](CoapBytes datagram) mutable {
            const std::string_view bytes(reinterpret_cast<const char*>(datagram.data()),
                                         datagram.size());
            if (bytes.find("dialler") == bytes.npos || dials++ == 0) serves(datagram);
        };
        bearer.print = [&bearer](const std::string& line) {
            bearer.lines.push_back(line);
            bearer.isSilent |= line == "call to dmr-group:101";
        };
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("call to dmr-group:101"));
        panel_Do("talk off");
        sim_RunFor(100);
        bearer.isSilent = false;
        sim_RunFor(5000);
        EXPECT_TRUE(extCall_IsActive());
        scene.app.put(INTENT);
        EXPECT_TRUE(bearer.await("talk"));
    });
}

TEST(Bearers, WhoeverRefusesACallThatIsJustOverIsFreeAtOnce) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call");
        EXPECT_TRUE(bearer.await("ringing"));
        bearer.isSilent = true;
        bearer.type("hangup");
        bearer.isSilent = false;
        app.hangUp();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered", 1000));
    });
}

TEST(Bearers, ACallThatIsAnsweredAtOnceGoesOnThoughTheBearerIsSlow) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        for (const bool isLost : {false, true}) {
            bearer.delayMs = 1000;
            bearer.print = [&](const std::string& line) {
                bearer.lines.push_back(line);
                bearer.isSilent = isLost && line == "ringing";
            };
            bearer.type("call");
            EXPECT_TRUE(bearer.await("ringing"));
            sim_RunFor(300);
            bearer.isSilent = false;
            bearer.delayMs = 0;
            app.answer();
            EXPECT_EQ(bearer.printed(12'000), "answered") << isLost;
            app.hangUp();
            EXPECT_EQ(bearer.printed(3000), "call over") << isLost;
        }
    });
}

TEST(Bearers, AnEmergencySpeaksThoughItsUserLetsGoOfPttMeanwhile) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.delayMs = 600;
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        panel_Do("talk off");
        bearer.printed(3000);
        EXPECT_EQ(app.talker(), "own");
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

TEST(Bearers, WhoeverCallsForHelpInSomebodyElsesEmergencyIsHeardWhileNobodyTalks) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.leadIntoOthersCall("emergency call");
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk", 3000));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

TEST(Bearers, ATerminalsCallForHelpEndsACallOfOthersThatADialHasLedInto) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.leadIntoOthersCall("call to dmr-group:101");
        app.dial("dmr-group:101");
        sim_RunFor(3000);
        terminal.send("A50007D20008");
        EXPECT_TRUE(bearer.await("emergency call to dmr-unit:2002", 3000));
        terminal.send("86");
        sim_RunFor(3000);
    });
}

TEST(Bearers, WhoeverCallsForHelpIsHeardThoughOthersTalkBeforeHisCallStands) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.partnerAnswers = 180;
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        bearer.type("talk on");
        sim_RunFor(100);
        bearer.partnerLiftsUp();
        sim_RunFor(1000);
        bearer.type("talk off");
        EXPECT_TRUE(bearer.await("talk", 3000));
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
        sim_NewErrors();  // of the talker who came too early
    });
}

TEST(Bearers, WhoeverCallsForHelpWithPttDownIsHeardAgainAfterOthers) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        sim_RunFor(2000);
        panel_Do("talk on");
        sim_RunFor(1000);
        bearer.type("talk on");
        EXPECT_EQ(bearer.printed(5000), "emergency call to dmr-group:101, talk, talk over");
        bearer.type("talk off");
        EXPECT_TRUE(bearer.await("talk", 3000));
        EXPECT_TRUE(bearer.await("talk over", 11'000));
        EXPECT_TRUE(bearer.await("talk", 13'000)) << "he may be lying on it";
        panel_Do("talk off");
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
    });
}

TEST(Bearers, WhoeverLiesOnPttInNeedIsHeardAgainThoughANoticeOfTheLastCallWasLate) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        ExampleAnswer& shown = bearer.resources["radio"];
        auto status = example_Decode<api_RadioStatus>(shown.payload);
        status.transmitting = false;  // of the call before
        shown.payload = example_Encode(status);
        bearer.changed("radio");
        sim_RunFor(200);
        panel_Do("talk on");
        sim_RunFor(500);
        bearer.type("talk on");
        EXPECT_TRUE(bearer.await("talk over"));
        sim_RunFor(3000);
        bearer.type("talk off");
        EXPECT_TRUE(bearer.await("talk", 3000));
        panel_Do("talk off");
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
    });
}

TEST(Bearers, WhoeverCallsForHelpMayTalkOverATelephone) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        api_TalkerStatus phone = {.has_talker = true,
                                  .talker = bearer.session.called,
                                  .has_remote = true,
                                  .remote = true};
        snprintf(phone.talker.uri[0], sizeof phone.talker.uri[0], "pstn:110");
        const std::string path = "voice/sessions/" + std::to_string(bearer.sessionId) + "/talker";
        bearer.resources[path].payload = example_Encode(phone);
        bearer.changed(path);
        sim_RunFor(500);
        panel_Do("talk on");
        EXPECT_EQ(bearer.printed(8000), "talk");
        panel_Do("talk off");
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
    });
}

TEST(Bearers, WhoeverHasTalkedTooLongCallsForHelpAgainAndStaysWithHisGroup) {
    constexpr uint32_t LIMIT_MS = 60'000;
    for (const bool needsHelp : {true, false}) {
        withRadio([=](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            if (needsHelp) {
                app.put("emergency/v0/intent");
            } else {
                bearer.type("call 101");
            }
            const char* const joins = needsHelp ? "emergency call to dmr-group:101" : "answered";
            EXPECT_TRUE(bearer.await(joins));
            sim_RunFor(1000);
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await(joins, LIMIT_MS + 3000)) << needsHelp;
            panel_Do("talk off");
            app.del("emergency/v0/intent");
            sim_RunFor(3000);
        });
    }
}

TEST(Bearers, ACallWhoseEndIsLostIsOverSoon) {
    constexpr uint32_t OVER = 487;
    for (const bool isStillListed : {false, true}) {
        withRadio([=](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            app.dial("dmr-unit:9001");
            sim_RunFor(1000);
            bearer.isSilent = true;
            bearer.type("hangup");
            const std::string entry =
                example_Encode(api_SessionRef{true, bearer.lastId, true, OVER});
            if (isStillListed) {
                bearer.resources["voice/sessions"].payload =
                    std::string{'\x0A', static_cast<char>(entry.size())} + entry;
            }
            bearer.isSilent = false;
            sim_RunFor(4000);
            EXPECT_FALSE(callMgr_HasCall()) << isStillListed;
        });
    }
}

TEST(Bearers, WhoTalksIsKnownSoonThoughTheNoticeIsLost) {
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.dial("mpt-1343:41");
        const auto loses = [&](const char* line) {
            bearer.isSilent = true;
            bearer.type(line);
            bearer.isSilent = false;
            sim_RunFor(4000);
        };
        loses("talk on");
        EXPECT_TRUE(app.talker().starts_with("remote")) << "he isn't heard";
        loses("talk off");
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk")) << "the radio still waits for his end";
        panel_Do("talk off");
        sim_RunFor(1000);
    };
    withRadio(test, pagesOn(SIM_MPT));
}

TEST(Bearers, WhoeverPressesPttIsHeardThoughTheNoticeThatHeMayTalkIsLost) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(1000);
        const auto tell = bearer.changed;
        bearer.changed = [tell](const std::string& path) {
            if (path != "voice/talk") tell(path);
        };
        panel_Do("talk on");
        sim_RunFor(3000);
        EXPECT_TRUE(bearer.hearsRadio());
        panel_Do("talk off");
        sim_RunFor(3000);
        EXPECT_FALSE(bearer.hearsRadio());
    });
}

TEST(Bearers, OneThatHasHungForAMomentGrantsTalkAsBefore) {
    constexpr uint32_t RENEWAL_MS = 55'000, REPEATED_MS = 7000;
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        sim_RunFor(RENEWAL_MS - 3000);
        bearer.isSilent = true;
        sim_RunFor(3000 + REPEATED_MS);
        bearer.isSilent = false;
        sim_RunFor(10'000);
        scene.callAndTalk();
        EXPECT_FALSE(bearer.await("talk over"));
        app.del(INTENT);
        EXPECT_TRUE(bearer.await("talk over"));
        sim_NewErrors();  // of the requests that weren't answered
    });
}

TEST(Bearers, ATalkGrantThatIsLostIsGivenBack) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.dial("dmr-unit:9001");
        bearer.printed();
        bearer.observers.erase("voice/talk");
        bearer.codes["voice/talk"] = 503;
        app.put(INTENT);
        EXPECT_EQ(bearer.printed(3000), "talk, talk over");
    });
}

// Its last word of the radio may be that this has left the call before.
TEST(Bearers, OneThatRefusesTalkThoughNobodyTalksIsToldThatTheRadioIsInTheCall) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.dial("dmr-unit:9001");
        bearer.printed();
        bearer.codes["voice/talk/intent"] = 403;
        app.put(INTENT);
        EXPECT_EQ(bearer.printed(3000), "answered");
    });
}

TEST(Bearers, WhoeverLetsGoWhileTheBearerHangsIsSilentAsSoonAsItGoesOn) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        sim_RunFor(1000);
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.isSilent = true;
        panel_Do("talk off");
        sim_RunFor(5000);
        bearer.isSilent = false;
        EXPECT_TRUE(bearer.await("talk over"));
        sim_RunFor(3000);
    });
}

TEST(Bearers, AWishToTalkThatComesLateDoesNotCountInTheNextCall) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        bearer.printed();
        bearer.isSilent = true;
        for (const char* key : {"talk on", "talk off"}) {
            panel_Do(key);
            sim_RunFor(200);
        }
        bearer.isSilent = false;
        bearer.type("hangup");
        bearer.type("call 101");
        EXPECT_EQ(bearer.printed(6000), "call over, answered");
    });
}

TEST(Bearers, AGrantOfTheLastCallThatComesLateLetsNobodyTalkUnheard) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.partnerAnswers = 180;
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("call to dmr-group:101"));
        constexpr uint32_t TALKING = 3;
        std::string late = example_Encode(api_TalkStatus{true, TALKING});
        std::swap(late, bearer.resources["voice/talk"].payload);
        bearer.changed("voice/talk");
        std::swap(late, bearer.resources["voice/talk"].payload);
        bearer.partnerLiftsUp();
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
    });
}

TEST(Bearers, AMessageThatIsAnnouncedBeforeALongPauseComesAfterIt) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 12'000;
        bearer.type("text Late");
        bearer.type("status 7");
        sim_RunFor(20'000);
        EXPECT_EQ(app.latestText() + app.latestStatus(), "");
        bearer.delayMs = 0;
        sim_RunFor(20'000);
        EXPECT_TRUE(app.latestText().starts_with("received 'Late'"));
        EXPECT_TRUE(app.latestStatus().starts_with("received 7"));
        sim_NewErrors();  // of the requests that weren't answered
    });
}

TEST(Bearers, GroupCallsOfOthersAreJoinedOrPutOff) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 777");
        EXPECT_EQ(bearer.printed(), "");
        bearer.type("call 101");
        EXPECT_EQ(bearer.printed(), "call over, answered");
        EXPECT_EQ(app.session(), "200 in dmr-unit:9001 > dmr-group:101");
        bearer.type("service off");
        EXPECT_EQ(bearer.printed(10'000), "");
        EXPECT_FALSE(callMgr_HasCall());
        bearer.type("service on");
        EXPECT_EQ(bearer.printed(5000), "answered") << "the group still talks";
        EXPECT_TRUE(callMgr_HasCall());
        bearer.type("hangup");
        EXPECT_EQ(bearer.printed(), "call over");
        bearer.type("call");
        EXPECT_EQ(bearer.printed(22'000), "ringing, not answered (380), call over");
    });
}

TEST(Bearers, WhoeverPressesPttBehindACallToAllTalksToHisGroup) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 10;  // so that the radio first reads of it below
        bearer.type("call 101");
        snprintf(bearer.session.called.uri[0], sizeof bearer.session.called.uri[0], "dmr-all");
        const std::string path = "voice/sessions/" + std::to_string(bearer.sessionId);
        bearer.resources[path].payload = example_Encode(bearer.session);
        EXPECT_EQ(user_Waits(1000), "System call / 9001 / End  Menu");
        bearer.type("hangup");
        sim_RunFor(1000);
        app.put(INTENT);
        EXPECT_TRUE(bearer.await("call to dmr-group:101"));
    });
}

TEST(Bearers, AnOfferAmongTheCallsOfOtherGroupsIsSeenThoughAnswersAreSlow) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.delayMs = 1000;
        bearer.type("call 101");
        api_SessionInfo other = bearer.session;
        snprintf(other.called.uri[0], sizeof other.called.uri[0], "dmr-group:777");
        std::string list;
        for (uint32_t id = 1001; id <= 1005; id++) {
            const std::string path = "voice/sessions/" + std::to_string(id);
            bearer.resources[path] = {205, example_Encode(other)};
            bearer.codes[path + "/membership"] = 204;
            const uint32_t listed = id < 1005 ? id : bearer.sessionId;
            const std::string entry = example_Encode(api_SessionRef{true, listed, true, 200});
            list += "\x0A" + std::string(1, char(entry.size())) + entry;
        }
        bearer.resources["voice/sessions"].payload = list;
        bearer.changed("voice/sessions");
        EXPECT_TRUE(bearer.await("answered", 15'000));
        bearer.delayMs = 0;
        sim_RunFor(5000);
    });
}

TEST(Bearers, WhoeverPressesPttAsHeIsLetIntoAGroupsCallIsHeard) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.delayMs = 300;
        for (const bool isOverByThen : {false, true}) {
            SCOPED_TRACE(isOverByThen);
            bearer.type("call 101");
            if (isOverByThen) {
                sim_RunFor(400);
                bearer.type("hangup");
            }
            EXPECT_TRUE(simPanel_WaitFor("9001", 3000));
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await("talk"));
            panel_Do("talk off");
            EXPECT_TRUE(bearer.await("talk over"));
            bearer.type("hangup");
            sim_RunFor(8000);
        }
    });
}

TEST(Bearers, WhoeverCallsHisGroupAsItsCallIsOfferedIsHeard) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        scene.bearer.delayMs = 400;
        scene.bearer.type("call 101");
        sim_RunFor(600);
        panel_Do("talk on");
        sim_RunFor(300);
        osMsg_Call<[] { callMgr_BearerLayer().setUsable(bearerSel_GetActive(), true); }>(
            TASK_ID_PERS);
        EXPECT_EQ(scene.bearer.printed(3000), "call over, call to dmr-group:101, talk");
        panel_Do("talk off");
        EXPECT_TRUE(scene.bearer.await("talk over"));
    });
}

TEST(Bearers, WhoeverPressesPttAsTheCallEndsIsHeardInTheNextOne) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.delayMs = 300;
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(1000);
        bearer.type("hangup");
        sim_RunFor(100);
        panel_Do("talk on");
        EXPECT_EQ(bearer.printed(), "call over, call to dmr-group:101, talk");
        panel_Do("talk off");
    });
}

TEST(Bearers, WhoeverIsRefusedAmidSomebodysSpeechStillSeesWhoTalks) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        bearer.type("talk on");
        sim_RunFor(1000);
        const std::string talker = app.talker(), shown = simPanel_Text();
        EXPECT_TRUE(talker.starts_with("remote")) << talker;
        bearer.codes["voice/talk/intent"] = 403;
        panel_Do("talk on");
        sim_RunFor(1000);
        panel_Do("talk off");
        sim_RunFor(1500);
        EXPECT_EQ(app.talker(), talker);
        EXPECT_TRUE(emerg_OthersTalk());
        EXPECT_EQ(simPanel_Text(), shown);
    });
}

TEST(Bearers, WhoeverPressesPttInACallWhoseEndIsLostIsHeardInTheNextOne) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(3000);
        bearer.isSilent = true;
        bearer.type("hangup");
        sim_RunFor(2000);
        bearer.isSilent = false;
        sim_RunFor(500);
        panel_Do("talk on");
        EXPECT_EQ(bearer.printed(), "call over, call to dmr-group:101, talk");
        panel_Do("talk off");
    });
}

TEST(Bearers, WhoeverTalksBehindHisCallForHelpThatPttHasBegunCallsNobodyForHelp) {
    const auto isWell = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 250;
        bearer.groupsTalkOn = true;
        bearer.leadIntoOthersCall("emergency call");
        bearer.type("call 101");
        sim_RunFor(4000);
        app.put("emergency/v0/intent");
        sim_RunFor(400);
        panel_Do("talk on");  // the alarm is on its way
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
        app.del("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("answered")) << "he is back in his group's call";
        sim_RunFor(2000);
        bearer.type("hangup");
        sim_RunFor(2000);
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("call to dmr-group:101"));
    };
    withAlarmStatus(NUMBERING_EMERGENCY_STATUS_WITH_CALL, isWell);
}

TEST(Bearers, WhoeverEndsHisCallForHelpAndSaysThatHeIsWellIsHeard) {
    for (const uint32_t pressMs : {50u, 200u, 500u}) {
        SCOPED_TRACE(pressMs);
        withRadio([&](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            bearer.delayMs = 250;
            app.put("emergency/v0/intent");
            EXPECT_TRUE(bearer.await("talk"));
            sim_RunFor(3000);
            app.del("emergency/v0/intent");
            sim_RunFor(pressMs);
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await("call to dmr-group:101"));
            EXPECT_TRUE(bearer.await("talk"));
            panel_Do("talk off");
            sim_RunFor(1000);
        });
    }
}

TEST(Bearers, WhoeverPressesPttWhileItRingsIsHeardOnceTheOtherAnswers) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.partnerAnswers = 180;
        app.dial("dmr-unit:9001");
        panel_Do("talk on");
        sim_RunFor(1000);
        bearer.partnerLiftsUp();
        EXPECT_TRUE(bearer.await("talk", 1000));
        panel_Do("talk off");
    });
}

TEST(Bearers, WhoeverListensStaysInAGroupsCallThatIsLongerThanHisTimeForACall) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(numbering_callSeconds, SIM_DMR, 0, 10);
    withRadio(
        [](Scene& scene) {
            scene.takeBearer();
            scene.bearer.type("call 101");
            EXPECT_TRUE(scene.bearer.await("answered"));
            sim_RunFor(12'000);
            scene.bearer.type("talk on");
            sim_RunFor(1000);
            EXPECT_TRUE(scene.app.talker().starts_with("remote")) << scene.app.talker();
        },
        pages);
}

TEST(Bearers, WhoeverHasCalledHisGroupHearsItAgainIfItTalksOnWithoutHim) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(numbering_callSeconds, SIM_DMR, 0, 10);
    for (const bool losesService : {true, false}) {
        SCOPED_TRACE(losesService);
        const auto test = [=](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            bearer.groupsTalkOn = true;
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await("talk"));
            panel_Do("talk off");
            if (losesService) bearer.type("service off");
            sim_RunFor(losesService ? 5000 : 10'000);
            bearer.type("service on");
            EXPECT_TRUE(bearer.await("answered"));
            bearer.type("talk on");
            sim_RunFor(1000);
            EXPECT_TRUE(scene.app.talker().starts_with("remote")) << scene.app.talker();
            EXPECT_EQ(simPanel_Text(), "Workshop / Unknown caller / End  Menu") << "not he himself";
        };
        withRadio(test, pages);
    }
}

// His call has failed, and reaches the bearer all the same.
TEST(Bearers, WhoeverCallsHisGroupWhileTheBearerHangsHearsItAfterwards) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        bearer.isSilent = true;
        panel_Do("talk on");
        sim_RunFor(2900);
        panel_Do("talk off");
        bearer.isSilent = false;
        EXPECT_TRUE(bearer.await("goes on without the radio"));
        EXPECT_TRUE(bearer.await("answered"));
        bearer.type("talk on");
        sim_RunFor(1000);
        EXPECT_TRUE(scene.app.talker().starts_with("remote")) << simPanel_Text();
    });
}

// His radio has restarted since.
TEST(Bearers, WhoeverHasEndedHisCallForHelpHearsWhatItsCallGoesOnWith) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        bearer.groupsTalkOn = true;
        bearer.type("call 101");
        bearer.session.incoming = bearer.session.emergency = true;
        bearer.session.has_incoming = bearer.session.has_emergency = true;
        bearer.resources["voice/sessions/" + std::to_string(bearer.sessionId)].payload =
            example_Encode(bearer.session);
        scene.takeBearer();
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(1000);
        EXPECT_EQ(simPanel_Text(), "Workshop / 9001 / End  Menu");
    });
}

// The bearer has restarted since, and still has the call as one for help.
TEST(Bearers, WhoeverHasEndedHisCallForHelpWhileTheBearerWasGoneIsNotToldThatSomebodyNeedsHelp) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        bearer.groupsTalkOn = true;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.isSilent = true;
        sim_RunFor(1000);
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
        bearer.join();
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(5000);
        EXPECT_EQ(simPanel_Text(), "Workshop / Unknown caller / End  Menu");
    });
}

TEST(Bearers, WhoeverIsBackInHisGroupHearsItsCallAgain) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        EXPECT_TRUE(simPanel_WaitFor("Group 101 / City / Groups  Menu", 10'000));
        for (const bool isOwnCall : {false, true}) {
            SCOPED_TRACE(isOwnCall);
            if (isOwnCall) {
                panel_Do("talk on");
                EXPECT_TRUE(bearer.await("talk"));
                panel_Do("talk off");
            } else {
                bearer.type("call 101");
            }
            sim_RunFor(2000);
            user_Presses("down");
            EXPECT_TRUE(bearer.await("goes on without the radio"));
            user_Presses("up");
            EXPECT_TRUE(bearer.await("answered"));
            bearer.type("talk on");
            sim_RunFor(1000);
            EXPECT_TRUE(scene.app.talker().starts_with("remote")) << simPanel_Text();
            bearer.type("hangup");
            sim_RunFor(8000);
        }
    });
}

// The bearer numbers its offers, or its list comes late.
TEST(Bearers, WhoeverEndsHisCallToHisGroupStaysOutOfItHoweverItIsListed) {
    for (const bool isListedLate : {false, true}) {
        SCOPED_TRACE(isListedLate);
        withRadio([=](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            bearer.groupsTalkOn = true;
            const auto tell = bearer.changed;
            bearer.changed = [&, tell](const std::string& path) {
                if (path == "voice/sessions/" + std::to_string(bearer.sessionId)) {
                    bearer.session.has_state_code = true;
                    bearer.session.state_code = 7;
                    bearer.resources[path].payload = example_Encode(bearer.session);
                }
                if (!isListedLate || path != "voice/sessions") tell(path);
            };
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await("talk"));
            panel_Do("talk off");
            scene.app.hangUp();
            EXPECT_TRUE(bearer.await("goes on without the radio"));
            tell("voice/sessions");
            EXPECT_FALSE(bearer.await("answered"));
        });
    }
}

TEST(Bearers, WhoeverHasLeftHisGroupsCallStaysOutOfItBehindAGapAmidTheListOfCalls) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        scene.app.hangUp();
        EXPECT_TRUE(bearer.await("goes on without the radio"));
        bearer.servesItself = [&](ExampleMethod, const std::string& path, auto&) {
            bearer.isSilent |= path == "voice/sessions/" + std::to_string(bearer.sessionId);
            return ExampleAnswer{};
        };
        sim_RunFor(10'000);
        EXPECT_TRUE(bearer.isSilent);
        bearer.servesItself = [](auto...) { return ExampleAnswer{}; };
        bearer.isSilent = false;
        EXPECT_FALSE(bearer.await("answered", 15'000)) << simPanel_Text();
    });
}

TEST(Bearers, WhoeverHasLeftHisGroupsCallHearsWhoNeedsHelpInIt) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        for (const bool isOwnCall : {false, true}) {
            SCOPED_TRACE(isOwnCall);
            if (isOwnCall) {
                panel_Do("talk on");
            } else {
                bearer.type("call 101");
            }
            sim_RunFor(1000);
            panel_Do("talk off");
            sim_RunFor(1000);
            app.hangUp();
            EXPECT_TRUE(bearer.await("goes on without the radio"));
            EXPECT_FALSE(bearer.await("answered"));
            bearer.session.has_emergency = bearer.session.emergency = true;
            const std::string path = "voice/sessions/" + std::to_string(bearer.sessionId);
            bearer.resources[path].payload = example_Encode(bearer.session);
            bearer.changed(path);
            EXPECT_TRUE(bearer.await("answered"));
            bearer.type("hangup");
            sim_RunFor(8000);
        }
    });
}

// The bearer leads his call for help into theirs, and tells its list right behind that answer.
TEST(Bearers, WhoeverTakesBackHisCallForHelpIsInAnOrdinaryCallOfHisGroup) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        bearer.delayMs = 100;
        bearer.servesItself = [&bearer](ExampleMethod, const std::string& path, auto&) {
            if (path != "voice/dialler") return ExampleAnswer{};
            bearer.print("led into the call");
            return ExampleAnswer{201, "", "voice/sessions/" + std::to_string(bearer.sessionId)};
        };
        bearer.type("call 101");
        sim_RunFor(3000);
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("led into the call"));
        bearer.changed("voice/sessions");
        sim_RunFor(1000);
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
        EXPECT_TRUE(extCall_IsActive());
        EXPECT_FALSE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    });
}

TEST(Bearers, WhoeverHasEndedHisCallForHelpStaysOutOfItThoughSomebodyElsewhereNeedsHelp) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        SimBearer other("other", 50'010);
        const auto changes = [](SimBearer& on) {
            const std::string path = "voice/sessions/" + std::to_string(on.sessionId);
            on.session.has_emergency = on.session.emergency = true;
            on.resources[path].payload = example_Encode(on.session);
            on.changed(path);
            sim_RunFor(2000);
        };
        scene.takeBearer();
        other.join();
        sim_RunFor(2000);
        other.type("call 101");
        bearer.groupsTalkOn = true;
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        app.del("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("answered")) << "he is back in his group's call";
        app.hangUp();
        EXPECT_TRUE(bearer.await("goes on without the radio"));
        changes(other);
        changes(bearer);
        EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
    });
}

TEST(Bearers, WhoeverHasPassedAGroupIsNotKeptInItsCall) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        user_Chooses("Scan/Scanning/Off");
        user_Presses("left left left");
        user_Presses("down");
        sim_RunFor(2000);
        EXPECT_EQ(simPanel_Text(), "Group 102 / City / Groups  Menu");
        user_Presses("up");
        scene.bearer.type("call 102");  // before his choice counts
        sim_RunFor(2000);
        EXPECT_FALSE(callMgr_HasCall());
        EXPECT_EQ(simPanel_Text(), "Group 101 / City / Groups  Menu") << "whom PTT calls";
    });
}

// A second word might come late, and put the user out of that call when he is back in it.
TEST(Bearers, OneIsToldOnceThatItsRadioHasLeftACallThatGoesOn) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
        bearer.printed(1000);
        scene.app.hangUp();
        EXPECT_EQ(bearer.printed(25'000), "goes on without the radio");
    });
}

TEST(Bearers, WhoeverAloneTalksToHisGroupIsHeardAgainBehindAGapInTheService) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.groupsTalkOn = true;
        terminal.dial("*11*101");
        EXPECT_TRUE(bearer.await("call to dmr-group:101"));
        bearer.type("service off");
        sim_RunFor(5000);
        bearer.type("service on");
        sim_RunFor(3000);
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
    });
}

TEST(Bearers, TakeDiversionsTonesDataAndGroups) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(numbering_groupLists, 0, 0, 1);
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        const std::pair<const char*, const char*> rows[] = {
            {"*41*9001", "diversion to dmr-unit:9001"},
            {"#41", "own diversion cancelled"},
            {"*0*9001", "status to dmr-unit:9001: 0"},
            {"*1*101", "call to dmr-group:101"},
        };
        for (const auto& [number, line] : rows) {
            terminal.dial(number);
            EXPECT_EQ(bearer.printed(), line) << number;
        }
        osMsg_PostCall(TASK_ID_PERS, [] { callMgr_OpDtmfKeyDown('5'); });
        osMsg_PostCall(TASK_ID_PERS, [] { callMgr_OpDtmfKeyUp(); });
        EXPECT_EQ(bearer.printed(), "tone 5");
        terminal.send("86");
        EXPECT_EQ(bearer.printed(), "call over");

        constexpr TrunkAddressBlock partner = trunkAddr_Block({TRUNK_SCHEME_LONG, 9001});
        static constexpr GasCallRequest report = {
            .calledAddress = partner,
            .report = {3,
                       {.latitude = {51, 30, 5000, HEMISPHERE_SOUTH},
                        .longitude = {7, 0, 0, HEMISPHERE_EAST}}},
            .statusWord = 1};
        osMsg_PostCall(TASK_ID_PERS, [] { callMgr_OpGasRequest(report); });
        EXPECT_EQ(bearer.printed(), "position to dmr-unit:9001: -51.50833 7.00000");
        terminal.send("8100232900870102");
        EXPECT_EQ(bearer.printed(), "data to dmr-unit:9001: 2 bytes");

        bearer.type("groups 301 302");
        EXPECT_EQ(bearer.printed(), "list taken");
        bearer.type("groups 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17");
        EXPECT_EQ(bearer.printed(), "list refused");
    };
    withRadio(test, pages);
}

TEST(Bearers, GroupsThatASiteHasGivenCountAgainBehindThoseOfABearer) {
    constexpr char OF_SITE[] = "0000c9", OF_BEARER[] = "00012d";
    const SimSite site("dmr");
    const auto user = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        const auto follows = [&](const char* group) {
            radio.send("B001");
            return radio.await("b1").find(group) != std::string::npos;
        };
        site.type("groups 2001 201");
        radio.listen(3000);
        EXPECT_TRUE(follows(OF_SITE));
        SimBearer bearer;
        bearer.join();
        bearer.choose();
        bearer.type("groups 301");
        EXPECT_TRUE(bearer.await("list taken"));
        EXPECT_TRUE(follows(OF_BEARER) && !follows(OF_SITE));
        bearer.withdraw();
        ASSERT_TRUE(radio.awaitService());
        EXPECT_TRUE(follows(OF_SITE) && !follows(OF_BEARER));
    };
    sim_TrunkedFleet(SIM_DMR, {user},
                     [](Personality& pages) { pages.set(numbering_groupLists, SIM_DMR, 0, 1); });
}

// The radio is still registered there.
TEST(Bearers, ASiteIsToldOfAGroupThatWasChosenOverABearer) {
    const SimSite site("dmr");
    const auto user = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        EXPECT_TRUE(site.hasPrinted("2001 attaches to 101")) << site.printed();
        ASSERT_TRUE(simPanel_WaitFor("Group 101", 10'000));
        for (const bool chooses : {true, false}) {
            SimBearer bearer;
            bearer.join();
            bearer.choose();
            radio.listen(3000);
            if (chooses) simPanel_Press("down");
            radio.listen(5000);
            bearer.withdraw();
            ASSERT_TRUE(radio.awaitService());
            radio.listen(10'000);
            EXPECT_EQ(site.timesPrinted("2001 attaches to 102"), 1u) << site.printed();
        }
    };
    sim_TrunkedFleet(SIM_DMR, {user}, [](Personality& pages) {
        pages.set(numbering_sendsGroups, SIM_DMR, 0, 2);
        pages.set(numbering_groupsForm, SIM_DMR, 0, 1);
        pages.set(numbering_groupsAfterChange, SIM_DMR, 0, 1);
        for (const uint16_t scanned : {2, 3, 4}) pages.set(selection_chosen, scanned, 0, 0);
    });
}

TEST(Bearers, ABearerThatHasStartedAnewGivesGroupsAgainThoughItCountsFromOne) {
    const SimSite site("dmr");
    const auto user = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (const auto& [group, address] : {std::pair("301", "00012d"), {"302", "00012e"}}) {
            SimBearer bearer;
            bearer.join();
            bearer.choose();
            bearer.type(std::string("groups ") + group);
            EXPECT_TRUE(bearer.await("list taken")) << group;
            radio.send("B001");
            EXPECT_NE(radio.await("b1").find(address), std::string::npos) << group;
        }
    };
    sim_TrunkedFleet(SIM_DMR, {user},
                     [](Personality& pages) { pages.set(numbering_groupLists, SIM_DMR, 0, 1); });
}

TEST(Bearers, AStatusThatIsRefusedAtOnceDoesNotBlockTheApplicationsNextOnes) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        const auto fails = [&scene](uint32_t number) {
            const std::string status = scene.app.sendStatus("dmr-unit:9001", number);
            sim_RunFor(3000);
            return scene.app.status(status).starts_with("failed");
        };
        EXPECT_TRUE(fails(100));  // no bearer takes it
        scene.bearer.delayMs = 1000;
        osMsg_Call<bearerSel_Select>(TASK_ID_PERS, uint32_t{BEARER_OWN}, REQUESTER_UI);
        sim_RunFor(500);
        EXPECT_TRUE(fails(5));  // the radio is just leaving it
    });
}

TEST(Bearers, ADiversionAtASiteIsShownThereAgainThoughABearersCallsHaveRung) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto user = [=](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            radio.dial(system == SIM_DMR ? "*41*2002" : "*41*41");
            EXPECT_TRUE(simPanel_WaitFor("All diverted", 10'000));
            SimBearer bearer;
            bearer.join();
            bearer.choose();
            sim_RunFor(3000);
            EXPECT_EQ(simPanel_Text().find("diverted"), std::string::npos);
            bearer.type("call");
            EXPECT_TRUE(simPanel_WaitFor("Reject"));
            sim_RunFor(1000);
            user_Presses("left");
            EXPECT_TRUE(bearer.await("call over"));
            bearer.withdraw();
            EXPECT_TRUE(simPanel_WaitFor("All diverted", 10'000));
        };
        sim_TrunkedFleet(system, {user});
    }
}

// A telephone's exchange asks for the next digit at once.
TEST(Bearers, APartnerIsHeardOnBehindADigitThatIsPressedAmidHisWords) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto user = [](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            SimBearer bearer;
            bearer.join();
            bearer.choose();
            bearer.type("call");
            EXPECT_TRUE(bearer.await("ringing"));
            user_Presses("right");
            bearer.type("talk on");
            sim_RunFor(500);
            EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE));  // his words come in there
            osMsg_Call<dspCap_ActivateReceive>(TASK_ID_CP);         // as a new channel does
            sim_NewErrors();
            user_Presses("5");
            EXPECT_TRUE(bearer.await("tone 5"));
            sim_RunFor(3000);
            EXPECT_EQ(sim_NewErrors(), "");  // it has sounded
            EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE));
        };
        sim_TrunkedFleet(system, {user},
                         [=](Personality& pages) { pages.set(callDtmf_on, system, 0, 1); });
    }
}

// Without a site the radio goes from one channel to the next, also amid the tone.
TEST(Bearers, ADigitThatIsTypedWithoutASiteHasAnEnd) {
    Personality pages = pagesOn(SIM_MPT);
    pages.set(callDtmf_on, SIM_MPT, 0, 1);
    const auto test = [](Scene& scene) {
        scene.takeBearer();
        scene.bearer.type("call");
        EXPECT_TRUE(scene.bearer.await("ringing"));
        user_Presses("right");
        std::string commands;
        dspChip_Watch(&commands);
        user_Presses("5");
        EXPECT_TRUE(scene.bearer.await("tone 5"));
        sim_RunFor(3000);
        dspChip_Watch(nullptr);
        const size_t begins = commands.find("\n24: 0005\n");
        ASSERT_NE(begins, commands.npos);
        EXPECT_NE(commands.find("\n25\n", begins), commands.npos);
    };
    withRadio(test, pages);
}

TEST(Bearers, AnEmergencyGoesOnAndIsReportedOverTheNextOne) {
    constexpr char EMERGENCY[] = "emergency/v0/intent", REPORT[] = "position to dmr-unit:2000";
    Personality pages = pagesOn(SIM_DMR);
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
    const auto test = [&](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        gnssChip_SetPlace({48.1372, 11.5755});
        SimBearer other("other", 50'010);
        const auto expectHelp = [&](SimBearer& over, const char* when) {
            const std::string lines = over.printed(10'000);
            EXPECT_NE(lines.find("talk"), std::string::npos) << when << ": " << lines;
            EXPECT_NE(lines.find(REPORT), std::string::npos) << when << ": " << lines;
        };
        other.join();
        scene.takeBearer();
        bearer.printed(10'000);
        app.put(EMERGENCY);
        expectHelp(bearer, "at first");
        EXPECT_EQ(other.choose(), "2.04");
        expectHelp(other, "chosen meanwhile");
        other.withdraw();
        sim_RunFor(10'000);
        other.printed();
        other.join();
        expectHelp(other, "back again");

        other.withdraw();
        app.del(EMERGENCY);
        sim_RunFor(10'000);
        scene.takeBearer();
        EXPECT_EQ(bearer.printed(20'000), "") << "nobody asks for help any more";
        app.put(EMERGENCY);
        expectHelp(bearer, "a second one");
        app.del(EMERGENCY);
        sim_RunFor(5000);
    };
    withRadio(test, pages);
}

TEST(Bearers, TheRadiosPositionIsReportedEvery15Seconds) {
    constexpr char POSITION[] = "position to dmr-unit:2000: 48.13720 11.57550";
    Personality pages = pagesOn(SIM_DMR);
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
    pages.set(reportTriggers_everySeconds, 0, 0, 15);
    const auto test = [&](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        gnssChip_SetPlace({48.1372, 11.5755});
        SimBearer other("other", 50'010);
        other.join();
        scene.takeBearer();
        EXPECT_TRUE(bearer.await(POSITION, 20'000));
        EXPECT_TRUE(bearer.await(POSITION, 16'000));
        bearer.codes["location"] = 503;
        sim_RunFor(16'000);
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await(POSITION, 16'000));
        EXPECT_EQ(other.choose(), "2.04");
        EXPECT_TRUE(other.await(POSITION, 16'000));
    };
    constexpr uint32_t BY_LOCATION_PROTOCOL = 3;  // at sites
    for (const uint32_t mode : {0u, BY_LOCATION_PROTOCOL}) {
        pages.set(dmrData_reportMode, SIM_DMR, 0, mode);
        withRadio(test, pages);
    }
}

TEST(Bearers, APositionThatIsDialledArrivesAndHoldsUpNobody) {
    const struct {
        SimSystem system;
        const char *dialled, *position, *call;
    } rows[] = {{SIM_DMR, "*23*1*9001", "position to dmr-unit:9001: 48.13720 11.57550",
                 "call to dmr-group:101"},
                {SIM_MPT, "*23*1*41", "position to mpt-unit:8393: 48.13720 11.57550",
                 "call to mpt-group:14192"}};
    for (const auto& row : rows) {
        const auto test = [&row](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            gnssChip_SetPlace({48.1372, 11.5755});
            scene.takeBearer();
            terminal.dial(row.dialled);
            EXPECT_TRUE(bearer.await(row.position));
            EXPECT_EQ(user_Waits(500), "Position sent / Clear");
            bearer.delayMs = 3000;  // nor does one that is still to be answered
            terminal.dial(row.dialled);
            EXPECT_TRUE(bearer.await(row.position));
            app.put(INTENT);
            EXPECT_TRUE(bearer.await(row.call, 500));
        };
        withRadio(test, pagesOn(row.system));
    }
}

TEST(Bearers, PositionsTellOfAnEmergencyAlsoBehindTheFirstOneFromOutside) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
    pages.set(reportTriggers_everySeconds, 0, 0, 15);
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        gnssChip_SetPlace({48.1372, 11.5755});
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await(IN_NEED_HERE, 20'000));
        osMsg_PostCall(TASK_ID_PERS, alarmRpt_OnReceiver);
        sim_RunFor(100);
        bearer.printed();
        for (int i = 0; i < 2; i++) EXPECT_TRUE(bearer.await(IN_NEED_HERE, 16'000));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    };
    withRadio(test, pages);
}

TEST(Bearers, WhoeverIsInNeedIsFoundThoughHisFirstPositionIsRefused) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        gnssChip_SetPlace({48.1372, 11.5755});
        sim_RunFor(10'000);
        scene.takeBearer();
        bearer.codes["location"] = 503;
        app.put("emergency/v0/intent");
        sim_RunFor(12'000);
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await(IN_NEED_HERE, 6000));
        EXPECT_FALSE(bearer.await(IN_NEED_HERE, 6000));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    };
    withRadio(test, pages);
}

TEST(Bearers, AnEmergencyGoesOnInTheCallThatPttBeganBeforeItsAlarmWasTaken) {
    withAlarmStatus(NUMBERING_EMERGENCY_STATUS_WITH_CALL, [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.dial("dmr-unit:9001");
        bearer.print = [&](const std::string& line) {
            bearer.lines.push_back(line);
            bearer.delayMs = line.starts_with("status") ? 2000 : 0;
        };
        app.send({.method = COAP_PUT, .path = "emergency/v0/intent", .id = 0x8000});
        sim_RunFor(100);
        bearer.delayMs = 0;
        EXPECT_EQ(app.dial("dmr-unit:9001", 0, true), "5.03") << "it isn't his group";
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        sim_RunFor(3000);
        panel_Do("talk off");
        EXPECT_TRUE(bearer.await("talk over", 15'000));
        EXPECT_TRUE(bearer.await("talk", 15'000));
        app.del("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("call over"));
        sim_RunFor(3000);
    });
}

TEST(Bearers, WhoeverCallsForHelpWhileTheRadioTakesASlowOneIsHeardAndFound) {
    Personality pages = pagesOn(SIM_DMR);
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        gnssChip_SetPlace({48.1372, 11.5755});
        sim_RunFor(10'000);
        bearer.join();
        bearer.delayMs = 1500;
        osMsg_Call<bearerSel_Select>(TASK_ID_PERS, 1u, REQUESTER_UI);
        sim_RunFor(500);
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk", 10'000));
        EXPECT_TRUE(bearer.await(IN_NEED_HERE, 10'000));
        app.del("emergency/v0/intent");
        sim_RunFor(10'000);
    };
    withAlarmStatus(NUMBERING_EMERGENCY_STATUS_WITH_CALL, test, pages);
}

TEST(Bearers, WhoeverEndsAnAlarmEndsTheCallThatPttHasBegunInIt) {
    withAlarmStatus(NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL, [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        app.put("emergency/v0/intent");
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        panel_Do("talk off");
        sim_RunFor(3000);
        app.del("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("call over"));
        sim_RunFor(3000);
    });
}

TEST(Bearers, AnEmergencyGoesOnWhereverItsUserGoesFromOneThatHangs) {
    for (const bool asksToTalk : {false, true}) {
        withRadio([asksToTalk](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            SimBearer other("other", 50'010);
            other.join();
            scene.takeBearer();
            app.put("emergency/v0/intent");
            EXPECT_TRUE(bearer.await(asksToTalk ? "talk over" : "talk", 15'000));
            bearer.isSilent = true;
            if (asksToTalk) panel_Do("talk on");
            sim_RunFor(200);
            EXPECT_EQ(other.choose(), "2.04") << asksToTalk;
            EXPECT_TRUE(other.await("talk")) << asksToTalk;
            panel_Do("talk off");
            app.del("emergency/v0/intent");
            sim_RunFor(5000);
            sim_NewErrors();  // of the requests that weren't answered
        });
    }
}

// It was withdrawn; or its network has missed the radio, and ended the call.
TEST(Bearers, AnEmergencyCallsAgainOnceTheBearerIsBack) {
    enum { IS_WITHDRAWN, IS_KILLED, IS_OUT_OF_REACH };
    for (const int way : {IS_WITHDRAWN, IS_KILLED, IS_OUT_OF_REACH}) {
        withRadio([way](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            app.put("emergency/v0/intent");
            EXPECT_TRUE(bearer.await("talk"));
            if (way == IS_WITHDRAWN) {
                bearer.withdraw();
            } else {
                bearer.isSilent = true;
                bearer.type("hangup");
            }
            while (way == IS_OUT_OF_REACH && scene.hasService()) sim_RunFor(100);
            sim_RunFor(1000);
            bearer.isSilent = false;
            if (way != IS_OUT_OF_REACH) bearer.join();
            EXPECT_TRUE(bearer.await("emergency call to dmr-group:101")) << way;
            app.del("emergency/v0/intent");
            sim_RunFor(5000);
        });
    }
}

// Else nobody would hear him any more, nor he them, though his display says that he is in the call.
TEST(Bearers, WhoeverTalksIsHeardFurtherOnOneThatHasStartedAnew) {
    constexpr struct {
        const char* call;
        bool isSomebodyElses, isForHelp, isKilled;
    } rows[] = {{"somebody else's", true, false, false},
                {"somebody else's, killed", true, false, true},
                {"his own, killed", false, false, true},
                {"for help, killed", false, true, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.call);
        withRadio([&row](Scene& scene) {
            const char* talks = row.isForHelp ? "emergency/v0/intent" : INTENT;
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            if (row.isSomebodyElses) {
                bearer.type("call 101");
                EXPECT_TRUE(bearer.await("answered"));
            }
            app.put(talks);
            EXPECT_TRUE(bearer.await("talk"));
            if (!row.isKilled) bearer.withdraw();
            bearer.start();  // so it doesn't know any more who is in the call, and who talks
            sim_RunFor(700);
            bearer.join();
            EXPECT_TRUE(bearer.await("answered"));
            EXPECT_TRUE(bearer.await("talk"));
            app.del(talks);
            sim_RunFor(5000);
            EXPECT_EQ(simPanel_Text().find("End") == std::string::npos, row.isForHelp);
            bearer.type("hangup");
            sim_RunFor(1000);
            EXPECT_EQ(simPanel_Text().find("End"), std::string::npos) << simPanel_Text();
        });
    }
}

// His call for help has led into that of his group, which was about to end.
TEST(Bearers, AnEmergencyGoesOnWhereItsCallEndsBeforeHeIsHeard) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.codes["voice/talk/intent"] = 403;
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        sim_RunFor(300);
        bearer.type("hangup");
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await("talk"));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

// Also amid his first words, where the radio only listens, or right behind a gap in the service.
TEST(Bearers, AnEmergencyIsOverWhereADispatcherHasAnsweredAndEndsIt) {
    enum { AMID_FIRST_WORDS, ONLY_LISTENS, BEHIND_A_GAP };
    for (const int row : {AMID_FIRST_WORDS, ONLY_LISTENS, BEHIND_A_GAP}) {
        SCOPED_TRACE(row);
        Personality pages = pagesOn(SIM_DMR);
        if (row == ONLY_LISTENS) pages.set(trunkEmergency_talkSeconds, SIM_DMR, 0, 0);
        const auto test = [row](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            app.put("emergency/v0/intent");
            EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
            sim_RunFor(1000);
            if (row == BEHIND_A_GAP) {
                EXPECT_TRUE(bearer.await("talk over", 15'000));
                bearer.type("service off");
                sim_RunFor(1000);
                bearer.type("service on");
            }
            bearer.type("talk on");
            sim_RunFor(2000);
            bearer.type("talk off");
            sim_RunFor(500);
            bearer.type("hangup");
            sim_RunFor(2000);
            EXPECT_FALSE(emerg_IsActive());
            app.del("emergency/v0/intent");
        };
        withRadio(test, pages);
    }
}

TEST(Bearers, WhoeverRefusesNothingButCallsTakesTexts) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        osMsg_PostCall(TASK_ID_PERS, [] { svcFlag_Set(true, SERVICE_FLAG_BOTH); });
        osMsg_PostCall(TASK_ID_PERS, [] {
            svcFlag_Clear(true, SERVICE_FLAG_DATA);
            svcFlag_Set(true, SERVICE_FLAG_SPEECH);
        });
        scene.bearer.type("text Hello");
        sim_RunFor(1000);
        EXPECT_TRUE(scene.app.latestText().starts_with("received 'Hello'"));
        scene.bearer.type("call");
        EXPECT_FALSE(scene.bearer.await("ringing"));
    });
}

TEST(Bearers, OneThatHasHungKeepsTheCallThatItBringsAfterwards) {
    constexpr uint32_t POLL_MS = 7000;
    for (uint32_t ms = 14'000; ms < 14'000 + POLL_MS; ms += 1000) {
        withRadio([ms](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            bearer.isSilent = true;
            sim_RunFor(ms);
            EXPECT_FALSE(scene.hasService());
            bearer.isSilent = false;
            bearer.type("call 101");
            EXPECT_TRUE(bearer.await("answered", 60'000));
            EXPECT_FALSE(bearer.await("call over", 6000)) << ms;
        });
    }
}

TEST(Bearers, WhoeverMayNotTalkLearnsThatTheCallIsOver) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        bearer.printed();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.isSilent = true;  // so the notice is lost
        bearer.type("hangup");
        bearer.isSilent = false;
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101", 30'000));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

// Whoever has begun a call may end it for all who are in need.
TEST(Bearers, AnEmergencyOutlastsACallThatSomebodyElseHasBegun) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        bearer.printed();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.type("hangup");
        EXPECT_TRUE(bearer.await("emergency call to dmr-group:101"));
        app.del("emergency/v0/intent");
        sim_RunFor(5000);
    });
}

TEST(Bearers, AnEmergencyLeavesOneThatDoesNotHelpForASiteInReach) {
    enum Fault { NO_SERVICE, LOSES_SERVICE, REFUSES_CALLS, HANGS };
    constexpr struct {
        Fault fault;
        bool isLasting;
    } choices[] = {{NO_SERVICE, false},
                   {LOSES_SERVICE, false},
                   {NO_SERVICE, true},
                   {REFUSES_CALLS, true},
                   {HANGS, true}};
    for (const char* network : {"dmr", "mpt"}) {
        const SimSite site(network);
        const auto user = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            SimApplication app;
            SimBearer bearer;
            bearer.join();
            for (const auto& [fault, isLasting] : choices) {
                EXPECT_EQ(bearer.choose(isLasting), "2.04");
                if (fault == NO_SERVICE) bearer.type("service off");
                if (fault == REFUSES_CALLS) bearer.codes["voice/dialler"] = 503;
                radio.listen(4000);
                bearer.isSilent = fault == HANGS;
                app.put("emergency/v0/intent");
                radio.listen(3000);
                if (fault == LOSES_SERVICE) bearer.type("service off");
                if (fault != NO_SERVICE) radio.listen(fault == REFUSES_CALLS ? 2000 : 7000);
                EXPECT_TRUE(callMgr_HasCall() && !extCall_IsActive())
                    << network << fault << radio.trace;
                bearer.codes.clear();
                bearer.join();
                bearer.type("service on");
                bearer.printed();
                EXPECT_FALSE(bearer.await("taken", 5000)) << "the site helps";
                app.del("emergency/v0/intent");
                // What was only a passing wish leaves the radio its own choice.
                EXPECT_EQ(bearer.await("taken", 10'000) != 0, isLasting);
            }
        };
        sim_TrunkedFleet(network[0] == 'd' ? SIM_DMR : SIM_MPT, {user});
    }
}

TEST(Bearers, TheTalkKeyCallsWhileTheDisplayNamesTheNewOne) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        scene.bearer.withdraw();
        sim_RunFor(3000);
        scene.bearer.join();
        ASSERT_TRUE(simPanel_WaitFor("Network: example")) << simPanel_Text();
        panel_Do("key talk down");
        EXPECT_TRUE(scene.bearer.await("talk")) << simPanel_Text();
        panel_Do("key talk up");
        sim_RunFor(1000);
    });
}

TEST(Bearers, APlaceLeadsToOneWithServiceAndBackAfterACall) {
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        bearer.join();
        bearer.type("service off");
        sim_RunFor(2000);
        gnssChip_SetPlace({1, 1});
        EXPECT_FALSE(bearer.await("taken"));
        bearer.type("service on");
        EXPECT_TRUE(bearer.await("taken"));
        scene.callAndTalk();
        app.del(INTENT);
        gnssChip_SetPlace({2, 2});
        EXPECT_EQ(bearer.printed(5000), "talk over");
        app.hangUp();
        EXPECT_TRUE(bearer.await("released"));
        EXPECT_EQ(bearer.choose(false), "2.04");  // an application may wish for it there
    };
    withRadio(test, pagesWithPlace());
}

TEST(Bearers, APlaceKeepsNobodyWithOneThatHasLostItsNetwork) {
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        bearer.join();
        gnssChip_SetPlace({1, 1});
        EXPECT_TRUE(bearer.await("taken"));
        bearer.type("service off");
        sim_RunFor(10'000);
        bearer.type("service on");
        EXPECT_FALSE(bearer.await("released", 20'000));
        bearer.type("service off");
        EXPECT_TRUE(bearer.await("released", 30'000));
        sim_RunFor(5000);
        bearer.type("service on");
        EXPECT_TRUE(bearer.await("taken"));
    };
    withRadio(test, pagesWithPlace());
}

TEST(Bearers, APlaceThatIsPassedDuringACallLeadsToNone) {
    const auto test = [](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        SimBearer other("other", 50'010);
        other.networkType = 1;
        other.start();
        other.join();
        EXPECT_EQ(other.choose(false), "2.04");
        bearer.join();
        bearer.type("service off");
        sim_RunFor(2000);
        gnssChip_SetPlace({1, 1});
        sim_RunFor(5000);
        app.dial("dmr-unit:9001");
        EXPECT_TRUE(other.await("call to dmr-unit:9001"));
        bearer.type("service on");
        sim_RunFor(2000);
        gnssChip_SetPlace({2, 2});
        sim_RunFor(5000);
        app.hangUp();
        EXPECT_FALSE(bearer.await("taken", 10'000));
        EXPECT_TRUE(other.isTaken);
    };
    withRadio(test, pagesWithPlace());
}

TEST(Bearers, OneThatComesBackWaitsForTheEndOfACallAtASite) {
    const SimSite site("dmr");
    const auto user = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        SimBearer bearer;
        bearer.join();
        bearer.choose();
        bearer.withdraw();
        ASSERT_TRUE(radio.awaitService());
        site.type("call 2001");
        EXPECT_NE(radio.await("a4"), "");
        radio.send("B202");
        EXPECT_NE(radio.await("c5"), "");
        bearer.join();
        bearer.printed();
        EXPECT_FALSE(bearer.await("taken")) << "he is in a call";
        radio.send("86");
        EXPECT_TRUE(bearer.await("taken"));
    };
    sim_TrunkedFleet(SIM_DMR, {user});
}

// As behind an engine start: he has pressed PTT before the bearer's program was back.
TEST(Bearers, OneThatComesBackWaitsForAGroupsCallAtASiteOnlyIfSomebodyHasAnswered) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        for (const bool isAnswered : {false, true}) {
            const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
            const auto user = [&](TrunkedRadio& radio) {
                ASSERT_TRUE(radio.awaitService());
                SimBearer bearer;
                bearer.join();
                bearer.choose();
                bearer.withdraw();
                ASSERT_TRUE(radio.awaitService());
                radio.listen(700);  // so that he hears the site's carrier alone before he talks
                panel_Do("talk on");
                radio.listen(2000);
                panel_Do("talk off");
                bearer.join();
                bearer.printed();
                EXPECT_EQ(bearer.await("taken", 9000) != 0, !isAnswered) << system;
            };
            const auto colleague = [&](TrunkedRadio& radio) {
                EXPECT_NE(radio.await("c5", 20'000), "");
                radio.listen(3000);
                if (!isAnswered) return radio.listen(12'000);
                panel_Do("talk on");
                radio.listen(600);
                panel_Do("talk off");
                radio.listen(12'000);
            };
            sim_TrunkedFleet(system, {user, colleague});
        }
    }
}

// The bearer's program is back some seconds later. Until then he calls at the site.
TEST(Bearers, WhoeverNeedsHelpIsBackWithThoseWhoHaveHeardItBehindAnEngineStart) {
    constexpr uint32_t RESTARTS_MS = 9000, JOINS_MS = 3000;
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        SCOPED_TRACE(system);
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto user = [=] {
            const bool isFirstStart = fleetUser_NowMs() < RESTARTS_MS;
            SimApplication app;
            SimBearer bearer;
            sim_RunFor(JOINS_MS);
            bearer.join();
            if (isFirstStart) {
                EXPECT_EQ(bearer.choose(), "2.04");
                app.put("emergency/v0/intent");
                EXPECT_TRUE(bearer.await("talk"));
                sim_RunUntil(RESTARTS_MS);
                eachStart_GoOff("ignition off 1000");
            }
            EXPECT_TRUE(bearer.await("taken", 8000));
            EXPECT_TRUE(bearer.await("talk"));
        };
        sim_Fleet({{[=] { eachStart_Run(user); },
                    [=](Personality& pages) { sim_PutIntoSystem(pages, system); }}});
    }
}

// His own microphone is open for the first 10 s.
TEST(Bearers, WhoeverNeedsHelpStaysWhereSomebodyAnswersOrWhereHeHasCalledFirst) {
    constexpr uint32_t OFF_MS = 9000, JOINS_MS = 24'000, ANSWERS_MS = 25'000;
    for (const bool hasCalledBefore : {true, false}) {
        SCOPED_TRACE(hasCalledBefore);
        const SimSite site("dmr");
        const auto user = [=] {
            const bool isFirstStart = fleetUser_NowMs() < OFF_MS;
            SimApplication app;
            SimBearer bearer;
            sim_RunFor(3000);
            if (isFirstStart) {
                bearer.join();
                EXPECT_EQ(bearer.choose(), "2.04");
            }
            if (isFirstStart == hasCalledBefore) app.put("emergency/v0/intent");
            if (isFirstStart) {
                sim_RunUntil(OFF_MS);
                eachStart_GoOff(hasCalledBefore ? "ignition off 1000" : "ignition off 6000");
            }
            while (fleetUser_NowMs() < JOINS_MS) sim_RunFor(100);
            bearer.join();
            EXPECT_FALSE(bearer.await("taken", 8000));
        };
        const auto colleague = [=](TrunkedRadio& radio) {
            while (fleetUser_NowMs() < ANSWERS_MS) radio.listen(100);
            if (hasCalledBefore) panel_Do("talk on");
            radio.listen(5000);
        };
        sim_Fleet({{[=] { eachStart_Run(user); },
                    [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); }},
                   sim_TrunkedRadio(SIM_DMR, colleague)});
    }
}

TEST(Bearers, OneThatHangsBehindAnEngineStartInterruptsACallForHelpOnceAtMost) {
    constexpr uint32_t OFF_MS = 9000;
    const SimSite site("dmr");
    const auto user = [&] {
        const bool isFirstStart = fleetUser_NowMs() < OFF_MS;
        SimApplication app;
        SimBearer bearer;
        sim_RunFor(3000);
        bearer.join();
        if (isFirstStart) {
            EXPECT_EQ(bearer.choose(), "2.04");
            app.put("emergency/v0/intent");
            sim_RunUntil(OFF_MS);
            eachStart_GoOff("ignition off 1000");
        }
        bearer.isSilent = true;
        sim_RunFor(25'000);
        EXPECT_EQ(site.timesPrinted("2001 to 101, group call, emergency"), 2u) << site.printed();
    };
    sim_Fleet({{[&] { eachStart_Run(user); },
                [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); }}});
}

TEST(Bearers, OneThatRefusesToCloseTheMicrophoneIsToldAgain) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        scene.callAndTalk();
        bearer.codes["voice/talk/intent"] = 503;
        app.del(INTENT);
        sim_RunFor(1000);
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await("talk over"));
    });
}

TEST(Bearers, AnUpdateLetsItsUserFinishWhatHeSays) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        scene.callAndTalk();
        EXPECT_TRUE(otap_IsTalking());
        scene.app.del(INTENT);
        sim_RunFor(500);
        EXPECT_FALSE(otap_IsTalking());
    });
}

TEST(Bearers, AMessageComesThoughTheBearerFailsAtFirst) {
    for (const std::string path : {"", "/content"}) {
        SCOPED_TRACE(path);
        withRadio([&](Scene& scene) {
            SimBearer& bearer = scene.bearer;
            scene.takeBearer();
            const std::string message =
                "texts/messages/received/" + std::to_string(bearer.lastId + 1);
            bearer.codes[message + path] = 500;
            bearer.type("text Hello");
            sim_RunFor(1000);
            bearer.codes.clear();
            sim_RunFor(5000);
            EXPECT_TRUE(scene.app.latestText().starts_with("received 'Hello'"));
        });
    }
}

TEST(Bearers, AnAlarmIsSeenThoughTheBearerFailsToTellItAtFirst) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.codes["statuses/messages/received/" + std::to_string(bearer.lastId + 1)] = 503;
        bearer.type("alarm");
        user_Waits(500);
        bearer.type("status 5");
        user_Waits(2000);
        EXPECT_TRUE(scene.app.latestStatus().starts_with("received 5")) << "it waits for no other";
        bearer.codes.clear();
        user_Waits(1500);
        EXPECT_EQ(simPanel_Text(), "Emergency / 9001 / Clear  Menu");
    });
}

TEST(Bearers, WhoeverWritesLearnsThatItWasReadThoughTheBearerFailsAtFirst) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        for (const std::string service : {"texts", "statuses"}) {
            SCOPED_TRACE(service);
            const std::string answer =
                service + "/messages/received/" + std::to_string(bearer.lastId + 1) + "/response";
            bearer.codes[answer] = 503;
            bearer.type(service == "texts" ? "text Hello" : "status 5");
            sim_RunFor(1000);
            bearer.codes.clear();
            EXPECT_EQ(bearer.received[service].size(), 1U);
            sim_RunFor(3000);
            EXPECT_TRUE(bearer.received[service].empty());
        }
    });
}

TEST(Bearers, OneThatBringsManyMessagesAndTakesNoAnswerFillsLittleMemory) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        bearer.servesItself = [](ExampleMethod, const std::string& path, auto&) {
            constexpr int NOT_YET = 3200;  // an empty message
            return ExampleAnswer{path.ends_with("/response") ? NOT_YET : 0};
        };
        const uint32_t bytesBefore = osHeap_statistics.bytes;
        for (int second = 0; second < 90; second++) {
            bearer.received.clear();
            for (int i = 0; i < 5; i++) {
                bearer.type("status 5");
                bearer.type("text Hello");
            }
            sim_RunFor(1000);
        }
        EXPECT_LT(osHeap_statistics.bytes - bytesBefore, 100'000U);
        bearer.servesItself = [](auto...) { return ExampleAnswer{}; };
        sim_RunFor(60'000);
        EXPECT_LT(osHeap_statistics.bytes - bytesBefore, 20'000U);
        sim_NewErrors();
    });
}

TEST(Bearers, AStatusIsSeenThoughTheBearerHasStartedAnewAndCountsFromOneAgain) {
    withRadio([](Scene& scene) {
        SimBearer& bearer = scene.bearer;
        scene.takeBearer();
        const uint32_t before = bearer.lastId;
        bearer.delayMs = 100;
        bearer.type("status 5");
        sim_RunFor(150);
        bearer.isSilent = true;  // killed before it has heard that the status was taken
        sim_RunFor(12'000);
        bearer.delayMs = 0;
        bearer.lastId = before;
        bearer.received["statuses"].clear();
        bearer.type("status 7");
        bearer.join();
        sim_RunFor(2000);
        EXPECT_TRUE(scene.app.latestStatus().starts_with("received 7"));
        sim_NewErrors();  // of the requests that weren't answered
    });
}

TEST(Bearers, OneWithoutShortDataLeavesRoomInTheErrorLog) {
    withRadio([](Scene& scene) {
        scene.bearer.codes["data/messages/received"] = 501;
        scene.takeBearer();
        sim_RunFor(10'000);
    });
}

TEST(Bearers, ATerminalThatHangsUpWhileItTalksLetsGoOfTheKey) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        for (int call = 0; call < 2; call++) {
            terminal.dial("9001");
            EXPECT_EQ(bearer.printed(), "call to dmr-unit:9001");
            terminal.send("B203");
            EXPECT_EQ(bearer.printed(), "talk");
            terminal.send("B200");
            EXPECT_EQ(bearer.printed(), "talk over, call over");
        }
    });
}

TEST(Bearers, ATerminalThatHasGoneLetsGoOfTheKey) {
    constexpr uint32_t LINK_ENDS_MS = 50'000;
    for (const bool byNetwork : {true, false}) {
        SCOPED_TRACE(byNetwork ? "TCP" : "cable");
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, SIM_DMR, !byNetwork);
        if (byNetwork) pages.set(ports_map27Port, 0, 0, 6);
        const auto test = [=](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            terminal.framed = !byNetwork;
            scene.takeBearer();
            SimInterface mirror("10.0.0.2");
            mirror.comesBack = true;
            std::optional<SimCaller> caller;
            if (byNetwork) {
                caller.emplace(4006);
                caller->say("B79001\rB203\r");
            } else {
                terminal.listen(3000);
                terminal.dial("9001");
                terminal.listen(1000);
                terminal.send("B203");
                terminal.listen(1000);
            }
            EXPECT_EQ(bearer.printed(), "call to dmr-unit:9001, talk");
            caller.reset();
            sim_RunFor(byNetwork ? 100 : LINK_ENDS_MS);
            EXPECT_EQ(bearer.printed(), "talk over");
        };
        withRadio(test, pages);
    }
}

TEST(Bearers, ATerminalIsToldWhatBecomesOfItsMessages) {
    withRadio([](Scene& scene) {
        scene.takeBearer();
        for (const std::string result : {"c00023290000", "b403"}) {
            for (const char* message : {"8100232900F74869", "800023290005"}) {
                scene.terminal.send(message);
                EXPECT_EQ(scene.terminal.await(result.substr(0, 2)), result) << message;
                scene.terminal.listen(1500);
            }
            scene.bearer.codes["texts/messages/send"] = 503;
            scene.bearer.codes["statuses/messages/send"] = 503;
        }
    });
}

TEST(Bearers, ATextCountsAsDeliveredOnceItsReceiverHasAnswered) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delivers = false;
        const std::string text = app.sendText("dmr-unit:9001", "Hello");
        sim_RunFor(500);
        bearer.changed(sayOfText(bearer, AT_HIS_RADIO));
        sim_RunFor(1000);
        EXPECT_EQ(app.text(text).substr(0, 7), "sending");
        sim_RunFor(32'000);
        EXPECT_EQ(app.text(text).substr(0, 6), "failed");
    });
}

TEST(Bearers, ATextToAGroupWaitsForNobodysAnswer) {
    const std::pair<SimSystem, const char*> groups[] = {{SIM_DMR, "dmr-group:101"},
                                                        {SIM_MPT, "mpt-1343:90"}};
    for (const auto& [system, group] : groups) {
        const auto test = [to = group](Scene& scene) {
            auto& [terminal, app, bearer] = scene;
            scene.takeBearer();
            bearer.delivers = false;
            const std::string text = app.sendText(to, "Hello");
            sim_RunFor(500);
            bearer.changed(sayOfText(bearer, AT_HIS_RADIO));
            sim_RunFor(1000);
            EXPECT_TRUE(app.text(text).starts_with("delivered")) << app.text(text);
        };
        withRadio(test, pagesOn(system));
    }
}

TEST(Bearers, WhoeverWritesLearnsThatItWasTakenThoughTheNoticeIsLostOrTheBearerHangs) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delivers = false;
        for (const uint32_t hangsMs : {0, 10'000}) {
            const std::string text = app.sendText("dmr-unit:9001", "Hello");
            sim_RunFor(1000);
            sayOfText(bearer, TAKEN_BY_HIM);
            bearer.isSilent = hangsMs != 0;
            sim_RunFor(hangsMs);
            bearer.isSilent = false;
            sim_RunFor(5000);
            EXPECT_TRUE(app.text(text).starts_with("delivered")) << app.text(text);
        }
        sim_NewErrors();
    });
}

TEST(Bearers, ATextThatWasTakenCountsAsDeliveredThoughACallFollowsAtOnce) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delivers = false;
        const std::string text = app.sendText("dmr-unit:9001", "Hello");
        sim_RunFor(200);
        bearer.changed(sayOfText(bearer, TAKEN_BY_HIM));
        sim_RunFor(100);
        bearer.type("call 101");
        sim_RunFor(2000);
        EXPECT_TRUE(app.text(text).starts_with("delivered")) << app.text(text);
    });
}

TEST(Bearers, CarryRequestsToCallBackWhateverTheRadioKeepsOfOthers) {
    constexpr uint8_t SETTINGS[] = {1, 2, 3};  // stores, queues, call backs
    const struct {
        SimSystem system;
        const char *dialled, *asked;
    } rows[] = {{SIM_DMR, "*0*9001", "status to dmr-unit:9001: 0"},
                {SIM_MPT, "*0*41", "status to mpt-unit:8393: 0"}};
    for (const auto& row : rows) {
        for (const uint8_t setting : SETTINGS) {
            SCOPED_TRACE(std::string(row.dialled) + ", " + std::to_string(setting));
            Personality pages = pagesOn(row.system);
            pages.set(permissions_serviceMode, row.system, 0, setting);
            withRadio(
                [&](Scene& scene) {
                    scene.takeBearer();
                    scene.terminal.dial(row.dialled);
                    EXPECT_EQ(scene.bearer.printed(), row.asked);
                    sim_RunFor(4000);
                    scene.bearer.type("status 0");
                    EXPECT_TRUE(simPanel_WaitFor("Missed call", 5000)) << simPanel_Text();
                    EXPECT_EQ(scene.bearer.printed(), "");
                },
                pages);
        }
    }
}

TEST(Bearers, AStatusGoesBesideACallAndHoldsUpNothing) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 3000;
        const std::string first = app.sendStatus("dmr-unit:9001", 5);
        sim_RunFor(100);
        bearer.delayMs = 0;
        app.dial("dmr-unit:9002");
        EXPECT_EQ(bearer.printed(), "status to dmr-unit:9001: 5, call to dmr-unit:9002");
        sim_RunFor(3000);
        EXPECT_TRUE(app.status(first).starts_with("delivered")) << app.status(first);

        terminal.dial("*0*9001");  // "call me back", whose course the display shows
        EXPECT_EQ(bearer.printed(), "status to dmr-unit:9001: 0");
        app.put(INTENT);
        EXPECT_EQ(bearer.printed(), "talk");
        app.del(INTENT);
        bearer.printed();

        bearer.delayMs = 1500;
        app.sendStatus("dmr-unit:9001", 6);
        sim_RunFor(100);
        app.hangUp();
        EXPECT_EQ(bearer.printed(), "status to dmr-unit:9001: 6, call over");
        sim_RunFor(5000);
        EXPECT_FALSE(callMgr_HasCall());
    });
}

TEST(Bearers, AStatusLeavesTheDisplayThoughAnApplicationWritesMeanwhile) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delayMs = 1000;
        terminal.dial("*0*9001");
        user_Waits(500);
        EXPECT_EQ(simPanel_Text(), "Sending status / 9001 / Cancel");
        app.sendText("dmr-unit:9002", "Hello");
        EXPECT_TRUE(simPanel_WaitFor("Message sent"));
        bearer.delayMs = 0;
        bearer.printed();
        user_Does("talk on");
        EXPECT_EQ(bearer.printed(), "call to dmr-group:101, talk");
    });
}

TEST(Bearers, AnAlarmIsSeenAmidACall) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        bearer.type("alarm");
        user_Waits(500);
        EXPECT_EQ(simPanel_Text(), "Emergency / 9001 / OK");
        user_Does("talk on");
        EXPECT_EQ(bearer.printed(), "talk");  // and not "not taken"
        user_Does("talk off");
        bearer.partner = "pstn:+441234567";
        bearer.type("alarm");
        user_Waits(500);
        EXPECT_EQ(simPanel_Text(), "Emergency / Unknown / OK");
        bearer.partner.clear();
        bearer.type("alarm");
        user_Waits(500);
        bearer.type("hangup");
        user_Waits(2000);
        EXPECT_EQ(simPanel_Text(), "Emergency / 9001 / Clear  Menu");
    });
}

// Neither has a number in this system.
TEST(Bearers, ATelephoneThatIsAnsweredLeavesTheCallThatWasMissedInAnotherSystem) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.type("call");
        EXPECT_TRUE(bearer.await("ringing"));
        bearer.type("hangup");
        sim_RunFor(3000);
        pers_Post(CallModeNotice{.changed = true});
        sim_RunFor(3000);
        bearer.partner = "pstn:+441234567";
        bearer.type("call");
        EXPECT_TRUE(bearer.await("ringing"));
        app.answer();
        EXPECT_TRUE(bearer.await("answered"));
        sim_RunFor(1000);
        bearer.type("hangup");
        sim_RunFor(5000);
        EXPECT_TRUE(user_Chooses("Call log").starts_with("9001  1/1 / Missed call"));
    });
}

TEST(Bearers, AMissedTelephoneIsCalledThatAndCannotBeCalledBack) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        withRadio(
            [](Scene& scene) {
                auto& [terminal, app, bearer] = scene;
                scene.takeBearer();
                for (const auto& [number, name] :
                     {std::pair{"pstn:+441234567", "Phone"}, {"pabx:1234", "Extension"}}) {
                    bearer.partner = number;
                    bearer.type("call");
                    EXPECT_TRUE(bearer.await("ringing"));
                    bearer.type("hangup");
                    EXPECT_TRUE(simPanel_WaitFor(std::string("Missed call / ") + name, 5000))
                        << simPanel_Text();
                    user_Presses("right");
                    EXPECT_EQ(user_Presses("right"), "Options / [Delete] / Back  Select");
                    user_Presses("right");
                    user_Waits(2000);
                }
            },
            pagesOn(system));
    }
}

TEST(Bearers, WhoeverCallsOrWritesFromANumberThatCannotBeDialledGetsThrough) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        SimBearer other("other", 50'010);
        for (const char* number : {"pstn:+441234567", "pstn:"}) {
            SCOPED_TRACE(number);
            bearer.partner = number;
            bearer.type("call");
            user_Waits(1000);
            other.join();  // its news would cover the call
            EXPECT_EQ(simPanel_Text(), "Call from / Partner / Reject  Answer");
            user_Presses("right");
            EXPECT_TRUE(bearer.await("answered"));
            bearer.type("talk on");
            user_Waits(500);
            EXPECT_NE(app.talker().find("Partner"), std::string::npos);
            bearer.type("hangup");
            user_Waits(3000);
            bearer.type("text Hello");
            user_Waits(1000);
            EXPECT_EQ(simPanel_Text(), "Unknown / Hello / Clear  Call log");
            user_Presses("left");
        }
    });
}

TEST(Bearers, ATextThatIsOnItsWayKeepsNobodyFromTalkingOrListening) {
    const auto writes = [] {
        user_Chooses("Texts/New text");
        user_Presses("4 6 right");
        user_Chooses("Send/Number");
        user_Presses("9 0 0 1 right");
        user_Waits(2000);
        EXPECT_EQ(simPanel_Text(), "Sending data / 9001 / Cancel");
    };
    withRadio([&](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        scene.takeBearer();
        bearer.delivers = false;
        writes();
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered", 2000));
        bearer.type("hangup");
        user_Waits(10'000);

        writes();
        user_Does("talk on");
        EXPECT_EQ(bearer.printed(3000), "call over, call to dmr-group:101, talk");
        user_Does("talk off");
        app.hangUp();
        bearer.printed(10'000);

        writes();
        app.put(INTENT);
        EXPECT_EQ(bearer.printed(3000), "call to dmr-group:101, talk");
        app.del(INTENT);
        app.hangUp();
        user_Waits(10'000);

        writes();
        bearer.withdraw();
        user_Waits(8000);
        EXPECT_EQ(bearerSel_GetActive(), BEARER_OWN);
    });
}

TEST(Bearers, TheComputerAtTheDataPortHearsOfTheRadiosOwnSounds) {
    withRadio([](Scene& scene) {
        SimInterface computer("10.0.0.2");
        const auto beacons = [&](uint8_t isActive) {
            size_t count = 0;
            for (const SimPacket& packet : std::exchange(computer.sent, {})) {
                const std::string text = simNetwork_Text(packet);
                count += text.starts_with("udp 10.0.0.2:8235 > 10.0.0.1:8235") &&
                         packet.back() == isActive;
            }
            return count;
        };
        scene.bearer.type("call");
        sim_RunFor(3000);
        EXPECT_EQ(beacons(1), 0u) << "no bearer is in use";
        scene.takeBearer();
        scene.bearer.type("call");
        sim_RunFor(3500);
        EXPECT_GE(beacons(1), 3u);
        scene.bearer.type("hangup");
        sim_RunFor(500);
        EXPECT_EQ(beacons(0), 1u);
        sim_RunFor(3000);
        EXPECT_EQ(computer.sent.size(), 0u);
    });
}

TEST(Bearers, AnEmergencyReturnsToItsBearerFromOneThatRefusesTheRadio) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        SimBearer other("other", 50'010);
        other.join();
        scene.takeBearer();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(bearer.await("talk"));
        bearer.delayMs = 50;
        other.codes["presence"] = 503;
        EXPECT_TRUE(other.choose().starts_with("5.03"));
        EXPECT_TRUE(bearer.await("released"));
        EXPECT_TRUE(bearer.await("talk"));
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
    });
}

TEST(Bearers, TheChosenOneIsTakenThoughItStartsAnewMeanwhile) {
    withRadio([](Scene& scene) {
        auto& [terminal, app, bearer] = scene;
        SimBearer other("other", 50'010);
        other.join();
        bearer.join();
        other.choose();
        app.put("emergency/v0/intent");
        EXPECT_TRUE(other.await("talk"));
        other.delayMs = 1500;
        api_BearerPreference choice = {.has_lasting = true, .lasting = true};
        pbw_SetText(&choice.has_id, choice.id, "example");
        app.send(
            {.method = COAP_PUT, .path = PREFERENCE, .payload = sim_Encoded(choice), .id = 0x8000});
        sim_RunFor(200);
        bearer.withdraw();
        bearer.codes["network"] = 503;
        bearer.join();
        sim_RunFor(2000);
        bearer.codes.clear();
        EXPECT_TRUE(bearer.await("talk", 10'000));
        app.del("emergency/v0/intent");
        sim_RunFor(3000);
    });
}

TEST(Bearers, AnotherOneCanBeChosenWhileTheRadioReturnsFromOneThatHasGone) {
    const auto test = [](Scene& scene) {
        SimBearer other("other", 50'010);
        other.join();
        scene.takeBearer();
        scene.app.send({.method = COAP_DELETE, .path = "bearer/v0/example", .id = 0x8000});
        sim_RunFor(50);
        EXPECT_EQ(other.choose(), "2.04");
        EXPECT_TRUE(other.await("taken"));
    };
    withRadio(test, pagesOn(SIM_MPT));
}

TEST(Bearers, TheKeyStepsThroughThemAndSwitchesOnce) {
    withRadio([](Scene& scene) {
        SimBearer other("other", 50'010);
        scene.bearer.join();
        other.join();
        scene.bearer.printed();
        other.printed();
        for (int press = 0; press < 2; press++) {
            osMsg_Call<bearerSel_Next>(TASK_ID_PERS, REQUESTER_UI);
            sim_RunFor(300);
        }
        EXPECT_EQ(other.printed(), "taken");
        EXPECT_EQ(scene.bearer.printed(), "");
    });
}

TEST(Bearers, ApplicationsDoNotReplaceWhatTheUserIsAboutToGet) {
    withRadio([](Scene& scene) {
        constexpr uint32_t EXAMPLE = 1;
        SimBearer other("other", 50'010);
        scene.bearer.join();
        other.join();
        scene.bearer.delayMs = 1000;
        osMsg_Call<bearerSel_Select>(TASK_ID_PERS, EXAMPLE, REQUESTER_UI);
        sim_RunFor(500);
        EXPECT_TRUE(other.choose(false).starts_with("5.03"));
        sim_RunFor(5000);
        EXPECT_EQ(bearerSel_GetActive(), EXAMPLE);
        EXPECT_EQ(bearerSel_GetActivePair().chooser, BEARER_BY_USER);
    });
}

TEST(Bearers, WithBadMannersNeverStopTheRadioOrKeepAPlace) {
    const auto play = [](Scene& scene, uint32_t seed) {
        auto& [terminal, app, bearer] = scene;
        std::mt19937 random(seed);
        SimBearer other("other", 50'010);
        scene.takeBearer();
        other.join();
        const auto post = [&](CoapCode method, const char* path, const std::string& payload = "") {
            scene.app.send({.method = method,
                            .path = path,
                            .payload = payload,
                            .id = static_cast<uint16_t>(0x8000 | random())});
        };
        const auto choose = [&](const char* id) {
            api_BearerPreference choice = {.has_lasting = true, .lasting = random() % 4 != 0};
            pbw_SetText(&choice.has_id, choice.id, id);
            post(COAP_PUT, PREFERENCE, sim_Encoded(choice));
        };
        const std::string own = sim_Decoded<api_BearerList>(app.get("bearer/v0")).item[0].id;
        const char* const messages[] = {"B79001", "B7B1B101", "B202",         "B203",
                                        "B200",   "86",       "800023290005", "8100232900F74869"};
        for (SimBearer* each : {&bearer, &other}) {
            each->random.seed(random());
            each->faultPercent = 5 + seed % 4 * 15;
        }
        for (int step = 0; step < 120; step++) {
            SimBearer& one = random() % 3 != 0 ? bearer : other;
            const auto what = static_cast<uint32_t>(random() % 34);
            if (what < 10) one.typeAnything();
            if (what >= 10 && what < 24) terminal.send(messages[random() % std::size(messages)]);
            if (what == 24 || what == 25) choose(one.name.c_str());
            if (what == 26) choose(random() % 2 != 0 ? own.c_str() : "");
            if (what == 27) one.withdraw();
            if (what == 28 || what == 29) one.join();
            if (what == 30) one.isSilent = true;
            if (what == 31) osMsg_Call<bearerSel_Next>(TASK_ID_PERS, REQUESTER_UI);
            if (what == 32) terminal.dial("*0*9001");
            if (what == 33) terminal.dial("*51*9001");
            sim_RunFor(random() % 4 == 0 ? random() % 3000 : random() % 100);
        }

        // Then it behaves, and all works as if nothing had been.
        for (SimBearer* each : {&bearer, &other}) {
            each->faultPercent = 0;
            each->type("hangup");
            each->type("service on");
            each->join();
        }
        terminal.send("B200");
        terminal.send("86");
        sim_RunFor(70'000);
        terminal.send("86");
        EXPECT_EQ(bearer.choose(), "2.04");
        bearer.printed(40'000);
        EXPECT_FALSE(extCall_IsActive());
        EXPECT_FALSE(callMgr_HasCall());
        EXPECT_EQ(pers_BestPendingPriority(), 0u);
        terminal.dial("9001");
        EXPECT_EQ(bearer.printed(), "call to dmr-unit:9001");
        terminal.send("86");
        EXPECT_EQ(bearer.printed(), "call over");
        terminal.send("800023290005");
        EXPECT_TRUE(bearer.await("status to dmr-unit:9001: 5"));
    };
    sim_PlaySeeds(2, [&](uint32_t seed) {
        EXPECT_TRUE(
            sim_WithNewRadio(pagesOn(SIM_DMR), playing([&](Scene& scene) { play(scene, seed); })));
    });
}

TEST(Bearers, SpoiledDatagramsOfBothSidesNeverStopTheRadio) {
    EXPECT_TRUE(sim_WithNewRadio(pagesOn(SIM_DMR), playing([](Scene& scene) {
                                     scene.takeBearer();
                                     scene.app.pester(1, sim_Times(10'000), &scene.bearer);
                                     sim_RunFor(40'000);
                                     EXPECT_EQ(scene.bearer.join(), "2.01 bearer/v0/example");
                                 })));
}

TEST(Bearers, TheRadioGoesFromItsSiteToOneAndBack) {
    const struct {
        SimSystem system;
        const char *site, *number, *callsIt;
    } rows[] = {{SIM_DMR, "dmr", "*1*101", "call 2001"}, {SIM_MPT, "mpt", "*1*90", "call 200"}};
    for (const auto& row : rows) {
        const SimSite site(row.site);
        sim_TrunkedFleet(
            row.system, {[&](TrunkedRadio& radio) {
                const auto callsAtSite = [&] {
                    ASSERT_TRUE(radio.awaitService());
                    radio.dial(row.number);
                    radio.listen(3000);
                    EXPECT_TRUE(callMgr_HasCall() && !extCall_IsActive())
                        << row.site << radio.trace;
                };
                callsAtSite();
                SimBearer bearer;
                bearer.join();
                EXPECT_EQ(bearer.choose(), "2.04");  // which ends the call
                site.type(row.callsIt);              // in vain
                EXPECT_TRUE(radio.awaitSite(site, ": not in contact"));
                EXPECT_FALSE(callMgr_HasCall());
                radio.dial(row.number);
                EXPECT_NE(bearer.printed().find("taken, call to"), std::string::npos);
                bearer.type("hangup");
                osMsg_PostCall(TASK_ID_PERS, [] { svcFlag_Set(true, SERVICE_FLAG_BOTH); });
                bearer.withdraw();
                osMsg_PostCall(TASK_ID_PERS, [] { svcFlag_Clear(true, SERVICE_FLAG_BOTH); });
                radio.listen(5000);
                EXPECT_FALSE(hunt_GetStatusBit0());
                callsAtSite();
            }});
    }
}

TEST(Bearers, OneTakesOverThoughAUserHasCalledInVainSinceHisSiteIsLost) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto user = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            SimBearer bearer, other("other", 50'010);
            bearer.join();
            other.join();
            site.type("level -140");
            EXPECT_TRUE(simPanel_WaitFor("No service", 15'000));
            panel_Do("talk on");
            radio.listen(1000);
            panel_Do("talk off");
            EXPECT_TRUE(callMgr_HasCall());
            EXPECT_EQ(bearer.choose(false), "2.04");
            radio.listen(1000);
            panel_Do("talk on");
            EXPECT_TRUE(bearer.await("talk"));
            panel_Do("talk off");
            EXPECT_TRUE(other.choose(false).starts_with("5.03")) << "it has ended his call";
            sim_NewErrors();  // of a hunt that is stopped half-way
        };
        sim_TrunkedFleet(system, {user});
    }
}

TEST(Bearers, OneKeepsTheCallsWhileASiteOfTheOtherProtocolComesIntoReach) {
    const auto mixProtocols = [](Personality& pages) {
        huntScene_JoinProtocols(pages);
        huntScene_SetList(pages, SIM_MPT, {5, 105});
    };
    for (const bool isDigitalLost : {true, false}) {
        SCOPED_TRACE(isDigitalLost ? "from DMR" : "from MPT1327");
        const SimSite analog("mpt"), digital("dmr");
        const SimSite &lost = isDigitalLost ? digital : analog,
                      &found = isDigitalLost ? analog : digital;
        found.type("level -140");
        const auto user = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            SimApplication app;
            SimBearer bearer;
            bearer.join();
            EXPECT_EQ(bearer.choose(), "2.04");
            bearer.type("call");
            radio.listen(1000);
            app.answer();
            lost.type("level -140");
            found.type("level -70");
            radio.listen(30'000);
            EXPECT_TRUE(extCall_IsActive()) << bearer.printed();
            app.hangUp();
            EXPECT_TRUE(bearer.await("call over"));

            bearer.codes["voice/dialler"] = 503;
            app.put("emergency/v0/intent");
            EXPECT_TRUE(radio.awaitSite(found, isDigitalLost ? "special" : "emergency", 15'000));
            bearer.codes.clear();
            app.del("emergency/v0/intent");
            EXPECT_TRUE(bearer.await("taken", 15'000));
            bearer.type("call");
            EXPECT_TRUE(bearer.await("ringing"));
            bearer.type("hangup");
            radio.listen(1000);
        };
        sim_TrunkedFleet(SIM_MPT, {user}, mixProtocols);
    }
}
