#include "rf/synth/rfDirection.h"

#include "hal/dsp/dspCommands.h"
#include "rf/synth/baseband.h"
#include "settings/board.h"
#include "settings/controls.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t DEFAULT_FILTER_HZ = 2850;

struct AudioLevels {  // of the receive side, as the DSP takes them
    Be16 values[6];
};
constexpr ParamField levelFields[] = {
    audioLevels_level0, audioLevels_level1, audioLevels_level2,
    audioLevels_level3, audioLevels_level4, audioLevels_level5,
};
constexpr AudioLevels defaultLevels = {{4, 4096, 14766, 19660, 15000, 29491}};

constinit struct { AudioLevels levels = defaultLevels; } self{};

}  // namespace

void rf_AudioLevelsInit() {
    self.levels = defaultLevels;
    if (paramDb_RecordCount(table_audioLevels) != 0) {
        for (size_t i = 0; i < std::size(levelFields); i++) {
            self.levels.values[i] = static_cast<uint16_t>(paramDb_ReadField(levelFields[i]));
        }
    }
    uint16_t filterHz = DEFAULT_FILTER_HZ;
    if (paramDb_RecordCount(table_audioFilter) != 0) {
        filterHz = static_cast<uint16_t>(paramDb_ReadField(audioFilter_hz));
    }
    dsp_Cmd73(filterHz);
}

void rf_SendAudioLevels() { dsp_Cmd79(self.levels); }

void rf_LinkActivate() {
    dspCap_ActivateReceive();
    rf_LinkRestore();
}

void rf_LinkHandOver() {
    dspCap_ActivateTransmit();
    dsp_Cmd4();
    dsp_Cmd6();
    rf_SetPeripheralLinkMode(RF_LINK_TRANSMIT);
}

void rf_LinkRestore() {
    dsp_Cmd5();
    rf_SendAudioLevels();
    rf_SetPeripheralLinkMode(RF_LINK_RECEIVE);
}
