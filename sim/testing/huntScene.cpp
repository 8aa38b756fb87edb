#include "sim/testing/huntScene.h"

#include <algorithm>
#include <utility>

#include "data/map27Messages.h"
#include "platform/osHeap.h"
#include "platform/osTaskHandler.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntTrace.h"

namespace {

struct {
    std::vector<std::string> lines;
} self;

void takeLine(const TaskMessageBody& body) {
    constexpr size_t TIME = sizeof "05 0000.000", END = 2;
    const auto* line = sim_As<Map27Trace>(body);
    if (!line) return;
    self.lines.emplace_back(line->bytes + TIME, line->bytes + line->size - END);
    osHeap_Free(line->bytes);
}

void run(const std::function<void()>* steps) { (*steps)(); }

}  // namespace

void huntScene_Start(SimSystem system, const std::function<void(Personality& pages)>& change) {
    Personality pages = pages_Default();
    if (change) change(pages);
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(2000);
    osTask_ExchangeHandler(TASK_ID_MAP27, takeLine);
    hunt_SetTrunkMode(system == SIM_MPT ? TRUNK_MODE_MPT : TRUNK_MODE_DMR);
    hunt_RequestSystemChange(system);
    hunt_RequestTraceEnable(false, HUNT_TRACE_LONGEST);
    sim_RunFor(10);
    sim_NewErrors();
}

void huntScene_InCp(const std::function<void()>& steps) {
    bool isDone = false;
    const std::function<void()> all = [&] {
        steps();
        isDone = true;
    };
    osMsg_Call<run>(TASK_ID_CP, &all);
    while (!isDone) sim_RunFor(0);
}

std::string huntScene_Trace(std::initializer_list<const char*> beginnings) {
    std::string all;
    for (const std::string& line : std::exchange(self.lines, {})) {
        const auto begins = [&line](const char* word) { return line.starts_with(word); };
        if (std::ranges::any_of(beginnings, begins)) all += line + "; ";
    }
    return all;
}

void huntScene_JoinProtocols(Personality& pages) {
    pages.set(system_type, SIM_MPT, 0, SYSTEM_TYPE_BOTH);
    pages.set(dmrNetwork_system, 0, 0, SIM_MPT);
    pages.set(trunkBand_system, 2, 0, SIM_MPT);
    pages.set(trunkBand_firstChannel, 2, 0, 101);
    pages.set(trunkBand_lastChannel, 2, 0, 150);
    pages.set(trunkBand_receiveHz, 2, 0, 450'012'500);
    pages.set(trunkBand_transmitHz, 2, 0, 460'012'500);
}

void huntScene_SetList(Personality& pages, SimSystem system,
                       const std::vector<uint16_t>& channels) {
    pages.records.at(table_huntChannel).clear();
    for (uint32_t record = 0; record < channels.size(); record++) {
        pages.set(huntChannel_system, record, 0, system);
        pages.set(huntChannel_channel, record, 0, channels[record]);
    }
}
