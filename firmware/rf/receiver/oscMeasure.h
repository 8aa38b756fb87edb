// TCXO calibration (feMeas_): measures how far the radio's crystal is off, with an accurate carrier
// at the antenna. From any task; the callbacks run in the CP task.
#pragma once
#include <cstdint>

struct OscErrorReport {
    uint32_t referenceWord;
    int32_t txCorrection;
    int32_t rxCorrection;
    int32_t referenceOffset;
    uint32_t frequency;
    int32_t doubledSum;
    uint32_t zero;
    uint32_t inputOscillator;
    uint32_t secondReference;
    int32_t error;  // Hz
};
using OscReportCallback = void (*)(const OscErrorReport& report);
using OscResultCallback = void (*)(bool passed, int32_t txCorrection, int32_t rxCorrection,
                                   int32_t error);

void feMeas_RequestA(OscReportCallback report, OscResultCallback result, uint32_t frequency);
void feMeas_RequestB(OscReportCallback report, OscResultCallback result, int32_t rxCorrection,
                     int32_t txCorrection);
// One more measurement on the frequency of the last one. There is none without a locked receiver.
using OscSumCallback = void (*)(bool measured, int32_t sum);
void feMeas_RequestSumCallback(OscSumCallback callback);
void feMeas_ResetModConstant(void (*callback)(uint32_t code, uint32_t constant));
