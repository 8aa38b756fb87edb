// How soon a headset is back.
#include <algorithm>
#include <cmath>
#include <tuple>

#include "bluetooth/devices/btManager.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "sim/bluetooth/btPeers.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

namespace {

// The worst of ten returns, each at another moment between the radio's attempts.
double backInReach() {
    BtPeer& headset = *btPeers_Find("Headset");
    sim_MakeRadio(pages_Default());
    sim_StartRadio();
    sim_RunFor(3000);
    btPeers_SetNear(headset, true);
    osMsg_PostCall(TASK_ID_PERS, [] { std::ignore = btMgr_StartPeerSearch(); });
    sim_RunFor(3000);
    osMsg_Call<btMgr_ConnectPeer>(TASK_ID_PERS, bt_FreeAt(0)->number);
    uint64_t worstMs = 0;
    for (uint32_t awayMs = 5000; awayMs < 10'000; awayMs += 500) {
        sim_RunFor(3000);
        btPeers_SetNear(headset, false);
        sim_RunFor(awayMs);
        btPeers_SetNear(headset, true);
        const uint64_t startMs = osClock_Milliseconds();
        for (int looks = 0; headset.serial == 0; looks++) {
            if (looks == 1000) return NAN;
            sim_RunFor(10);
        }
        worstMs = std::max(worstMs, osClock_Milliseconds() - startMs);
    }
    return static_cast<double>(worstMs) / 1000;
}

constexpr Figure figures[] = {
    {"lost Bluetooth headset is back, radio's time", "s", AT_MOST, 7, backInReach},
};

}  // namespace

constinit const std::span<const Figure> bluetoothFigures = figures;
