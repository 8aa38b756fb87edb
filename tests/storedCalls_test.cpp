// What the directory and the menus keep for a channel: calls by DTMF, presets, one's own status.
#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "settings/radio.h"
#include "settings/signalling.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"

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
    } cases[] = {
        {"send", [] { simPanel_Press("right"); }, "Simplex "},
        {"cancel", [] { simPanel_Press("left"); }, "Simplex "},
        {"another channel", [] { SimController().ask("g3"); }, ""},
        {"a scan", [] { SimController().ask("g040011"); }, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&row] {
            scene_SendStoredCall(SIMPLEX);
            ASSERT_EQ(user_Waits(4000), "Send this call? / Cancel  Send");
            row.answer();
            EXPECT_EQ(sendsWithin(5000), row.sends);
            EXPECT_EQ(simPanel_Text().find("Send this call?"), std::string::npos);
            EXPECT_EQ(sendsWithin(45'000), "");
        }));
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
