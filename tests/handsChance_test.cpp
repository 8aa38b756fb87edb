// One radio with any settings for its talk keys and its sound. Its user presses, plugs, turns and
// switches whatever he can. Afterwards he is heard and hears as before.
#include "bluetooth/devices/btManager.h"
#include "cp/task/cpMessages.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/core/everyMode.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "settings/profiles.h"
#include "sim/air/audioPage.h"
#include "sim/bluetooth/btPeers.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/anySettings.h"
#include "sim/testing/controllerUser.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr const char* tables[] = {"profile",   "profile",     "transmitKey",  "transmitKey",
                                  "audioPath", "options",     "radio",        "monitor",
                                  "channel",   "emergency",   "toneSettings", "callSettings",
                                  "manDown",   "voiceKeying", "alertTone"};
// What the test itself needs, what must fit other settings, and what would end a radio's work.
constexpr std::string_view kept =
    " receiveHz transmitHz bandwidth invertRaster hidden squelchPreset signalling kind "
    "busyDetection"
    " busyLockout transmitToneKind receiveToneKind key ownUnit nameList editable number listId"
    " audioCorrection accessoryKind idleMinutes startsTrunked startsIn fixedSystem variant autoZone"
    " zonesMode startZoneKind startZoneValue timeoutSeconds lockoutSeconds tone toneSet repeats"
    " machines patterns cycles cycleCount openMicrophoneSeconds listenSeconds ";

struct User : ControllerUser {
    explicit User(uint32_t seed) : ControllerUser(seed, 1) {}

    bool perhaps() { return upTo(1) != 0; }
    void key(uint32_t source, bool pressed) {
        note("talk key " + std::to_string(source) + (pressed ? " on" : " off"));
        pers_Post(TransmitKey{.pressed = pressed, .source = source});
    }
    void keys(TransmitKeyKind keyKind, bool on) {
        note("talk keys " + std::to_string(keyKind) + (on ? " on" : " off"));
        pers_Post(TransmitKey{.keyKind = keyKind, .pressed = on});
    }
    void switches(RadioFunction function, bool on) {
        note("function " + std::to_string(function) + (on ? " on" : " off"));
        const FunctionRequest request{.function = function,
                                      .action = on ? FUNCTION_ON : FUNCTION_OFF};
        pers_PostFor(REQUESTER_UI, request);
    }
    void speaksFreely(bool on) {
        note(on ? "hands-free on" : "hands-free off");
        pers_Post(DetectorRequest{.operation = DETECTOR_SWITCH, .value = on});
    }
    void headset(BtMenuOperation operation) {
        note("headset " + std::to_string(operation));
        pers_Post(BluetoothRequest{.operation = operation});
    }
    void presses(const std::string& name, uint32_t ms = 100) {
        does("key " + name + " down");
        sim_RunFor(ms);
        does("key " + name + " up");
    }
};

// --- What happens

constexpr RadioFunction functions[] = {FUNCTION_PUBLIC_ADDRESS,  FUNCTION_TALK_AROUND,
                                       FUNCTION_MONITOR_HELD,    FUNCTION_MONITOR_TIMED,
                                       FUNCTION_LOW_POWER,       FUNCTION_SCRAMBLER,
                                       FUNCTION_ACCESSORY_ROUTE, FUNCTION_ACCESSORY_AUDIO};
constexpr const char* channels[] = {"g010001", "g010002", "g010003", "g010005"};

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.key(user.upTo(2), true); },
    [](User& user) { user.key(user.upTo(2), true); },
    [](User& user) { user.key(user.upTo(2), false); },
    [](User& user) { user.key(user.upTo(2), false); },
    [](User& user) { user.does(user.perhaps() ? "talk on" : "talk off"); },
    [](User& user) { user.asks(user.perhaps() ? "f91" : "f90"); },
    [](User& user) { user.switches(functions[user.upTo(std::size(functions) - 1)], true); },
    [](User& user) { user.switches(functions[user.upTo(std::size(functions) - 1)], false); },
    [](User& user) { user.keys(TRANSMIT_KEYS_ON_HOOK, user.perhaps()); },
    [](User& user) { user.keys(TRANSMIT_KEYS_BARRED, user.perhaps()); },
    [](User& user) { user.keys(TRANSMIT_KEY_AUDIO, user.perhaps()); },
    [](User& user) { user.does(user.perhaps() ? "accessory in" : "accessory out"); },
    [](User& user) { user.does("knob " + std::to_string(user.upTo(10) * 10)); },
    [](User& user) { user.does(user.perhaps() ? "carrier 440.1 -70" : "carrier off"); },
    [](User& user) { user.does(user.upTo(2) ? "temp 25" : "temp 100"); },
    [](User& user) { user.does(user.perhaps() ? "speak on" : "speak off"); },
    [](User& user) { user.speaksFreely(user.perhaps()); },
    [](User& user) { user.does(user.perhaps() ? "bt near Headset" : "bt away Headset"); },
    [](User& user) { user.does(user.perhaps() ? "bt talk Headset on" : "bt talk Headset off"); },
    [](User& user) { user.headset(user.perhaps() ? BT_MENU_CONNECT : BT_MENU_DROP); },
    [](User& user) { user.asks(channels[user.upTo(std::size(channels) - 1)]); },
    [](User& user) { user.asks("d012346-12345"); },
    [](User& user) { user.asks("c"); },
    [](User& user) { user.scans(user.perhaps()); },
    [](User& user) { user.presses("left"); },
    [](User& user) { user.presses("right"); },
    [](User& user) { user.presses("emergency", user.upTo(2) ? 100 : 1300); },
    [](User&) { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL); },
};

void goHome(User& user) {
    for (int i = 0; i < 12 && !simPanel_Text().ends_with("Zones  Menu"); i++) {
        user.presses("left");
        sim_RunFor(300);
    }
}

void calmDown(User& user) {
    for (const char* command : {"talk off", "carrier off", "accessory out", "temp 25", "speak off",
                                "bt talk Headset off", "bt away Headset"})
        user.does(command);
    for (uint32_t source = 0; source < TALK_KEYS; source++) user.key(source, false);
    user.speaksFreely(false);
    user.headset(BT_MENU_DROP);
    sim_RunFor(2000);
    if (sysman_IsInEmergency()) user.presses("emergency", 1600);
    for (const char* command : {"f90", "c"}) user.port.ask(command, 1000);
    for (const auto keyKind : {TRANSMIT_KEYS_ON_HOOK, TRANSMIT_KEYS_BARRED, TRANSMIT_KEY_AUDIO})
        user.keys(keyKind, false);
    for (const RadioFunction function : functions) user.switches(function, false);
    sim_RunFor(75'000);
    user.scans(false);
    user.port.ask("c", 2000);
    user.port.ask("g030001", 1000);  // a channel keeps nothing that was chosen on another one
    goHome(user);
    for (const RadioFunction function : functions) user.switches(function, false);
    for (const char* volume : {"knob 0", "knob 60"}) {  // it has some play
        user.does(volume);
        sim_RunFor(2000);
    }
}

// --- What he can do

// An alert may begin or end at any moment.
std::string heard() {
    std::string latest;
    for (int i = 0; i < 75; i++) {
        sim_RunFor(20);
        if (const std::string now = audioPage_Text(); now.find("an alert") == now.npos)
            latest = now;
    }
    return latest;
}

std::string examine(User& user) {
    std::string noticed;
    for (const char* channel : {"g010001", "g010005"}) {
        user.port.ask(channel, 2000);
        for (const char* carrier : {"carrier 440.1 -70", "carrier 441.5 -70", "carrier off"}) {
            user.does(carrier);
            noticed += heard();
        }
        sim_RunFor(6000);
        for (uint32_t source = 0; source < TALK_KEYS; source++) {
            user.key(source, true);
            sim_RunFor(3000);
            // The way of his voice in the DSP, of which only some can be heard here.
            noticed += rfBlock_OnAir().keyed ? "talks by " + dspChip_Routes() : "is silent, ";
            user.key(source, false);
            sim_RunFor(4000);
            noticed += rfBlock_OnAir().keyed ? "for ever\n" : "listens\n";
            user.port.ask("c", 500);
            goHome(user);
        }
    }
    return noticed;
}

void pairHeadset() {
    panel_Do("bt near Headset");
    osMsg_PostCall(TASK_ID_PERS, [] { EXPECT_TRUE(btMgr_StartPeerSearch()); });
    sim_RunFor(3000);
    osMsg_Call<btMgr_ConnectPeer>(TASK_ID_PERS, uint8_t{0});
    sim_RunFor(3000);
}

}  // namespace

TEST(HandsChance, HeIsHeardAndHearsAsBefore) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        Personality pages = pages_Default();
        for (uint32_t profile = 0; profile < pages.records.at(table_profile).size(); profile++) {
            pages.set(profile_timeoutSeconds, profile, 0, 12);
            pages.set(profile_lockoutSeconds, profile, 0, seed % 3);
        }
        SCOPED_TRACE(sim_ChangeSettings(pages, {tables, kept, 20}, std::mt19937(seed)));
        EXPECT_TRUE(sim_WithNewRadio(pages, [seed] {
            User user(seed);
            pairHeadset();
            calmDown(user);
            const std::string before = examine(user);
            for (int i = 0; i < 200; i++) {
                happenings[user.chance() % std::size(happenings)](user);
                sim_RunFor(10 * user.upTo(user.upTo(2) == 0 ? 500 : 30));
                user.port.heard();
            }
            calmDown(user);
            EXPECT_FALSE(pers_ChanUserAnyActive());
            EXPECT_EQ(int{pers_CurrentServiceKind()}, SERVICE_NONE);
            EXPECT_EQ(examine(user), before);
        }));
    });
}
