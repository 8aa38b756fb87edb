// Front end and AGC: what depends on the frequency in the receiver: its tuning, its level, and the
// gain of the transmitter's oscillator; and the image with which the sequencer receives. In IO_HI.
#pragma once
#include <cstdint>

struct RxProfile;

[[nodiscard]] bool rf_RxBlockInit();
void rf_LoadRxGainTables();

void rf_FillRxPart(RxProfile* profile);
void rf_BuildRxImage(RxProfile* profile);
[[nodiscard]] bool rf_ApplyRxObject(RxProfile* profile);

// Levels that the DSP needs to measure in dBm.
void rf_SetRxV2(uint32_t frequency, uint16_t value);
void rf_ClearRxV2();
void rf_SetRxLevelOffset(uint32_t frequency, uint16_t value);
uint16_t rf_GetRxLevelOffset();
void rf_RebuildRxCurveB();

// In the image of the profile in use; false: no bank.
[[nodiscard]] bool rf_SetRxLevelByte(RxProfile* profile, uint8_t level);
[[nodiscard]] bool rf_SetRxSwitchOne(RxProfile* profile, bool on);
[[nodiscard]] bool rf_SetRxSwitchTwo(RxProfile* profile, bool on);
void rf_SetRxSwitchThree(RxProfile* profile, bool on);  // counts from the next switching on

int32_t rf_RxFrequencyCorrection(const RxProfile& profile);

// The table has 8 points; frequencies that don't rise leave it as it is.
void rf_SetVcoGainTable(const uint32_t (&frequencies)[8], const uint16_t (&gains)[8]);
uint16_t rf_VcoGain(uint32_t frequency);
void rf_GetVcoGains(uint16_t (&gains)[8]);
