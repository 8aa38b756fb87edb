#include "cp/speaker/audioProf.h"

#include <algorithm>
#include <iterator>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "pers/interface/keyMessages.h"
#include "platform/sysErr.h"
#include "settings/board.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

constexpr int HIGHEST_GAIN = 28;
constexpr uint8_t LOUD = 232;  // above it the free switches are on

struct AudioProfileEntry {
    uint32_t microphoneRoute;
    int gainA;
    int gainB;
    uint16_t block142[11];  // the gains take places 2 and 3
    bool microphoneStage;
    uint16_t block143[4];  // the addend is for place 1
    uint16_t value144;
    uint16_t value145;
    bool hasFilterOption;
};
constexpr AudioProfileEntry entries[] = {
    {.microphoneRoute = 1,
     .gainA = 21,
     .gainB = 16,
     .block142 = {6827, 0, 0, 0, 80, 5, 1221, 1966, 28, 1, 1},
     .microphoneStage = true,
     .block143 = {6827, 4, 1000, 240},
     .value144 = 10362,
     .value145 = 13919,
     .hasFilterOption = false},
    {.microphoneRoute = 0,
     .gainA = 19,
     .gainB = 19,
     .block142 = {16383, 0, 0, 0, 1, 1, 7, 655, 64, 0, 0},
     .microphoneStage = true,
     .block143 = {16383, 0, 0, 0},
     .value144 = 13653,
     .value145 = 8192,
     .hasFilterOption = true},
};

constexpr ParamField fixedSwitches[] = {options_fixedSwitch0, options_fixedSwitch1,
                                        options_fixedSwitch2};

constinit struct {
    AudioProfileConfig config;
    uint32_t outputMode = AUDIO_OF_RADIO;
    bool channelStage = true;
    struct {
        bool on;
        bool fixed;
    } switches[std::size(fixedSwitches)];
    bool locked;
} self{};

const AudioProfileEntry& entry() {
    if (self.config.variant >= std::size(entries)) sysErr_FatalStop(self.config.variant);
    return entries[self.config.variant];
}

uint16_t gain(int value) {
    if (self.outputMode == AUDIO_OF_RADIO) value += self.config.offsetMode1;
    if (self.outputMode == AUDIO_OF_ACCESSORY) value += self.config.offsetMode2;
    return static_cast<uint16_t>(std::clamp(value, 0, HIGHEST_GAIN));
}

void audioProf_SendGains() {
    constexpr uint32_t ROUTE_NONE = 2;
    if (self.outputMode == AUDIO_OF_HEADSET) {
        audioRoute_SetRxSourceType(ROUTE_NONE);
        dsp_Cmd122(0);
        return;
    }
    Be16 block[11];
    std::copy(std::begin(entry().block142), std::end(entry().block142), block);
    block[2] = gain(entry().gainA);
    block[3] = gain(entry().gainB);
    audioRoute_SetRxSourceType(entry().microphoneRoute);
    dsp_Cmd142(block);
}

void applyStage() { audioRoute_Row33(entry().microphoneStage && self.channelStage); }

void audioProf_Apply() {
    audioProf_SendGains();
    applyStage();
    Be16 block[4];
    std::copy(std::begin(entry().block143), std::end(entry().block143), block);
    block[1] = static_cast<uint16_t>(block[1] + self.config.addend);
    dsp_Cmd143(block);
    dsp_Cmd145(entry().value145);
    dsp_Cmd144(entry().value144);
    dsp_Cmd88(entry().hasFilterOption && paramDb_IsLoaded(1) &&
              paramDb_ReadField(options_audioFilterOption));
}

void audioProf_Reset() {
    self.config = {};
    self.outputMode = AUDIO_OF_RADIO;
    audioProf_Apply();
}

// --- Filters, from the start on

void audioProf_InitFlag114() {  // that of the tone detectors
    if (paramDb_AllLoaded()) dsp_Cmd114(paramDb_ReadField(options_detectorFilterOn) != 0);
}

void audioProf_SendDbTriple() {
    Be16 filter[] = {0x2000, 0x0196, 0x5795};
    if (paramDb_IsLoaded(0)) {
        constexpr ParamField fields[] = {audioLevels_filterFirst, audioLevels_filterSecond,
                                         audioLevels_filterThird};
        std::transform(std::begin(fields), std::end(fields), filter, [](ParamField field) {
            return static_cast<uint16_t>(paramDb_ReadField(field));
        });
    }
    dsp_Cmd72(filter);
}

// --- Switches that follow the level

void sendSwitch(uint32_t which) {
    dsp_Cmd90(static_cast<uint16_t>(which), self.switches[which].on);
}

void audioProf_InitSwitches() {
    for (uint32_t i = 0; i < std::size(fixedSwitches); i++) {
        const bool fixed = paramDb_IsLoaded(1) && paramDb_ReadField(fixedSwitches[i]) == 1;
        self.switches[i] = {.on = fixed, .fixed = fixed};
        sendSwitch(i);
    }
}

}  // namespace

void audioProf_Init() {
    audioProf_InitFlag114();
    audioProf_InitSwitches();
    audioProf_Reset();
    audioProf_SendDbTriple();
}

void audioProf_SetConfig(const AudioProfileConfig& config) {
    if (config == self.config) return;
    self.config = config;
    audioProf_Apply();
}
void audioProf_SetVariant(uint32_t outputMode) {
    if (outputMode == self.outputMode) return;
    self.outputMode = outputMode;
    audioProf_SendGains();
}
void audioProf_SetRoutingFlag(bool on) {
    self.channelStage = on;
    applyStage();
}

void audioProf_LevelSwitches(uint8_t level) {
    if (self.locked || level == 0) return;
    for (uint32_t i = 0; i < std::size(fixedSwitches); i++) {
        const bool on = level > LOUD;
        if (self.switches[i].fixed || self.switches[i].on == on) continue;
        audioProf_SetSwitch(i, on);
    }
}
void audioProf_SetSwitch(uint32_t which, bool on) {
    if (which >= std::size(fixedSwitches)) return;
    self.switches[which].on = on;
    sendSwitch(which);
}
void audioProf_LockSwitches(bool locked) {
    self.locked = locked;
    if (!locked) audioProf_InitSwitches();
}
