// Radios of the fleet that have registered at a DMR site, and call each other there. Their parts
// begin together, at DMR_CALLS_BEGIN_MS; each must end in service and without a call.
#pragma once
#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrTraffic.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/simSite.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"

constexpr uint32_t DMR_CALLS_BEGIN_MS = 6000;

// Seconds since the parts have begun.
inline uint32_t simDmr_MsOf(double seconds) {
    return DMR_CALLS_BEGIN_MS + static_cast<uint32_t>(seconds * 1000);
}
inline void simDmr_At(double seconds) { sim_RunUntil(simDmr_MsOf(seconds)); }
inline void simDmr_Speak(double fromS, double untilS) {
    simDmr_Talk(simDmr_MsOf(fromS), simDmr_MsOf(untilS));
}

// "5/1" and the like, with "idle", "sets up", "rings", "in a call" and so on behind it.
inline std::string simDmr_Whereabouts() {
    constexpr const char* phases[] = {"idle", "sets up", "rings", "in a call", "interrupts", "off"};
    const uint16_t channel = hunt_GetCurrentChannel();
    std::string text = std::to_string(hunt_ChannelOf(channel)) +
                       (channel & HUNT_KEY_SLOT_1 ? "/1 " : "/2 ") + phases[dmrCall_GetPhase()];
    if (dmrTch_State() == TCH_TX_ACTIVE) text += ", talks";
    if (audioPage_Text().find("DMR") != std::string::npos) text += ", hears";
    if (hunt_GetState() != HUNT_IN_SERVICE) text += ", no service";
    return text;
}
inline std::string simDmr_WhereAt(double seconds) {
    simDmr_At(seconds);
    return simDmr_Whereabouts();
}

// What the terminal has heard since the last time, without the reports of the radio's state and
// channel.
inline std::string simDmr_Told(TrunkedRadio& radio) {
    radio.listen(0);
    std::erase_if(radio.messages, [](const std::string& one) {
        return one.starts_with("b2") || one.starts_with("b5");
    });
    return radio.heard();
}

inline FleetRadio simDmr_Caller(const TrunkedPart& part, const PagesChange& change = {}) {
    const auto whole = [part](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService()) << radio.trace;
        simDmr_At(0);
        radio.heard();
        part(radio);
        radio.listen(1500);
        EXPECT_TRUE(simDmr_Whereabouts().ends_with("/1 idle")) << simDmr_Whereabouts();
    };
    return sim_TrunkedRadio(SIM_DMR, whole, change);
}

inline void simDmr_Calls(const SimSite& site, const std::vector<TrunkedPart>& parts,
                         const PagesChange& change = {}, uint64_t seed = 0) {
    std::vector<FleetRadio> radios;
    for (const TrunkedPart& part : parts) radios.push_back(simDmr_Caller(part, change));
    const bool passed = fleet_Run(
                            radios, [] { return !testing::Test::HasFailure(); }, seed)
                            .passed;
    EXPECT_TRUE(passed) << site.printed();
}

// True when the site has printed these, in this order.
inline testing::AssertionResult simDmr_Printed(const SimSite& site,
                                               std::initializer_list<std::string> texts) {
    const std::string printed = site.printed();
    size_t place = 0;
    for (const std::string& text : texts) {
        place = printed.find(text, place);
        if (place == std::string::npos) {
            return testing::AssertionFailure() << "no \"" << text << "\" in\n" << printed;
        }
    }
    return testing::AssertionSuccess();
}
