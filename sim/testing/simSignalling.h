// A signalling for tests of the call manager: it stands where MPT1327 or DMR would, notes what it
// is asked, and says what the test tells it to. The radio around it is whole, and in service.
//
//     simSignalling_Run(SIM_MPT, [] {
//         simSignalling_Dial("41");
//         EXPECT_EQ(simSignalling_Asked(), "call 1/201 ");
//         simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
//     });
#pragma once
#include <functional>
#include <initializer_list>
#include <string>

#include "pers/interface/trunkNotices.h"
#include "sim/testing/dataTerminal.h"
#include "trunking/system/huntCallEvents.h"

struct SimSignalling {          // how it behaves; a test may change that at any time
    CallMgrStartRecord record;  // as from its next start
    SignallingOps ops;
    bool begins = true;            // answers each request with TRUNK_EVENT_SETUP
    bool clears = true;            // and an order to clear with the call's end
    bool starts = true;            // and its parameters with the start record
    SignallingStartParams params;  // the last ones
};
SimSignalling& simSignalling();

// Puts it in the place of both signallings for the starts of the radio that follow.
void simSignalling_Install(SimSystem system);
// With a new radio. The test fails if that records an error which it hasn't read.
void simSignalling_Run(SimSystem system, const std::function<void()>& test,
                       const std::function<void(Personality& pages)>& change = {});

// The operations since the last call: "call 1/201 flags 2000 ", "down ", "clear ". Those that only
// hand settings over are left out.
std::string simSignalling_Asked();
std::string simSignalling_Settings();  // and those: "mode 1 ", "flags +2 "
// What the user interface has been told of calls since the last time: "started ", "rings ",
// "connected ", "answer 10 ". It needs the one listener of sim_OverhearPers().
std::string simSignalling_Told();

// After each of these the radio has had 20 ms.
void simSignalling_Say(std::initializer_list<TrunkEvent> events);
void simSignalling_Service(ChannelServiceLevel level, bool reachesNetwork = true);
void simSignalling_Ring(TrunkAddress caller, uint16_t callFlags = 0);
void simSignalling_JoinGroup(TrunkAddress caller, TrunkAddress group, uint16_t callFlags = 0);
TrunkOutcome simSignalling_Dial(const char* text);  // as the user does
