// Radios of the fleet in a trunked system, each worked at its data terminal:
//
//     SimSite site("mpt");
//     sim_TrunkedFleet(SIM_MPT, {[](TrunkedRadio& one) { ... one.dial("41"); ... },
//                                [](TrunkedRadio& two) { ... two.await("a4"); ... }});
#pragma once
#include "settings/hunting.h"
#include "sim/sim.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/simSite.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

constexpr uint32_t TRUNKED_READY_MS = 2000;

// Starts the radio; its terminal has listened from the beginning.
struct TrunkedRadio : SimDataTerminal {
    explicit TrunkedRadio(bool isFramed = false) : SimDataTerminal(isFramed) {
        sim_StartRadio();
        sim_NewErrors();
        listen(TRUNKED_READY_MS);
    }

    // Listens until the site has printed the text so often.
    bool awaitSite(const SimSite& site, const std::string& text, uint32_t mostMs = 5000,
                   size_t times = 1) {
        return awaitUntil([&] { return site.timesPrinted(text) >= times; }, mostMs);
    }
};

using TrunkedPart = std::function<void(TrunkedRadio& radio)>;
using PagesChange = std::function<void(Personality& pages)>;

// One radio for sim_Fleet(). It may record no errors but those that its part has read.
inline FleetRadio sim_TrunkedRadio(SimSystem system, const TrunkedPart& part,
                                   const PagesChange& change = {}, bool framed = false) {
    return {[part, framed] {
                TrunkedRadio radio(framed);
                part(radio);
                EXPECT_EQ(sim_NewErrors(), "") << radio.trace;
            },
            [=](Personality& pages) {
                sim_PutIntoSystem(pages, system, framed);
                if (change) change(pages);
            }};
}

// Units 1, 2 and so on. Gives what was on the air.
inline std::string sim_TrunkedFleet(SimSystem system, const std::vector<TrunkedPart>& parts,
                                    const PagesChange& change = {}, uint64_t seed = 0) {
    std::vector<FleetRadio> radios;
    for (const TrunkedPart& part : parts) radios.push_back(sim_TrunkedRadio(system, part, change));
    return sim_Fleet(radios, seed);
}

// Unit 1, switched on twice. The sites begin anew with it.
void sim_TrunkedRadioTwice(SimSystem system, const TrunkedPart& first,
                           const std::function<void()>& between, const TrunkedPart& second,
                           const PagesChange& change = {});
