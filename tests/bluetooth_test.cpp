// A whole radio and the Bluetooth devices around it.
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "bluetooth/devices/btManager.h"
#include "bluetooth/devices/btVisibility.h"
#include "hal/controls/volume.h"
#include "pers/core/everyMode.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/talk/publicAddress.h"
#include "settings/controls.h"
#include "settings/ports.h"
#include "settings/powerUp.h"
#include "sim/air/air.h"
#include "sim/bluetooth/btChip.h"
#include "sim/bluetooth/btPeers.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simCaller.h"
#include "sim/testing/simClient.h"
#include "sim/testing/simController.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/soak.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "ui/popups/linkDialogs.h"

namespace {

std::string panel(const std::string& command, uint32_t ms = 300) {
    const std::string answer = panel_Do(command.c_str()).text;
    sim_RunFor(ms);
    return answer;
}

bool isConnected(const char* name) { return btPeers_IsConnected(*btPeers_Find(name)); }

// The paired device at that place.
void menu(BtMenuOperation operation, size_t place = 0, const char* text = "", uint32_t ms = 1500) {
    BluetoothRequest request{.operation = operation};
    if (const BtDeviceRecord* device = bt_PairedAt(place)) request.device = device->number;
    request.text.set(text);
    pers_Post(request);
    sim_RunFor(ms);
}

void search() {
    osMsg_PostCall(TASK_ID_PERS, [] { EXPECT_TRUE(btMgr_StartPeerSearch()); });
    sim_RunFor(3000);
}

void choose(const std::string& name, uint32_t ms = 1500) {
    panel("bt near " + name);
    search();
    const BtDeviceRecord* device = bt_FindDeviceByAddress(btPeers_Find(name)->address);
    if (device) osMsg_Call<btMgr_ConnectPeer>(TASK_ID_PERS, device->number);
    sim_RunFor(ms);
}

std::string paired() {
    std::string names;
    for (size_t i = 0; bt_PairedAt(i) != nullptr; i++) {
        names += bt_PairedAt(i)->name + std::string(bt_PairedAt(i)->connected ? "* " : " ");
    }
    return names;
}

bool modemAnswers() {
    BtPeer& laptop = *btPeers_Find("Laptop");
    laptop.fromRadio.clear();
    laptop.toRadio = "ATZ\r";
    sim_RunFor(200);
    return laptop.fromRadio.find("OK") != std::string::npos;
}

}  // namespace

TEST(Bluetooth, AHeadsetPlaysAndTalksAndComesBack) {
    for (const char* controller : {"13", "15"}) {
        EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [=] {
            EXPECT_FALSE(btChip_IsPowered());
            panel(std::string("bt controller ") + controller);
            panel("bt near Headset");
            user_Chooses("Bluetooth/Search");
            ASSERT_TRUE(simPanel_WaitFor("[Headset]")) << simPanel_Text();
            simPanel_Press("right");
            EXPECT_TRUE(simPanel_WaitFor("Connected to")) << simPanel_Text();
            simPanel_Press("f3");
            EXPECT_TRUE(simPanel_WaitFor("Bluetooth / [Search]")) << simPanel_Text();
            air_PutTestCarrier(440'100'000, -700, 0);
            sim_RunFor(4000);
            EXPECT_TRUE(panel("audio").starts_with("headset open")) << panel("audio");
            EXPECT_TRUE(btPeers_Find("Headset")->hasAudio);
            panel("bt audio-off Headset");
            panel("bt away Headset", 4000);
            EXPECT_TRUE(panel("audio").starts_with("speaker open")) << panel("audio");
            air_PutTestCarrier(0, 0, 0);
            sim_RunFor(80'000);
            panel("bt near Headset", 7000);
            panel("bt talk Headset on");
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            panel("bt away Headset", 1000);
            EXPECT_FALSE(rfBlock_OnAir().keyed);
            air_PutTestCarrier(440'100'000, -700, 0);
            sim_RunFor(1000);
            EXPECT_TRUE(panel("audio").starts_with("speaker open")) << panel("audio");
            air_PutTestCarrier(0, 0, 0);
            sim_RunFor(102'000);
            panel("bt near Headset", 10'000);
            EXPECT_EQ(paired(), "Headset ");
            user_Chooses("Bluetooth/Devices");
            user_Presses("right down down down right");  // Forget
            sim_RunFor(2000);
            EXPECT_EQ(simPanel_Text(), "Bluetooth / Search / [Devices] / Back  Select");
            EXPECT_EQ(sim_NewErrors(), "");
        }));
    }
}

// Its button and its user's voice press the same key.
TEST(Bluetooth, AHeadsetLostDuringPublicAddressLeavesNoCarrierBehind) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        const auto talk = [](bool pressed) {
            pers_Post(TransmitKey{.pressed = pressed, .source = TALK_KEY_HEADSET});
            sim_RunFor(300);
        };
        choose("Headset");
        osMsg_PostCall(TASK_ID_PERS, linkSlot_ToggleExclusive);
        talk(true);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        panel("bt away Headset", 4000);
        talk(true);
        talk(false);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
        osMsg_PostCall(TASK_ID_PERS, linkSlot_ToggleExclusive);
        talk(true);
        talk(false);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    }));
}

// Whoever speaks hands-free, too, makes pauses.
TEST(Bluetooth, AHeadsetTalksForAsLongAsItsButtonIsHeld) {
    Personality pages = pages_Default();
    pages.set(voiceKeying_atStart, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        choose("Headset");
        const struct {
            const char* command;
            bool transmits;
        } steps[] = {{"bt talk Headset on", true},  {"speak on", true},
                     {"speak off", true},           {"speak on", true},
                     {"bt talk Headset off", true}, {"speak off", false}};
        for (const auto& step : steps) {
            panel(step.command, 1000);
            EXPECT_EQ(rfBlock_OnAir().keyed, step.transmits) << "step " << &step - steps;
        }
    }));
}

TEST(Bluetooth, AHeadsetsVolumeKeyBeginsWhereTheKnobStands) {
    Personality pages = pages_Default();
    for (size_t key : {0, 1}) pages.set(accessoryKey_action, key, 0, ACCESSORY_KEY_ACTION_SOFTER);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        choose("Headset");
        const int before = vol_Level();
        panel("bt talk Headset on", 60);
        panel("bt talk Headset off");
        EXPECT_EQ(vol_Level(), before - 16);
    }));
}

TEST(Bluetooth, TheListIsWorkedFromTheMenuAndOutlastsARestart) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        choose("Phone", 500);
        EXPECT_TRUE(simPanel_WaitFor("Could not")) << simPanel_Text();
        choose("Headset", 120);
        menu(BT_MENU_CANCEL);
        EXPECT_EQ(btMgr_DeviceState(bt_PairedAt(0)->number), 0u)
            << "it still says that it connects";
        choose("Headset");
        choose("Laptop");
        menu(BT_MENU_CONNECT, 0);
        EXPECT_EQ(paired(), "Headset* Laptop* ");
        sim_RunFor(3000);  // some polls bring nothing
        EXPECT_TRUE(modemAnswers());
        menu(BT_MENU_RENAME, 0, "Laptop");
        menu(BT_MENU_RENAME, 1, "Desk");
        menu(BT_MENU_MOVE_UP, 1);
        menu(BT_MENU_MOVE_UP, 0);
        menu(BT_MENU_CONNECT, 7);
        menu(BT_MENU_DROP, 1);
        EXPECT_EQ(paired(), "Desk* Headset ");
        EXPECT_FALSE(isConnected("Headset"));
    }));
    for (BtPeer& peer : btPeers_All()) peer.near = true;
    EXPECT_TRUE(sim_WithSameRadio([] {
        sim_RunFor(1000);
        EXPECT_EQ(paired(), "Desk* Headset ");
        EXPECT_TRUE(modemAnswers());
        menu(BT_MENU_FORGET, 0);
        EXPECT_EQ(paired(), "Headset ");
        menu(BT_MENU_FORGET_ALL);
        EXPECT_EQ(paired(), "");
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

TEST(Bluetooth, AHeadsetComesAlongIntoAnotherMode) {
    Personality pages = pages_Default();
    pages.set(bluetooth_mode, 0, 0, BT_MODE_BY_HAND);
    sim_MakeRadio(pages);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        choose("Headset");
        ASSERT_TRUE(isConnected("Headset"));
        osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS, START_MODE_TRUNKED, SELECTION_CURRENT, true);
        sim_RunFor(20'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    for (BtPeer& peer : btPeers_All()) peer.near = true;
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_TRUE(simPanel_WaitFor("Connected to")) << simPanel_Text();
        while (simPanel_Text().starts_with("Connected to")) sim_RunFor(100);
        EXPECT_NE(simPanel_Text(), "Fleet radio");  // the welcome has been covered, and is over
        sim_RunFor(5000);
        EXPECT_TRUE(isConnected("Headset"));
    }));
}

TEST(Bluetooth, OnlyAPairedCallerIsLetInWithoutAQuestion) {
    Personality pages = pages_Default();
    pages.set(bluetooth_mode, 0, 0, BT_MODE_TAKES_CALLS);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        panel("bt near Laptop", 2000);
        panel("bt connect Laptop");
        EXPECT_TRUE(simPanel_WaitFor("Pair with")) << simPanel_Text();
        panel("bt drop Laptop");  // it has waited for long enough
        simPanel_Press("right");
        EXPECT_TRUE(simPanel_WaitFor("Could not")) << simPanel_Text();
        for (const std::string key : {"left", "right"}) {
            panel("bt connect Laptop");
            EXPECT_TRUE(simPanel_WaitFor("Pair with")) << simPanel_Text();
            simPanel_Press(key);
            sim_RunFor(2000);
            EXPECT_EQ(isConnected("Laptop"), key == "right");
        }
        menu(BT_MENU_DROP, 0);
        btPeers_Find("Laptop")->pin = "8642";  // it wouldn't be paired again
        panel("bt connect Laptop", 2000);
        EXPECT_TRUE(modemAnswers());
    }));
}

TEST(Bluetooth, AHeadsetOutlivesAnEngineStartButWaitsForTheNextUser) {
    const FleetMemory<unsigned> starts;
    const auto driver = [&] {
        constexpr const char* BREAKS[] = {"ignition off 1000", "ignition off 1000",
                                          "ignition off 9000", "ignition off 1000"};
        constexpr bool isBack[] = {false, false, true, false, false};
        const unsigned start = starts.records[0]++;
        btPeers_Find("Headset")->near = true;
        sim_RunFor(start == 1 ? 400 : 5000);  // once the engine has stalled
        EXPECT_EQ(isConnected("Headset"), isBack[start]) << start;
        if (start == 0) choose("Headset");
        if (start < std::size(BREAKS)) eachStart_GoOff(BREAKS[start]);
    };
    sim_Fleet({{[&] { eachStart_Run(driver); },
                [](Personality& pages) { pages.set(bluetooth_mode, 0, 0, BT_MODE_BY_HAND); }}});
}

TEST(Bluetooth, AtTheStartTheUserSaysWhoMayConnect) {
    Personality pages = pages_Default();
    pages.set(bluetooth_mode, 0, 0, BT_MODE_WALKS);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        choose("Headset");
        ASSERT_TRUE(isConnected("Headset"));
    }));
    for (const bool may : {false, true}) {
        EXPECT_TRUE(sim_WithSameRadio([=] {
            for (BtPeer& peer : btPeers_All()) peer.near = true;
            ASSERT_TRUE(simPanel_WaitFor("Let Headset")) << simPanel_Text();
            simPanel_Press(may ? "right" : "left");
            for (int i = 0; i < 30; i++, sim_RunFor(100))
                ASSERT_FALSE(simPanel_Text().starts_with("Could not")) << may;
            EXPECT_EQ(isConnected("Headset"), may);
        }));
    }
}

TEST(Bluetooth, ADeviceMayHaveAPinOfItsOwn) {
    Personality pages = pages_Default();
    pages.set(pairingCode_name, 1, "Headset");
    pages.set(pairingCode_code, 1, "1234");
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        btPeers_Find("Headset")->pin = "1234";
        btPeers_Find("Laptop")->pin = "0000";  // as all others
        for (const char* name : {"Headset", "Laptop"}) {
            choose(name);
            EXPECT_TRUE(isConnected(name)) << name;
        }
    }));
}

TEST(Bluetooth, WhoeverAnswersACallPairsNoStranger) {
    const auto isCalled = [](bool asksBefore) {
        sim_StartRadio();
        panel("bt near Laptop", 2000);
        if (asksBefore) {
            panel("bt connect Laptop");
            EXPECT_TRUE(simPanel_WaitFor("Pair with")) << simPanel_Text();
        }
        EXPECT_TRUE(simPanel_WaitFor("Call from", 15'000)) << simPanel_Text();
        if (!asksBefore) panel("bt connect Laptop", 2000);
        simPanel_Press("right");
        sim_RunFor(3000);
        EXPECT_FALSE(isConnected("Laptop"));
        if (asksBefore) {  // another notice doesn't bring the question back
            osMsg_PostCall(TASK_ID_UIMMI_ENGINE,
                           [] { dlg_ShowLinkEvent(BT_NEWS_FAULT, "", 0, BT_LINK_NONE); });
            EXPECT_TRUE(simPanel_WaitFor("has / failed")) << simPanel_Text();
            EXPECT_FALSE(simPanel_WaitFor("Pair with", 5000)) << simPanel_Text();
        }
    };
    const auto calls = [] {
        sim_StartRadio();
        sim_RunFor(8000);
        SimController().ask("d012345-12346", 10'000);
    };
    const auto change = [](Personality& pages) {
        constexpr uint16_t SELECTIVE = 5;
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(bluetooth_mode, 0, 0, BT_MODE_TAKES_CALLS);
    };
    for (const bool asksBefore : {false, true})
        sim_Fleet({{[&] { isCalled(asksBefore); }, change}, {calls, change}});
}

TEST(Bluetooth, ASilentControllerAndACrowdStopNothing) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        panel("bt controller silent");
        search();
        EXPECT_FALSE(btChip_IsPowered());
        EXPECT_NE(sim_NewErrors(), "");
        panel("bt controller 13");
        choose("Laptop");
        for (uint64_t address = 1; address <= 300; address++) {
            btPeers_All().push_back({.name = "Stranger", .address = address, .near = true});
        }
        search();
        menu(BT_MENU_DROP, 0);
        menu(BT_MENU_CONNECT, 0);
        EXPECT_TRUE(modemAnswers());
        EXPECT_EQ(sim_NewErrors(), "");
        EXPECT_TRUE(panel_Do("bt near Toaster").refused);
    }));
}

TEST(Bluetooth, ASearchWithoutAControllerSaysSo) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        panel("bt controller silent");
        std::string shown = user_Chooses("Bluetooth/Search");
        for (int i = 0; i < 40; i++) shown += user_Waits(500);
        EXPECT_NE(shown.find("Bluetooth has / failed"), std::string::npos) << shown;
        EXPECT_EQ(shown.find("No devices"), std::string::npos);
    }));
}

TEST(Bluetooth, WhoeverAsksFirstHasTheSerialPort) {
    const std::string aux = "serial/v0?port=AUX";
    const std::string settings = sim_Encoded(api_SerialPortSettings{true, 9600, true, 1});
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [&] {
        SimClient client;
        EXPECT_EQ(client.put(aux, settings), "2.04");
        user_Chooses("Bluetooth/Search");
        EXPECT_TRUE(simPanel_WaitFor("port is")) << simPanel_Text();

        // Once the application has died, only somebody who is connected keeps it.
        client.manner = SimClient::IS_SILENT;
        SimInterface mirror("10.0.0.2");
        mirror.comesBack = true;
        std::optional<SimCaller> caller(4005);
        sim_RunFor(180'000);
        const auto canSearch = [] {
            search();
            return btMgr_IsScanning();
        };
        EXPECT_FALSE(canSearch());
        caller.reset();
        EXPECT_TRUE(canSearch());
    }));
    EXPECT_TRUE(sim_WithSameRadio([&] {
        SimClient client;
        search();
        EXPECT_EQ(client.put(aux, settings), "5.03 Bluetooth has the port");
        EXPECT_EQ(client.get(aux), "5.03 Bluetooth has the port");
    }));
}

TEST(Bluetooth, WhateverGoesWrongAFreshConnectionWorks) {
    sim_PlaySeeds(6, [](uint32_t seed) {
        ASSERT_TRUE(sim_WithNewRadio(
            pages_Default(),
            [=] {
                std::minstd_rand chance(seed);
                choose("Laptop");
                fleetHealth_NoteHeap();
                btChip_Misbehave(seed);
                for (int step = 0; step < 40; step++) {
                    const std::string name = btPeers_All()[chance() % 3].name;
                    const uint32_t ms = chance() % 600;
                    const std::string verbs[] = {"near ",    "near ", "away ",
                                                 "connect ", "drop ", "audio-off "};
                    const uint32_t what = chance() % 8;
                    if (what == 0) {
                        choose(name, ms);
                    } else if (what < 3) {
                        panel("bt " + verbs[chance() % 6] + name, ms);
                    } else {
                        const auto operation = static_cast<BtMenuOperation>(
                            what < 5 ? uint32_t{BT_MENU_CONNECT}
                                     : 1 + chance() % BT_MENU_CONNECTABLE);
                        menu(operation, chance() % 2, "Other", ms);
                    }
                }
                btChip_Misbehave(0);
                for (BtPeer& peer : btPeers_All()) btPeers_SetNear(peer, false);
                sim_RunFor(12'000);
                for (int twice = 0; twice < 2; twice++) menu(BT_MENU_CANCEL);
                menu(BT_MENU_FORGET_ALL, 0, "", 4000);
                choose("Laptop");
                EXPECT_TRUE(modemAnswers());
                EXPECT_EQ(fleetHealth_Heap(), "");
            }))
            << "seed " << seed;
    });
}

TEST(Bluetooth, TheConsolePairsForNormalService) {
    sim_MakeRadio(pages_Default());
    EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [] {
                  SimTerminal console(0);
                  sim_StartRadio('%');
                  panel("bt near Laptop", 3000);
                  btPeers_Find("Laptop")->toRadio = "hello";
                  const struct {
                      const char* line;
                      const char* answer;
                  } steps[] = {
                      {"scan", "BT stack not activated"},
                      {"what", "\tPower down bluetooth service\r"},
                      {"start", "BLUETOOTH ACTIVATED SUCCESSFULLY"},
                      {"start", "{C03}"},
                      {"scan", "FOUND: Laptop DEVADDR: 02:00:00:00:00:B2  DEVICE_ID: 0"},
                      {"pair 1", "Index too large"},
                      {"pair 0", "PAIRING COMPLETED SUCCESSFULLY"},
                      {"connect 0 2", "Have you discovered profiles yet?"},
                      {"discover 0", "SERVICE MASK: 0x04"},
                      {"connect 0 2", "LEN:5 \r< 68 65 6c 6c ..."},
                      {"stop", "DEACTIVATED SUCCESSFULLY"},
                      {"start", "BLUETOOTH ACTIVATED SUCCESSFULLY"},
                      {"list paired", "0 : Laptop : paired : unconnected"},
                  };
                  for (const auto& step : steps) {
                      console.written.clear();
                      console.type(std::string("553 ") + step.line + "\r");
                      sim_RunFor(2000);
                      EXPECT_NE(console.written.find(step.answer), std::string::npos)
                          << step.line << ": " << console.written;
                  }
              }));
    EXPECT_TRUE(sim_WithSameRadio([] {
        panel("bt near Laptop");
        search();
        menu(BT_MENU_CONNECT, 0);
        EXPECT_TRUE(modemAnswers());
    }));
}

TEST(Bluetooth, ALostDeviceDoesNotKeepTheUserFromAnother) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        choose("Headset");
        panel("bt near Laptop");
        panel("bt away Headset", 15'000);
        user_Chooses("Bluetooth/Search");
        sim_RunFor(3000);  // it would try the headset meanwhile
        EXPECT_TRUE(simPanel_WaitFor("[Laptop]")) << simPanel_Text();
        simPanel_Press("right");
        EXPECT_TRUE(simPanel_WaitFor("Connected to")) << simPanel_Text();
        EXPECT_EQ(paired(), "Headset Laptop* ");
    }));
}

TEST(Bluetooth, ALostDeviceThatIsTriedDoesNotCoverTheListOfAll) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        choose("Headset");
        panel("bt away Headset", 5000);
        user_Chooses("Bluetooth/Devices");
        for (uint32_t tenth = 0; tenth < 100; tenth++) {
            ASSERT_NE(simPanel_Text().find("[Headset]"), std::string::npos) << simPanel_Text();
            sim_RunFor(100);
        }
    }));
}

TEST(Bluetooth, ASpareHeadsetTakesThePlaceOfTheFormerOneForGood) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        BtPeer spare = *btPeers_Find("Headset");
        spare.name = "Spare";
        spare.address++;
        btPeers_All().push_back(spare);
        choose("Headset");
        air_PutTestCarrier(440'100'000, -700, 0);
        sim_RunFor(2000);
        panel("bt away Headset", 2000);
        choose("Spare");
        panel("bt near Headset", 15'000);
        EXPECT_EQ(paired(), "Headset Spare* ");
        EXPECT_TRUE(btPeers_Find("Spare")->hasAudio);
    }));
}
