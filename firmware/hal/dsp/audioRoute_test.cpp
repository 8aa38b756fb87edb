#include "hal/dsp/audioRoute.h"

#include <gtest/gtest.h>

#include "sim/testing/runningDsp.h"

namespace {

// Lists of routes: a byte for the source and one for the sink.
#define RX "0000 0101 0102 0104 0205 0307 "
#define OUT " 0E38 1036 1137"
#define IN "131A 141C 141D 171F "
#define TX_MODE_1 "0000 0102 0139 243A 253B 263C 273D 183F 2840 2941"

}  // namespace

TEST(AudioRoute, SendsTheListOfWhatIsSwitchedOn) {
    const struct {
        const char* description;
        void (*act)();
        std::string sent;
    } steps[] = {
        {"nothing is selected", audioRoute_RefreshReceive, ""},
        {"receive", audioRoute_SelectReceive,
         "26: 000D, " RX "040C 060D 070E 080F" OUT "\n38: 0000\n39: 0000\n"},
        {"unchanged", audioRoute_RefreshReceive, "38: 0000\n39: 0000\n"},
        {"tone decoder",
         [] {
             audioRoute_ToneDecOn();
             audioRoute_RefreshReceive();
         },
         "26: 000E, " RX "0409 040A 050D 070E 080F" OUT "\n38: 0000\n39: 0000\n"},
        {"transmit",
         [] {
             audioRoute_ToneDecOff();
             audioRoute_SelectNone();
             audioRoute_SelectTransmit();
         },
         "26: 000C, " IN "1826 1C28 1D29 1E2A 1F2B 202F 2231 2332\n38: 0000\n39: 0000\n"},
        {"modem in the place of the microphone",
         [] {
             audioRoute_HoldTxSource();
             audioRoute_ModemTxPathOff();
             audioRoute_ModemTxOn();
             audioRoute_RefreshTransmit();
         },
         "26: 000B, 131A 141C 141D 1824 1B26 1C28 1D29 1E2A 1F2F 2231 2332\n38: 0000\n39: 0000\n"},
        {"and the held source again",
         [] {
             audioRoute_ModemTxPathOn();
             audioRoute_ModemTxOff();
             audioRoute_RefreshTransmit();
         },
         "26: 000C, " IN "1820 1B26 1C28 1D2A 1F2B 202F 2231 2332\n38: 0000\n39: 0000\n"},
        {"path mode 1 with a listener",
         [] {
             audioRoute_SetPathMode(1);
             audioRoute_Mask2Set(3);
             audioRoute_Mask2Set(4);  // there is none
             audioRoute_RefreshTransmit();
         },
         "36: 0001\n26: 0011, " IN TX_MODE_1 OUT "\n38: 0001\n39: 0000\n"},
        {"accessory",
         [] {
             audioRoute_Mask2Clear(3);
             audioRoute_AltInputEnable();
         },
         "122: 0013\n7\n38: 0002\n39: 0002\n"
         "26: 0010, 131A 141D 171F " TX_MODE_1 " 1838 1036 1137\n38: 0001\n39: 0001\n"},
        {"and back", audioRoute_AltInputDisable,
         "7\n38: 0002\n39: 0002\n26: 0011, " IN TX_MODE_1 OUT "\n38: 0000\n39: 0000\n"},
    };
    RunningDsp dsp;
    for (const auto& step : steps) {
        SCOPED_TRACE(step.description);
        step.act();
        EXPECT_EQ(dsp.Traffic(), step.sent);
    }
}

TEST(AudioRoute, AnAlertLeavesTheMicrophoneAsTheChannelHasIt) {
    RunningDsp dsp;
    audioRoute_SelectTransmit();
    for (const bool speaksFreely : {false, true}) {
        SCOPED_TRACE(speaksFreely);
        audioRoute_Row33(false);
        audioRoute_RefreshTransmit();
        if (speaksFreely) audioRoute_TrunkOn();
        audioRoute_RxSourceOff();
        audioRoute_RxSourceOn();
        if (speaksFreely) audioRoute_TrunkOff();
        dsp.Traffic();
        audioRoute_RefreshTransmit();
        EXPECT_EQ(dsp.Traffic(), "38: 0000\n39: 0000\n");  // the same list
    }
}

TEST(AudioRoute, AMessageGoesOutUnchangedThoughAnotherMicrophoneIsChosen) {
    RunningDsp dsp;
    audioRoute_SelectTransmit();
    audioRoute_RxSourceOff();
    audioRoute_RefreshTransmit();
    dsp.Traffic();
    for (const uint32_t type : {0, 1}) {
        audioRoute_SetRxSourceType(type);
        audioRoute_RefreshTransmit();
        EXPECT_EQ(dsp.Traffic(), "38: 0000\n39: 0000\n") << type;  // the same list
    }
}
