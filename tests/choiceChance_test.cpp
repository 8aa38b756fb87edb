// A user, a controller and an application choose channels, scans, presets and calls by DTMF at any
// moment, also while the radio talks or calls for help. Whatever becomes of each, the next choice
// counts, everybody is told the same, and no telephone line stays open.
#include <algorithm>
#include <random>
#include <set>

#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/messages/sendJob.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/position.h"
#include "settings/signalling.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint32_t PLAYS_MS = 60'000, CALM_MS = 35'000;

constexpr struct {
    uint32_t kind, target, sends;
} presets[] = {
    {PRESET_KIND_CHANNEL, WITH_CTCSS, PRESET_SENDS_SELECTIVE_CALL},
    {PRESET_KIND_CHANNEL, WITH_DCS, PRESET_SENDS_NOTHING},
    {PRESET_KIND_CHANNEL, SELECTIVE, PRESET_SENDS_SELECTIVE_CALL},
    {PRESET_KIND_SCAN_LIST, LIST_WATCH, PRESET_SENDS_SELECTIVE_CALL},
    {PRESET_KIND_SCAN_LIST, LIST_VOTING, PRESET_SENDS_NOTHING},
};

Personality program(uint32_t seed) {
    Personality pages = pages_Default();
    for (uint16_t record = 0; const auto& preset : presets) {
        pages.set(preset_kind, record, 0, preset.kind);
        pages.set(preset_channel, record, 0, preset.target);
        pages.set(preset_sends, record++, 0, preset.sends);
    }
    if (seed % 2 != 0) scene_SetMembers(pages, LIST_WATCH, {SIMPLEX});  // too short for a scan
    scene_AddStoredCall(pages);
    if (seed % 3 == 0) pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
    for (const SceneChannel channel : {SIMPLEX, WITH_CTCSS}) {
        if (seed % (2 + channel) == 0)
            pages.set(channel_busyLockout, channel, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    }
    return pages;
}

struct Scene {
    std::mt19937 chance;
    SimController port;
    SimApplication application;

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    std::string selector() {
        const std::string answer = application.get("comms/v0");
        return answer.substr(std::min<size_t>(answer.size(), 5));  // none while the radio is busy
    }
    std::string selectedItem() {
        const std::string path = selector();
        const auto info = sim_Decoded<api_CommsSelectorInfo>(application.get(path));
        const std::string item = path + "?index=" + std::to_string(info.current);
        return sim_Decoded<api_CommsInfo>(application.get(item)).address.text;
    }
};

void takePreset(uint32_t preset) {
    pers_PostFor(REQUESTER_UI, StoredSendRequest{.channel = SIMPLEX,
                                                 .subject = SEND_PRESET,
                                                 .place = static_cast<uint8_t>(preset),
                                                 .level = 100});
}
void scan(uint32_t list, ScanRequestKind operation) {
    pers_PostFor(REQUESTER_UI,
                 ScanRequest{.list = static_cast<uint16_t>(list), .operation = operation});
}

constexpr SceneChannel phoneChannels[] = {SIMPLEX, WITH_CTCSS, SELECTIVE};

constexpr void (*happenings[])(Scene& scene) = {
    [](Scene& scene) { takePreset(scene.upTo(std::size(presets) - 1)); },
    [](Scene& scene) { takePreset(scene.upTo(std::size(presets) - 1)); },
    [](Scene& scene) { scan(scene.upTo(2), SCAN_REQUEST_START); },
    [](Scene& scene) { scan(scene.upTo(2), SCAN_REQUEST_END); },
    [](Scene& scene) { scene.port.send("g" + std::to_string(1 + scene.upTo(4))); },
    [](Scene& scene) { scene.port.send("c"); },
    [](Scene& scene) { scene.port.send("s0500002009Hello"); },  // nobody has that number
    [](Scene& scene) {
        scene.application.put(scene.selector() + "?index=" + std::to_string(scene.upTo(5)));
    },
    [](Scene& scene) { scene_SendStoredCall(phoneChannels[scene.upTo(2)]); },
    [](Scene&) { simPanel_Press("left"); },
    [](Scene&) { simPanel_Press("right"); },
    [](Scene&) { panel_Do("talk on"); },
    [](Scene&) { panel_Do("talk off"); },
    [](Scene&) { panel_Do("talk off"); },
    [](Scene&) { scene_Carrier(SIMPLEX); },
    [](Scene&) { scene_Silence(SIMPLEX); },
    [](Scene&) { scene_Carrier(WITH_CTCSS, -70, SCENE_TONE); },
    [](Scene&) { scene_Silence(WITH_CTCSS); },
    [](Scene& scene) {
        scene_SendStoredCall(phoneChannels[scene.upTo(2)]);
        sim_RunFor(2500);
        simPanel_Press("right");
    },
    [](Scene&) { simPanel_Press("4 right"); },
    [](Scene&) { panel_Do("tilt 0 0 256"); },
    [](Scene&) { panel_Do("tilt -256 0 0"); },
    [](Scene& scene) { scene.port.send(scene.upTo(1) != 0 ? "f20" : "f21"); },
    [](Scene& scene) { scene.port.send("f22"); },
    [](Scene& scene) { scene.port.send("f22"); },
};

// The frequencies of telephone lines that have been dialled, and not hung up yet.
std::set<uint32_t> openLines;
void hearAsExchange(const AirMessage& message) {
    if (message.type != AIR_TONE || message.tone.kind != TONE_GENERATOR) return;
    if (message.tone.code == 2) openLines.insert(message.hz);
    if (message.tone.code == 3) openLines.erase(message.hz);
}

void play(Scene& scene) {
    air_Listen(hearAsExchange);
    while (osClock_Milliseconds() < PLAYS_MS) {
        happenings[scene.chance() % std::size(happenings)](scene);
        sim_RunFor(10 * scene.upTo(scene.upTo(2) == 0 ? 500 : 30));
    }
    panel_Do("talk off");
    panel_Do("tilt -256 0 0");
    scene_Silence(SIMPLEX);
    scene_Silence(WITH_CTCSS);
    scene.port.ask("f22", 3000);
    for (int calls = 0; calls < 3; calls++) scene.port.ask("c", 300);
    simPanel_Press("left left");
    for (const SceneList list : {LIST_SCAN, LIST_VOTING, LIST_WATCH}) {
        scan(list, SCAN_REQUEST_END);
        sim_RunFor(500);
    }
    sim_RunFor(CALM_MS);
}

void examine(Scene& scene) {
    EXPECT_EQ(simPanel_Text().find("Send this call?"), std::string::npos);
    EXPECT_FALSE(sendJob_AnyOnAir()) << "it is still connected";
    for (const uint32_t hz : openLines) ADD_FAILURE() << "a line stays open on " << hz << " Hz";
    EXPECT_FALSE(persScan_IsActive()) << simPanel_Text();
    for (uint32_t ms = 0; ms < CALM_MS; ms += 20) {
        sim_RunFor(20);
        ASSERT_FALSE(rfBlock_OnAir().keyed) << "it transmits by itself on " << scene_Transmits();
    }
    takePreset(0);
    EXPECT_TRUE(user_Waits(8000).starts_with("CTCSS")) << simPanel_Text();
    EXPECT_EQ(scene.selectedItem(), "CTCSS");
    scene.port.ask("g2", 3000);
    EXPECT_TRUE(simPanel_Text().starts_with("Repeater")) << simPanel_Text();
    EXPECT_EQ(scene.selectedItem(), "Repeater");
}

}  // namespace

TEST(ChoiceChance, TheLastOneCounts) {
    sim_PlaySeeds(5, [](uint32_t seed) {
        user_WithRadio(
            [seed] {
                Scene scene{.chance = std::mt19937(seed)};
                play(scene);
                examine(scene);
            },
            program(seed));
    });
}
