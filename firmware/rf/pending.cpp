#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxProfile.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/receiver/rxTiming.h"

void rfMon_StartTx() {}
bool rf_RxBlockInit() { return rf_RxSlotsInit(); }
uint16_t rf_VcoGain(uint32_t) { return 8750; }
void rx_ApplyProfile(RxProfile*) {}
bool rx_ClearCurrentFlagA() { return false; }
RxProfile* rx_CurrentProfile() { return nullptr; }
bool rx_IsSequencerOff() { return rf_ReadBasebandField(BB_RX_STATE) == RF_STATE_OFF; }
void rx_NotifySquelchListeners(bool) {}
void rx_OnSequencerOff() {}
void rx_OnSequencerOn() {}
void rx_OnSequencerSettling() {}
void rx_PostClearLevelOutput() {}
void rx_SendTxDeviation(uint32_t) {}
bool rx_SetCurrentFlagA() { return false; }
void rx_SetFilter(uint32_t) {}
bool rx_SetProfileParams(RxProfile*, const RxProfileParams&) { return false; }
void rxTiming_Mark(uint16_t) {}
int16_t rx_GetLastLevel() { return RX_NO_LEVEL; }
