// How to transmit on one frequency: each user has one of ten objects, changes it when he needs to
// and asks txKeying to transmit with it. In IO_HI.
#pragma once
#include <cstdint>

#include "rf/synth/sequencer.h"
#include "rf/transmitter/powerRows.h"

struct TxKey {
    uint32_t frequency;  // 0: no transmission
    uint32_t bandwidthClass;
    uint32_t powerRow;
};

struct TxConfigObject {
    uint32_t tag;
    bool changed;  // since the sequencer got its image
    TxKey key;
    uint32_t powerRow;  // in use
    SynthRecord record;
    ParamImage image;
    TxPowerFields power;
};
TxConfigObject* rf_AllocTxObject(const TxKey& key);  // null: all are in use
bool rf_IsTxObject(const TxConfigObject* object);
[[nodiscard]] bool rf_ConfigureTxObject(TxConfigObject* object, const TxKey& key);
void rf_RebuildTxImage(TxConfigObject* object);

// Hands its image to the sequencer; false: no such object, or no bank.
[[nodiscard]] bool rf_ApplyTxObject(TxConfigObject* object);
TxConfigObject* rf_CurrentTxObject();  // null: none has been used yet
void rf_ForgetCurrentTxObject();

// Null: of the one in use.
uint32_t txProfile_GetFrequency(const TxConfigObject* object);
uint32_t txProfile_GetKeyPowerRow(const TxConfigObject* object);
uint32_t txProfile_GetPowerRow(const TxConfigObject* object);
int32_t rf_TxRefOffset(const TxConfigObject* object);  // 0: no such object

// Of the one in use.
void rf_SetTxBandwidthClass(uint32_t bandwidthClass);
[[nodiscard]] bool rf_SetTxSynthSetting(SynthSetting setting, uint32_t value);
