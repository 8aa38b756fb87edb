#include "hal/dsp/modem.h"

#include <gtest/gtest.h>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspFunctions.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/wordModem.h"
#include "sim/sim.h"
#include "sim/testing/runningDsp.h"

namespace {

std::string onAir;
bool keyed;

// Routes are another matter.
std::string withoutRoutes(std::string traffic) {
    std::string kept;
    for (size_t at = 0, end; at < traffic.size(); at = end) {
        end = traffic.find('\n', at) + 1;
        const std::string line = traffic.substr(at, end - at);
        if (line.find("26:") != 0 && line.find("38:") != 0 && line.find("39:") != 0) kept += line;
    }
    return kept;
}

struct Modem : testing::Test {
    Modem() {
        Mouth mouth = mouth_Connected();
        mouth.isKeyed = [] { return keyed; };
        mouth.word = [](uint16_t word) {
            char text[8];
            snprintf(text, sizeof text, "%04X ", word);
            onAir += text;
        };
        mouth_Connect(mouth);
        dspCap_Enable(DSP_CAP_MODEM_RECEIVER);
        dspCap_Enable(DSP_CAP_MODEM_TRANSMITTER);
    }
    RunningDsp dsp;
};

}  // namespace

TEST_F(Modem, SendsWordsOnceTheTransmitterIsKeyed) {
    const uint16_t first[] = {0xAAAA, 0xB433, 1, 2};
    const uint16_t more[] = {3, 4, 5};
    EXPECT_FALSE(modem_SendWords(3, more));
    dspCap_ActivateTransmit();
    modem_SetTxFormat(MODEM_FORMAT_1, 16);
    modem_SetTxList(2, 4, first);
    modem_StartTransmit();
    EXPECT_EQ(withoutRoutes(dsp.Traffic()),
              "15: 2AD0 0002 0004 AAAA B433 0001 0002 0010 0001\n80: 0001\n");
    sim_RunFor(50);
    EXPECT_EQ(onAir, "");
    keyed = true;
    sim_RunFor(20);
    EXPECT_EQ(dsp.Traffic(), "event 15: 0000\n");
    EXPECT_TRUE(modem_SendWords(3, more));
    sim_RunFor(100);
    EXPECT_EQ(onAir, "AAAA B433 0001 0002 0003 0004 0005 ");
    EXPECT_EQ(dsp.Traffic(), "19: 0003 0004 0005, 0003\nevent 15: 0000\nevent 16: 0000\n");
    modem_EndTransmit();
    EXPECT_EQ(withoutRoutes(dsp.Traffic()), "80: 0000\n");
    modem_EndTransmit();
    EXPECT_EQ(dsp.Traffic(), "");
}

TEST_F(Modem, ReportsWordsFromTheSyncWordOn) {
    modem_StartReceive();
    EXPECT_EQ(dsp.Traffic(), "");  // the receive side isn't in use yet
    dspCap_ActivateReceive();
    audioRoute_SelectReceive();
    modem_SetRxFormat(MODEM_FORMAT_2, 0xB433, 0x4BCC);
    modem_StartReceive();
    modem_SendCmd16();
    EXPECT_EQ(withoutRoutes(dsp.Traffic()),
              "14: 05DC 0002 B433 4BCC 99A7 1333 2000 0000 0000 0002\n16\n");
    for (uint16_t word : {0x1111, 0x4BCC, 0x2222}) wordModem_Hear(word);
    modem_SendCmd16();
    wordModem_Hear(0x3333);
    EXPECT_EQ(dsp.Traffic(), "event 74: 0002 4BCC\nevent 74: 0002 2222\n16\n");
}
