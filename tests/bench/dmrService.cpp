// How soon radios have service at a DMR tier III site, and how they answer its gateway's echoes.
#include <algorithm>
#include <cmath>

#include "platform/osClock.h"
#include "sim/testing/trunkedRadios.h"
#include "tests/bench/bench.h"

namespace {

constexpr char REPLY[] = "reply from 10.1.0.1";

double seconds() { return static_cast<double>(osClock_Milliseconds()) / 1000; }

// Of the trace's line, which begins with three other characters.
double secondsOfService(TrunkedRadio& radio) {
    if (!radio.awaitTrace("SA Svc_St", 20'000)) return NAN;
    const size_t line = radio.trace.rfind('\n', radio.trace.find("SA Svc_St")) + 1;
    return atof(radio.trace.c_str() + line + 3);
}

double switchOn() {
    const SimSite site("dmr", 2);  // not the first channel that it would try
    double& result = bench_SharedNumber();
    sim_TrunkedRadioTwice(
        SIM_DMR, secondsOfService, [] {},
        [&](TrunkedRadio& radio) { result = secondsOfService(radio); });
    return result;
}

double tenRadios() {
    const SimSite site("dmr");
    site.type("habit backoff 6");
    std::vector<const double*> results;
    std::vector<TrunkedPart> parts;
    for (int unit = 1; unit <= 10; unit++) {
        double* result = &bench_SharedNumber();
        results.push_back(result);
        parts.push_back([result](TrunkedRadio& radio) { *result = secondsOfService(radio); });
    }
    sim_TrunkedFleet(SIM_DMR, parts);
    double last = 0;
    for (const double* result : results) {
        if (std::isnan(*result)) return NAN;
        last = std::max(last, *result);
    }
    return last;
}

double inService(const std::function<double(TrunkedRadio&, const SimSite&)>& measure) {
    const SimSite site("dmr");
    double& result = bench_SharedNumber();
    const auto part = [&](TrunkedRadio& radio) {
        radio.awaitService();
        radio.listen(1500);
        result = measure(radio, site);
    };
    sim_TrunkedFleet(SIM_DMR, {part});
    return result;
}

double echo() {
    return inService([](TrunkedRadio& radio, const SimSite& site) {
        const double begin = seconds();
        site.type("ping 2001");
        return radio.awaitSite(site, REPLY) ? seconds() - begin : NAN;
    });
}

double echoesWithLosses() {
    return inService([](TrunkedRadio& radio, const SimSite& site) {
        site.type("errors 10");
        for (size_t sent = 1; sent <= 100; sent++) {
            site.type("ping 2001");
            while (site.timesPrinted("reply from") < sent) radio.listen(500);  // or "no reply"
        }
        return static_cast<double>(site.timesPrinted(REPLY));
    });
}

constexpr Figure figures[] = {
    {"DMR tier III: switch-on to service, radio's time", "s", AT_MOST, 2.5, switchOn},
    {"DMR tier III: ten radios have registered, radio's time", "s", AT_MOST, 10, tenRadios},
    {"DMR tier III: an echo of 64 octets, radio's time", "s", AT_MOST, 3, echo},
    {"DMR tier III: 100 echoes, a tenth of the bursts lost", "back", AT_LEAST, 100,
     echoesWithLosses},
};

}  // namespace

constinit const std::span<const Figure> dmrServiceFigures = figures;
