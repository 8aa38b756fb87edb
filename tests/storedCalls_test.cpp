// What the directory and the menus keep for a channel: calls by DTMF, presets, one's own status.
#include <unistd.h>

#include "hal/board/gpio.h"
#include "pers/calls/serviceWords.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/screens.h"
#include "settings/signalling.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/pins.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/twoRadios.h"

namespace {

// All that the radio sends on within this time: "Simplex CTCSS ".
std::string sendsWithin(uint32_t ms) {
    std::string channels, last;
    for (uint32_t passed = 0; passed < ms; passed += 20) {
        sim_RunFor(20);
        if (!rfBlock_OnAir().keyed || scene_Transmits() == last) continue;
        last = scene_Transmits();
        channels += last + " ";
    }
    return channels;
}

// What the telephone exchange has heard.
std::string digitsIn(const std::string& air) {
    std::string digits;
    const std::string tone = "  tone ";
    for (size_t at = 0; (at = air.find(tone, at)) != air.npos; at++) {
        const char digit = air[at + tone.length()];
        if (digit != 'e') digits += digit;  // else it ends
    }
    return digits;
}

// On a channel that others may bar.
void addCallOnBusyChannel(Personality& pages) {
    scene_AddStoredCall(pages);
    pages.set(channel_busyLockout, SIMPLEX, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
}

// 0 ms: the question whether to dial is still open.
void call(SceneChannel channel, uint32_t dialsForMs) {
    scene_SendStoredCall(channel);
    sim_RunFor(4000);
    if (dialsForMs != 0) simPanel_Press("right");
    sim_RunFor(dialsForMs);
}

std::string choosePreset(uint8_t preset) {
    pers_PostFor(REQUESTER_UI,
                 StoredSendRequest{
                     .channel = SIMPLEX, .subject = SEND_PRESET, .place = preset, .level = 100});
    return user_Waits(20'000);
}

}  // namespace

TEST(StoredCall, IsDialledAndEndedOnlyWhereItIsConnected) {
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    const struct {
        const char* name;
        void (*answer)();
        const char* sends;
        const char* sendsLater;  // once nobody has said anything for long
    } cases[] = {
        {"send", [] { simPanel_Press("right"); }, "Simplex ", "Simplex "},
        {"cancel", [] { simPanel_Press("left"); }, "Simplex ", ""},
        {"another channel", [] { SimController().ask("g3"); }, "", ""},
        {"a scan", [] { SimController().ask("g040011"); }, "", ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&row] {
            scene_SendStoredCall(SIMPLEX);
            ASSERT_EQ(user_Waits(4000), "Send this call? / Cancel  Send");
            row.answer();
            EXPECT_EQ(sendsWithin(5000), row.sends);
            EXPECT_EQ(simPanel_Text().find("Send this call?"), std::string::npos);
            EXPECT_EQ(sendsWithin(45'000), row.sendsLater);
        }));
    }
}

// Or else the line would stay open, and nobody could tell.
TEST(StoredCall, IsDisconnectedHoweverItsUserEndsIt) {
    const auto end = [] { simPanel_Press("left"); };
    const struct {
        const char* name;
        uint32_t dialsForMs;  // 0: the question whether to dial is still open
        void (*end)();
        const char* shows;
        const char* digits;
    } cases[] = {
        {"while it dials", 500, end, "Calling / Cancel", "111222333"},
        {"in the call", 4000, end, "In call / End", "111222333"},
        {"by his controller", 4000, [] { SimController().ask("c"); }, "In call / End", "111222333"},
        {"while a message waits for an answer", 4000,
         [] {
             SimController().ask("s0F00002009Hello", 1500);  // nobody has that number
             simPanel_Press("left");
         },
         "In call / End", "111222333"},
        {"after an emergency", 4000,
         [] {
             SimController port;
             port.ask("f20", 2000);
             port.ask("f22", 3000);
             simPanel_Press("left");
         },
         "In call / End", "111222333"},
        {"by an emergency right behind", 4000,
         [] {
             SimController port;
             port.ask("c");
             port.ask("f20", 2000);
             port.ask("f22", 6000);
         },
         "In call / End", "111222333"},
        {"while others are heard, who bar the transmitter", 4000,
         [] {
             scene_Carrier(SIMPLEX);
             sim_RunFor(1000);
             simPanel_Press("left");
             sim_RunFor(2000);
             scene_Silence(SIMPLEX);
         },
         "In call / End", "111222333"},
        {"while others bar the transmitter, also from the next call", 4000,
         [] {
             scene_Carrier(SIMPLEX);
             sim_RunFor(1000);
             simPanel_Press("left");
             scene_SendStoredCall(SIMPLEX);
             sim_RunFor(2000);
             scene_Silence(SIMPLEX);
         },
         "In call / End", "111222333"},
        {"by the next call, which isn't allowed", 4000,
         [] {
             scene_Carrier(SIMPLEX);
             sim_RunFor(1000);
             scene_SendStoredCall(SIMPLEX);
             sim_RunFor(2000);
             scene_Silence(SIMPLEX);
         },
         "In call / End", "111222333"},
        {"by a call on another channel", 0,
         [] {
             scene_SendStoredCall(WITH_CTCSS);
             sim_RunFor(8000);
             simPanel_Press("left");
         },
         "Send this call? / Cancel  Send", "111111333333"},
        {"by going to another channel and back", 4000,
         [] {
             SimController().ask("g3", 2000);
             SimController().ask("g1");
         },
         "In call / End", "111222333"},
        {"by a scan", 4000,
         [] {
             simPanel_Press("f2");
             sim_RunFor(5000);
             simPanel_Press("f2");
         },
         "In call / End", "111222333"},
        {"by an emergency while it dials", 500,
         [] {
             SimController port;
             port.ask("f20", 2000);
             port.ask("f22", 6000);
         },
         "Calling / Cancel", "11122333"},
        {"before it has dialled", 0, [] { SimController().ask("c"); },
         "Send this call? / Cancel  Send", "111333"},
        {"after digits of his controller", 0,
         [] {
             SimController().ask("d14", 3000);
             SimController().ask("c");
         },
         "Send this call? / Cancel  Send", "1114333"},
        {"after two calls at once", 0,
         [] {
             simPanel_Press("left");
             sim_RunFor(3000);
             scene_SendStoredCall(SIMPLEX);
             sim_RunFor(200);
             scene_SendStoredCall(SIMPLEX);
             sim_RunFor(8000);
             simPanel_Press("left");
         },
         "Send this call? / Cancel  Send", "111333111111333"},
        {"by saying nothing", 0, [] { sim_RunFor(30'000); }, "Send this call? / Cancel  Send",
         "111333"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto caller = [&row] {
            sim_StartRadio();
            sim_RunFor(2000);
            call(SIMPLEX, row.dialsForMs);
            EXPECT_EQ(simPanel_Text(), row.shows);
            row.end();
            EXPECT_EQ(user_Waits(5000), USER_HOME);
        };
        EXPECT_EQ(digitsIn(sim_Fleet({{caller, addCallOnBusyChannel}})), row.digits);
    }
}

TEST(StoredCall, TakesDigitsAmidItsUsersSpeechAlsoWhileAMessageWaitsForTheEndOfThat) {
    const auto caller = [] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimController port;
        port.ask("d1123", 4000);
        panel_Do("talk on");
        port.ask("s0500002009Hello", 1000);
        port.ask("d1456", 3000);
    };
    EXPECT_EQ(digitsIn(sim_Fleet({{caller}})), "123456");
}

namespace {

void signalByTones(Personality& pages) {
    constexpr uint16_t PLAIN_PROFILE = 1;
    pages.set(profile_nameList, PLAIN_PROFILE, 0, 0);
    pages.set(profile_kind, PLAIN_PROFILE, 0, PROFILE_KIND_TONE_SIGNALLING);
    pages.set(profile_signalling, PLAIN_PROFILE, 0, 0);
    pages.set(profile_quietUntilCalled, PLAIN_PROFILE, 0, 1);
    pages.set(toneSignalling_statusesShown, 0, 0, 1);
    pages.set(toneTiming_toneMs, 0, 0, 100);
}

}  // namespace

TEST(StoredCall, TakesDigitsAlsoWhereTheChannelItselfSignalsByTones) {
    const auto caller = [] {
        sim_StartRadio();
        sim_RunFor(4000);
        EXPECT_EQ(SimController().ask("d1123", 4000).find("e0"), std::string::npos);
    };
    EXPECT_EQ(digitsIn(sim_Fleet({{caller, signalByTones}})), "123");
}

TEST(StoredCall, ForHelpAsAnIdentityAndToAContactIsOfDigitsWhereTheChannelSignalsByTones) {
    constexpr uint16_t HELP = 1, IDENTITY = 2, DESK = 1, PLAIN_PROFILE = 1;
    const auto withCalls = [](Personality& pages) {
        signalByTones(pages);
        for (uint32_t place = 0; place < 3; place++) {
            pages.set(otherDigits_digits, HELP, place, 9);
            pages.set(otherDigits_digits, IDENTITY, place, 7);
            pages.set(toneDigits_digits, DESK, place, 4);
        }
        pages.set(channel_emergencyCall, SIMPLEX, 0, HELP);
        pages.set(channel_identityCall, SIMPLEX, 0, IDENTITY);
        pages.set(profile_identityBeforeSpeech, PLAIN_PROFILE, 0, 1);
        pages.set(profile_identityOfAccessory, PLAIN_PROFILE, 0, 1);
        scene_CallFromContacts(pages, 0, SIMPLEX, PRESET_SENDS_TONE_DIGITS, DESK);
    };
    const auto driver = [] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimController port;
        port.ask("f20", 2000);
        port.ask("f22", 2000);
        panel_Do("talk on");
        sim_RunFor(2000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        panel_Do("talk off");
        sim_RunFor(2000);
        user_Chooses("Contacts/Base/Call");
        sim_RunFor(3000);
    };
    EXPECT_EQ(digitsIn(sim_Fleet({{driver, withCalls}})), "999777444");
}

TEST(StoredCall, OfAChannelThatSignalsByTonesIsHeardAndEndsAsAnyOther) {
    Personality pages = pages_Default();
    signalByTones(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController().ask("d1123", 4000);
        EXPECT_EQ(simPanel_Text(), "In call / End");
        scene_Carrier(SIMPLEX);
        sim_RunFor(1000);
        EXPECT_NE(audioPage_Text(), "speaker closed\n");
        scene_Silence(SIMPLEX);
        EXPECT_EQ(user_Waits(31'000), USER_HOME);
    }));
}

TEST(DialTones, ThatSoundAsTheyAreTypedLeaveNoCallOnTheDisplay) {
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    pages.set(dtmf_callClass, 0, 0, 1);
    constexpr void (*ends[])() = {[] { simPanel_Press("left"); }, [] { SimController().ask("c"); }};
    for (const auto end : ends) {
        EXPECT_TRUE(sim_WithNewRadio(pages, [end] {
            call(SIMPLEX, 4000);
            user_Presses("5 6");
            sim_RunFor(2000);
            end();
            EXPECT_EQ(user_Waits(5000), USER_HOME);
        }));
    }
    pages.set(dtmf_numberList, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        user_Chooses("Calls/Send tones");
        user_Presses("1 2 left left left");
        EXPECT_EQ(user_Waits(2000), USER_HOME);
    }));
}

TEST(DialTones, AreTypedAlsoWhereADigitBeginsACall) {
    const auto caller = [] {
        sim_StartRadio();
        sim_RunFor(4000);
        user_Chooses("Calls/Send tones");
        user_Presses("1 2 3 right");
        sim_RunFor(4000);
    };
    const auto digitCalls = [](Personality& pages) { pages.set(digitKey_screen, 0, 0, 1); };
    EXPECT_EQ(digitsIn(sim_Fleet({{caller, digitCalls}})), "123");
}

// While he talks, the line can't be hung up, and that mustn't bar the later ones.
TEST(StoredCall, FromTheEndOfAnEmergencyIsDisconnectedAfterItsUserHasTalked) {
    const auto caller = [] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimController port;
        for (int calls = 0; calls < 2; calls++) {
            port.ask("f20", 1400);
            scene_SendStoredCall(WITH_CTCSS);
            port.ask("f22", 6000);
            panel_Do("talk on");
            sim_RunFor(7000);
            panel_Do("talk off");
            sim_RunFor(10'000);
        }
    };
    EXPECT_EQ(digitsIn(sim_Fleet({{caller, scene_AddStoredCall}})), "111333111333");
}

TEST(StoredCall, IsDisconnectedBeforeItsRadioGoesOff) {
    const struct {
        const char* name;
        uint32_t dialsForMs;
        void (*meanwhile)();
        const char* digits;
        uint32_t mostMs = 4500;  // after 5 s it would go off in any case, and forget its settings
    } cases[] = {
        {"in the call", 4000, [] {}, "111222333"},
        {"while it dials", 500, [] {}, "111222333"},
        {"while typed digits go out", 4000, [] { SimController().ask("d14", 300); }, "1112224333"},
        {"before it has dialled", 0, [] {}, "111333"},
        {"while others bar the transmitter", 4000,
         [] {
             scene_Carrier(SIMPLEX);
             static SimEvent silence{.run = [](SimEvent*) { scene_Silence(SIMPLEX); }};
             simClock_At(&silence, simClock_Now() + osClock_MsToRaw(1000));
         },
         "111222333"},
        {"from another channel", 4000, [] { SimController().ask("g2", 0); }, "111222333"},
        {"while he talks", 4000, [] { panel_Do("talk on"); }, "111222333"},
        {"never, since others bar the transmitter", 4000,
         [] {
             scene_Carrier(SIMPLEX);
             SimController().ask("g2", 1000);
             panel_Do("talk on");
         },
         "111222"},
        {"never, since it has been disabled", 4000,
         [] { osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED); }, "111222", 1000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto caller = [&row] {
            sim_StartRadio();
            sim_RunFor(2000);
            call(SIMPLEX, row.dialsForMs);
            row.meanwhile();
            panel_Do("ignition off");
            static SimEvent end{.run = [](SimEvent*) {
                _exit(pins_Driven(GPIO_RELEASE_HOLD) ? EXIT_SUCCESS : EXIT_FAILURE);
            }};
            simClock_At(&end, simClock_Now() + osClock_MsToRaw(row.mostMs));
            sim_RunFor(7000);
        };
        EXPECT_EQ(digitsIn(sim_Fleet({{caller, addCallOnBusyChannel}})), row.digits);
    }
}

// For which the ignition is off for a moment.
TEST(StoredCall, IsDisconnectedBeforeAnEngineStart) {
    const auto digitsOf = [](uint32_t dialsForMs) {
        const auto caller = [=] {
            if (osTask_HasRestarted()) return;
            sim_RunFor(2000);
            call(SIMPLEX, dialsForMs);
            eachStart_GoOff("ignition off 100");
        };
        return digitsIn(sim_Fleet({{[=] { eachStart_Run(caller); }, scene_AddStoredCall}}));
    };
    EXPECT_EQ(digitsOf(500), "111222333") << "while it dials";
    EXPECT_EQ(digitsOf(4000), "111222333") << "in the call";
}

TEST(StoredCall, LeavesNoGapsInSpeechElsewhereWhileItsChannelIsBusy) {
    Personality pages = pages_Default();
    addCallOnBusyChannel(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        call(SIMPLEX, 4000);
        scene_Carrier(SIMPLEX);
        scene_Carrier(REPEATER);
        SimController().ask("g2", 2000);
        for (int i = 0; i < 1000; i++) {
            sim_RunFor(20);
            ASSERT_EQ(scene_Heard(), "Repeater") << i;
        }
        scene_Silence(SIMPLEX);
        scene_Silence(REPEATER);
        EXPECT_EQ(sendsWithin(6000), "Simplex ");
    }));
}

// Whoever has been called may have to look something up.
TEST(StoredCall, StaysConnectedAmidAScanWhileNobodyTalks) {
    const auto caller = [] {
        sim_StartRadio();
        sim_RunFor(2000);
        scene_StartScan(LIST_SCAN);
        sim_RunFor(2000);
        call(SIMPLEX, 4000);
        panel_Do("talk on");
        sim_RunFor(1000);
        panel_Do("talk off");
        sim_RunFor(20'000);
    };
    EXPECT_EQ(digitsIn(sim_Fleet({{caller, scene_AddStoredCall}})), "111222");
}

// They open no line. Where colleagues talk all day the scan would else never go on.
TEST(StoredCall, ThatOnlySendsAStatusHoldsNoScanNorDoTypedTones) {
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    pages.set(dtmfStatus_digitsAfter, 0, "");
    const auto talk = [] {
        panel_Do("talk on");
        sim_RunFor(1000);
        panel_Do("talk off");
        sim_RunFor(1000);
    };
    const auto sendAndTalk = [&](void (*send)()) {
        return sim_WithNewRadio(pages, [&] {
            scene_StartScan(LIST_SCAN);
            sim_RunFor(2000);
            talk();
            send();
            EXPECT_EQ(simPanel_Text(), "In call / End");
            talk();
            sim_RunFor(7000);
            EXPECT_EQ(simPanel_Text(), "Scan / Scanning / Zones  Menu");
        });
    };
    EXPECT_TRUE(sendAndTalk([] { call(SIMPLEX, 4000); }));
    EXPECT_TRUE(sendAndTalk([] { SimController().ask("d1123", 3000); }));
}

TEST(StoredCall, ThatOnlySendsAStatusHoldsUpNoPosition) {
    constexpr uint16_t ANALOG = 1;  // the profile of SIMPLEX
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    pages.set(dtmfStatus_digitsAfter, 0, "");
    pages.set(reportTriggers_everySeconds, 0, 0, 10);
    pages.set(profile_locationChannel, ANALOG, 0, 1);
    pages.set(profile_locationParameter, ANALOG, 0, 1);
    pages.set(channel_reportTo, SIMPLEX, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        call(SIMPLEX, 4000);
        EXPECT_EQ(sendsWithin(15'000), "Simplex ");
    }));
}

TEST(StoredCall, GoesOnWhileTheLineOfAnEarlierOneIsHungUp) {
    Personality pages = pages_Default();
    addCallOnBusyChannel(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        call(SIMPLEX, 2000);
        scene_Carrier(SIMPLEX);
        SimController().ask("g2", 1000);
        call(REPEATER, 2000);
        scene_Silence(SIMPLEX);
        EXPECT_EQ(sendsWithin(6000), "Simplex ");
        EXPECT_EQ(simPanel_Text(), "In call / End");
        simPanel_Press("left");
        EXPECT_EQ(sendsWithin(3000), "Repeater ");
    }));
}

TEST(StoredCall, IsShownAfterASilentEmergency) {
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    user_WithRadio(
        [] {
            SimController port;
            port.ask("g010005", 1000);
            port.ask("f21", 5000);
            port.ask("f22", 8000);
            port.ask("g010001", 1000);
            scene_SendStoredCall(SIMPLEX);
            sim_RunFor(4000);
            simPanel_Press("right");
            EXPECT_EQ(user_Waits(4000), "In call / End");
        },
        pages);
}

TEST(StoredCall, IsGoneFromTheDisplayWhenAControllerWithdrawsItAtOnce) {
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    user_WithRadio(
        [] {
            scene_SendStoredCall(SIMPLEX);
            sim_RunFor(200);
            SimController().ask("c");
            EXPECT_EQ(user_Waits(5000), USER_HOME);
        },
        pages);
}

TEST(StoredCall, TakesDigitsThatItsUserTypesMeanwhile) {
    for (const bool talks : {false, true}) {
        SCOPED_TRACE(talks);
        const auto caller = [talks] {
            sim_StartRadio();
            sim_RunFor(2000);
            call(SIMPLEX, 4000);
            buttons_Talk(talks);
            sim_RunFor(1000);
            simPanel_Press("4 5");
            buttons_Talk(false);
            sim_RunFor(1000);
            simPanel_Press("right");
            EXPECT_EQ(user_Waits(4000), "In call / End");
        };
        const std::string air = sim_Fleet({{caller, scene_AddStoredCall}});
        EXPECT_NE(air.find("  tone 5 "), air.npos) << air;
    }
}

TEST(Preset, ThatCannotReachItsTargetBlocksNoLaterOne) {
    enum : uint8_t { TO_CTCSS, TO_LIST, TO_DCS };
    Personality pages = pages_Default();
    scene_SetMembers(pages, LIST_WATCH, {SIMPLEX});  // too short for a scan
    const struct {
        uint32_t kind, target, sends;
    } presets[] = {{PRESET_KIND_CHANNEL, WITH_CTCSS, PRESET_SENDS_SELECTIVE_CALL},
                   {PRESET_KIND_SCAN_LIST, LIST_WATCH, PRESET_SENDS_SELECTIVE_CALL},
                   {PRESET_KIND_CHANNEL, WITH_DCS, PRESET_SENDS_NOTHING}};
    for (uint16_t record = 0; const auto& preset : presets) {
        pages.set(preset_kind, record, 0, preset.kind);
        pages.set(preset_channel, record, 0, preset.target);
        pages.set(preset_sends, record++, 0, preset.sends);
    }
    const auto scan = [](ScanRequestKind kind) {
        pers_PostFor(REQUESTER_UI, ScanRequest{.list = LIST_SCAN, .operation = kind});
        sim_RunFor(1000);
    };
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        choosePreset(TO_LIST);
        EXPECT_TRUE(choosePreset(TO_CTCSS).starts_with("CTCSS")) << simPanel_Text();
        scan(SCAN_REQUEST_START);
        choosePreset(TO_LIST);
        choosePreset(TO_DCS);
        scan(SCAN_REQUEST_END);
        EXPECT_TRUE(choosePreset(TO_CTCSS).starts_with("CTCSS")) << simPanel_Text();
    }));
}

TEST(Preset, ThatCallsATelephoneBlocksNoLaterOne) {
    constexpr uint16_t BASE = 0;
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    scene_CallFromContacts(pages, BASE, SIMPLEX, PRESET_SENDS_DTMF_STATUS, SCENE_TELEPHONE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        for (const char* answer : {"left", "right", "left"}) {
            user_Chooses("Contacts/Base/Call");
            ASSERT_EQ(user_Waits(2000), "Send this call? / Cancel  Send");
            simPanel_Press(answer);
            user_Waits(5000);
            if (*answer == 'r') simPanel_Press("left");
        }
    }));
}

TEST(OwnStatus, IsStillMarkedAfterARestart) {
    const auto menu = [] {
        SimController().ask("g010005", 2000);
        return user_Chooses("Statuses");
    };
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [&] {
        EXPECT_EQ(menu().find("[Busy]"), std::string::npos);
        user_Chooses("Busy");
    }));
    EXPECT_TRUE(sim_WithSameRadio(
        [&] { EXPECT_NE(menu().find("[Busy]"), std::string::npos) << simPanel_Text(); }));
}
