// What the radio switches on for its user: amplifier, levels, headset, horn, lights, output lines.
// All of it is begun and broken off in any order. Afterwards nothing is on that nobody asks for,
// and the next use of each works; a radio that is switched off meanwhile drives nothing.
#include <algorithm>
#include <random>

#include "cp/audio/alertTones.h"
#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "pers/channel/lowPower.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "platform/osClock.h"
#include "settings/radio.h"
#include "sim/bluetooth/btPeers.h"
#include "sim/board/headChip.h"
#include "sim/board/pins.h"
#include "sim/board/rfBlock.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/runEnd.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint32_t HORN = 37, BUSY = 38, TRANSMITS = 39;  // pins

struct Chance {
    std::mt19937 random;
    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(random() % (most + 1)); }
};

void note(const std::string& what) {
    if (sim_Asked("DIARY", 0) == 0) return;
    printf("%u %s; %s", static_cast<uint32_t>(osClock_Milliseconds()), what.c_str(),
           panel_Do("audio").text.c_str());
}
void does(const char* command) {
    note(command);
    panel_Do(command);
}

void silence(bool on) {
    osMsg_Send(TASK_ID_CP, AudioInhibit{.source = AUDIO_EMERGENCY_SILENCE, .on = on});
}
void choosePower(bool chosen) {
    const uint32_t level = chosen ? 1 : 7;
    osMsg_Send(TASK_ID_CP, TxPowerChoice{.level = level, .chosen = chosen});
}
void limitPower(bool on) { osMsg_Call<limitMode_Set>(TASK_ID_PERS, on); }
void stun(bool on) {
    radioSvc_SetStunKillState(on ? RADIO_STUNNED : RADIO_ENABLED, STUNNED_ON_CHANNEL);
}
void ring() { pers_Post(RxCallNotice{.profile = 1}); }
void playAlert() {
    constexpr uint32_t ALERT = 34;
    osMsg_Call<alertQ_Play>(TASK_ID_PERS, ALERT, nullptr, uint16_t{0});
}

struct Deed {
    const char* name;
    void (*begin)();
    void (*end)();  // null: it ends by itself
};
constexpr size_t CARRIER = 0;
constexpr Deed deeds[] = {
    {"carrier", [] { panel_Do("carrier 440.1 -70"); }, [] { panel_Do("carrier off"); }},
    {"talk", [] { panel_Do("talk on"); }, [] { panel_Do("talk off"); }},
    {"accessory", [] { panel_Do("accessory in"); }, [] { panel_Do("accessory out"); }},
    {"headset away", [] { panel_Do("bt away Headset"); }, [] { panel_Do("bt near Headset"); }},
    {"headset silent", [] { panel_Do("bt audio-off Headset"); }, nullptr},
    {"alert", playAlert, nullptr},
    {"call", ring, nullptr},
    {"silence", [] { silence(true); }, [] { silence(false); }},
    {"stun", [] { stun(true); }, [] { stun(false); }},
    {"low power", [] { limitPower(true); }, [] { limitPower(false); }},
    {"terminal's power", [] { choosePower(true); }, [] { choosePower(false); }},
};

void play(Chance& chance) {
    constexpr uint32_t mostMs[] = {0, 20, 200, 1000, 4000};
    for (int i = 0; i < 40; i++) {
        const Deed& deed = deeds[chance.random() % std::size(deeds)];
        const bool ends = deed.end != nullptr && chance.upTo(1);
        note(std::string(deed.name) + (ends ? " ends" : ""));
        (ends ? deed.end : deed.begin)();
        sim_RunFor(chance.upTo(mostMs[chance.random() % std::size(mostMs)]));
    }
}

// In any order, too: each may meet what the others leave behind. The carrier goes last, since a
// pause between all talkers would hide much.
void endAll(Chance& chance) {
    std::vector<const Deed*> left;
    for (const Deed& deed : deeds) {
        if (deed.end != nullptr && &deed != &deeds[CARRIER]) left.push_back(&deed);
    }
    std::shuffle(left.begin(), left.end(), chance.random);
    for (const Deed* deed : left) {
        note(std::string(deed->name) + " ends");
        deed->end();
        sim_RunFor(chance.upTo(300));
    }
    sim_RunFor(20'000);
}

struct Sight {  // of a radio that is left alone, and of each use
    std::string driven, heard, alert, sent;
};

std::string driven() {
    std::string text;
    for (const uint32_t pin : {HORN, BUSY, TRANSMITS}) text += pins_Shown(pin) ? '1' : '0';
    for (unsigned port = 0; port < 4; port++) text += " " + std::to_string(headChip_Port(port));
    return text + (rfBlock_OnAir().keyed ? " transmits" : "");
}

std::string heard() {
    constexpr uint16_t GAIN = 87;
    const std::string audio = panel_Do("audio").text;
    const bool isLost = audio.starts_with("headset") && !btPeers_Find("Headset")->hasAudio;
    return isLost ? "nothing: the headset has no sound link"
                  : audio + "gain " + std::to_string(dspChip_Word(dspChip_Last(GAIN), 0));
}

Sight look() {
    Sight sight;
    deeds[CARRIER].begin();
    sim_RunFor(1000);
    playAlert();
    for (int i = 0; i < 50 && sight.alert.empty(); i++) {
        sim_RunFor(20);
        if (panel_Do("audio").text.find("an alert") != std::string::npos) sight.alert = "heard";
    }
    deeds[CARRIER].end();
    sim_RunFor(5000);
    for (const char* command : {"bt talk Headset on", "bt talk Headset off"}) {
        panel_Do(command);  // the sound follows the talk key
        sim_RunFor(2000);
    }
    deeds[CARRIER].begin();  // the next talker, for whom a headset is asked again
    sim_RunFor(4000);
    sight.heard = heard();
    deeds[CARRIER].end();
    sim_RunFor(5000);
    panel_Do("talk on");
    sim_RunFor(1000);
    sight.sent = std::to_string(rfBlock_OnAir().powerMw) + " mW";
    panel_Do("talk off");
    sim_RunFor(60'000);
    sight.driven = driven();
    note(sight.driven + " | " + sight.heard + " | " + sight.alert + " | " + sight.sent);
    return sight;
}

void connectHeadset() {
    user_Does("bt near Headset");
    user_Chooses("Bluetooth/Search");
    ASSERT_TRUE(simPanel_WaitFor("[Headset]")) << simPanel_Text();
    simPanel_Press("right");
    ASSERT_TRUE(simPanel_WaitFor("Connected to")) << simPanel_Text();
    simPanel_Press("left left left");
}

Personality pages() {
    Personality pages = pages_Default();
    pages.set(options_boostInternal, 0, 0, 1);
    pages.set(options_boostAccessory, 0, 0, 1);
    return pages;
}

void begin(uint32_t seed) {
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_OUTSIDE_ALERT_TOGGLE);
    if (seed % 2 != 0) connectHeadset();
    sim_RunFor(90'000);
}

}  // namespace

TEST(LinesChance, WhateverWasBegunTheNextUseWorks) {
    sim_PlaySeeds(6, [](uint32_t seed) {
        EXPECT_TRUE(sim_WithNewRadio(pages(), [seed] {
            Chance chance{std::mt19937(seed)};
            begin(seed);
            const Sight before = look();
            play(chance);
            endAll(chance);
            const Sight after = look();
            EXPECT_EQ(after.driven, before.driven);
            EXPECT_EQ(after.heard, before.heard);
            EXPECT_EQ(after.alert, before.alert);
            EXPECT_EQ(after.sent, before.sent);
        }));
    });
}

TEST(LinesChance, ARadioThatIsOffDrivesNothing) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        // A new chip: the last seed's radio may have been stunned, and knows the headset.
        stateFiles_Clear(STATE_NOR);
        sim_MakeRadio(pages());
        const SimEnd end = sim_Boot(~0u, [seed] {
            sim_StartRadio();
            sim_RunFor(3000);
            Chance chance{std::mt19937(seed)};
            begin(seed);
            play(chance);
            static SimEvent later{.run = [](SimEvent*) {
                const std::string now = driven();
                if (now != "000 0 0 0 0") printf("a radio that is off drives %s\n", now.c_str());
                sim_Note(now != "000 0 0 0 0");
                runEnd_Leave(RUN_END_POWER_CUT);
            }};
            simClock_At(&later, simClock_Now() + osClock_MsToRaw(30'000));
            does("ignition off");
            sim_RunFor(60'000);
        });
        EXPECT_EQ(end, SIM_POWER_CUT);
        EXPECT_EQ(sim_Noted(), 0u);
    });
}
