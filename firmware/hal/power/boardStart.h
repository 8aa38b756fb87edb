// The board's drivers in the order in which they start and stop, and what the rest of the radio
// asks about the board.
#pragma once
#include <cstdint>

void hal_BoardEarlyInit();  // before the kernel starts
void hal_BoardPowerDown();
void hal_PowerHoldOn();   // the radio keeps its own supply
void hal_PowerHoldOff();  // it may be switched off
void hal_CheckBootLoaderRequest();

bool hal_SupplyNormal();
bool hal_IsIgnitionOff();
bool hal_IsPowerGood();  // the ignition is on and the supply good
// An emergency button may have woken the radio without ignition. Any other one stands by.
bool hal_MayStart();
bool hal_SupplyNormalStrict();  // also seen from the classes above and below

void hal_PlatformCode(uint32_t size, char* buffer);
uint32_t hal_PlatformCodeLength(uint32_t size, char* buffer);

// A frequency as the DSP's tone detectors count it: in steps from their mixing frequency.
int16_t hal_ScaleSensorReading(uint16_t raw, uint16_t reference);

bool hal_HasSideKeys();  // they step through the numbers of a trunked system
