// How quickly a scan gets round its list, and how long a vote takes.
#include <cmath>
#include <cstdlib>
#include <utility>

#include "cp/scan/scanTrace.h"
#include "pers/interface/scanMessages.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/scanScene.h"
#include "tests/bench/bench.h"

namespace {

void startWith(const Personality& pages, SceneList list) {
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(2000);
    pers_Post(ScanRequest{.list = list, .operation = SCAN_REQUEST_START});
    sim_RunFor(1000);
}

double quietChannelsASecond() {
    constexpr uint32_t SECONDS = 10;
    static uint32_t lastHz, changes;
    startWith(pages_Default(), LIST_WATCH);
    for (uint32_t tick = 0; tick < SECONDS * 100; tick++) {
        sim_RunFor(0);
        const RfOnAir now = rfBlock_OnAir();
        if (now.receives && std::exchange(lastHz, now.receiveHz) != now.receiveHz) changes++;
    }
    return static_cast<double>(changes) / SECONDS;
}

// As the radio's own trace tells it.
template <size_t Channels>
double voteSeconds() {
    std::vector<uint16_t> members;
    for (size_t i = 1; i < Channels; i++) members.push_back(i % 2 ? REGION_A : REGION_B);
    members.push_back(REGION_C);
    Personality pages = pages_Default();
    scene_SetMembers(pages, LIST_VOTING, members);
    startWith(pages, LIST_VOTING);
    SimLine terminal;
    osMsg_Send(TASK_ID_CP,
               ScanTrace{.option = SCAN_TRACE_VOTE_TIMES, .enabled = 1, .output = &terminal});
    scene_Carrier(REGION_C);
    sim_RunFor(5000);
    return terminal.written.starts_with("VT:") ? atoi(&terminal.written[3]) / 1000.0 : NAN;
}

constexpr Figure figures[] = {
    {"quiet channels scanned, radio's time", "/s", AT_LEAST, 25, quietChannelsASecond},
    {"a vote over 10 channels, radio's time", "s", AT_MOST, 0.4, voteSeconds<10>},
    {"a vote over 50 channels, radio's time", "s", AT_MOST, 2, voteSeconds<50>},
};

}  // namespace

constinit const std::span<const Figure> scanFigures = figures;
