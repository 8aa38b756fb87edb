// What the radio measures of itself and of the signals that it receives: RSSI, bit errors (BER),
// quality. And the tests that a technician switches on for it. In the task PERS.
#pragma once
#include "pers/interface/serviceMessages.h"
#include "pers/interface/trunkMessages.h"

// Rates in 0.01 %. Any task.
void pers_PostMeasurementSample(uint16_t quality, uint16_t bitErrors);
// The means since they were last read.
uint16_t pers_ReadAverageA();  // or BIT_ERRORS_NONE
uint16_t pers_ReadAverageB();  // or QUALITY_NONE

constexpr uint8_t STATUS_LEVEL_NONE = 255;
uint8_t pers_StatusLevel();  // how much of the signal can be read, 0 to 100

constexpr int16_t SIGNAL_VALUE_NONE = INT16_MIN;
int16_t pers_GetSignalValue();  // dBm
void pers_SetSignalName(int16_t value);

void pers_OnRadioStatusQuery(const StatusQuery& query);
void pers_OnMeasureControl(const MeasureControl& control);
void pers_OnRecordControl(const RecordControl& control);

// In a trunked system the test transmission is a call to the address that the user sees.
void sysAux_StoreRecord16(const TrunkAddressParts& address, const TrunkChoice& choice);
void sysAux_SetByte(uint8_t option);                        // of the request that ends it
void sysAux_OnModeEvent(uint32_t jobClass, uint32_t code);  // how the call goes

void sysAux_EndDspFlag();  // ends a test transmission
