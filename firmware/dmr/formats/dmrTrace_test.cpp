#include "dmr/formats/dmrTrace.h"

#include <gtest/gtest.h>

#include "dmr/mac/dmrMac.h"
#include "sim/sim.h"
#include "sim/testing/huntScene.h"
#include "trunking/system/huntFlags.h"

TEST(DmrTrace, NamesEachBlockAndCanLeaveOutWhatASiteRepeats) {
    huntScene_Start(SIM_DMR);
    const auto traceAll = [] {
        const DmrBlock blocks[] = {
            {0x99}, {0x9C, 0, 0, 0x0E}, {0xA0, 0, 0x01, 0xC0}, {0xA8, 0, 0xF8}, {0xBF}};
        for (const DmrBlock& block : blocks)
            dmr_CsbkTraceName(DMR_PDU_CSBK, DMR_SLOT_2 | 5, block, DMR_TRACE_RECEIVED);
        const uint8_t packet[200]{0x45};
        dmr_CsbkTraceName(DMR_PDU_IP, DMR_SLOTS | 5, packet, DMR_TRACE_SENT);
        dmrTrace_ReverseChannel(4);
        sim_RunFor(1);
        return huntScene_Trace();
    };
    hunt_SetTraceFlags(HUNT_TRACE_SIGNALLING);
    EXPECT_EQ(traceAll(),
              "R 2 990000000000000000000000 ALH; R 2 9c00000e0000000000000000 AHY_REG_AUTH; "
              "R 2 a00001c00000000000000000 WACK; R 2 a800f8000000000000000000 BCAST?; "
              "R 2 bf0000000000000000000000 ?; T 45" +
                  std::string(48, '0') + " PACKET_DATA; ReverseChannel CEASE TX CMD; ");
    hunt_SetTraceFlags(HUNT_TRACE_SIGNALLING | HUNT_TRACE_WITHOUT_IDLE);
    EXPECT_EQ(traceAll(),
              "R 2 9c00000e0000000000000000 AHY_REG_AUTH; R 2 a00001c00000000000000000 WACK; "
              "R 2 bf0000000000000000000000 ?; ReverseChannel CEASE TX CMD; ");
}
