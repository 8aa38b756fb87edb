// PA drive and ramp: how much power the transmitter gives: seven rows from none to full scale,
// calibrated over the frequency, and the shape in which the power rises. In IO_HI.
#pragma once
#include <cstdint>

#include "rf/synth/sequencer.h"

constexpr uint32_t POWER_ROWS = 7;
constexpr uint32_t FULL_POWER_ROW = 6;  // not calibrated

struct TxConfigObject;

struct TxPowerFields {  // of one frequency
    uint8_t level;
    uint8_t fixed;
    uint16_t target[POWER_ROWS];
    uint8_t drive[POWER_ROWS];
};

void rf_LoadTxPowerTables();
void rf_ReleaseTxRampTables();
void rf_ComputeTxPowerFields(uint32_t frequency, TxPowerFields* fields);
void rf_FillTxPowerPart(uint32_t frequency, uint32_t row, const TxPowerFields& fields,
                        ParamImage* image);

// The row that no transmission exceeds. The object is the one in use, or null; true when its power
// has changed.
bool rf_SetTxPowerRow(uint32_t row, TxConfigObject* object);
uint32_t rf_TxPowerRowLimit();

// Single values of the object's row, for tests; they count at once.
enum TxPowerValue : uint32_t {
    TX_POWER_VALUE_A,
    TX_POWER_VALUE_B,
    TX_POWER_LEVEL,
    TX_POWER_FIXED,
    TX_POWER_TARGET,
    TX_POWER_DRIVE,
};
void rf_SetTxPowerValue(TxPowerValue which, uint16_t value, TxConfigObject* object);
uint16_t rf_GetTxPowerValue(TxPowerValue which, const TxConfigObject* object);
[[nodiscard]] bool rf_WriteTxRampCoefficients(const SeqBytes& bytes, const TxConfigObject* object);
