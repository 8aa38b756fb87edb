// How soon a radio has judged an MPT1327 channel, has service, and has its requests served.
#include <cmath>

#include "platform/osClock.h"
#include "sim/testing/mptRadios.h"
#include "tests/bench/bench.h"
#include "trunking/hunting/huntMachine.h"

namespace {

constexpr double SLOT_MS = 320.0 / 3, WORD_MS = SLOT_MS / 8;

double byRadio(const std::function<double(TrunkedRadio&)>& measure) {
    double& result = bench_SharedNumber();
    sim_TrunkedFleet(SIM_MPT, {[&](TrunkedRadio& radio) { result = measure(radio); }});
    return result;
}

// Of the first line with this text from a place on, which moves there. A line begins with its
// seconds, behind so many other characters.
double msOf(const std::string& lines, const char* text, size_t* place, size_t skipped = 3) {
    *place = lines.find(text, *place);
    if (*place == std::string::npos) return NAN;
    return atof(lines.c_str() + lines.rfind('\n', *place) + 1 + skipped) * 1000;
}

// The slowest of twelve preferred hunts, each at another moment of the site's slot.
double judging(const char* channel) {
    const SimSite site("mpt");
    return byRadio([channel](TrunkedRadio& radio) {
        double slowest = 0;
        for (uint32_t round = 0; round < 12; round++) {
            if (!radio.awaitService()) return double{NAN};
            radio.listen(10 * round);
            radio.trace.clear();
            hunt_PostHuntRequest(HUNT_KIND_PREFERRED);
            radio.listen(1000);
            size_t place = 0;
            const double begin = msOf(radio.trace, channel, &place);
            place += strlen(channel);
            const double took = msOf(radio.trace, "HUNT", &place) - begin;
            if (!(took <= slowest)) slowest = took;
        }
        return slowest;
    });
}
double channelWithSite() { return judging("PREF HUNT CH=0005"); }
double emptyChannel() { return judging("PREF HUNT CH=0021"); }

double secondsOfService(TrunkedRadio& radio) {
    size_t place = 0;
    radio.awaitTrace("SA Svc_St", 20'000);
    return msOf(radio.trace, "SA Svc_St", &place) / 1000;
}

double switchOn() {
    const SimSite site("mpt");
    double& result = bench_SharedNumber();
    sim_TrunkedRadioTwice(
        SIM_MPT, secondsOfService, [] {},
        [&](TrunkedRadio& radio) { result = secondsOfService(radio); });
    return result;
}

double toNeighbour() {
    const SimSite first("mpt"), second("mpt", 2);
    second.type("level -80");
    return byRadio([&](TrunkedRadio& radio) {
        radio.awaitTrace("ADJ SITE BCAST", 20'000);
        radio.trace.clear();
        first.type("level -140");
        const double endSeconds = static_cast<double>(osClock_Milliseconds()) / 1000;
        return secondsOfService(radio) - endSeconds;
    });
}

// The site prints its answer with the fifth word of a slot; the air notes a word at its end.
double firstBit() {
    constexpr double ON_THE_WAY_MS = 5;
    const SimSite site("mpt");
    const std::string air = sim_TrunkedFleet(SIM_MPT, {secondsOfService});
    size_t inAir = 0, inSite = 0;
    const double bitMs = msOf(air, "word", &inAir, 0) - WORD_MS;
    const double slotEndMs =
        msOf(site.printed(), "> ACK", &inSite, 0) + 3 * WORD_MS + ON_THE_WAY_MS;
    return SLOT_MS - fmod(slotEndMs - bitMs, SLOT_MS);
}

// The slowest of ten, each at another moment of the site's slot.
double serving(const char* request, bool (*isServed)(TrunkedRadio& radio)) {
    const SimSite site("mpt");
    double& slowest = bench_SharedNumber();
    const auto caller = [&](TrunkedRadio& radio) {
        slowest = 0;
        for (int round = 0; round < 10; round++) {
            toldUntil(radio, 2 + (round * 30 + round / 10.0) * SLOT_MS / 1000);
            const double begin = secondsNow();
            radio.send(request);
            radio.awaitUntil([&] { return isServed(radio); }, 2000);
            slowest = std::max(slowest, secondsNow() - begin);
            radio.listen(300);
            radio.send("86");
        }
    };
    sim_MptFleet(site, {caller, [](TrunkedRadio& other) { listenUntil(other, 35); }});
    return slowest;
}
double groupCall() {
    return serving("B790", [](TrunkedRadio&) { return panelSays("rf", "420.4625"); });
}
double status() {
    return serving("800100C90005", [](TrunkedRadio& radio) { return radio.await("c0", 0) != ""; });
}

// After tuning, the slot that has just begun is lost. Then comes a whole one, and with the first
// two words of the next the channel is judged. The trace rounds both ends.
constexpr double TUNING_MS = 21, ROUNDED_MS = 1;
constexpr double JUDGED_MS = TUNING_MS + 2 * SLOT_MS + 2 * WORD_MS + ROUNDED_MS;

constexpr Figure figures[] = {
    {"MPT1327: a channel with a site is judged, radio's time", "ms", AT_MOST, JUDGED_MS,
     channelWithSite},
    {"MPT1327: an empty channel is judged, radio's time", "ms", AT_MOST, 40, emptyChannel},
    {"MPT1327: switch-on to service, radio's time", "s", AT_MOST, 2.5, switchOn},
    {"MPT1327: site's end to service next door, radio's time", "s", AT_MOST, 7, toNeighbour},
    {"MPT1327: Aloha to a request's first bit, at the soonest", "ms", AT_LEAST, 10, firstBit},
    {"MPT1327: Aloha to a request's first bit, at the latest", "ms", AT_MOST, 20, firstBit},
    {"MPT1327: dialling a group to its channel, radio's time", "s", AT_MOST, 0.5, groupCall},
    {"MPT1327: a status is acknowledged, radio's time", "s", AT_MOST, 0.75, status},
};

}  // namespace

constinit const std::span<const Figure> huntingFigures = figures;
