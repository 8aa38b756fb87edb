#include "cp/audio/audioCfg.h"

#include "hal/board/boardId.h"
#include "hal/dsp/dspCommands.h"

namespace {

constexpr uint16_t MODE_BOTH = 6;
constexpr uint16_t MODE_BOTH_A = 0;
constexpr uint16_t MODE_BOTH_B = 3;

void setPair(uint32_t tap, uint16_t mode, void (*setSelector)(uint32_t tap, uint16_t value)) {
    if (tap == 0) return;
    if (mode == MODE_BOTH) {
        dsp_SetSelectorA(tap, MODE_BOTH_A);
        dsp_SetSelectorB(tap, MODE_BOTH_B);
    } else {
        setSelector(tap, mode);
    }
}

}  // namespace

void audioCfg_ResetSelectors() {
    dsp_Cmd32();
    dsp_Cmd30();
    dsp_Cmd31();
}
void audioCfg_SetSelectorAPair(uint32_t tap, uint16_t mode) {
    setPair(tap, mode, dsp_SetSelectorA);
}
void audioCfg_SetSelectorBPair(uint32_t tap, uint16_t mode) {
    setPair(tap, mode, dsp_SetSelectorB);
}
void audioCfg_SetToneSelector(uint32_t tap, uint16_t mode, uint16_t value1, uint16_t value2) {
    dsp_SetSelectorC(tap, mode, value1, value2);
}
void audioCfg_ResetToneSelector() { dsp_Cmd32(); }

void audioCfg_SetOutput1(bool on) { dsp_Cmd33(!on); }
void audioCfg_SetOutput2(bool on) { dsp_Cmd34(!on); }
void audioCfg_SetOutputLevel(uint8_t level) { dsp_Cmd119(level); }
bool audioCfg_IsSilentLevel(uint32_t level) { return level <= hal_HighestSilentLevel(); }
