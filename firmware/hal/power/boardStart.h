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
// The ignition is on and the supply good: the radio may start. Otherwise it stands by.
bool hal_IsPowerGood();
bool hal_SupplyNormalStrict();  // also seen from the classes above and below

void hal_PlatformCode(uint32_t size, char* buffer);
uint32_t hal_PlatformCodeLength(uint32_t size, char* buffer);

int16_t hal_ScaleSensorReading(uint16_t raw, uint16_t reference);

uint32_t hal_IoLineFromSystemId(uint32_t id);
uint32_t hal_IoLineToSystemId(uint32_t line);
bool hal_IoLineIsSystemId(uint32_t id);

// Options that this board has or hasn't.
bool hal_OptionQueryA();
bool hal_OptionQueryB();
bool hal_OptionQueryC();
bool hal_OptionQueryD();
bool hal_OptionQueryE();
bool hal_OptionQueryF();
bool hal_OptionQueryG();
bool hal_OptionQueryH();
bool hal_OptionQueryI();
bool hal_OptionQueryJ();
uint32_t hal_BoardErrorCode();
uint32_t hal_OptionIdentity(uint32_t value);
bool hal_BoardFlagQuery();
