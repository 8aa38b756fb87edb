// Applications work whole radios on conventional channels through the device API.
#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"

namespace {

constexpr char INTENT[] = "voice/v0/talk/intent", EMERGENCY[] = "emergency/v0/intent";
constexpr auto SIM_SIMPLEX = static_cast<SimDmrChannel>(0);

FleetRadio radioOn(SimDmrChannel channel, std::function<void(SimApplication& app)> run,
                   std::function<void(Personality& pages)> change = {}) {
    return simDmr_Radio(
        channel,
        [run] {
            SimApplication app;
            run(app);
        },
        change);
}

Personality onDmr() {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    return pages;
}

std::string launcher(const char* label) {
    api_Launcher payload{};
    pbw_SetText(&payload.has_label, payload.label, label);
    return sim_Encoded(payload);
}

std::string question() {
    api_Notification payload{.has_stay = true, .stay = true};
    pbw_SetText(&payload.has_title, payload.title, "Job 7");
    pbw_SetText(&payload.has_text, payload.text, "Take it?");
    pbw_SetText(&payload.has_key_a, payload.key_a, "No");
    pbw_SetText(&payload.has_key_b, payload.key_b, "Yes");
    return sim_Encoded(payload);
}

}  // namespace

TEST(Applications, TalkAndSeeWhoTalks) {
    const struct {
        SimDmrChannel channel;
        const char *sent, *heard, *talker;
    } rows[] = {
        {SIM_SIMPLEX, "out - > analog-all", "in - > analog-all", "remote -"},
        {SIM_DMR_DIRECT, "out dmr-unit:2001 > dmr-group:101", "in dmr-unit:2001 > dmr-group:101",
         "remote dmr-unit:2001"},
    };
    for (const auto& row : rows) {
        const auto talks = [&](SimApplication& app) {
            EXPECT_EQ(app.put(INTENT), "2.01");
            EXPECT_EQ(app.put(INTENT), "2.04");
            sim_RunUntil(3000);
            EXPECT_EQ(app.talkState(), "talking");
            EXPECT_EQ(app.session(), std::string("200 ") + row.sent);
            EXPECT_EQ(app.talker(), "own");
            SimController().ask("d1123");  // it can't dial now, which is none of his business
            sim_RunUntil(9000);
            EXPECT_EQ(app.del(INTENT), "2.02");
            EXPECT_EQ(app.talkState(), "silent");
            sim_RunUntil(16'000);
            EXPECT_EQ(app.session(), std::string("487 ") + row.sent);
            EXPECT_EQ(app.hangUp(), "5.03 Session is terminated");
        };
        const auto listens = [&](SimApplication& app) {
            sim_RunUntil(8000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open"));
            EXPECT_EQ(app.session(), std::string("200 ") + row.heard);
            EXPECT_EQ(app.talker(), row.talker);
            sim_RunUntil(16'000);
            EXPECT_EQ(app.session(), std::string("487 ") + row.heard);
            EXPECT_EQ(app.talker(), "");
        };
        sim_Fleet({radioOn(row.channel, talks), radioOn(row.channel, listens)});
    }
}

TEST(Applications, SeeWhoTalksInACallThatTakesThePlaceOfAnother) {
    const auto calls = [](SimApplication&) {
        simDmr_Talk(3000, 5000);  // to his group
        SimController().ask("d72002");
        simDmr_Talk(6000, 9000);
    };
    const auto isCalled = [](SimApplication& app) {
        sim_RunUntil(8000);
        EXPECT_EQ(app.session(), "200 in dmr-unit:2001 > dmr-unit:2002");
        EXPECT_EQ(app.talker(), "remote dmr-unit:2001");
        sim_RunUntil(10'000);
        EXPECT_EQ(app.talker(), "");
    };
    sim_Fleet({radioOn(SIM_DMR_DIRECT, calls), radioOn(SIM_DMR_DIRECT, isCalled)});
}

// All three are the accessory's key to the radio.
TEST(Applications, NeitherTheyNorAFootSwitchCutOffWhoeverTalks) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimApplication app;
        const std::function<void(bool)> talkers[] = {
            [](bool on) { panel_Do(on ? "talk on" : "talk off"); },
            [](bool on) { panel_Do(on ? "line 32 1" : "line 32 0"); },
            [&](bool on) { on ? app.put(INTENT) : app.del(INTENT); },
        };
        const auto transmitsAfter = [](uint32_t ms) {
            sim_RunFor(ms);
            return rfBlock_OnAir().keyed;
        };
        for (const auto& first : talkers) {
            for (const auto& second : talkers) {
                if (&first == &second) continue;
                SCOPED_TRACE(std::to_string(&first - talkers) + std::to_string(&second - talkers));
                first(true);
                EXPECT_TRUE(transmitsAfter(500));
                second(true);
                EXPECT_TRUE(transmitsAfter(6000));
                second(false);
                EXPECT_TRUE(transmitsAfter(500));
                first(false);
                EXPECT_FALSE(transmitsAfter(500));
            }
        }
    }));
}

TEST(Applications, TalkToTheChosenGroupWhateverTheUserLooksAt) {
    user_WithRadio(
        [] {
            SimApplication app;
            EXPECT_TRUE(user_Chooses("Calls/Call a unit").starts_with("Call a unit / [Unit 2002]"));
            app.put(INTENT);
            sim_RunFor(2000);
            EXPECT_EQ(app.session(), "200 out dmr-unit:2001 > dmr-group:101");
        },
        onDmr());
}

// Else they would wait for a call or for speech that never begins.
TEST(Applications, HearThatTheRadioStillStarts) {
    sim_MakeRadio(pages_Default());
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        SimApplication app;
        for (const char* path : {INTENT, EMERGENCY}) EXPECT_EQ(app.put(path), "5.03 Radio starts");
        sim_RunFor(1000);
        EXPECT_EQ(app.put(INTENT), "2.01");
        sim_RunFor(500);
        EXPECT_EQ(app.talkState(), "talking");
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

TEST(Applications, AKeyThatNobodyReleasesEndsWithTheChannelsTimeOut) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimApplication app;
        app.put(INTENT);
        sim_RunFor(300'000);
        EXPECT_EQ(app.talkState(), "ended");
        EXPECT_EQ(app.put(INTENT), "2.01");
        sim_RunFor(500);
        EXPECT_EQ(app.talkState(), "talking");
    }));
}

TEST(Applications, KeepLoudspeakerAndTalkKeyForAsLongAsTheyLive) {
    Personality pages = pages_Default();
    for (uint16_t profile = 0; profile <= SIM_DMR_PROFILE; profile++)
        pages.set(profile_timeoutSeconds, profile, 0, 0);
    user_WithRadio(
        [] {
            constexpr char OUTPUT[] = "audio/v0/output", TAKEN[] = "2.05 08 01";
            SimApplication other(40'001);
            std::optional<SimApplication> app(40'002);
            for (const char* taken : {OUTPUT, INTENT}) EXPECT_EQ(app->put(taken), "2.01");
            for (uint16_t port = 40'003; port < 40'006; port++) {  // these go at once
                SimClient guest(port);
                for (const char* taken : {OUTPUT, INTENT}) guest.put(taken);
            }
            sim_RunFor(300'000);
            EXPECT_EQ(other.get(OUTPUT), TAKEN);
            EXPECT_EQ(other.talkState(), "talking");
            app.reset();
            sim_RunFor(80'000);
            EXPECT_NE(other.get(OUTPUT), TAKEN);
            EXPECT_EQ(other.talkState(), "ended");
            EXPECT_FALSE(rfBlock_OnAir().keyed);
        },
        pages);
}

TEST(Applications, ReadWhichChannelOrListIsSelectedWhoeverHasChosenIt) {
    user_WithRadio([] {
        SimApplication app;
        std::string selector = app.get("comms/v0").substr(5);
        const auto isOn = [&](uint32_t item, const char* name) {
            EXPECT_TRUE(user_Waits(3000).starts_with(name)) << simPanel_Text();
            EXPECT_EQ(sim_Decoded<api_CommsSelectorInfo>(app.get(selector)).current, item);
        };
        for (int times = 0; times < 2; times++) {  // also a scan that runs already
            app.put(selector + "?index=5");
            isOn(5, "Scan");
        }
        SimController().ask("g2");
        isOn(1, "Scan");  // which goes on with that channel

        osMsg_Send(TASK_ID_PERS, ChannelDial{.zone = 3, .channel = 1});
        user_Waits(3000);
        selector = app.get("comms/v0").substr(5);
        app.put(selector + "?index=3");
        isOn(3, "Voting");
        user_Presses("down");
        isOn(0, "Region A");
        user_Presses("up");
        isOn(3, "Voting");
    });
}

TEST(Applications, TheLastFiveSessionsCanBeRead) {
    user_WithRadio([] {
        SimApplication app;
        for (int over = 0; over < 6; over++) {
            app.put(INTENT);
            sim_RunFor(500);
            EXPECT_EQ(app.hangUp(), "5.03 Session is Tx based");
            app.del(INTENT);
            sim_RunFor(1000);
        }
        EXPECT_EQ(app.get("voice/v0/sessions/00").substr(0, 4), "4.04");
        EXPECT_EQ(sim_Decoded<api_SessionInfo>(app.get("voice/v0/sessions/01")).progress, 487u);
    });
}

TEST(Applications, DialAUnitOnADmrChannel) {
    const auto calls = [](SimApplication& app) {
        EXPECT_STREQ(sim_Decoded<api_DialCapabilities>(app.get("voice/v0/dialler")).scheme[0],
                     "dmr-unit");
        for (const char* target :
             {"2002", "dmr-unit:", "dmr-unit:20x", "dmr-group:101", "mpt-1343:41"}) {
            EXPECT_EQ(app.dial(target), "4.00 Payload empty or no target") << target;
        }
        EXPECT_EQ(app.dial("dmr-unit:0"), "5.03");
        // Somebody asks for the same call at the same time.
        api_Dial same{.has_priority = true, .has_emergency = true};
        pbw_SetText(&same.has_target, same.target, "dmr-unit:2002");
        const std::string payload = sim_Encoded(same);
        SimClient other(40'001);
        other.send({.method = COAP_POST, .path = "voice/v0/dialler", .payload = payload});
        EXPECT_EQ(app.dial("dmr-unit:2002"), "2.01");
        app.put(INTENT);
        sim_RunFor(1500);
        EXPECT_NE(other.heard().find("2.01"), std::string::npos);
        EXPECT_EQ(app.get("voice/v0/sessions/active"), "2.05 voice/v0/sessions/00");
        sim_RunUntil(7000);
        EXPECT_EQ(app.session(), "200 out dmr-unit:2001 > dmr-unit:2002");
    };
    const auto isCalled = [](SimApplication& app) {
        sim_RunUntil(6500);
        EXPECT_EQ(app.session(), "200 in dmr-unit:2001 > dmr-unit:2002");
    };
    sim_Fleet({radioOn(SIM_DMR_DIRECT, calls), radioOn(SIM_DMR_DIRECT, isCalled)});
}

TEST(Applications, SendTextsAndStatusesAndARefusedOneBlocksNoOther) {
    const auto sends = [](SimApplication& app) {
        std::string sent = app.sendText("dmr-unit:2009", "Nobody");
        EXPECT_EQ(app.sendText("dmr-unit:2002", "Hello"), "5.03 Current message (1) is sending");
        const std::string unheard = app.sendStatus("dmr-unit:2009", 4);
        EXPECT_EQ(app.sendStatus("dmr-unit:2002", 5), "5.03 Current message is queued/sending");
        sim_RunUntil(40'000);
        EXPECT_EQ(app.text(sent), "failed 'Nobody' dmr-unit:2001 > dmr-unit:2009");
        EXPECT_EQ(app.status(unheard), "failed 4 dmr-unit:self > dmr-unit:2009");

        sent = app.sendText("dmr-unit:2002", "Hel*lo");
        const std::string status = app.sendStatus("dmr-unit:2002", 5);
        sim_RunUntil(50'000);
        EXPECT_EQ(app.text(sent), "delivered 'Hel*lo' dmr-unit:2001 > dmr-unit:2002");
        EXPECT_EQ(app.status(status), "delivered 5 dmr-unit:self > dmr-unit:2002");
        app.sendText("dmr-group:101", "All");
        sim_RunUntil(56'000);
    };
    const auto receives = [](SimApplication& app) {
        SimClient observer(40'001);
        observer.observe("text-msg/v0/messages/received/latest");
        sim_RunUntil(49'000);
        EXPECT_NE(observer.heard().find("2.05 08 01"), std::string::npos);
        EXPECT_EQ(app.latestText(), "received 'Hel*lo' dmr-unit:2001 > dmr-unit:2002");
        EXPECT_EQ(app.latestStatus(), "received 5 dmr-unit:2001 > dmr-unit:2002");
        constexpr char STATUS[] = "status-msg/v0/messages/received?id=0";
        EXPECT_EQ(app.put(STATUS), "2.04");
        EXPECT_TRUE(sim_Decoded<api_StatusMessage>(app.get(STATUS)).read);
        sim_RunUntil(55'000);
        EXPECT_EQ(app.latestText(), "received 'All' dmr-unit:2001 > dmr-group:101");
    };
    const auto answered = [](Personality& pages) {
        pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
    };
    sim_Fleet(
        {radioOn(SIM_DMR_DIRECT, sends, answered), radioOn(SIM_DMR_DIRECT, receives, answered)});
}

TEST(Applications, HearOfAStatusThatWaitedWhileItsUserTalkedAndCalledForHelp) {
    user_WithRadio(
        [] {
            SimApplication app;
            app.put(INTENT);
            sim_RunFor(1000);
            const std::string status = app.sendStatus("dmr-unit:2002", 5);
            sim_RunFor(1000);
            app.put(EMERGENCY);
            sim_RunFor(100);
            app.del(EMERGENCY);
            app.del(INTENT);
            sim_RunFor(30'000);
            EXPECT_EQ(app.status(status), "delivered 5 dmr-unit:self > dmr-unit:2002");
            app.put(INTENT);
            const std::string dropped = app.sendStatus("dmr-unit:2002", 6);
            SimController().ask("g010001", 2000);
            EXPECT_EQ(app.status(dropped), "failed 6 dmr-unit:self > dmr-unit:2002");
        },
        onDmr());
}

TEST(Applications, HearNothingOfAStatusThatTheUserTriesAgainOrGivesUp) {
    Personality pages = onDmr();
    pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
    user_WithRadio(
        [] {
            SimApplication app;
            const auto failOnce = [&app] {
                app.sendStatus("dmr-unit:2009", 5);
                user_Waits(8000);
                EXPECT_EQ(simPanel_Text(), "Not delivered / Cancel  Retry");
            };
            failOnce();
            user_Presses("right");
            const std::string behind = app.sendStatus("dmr-group:101", 6);
            user_Waits(10'000);
            EXPECT_EQ(app.status(behind), "delivered 6 dmr-unit:self > dmr-group:101");

            failOnce();
            app.sendText("dmr-unit:2009", "Hello");
            const std::string waiting = app.sendStatus("dmr-group:101", 7);
            user_Presses("left");
            user_Waits(10'000);
            EXPECT_EQ(app.status(waiting), "delivered 7 dmr-unit:self > dmr-group:101");
        },
        pages);
}

TEST(Applications, ChooseADmrChannelBehindAControllersSpeech) {
    user_WithRadio([] {
        SimController port;
        port.ask("g020001", 1000);
        SimApplication app;
        const std::string selector = app.get("comms/v0").substr(5);
        port.ask("f91", 1000);
        app.send({.method = COAP_PUT, .path = selector + "?index=1"});
        sim_RunFor(2000);
        EXPECT_EQ(app.heard().find("2.04"), std::string::npos);
        port.ask("f90", 2500);
        EXPECT_NE(app.heard().find("2.04"), std::string::npos);
        EXPECT_TRUE(simPanel_Text().starts_with("DMR repeater")) << simPanel_Text();
    });
}

TEST(Applications, OfTwoChoicesAmidTheUsersSpeechTheLastCounts) {
    user_WithRadio([] {
        SimApplication app;
        const std::string selector = app.get("comms/v0").substr(5);
        for (const uint16_t laterMs : {100, 700, 1500}) {
            SCOPED_TRACE(laterMs);
            SimController().ask("g1", 1500);
            panel_Do("talk on");
            sim_RunFor(1000);
            app.send({.method = COAP_PUT, .path = selector + "?index=2", .id = laterMs});
            sim_RunFor(laterMs);
            const auto id = static_cast<uint16_t>(laterMs + 1);
            app.send({.method = COAP_PUT, .path = selector + "?index=3", .id = id});
            sim_RunFor(1500);
            panel_Do("talk off");
            EXPECT_EQ(user_Waits(3500), "DCS / Local / Zones  Menu");
        }
    });
}

// Else it would go to others, who are on the former one.
TEST(Applications, ATextRightBehindTheChoiceOfAChannelGoesThere) {
    const auto writes = [](SimApplication& app) {
        EXPECT_EQ(app.put(app.get("comms/v0").substr(5) + "?index=0"), "2.04");
        const std::string sent = app.sendText("dmr-group:101", "Hello");
        sim_RunUntil(8000);
        EXPECT_EQ(app.text(sent), "delivered 'Hello' dmr-unit:2001 > dmr-group:101");
    };
    const auto isThere = [](SimApplication& app) {
        sim_RunUntil(8000);
        EXPECT_EQ(app.latestText(), "received 'Hello' dmr-unit:2001 > dmr-group:101");
    };
    sim_Fleet({radioOn(SIM_DMR_REPEATER, writes), radioOn(SIM_DMR_DIRECT, isThere)});
}

TEST(Applications, WriteWhereAScanHasTextsThoughItHasStoodElsewhere) {
    Personality pages = onDmr();
    scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
    user_WithRadio(
        [] {
            SimApplication app;
            SimController port;
            port.ask("g040011", 1000);
            scene_Carrier(SIMPLEX);
            sim_RunFor(1000);
            EXPECT_EQ(scene_Heard(), "Simplex");
            EXPECT_EQ(app.sendText("dmr-group:101", "Hello"),
                      "5.03 No text message capability (0/0)");
            scene_Silence(SIMPLEX);
            sim_RunFor(4000);
            const std::string sent = app.sendText("dmr-group:101", "Hello");
            sim_RunFor(10'000);
            EXPECT_EQ(app.text(sent), "delivered 'Hello' dmr-unit:2001 > dmr-group:101");
            scene_Carrier(SIMPLEX);
            sim_RunFor(1000);
            scene_Silence(SIMPLEX);
            sim_RunFor(4000);
            EXPECT_TRUE(app.sendStatus("dmr-group:101", 3).starts_with("2.01"));
            port.ask("g010001", 1000);
            EXPECT_EQ(app.sendText("dmr-group:101", "Hello"),
                      "5.03 No text message capability (0/0)");
        },
        pages);
}

TEST(Applications, AFieldThatTheRadioDoesNotReadMayBeOfAnyLength) {
    user_WithRadio(
        [] {
            SimApplication app;
            const std::string status = std::string("\x0A\x0D") + "dmr-unit:2002" + "\x10\x05",
                              text = "\x22\x28" + std::string(40, 'x');
            const std::string answer = app.post("status-msg/v0/messages/send", status + text);
            EXPECT_TRUE(answer.starts_with("2.01")) << answer;
        },
        onDmr());
}

TEST(Applications, MessagesThatCannotGoAreRefused) {
    Personality pages = onDmr();
    pages.set(dmrProfile_largestPacket, SIM_DMR_SETTINGS, 0, 100);
    user_WithRadio(
        [] {
            SimApplication app;
            const auto limits =
                sim_Decoded<api_TextSchemeCapabilities>(app.get("text-msg/v0?scheme=dmr-unit"));
            const std::string tooLong(limits.entry[0].max_length + 1, 'x');
            constexpr char NO_STATUS[] = "4.00 Request info for sending prep error";
            const std::pair<std::string, const char*> rows[] = {
                {app.get("text-msg/v0?scheme=fax"), "4.04 unknown scheme"},
                {app.get("status-msg/v0?scheme=p25"), "4.04 Unsupported scheme"},
                {app.get("status-msg/v0?x=1"), "4.00 Scheme not supplied"},
                {app.sendText("dmr-unit:2002", ""), "4.00 Invalid message length"},
                {app.sendText("dmr-unit:2002", tooLong), "4.00 Invalid message length"},
                {app.sendText("p25-unit:5", "Hi"), "4.00 scheme not handled: 7"},
                {app.sendText("dmr-unit:4294967298", "Hi"),
                 "4.00 Unable to set Text Message Request Info From Request"},
                {app.sendText("dmr-unit:2002", "Hi", "MORSE"),
                 "4.00 Unable to set Text Message Request Info From Request"},
                {app.text(app.sendText("dmr-unit:16779218", "Hi")),  // 2002 in its last 24 bits
                 "failed 'Hi' dmr-unit:2001 > dmr-unit:16779218"},
                {app.sendStatus("dmr-unit:2002", 100), NO_STATUS},
                {app.sendStatus("dmr-unit:16779218", 1), NO_STATUS},
                {app.sendStatus("dmr-unit:12345678901", 1), NO_STATUS},
                {app.sendStatus("mpt-1327:200", 1), NO_STATUS},
            };
            for (const auto& [answer, expected] : rows) EXPECT_EQ(answer, expected);
        },
        pages);
}

TEST(Applications, TheLastTenTextsOutliveARestartAndAnUnfinishedOneHasFailed) {
    ASSERT_TRUE(sim_WithNewRadio(onDmr(), [] {
        for (char letter = 'a'; letter <= 'k'; letter++) {
            pers_Post(TextReceived{.addressee = TEXT_CAME_TO_UNIT,
                                   .text = {1, {letter}},
                                   .sender = {.number = 2002},
                                   .channel = SIM_DMR_DIRECT});
            sim_RunFor(100);
        }
        SimApplication app;
        app.sendText("dmr-unit:2009", "Late");
        app.sendStatus("dmr-unit:2009", 3);
        sim_RunFor(1000);
    }));
    EXPECT_TRUE(sim_WithSameRadio([] {
        SimApplication app;
        const auto list = sim_Decoded<api_MessageList>(app.get("text-msg/v0/messages/received"));
        EXPECT_EQ(list.id_count, 10);
        EXPECT_EQ(list.id[0], 2u);
        EXPECT_EQ(app.latestText(), "received 'k' dmr-unit:2002 > dmr-unit:2001");
        EXPECT_TRUE(app.text("text-msg/v0/messages/send?id=1").starts_with("failed 'Late'"));
        EXPECT_TRUE(app.status("status-msg/v0/messages/send?id=1").starts_with("failed 3"));
    }));
}

TEST(Applications, SeeTheSameStatusOfEachWhoHasSentIt) {
    EXPECT_TRUE(sim_WithNewRadio(onDmr(), [] {
        for (const uint32_t sender : {2002, 2003, 2002}) {
            pers_Post(StatusMessage{.status = 5, .radioId = sender, .channel = SIM_DMR_DIRECT});
            sim_RunFor(100);
        }
        SimApplication app;
        const auto list = sim_Decoded<api_MessageList>(app.get("status-msg/v0/messages/received"));
        EXPECT_EQ(list.id_count, 2);
    }));
}

TEST(Applications, StartAndEndAnEmergency) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimApplication app;
        const auto isActive = [&] {
            return sim_Decoded<api_EmergencyStatus>(app.get("emergency/v0")).active;
        };
        EXPECT_EQ(app.put(EMERGENCY), "2.01");
        sim_RunFor(1000);
        EXPECT_EQ(app.put(EMERGENCY), "2.04");
        EXPECT_TRUE(isActive());
        EXPECT_EQ(app.del(EMERGENCY), "2.02");
        sim_RunFor(3000);
        EXPECT_FALSE(isActive());
        EXPECT_EQ(app.put(EMERGENCY), "2.01");
        sim_RunFor(1000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunFor(3000);
        EXPECT_EQ(app.put(EMERGENCY), "2.01") << "the radio's user has ended the last one";
        sim_RunFor(1000);
        EXPECT_TRUE(isActive());
    }));
    Personality pages = pages_Default();
    for (uint16_t profile = 0; profile <= SIM_DMR_PROFILE; profile++)
        pages.set(profile_emergencyAllowed, profile, 0, 0);
    user_WithRadio([] { EXPECT_EQ(SimClient().put(EMERGENCY), "5.03 Not supported"); }, pages);
}

// As the orange key does, where either the scan's channels or the user's own one know no emergency.
TEST(Applications, CallForHelpAmidAScan) {
    constexpr uint16_t ANALOG = 1, SELECTIVE = 2;
    for (const uint16_t without : {ANALOG, SELECTIVE}) {
        Personality pages = pages_Default();
        pages.set(profile_emergencyAllowed, without, 0, 0);
        user_WithRadio(
            [without] {
                user_Presses("f2");
                user_Waits(3000);
                SimController().ask("g010005");
                if (without == ANALOG) scene_Carrier(SIMPLEX);
                user_Waits(2000);
                EXPECT_EQ(SimApplication().put(EMERGENCY), "2.01") << without;
                EXPECT_TRUE(user_Waits(1000).starts_with("Emergency")) << without;
            },
            pages);
    }
}

TEST(Applications, SeeWhetherAnEmergencyIsPossibleAlsoOnceAScanHasGoneOn) {
    constexpr uint16_t SELECTIVE = 2;
    Personality pages = pages_Default();
    pages.set(profile_emergencyAllowed, SELECTIVE, 0, 0);
    pages.set(channel_profile, SIMPLEX, 0, SELECTIVE);
    pages.set(scanList_talkOn, LIST_SCAN, 0, SCAN_LIST_TALK_ON_LAST_CHECKED);
    user_WithRadio(
        [] {
            SimController().ask("g010005");
            user_Presses("f2");
            user_Waits(3000);
            scene_Carrier(SIMPLEX);
            user_Waits(2000);
            scene_Silence(SIMPLEX);
            user_Waits(6000);
            SimApplication app;
            const auto isPossible = [&] {
                return sim_Decoded<api_EmergencyStatus>(app.get("emergency/v0")).supported;
            };
            bool wasPossible = false;  // it looks at other channels, too
            for (int i = 0; i < 20 && !wasPossible; i++) {
                user_Waits(30);
                wasPossible = isPossible();
            }
            EXPECT_TRUE(wasPossible);
        },
        pages);
}

TEST(Applications, AskTheUserAQuestion) {
    user_WithRadio([] {
        SimClient app;
        constexpr char FIRST[] = "notifications/v0/0";
        EXPECT_EQ(app.post("notifications/v0", question()), std::string("2.01 ") + FIRST);
        EXPECT_EQ(app.put(FIRST), "2.04");
        EXPECT_EQ(user_Waits(0), "Job 7 / Take it? / No  Yes");
        EXPECT_EQ(app.observe(FIRST), "2.05 08 01");
        EXPECT_EQ(user_Presses("right"), USER_HOME);
        EXPECT_EQ(app.heard(), "CON 2.05 08 00 10 02");
        EXPECT_EQ(app.put(FIRST), "4.00 Notification closed");

        // Those of an application that has died go, also from above a menu.
        for (int i = 0; i < 4; i++) app.post("notifications/v0", question());
        EXPECT_EQ(app.post("notifications/v0", question()), "5.03 Notification max reached");
        EXPECT_EQ(app.put("notifications/v0/1"), "2.04");
        EXPECT_EQ(user_Waits(16'000), USER_HOME);
        for (const char* place : {"5", "6", "7", "8", "9"}) {
            EXPECT_EQ(app.post("notifications/v0", question()),
                      std::string("2.01 notifications/v0/") + place);
        }
        user_Presses("right");
        EXPECT_EQ(app.put("notifications/v0/5"), "2.04");
        sim_RunFor(16'000);
        for (const char* path : {"notifications/v0/1", "notifications/v0/5"}) {
            EXPECT_EQ(app.get(path).substr(0, 4), "4.04");
        }
    });
}

// Whoever walks through a menu sees the question only once he has pressed the next key.
TEST(Applications, TakeNoKeyForAnAnswerThatWasMeantForTheMenu) {
    user_WithRadio([] {
        SimClient app;
        app.post("notifications/v0", question());
        user_Presses("right down");
        app.send({.method = COAP_PUT, .path = "notifications/v0/0"});
        EXPECT_TRUE(simPanel_WaitFor("Take it?"));
        const std::string asked = simPanel_Text();
        EXPECT_EQ(user_Presses("right"), asked);
        EXPECT_EQ(user_Presses("left"), asked);
        user_Waits(500);
        EXPECT_EQ(user_Presses("right"), USER_HOME);
    });
}

TEST(Applications, StandInTheMenuWhileTheyLive) {
    user_WithRadio([] {
        SimClient app;
        constexpr char SELECTION[] = "launchers/v0/selection";
        EXPECT_EQ(app.post("launchers/v0?uid=map2", launcher("Old map")), "2.01 launchers/v0/map2");
        EXPECT_EQ(app.post("launchers/v0?uid=map", launcher("Map")), "2.01 launchers/v0/map");
        EXPECT_EQ(app.post("launchers/v0?uid=map", launcher("Map")), "2.04 launchers/v0/map");
        EXPECT_EQ(app.post("launchers/v0?uid=selection", launcher("X")), "4.00 UID not provided");
        EXPECT_EQ(app.post("launchers/v0?uid=x"), "4.00 Label cannot be empty");
        EXPECT_EQ(app.post("launchers/v0?uid=x", launcher("M\xE1p")),
                  "4.00 pb_Launcher decoding error");
        app.observe(SELECTION);

        user_Chooses("Applications/Map");
        EXPECT_EQ(app.heard(), "CON 2.05 launchers/v0/map");
        EXPECT_EQ(app.post("launchers/v0?uid=x", launcher("X")), "4.12 Edition while opened");
        EXPECT_EQ(app.del("launchers/v0/selection?uid=map2"),
                  "4.00 Requested is not the active selection");
        EXPECT_EQ(app.del("launchers/v0/selection?uid=map"), "2.02");
        EXPECT_EQ(user_Waits(1000), USER_HOME);

        EXPECT_EQ(app.del("launchers/v0/map2"), "2.02");
        user_Chooses("Applications/Map");
        EXPECT_EQ(user_Waits(5000), "Not possible / Clear");
        user_Waits(140'000);
        EXPECT_EQ(app.put("launchers/v0/map").substr(0, 4), "4.04");
    });
}

TEST(Applications, SpoiledRequestsStopNothingAlsoDuringACall) {
    for (const SimDmrChannel channel : {SIM_SIMPLEX, SIM_DMR_DIRECT}) {
        const uint32_t requests = sim_Times(10'000), calmMs = 3 * requests + 120'000;
        const auto isPestered = [=](SimApplication& app) {
            fleetHealth_NoteHeap();
            app.pester(channel, requests);
            ASSERT_LT(osClock_Milliseconds(), calmMs - 30'000);
            sim_RunUntil(calmMs - 30'000);
            app.del(INTENT);
            app.del(EMERGENCY);
            sim_RunUntil(calmMs);
            EXPECT_EQ(fleetHealth_Heap(), "");
            EXPECT_EQ(app.put(INTENT), "2.01");
            sim_RunFor(3000);
            EXPECT_EQ(app.talkState(), "talking");
            sim_NewErrors();
        };
        const auto talks = [=](SimApplication&) {
            for (uint32_t ms = 2000; ms < 2 * requests; ms += 9000) simDmr_Talk(ms, ms + 4000);
            sim_RunUntil(calmMs + 2000);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open"));
            sim_NewErrors();
        };
        sim_Fleet({radioOn(channel, isPestered), radioOn(channel, talks)});
    }
}
