#include "sim/air/audioPage.h"

#include <cstdio>

#include "sim/air/air.h"
#include "sim/board/headChip.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/burstModem.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/sounds.h"

namespace {

// Else the amplifier is open, and nothing comes from the receiver.
bool isFed() {
    constexpr uint8_t OF_RECEIVER_IN_PARTS = 57, TO_OUTPUT = 54;
    return dspChip_IsRouted(TO_OUTPUT) &&
           (dspChip_IsRouted(DSP_SINK_OF_RECEIVER) || dspChip_IsRouted(OF_RECEIVER_IN_PARTS));
}

// Where the DSP sends the audio, and the board's amplifier what comes from there. Null: nowhere.
const char* output() {
    constexpr uint16_t TO_AMPLIFIER = 1, TO_HEADSET = 2;
    const uint16_t chosen = dspChip_Word(dspChip_Last(DSP_COMMAND_OUTPUT), 0);
    if (dspChip_Word(dspChip_Last(DSP_COMMAND_VOLUME), 0) == 0) return nullptr;
    if (chosen == TO_HEADSET) return "headset";
    if (chosen != TO_AMPLIFIER) return nullptr;
    switch (headChip_Port(1) & 0b1011) {
        case 0b0011:
            return "speaker";
        case 0b1001:
            return "accessory";
    }
    return nullptr;
}

}  // namespace

std::string audioPage_Text() {
    const char* open = output();
    if (open == nullptr) return "speaker closed\n";
    char text[128];
    const Heard heard = ear_Connected().listen();
    const unsigned level = dspChip_Word(dspChip_Last(DSP_COMMAND_VOLUME), 0);
    if (sounds_ArePlaying()) {
        snprintf(text, sizeof text, "%s, level %u, an alert\n", open, level);
    } else if (!isFed() || heard.isSilent) {
        snprintf(text, sizeof text, "%s, level %u, silence\n", open, level);
    } else {
        std::string signal = air_SignalText(heard.subAudible, heard.subAudibleValue);
        if (burstModem_IsOpen()) signal = burstModem_HasSpeechKey() ? "DMR" : "noise";
        snprintf(text, sizeof text, "%s open, level %u, %s, %.4f MHz\n", open, level,
                 signal.c_str(), rfBlock_OnAir().receiveHz / 1e6);
    }
    return text;
}
