#include "ui/engine/mmi.h"

#include <random>

#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "sim/air/audioPage.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "ui/engine/uiState.h"
#include "ui/screens/screen.h"

namespace {

void enter(ModeStatus mode) {
    user_IsTold(ModeEntered{.status = 2});
    user_IsTold(ModeNotice{.mode = mode});
    user_IsTold(ModeEntered{.status = MODE_READY, .systemType = 1});
}

// Everything that PERS may tell, but for what ends the radio's operation. Bytes of 0 and 1 are
// a value of every type.
void tellAnything(std::mt19937& random) {
    struct : PersMessage {
        uint8_t bytes[1400];
    } message{};
    message.id = static_cast<uint16_t>(0x1C00 + random() % 0x1A0);
    for (const uint16_t id : {PowerDownRequest::ID, RestartRequest::ID, ModeNotice::ID,
                              ModeEntered::ID, UnitNotice::ID, TalkRequest::ID, StartNotice::ID}) {
        if (message.id == id) return;
    }
    message.length = sizeof message;
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    for (uint8_t& byte : message.bytes) byte = random() % 4 == 0;
    osMsg_Send(TASK_ID_UIMMI_ENGINE, &message);
}

void tellOfCall(std::mt19937& random) {
    const auto upTo = [&](uint32_t most) { return static_cast<uint32_t>(random() % (most + 1)); };
    CallNotice notice{.call = {.entryKind = upTo(8),
                               .style = upTo(0xFF),
                               .callType = upTo(16),
                               .source = upTo(12),
                               .flags = static_cast<uint16_t>(upTo(0xFFFF)),
                               .incoming = upTo(1)}};
    if (upTo(1)) notice.call.calling.name.set("A caller whose name is longer than any line");
    if (upTo(2) == 0) osMsg_Send(TASK_ID_UIMMI_ENGINE, notice);
    osMsg_Send(TASK_ID_UIMMI_ENGINE, JobNotice{.result = {JobClass{upTo(8)}, upTo(40)}});
}

void pressAnything(std::mt19937& random) {
    constexpr const char* keys[] = {"up",    "down", "down", "down", "right", "right", "right",
                                    "right", "left", "left", "talk", "1",     "2",     "5",
                                    "0",     "star", "hash", "f1",   "f2",    "f3",    "f4"};
    panel_Do(("key " + std::string(keys[random() % std::size(keys)])).c_str());
    sim_RunFor(100 + random() % 300);
}

}  // namespace

TEST(Mmi, AnswersWhatTheRadioWaitsFor) {
    user_WithRadio([] {
        static std::string heard;
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* key = sim_As<TransmitKey>(body)) heard += key->pressed ? "on " : "off ";
            if (body.id == ChannelDialAnswer::ID) heard += "dial ";
            if (body.id == PERS_REQUEST_REFRESH) heard += "refresh ";
        });
        user_Presses("right");  // on every screen
        user_Does("talk on");
        user_Does("talk off");
        user_IsTold(ChannelDial{.zone = 1, .channel = 2});
        enter(MODE_STATUS_CONVENTIONAL);  // only the first time refreshes
        enter(MODE_STATUS_RESTRICTED);
        user_Does("talk on");
        EXPECT_EQ(heard, "on off dial ");
    });
}

TEST(Mmi, TalkKeysThatWaitForTheChannelChosenAllTransmit) {
    user_WithRadio([] {
        static std::string keyed;
        sim_OverhearPers([](const TaskMessageBody& body) {
            const auto* key = sim_As<TransmitKey>(body);
            if (key && key->pressed) keyed += std::to_string(key->source) + " ";
        });
        user_Presses("down");
        for (const TalkKey key : {TALK_KEY_MICROPHONE, TALK_KEY_ACCESSORY})
            osMsg_Send(TASK_ID_UIMMI_ENGINE, TalkRequest{.source = key});
        EXPECT_EQ(keyed, "");
        user_Waits(500);
        EXPECT_EQ(keyed, "0 1 ");
    });
}

TEST(Mmi, ATalkKeyKeepsTheChannelOfWhoeverOnlyLooksAtTheZones) {
    user_WithRadio([] {
        user_Presses("down");
        const std::string home = user_Waits(1000);
        EXPECT_TRUE(home.starts_with("Repeater / Local")) << home;
        EXPECT_TRUE(user_Presses("left").starts_with("Zones / [Local]"));
        user_Does("talk on");
        EXPECT_EQ(user_Waits(1000), home);
        user_Does("talk off");
        EXPECT_EQ(user_Presses("left 5"), "Channel number / 5 / Clear  Select");
        user_Does("talk on");
        EXPECT_EQ(user_Waits(1000), home);
        user_Does("talk off");
        user_Presses("left 5 right");
        EXPECT_TRUE(user_Waits(500).starts_with("Selective / Local"));
        user_Presses("left down down");
        user_Does("talk on");
        const std::string chosen = user_Waits(1000);
        EXPECT_TRUE(chosen.starts_with("Region A / Region")) << chosen;
    });
}

TEST(Mmi, ANumberThatIsTypedWhileTheUserTalksIsWhole) {
    user_WithRadio([] {
        user_Does("talk on");
        EXPECT_EQ(user_Presses("1 2 3"), "Send tones / 123 / Clear  Send");
        user_Does("talk off");
        EXPECT_EQ(user_Presses("4"), "Send tones / 1234 / Clear  Send");
    });
}

TEST(Mmi, ARadioThatGoesOffSoonIsHeard) {
    user_WithRadio([] {
        pers_Post(PowerDownWarning{.warns = 1});
        bool isHeard = false;
        for (int i = 0; i < 30; i++) {
            sim_RunFor(10);
            isHeard |= audioPage_Text().find("an alert") != std::string::npos;
        }
        EXPECT_TRUE(isHeard);
        EXPECT_TRUE(user_Waits(0).starts_with("Switching off / soon"));
    });
}

TEST(Mmi, SaysWhyTheRadioDoesNotWork) {
    EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [] {
                  sim_StartRadio();
                  EXPECT_TRUE(simPanel_WaitFor("Not programmed")) << simPanel_Text();
                  simPanel_Note();
                  simPanel_Save("blank");
                  EXPECT_EQ(user_Presses("right up 1"), "Not programmed");
              }));
    user_WithRadio([] {
        const std::string stunned =
            user_IsTold(UnitNotice{.subject = UNIT_STUNNED, .secondValue = UNIT_BEGINS});
        EXPECT_EQ(stunned, "This radio has / been disabled");
        EXPECT_EQ(user_Presses("right down left f1"), stunned);
        user_IsTold(UnitNotice{.subject = UNIT_STUNNED, .secondValue = UNIT_ENDS});
        EXPECT_EQ(user_Waits(1000), USER_HOME);
        simPanel_Save("stunned");
    });
}

TEST(Mmi, WelcomesAndThenShowsTheChannel) {
    sim_MakeRadio();
    EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [] {
                  sim_StartRadio();
                  EXPECT_TRUE(simPanel_WaitFor("Fleet radio", 1000));
                  EXPECT_EQ(user_Waits(500), "Fleet radio");
                  EXPECT_TRUE(simPanel_WaitFor(USER_HOME, 1500));
                  simPanel_Save("welcome");
              }));
}

TEST(Mmi, EveryScreenOpensAndGivesWayToTheHomeScreen) {
    user_WithRadio([] {
        static ScreenId screen;
        for (const ModeStatus mode : {MODE_STATUS_CONVENTIONAL, MODE_STATUS_TRUNKED}) {
            enter(mode);
            for (uint32_t id = 0; id <= SCREEN_LAST + 1u; id++) {
                screen = static_cast<ScreenId>(id);
                osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(screen); });
                sim_RunFor(USER_FRAME_MS);
                for (int closing = 0; closing < 2; closing++) {  // a question may leave a popup
                    osMsg_PostCall(TASK_ID_UIMMI_ENGINE, screen_CloseOverlays);
                    sim_RunFor(10);
                }
                ASSERT_EQ(screen_GetTopWindow(), screen_GetDefaultWindow()) << id;
            }
        }
        sim_NewErrors();  // of the numbers that are no screens
    });
}

TEST(Mmi, RandomKeysAndMessagesNeverStopItAndTheHomeScreenComesBack) {
    for (uint32_t seed = 1; seed <= 6; seed++) {
        SCOPED_TRACE(seed);
        user_WithRadio([seed] {
            std::mt19937 random(seed);
            if (seed % 2 == 0) enter(MODE_STATUS_TRUNKED);
            for (int step = 0; step < 300; step++) {
                pressAnything(random);
                if (seed > 2 && random() % 4 == 0) tellOfCall(random);
                for (int i = 0; seed > 4 && i < 4; i++) tellAnything(random);
            }
            user_IsTold(JobNotice{.result = {JOB_CLEARED, JOB_CALL_OVER}});
            user_IsTold(EmergencyNotice{.code = 2});
            // What waits to be read stays until somebody has seen it.
            for (int i = 0; i < 8 && screen_GetTopWindow() != screen_GetDefaultWindow(); i++) {
                user_Waits(70'000);
                if (seed > 4 && screen_GetTopWindow() != screen_GetDefaultWindow())
                    user_Presses("left");
            }
            EXPECT_EQ(screen_GetTopWindow(), screen_GetDefaultWindow()) << simPanel_Text();
            sim_NewErrors();
        });
    }
}
