// An emergency of the whole radio: requests and keys in, transmitter and notices out.
#include "pers/emergency/emergency.h"

#include <gtest/gtest.h>

#include <random>
#include <tuple>
#include <utility>

#include "cp/channel/channelParams.h"
#include "cp/signalling/mdc1200.h"
#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/activityList.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/core/persEvents.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/talk/talkKeys.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/links.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/screens.h"
#include "settings/signalling.h"
#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/dbGet.h"

namespace {

using Change = std::function<void(Personality& pages)>;

constexpr uint16_t SELECTIVE_PROFILE = 2, MDC1200_PROFILE = 4;  // records of table profile

std::string notices;
std::string told() { return std::exchange(notices, ""); }

void overhear(const TaskMessageBody& body) {
    const auto* notice = sim_As<EmergencyNotice>(body);
    if (!notice) return;
    constexpr const char* codes[] = {"begun", "silent", "over", "cycle", "refused", "notAllowed"};
    constexpr const char* ends[] = {":cancelled", ":toggled", ":unanswered", ":noChannel", ""};
    if (notice->code < std::size(codes)) notices += codes[notice->code];
    if (notice->code == EMERGENCY_NOTICE_ANSWERED) notices += "answered";
    if (notice->code == EMERGENCY_NOTICE_UNANSWERED) notices += "unanswered";
    if (notice->code == EMERGENCY_NOTICE_COUNTDOWN) notices += "countdown";
    notices += ends[notice->end] + std::string(" ");
}

void onRadio(const Change& change, const std::function<void()>& test) {
    Personality pages = pages_Default();
    if (change) change(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        sim_OverhearPers(overhear);
        test();
    }));
}

void ask(EmergencyRequestCode code) { pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = code}); }
void choose(SceneChannel channel) {
    pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{channel}, .viaScan = true});
}
void tuneTo(SceneChannel channel) {
    choose(channel);
    sim_RunFor(300);
    sim_NewErrors();
}
void callAsTheScanHearsTheRepeater() {
    scene_StartScan(LIST_WATCH);
    sim_RunFor(1000);
    scene_Carrier(REPEATER);
    sim_RunFor(1000);
    EXPECT_EQ(scene_Heard(), "Repeater");
    ask(EMERGENCY_START);
}
void disable(StunKillState state) { osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, state); }

// The transmissions that end within that time: the channel, and the seconds of each.
std::string sentIn(uint32_t seconds) {
    std::string sent;
    std::string channel;
    uint32_t ms = 0;
    for (uint32_t passed = 0; passed < seconds * 1000; passed += 50) {
        sim_RunFor(40);
        if (rfBlock_OnAir().keyed) {
            channel = scene_Transmits();
            ms += 50;
        } else if (ms != 0) {
            sent += channel + ":" + std::to_string((std::exchange(ms, 0) + 500) / 1000) + " ";
        }
    }
    return sent;
}

// It hears, it talks, and nobody has kept a place.
void expectAsBefore() {
    EXPECT_FALSE(pers_AreBothFlagsSet() || rfBlock_OnAir().keyed);
    EXPECT_FALSE(linkSlot_AnyBusy() || pers_ChanUserAnyActive());
    EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
    EXPECT_TRUE(actList_IsAlone());
    choose(SIMPLEX);
    scene_Carrier(SIMPLEX);
    sim_RunFor(500);
    EXPECT_EQ(scene_Heard(), "Simplex");
    scene_Silence(SIMPLEX);
    buttons_Talk(true);
    sim_RunFor(300);
    EXPECT_EQ(scene_Transmits(), "Simplex");
    buttons_Talk(false);
    sim_RunFor(400);
}

template <class... Settings>
Change with(Settings... settings) {
    return [=](Personality& pages) { (pages.set(settings.first, 0, 0, settings.second), ...); };
}
using Set = std::pair<ParamField, uint32_t>;

}  // namespace

TEST(Emergency, RunsItsCourseAsItsSettingsSay) {
    const Set once{emergency_cycleCount, 1};
    const struct {
        const char* name;
        SceneChannel channel;
        Change change;
        const char* sent;
        const char* told;
    } cases[] = {
        {"calls, then the microphone", SELECTIVE, nullptr,
         "Selective:2 Selective:2 Selective:2 Selective:10 Selective:10 Selective:10 ",
         "begun cycle cycle cycle over "},
        {"no signalling", WITH_DCS, nullptr, "DCS:10 DCS:10 DCS:10 ",
         "begun cycle cycle cycle over "},
        {"a channel of its own", SIMPLEX,
         with(once, Set{emergency_callCount, 1}, Set{emergency_ownChannel, 1},
              Set{emergency_channel, SELECTIVE}),
         "Selective:2 Selective:10 ", "begun cycle over "},
        {"nobody answers", SELECTIVE,
         [](Personality& pages) {
             pages.set(profile_waitForAnswer, 2, 0, 1);
             with(Set{emergency_callCount, 1}, Set{emergency_cycles, 0})(pages);
         },
         "Selective:2 ", "begun over:unanswered "},
        {"it only listens", SELECTIVE,
         with(Set{emergency_callCount, 1}, Set{emergency_openMicrophoneSeconds, 0}), "Selective:2 ",
         "begun cycle cycle cycle over "},
        {"neither call nor microphone", SIMPLEX, with(Set{emergency_cycles, EMERGENCY_CYCLES_NONE}),
         "", "notAllowed "},
        {"neither on DMR", SceneChannel{SIM_DMR_DIRECT},
         with(Set{emergency_calls, EMERGENCY_CALLS_NONE},
              Set{emergency_cycles, EMERGENCY_CYCLES_NONE}),
         "", "notAllowed "},
        {"none of each", SELECTIVE, with(Set{emergency_callCount, 0}, Set{emergency_cycleCount, 0}),
         "", "notAllowed "},
        {"nobody to call, and no microphone", SELECTIVE,
         [](Personality& pages) {
             pages.set(channel_emergencyCall, SELECTIVE, 0, 0);
             with(Set{emergency_cycles, EMERGENCY_CYCLES_NONE})(pages);
         },
         "", "notAllowed "},
        {"tones around the microphone", SIMPLEX,
         with(once, Set{emergency_sendsTones, 1}, Set{emergency_openMicrophoneSeconds, 1},
              Set{emergency_startToneHz, 10'000}, Set{emergency_startToneMs, 2000},
              Set{emergency_endToneHz, 15'000}, Set{emergency_endToneMs, 1000},
              Set{emergency_loudBeforeListening, 1}),
         "Simplex:3 ", "begun cycle over "},
        {"not allowed", SIMPLEX,
         [](Personality& pages) { pages.set(profile_emergencyAllowed, 1, 0, 0); }, "",
         "notAllowed "},
        {"a channel that only receives", REPEATER,
         [](Personality& pages) { pages.set(channel_transmitHz, REPEATER, 0, 0); }, "",
         "notAllowed "},
        {"signalling without a call for help", SELECTIVE,
         [once](Personality& pages) {
             with(once)(pages);
             pages.set(channel_emergencyCall, SELECTIVE, 0, 0);
         },
         "Selective:10 ", "begun cycle over "},
        {"its channel is damaged", SIMPLEX,
         [](Personality& pages) {
             with(Set{emergency_ownChannel, 1}, Set{emergency_channel, WITH_DCS})(pages);
             pages.set(channel_bandwidth, WITH_DCS, 0, 7);
         },
         "", "begun refused over:noChannel "},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        onRadio(row.change, [&] {
            tuneTo(row.channel);
            ask(EMERGENCY_TOGGLE);
            EXPECT_EQ(sentIn(120), row.sent);
            EXPECT_EQ(told(), row.told);
            expectAsBefore();
        });
    }
}

// His radio is as loud as it goes since he has last called for help, and for a moment behind each
// of its transmissions.
TEST(Emergency, GoesOnThoughItsUserTurnsTheVolumeRightBehindATransmission) {
    onRadio(with(Set{emergency_endsWith, EMERGENCY_ENDS_WITH_LOUDEST},
                 Set{emergency_loudBeforeListening, 1}, Set{emergency_openMicrophoneSeconds, 1},
                 Set{emergency_listenSeconds, 1}),
            [] {
                tuneTo(SIMPLEX);
                ask(EMERGENCY_START);
                EXPECT_EQ(sentIn(30), "Simplex:1 Simplex:1 Simplex:1 ");
                ask(EMERGENCY_START);
                while (!rfBlock_OnAir().keyed) sim_RunFor(10);
                while (rfBlock_OnAir().keyed) sim_RunFor(10);
                sim_RunFor(20);
                pers_Post(VolumeRequest{.unit = baseLib_OwnUnitAddress(), .level = 99});
                EXPECT_EQ(sentIn(30), "Simplex:1 Simplex:1 ");
            });
}

// Colleagues who talk about it between its calls don't keep its user's microphone closed.
TEST(Emergency, RepeatsNoCallThatHasHadTheChannelForItself) {
    onRadio(nullptr, [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_TOGGLE);
        std::string sent;
        for (int call = 0; call < 3; call++) {
            sent += sentIn(8);
            scene_Carrier(SELECTIVE);
            sent += sentIn(8);
            scene_Silence(SELECTIVE);
        }
        sent += sentIn(30);
        EXPECT_TRUE(sent.starts_with("Selective:2 Selective:2 Selective:2 Selective:10 ")) << sent;
    });
}

// Its tones would cover an answer, of colleagues or to them. Where these talk among themselves, his
// microphone is to open soon.
TEST(Emergency, LeavesTimeToAnswerInAConversationWithWhoeverNeedsHelp) {
    for (const bool isWithHim : {true, false}) {
        SCOPED_TRACE(isWithHim);
        onRadio(nullptr, [isWithHim] {
            tuneTo(SELECTIVE);
            ask(EMERGENCY_TOGGLE);
            EXPECT_EQ(sentIn(5), "Selective:2 ");
            if (isWithHim) panel_Do("talk on");
            sim_RunFor(1000);
            panel_Do("talk off");
            sim_RunFor(2000);
            bool calls = false;
            for (int overs = 0; overs < 5; overs++) {
                scene_Carrier(SELECTIVE);
                sim_RunFor(2000);
                scene_Silence(SELECTIVE);
                calls |= sim_TransmitsWithin(isWithHim ? 4500 : 2500);
            }
            EXPECT_EQ(calls, !isWithHim);
            EXPECT_TRUE(sim_TransmitsWithin(20'000));
        });
    }
}

TEST(Emergency, LeavesTimeForTheFirstAnswerToWhoeverHasHeardItsCall) {
    onRadio(nullptr, [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_TOGGLE);
        EXPECT_EQ(sentIn(8), "Selective:2 ");
        scene_Carrier(SELECTIVE);
        sim_RunFor(10'000);
        scene_Silence(SELECTIVE);
        EXPECT_FALSE(sim_TransmitsWithin(4500));
        EXPECT_TRUE(sim_TransmitsWithin(5000));
    });
}

TEST(Emergency, CallsAgainThoughSomebodyTalksOnBehindItsUser) {
    onRadio(nullptr, [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(5000);
        buttons_Talk(true);
        sim_RunFor(1000);
        buttons_Talk(false);
        sim_RunFor(1000);
        scene_Carrier(SELECTIVE);
        EXPECT_TRUE(sim_TransmitsWithin(50'000));
    });
}

TEST(Emergency, CallsInAPauseOfALivelyConversationWhateverItsNumber) {
    onRadio(nullptr, [] {
        SimController().ask("g040001", 1000);
        scene_Carrier(MDC1200);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        bool calls = false;
        for (int overs = 0; overs < 2 && !calls; overs++) {
            sim_RunFor(4000);
            scene_Silence(MDC1200);
            calls = sim_TransmitsWithin(500);
            scene_Carrier(MDC1200);
        }
        EXPECT_TRUE(calls);
    });
}

TEST(Emergency, LetsSomebodyFinishWhoHasBegunRightBehindAnOver) {
    onRadio(nullptr, [] {
        SimController().ask("g040001", 1000);
        scene_Carrier(MDC1200);
        sim_RunFor(5000);
        scene_Silence(MDC1200);
        sim_RunFor(60);
        scene_Carrier(MDC1200);
        ask(EMERGENCY_TOGGLE);
        EXPECT_FALSE(sim_TransmitsWithin(1500)) << "he may be calling for help, too";
        scene_Silence(MDC1200);
        EXPECT_TRUE(sim_TransmitsWithin(1000));
    });
}

// Its carrier stays through the pauses, so nothing shows whether a call has met one.
TEST(Emergency, CallsAgainAmidAConversationBehindARepeater) {
    const auto withRepeater = [](Personality& pages) {
        pages.set(channel_transmitHz, MDC1200, 0, 431'700'000);
    };
    onRadio(withRepeater, [] {
        SimController().ask("g040001", 1000);
        scene_Carrier(MDC1200);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        for (int calls = 0; calls < 5; calls++) EXPECT_TRUE(sim_TransmitsWithin(3000)) << calls;
    });
}

TEST(Emergency, LeavesTimeForAnAnswerBehindTwoSelectiveCallsBehindARepeater) {
    const auto withRepeater = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(channel_transmitHz, SELECTIVE, 0, 431'700'000);
    };
    onRadio(withRepeater, [] {
        scene_Carrier(SELECTIVE);
        sim_RunFor(5000);
        ask(EMERGENCY_TOGGLE);
        EXPECT_TRUE(sim_TransmitsWithin(1000));
        sim_RunFor(3500);
        EXPECT_FALSE(sim_TransmitsWithin(2000));
        EXPECT_TRUE(sim_TransmitsWithin(3000));
    });
}

// Its carrier hides whether they talk or have fallen silent, and his speech tells them of him.
TEST(Emergency, SoonOpensItsMicrophoneAmidAConversationBehindARepeater) {
    constexpr uint32_t SPEECH_MS = 3000;  // no call takes as long
    constexpr struct {
        uint16_t channel;
        uint32_t opensWithinMs;
    } rows[] = {{2, 2000}, {5, 11'000}, {11, 9000}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.channel);
        const auto withRepeater = [&](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, row.channel);
            pages.set(channel_transmitHz, row.channel, 0, 431'700'000);
        };
        onRadio(withRepeater, [&] {
            scene_Carrier(SceneChannel{row.channel});
            sim_RunFor(1000);
            ask(EMERGENCY_TOGGLE);
            uint32_t ms = 0, talksMs = 0;
            for (; ms < 30'000 && talksMs < SPEECH_MS; ms += 50) {
                sim_RunFor(40);
                talksMs = rfBlock_OnAir().keyed ? talksMs + 50 : 0;
            }
            EXPECT_LT(ms - SPEECH_MS, row.opensWithinMs);
        });
    }
}

// They have talked over his calls and then heard his microphone alone.
TEST(Emergency, BehindARepeaterColleaguesSeeWhoNeedsHelpOnceTheyAreSilent) {
    constexpr uint32_t TALKS_MS = 5000, NEEDS_HELP_MS = 6000, SILENT_MS = 18'000, ENDS_MS = 60'000;
    const auto withRepeater = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(channel_receiveHz, SELECTIVE, 0, 440'200'000);
        pages.set(channel_transmitHz, SELECTIVE, 0, 430'200'000);
    };
    const auto victim = [] {
        sim_StartRadio();
        sim_RunUntil(NEEDS_HELP_MS);
        ask(EMERGENCY_START);
        sim_RunUntil(ENDS_MS);
    };
    const auto talker = [] {
        sim_StartRadio();
        simDmr_Talk(TALKS_MS, SILENT_MS);
    };
    const auto desk = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(SILENT_MS);
        EXPECT_EQ(port.heard().find("912345"), std::string::npos);
        sim_RunUntil(ENDS_MS);
        EXPECT_NE(port.heard().find("912345"), std::string::npos);
    };
    const SimSite repeater("analog");
    sim_Fleet({{victim, withRepeater}, {talker, withRepeater}, {desk, withRepeater}}, 1);
}

// Behind a repeater where others talk some of its calls go out with the microphone.
TEST(Emergency, NoCallOfASilentOneSoundsInItsUsersSpeaker) {
    constexpr uint32_t OTHERS_TALK_MS = 12'000, ENDS_MS = 60'000;
    for (const SceneChannel channel : {SELECTIVE, MDC1200}) {
        const auto withRepeater = [=](Personality& pages) {
            pages.set(channel_transmitHz, channel, 0, 431'700'000);
            pages.set(profile_hearsOwnSignalling, channel == SELECTIVE ? 2 : 4, 0, 1);
        };
        onRadio(withRepeater, [=] {
            tuneTo(channel);
            scene_Carrier(channel);
            sim_RunFor(1000);
            ask(EMERGENCY_START_SILENT);
            for (uint32_t ms = 0; ms < ENDS_MS; ms += 50) {
                if (ms == OTHERS_TALK_MS) scene_Silence(channel);
                sim_RunFor(40);
                const bool sounds = audioPage_Text() != "speaker closed\n";
                ASSERT_FALSE(sounds && rfBlock_OnAir().keyed) << ms;
            }
        });
    }
}

// Where only calls are heard, his speech would tell nobody of him.
TEST(Emergency, CallsOnAmidAConversationBehindARepeaterWhereTheChannelIsQuiet) {
    const auto quietWithRepeater = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(channel_transmitHz, SELECTIVE, 0, 431'700'000);
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
    };
    onRadio(quietWithRepeater, [] {
        constexpr uint32_t CALL_MS = 3000;  // at most; speech takes longer
        scene_Carrier(SELECTIVE);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        int calls = 0;
        for (uint32_t ms = 0, keyedMs = 0; ms < 30'000 && keyedMs < CALL_MS; ms += 50) {
            sim_RunFor(40);
            const bool isKeyed = rfBlock_OnAir().keyed;
            calls += !isKeyed && keyedMs != 0;
            keyedMs = isKeyed ? keyedMs + 50 : 0;
        }
        EXPECT_GT(calls, 2);
    });
}

// Nobody has heard the call over which somebody else has begun to talk.
TEST(Emergency, CallsAgainBehindAnOverThoughItsUserHasPressedPtt) {
    onRadio(nullptr, [] {
        SimController().ask("g040001", 1000);
        ask(EMERGENCY_TOGGLE);
        for (int looks = 0; looks < 50 && !rfBlock_OnAir().keyed; looks++) sim_RunFor(0);
        scene_Carrier(MDC1200);
        panel_Do("talk on");
        sim_RunFor(2000);
        panel_Do("talk off");
        sim_RunFor(2500);
        scene_Silence(MDC1200);
        EXPECT_TRUE(sim_TransmitsWithin(1000));
    });
}

TEST(Emergency, SoonOpensItsMicrophoneAgainWhereOthersHaveTalkedOverItsUser) {
    onRadio(nullptr, [] {
        scene_Carrier(SIMPLEX);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        panel_Do("talk on");
        sim_RunFor(2000);
        panel_Do("talk off");
        sim_RunFor(2000);
        scene_Silence(SIMPLEX);
        EXPECT_TRUE(sim_TransmitsWithin(1000));
    });
}

// Colleagues converse on behind it, with hardly a pause: nobody may have understood him.
TEST(Emergency, OpensItsMicrophoneInAnyPauseWhileItsUserHasOnlyPressedPtt) {
    onRadio(nullptr, [] {
        scene_Carrier(SIMPLEX);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(1000);
        scene_Silence(SIMPLEX);
        panel_Do("talk on");
        sim_RunFor(2000);
        panel_Do("talk off");
        bool opens = false;
        for (int overs = 0; overs < 10 && !opens; overs++) {
            opens = sim_TransmitsWithin(600);
            scene_Carrier(SIMPLEX);
            sim_RunFor(1500);
            scene_Silence(SIMPLEX);
        }
        EXPECT_TRUE(opens);
    });
}

TEST(Emergency, FollowsItsRequests) {
    constexpr auto countDown = [] {
        osMsg_PostCall(TASK_ID_PERS, [] {
            emergency_Request(EMERGENCY_KIND_SHOWN, REQUESTER_UI, EMERGENCY_SOURCE_COUNTDOWN, true);
        });
    };
    const struct {
        const char* name;
        void (*act)();
        uint32_t ms;
        const char* told;
        bool transmits;
    } steps[] = {
        {"nothing to cancel", [] { ask(EMERGENCY_CANCEL); }, 100, "", false},
        {"a press", [] { ask(EMERGENCY_TOGGLE); }, 600, "begun cycle ", true},
        {"an alarm doesn't end it", [] { ask(EMERGENCY_START); }, 200, "", true},
        {"nor does a stun by tones",
         [] {
             osMsg_Call<persona_OnServiceWord>(TASK_ID_PERS, ChannelEntry(SIMPLEX),
                                               SERVICE_WORD_STUN);
         },
         200, "", true},
        {"a second press does", [] { ask(EMERGENCY_TOGGLE); }, 300, "over:toggled ", false},
        {"a third one isn't lost", [] { ask(EMERGENCY_TOGGLE); }, 1200, "begun cycle ", true},
        {"it becomes silent", [] { ask(EMERGENCY_SILENT); }, 500, "silent cycle ", true},
        {"only once", [] { ask(EMERGENCY_SILENT); }, 500, "", true},
        {"and stays behind its cycles", nullptr, 70'000, "cycle cycle ", false},
        {"from where it starts again", [] { ask(EMERGENCY_SILENT); }, 500, "silent cycle ", true},
        {"a stun ends it", [] { disable(RADIO_STUNNED); }, 1500, "over:cancelled ", false},
        {"and refuses the next", [] { ask(EMERGENCY_TOGGLE); }, 500, "refused ", false},
        {"revived", [] { disable(RADIO_ENABLED); }, 500, "", false},
        {"a countdown", countDown, 1500, "countdown ", false},
        {"is taken back", [] { ask(EMERGENCY_CANCEL); }, 3000, "over:toggled ", false},
        {"or runs out", countDown, 2500, "countdown begun cycle ", true},
        {"a cancel", [] { ask(EMERGENCY_CANCEL); }, 300, "over:cancelled ", false},
        {"cut short by another", [] { ask(EMERGENCY_CANCEL); }, 100, "", false},
        {"once more a countdown", countDown, 500, "countdown ", false},
        {"that an alarm doesn't wait for", [] { ask(EMERGENCY_START); }, 300, "begun cycle ", true},
        {"a stun ends a shown one too", [] { disable(RADIO_STUNNED); }, 1500, "over:cancelled ",
         false},
        {"revived", [] { disable(RADIO_ENABLED); }, 100, "", false},
        {"a stun comes before one begins",
         [] {
             ask(EMERGENCY_START);
             disable(RADIO_STUNNED);
         },
         2500, "begun over:cancelled ", false},
        {"revived again", [] { disable(RADIO_ENABLED); }, 100, "", false},
    };
    onRadio(nullptr, [&] {
        tuneTo(SIMPLEX);
        for (const auto& step : steps) {
            SCOPED_TRACE(step.name);
            if (step.act) step.act();
            sim_RunFor(step.ms);
            EXPECT_EQ(told(), step.told);
            EXPECT_EQ(rfBlock_OnAir().keyed, step.transmits);
        }
        expectAsBefore();
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Emergency, ARefusalLeavesWhoeverHasAskedForItFreeToAskAgain) {
    for (const uint32_t toggles : {0, 1}) {
        const auto change = [toggles](Personality& pages) {
            constexpr uint16_t EMERGENCY_LINE = 2, SIMPLEX_PROFILE = 1;
            pages.set(ioLine_parameter2, EMERGENCY_LINE, 0, toggles);
            pages.set(profile_emergencyAllowed, SIMPLEX_PROFILE, 0, 0);
        };
        onRadio(change, [] {
            const auto press = [](uint32_t ms) {
                panel_Do("line 33 1");
                sim_RunFor(ms);
                panel_Do("line 33 0");
            };
            press(3000);
            EXPECT_EQ(told(), "notAllowed ");
            tuneTo(SELECTIVE);
            press(700);
            EXPECT_EQ(told(), "begun ");
        });
    }
    onRadio(nullptr, [] {
        constexpr char INTENT[] = "emergency/v0/intent";
        SimApplication app;
        disable(RADIO_STUNNED);
        EXPECT_EQ(app.put(INTENT), "5.03 Radio is disabled");
        disable(RADIO_ENABLED);
        EXPECT_EQ(app.put(INTENT), "2.01");
        sim_RunFor(500);
        EXPECT_EQ(told(), "begun cycle ");
    });
    const auto watched = [](Personality& pages) {
        pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
        pages.set(manDown_machines, 0, 0, MAN_DOWN_MACHINES_INACTIVITY);
        pages.set(manDown_inactiveSeconds, 0, 0, 60);
    };
    onRadio(watched, [] {
        disable(RADIO_STUNNED);
        sim_RunFor(100'000);
        EXPECT_TRUE(told().starts_with("refused "));
        disable(RADIO_ENABLED);
        simPanel_Press("down up");
        sim_RunFor(75'000);
        EXPECT_TRUE(told().starts_with("begun ")) << "the lone worker has given no sign of life";
    });
}

TEST(Emergency, TwoWhoPressAtTheSameTimeDontCancelEachOther) {
    const struct {
        const char* name;
        const char *first, *second;  // the key counts after 1 s, the line after 0.5 s
        uint32_t betweenMs;
    } cases[] = {{"the line counts first", "line 33 1", "key emergency down", 300},
                 {"the key counts first", "key emergency down", "line 33 1", 700}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        onRadio(nullptr, [&row] {
            panel_Do(row.first);
            sim_RunFor(row.betweenMs);
            panel_Do(row.second);
            sim_RunFor(3000);
            EXPECT_TRUE(sysman_IsInEmergency());
        });
    }
}

TEST(Emergency, ASilentOneWaitsForAChannelThatAllowsIt) {
    onRadio([](Personality& pages) { pages.set(profile_emergencyAllowed, 1, 0, 0); },
            [] {
                ask(EMERGENCY_SILENT);
                EXPECT_EQ(sentIn(5), "");
                choose(SELECTIVE);
                EXPECT_EQ(sentIn(5), "Selective:2 ");
                buttons_Talk(true);  // it would give the user away
                sim_RunFor(500);
                EXPECT_EQ(scene_Transmits(), "nothing");
            });
}

TEST(Emergency, ASilentOneStaysSoWhereNoRepeaterTakesItsCall) {
    onRadio(with(Set{powerUp_channel, SIM_DMR_REPEATER}), [] {
        sim_RunFor(3000);
        const std::string shown = simPanel_Text();
        ask(EMERGENCY_START_SILENT);
        bool hasSent = false;
        for (uint32_t i = 0; i < 50; i++) {
            if (i == 25) pers_Post(SystemChoice{.trunked = true});  // it can't be had now
            hasSent |= sim_TransmitsWithin(100);
            EXPECT_EQ(simPanel_Text(), shown);
            EXPECT_EQ(audioPage_Text().find("alert"), std::string::npos);
        }
        EXPECT_TRUE(hasSent);
    });
}

TEST(Emergency, SaysThatNoRepeaterTakesItsCallAndThatItGoesOn) {
    onRadio(with(Set{powerUp_channel, SIM_DMR_REPEATER}), [] {
        sim_RunFor(3000);
        ask(EMERGENCY_TOGGLE);
        EXPECT_TRUE(simPanel_WaitFor("Emergency / Not delivered"));
        for (int i = 0; i < 50; i++) {
            sim_RunFor(200);
            ASSERT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
        }
    });
}

TEST(Emergency, IsCalledAsOftenAsItsSettingsSayAlsoByARadioThatWasTooHot) {
    for (const SceneChannel channel : {SIMPLEX, SELECTIVE}) {
        SCOPED_TRACE(channel);
        onRadio(with(Set{emergency_cycleCount, 1}), [channel] {
            tuneTo(channel);
            panel_Do("temp 95");
            sim_RunFor(5000);
            ask(EMERGENCY_TOGGLE);
            EXPECT_EQ(sentIn(60), "");
            panel_Do("temp 25");
            const bool calls = channel == SELECTIVE;
            EXPECT_EQ(sentIn(75),
                      calls ? "Selective:2 Selective:2 Selective:2 Selective:10 " : "Simplex:10 ");
        });
    }
}

TEST(Emergency, HasHighPowerWhereItsSettingsSayIt) {
    for (const auto& [highPower, powerMw] : {std::pair{0u, 1000u}, {1u, 5000u}}) {
        onRadio(with(Set{emergency_highPower, highPower}), [&] {
            tuneTo(SIMPLEX);
            txPower_LimitOn();  // as the user likes it otherwise
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(500);
            EXPECT_EQ(rfBlock_OnAir().powerMw, powerMw);
        });
    }
}

TEST(Emergency, IsCalledOnTheUsersChannelWhereTheScanHearsOneThatOnlyReceivesOrForbidsIt) {
    constexpr uint16_t TRACKED = 5;
    for (const bool forbids : {false, true}) {
        SCOPED_TRACE(forbids);
        const auto onlyHears = [forbids](Personality& pages) {
            if (forbids) {
                pages.set(channel_profile, REPEATER, 0, TRACKED);
                pages.set(profile_emergencyAllowed, TRACKED, 0, 0);
            } else {
                pages.set(channel_transmitHz, REPEATER, 0, 0);
            }
            scene_SetMembers(pages, LIST_WATCH, {WITH_CTCSS, REPEATER});
        };
        onRadio(onlyHears, [] {
            callAsTheScanHearsTheRepeater();
            EXPECT_EQ(sentIn(15), "Simplex:10 ");
            EXPECT_EQ(told(), "begun cycle ");
        });
    }
}

TEST(Emergency, IsCalledOnTheUsersChannelWhereTheScanHearsOneWithNeitherCallNorMicrophone) {
    onRadio(with(Set{emergency_cycles, EMERGENCY_CYCLES_NONE}), [] {
        tuneTo(SELECTIVE);
        callAsTheScanHearsTheRepeater();
        sim_RunFor(1500);
        EXPECT_EQ(scene_Transmits(), "Selective");
    });
}

TEST(Emergency, TakesTheRadioFromAScanAndGivesItBack) {
    onRadio(nullptr, [] {
        SimController port;
        port.ask("g010001", 500);
        scene_StartScan(LIST_WATCH);
        scene_Carrier(REPEATER);
        sim_RunFor(1000);
        port.heard();
        ask(EMERGENCY_TOGGLE);
        EXPECT_EQ(sentIn(23), "Repeater:10 ");
        EXPECT_NE(port.heard().find("p210010002"), std::string::npos) << "it names another channel";
        choose(WITH_DCS);
        scene_StartScan(LIST_VOTING);
        EXPECT_EQ(sentIn(90), "Repeater:10 Repeater:10 ");
        EXPECT_EQ(persScan_ActiveList(), LIST_WATCH);
        EXPECT_EQ(scene_Heard(), "Repeater");
    });
    onRadio([](Personality& pages) { pages.set(channel_transmitHz, REPEATER, 0, 0); },
            [] {
                SimController().ask("g010001", 500);
                scene_StartScan(LIST_WATCH);
                scene_Carrier(REPEATER);
                sim_RunFor(1000);
                ask(EMERGENCY_TOGGLE);
                EXPECT_EQ(sentIn(23), "Simplex:10 ") << "it stands where it only receives";
            });
    const auto talksAtHome = [](Personality& pages) {
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SIMPLEX);
        pages.set(scanList_leavesLanding, LIST_WATCH, 0, 1);
    };
    onRadio(talksAtHome, [] {
        SimController().ask("g010001", 500);
        scene_StartScan(LIST_WATCH);
        scene_Carrier(REPEATER);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        EXPECT_EQ(sentIn(23), "Simplex:10 ") << "his colleagues are where PTT goes";
    });
    const auto talksWhereItHasChecked = [&](Personality& pages) {
        talksAtHome(pages);
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_LAST_CHECKED);
    };
    onRadio(talksWhereItHasChecked, [] {
        SimController().ask("g010001", 500);
        scene_StartScan(LIST_WATCH);
        scene_Carrier(REPEATER);
        sim_RunFor(1000);
        scene_Silence(REPEATER);
        ask(EMERGENCY_TOGGLE);
        EXPECT_EQ(sentIn(23), "Repeater:10 ") << "so does PTT";
    });
    onRadio(nullptr, [] {
        SimController().ask("g010001", 500);
        scene_StartScan(LIST_WATCH);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(3000);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(500);
        buttons_Talk(true);
        sim_RunFor(3000);
        buttons_Talk(false);
        sim_RunFor(1000);
        EXPECT_TRUE(persScan_IsActive()) << "he has said at once that all is well";
    });
}

TEST(Emergency, TakesTheChannelFromATalkKeyThatIsHeld) {
    onRadio(nullptr, [] {
        scene_StartScan(LIST_WATCH);
        scene_Carrier(REPEATER);
        sim_RunFor(1000);
        panel_Do("line 32 1");
        sim_RunFor(1000);
        ask(EMERGENCY_START);
        EXPECT_FALSE(simPanel_WaitFor("Cannot transmit", 3000)) << "but it does";
        EXPECT_EQ(scene_Transmits(), "Repeater");
        EXPECT_EQ(told(), "begun ");
        scene_Silence(REPEATER);
        panel_Do("line 32 0");
        sim_RunFor(6000);
        EXPECT_EQ(told(), "cycle ");
    });
}

// Who talks with him there would else go on to nobody.
TEST(Emergency, StaysOnAChannelOfItsOwnForAsLongAsItsUserIsTalkedTo) {
    for (const Set& ending : {Set{emergency_endsAfterTalk, 1}, Set{emergency_cycleCount, 1},
                              Set{emergency_cycles, EMERGENCY_CYCLES_NONE}}) {
        const auto change = with(Set{emergency_ownChannel, 1}, Set{emergency_channel, SELECTIVE},
                                 Set{emergency_callCount, 1}, ending);
        const bool hasMonitorOn = ending.first == emergency_cycleCount;
        onRadio(change, [=] {
            const auto talk = [] {
                panel_Do("talk on");
                sim_RunFor(2000);
                const std::string channel = scene_Transmits();
                panel_Do("talk off");
                return channel;
            };
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(26'000);
            if (hasMonitorOn) simPanel_Press("f1");  // he wants to hear whoever may answer
            EXPECT_EQ(talk(), "Selective");
            sim_RunFor(5000);
            scene_Carrier(SELECTIVE);
            sim_RunFor(12'000);
            EXPECT_EQ(scene_Heard(), "Selective");
            scene_Silence(SELECTIVE);
            sim_RunFor(6000);
            EXPECT_EQ(talk(), "Selective");
            sim_RunFor(90'000);
            EXPECT_EQ(talk(), "Simplex");
        });
    }
}

TEST(Emergency, MakesWayForTheUsersSpeechAndChoice) {
    const auto talk = [] {
        buttons_Talk(true);
        sim_RunFor(4000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        buttons_Talk(false);
        sim_RunFor(400);
    };
    onRadio(with(Set{emergency_mayChangeChannel, 1}, Set{emergency_callCount, 2}), [&] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_TOGGLE);
        EXPECT_EQ(sentIn(6), "Selective:2 ");
        talk();
        EXPECT_EQ(sentIn(4), "");
        choose(WITH_DCS);  // which has no signalling for the second call
        EXPECT_EQ(sentIn(16), "DCS:10 ");
        sim_RunFor(8000);
        talk();
        EXPECT_EQ(sentIn(9), "");
        EXPECT_EQ(sentIn(55), "DCS:10 DCS:10 ");
        expectAsBefore();
    });
}

TEST(Emergency, GoesOnCallingWhereverItsUserGoesAndThoughHeTalksThereAtOnce) {
    const Change allowsNoneOnSimplex = [](Personality& pages) {
        constexpr uint32_t ANALOG = 1;
        with(Set{emergency_mayChangeChannel, 1})(pages);
        pages.set(profile_emergencyAllowed, ANALOG, 0, 0);
    };
    for (const auto& [channel, calls] :
         {std::pair{MDC1200, "MDC1200:0 "}, std::pair{SIMPLEX, "Selective:2 "}}) {
        onRadio(allowsNoneOnSimplex, [&] {
            tuneTo(SELECTIVE);
            ask(EMERGENCY_START);
            EXPECT_EQ(sentIn(4), "Selective:2 ");
            choose(channel);
            buttons_Talk(true);
            sim_RunFor(4000);
            buttons_Talk(false);
            sim_RunFor(1000);
            EXPECT_EQ(sentIn(16), calls);
        });
    }
}

TEST(Emergency, GoesOnAlsoIfItsUserGoesFurtherAtOnceBehindHisSpeech) {
    constexpr SceneChannel TRACKING{12};
    onRadio(with(Set{emergency_mayChangeChannel, 1}), [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_START);
        sim_RunFor(4000);
        buttons_Talk(true);
        sim_RunFor(50);
        choose(SceneChannel{SIM_DMR_DIRECT});
        sim_RunFor(2500);
        buttons_Talk(false);
        sim_RunFor(40);
        choose(TRACKING);
        sim_RunFor(1000);
        EXPECT_EQ(sentIn(26), "Tracking:10 ");
    });
}

TEST(Emergency, ItsUserHearsAnswersAlsoIfHisSpeakerWasSilenced) {
    onRadio(nullptr, [] {
        SimController().ask("f51", 500);
        ask(EMERGENCY_START);
        sim_RunFor(1000);
        while (rfBlock_OnAir().keyed) sim_RunFor(100);
        scene_Carrier(SIMPLEX);
        sim_RunFor(500);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
    });
}

// Others may have talked over him: all that they know of him is what his microphone says.
TEST(Emergency, ItsMicrophoneOpensSoonBehindPttWhereItHasntYet) {
    onRadio(nullptr, [] {
        scene_Carrier(SIMPLEX);
        sim_RunFor(1000);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(2000);
        buttons_Talk(true);
        sim_RunFor(1500);
        scene_Silence(SIMPLEX);
        buttons_Talk(false);
        sim_RunFor(500);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        sim_RunFor(7500);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
    });
}

TEST(Emergency, ItsMicrophoneOpensAtOnceThoughItsUserHasTouchedHisTalkKey) {
    for (const uint32_t touchedMs : {50, 200, 400, 1000}) {
        onRadio(nullptr, [touchedMs] {
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(touchedMs);
            buttons_Talk(true);
            sim_RunFor(300);
            buttons_Talk(false);
            sim_RunFor(2000);
            EXPECT_TRUE(rfBlock_OnAir().keyed) << "touched after " << touchedMs << " ms";
        });
    }
}

// Not only the first colleague wants to answer, and to ask him something.
TEST(Emergency, ItsMicrophoneLeavesTimeForAnswersBehindPttThatWasHeard) {
    onRadio(nullptr, [] {
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(3000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        buttons_Talk(true);
        sim_RunFor(1500);
        buttons_Talk(false);
        sim_RunFor(9000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    });
}

TEST(Emergency, ItsMicrophoneDoesNotCoverTheAnswerToWhatItsUserHasSaidAmidItsCalls) {
    for (const uint32_t pauseMs : {1000, 1500, 2000, 2500, 3000}) {
        SCOPED_TRACE(pauseMs);
        onRadio(with(Set{emergency_callCount, 1}, Set{emergency_callPauseMs, pauseMs}), [] {
            tuneTo(MDC1200);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(1200);
            scene_Carrier(MDC1200);
            sim_RunFor(4000);
            scene_Silence(MDC1200);
            sim_RunFor(200);
            buttons_Talk(true);
            sim_RunFor(2000);
            buttons_Talk(false);
            sim_RunFor(700);
            EXPECT_FALSE(sim_TransmitsWithin(2000));
            EXPECT_TRUE(sim_TransmitsWithin(8000));
        });
    }
}

TEST(Emergency, GoesOnCallingWhenTheRadioRefusesAnotherChannelOrAScan) {
    const std::function<void()> wishes[] = {
        [] { choose(WITH_DCS); },
        [] { scene_StartScan(LIST_SCAN); },
        [] { simPanel_Press("f2"); },
        [] { pers_PostFor(REQUESTER_UI, ScanRequest{.operation = SCAN_REQUEST_END}); },
    };
    for (const auto& wish : wishes) {
        SCOPED_TRACE(&wish - wishes);
        onRadio(nullptr, [&] {
            tuneTo(SELECTIVE);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(500);
            wish();
            sim_RunFor(600);
            EXPECT_EQ(scene_Transmits(), "Selective");
        });
    }
}

TEST(Emergency, DoesNotWaitForData) {
    const struct {
        const char* command;
        size_t bytesPerSecond;  // behind it
        const char* afterwards;
    } rows[] = {{"t+", 140}, {"s0F00002009Hello"}, {"z001", 0, "z201"}};
    const Change withLink = [](Personality& pages) {
        pages.set(dataLink_driver, 1, 0, DATA_LINK_DRIVER_FRAMED);
        pages.set(dataLink_frameLength, 1, 0, 5);
        pages.set(dataLink_idleSeconds, 1, 0, 60);
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.command);
        onRadio(withLink, [&] {
            SimController port;
            port.ask("g010005", 500);
            port.ask(row.command);
            sim_NewErrors();
            for (int tenth = 0; tenth < 45; tenth++) {
                port.type(std::string(row.bytesPerSecond / 10, 'x'));
                if (tenth == 30) ask(EMERGENCY_START);
                sim_RunFor(90);
                if (tenth == 36) {
                    EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_CALL_EMERGENCY);
                }
            }
            EXPECT_EQ(told(), "begun ");
            ask(EMERGENCY_CANCEL);
            if (row.afterwards) port.ask(row.afterwards, 3000);
            EXPECT_EQ(sim_NewErrors(), "");
        });
    }
}

namespace {

void startOn(SimController& port, const char* channel) {
    sim_StartRadio();
    sim_RunUntil(2000);
    port.ask(channel, 1000);
}

}  // namespace

// Also to somebody who has begun to type a number.
TEST(Emergency, IsShownAsOneToTheFleet) {
    for (const auto& [channel, shown] : {std::pair{"g010005", "12345 / Emergency / Clear"},
                                         {"g040001", "Emergency / 07D1 / Clear  Menu"},
                                         {"g020001", "Emergency call / Unit 2001 / End  Answer"}}) {
        const auto victim = [&] {
            SimController port;
            startOn(port, channel);
            port.ask("f20", 9000);
        };
        const auto colleague = [&](const char* keys) {
            return [&, keys] {
                SimController port;
                startOn(port, channel);
                if (*keys) simPanel_Press(keys);
                for (int i = 0; i < 12 && simPanel_Text() != shown; i++) sim_RunFor(500);
                EXPECT_EQ(simPanel_Text(), shown) << keys;
                sim_RunFor(200);
                EXPECT_TRUE(panel_Do("audio").text.ends_with("an alert\n")) << channel;
            };
        };
        sim_Fleet({{victim}, {colleague("")}, {colleague("3")}});
    }
}

TEST(Emergency, IsShownAsOneAlsoWhereStatusesHaveNoNames) {
    constexpr const char* CHANNEL = "g010005";
    const auto withoutNames = [](Personality& pages) {
        constexpr uint16_t CALLS = 1;
        pages.set(selectiveCall_showNames, CALLS, 0, 0);
    };
    const auto victim = [] {
        SimController port;
        startOn(port, CHANNEL);
        port.ask("f20", 5000);
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, CHANNEL);
        sim_RunFor(5000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / 12345 / Clear");
    };
    sim_Fleet({{victim}, {colleague, withoutNames}});
}

TEST(Emergency, IsStillShownToWhoeverHasBeenAway) {
    for (const auto& [channel, shown] : {std::pair{"g010005", "Emergency call / 12345 / Clear"},
                                         {"g040001", "Emergency call / 07D1 / Clear"},
                                         {"g020001", "Emergency call / Unit 2001 / Clear"}}) {
        const auto victim = [&] {
            SimController port;
            startOn(port, channel);
            port.ask("f20", 40'000);
            port.ask("f22");
        };
        const auto colleague = [&](bool hasSeenIt) {
            return [&, hasSeenIt] {
                SimController port;
                startOn(port, channel);
                sim_RunUntil(60'000);
                if (hasSeenIt) simPanel_Press("left");
                sim_RunUntil(120'000);
                EXPECT_EQ(simPanel_Text().starts_with(shown), !hasSeenIt) << simPanel_Text();
                simPanel_Press("left");  // once is enough
                EXPECT_FALSE(simPanel_Text().starts_with(shown)) << simPanel_Text();
            };
        };
        sim_Fleet({{victim}, {colleague(true)}, {colleague(false)}});
    }
}

TEST(Emergency, IsStillShownToWhoeverWasReadingOfAnotherOne) {
    const auto victim = [](uint32_t ms) {
        return [ms] {
            SimController port;
            startOn(port, "g040001");
            sim_RunUntil(ms);
            port.ask("f20", 3000);
            port.ask("f22", 1000);
        };
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g040001");
        sim_RunUntil(20'000);
        simPanel_Press("f4");
        sim_RunUntil(50'000);
        for (int i = 0; i < 2; i++) {
            EXPECT_TRUE(simPanel_Text().starts_with("Emergency call / 07D")) << simPanel_Text();
            simPanel_Press("left");
            sim_RunFor(1000);  // no key clears what has just got onto the display
        }
        EXPECT_EQ(simPanel_Text(), "MDC1200 / Field / Zones  Menu");
    };
    sim_Fleet({{colleague}, {victim(3500)}, {victim(25'000)}});
}

TEST(Emergency, IsStillShownThoughItsCallerHasMeanwhileCalledWithoutNeed) {
    for (const auto& [channel, call, keepsPopups] : {std::tuple{"g010005", "d012346-12345", 0},
                                                     {"g010005", "d012346-12345", 1},
                                                     {"g020001", "d72002", 0}}) {
        const auto victim = [&] {
            SimController port;
            startOn(port, channel);
            port.ask("f20", 4000);
            port.ask("f22", 100'000);
            port.ask(call, 2000);
            simDmr_Talk(109'500, 112'000);
            sim_RunUntil(115'000);
        };
        const auto colleague = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(260'000);
            EXPECT_TRUE(simPanel_Text().starts_with("Emergency call / ")) << simPanel_Text();
        };
        const auto keeps = [&](Personality& pages) {
            pages.set(conventionalHome_keepsPopups, 0, 0, keepsPopups);
        };
        sim_Fleet({{victim}, {colleague, keeps}});
    }
}

TEST(Emergency, IsStillShownToWhoeverSwitchesOffWhileItRings) {
    const auto victim = [] { SimController().ask("f20", 1000); };
    const auto colleague = [] {
        constexpr uint32_t RINGS_MS = 10'000;
        const bool isBackAgain = fleetUser_NowMs() > RINGS_MS;
        while (fleetUser_NowMs() < RINGS_MS) sim_RunFor(100);
        if (isBackAgain) {
            sim_RunFor(3000);
            EXPECT_TRUE(simPanel_Text().starts_with("Emergency call / ")) << simPanel_Text();
            return;
        }
        ASSERT_TRUE(simPanel_Text().ends_with("Answer")) << simPanel_Text();
        eachStart_GoOff("ignition off 1000");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, victim, simDmr_OnlyAlarms),
               {[=] { eachStart_Run(colleague); },
                [](Personality& pages) { pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT); }}});
}

// The battery may lose contact when the radio falls.
TEST(Emergency, IsCalledByAKeyThatIsDownWhenTheSupplyComesBack) {
    const auto victim = [] {
        constexpr uint32_t FALLS_MS = 5000;
        if (fleetUser_NowMs() < FALLS_MS) {
            sim_RunUntil(FALLS_MS);
            panel_Do("key emergency down");
            panel_Do("cut");
        }
        sim_RunFor(4000);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    };
    sim_Fleet({{[=] { eachStart_Run(victim); }}});
}

TEST(Emergency, NoLowBatteryGivesASilentOneAway) {
    const auto victim = [] {
        constexpr uint32_t RESTARTS_MS = 25'000, END_MS = 35'000;
        const bool goesOn = fleetUser_NowMs() > RESTARTS_MS;
        if (!goesOn) {
            sim_RunUntil(3000);
            ask(EMERGENCY_START_SILENT);
            panel_Do("supply 6500");
        }
        while (fleetUser_NowMs() < (goesOn ? END_MS : RESTARTS_MS)) {
            sim_RunFor(50);
            ASSERT_EQ(audioPage_Text(), "speaker closed\n") << fleetUser_NowMs();
        }
        if (!goesOn) panel_Do("cut");
        ask(EMERGENCY_CANCEL);
        EXPECT_TRUE(simPanel_WaitFor("Battery low")) << simPanel_Text();
    };
    sim_Fleet({{[=] { eachStart_Run(victim); }}});
}

TEST(Emergency, IsCalledOnceTheToolHasGoneThatTheRadioWasWith) {
    for (const char* button : {"key emergency", "line 33"}) {
        const std::string press = button;
        const bool isKey = press.starts_with("key");
        sim_MakeRadio();
        const auto isProgrammed = [&] {
            SimTerminal tool(0);
            sim_StartRadio('#');
            sim_RunFor(2000);
            tool.type("lp\r");
            EXPECT_EQ(simPanel_Text(), "Programming");
            panel_Do((press + (isKey ? " down" : " 1")).c_str());
            sim_RunFor(1500);
            panel_Do((press + (isKey ? " up" : " 0")).c_str());
            sim_RunFor(70'000);
        };
        EXPECT_EQ(sim_Boot(~0u, isProgrammed), SIM_RESTARTED);
        const auto isBack = [&] {
            sim_RestartRadio();
            sim_RunFor(4000);
            EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << press;
            ask(EMERGENCY_CANCEL);
            sim_RunFor(4000);
        };
        EXPECT_EQ(sim_Boot(~0u, isBack), SIM_FINISHED);
    }
}

// Until somebody has switched the radio off, or has cancelled it, also at a button that latches.
TEST(Emergency, OutlastsWhateverTakesPowerAwayForAMoment) {
    constexpr uint32_t CALLS_MS = 5000, CANCELS_MS = 10'000, LOSES_POWER_MS = 15'000;
    constexpr uint32_t IS_BACK_MS = 38'000, SUPPLY_FAILS_LATER_MS = 1500;
    constexpr uint32_t BATTERY_IS_TAKEN_MS = 8000;  // of a car that is parked
    struct Case {
        const char* interruption;
        bool isCancelled, goesOn, alsoLosesSupply = false;
        bool isParked = false;  // without ignition, as when a button has woken it
    };
    for (const Case& play :
         std::initializer_list<Case>{{"ignition off 3000", false, true},
                                     {"ignition off 12000", false, false},
                                     {"cut", false, true},
                                     {"cut", false, true, false, true},
                                     {"ignition off 3000", false, true, true},
                                     {"ignition off 12000", false, false, true},
                                     {"cut", true, false},
                                     {"ignition off 3000", true, false},
                                     {"ignition off 12000", true, false},
                                     {"ignition off 12000", true, false, true}}) {
        const auto victim = [=] {
            const bool isBack = fleetUser_NowMs() > LOSES_POWER_MS;
            if (!isBack) {
                while (fleetUser_NowMs() < CALLS_MS) sim_RunFor(100);
                panel_Do(play.isCancelled ? "line 33 1" : "key emergency down");
                while (fleetUser_NowMs() < CANCELS_MS) sim_RunFor(100);
                panel_Do("key emergency up");
                EXPECT_TRUE(sysman_IsInEmergency());
                if (play.isCancelled) simPanel_Hold("emergency", 1500);
                while (fleetUser_NowMs() < LOSES_POWER_MS) sim_RunFor(100);
                static SimEvent cut{.run = [](SimEvent*) { panel_Do("cut"); }};
                const uint32_t cutMs =
                    play.isCancelled ? BATTERY_IS_TAKEN_MS : SUPPLY_FAILS_LATER_MS;
                if (play.alsoLosesSupply)
                    simClock_At(&cut, simClock_Now() + osClock_MsToRaw(cutMs));
                if (play.isParked) panel_Do("ignition off");
                panel_Do(play.interruption);
            }
            sim_RunFor(4000);
            while (play.alsoLosesSupply && fleetUser_NowMs() < IS_BACK_MS) sim_RunFor(100);
            EXPECT_TRUE(isBack) << "it is still on";
            EXPECT_EQ(sysman_IsInEmergency(), play.goesOn)
                << play.interruption << (play.isCancelled ? ", cancelled" : "");
            if (!play.isCancelled) return;
            panel_Do("line 33 0");
            sim_RunFor(500);
            panel_Do("line 33 1");
            sim_RunFor(1500);
            EXPECT_TRUE(sysman_IsInEmergency()) << "the next press";
        };
        sim_Fleet({{[=] { eachStart_Run(victim); }}});
    }
}

TEST(Emergency, GoesOnBehindARestartAlsoIfNoCallCanBeMadeWhereItsScanTalks) {
    const auto victim = [] {
        scene_GoesOnCalling("Selective", 8000, [] {
            sim_RunUntil(2000);
            scene_StartScan(LIST_SCAN);
            sim_RunUntil(7000);
            ask(EMERGENCY_START);
        });
    };
    sim_Fleet({{victim, [](Personality& pages) {
                    pages.set(powerUp_channel, 0, 0, SELECTIVE);
                    with(Set{emergency_cycles, EMERGENCY_CYCLES_NONE})(pages);
                }}});
}

// There are his colleagues, and perhaps the only repeater in reach.
TEST(Emergency, GoesOnBehindARestartWhereItsScanHasCalled) {
    const std::tuple<SceneList, ParamScanListTalkOn, SceneChannel, const char*> cases[] = {
        {LIST_WATCH, SCAN_LIST_TALK_ON_LAST_ACTIVE, WITH_CTCSS, "CTCSS"},
        {LIST_WATCH, SCAN_LIST_TALK_ON_TALK_CHANNEL, WITH_CTCSS, "CTCSS"},
        {LIST_VOTING, SCAN_LIST_TALK_ON_LAST_ACTIVE, REGION_C, "Region C"}};
    for (const auto& [list, talkOn, channel, name] : cases) {
        SCOPED_TRACE(name);
        const auto scans = [=] {
            constexpr uint32_t FALLS_MS = 12'000;
            if (fleetUser_NowMs() < FALLS_MS) {
                sim_RunUntil(2000);
                scene_HearInScan(list, channel);
                for (const EmergencyRequestCode code :
                     {EMERGENCY_START, EMERGENCY_CANCEL, EMERGENCY_START}) {
                    ask(code);
                    sim_RunFor(2000);
                }
                sim_RunUntil(FALLS_MS);
                EXPECT_EQ(scene_Transmits(), name);
                panel_Do("cut");
            }
            sim_RunFor(2000);
            EXPECT_EQ(scene_Transmits(), name);
            ask(EMERGENCY_CANCEL);
            sim_RunFor(3000);
            EXPECT_TRUE(persScan_IsActive());
            EXPECT_EQ(pers_GetUserChannel(), ChannelEntry{REPEATER}) << "behind the scan";
        };
        sim_Fleet({{[=] { eachStart_Run(scans); },
                    [=](Personality& pages) {
                        pages.set(powerUp_channel, 0, 0, REPEATER);
                        pages.set(scanList_talkOn, list, 0, talkOn);
                    }}});
    }
}

TEST(Emergency, GivesTheRadioBackToItsScanAlsoIfItsUserHasGoneElsewhereMeanwhile) {
    constexpr uint32_t FALLS_MS = 10'000;
    for (const bool restarts : {false, true}) {
        SCOPED_TRACE(restarts);
        const auto victim = [=] {
            if (fleetUser_NowMs() < FALLS_MS) {
                sim_RunUntil(2000);
                scene_StartScan(LIST_WATCH);
                sim_RunFor(2000);
                ask(EMERGENCY_START);
                sim_RunFor(4000);
                choose(MDC1200);
                sim_RunUntil(FALLS_MS);
                EXPECT_EQ(pers_GetUserChannel(), MDC1200);
                if (restarts) panel_Do("cut");
            }
            sim_RunFor(2000);
            EXPECT_TRUE(pers_AreBothFlagsSet());
            ask(EMERGENCY_CANCEL);
            sim_RunFor(3000);
            EXPECT_TRUE(persScan_IsActive());
        };
        sim_Fleet({{[=] { eachStart_Run(victim); },
                    with(Set{emergency_mayChangeChannel, 1}, Set{emergency_ownChannel, 1},
                         Set{emergency_channel, SELECTIVE})}});
    }
}

TEST(Emergency, GoesOnBehindARestartWhereItsUserWasAlsoIfTheRadioElseBeginsElsewhere) {
    const auto victim = [] {
        scene_GoesOnCalling("DCS", 8000, [] {
            panel_Do("line 34 1");
            sim_RunUntil(2000);
            tuneTo(WITH_DCS);
            ask(EMERGENCY_START);
        });
    };
    const std::pair<const char*, Change> beginnings[] = {
        {"the channel for switch-on", with(Set{powerUp_last, 0})},
        {"a selector", with(Set{selectorCode_kind, SELECTOR_CODE_KIND_CHANNEL_ENTRY},
                            Set{selectorCode_value, REPEATER})},
        {"a latching switch",
         [](Personality& pages) {
             constexpr uint16_t LINE_OF_PIN_34 = 3;
             pages.set(ioLine_function, LINE_OF_PIN_34, 0, INPUT_FN_CHANNEL_RECALL);
             pages.set(ioLine_parameter1, LINE_OF_PIN_34, 0, REPEATER);
         }},
    };
    for (const auto& [decidedBy, change] : beginnings) {
        SCOPED_TRACE(decidedBy);
        sim_Fleet({{victim, change}});
    }
}

TEST(Emergency, BeginsAsTheRadioRestartsWhereItsUserIsAndNotWhereAScanHasCalledLongAgo) {
    constexpr uint32_t PARKS_MS = 15'000;
    const auto victim = [=] {
        if (fleetUser_NowMs() < PARKS_MS) {
            sim_RunUntil(2000);
            scene_HearInScan(LIST_WATCH, WITH_CTCSS);
            for (const EmergencyRequestCode code : {EMERGENCY_START, EMERGENCY_CANCEL}) {
                ask(code);
                sim_RunFor(2000);
            }
            tuneTo(WITH_DCS);
            sim_RunUntil(PARKS_MS);
            panel_Do("line 33 1");
            panel_Do("ignition off 700");
        }
        sim_RunFor(2000);
        EXPECT_EQ(scene_Transmits(), "DCS");
    };
    sim_Fleet({{[=] { eachStart_Run(victim); }}});
}

// Whoever talks around a repeater may have none in reach.
TEST(Emergency, GoesOnBehindARestartToWhoeverIsNear) {
    constexpr uint32_t FALLS_MS = 8000, CALLS_ANEW_MS = 60'000;
    constexpr double REPEATER_SENDS_HZ = 440'200'000, REPEATER_HEARS_HZ = 430'200'000;
    const auto talksAround = [=] {
        if (fleetUser_NowMs() < FALLS_MS) {
            sim_RunUntil(2000);
            pers_Post(FunctionRequest{.function = FUNCTION_TALK_AROUND, .action = FUNCTION_ON});
            sim_RunFor(1000);
            ask(EMERGENCY_START);
            sim_RunUntil(FALLS_MS);
            panel_Do("cut");
        }
        const bool isFirstStart = fleetUser_NowMs() < FALLS_MS + 500;
        const bool callsAnew = fleetUser_NowMs() > CALLS_ANEW_MS;
        sim_RunFor(isFirstStart ? 600 : 2000);
        if (isFirstStart) panel_Do("cut");  // its contact is still loose
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        EXPECT_NEAR(rfBlock_OnAir().transmitHz, callsAnew ? REPEATER_HEARS_HZ : REPEATER_SENDS_HZ,
                    100);
        if (callsAnew) return;
        static SimEvent press{.run = [](SimEvent*) { panel_Do("line 33 1"); }};
        simClock_At(&press, simClock_Now() + osClock_MsToRaw(CALLS_ANEW_MS));
        panel_Do("ignition off");
        sim_RunFor(5000);
    };
    sim_Fleet({{[=] { eachStart_Run(talksAround); },
                [](Personality& pages) { pages.set(powerUp_channel, 0, 0, REPEATER); }}});
}

// Its transmitter refuses the alarm just as that is to begin.
TEST(Emergency, GoesOnInARadioThatComesBackHotAsOthersTalk) {
    const auto victim = [] {
        constexpr uint32_t LOSES_POWER_MS = 18'620;
        if (fleetUser_NowMs() < LOSES_POWER_MS) {
            sim_RunUntil(5000);
            simPanel_Hold("emergency", 1500);
            sim_RunUntil(15'000);
            panel_Do("temp 90");
            sim_RunUntil(LOSES_POWER_MS);
            panel_Do("cut");
        }
        sim_RunFor(15'000);
        panel_Do("temp 25");
        sim_RunFor(3000);
        EXPECT_TRUE(sysman_IsInEmergency());
        simPanel_Hold("emergency", 1500);
        sim_RunFor(3000);
        EXPECT_FALSE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g020002");
        sim_RunUntil(16'500);
        buttons_Talk(true);
        sim_RunUntil(28'500);
        buttons_Talk(false);
        sim_RunUntil(45'000);
    };
    const SimSite repeater("repeater");
    const auto onRepeater = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SIM_DMR_REPEATER);
    };
    sim_Fleet({{[=] { eachStart_Run(victim); }, onRepeater}, {colleague, onRepeater}});
}

TEST(Emergency, IsNoMissedCallOnceItsSecondCallIsAnswered) {
    const auto victim = [&] {
        SimController port;
        startOn(port, "g010005");
        port.ask("f20", 25'000);
    };
    const auto colleague = [&] {
        SimController port;
        startOn(port, "g010005");
        sim_RunUntil(20'000);
        ASSERT_TRUE(simPanel_Text().ends_with("Answer")) << simPanel_Text();
        simPanel_Press("right");
        sim_RunUntil(28'000);
        EXPECT_EQ(simPanel_Text(), "Selective / Local / Zones  Menu");
    };
    sim_Fleet({{victim}, {colleague, [](Personality& pages) {
                              pages.set(profile_alwaysAnswer, SELECTIVE_PROFILE, 0, 1);
                          }}});
}

// Whatever tells the others of it makes way for what he says.
TEST(Emergency, TheFleetHearsWhoIsInTrouble) {
    constexpr struct {
        const char* channel;
        uint32_t talksAtMs;  // by his key, or else his microphone opens by itself
        uint32_t heardFromMs, heardUntilMs;
    } rows[] = {{"g040001", 8000, 8500, 11'000},
                {"g020001", 0, 6000, 13'000},
                {"g010005", 0, 16'000, 20'000}};
    const auto ringsUntilAnswered = [](Personality& pages) {
        pages.set(profile_alwaysAnswer, SELECTIVE_PROFILE, 0, 1);
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.channel);
        const auto victim = [&] {
            SimController port;
            startOn(port, row.channel);
            port.ask("f20");
            if (row.talksAtMs != 0) {
                sim_RunUntil(row.talksAtMs);
                buttons_Talk(true);
            }
            sim_RunUntil(row.heardUntilMs);
        };
        const auto colleague = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(row.heardFromMs);
            for (uint32_t ms = row.heardFromMs; ms < row.heardUntilMs - 500; ms += 500) {
                sim_RunUntil(ms);
                EXPECT_TRUE(panel_Do("audio").text.starts_with("speaker open"))
                    << ms << " " << panel_Do("audio").text;
            }
        };
        sim_Fleet(
            {{victim, with(Set{emergency_callPauseMs, 1000})}, {colleague, ringsUntilAnswered}});
    }
}

// Its pauses may be longer than those that a conversation outlasts.
TEST(Emergency, IsHeardToItsEndOnAChannelThatIsQuietUntilSomebodyCalls) {
    constexpr uint32_t CYCLES = 3, OPEN_MS = 10'000, END_MS = 90'000, STEP_MS = 500;
    constexpr struct {
        const char* channel;
        bool callsOneAlone;  // who doesn't press Answer
    } rows[] = {{"g010005", false}, {"g010005", true}, {"g020001", false}, {"g040001", false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.channel << " " << row.callsOneAlone);
        const auto quiet = [&](Personality& pages) {
            constexpr uint16_t HELP = 1;
            if (row.callsOneAlone) pages.set(storedCall_digitsB, HELP, 3, 4);
            if (row.callsOneAlone) pages.set(storedCall_digitsB, HELP, 4, 6);
            for (const uint16_t profile : {SELECTIVE_PROFILE, SIM_DMR_PROFILE, MDC1200_PROFILE}) {
                pages.set(profile_quietUntilCalled, profile, 0, 1);
                pages.set(profile_monitorSeconds, profile, 0, 5);
                pages.set(profile_monitorTimerRestarts, profile, 0, 0);
            }
            pages.set(emergency_callCount, 0, 0, 1);
        };
        const auto victim = [&] {
            SimController port;
            startOn(port, row.channel);
            port.ask("f20", END_MS);
        };
        const auto colleague = [&] {
            SimController port;
            startOn(port, row.channel);
            uint32_t heardMs = 0;
            for (uint32_t ms = 3000; ms < END_MS; ms += STEP_MS) {
                sim_RunUntil(ms);
                if (audioPage_Text().ends_with("MHz\n")) heardMs += STEP_MS;
            }
            EXPECT_GE(heardMs, CYCLES * OPEN_MS - 3 * STEP_MS);
        };
        sim_Fleet({{victim, quiet}, {colleague, quiet}});
    }
}

// There the speaker stays open for answers.
TEST(Emergency, WhoeverLeavesAQuietChannelBehindHisCallHearsNoStrangersOnTheNextOne) {
    const auto quiet = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
    };
    onRadio(quiet, [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_START);
        sim_RunFor(3000);
        ask(EMERGENCY_CANCEL);
        sim_RunFor(3000);
        tuneTo(WITH_CTCSS);
        scene_Carrier(WITH_CTCSS);
        sim_RunFor(1000);
        EXPECT_EQ(scene_Heard(), "nothing");
    });
}

// A colleague calls another one, who doesn't want to talk with him now. On many channels such a
// call also ends the conversations of all others.
TEST(Emergency, IsHeardOnAQuietChannelThoughColleaguesCallEachOther) {
    constexpr const char* CHANNEL = "g010005";
    constexpr uint32_t CALL_MS = 8000, REFUSAL_MS = 11'000, END_MS = 32'000, STEP_MS = 500;
    const auto quiet = [](Personality& pages) {
        constexpr uint16_t CALLS = 1;
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
        pages.set(profile_barAccessoryKey, SELECTIVE_PROFILE, 0, 1);  // but in a conversation
        pages.set(selectiveCall_othersReset, CALLS, 0, 1);
        pages.set(emergency_callCount, 0, 0, 1);
    };
    const auto victim = [] {
        SimController port;
        startOn(port, CHANNEL);
        port.ask("f20", END_MS);
    };
    const auto caller = [] {
        SimController port;
        startOn(port, CHANNEL);
        sim_RunUntil(CALL_MS);
        port.ask("d012347-12346", END_MS - CALL_MS);
    };
    const auto colleague = [](bool isCalled) {
        return [isCalled] {
            SimController port;
            startOn(port, CHANNEL);
            sim_RunUntil(REFUSAL_MS);
            EXPECT_EQ(simPanel_Text().ends_with("Answer"), isCalled) << simPanel_Text();
            if (isCalled) simPanel_Press("left");
            uint32_t heardMs = 0;
            for (uint32_t ms = REFUSAL_MS + 1000; ms < END_MS; ms += STEP_MS) {
                sim_RunUntil(ms);
                if (audioPage_Text().ends_with("MHz\n")) heardMs += STEP_MS;
            }
            EXPECT_GT(heardMs, 8000u) << isCalled;
            if (isCalled) return;
            buttons_Talk(true);
            EXPECT_TRUE(sim_TransmitsWithin(500)) << "he may answer";
        };
    };
    sim_Fleet(
        {{victim, quiet}, {caller, quiet}, {colleague(true), quiet}, {colleague(false), quiet}});
}

// They have just heard him, and don't call him first.
TEST(Emergency, ItsUserHearsThoseWhoAnswerOnceItIsOverOnAQuietChannelToo) {
    const auto quiet = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, MDC1200_PROFILE, 0, 1);
        pages.set(profile_monitorSeconds, MDC1200_PROFILE, 0, 5);
        scene_SetMembers(pages, LIST_WATCH, {MDC1200, REPEATER});
    };
    for (const bool scans : {false, true}) {
        SCOPED_TRACE(scans);
        onRadio(quiet, [scans] {
            SimController().ask(scans ? "g010001" : "g040001", 1000);
            if (scans) scene_StartScan(LIST_WATCH);
            scene_Carrier(MDC1200);
            sim_RunFor(1000);
            scene_Silence(MDC1200);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(5000);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(20'000);
            scene_Carrier(MDC1200);
            sim_RunFor(500);
            EXPECT_TRUE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
        });
    }
}

TEST(Emergency, AmidAScanItMayBeTakenBackBeforeItHasAChannel) {
    onRadio({}, [] {
        scene_StartScan(LIST_WATCH);
        sim_RunFor(1000);
        sim_NewErrors();
        ask(EMERGENCY_TOGGLE);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(10'000);
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Emergency, ItsUserHearsThoseWhoAnswerOnAQuietDmrChannel) {
    constexpr uint32_t ANSWERS_MS = 18'000;  // behind the first microphone
    const auto quiet = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, SIM_DMR_PROFILE, 0, 1);
    };
    const auto victim = [] {
        SimController port;
        startOn(port, "g020001");
        port.ask("f20", 1000);
        sim_RunUntil(ANSWERS_MS + 2000);
        EXPECT_TRUE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(ANSWERS_MS);
        panel_Do("talk on");
        sim_RunFor(4000);
    };
    sim_Fleet({{victim, quiet}, {colleague, quiet}});
}

TEST(Emergency, StrangersOnAQuietChannelAreNotHeardForGoodBehindIt) {
    constexpr struct {
        uint32_t monitorSeconds, overs, pauseMs;
        bool wasElsewhere;  // it had a channel of its own
    } rows[] = {{5, 30, 20'000, false}, {0, 1, 70'000, false}, {5, 0, 0, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.monitorSeconds << " " << row.wasElsewhere);
        const auto quiet = [&](Personality& pages) {
            pages.set(profile_quietUntilCalled, MDC1200_PROFILE, 0, 1);
            pages.set(profile_monitorSeconds, MDC1200_PROFILE, 0, row.monitorSeconds);
            pages.set(profile_monitorTimerRestarts, MDC1200_PROFILE, 0, 0);
            pages.set(emergency_ownChannel, 0, 0, row.wasElsewhere);
            pages.set(emergency_channel, 0, 0, SIMPLEX);
        };
        onRadio(quiet, [&] {
            SimController().ask("g040001", 1000);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(5000);
            ask(EMERGENCY_TOGGLE);
            sim_RunFor(5000);
            for (uint32_t over = 0; over < row.overs; over++) {
                scene_Carrier(MDC1200);
                sim_RunFor(5000);
                scene_Silence(MDC1200);
                sim_RunFor(row.pauseMs);
            }
            scene_Carrier(MDC1200);
            sim_RunFor(500);
            EXPECT_FALSE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
        });
    }
}

TEST(Emergency, OpensNoOtherChannelBehindAQuietOneOfItsOwn) {
    const auto change = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
        with(Set{emergency_ownChannel, 1}, Set{emergency_channel, SELECTIVE})(pages);
    };
    onRadio(change, [] {
        SimController().ask("g010003", 1000);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(5000);
        ask(EMERGENCY_TOGGLE);
        sim_RunFor(5000);
        scene_Carrier(WITH_CTCSS);  // strangers
        sim_RunFor(500);
        EXPECT_FALSE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
    });
}

// There the channel's tone (CTCSS) opens for him.
TEST(Emergency, LetsNobodyHearStrangersWhereTheChannelIsNotQuiet) {
    constexpr const char* CHANNEL = "g010005";
    bool callsOneAlone = true;
    const auto withTone = [&](Personality& pages) {
        constexpr uint16_t HELP = 1;
        if (callsOneAlone) pages.set(storedCall_digitsB, HELP, 3, 4);
        if (callsOneAlone) pages.set(storedCall_digitsB, HELP, 4, 6);
        pages.set(profile_monitorSeconds, SELECTIVE_PROFILE, 0, 5);
        for (const ParamField field : {channel_receiveToneKind, channel_transmitToneKind,
                                       channel_receiveTone, channel_transmitTone})
            pages.set(field, SELECTIVE, 0, 1);
    };
    const auto victim = [&] {
        SimController port;
        startOn(port, CHANNEL);
        port.ask("f20", 5000);
        port.ask("f22");
    };
    const auto colleague = [&] {
        SimController port;
        startOn(port, CHANNEL);
        sim_RunUntil(20'000);
        EXPECT_EQ(simPanel_Text().ends_with("Answer"), callsOneAlone) << simPanel_Text();
        scene_Carrier(SELECTIVE);
        sim_RunFor(1000);
        EXPECT_FALSE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
    };
    sim_Fleet({{victim, withTone}, {colleague, withTone}});
    callsOneAlone = false;
    sim_Fleet({{victim, withTone}, {colleague, withTone}});
}

TEST(Emergency, WithoutMicrophoneAwaitsAnAnswerForAMinute) {
    const auto change =
        with(Set{emergency_ownChannel, 1}, Set{emergency_channel, SIM_DMR_DIRECT},
             Set{emergency_cycles, EMERGENCY_CYCLES_NONE}, Set{emergency_cycleCount, 0});
    const auto victim = [] {
        SimController port;
        startOn(port, "g010001");
        port.ask("f20", 55'000);
        EXPECT_TRUE(pers_AreBothFlagsSet());
        sim_RunFor(30'000);
        EXPECT_FALSE(pers_AreBothFlagsSet());
    };
    const auto colleague = [] {  // whose radio acknowledges the alarm at once
        SimController port;
        startOn(port, "g020001");
        sim_RunFor(10'000);
    };
    sim_Fleet({{victim, change}, {colleague}});
}

// The alarm's tone gives way to a talker who says who he is. His call and its position have the
// modem.
TEST(Emergency, WhoTalksAtOnceBehindAnMdc1200AlarmIsHeard) {
    constexpr uint32_t CALLS_MS = 8000;
    constexpr struct {
        bool sendsPosition, alwaysSaysWhoHeIs;
        uint32_t pauseMs;
    } rows[] = {{true, true, 0}, {true, true, 700}, {true, false, 700}, {false, false, 200}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.sendsPosition << row.alwaysSaysWhoHeIs);
        const auto change = [&](Personality& pages) {
            pages.set(profile_identityBeforeSpeech, MDC1200_PROFILE, 0, row.alwaysSaysWhoHeIs);
            pages.set(reportTriggers_emergency, 0, 0, row.sendsPosition);
            pages.set(profile_locationChannel, MDC1200_PROFILE, 0, 1);
            pages.set(profile_locationParameter, MDC1200_PROFILE, 0, 1);
            pages.set(profile_reportTriggers, MDC1200_PROFILE, 0, 0);
            pages.set(channel_reportTo, MDC1200, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
        };
        const auto victim = [&] {
            SimController port;
            startOn(port, "g040001");
            panel_Do("gnss fix 47.5 8.25");
            sim_RunUntil(CALLS_MS);
            port.send("f20");
            sim_RunUntil(CALLS_MS + row.pauseMs);
            buttons_Talk(true);
            sim_RunFor(5000);
        };
        const auto colleague = [] {
            SimController port;
            startOn(port, "g040001");
            sim_RunUntil(CALLS_MS + 3000);
            EXPECT_TRUE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text();
        };
        sim_Fleet({{victim, change}, {colleague, change}});
    }
}

// Else his colleagues' alarm tone would go on over what he says right behind his call.
TEST(Emergency, SaysWhoTalksAlsoOnAChannelOfItsOwn) {
    const auto onOwnChannel = with(Set{emergency_ownChannel, 1}, Set{emergency_channel, MDC1200});
    const auto victim = [] {
        SimController port;
        startOn(port, "g010001");
        port.ask("f20", 3000);
        buttons_Talk(true);
        sim_RunFor(3000);
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g040001");
        sim_RunFor(5000);
        const std::string told = port.heard();
        EXPECT_TRUE(told.ends_with("r2E607D1")) << told;
    };
    sim_Fleet({{victim, onOwnChannel}, {colleague}});
}

TEST(Emergency, IsCalledAgainSoonWhereOthersHaveTalkedMeanwhile) {
    constexpr struct {
        const char* channel;
        uint32_t keyUntilMs;  // 0: on DMR the radio itself repeats the call until they have ended
        uint32_t endMs;
        uint32_t pauseMs = 10'000;     // between the calls
    } rows[] = {{"g010005", 0, 9000},  // the call takes two seconds
                {"g010005", 0, 7000},     {"g040001", 0, 9000},    {"g020001", 7500, 9000},
                {"g020001", 7500, 7600},  {"g020001", 9100, 9000}, {"g020002", 7500, 9000},
                {"g040001", 0, 13'000, 0}};
    const SimSite repeater("repeater");
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.channel << " " << row.endMs);
        const auto victim = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(6000);
            port.send("f20");
            if (row.keyUntilMs != 0) simDmr_Talk(6200, row.keyUntilMs);
            sim_RunUntil(15'000);
        };
        const auto talks = [&] {
            SimController port;
            startOn(port, row.channel);
            simDmr_Talk(4000, row.endMs);
        };
        const auto listens = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(14'000);
            EXPECT_TRUE(simPanel_WaitFor("Emergency", 2000)) << simPanel_Text();
        };
        sim_Fleet({{victim, with(Set{emergency_callPauseMs, row.pauseMs})}, {talks}, {listens}});
    }
}

TEST(Emergency, IsNoticedInAPauseOfALivelyConversation) {
    constexpr uint32_t OVER_MS = 4000, PAUSE_MS = 1200;
    for (const char* channel : {"g040001", "g020001"}) {
        SCOPED_TRACE(channel);
        const auto victim = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(10'300);
            port.ask("f20", 8000);
        };
        const auto talksFrom = [&](uint32_t beginMs) {
            return [&, beginMs] {
                SimController port;
                startOn(port, channel);
                for (uint32_t ms = beginMs; ms < 30'000; ms += 2 * (OVER_MS + PAUSE_MS))
                    simDmr_Talk(ms, ms + OVER_MS);
            };
        };
        const auto listens = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(16'000);
            EXPECT_TRUE(simPanel_WaitFor("Emergency", 2000)) << simPanel_Text();
        };
        sim_Fleet({{victim}, {talksFrom(4000)}, {talksFrom(4000 + OVER_MS + PAUSE_MS)}, {listens}});
    }
}

TEST(Emergency, IsNotRepeatedBehindEachAnswer) {
    constexpr uint32_t OVER_MS = 2500, PAUSE_MS = 300, END_MS = 42'000;
    constexpr struct {
        const char *channel, *call;
        uint32_t talksAtMs;
    } rows[] = {{"g010005", "r0211009", 9000},
                {"g010005", "r0211009", 6400},  // while the call goes out
                {"g040001", "r60110FF07", 9000},
                {"g040001", "r60110FF07", 6400}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.channel << " " << row.talksAtMs);
        const auto talksFrom = [&](uint32_t beginMs, const char* command) {
            return [&, beginMs, command] {
                SimController port;
                startOn(port, row.channel);
                sim_RunUntil(6000);
                port.send(command);
                for (uint32_t ms = beginMs; ms < END_MS; ms += 2 * (OVER_MS + PAUSE_MS))
                    simDmr_Talk(ms, ms + OVER_MS);
            };
        };
        const auto listens = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(END_MS);
            const std::string heard = port.heard();
            unsigned calls = 0;
            for (size_t at = 0; (at = heard.find(row.call, at)) != std::string::npos; at++) calls++;
            EXPECT_GE(calls, 1) << heard;
            EXPECT_LE(calls, 3) << heard;
        };
        sim_Fleet({{talksFrom(row.talksAtMs, "f20")},
                   {talksFrom(row.talksAtMs + OVER_MS + PAUSE_MS, "g3")},
                   {listens}});
    }
}

// Both have met with the same accident, and each hears what the colleagues hear of the other one.
TEST(Emergency, TwoAtTheSameMomentAreBothHeard) {
    const auto victim = [](const char* other) {
        return [other] {
            sim_StartRadio();
            sim_RunUntil(2000);
            SimController port;
            port.ask("g010005", 1000);
            port.send("f20");
            std::string alarms;
            uint32_t heardMs = 0;
            while (osClock_Milliseconds() < 100'000) {
                sim_RunFor(80);
                if (scene_Heard() != "nothing") heardMs += 100;
                alarms += port.heard();
            }
            EXPECT_NE(alarms.find(other), std::string::npos);
            EXPECT_GT(heardMs, 15'000u);
        };
    };
    for (uint64_t seed = 0; seed < 2; seed++) {
        sim_Fleet({{victim("r021100912346")}, {victim("r021100912345")}}, seed);
    }
}

// Whoever has talked lets both others talk before he does so again.
TEST(Emergency, ThreeTakeTurnsWithTheMicrophone) {
    constexpr uint32_t TURN_MS = 5000;  // a call is shorter
    const auto victim = [](uint32_t atMs) {
        return [atMs] {
            SimController port;
            startOn(port, "g010005");
            sim_RunUntil(atMs);
            port.send("f20");
            uint32_t talksMs = 0, hearsMs = 0, ownTurns = 0, othersTurns = 0;
            while (osClock_Milliseconds() < 130'000 && ownTurns < 2) {
                sim_RunFor(100);
                talksMs = rfBlock_OnAir().keyed ? talksMs + 100 : 0;
                hearsMs = scene_Heard() != "nothing" ? hearsMs + 100 : 0;
                ownTurns += talksMs == TURN_MS;
                othersTurns += hearsMs == TURN_MS && ownTurns == 1;
            }
            EXPECT_EQ(ownTurns, 2);
            EXPECT_GE(othersTurns, 2);
            sim_RunUntil(130'000);
        };
    };
    sim_Fleet({{victim(6000)}, {victim(6900)}, {victim(7700)}});
}

// A colleague talks for longer than anybody waits, so their microphones open over him.
TEST(Emergency, TwoWhoCallForHelpAmidALongOverDontBeginTogether) {
    constexpr uint32_t APART_MS = 1000, END_MS = 40'000;
    const FleetMemory<uint64_t> begunMs(2);
    const auto victim = [&](unsigned who) {
        return [&, who] {
            sim_StartRadio();
            sim_RunUntil(9000 + who * APART_MS);
            ask(EMERGENCY_START);
            while (!rfBlock_OnAir().keyed) sim_RunFor(20);
            begunMs.records[who] = osClock_Milliseconds();
            sim_RunUntil(END_MS);
        };
    };
    const auto colleague = [] {
        sim_StartRadio();
        sim_RunUntil(5000);
        buttons_Talk(true);
        sim_RunUntil(END_MS);
    };
    sim_Fleet({{victim(0)}, {victim(1)}, {colleague}});
    EXPECT_GT(begunMs.records[1], begunMs.records[0] + APART_MS / 2);
}

// Somebody's talk key is stuck, or what disturbs this radio is far from all others.
TEST(Emergency, ItsMicrophoneOpensAtOnceWhereACarrierNeverEnds) {
    onRadio(nullptr, [] {
        scene_Carrier(SIMPLEX);
        sim_RunFor(15'000);
        ask(EMERGENCY_START);
        sim_RunFor(2000);
        EXPECT_EQ(scene_Transmits(), "Simplex");
    });
}

namespace {

std::function<void()> callsForHelpAt(uint32_t ms, const char* channel) {
    return [ms, channel] {
        SimController port;
        startOn(port, channel);
        sim_RunUntil(ms);
        port.ask("f20", 8000);
    };
}

}  // namespace

TEST(Emergency, WhoHoldsHisTalkKeyWhenHeCallsForHelpIsHeardBehindTheCall) {
    constexpr struct {
        uint32_t pressMs;
        const char* channel;
        const char* call;
    } rows[] = {{5000, "g010005", "r021100912345"}, {6020, "g010005", "r021100912345"},
                {6050, "g010005", "r021100912345"}, {6200, "g010005", "r021100912345"},
                {7000, "g010005", "r021100912345"}, {5000, "g040001", "r60110FF07D1"},
                {6200, "g040001", "r60110FF07D1"}};
    for (const auto& [pressMs, channel, call] : rows) {
        SCOPED_TRACE(std::string(channel) + " " + std::to_string(pressMs));
        const auto calls = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(std::min(pressMs, 6000u));
            if (pressMs < 6000) buttons_Talk(true);
            sim_RunUntil(6000);
            port.send("f20");
            sim_RunUntil(pressMs);
            buttons_Talk(true);
            sim_RunUntil(13'000);
        };
        const auto hears = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(8500);
            EXPECT_NE(port.heard().find(call), std::string::npos);
            sim_RunUntil(11'000);
            EXPECT_NE(scene_Heard(), "nothing");
            sim_RunUntil(13'000);
        };
        sim_Fleet({{calls}, {hears}});
    }
}

// Whoever ends first hears the rest of the other's call, and lets him call again first. Those who
// press at the same moment begin apart by chance: nearly always, and with this seed.
TEST(Emergency, TwoWhoseCallsMeetAreBothReceivedSoon) {
    constexpr struct {
        const char* channel;
        uint32_t apartMs;
        const char* calls[2];
        uint32_t withinMs;
    } rows[] = {{"g010005", 0, {"r021100912345", "r021100912346"}, 7000},
                {"g010005", 70, {"r021100912345", "r021100912346"}, 7000},
                {"g010005", 1200, {"r021100912345", "r021100912346"}, 7000},
                {"g040001", 70, {"r60110FF07D1", "r60110FF07D2"}, 2500},
                {"g040001", 200, {"r60110FF07D1", "r60110FF07D2"}, 2500}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.channel << " " << row.apartMs);
        const auto listens = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(6000 + row.withinMs);
            const std::string heard = port.heard();
            for (const char* call : row.calls)
                EXPECT_NE(heard.find(call), std::string::npos) << heard;
        };
        sim_Fleet({{callsForHelpAt(6000, row.channel)},
                   {callsForHelpAt(6000 + row.apartMs, row.channel)},
                   {listens}},
                  1);
    }
}

// Nobody opens his microphone before the others have got through, too.
TEST(Emergency, ThoseWhoseDmrAlarmsMeetAreAllAcknowledgedAtOnce) {
    constexpr struct {
        const char* channel;
        uint32_t apartMs, thirdMs;  // 0: there are only two
    } rows[] = {{"g020001", 1},        {"g020001", 50},       {"g020001", 800},
                {"g020002", 50},       {"g020002", 200},      {"g020001", 100, 600},
                {"g020001", 890, 900}, {"g020002", 130, 300}, {"g020002", 210, 240}};
    const SimSite repeater("repeater");
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.channel << " " << row.apartMs << " " << row.thirdMs);
        const auto listens = [&] {
            SimController port;
            startOn(port, row.channel);
            sim_RunUntil(10'000);
        };
        std::vector<FleetRadio> radios{{callsForHelpAt(6000, row.channel)},
                                       {callsForHelpAt(6000 + row.apartMs, row.channel)}};
        if (row.thirdMs != 0) radios.push_back({callsForHelpAt(6000 + row.thirdMs, row.channel)});
        const size_t inNeed = radios.size();
        radios.insert(radios.end(), {{listens}, {listens}});
        const std::string air = sim_Fleet(radios);
        constexpr const char* acks[] = {"A010A7000007D1", "A010A7000007D2", "A010A7000007D3"};
        for (size_t i = 0; i < inNeed; i++) EXPECT_NE(simDmr_Count(air, acks[i]), 0u) << i;
    }
    EXPECT_FALSE(repeater.hasPrinted("collision  00 00 80")) << "both talk at once";
}

// Meanwhile the repeater repeats neither, and another one in need waits all the same.
TEST(Emergency, IsHeardAgainBehindAColleagueWhoHasTalkedIntoItsMicrophone) {
    const SimSite repeater("repeater");
    const auto answers = [] {
        SimController port;
        startOn(port, "g020002");
        sim_RunUntil(10'000);
        buttons_Talk(true);
        sim_RunUntil(12'500);
        buttons_Talk(false);
        sim_RunUntil(13'500);
        EXPECT_NE(scene_Heard(), "nothing");
    };
    sim_Fleet({{callsForHelpAt(6000, "g020002")}, {callsForHelpAt(6100, "g020002")}, {answers}});
}

// Whoever answers at once talks before that microphone opens.
TEST(Emergency, TheFirstAnswerToADmrAlarmIsHeardAndThenItsMicrophone) {
    const SimSite repeater("repeater");
    for (const char* channel : {"g020001", "g020002"}) {
        SCOPED_TRACE(channel);
        const auto victim = [&] {
            SimController port;
            startOn(port, channel);
            sim_RunUntil(6000);
            port.send("f20");
            sim_RunUntil(9000);
            EXPECT_NE(scene_Heard(), "nothing");
            sim_RunUntil(12'000);
        };
        const auto answers = [&] {
            SimController port;
            startOn(port, channel);
            simDmr_Talk(7500, 10'000);
            sim_RunUntil(11'500);
            EXPECT_NE(scene_Heard(), "nothing");
            sim_RunUntil(12'000);
        };
        sim_Fleet({{victim}, {answers}});
    }
}

namespace {

void whenAColleagueDoes(const char* panelCommand, void (*see)()) {
    const auto colleague = [=] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(10'000);
        panel_Do(panelCommand);
        sim_RunFor(1500);
        see();
    };
    sim_Fleet({{callsForHelpAt(6000, "g020001")}, {colleague}});
}

}  // namespace

// On the other channel he would neither hear nor answer.
TEST(Emergency, KeepsAColleagueWhoKnocksAgainstHisSelector) {
    whenAColleagueDoes("selector 2", [] {
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        EXPECT_NE(scene_Heard(), "nothing");
    });
}

// His answers went out there, while the display went on with the call for help.
TEST(Emergency, LeavesTheDisplayOfAColleagueWhoHasGoneToAnotherChannelByAButton) {
    whenAColleagueDoes("line 34 1", [] {
        EXPECT_EQ(simPanel_Text(), "DMR repeater / Digital / Zones  Menu");
        // A location zone may have led him away before he had looked.
        sim_RunFor(61'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / Clear  Call log");
    });
}

TEST(Emergency, NamesWhoeverTalksAmidItToAColleagueWhoHasAnsweredByAKey) {
    const auto victim = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(6000);
        port.send("f20");
        simDmr_Talk(21'000, 23'000);
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(8500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        panel_Do("key right");
        sim_RunFor(500);
        EXPECT_NE(scene_Heard(), "nothing") << "a tone covers what is said";
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End");
        sim_RunUntil(19'500);
        EXPECT_EQ(simPanel_Text(), "Unit 2003 / Unit 2001 / End");
        sim_RunUntil(22'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End");
    };
    const auto other = [] {
        SimController port;
        startOn(port, "g020001");
        simDmr_Talk(18'500, 20'000);
        sim_RunUntil(22'000);
    };
    sim_Fleet({{victim}, {colleague}, {other}});
}

// On a direct channel nobody else can have covered his words.
TEST(Emergency, OthersInNeedAreHeardSoonWhereTheOneWhoTalksIsLostOnADirectChannel) {
    constexpr uint32_t IS_LOST_MS = 12'000, HEARD_MS = 15'500;
    const auto callsAt = [](uint32_t ms, bool isLost) {
        return [=] {
            SimController port;
            startOn(port, "g020001");
            sim_RunUntil(ms);
            port.send("f20");
            sim_RunUntil(IS_LOST_MS);
            if (isLost) panel_Do("away on");
            sim_RunUntil(HEARD_MS);
        };
    };
    const auto listens = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(HEARD_MS);
        EXPECT_NE(scene_Heard(), "nothing");
    };
    sim_Fleet({{callsAt(6000, true)}, {callsAt(6100, false)}, {listens}});
}

// His repeater is out of reach, and the radio is in the middle of asking for it.
TEST(Emergency, IsSeenSoonOnTheChannelThatItsCallerGoesTo) {
    constexpr uint32_t CALLS_MS = 4000, SOON_MS = 2500;
    for (const uint32_t goesMs : {8700, 10'500}) {
        SCOPED_TRACE(goesMs);
        const auto victim = [goesMs] {
            SimController port;
            sim_RunUntil(CALLS_MS);
            port.send("f20");
            sim_RunUntil(goesMs);
            port.ask("g020001", SOON_MS);
        };
        const auto colleague = [goesMs] {
            sim_RunUntil(goesMs);
            EXPECT_TRUE(simPanel_WaitFor("Emergency", SOON_MS)) << simPanel_Text();
        };
        const auto mayChange = [](Personality& pages) {
            pages.set(emergency_mayChangeChannel, 0, 0, 1);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, victim, mayChange),
                   simDmr_Radio(SIM_DMR_DIRECT, colleague)});
    }
}

// The radios hear nothing of them, and their repeater sends on the same frequencies.
TEST(Emergency, IsSeenSoonBehindStrangersWithAnotherColourCode) {
    constexpr uint32_t THEIR_COLOUR_CODE = 2, CALLS_MS = 7000, OVER_MS = 15'000, LATE_MS = 3500;
    const SimSite repeater("repeater"), theirRepeater("repeater");
    theirRepeater.type("colour " + std::to_string(THEIR_COLOUR_CODE));
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const auto victim = [] {
            SimController port;
            sim_RunUntil(CALLS_MS);
            port.send("f20");
            sim_RunUntil(OVER_MS + LATE_MS);
        };
        const auto colleague = [] {
            sim_RunUntil(OVER_MS);
            EXPECT_TRUE(simPanel_WaitFor("Emergency", LATE_MS)) << simPanel_Text();
        };
        const auto stranger = [] { simDmr_Talk(6000, OVER_MS); };
        const auto elsewhere = [=](Personality& pages) {
            pages.set(channel_colourCode, channel, 0, THEIR_COLOUR_CODE);
        };
        sim_Fleet({simDmr_Radio(channel, victim), simDmr_Radio(channel, colleague),
                   simDmr_Radio(channel, stranger, elsewhere)});
    }
}

namespace {

void runAmidOthersData(uint32_t untilMs) {
    while (osClock_Milliseconds() < untilMs) {
        osMsg_PostCall(TASK_ID_CP, [] { dmrConv_SetActivity(DMR_ACTIVITY_OTHERS, DMR_KIND_DATA); });
        sim_RunFor(100);
    }
}

}  // namespace

TEST(Emergency, IsHeardSoonThoughOthersKeepTheDmrChannelWithData) {
    const auto victim = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(6000);
        port.send("f20");
        runAmidOthersData(15'000);
        EXPECT_TRUE(sim_TransmitsWithin(500));
    };
    const auto listens = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(15'000);
    };
    sim_Fleet({{victim}, {listens}});
}

// His own microphone would open as soon as he lets go.
TEST(Emergency, WhoHasPressedPttLetsAnotherOneInNeedFinish) {
    const auto first = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(6000);
        buttons_Talk(true);
        port.send("f20");
        sim_RunUntil(10'000);
        buttons_Talk(false);
        sim_RunUntil(11'000);
        EXPECT_FALSE(sim_TransmitsWithin(1000));
    };
    const auto second = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(6300);
        port.send("f20");
        sim_RunUntil(8200);
        buttons_Talk(true);
        sim_RunUntil(12'000);
        buttons_Talk(false);
    };
    const auto colleague = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(12'000);
    };
    sim_Fleet({{first}, {second}, {colleague}});
}

TEST(Emergency, IsntAnsweredByWhatTheOneBeforeItWasAnswered) {
    const auto victim = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(6000);
        port.send("f20");
        runAmidOthersData(8000);
        port.send("f22");
        runAmidOthersData(9500);
        port.send("f20");
        sim_RunUntil(12'000);
        EXPECT_EQ(port.heard().find("2002"), std::string::npos);
    };
    const auto leaves = [] {
        SimController port;
        startOn(port, "g020001");
        sim_RunUntil(8000);
        port.ask("g010001");
        sim_RunUntil(12'000);
    };
    sim_Fleet({{victim}, {leaves}});
}

// Who called has heard nothing of it.
TEST(Emergency, IsntAnsweredByACallThatBeganAmidIt) {
    const auto calls = [] {
        SimController port;
        startOn(port, "g010005");
        sim_RunUntil(7600);
        port.ask("d012346-12345");
        sim_RunUntil(13'000);
        EXPECT_NE(port.heard().find("r0211"), std::string::npos);
    };
    const auto victim = [] {
        SimController port;
        startOn(port, "g010005");
        sim_RunUntil(6000);
        port.send("f20");
        sim_RunUntil(13'000);
    };
    sim_Fleet({{calls}, {victim}});
}

// Its carrier is there as soon as that of somebody who talks over the call.
TEST(Emergency, IsAnsweredByARadioThatRepliesByItself) {
    constexpr uint16_t HELP = 1, REPLY = 2;
    const auto callsOne = [](Personality& pages, uint16_t call, uint8_t unit, uint8_t own) {
        for (uint8_t i = 0; i < 5; i++) {
            pages.set(storedCall_digitsB, call, i, i < 4 ? i + 1 : unit);
            pages.set(storedCall_digitsC, call, i, i < 4 ? i + 1 : own);
        }
        pages.set(storedCall_gapB, call, 0, 1);
    };
    const auto victim = [] {
        SimController port;
        startOn(port, "g010005");
        sim_OverhearPers(overhear);
        sim_RunUntil(6000);
        port.send("f20");
        sim_RunUntil(11'000);
        EXPECT_EQ(told(), "begun cycle ");
    };
    const auto replies = [] {
        SimController port;
        startOn(port, "g010005");
        sim_RunUntil(11'000);
    };
    sim_Fleet({{victim, [&](Personality& pages) { callsOne(pages, HELP, 6, 5); }},
               {replies, [&](Personality& pages) {
                    callsOne(pages, REPLY, 5, 6);
                    pages.set(channel_replyCall, SELECTIVE, 0, REPLY);
                    pages.set(profile_repliesOn, SELECTIVE_PROFILE, 0,
                              PROFILE_REPLIES_ON_WITH_CALL);
                }}});
}

TEST(Emergency, IsAnsweredByAnMdc1200ConsoleAtOnce) {
    const auto victim = [] {
        SimController port;
        startOn(port, "g040001");
        sim_OverhearPers(overhear);
        sim_RunUntil(6000);
        port.send("f20");
        sim_RunUntil(9000);
        EXPECT_EQ(told(), "begun answered cycle ");
    };
    const auto console = [] {
        constexpr uint16_t EMERGENCY_ANSWER = 0x2000, CALLER = 2001;
        SimController port;
        startOn(port, "g040001");
        sim_RunUntil(6500);
        EXPECT_NE(port.heard().find("r60110FF07D1"), std::string::npos);
        mdc_RequestBurst({MDC_WITH_HEADER, CALLER, EMERGENCY_ANSWER});
        sim_RunUntil(9000);
    };
    sim_Fleet({{victim}, {console}});
}

TEST(Emergency, IsntRepeatedBecauseARepeatersCarrierStaysBehindIt) {
    constexpr uint32_t RECEIVE_HZ = 441'500'000, TRANSMIT_HZ = 431'500'000;
    const auto onRepeater = [](Personality& pages) {
        pages.set(channel_transmitHz, SELECTIVE, 0, TRANSMIT_HZ);
    };
    onRadio(onRepeater, [] {
        tuneTo(SELECTIVE);
        ask(EMERGENCY_START);
        sim_RunFor(1000);
        air_PutTestCarrier(RECEIVE_HZ, -700, 0);
        sim_RunFor(3000);
        air_PutTestCarrier(0, 0, 0);
        EXPECT_EQ(sentIn(5), "");
    });
}

// Each waits for the end of the other's call, and doesn't take it for speech over his own.
TEST(Emergency, TwoBehindOneOverLeaveTheChannelToThoseWhoAnswer) {
    const auto victim = [](uint32_t atMs) {
        return [atMs] {
            SimController port;
            startOn(port, "g010005");
            sim_RunUntil(atMs);
            port.ask("f20", 30'000 - atMs);
        };
    };
    const auto talks = [] {
        SimController port;
        startOn(port, "g010005");
        simDmr_Talk(4000, 9000);
        sim_RunUntil(30'000);
        const std::string heard = port.heard();
        for (const char* call : {"r021100912345", "r021100912346"}) {
            unsigned calls = 0;
            for (size_t at = 0; (at = heard.find(call, at)) != std::string::npos; at++) calls++;
            EXPECT_GE(calls, 1) << heard;
            EXPECT_LE(calls, 2) << heard;
        }
    };
    sim_Fleet({{victim(5000)}, {victim(6400)}, {talks}});
}

// Both wait for its end, and may then call at the same moment.
TEST(Emergency, TwoBehindOneOverAreBothReceivedSoon) {
    constexpr uint32_t END_MS = 9000;
    constexpr char CHANNEL[] = "g040001";
    const auto talks = [&] {
        SimController port;
        startOn(port, CHANNEL);
        simDmr_Talk(4000, END_MS);
        sim_RunUntil(END_MS + 9000);
        const std::string heard = port.heard();
        for (const char* call : {"r60110FF07D1", "r60110FF07D2"})
            EXPECT_NE(heard.find(call), std::string::npos) << heard;
    };
    for (const uint64_t seed : {10, 16, 24}) {  // where they do
        SCOPED_TRACE(seed);
        sim_Fleet({{callsForHelpAt(6000, CHANNEL)}, {callsForHelpAt(7300, CHANNEL)}, {talks}},
                  seed);
    }
}

TEST(Emergency, IsHeardAnsweredAndResetByTheFleet) {
    const auto victim = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        sim_OverhearPers(overhear);
        SimController port;
        port.ask("g010005");
        sim_RunUntil(3000);
        EXPECT_TRUE(port.ask("f20").starts_with("p03"));
        EXPECT_EQ(port.ask("g3"), "e005");
        sim_RunUntil(5900);
        EXPECT_EQ(told(), "begun ");
        sim_RunUntil(9000);
        EXPECT_EQ(told(), "answered cycle ");
        sim_RunUntil(21'000);
        EXPECT_EQ(told(), "over ");
        EXPECT_NE(port.heard().find("p04"), std::string::npos);
        sim_RunUntil(23'000);
        EXPECT_FALSE(pers_AreBothFlagsSet());
        sim_RunUntil(30'000);  // what comes now is no answer any more
        EXPECT_NE(port.heard().find("r00000FF12346"), std::string::npos);
    };
    const auto dispatcher = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g010005");
        sim_RunUntil(6000);
        EXPECT_NE(port.heard().find("r021100912345"), std::string::npos);
        port.send("d012345-12346");
        sim_RunUntil(19'000);
        port.send("d012345C-12346");
        sim_RunUntil(28'000);
        port.send("d012345-12346");
        sim_RunUntil(30'000);
    };
    const auto change = [](Personality& pages) {
        pages.set(profile_waitForAnswer, 2, 0, 1);
        pages.set(selectiveCall_takesResets, 1, 0, 1);
    };
    sim_Fleet({{victim, change}, {dispatcher}});
}

// A silent one stays on its channel behind its last cycle. The settings may let a reset begin the
// next ones, of an open emergency every second reset.
TEST(Emergency, ThatIsResetEndsOrCyclesAgainAndItsRadioSaysThatItHasObeyed) {
    constexpr uint32_t resetsMs[] = {40'000, 65'000}, OBEYED_MS = 5000;
    constexpr uint16_t REPLY = 2;
    const struct {
        const char* begins;
        ParamField restarts;
        uint32_t cyclesAgain;
        bool opensMicrophone[2];  // behind each reset
    } rows[] = {
        {"f20", emergency_restarts, 0, {false, false}},
        {"f20", emergency_restarts, 1, {false, true}},
        {"f21", emergency_silentRestarts, 0, {false, false}},
        {"f21", emergency_silentRestarts, 1, {true, true}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.begins) + (row.cyclesAgain ? ", cycles again" : ""));
        const auto victim = [&] {
            SimController port;
            startOn(port, "g010005");
            port.send(row.begins);
            for (size_t i = 0; i < std::size(resetsMs); i++) {
                sim_RunUntil(resetsMs[i] + OBEYED_MS);
                EXPECT_EQ(rfBlock_OnAir().keyed, row.opensMicrophone[i]) << i;
                EXPECT_EQ(pers_AreBothFlagsSet(), row.cyclesAgain) << i;
            }
        };
        const auto dispatcher = [&] {
            SimController port;
            startOn(port, "g010005");
            for (const uint32_t ms : resetsMs) {
                sim_RunUntil(ms);
                port.heard();
                port.send("d012345C-12346");
                sim_RunUntil(ms + OBEYED_MS);
                EXPECT_NE(port.heard().find("r00030FF12345-12345"), std::string::npos) << ms;
            }
        };
        const auto change = [&](Personality& pages) {
            const bool isSilent = row.restarts == emergency_silentRestarts;
            pages.set(emergency_callCount, 0, 0, 1);
            pages.set(emergency_openMicrophoneSeconds, 0, 0, 3);
            pages.set(emergency_listenSeconds, 0, 0, isSilent ? 5 : 20);
            pages.set(emergency_cycleCount, 0, 0, isSilent ? 1 : 3);
            pages.set(row.restarts, 0, 0, row.cyclesAgain);
            pages.set(selectiveCall_takesResets, 1, 0, 1);
            pages.set(profile_repliesOn, SELECTIVE_PROFILE, 0, PROFILE_REPLIES_ON_WITH_CALL);
            pages.set(profile_repliesToReset, SELECTIVE_PROFILE, 0, 1);
            for (uint8_t i = 0; i < 5; i++) {
                pages.set(storedCall_digitsB, REPLY, i, i + 1);
                pages.set(storedCall_digitsC, REPLY, i, i + 1);
            }
            pages.set(storedCall_gapB, REPLY, 0, 1);
            pages.set(channel_replyCall, SELECTIVE, 0, REPLY);
        };
        sim_Fleet({{victim, change}, {dispatcher}});
    }
}

// --- Chance

namespace {

std::mt19937 generator;
uint32_t chance(uint32_t n) { return generator() % n; }

SceneChannel anyChannel() {
    constexpr SceneChannel channels[] = {SIMPLEX, REPEATER, SELECTIVE, SELECTIVE, REGION_A};
    return channels[chance(std::size(channels))];
}

void shuffleSettings(Personality& pages) {
    constexpr ParamField switches[] = {
        emergency_sendsIdentity, emergency_sendsTones,       emergency_quiet,
        emergency_restarts,      emergency_endsAfterTalk,    emergency_loudBeforeListening,
        emergency_listenSeconds, emergency_mayChangeChannel, emergency_ownChannel};
    for (const ParamField field : switches) pages.set(field, 0, 0, chance(2));
    pages.set(emergency_channel, 0, 0, anyChannel());
    pages.set(emergency_calls, 0, 0, chance(3));
    pages.set(emergency_callCount, 0, 0, chance(3));
    pages.set(emergency_callPauseMs, 0, 0, chance(800));
    pages.set(emergency_openMicrophoneSeconds, 0, 0, 1);
    pages.set(emergency_startToneHz, 0, 0, 10'000);
    pages.set(emergency_startToneMs, 0, 0, chance(300));
    pages.set(channel_busyLockout, SELECTIVE, 0, chance(2));
}

constexpr RadioFunction functions[] = {FUNCTION_PUBLIC_ADDRESS, FUNCTION_TALK_AROUND,
                                       FUNCTION_TALK_AROUND_KEPT, FUNCTION_MONITOR_HELD,
                                       FUNCTION_MONITOR_TIMED};
void switchTo(FunctionAction action, RadioFunction function) {
    pers_PostFor(REQUESTER_UI, FunctionRequest{.function = function, .action = action});
}

constexpr Requester APPLICATION = {6, 1};
void endHold(uint16_t slot) { pers_PostFor(APPLICATION, ApiChannelRelease{.slot = slot}); }

void doAnything(SimController& port) {
    constexpr const char* commands[] = {"d012346-12345", "d1123", "f91", "f90", "s0500002002Hi"};
    switch (chance(17)) {
        case 0:
        case 1:
        case 2:
            return ask(static_cast<EmergencyRequestCode>(chance(5)));
        case 3:
            return scene_StartScan(static_cast<SceneList>(chance(3)));
        case 4:
        case 5:
            return choose(anyChannel());
        case 6:
            return port.send(commands[chance(std::size(commands))]);
        case 7:
            return scene_Carrier(anyChannel());
        case 8:
            return scene_Silence(anyChannel());
        case 9:
            return disable(chance(4) != 0 ? RADIO_ENABLED
                           : chance(2)    ? RADIO_STUNNED
                                          : RADIO_KILLED);
        case 10:
            return rfBlock_BreakLock(chance(6) == 0);
        case 11:
            return switchTo(chance(2) ? FUNCTION_ON : FUNCTION_OFF,
                            functions[chance(std::size(functions))]);
        case 12:
            return pers_PostFor(APPLICATION, ApiChannelHold{.entry = ChannelEntry{anyChannel()}});
        case 13:
            return endHold(static_cast<uint16_t>(chance(ACT_SLOTS)));
    }
    buttons_Talk(chance(3) == 0);
}

void leaveAlone(SimController& port) {
    rfBlock_BreakLock(false);
    disable(RADIO_ENABLED);
    buttons_Talk(false);
    for (const SceneChannel channel : {SIMPLEX, REPEATER, SELECTIVE, REGION_A}) {
        scene_Silence(channel);
    }
    for (const RadioFunction function : functions) switchTo(FUNCTION_OFF, function);
    for (uint16_t slot = 0; slot < ACT_SLOTS; slot++) endHold(slot);
    sim_RunFor(100);
    port.send("f90");
    ask(EMERGENCY_CANCEL);
    sim_RunFor(4000);
    // Each short message waits 10 s for its answer.
    for (int i = 0; i < 100 && pers_CurrentServiceKind() != SERVICE_NONE; i++) sim_RunFor(1000);
}

void fumble(unsigned seed) {
    constexpr uint32_t pausesMs[] = {1, 10, 30, 100, 500, 2000};
    simClock_Seed(seed);
    SimController port;
    sim_NewErrors();
    for (int round = 0; round < 4 && !testing::Test::HasFailure(); round++) {
        for (int i = 0; i < 60; i++) {
            doAnything(port);
            if (chance(4) != 0) sim_RunFor(chance(pausesMs[chance(std::size(pausesMs))]));
        }
        leaveAlone(port);
        EXPECT_FALSE(pers_AreBothFlagsSet());

        // The next one gets on air, whatever the radio is just doing.
        if (chance(2) == 0) scene_StartScan(static_cast<SceneList>(chance(3)));
        choose(anyChannel());
        buttons_Talk(chance(2) == 0);
        if (chance(2) == 0) sim_RunFor(chance(100));
        told();
        ask(EMERGENCY_START);
        buttons_Talk(false);
        sim_RunFor(200);
        EXPECT_NE(sentIn(4) + (rfBlock_OnAir().keyed ? "still" : ""), "") << told();
        leaveAlone(port);
        osMsg_Call<persScan_RequestChannelReturn>(TASK_ID_PERS, REQUESTER_UI);
        sim_RunFor(500);
        expectAsBefore();
    }
    EXPECT_EQ(sim_NewErrors(), "");
}

}  // namespace

class EmergencyByChance : public testing::TestWithParam<unsigned> {};
TEST_P(EmergencyByChance, LeavesARadioOnWhichTheNextOneStarts) {
    static unsigned seed;
    seed = sim_Asked("SEED", GetParam());
    generator.seed(seed);
    onRadio(shuffleSettings, [] { fumble(seed); });
}
INSTANTIATE_TEST_SUITE_P(Seeds, EmergencyByChance, testing::Range(1u, 7u));
