// Level and charge of the battery (batt_). Evaluated in PERIODIC_INDICATOR, read by everybody.
#pragma once
#include <cstdint>

struct BatteryHooks {  // from the transmitter: a reading under load is no measure
    void (*preRead)(uint32_t value);
    bool (*externalSupply)(uint32_t value);
};
void batt_Init(const BatteryHooks& hooks);
void batt_Evaluate();
void batt_SetHold(bool hold);
uint16_t batt_ReadLevel();  // mV; 0: no battery
bool batt_InRange();

struct BattStatus {
    uint32_t kind;
    uint32_t typeIndex;
    uint16_t reservedValue;
    uint8_t reservedFlag;
    uint8_t percentage;
    uint8_t present;
    uint8_t one;

    bool operator==(const BattStatus&) const = default;
};
void batt_SetListener(void (*changed)(const BattStatus& status));  // in PERIODIC_INDICATOR
bool batt_GetStatus(BattStatus* status);                           // false: not evaluated yet

// A call that waits until every mailbox has drained.
struct IdleCell {
    uint32_t value;
    void (*function)(IdleCell* cell);
};
void idleCell_Init(IdleCell* cell, void (*function)(IdleCell* cell));
void idleCell_Set(IdleCell* cell, uint32_t value);
void idleCell_Post(IdleCell* cell);
