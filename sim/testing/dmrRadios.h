// Radios of the fleet on the two DMR channels of a new personality.
#pragma once
#include "pers/interface/textMessages.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/paramFields.h"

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

inline void simDmr_SendText(uint16_t channel, uint32_t unit, const std::string& text) {
    TextRequest request{.channel = channel,
                        .target = TEXT_TARGET_UNIT,
                        .number = unit,
                        .textLength = static_cast<uint16_t>(text.size())};
    text.copy(request.text, sizeof request.text);
    pers_Post(request);
}

inline size_t simDmr_Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at++) count++;
    return count;
}
