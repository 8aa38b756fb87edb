// What browsing a zone of 1,000 channels costs.
#include <algorithm>
#include <cmath>

#include "pers/lists/list.h"
#include "platform/osTaskHandler.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "sim/testing/simRings.h"
#include "tests/bench/bench.h"

namespace {

ListKey key;
TaskMessageHandler pers;
size_t rowsRead;
bool answered;

void overhear(const TaskMessageBody& body) {
    if (body.id == ListOpenAnswer::ID) key.slot = static_cast<const ListOpenAnswer&>(body).slot;
    if (body.id == ListReadAnswer::ID) {
        rowsRead += static_cast<const ListReadAnswer&>(body).rowCount;
        answered = true;
    }
    pers(body);
}

bool openZone() {
    sim_MakeRadio(sim_RadioWithChannels(1000));
    sim_StartRadio();
    sim_RunFor(2000);
    pers = osTask_ExchangeHandler(TASK_ID_PERS, overhear);
    const Requester client = {baseLib_OwnUnitAddress(), 9};
    pers_PostListRequest(client, ListOpenRequest{.type = LIST_CHANNELS, .wraps = true});
    sim_RunFor(100);
    return list_CheckSlotOwner(key.slot, client, &key);
}

// From the request to its answer, each time a page further.
double fiveRows() {
    constexpr size_t ROUNDS = 2000;
    if (!openZone()) return NAN;
    const double ns = bench_NsEach(ROUNDS, [] {
        pers_PostListRequest(key.client, ListReadRequest{.slot = key.slot, .move = 5, .rows = 5});
    });
    return rowsRead == ROUNDS * 5 ? ns / 1e6 : NAN;
}

int mostItems;

// Another message of PERS, again and again: how far has the search come since the last one?
uintptr_t lookIn(uintptr_t before) {
    const ListPosition now = list_GetSlotPosition(key);
    if (now > before) mostItems = std::max<int>(mostItems, now - before);
    if (!answered) osTask_PostWhenIdle(lookIn, now);
    return 0;
}

void beginToLookIn() { lookIn(list_GetSlotPosition(key)); }

double itemsAtATime() {
    if (!openZone()) return NAN;
    ListReadRequest search{.slot = key.slot, .rows = 5, .matchMode = LIST_MATCH_TEXT};
    search.search.set("Nobody");
    {
        const SchedulerLock lock;
        pers_PostListRequest(key.client, search);
        osMsg_Call<beginToLookIn>(TASK_ID_PERS);
    }
    sim_RunFor(2000);
    return answered && mostItems > 0 ? mostItems : NAN;
}

double firstRowsOnScreen() {
    sim_MakeRadio(sim_RadioWithChannels(1000));
    sim_StartRadio();
    sim_RunFor(5000);
    panel_Do("key right");
    sim_RunFor(500);
    panel_Do("key right");
    for (uint32_t ms = 0; ms < 5000; ms += 5, sim_RunFor(5)) {
        if (panel_Do("screen").text.starts_with("Channels\n[")) return ms;
    }
    return NAN;
}

constexpr Figure figures[] = {
    {"five rows of a zone of 1,000 channels", "ms", AT_MOST, 1, fiveRows},
    {"a search through it lets others in after", "items", AT_MOST, 50, itemsAtATime},
    {"from the key to its first rows on the screen", "ms", AT_MOST, 500, firstRowsOnScreen},
};

}  // namespace

constinit const std::span<const Figure> listFigures = figures;
