// VCO gain calibration: measures how far the transmitter's oscillator moves for each unit of its
// tuning voltage, which the deviation depends on. A radio that finds its old values again may
// start. In the CP task; the measurement itself in IO_HI.
#pragma once
#include "rf/receiver/rxProfile.h"

enum VcoCalCode : uint32_t {
    VCO_CAL_DONE,
    VCO_CAL_NO_DATABASE,
    VCO_CAL_NO_LOCK,
    VCO_CAL_NO_RECORD,
};

struct VcoCalResult {
    uint32_t frequencies[9];
    uint16_t readings[9];
    uint32_t midpoints[8];
    uint16_t references[8];
    int16_t gains[8];
    uint8_t tolerance;  // percent
    bool referencesAreStored;
    uint8_t point;
};
using VcoCalCallback = void (*)(VcoCalCode code, bool passed, const VcoCalResult& result);
void vcoCal_Run(VcoCalCallback callback, uint8_t tolerance);  // the callback runs in IO_HI
bool vcoCal_IsBusy();  // a second run would take the first one's callback away

// Both report to PERS whether the radio may start.
void vcoCal_StartFromCp();
void vcoCal_LoadFromCp();
void vcoCal_ApplyStored();
void vcoCal_Report(bool passed);
void vcoCal_Store(const uint32_t (&midpoints)[8], const int16_t (&gains)[8]);
void vcoCal_ReadTable(uint16_t (&gains)[8]);

// Receives with a profile of its own, for measurements.
void rx_TuneTestProfile(uint32_t frequency, RxCallback callback);
void rx_RetuneTestProfile(RxCallback callback);
