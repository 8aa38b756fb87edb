// Where the DSP's audio leaves and enters, and how loud. In the CP task.
#pragma once
#include <cstdint>

void audioCfg_ResetSelectors();
void audioCfg_SetSelectorAPair(uint32_t tap, uint16_t mode);  // tap 0: nothing
void audioCfg_SetSelectorBPair(uint32_t tap, uint16_t mode);
void audioCfg_SetToneSelector(uint32_t tap, uint16_t mode, uint16_t value1, uint16_t value2);
void audioCfg_ResetToneSelector();
void audioCfg_SetOutput1(bool on);  // the DSP is told the opposite: what to keep quiet
void audioCfg_SetOutput2(bool on);
void audioCfg_SetOutputLevel(uint8_t level);
bool audioCfg_IsSilentLevel(uint32_t level);
