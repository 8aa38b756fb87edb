#include "trunking/codewords/mptModemClients.h"

#include <gtest/gtest.h>

#include <vector>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/dsp/modem.h"
#include "sim/dsp/wordModem.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

uint16_t room[3];
MptWordBuffer buffer{0, 2, room};
std::vector<uint16_t> heard;
void hear(const MptWordBuffer& received) {
    heard.assign(received.words, received.words + received.length);
}

}  // namespace

TEST(MptModemClients, OneHasTheModemUntilItLetsGo) {
    int calls = 0;
    static int* counted = &calls;
    const MptClientCallbacks first{.sendNext = [] { *counted += 1; }};
    const MptClientCallbacks second{.sendNext = [] { *counted += 10; }};
    mpt_InvokeClientSlot0();
    EXPECT_FALSE(mpt_RegisterCallbackSet(MPT_CLIENT_NONE, first));
    EXPECT_TRUE(mpt_RegisterCallbackSet(MPT_CLIENT_TRUNKING, first));
    EXPECT_FALSE(mpt_RegisterCallbackSet(MPT_CLIENT_TEST, second));
    mpt_ReleaseCallbackSet(MPT_CLIENT_TEST);
    mpt_InvokeClientSlot0();
    mpt_InvokeClientSlot4();
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(mpt_RegisterCallbackSet(MPT_CLIENT_TRUNKING, second));
    mpt_InvokeClientSlot0();
    EXPECT_EQ(calls, 11);
    mpt_ReleaseCallbackSet(MPT_CLIENT_TRUNKING);
    mpt_InvokeClientSlot0();
    EXPECT_EQ(calls, 11);
    EXPECT_EQ(mpt_GetCallbackOwner(), MPT_CLIENT_NONE);
}

TEST(MptModemClients, GetNoMoreWordsThanTheyHaveRoomFor) {
    ASSERT_TRUE(mpt_RegisterCallbackSet(MPT_CLIENT_MDC, {.received = hear, .buffer = &buffer}));
    const struct {
        uint16_t bytes;
        std::vector<uint16_t> heard;
    } cases[] = {{2, {0x1234}}, {4, {0x1234, 0x5678}}, {6, {}}, {12, {}}, {14, {}}, {0xFFFF, {}}};
    for (const auto& c : cases) {
        heard.clear();
        mpt_OnRxWords({.byteCount = c.bytes, .words = {0x1234, 0x5678, 0x9ABC}});
        EXPECT_EQ(heard, c.heard) << c.bytes;
    }
}

TEST(MptModemClients, HearWhatTheModemReceives) {
    RunningCp cp;
    ASSERT_TRUE(
        mpt_RegisterCallbackSet(MPT_CLIENT_TRUNKING, {.received = hear, .buffer = &buffer}));
    dspCap_Enable(DSP_CAP_MODEM_RECEIVER);
    dspCap_ActivateReceive();
    audioRoute_SelectReceive();
    modem_SetRxFormat(MODEM_FORMAT_2, 0xB433, 0x4BCC);
    modem_StartReceive();
    modem_SendCmd16();
    wordModem_Hear(0x4BCC);
    sim_RunFor(10);
    EXPECT_EQ(heard, std::vector<uint16_t>{0x4BCC});
}
