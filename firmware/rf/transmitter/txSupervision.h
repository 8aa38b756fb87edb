// PA protection (txSup_): watches temperature, supply and antenna while the radio runs: they limit
// the transmitter's power or keep it from keying. In IO_HI; the questions may come from any task.
#pragma once
#include <cstdint>

struct TxSupervisionHooks {  // filled by the CP task's modules; called in IO_HI
    void (*temperatureClass)(uint32_t temperatureClass);  // 0 (normal) to 3 (too hot to transmit)
    void (*blockChanged)(uint32_t block);                 // TxBlock
    void (*antennaChanged)(bool isBad);                   // as the last transmission has found it
};
void txSup_SetHooks(const TxSupervisionHooks& hooks);

bool txSup_Start();  // false: it runs already
void txSup_ArmSupplyCheck();

enum TxBlock : uint32_t { TX_BLOCK_HOT = 1, TX_BLOCK_SUPPLY = 2 };
uint32_t txSup_GetBlock();
bool txSup_IsBlocked();

uint8_t txSup_GetPowerValue();                          // W; 0 while the transmitter is off
bool txSup_WasTransmitting();                           // a moment ago
uint16_t txSup_GetSupplyReading();                      // mV
[[nodiscard]] bool txSup_GetSenseMean(uint16_t* mean);  // false: too few readings so far

void txSup_OverrideShutdown();  // ignores a low supply
void txSup_EnableShutdown();
void txSup_SetTestFlag();  // no longer looks at the antenna
bool txSup_GetTestFlag();  // true: it looks

// From the keying machine.
void txSup_ScheduleTransmitCheck();
