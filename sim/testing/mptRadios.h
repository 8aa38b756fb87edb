// Radios in service at an MPT1327 site, for tests of their calls: units 200, 201 and so on, which
// are dialled 40, 41 and written 0100c8, 0100c9 at a terminal.
#pragma once
#include <sstream>

#include "platform/osClock.h"
#include "sim/board/panel.h"
#include "sim/testing/simSite.h"
#include "sim/testing/trunkedRadios.h"

constexpr uint32_t MPT_ALL_REGISTERED_MS = 4000;

// Radios keep step by it: since all were registered.
inline double secondsNow() {
    return (static_cast<double>(osClock_Milliseconds()) - MPT_ALL_REGISTERED_MS) / 1000;
}
inline void listenUntil(TrunkedRadio& radio, double seconds) {
    const uint64_t endMs = MPT_ALL_REGISTERED_MS + static_cast<uint64_t>(seconds * 1000);
    if (endMs > osClock_Milliseconds()) sim_RunFor(endMs - osClock_Milliseconds());
    radio.listen(0);
}

// What the terminal hears until then, without the reports of the radio's state.
inline std::string toldUntil(TrunkedRadio& radio, double seconds) {
    listenUntil(radio, seconds);
    std::istringstream heard(radio.heard());
    std::string told;
    for (std::string message; heard >> message;) {
        if (!message.starts_with("b2") && !message.starts_with("b3") && !message.starts_with("b5"))
            told += (told.empty() ? "" : " ") + message;
    }
    return told;
}
inline std::string toldFor(TrunkedRadio& radio, double seconds) {
    return toldUntil(radio, secondsNow() + seconds);
}

inline bool panelSays(const char* command, const std::string& text) {
    return panel_Do(command).text.find(text) != std::string::npos;
}
inline bool isOnControlChannel() {
    return panelSays("rf", "420.0625") && panelSays("rf", "transmitter  off");
}

// Each part begins at second 0. A failure shows what the site has printed.
inline std::string sim_MptFleet(const SimSite& site, const std::vector<TrunkedPart>& parts,
                                const PagesChange& change = {}, uint64_t seed = 0) {
    std::vector<TrunkedPart> inService;
    for (const TrunkedPart& part : parts) {
        inService.push_back([part](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            toldUntil(radio, 0);
            part(radio);
        });
    }
    const size_t before = site.printed().size();
    std::vector<FleetRadio> radios;
    for (const TrunkedPart& part : inService)
        radios.push_back(sim_TrunkedRadio(SIM_MPT, part, change));
    const AirRun run = fleet_Run(
        radios, [] { return !testing::Test::HasFailure(); }, seed);
    EXPECT_TRUE(run.passed) << site.printed().substr(before);
    return run.air;
}
