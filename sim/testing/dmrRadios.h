// Radios of the fleet on the two DMR channels of a new personality.
#pragma once
#include "dmr/conventional/dmrKeys.h"
#include "pers/interface/textMessages.h"
#include "settings/calls.h"
#include "settings/dmrSystems.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

enum SimDmrChannel : uint16_t { SIM_DMR_DIRECT = 6, SIM_DMR_REPEATER = 7 };  // their records
constexpr uint16_t SIM_DMR_PROFILE = 3, SIM_DMR_SETTINGS = 1;  // of tables profile and dmrProfile

// The run begins at 2000 ms, and must record no error.
inline FleetRadio simDmr_Radio(SimDmrChannel channel, std::function<void()> run,
                               std::function<void(Personality& pages)> change = {}) {
    return {[run] {
                sim_StartRadio();
                sim_RunUntil(2000);
                sim_NewErrors();
                run();
                EXPECT_EQ(sim_NewErrors(), "");
            },
            [channel, change](Personality& pages) {
                pages.set(powerUp_channel, 0, 0, channel);
                if (change) change(pages);
            }};
}

// Its microphone stays closed when somebody has acknowledged its alarm.
inline void simDmr_OnlyAlarms(Personality& pages) {
    pages.set(emergency_openMicrophoneSeconds, 0, 0, 0);
}

// To the statuses that it sends.
inline void simDmr_WantsAnswers(Personality& pages) {
    pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
}

// It tells its place, on requests too (LIP). `key` is that of its `reportTriggers`.
inline void simDmr_AllowPositions(Personality& pages, uint32_t key = 1) {
    constexpr uint32_t LIP = 6;
    pages.set(profile_locationChannel, SIM_DMR_PROFILE, 0, LIP);
    pages.set(profile_locationParameter, SIM_DMR_PROFILE, 0, key);
}

inline void simDmr_Talk(uint32_t fromMs, uint32_t untilMs) {
    sim_RunUntil(fromMs);
    buttons_Talk(true);
    sim_RunUntil(untilMs);
    buttons_Talk(false);
}

inline bool simDmr_HearsAt(uint32_t ms) {
    sim_RunUntil(ms);
    return audioPage_Text().find("DMR") != std::string::npos;
}

// Of this radio's bursts, those that it says so of don't reach the air.
inline void simDmr_Lose(std::function<bool(const AirBurst& burst)> isLost) {
    static const Mouth mouth = mouth_Connected();
    static std::function<bool(const AirBurst&)> asked;
    asked = std::move(isLost);
    Mouth lossy = mouth;
    lossy.burst = [](const AirBurst& burst) {
        if (!asked(burst)) mouth.burst(burst);
    };
    mouth_Connect(lossy);
}

inline void simDmr_SendText(ChannelEntry channel, uint32_t unit, const std::string& text) {
    TextRequest request{.channel = channel,
                        .target = TEXT_TARGET_UNIT,
                        .number = unit,
                        .textLength = static_cast<uint16_t>(text.size())};
    text.copy(request.text, sizeof request.text);
    pers_Post(request);
}

// A key for encrypted speech comes with the pages, and is taken out of them as the programming port
// does with new settings.
constexpr uint8_t SIM_DMR_KEY[] = {0xA1, 0xA2, 0xA3, 0xA4, 0xA5};
inline void simDmr_PutKey(Personality& pages, uint8_t keyId, size_t octets = sizeof SIM_DMR_KEY) {
    constexpr uint32_t NEW = 2, OF_40_BITS = 1;
    pages.set(privacyKey_state, 0, 0, NEW);
    pages.set(privacyKey_keyId, 0, 0, keyId);
    pages.set(privacyKey_algorithm, 0, 0, OF_40_BITS);
    for (uint32_t i = 0; i < octets; i++) pages.set(privacyKey_key, 0, i, SIM_DMR_KEY[i]);
}
inline bool simDmr_ImportKeys() {
    ParamDbEditSession* edit = nullptr;
    EXPECT_TRUE(paramDb_BeginEdit(1, &edit, false));
    EXPECT_TRUE(persStore_BeginWrite());
    const bool taken = dmrConv_ImportKeys(edit);
    if (taken) {
        EXPECT_EQ(paramDb_CommitEdit(&edit), 0);
    } else {
        paramDb_CloseEdit(&edit);
    }
    jointChange_Settle();
    persStore_EndWrite();
    return taken;
}

inline size_t simDmr_Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at++) count++;
    return count;
}
