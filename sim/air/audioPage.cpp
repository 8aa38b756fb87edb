#include "sim/air/audioPage.h"

#include <cstdio>

#include "sim/board/headChip.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/sounds.h"

namespace {

// Where the DSP sends the audio, and the board's amplifier what comes from there. Null: nowhere.
const char* output() {
    constexpr uint16_t TO_AMPLIFIER = 1, TO_HEADSET = 2;
    const uint16_t chosen = dspChip_Word(dspChip_Last(121), 0);
    if (dspChip_Word(dspChip_Last(119), 0) == 0) return nullptr;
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

std::string signalOf(const Heard& heard) {
    char text[32] = "no tone";
    if (heard.subAudible == SUB_AUDIBLE_TONE) {
        snprintf(text, sizeof text, "tone %.1f Hz", heard.subAudibleValue / 10.0);
    } else if (heard.subAudible == SUB_AUDIBLE_CODE) {
        snprintf(text, sizeof text, "code D%03o", subAudible_CodeName(heard.subAudibleValue));
    }
    return text;
}

}  // namespace

std::string audioPage_Text() {
    const char* open = output();
    if (open == nullptr) return "speaker closed\n";
    char text[128];
    const unsigned level = dspChip_Word(dspChip_Last(119), 0);
    if (sounds_ArePlaying()) {
        snprintf(text, sizeof text, "%s open, level %u, an alert\n", open, level);
    } else {
        snprintf(text, sizeof text, "%s open, level %u, %s, %.4f MHz\n", open, level,
                 signalOf(ear_Connected().listen()).c_str(), rfBlock_OnAir().receiveHz / 1e6);
    }
    return text;
}
