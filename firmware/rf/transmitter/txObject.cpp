#include "rf/transmitter/txObject.h"

#include <algorithm>

#include "rf/receiver/rxProfile.h"
#include "rf/synth/bands.h"
#include "rf/transmitter/txKeying.h"

namespace {

constexpr RegisterField powerFields[] = {IMAGE_TX_VALUE_A, IMAGE_TX_VALUE_B, IMAGE_TX_LEVEL,
                                         IMAGE_TX_TARGET};

constinit struct {
    TxConfigObject objects[10];
    TxConfigObject* current;
} self{};

const TxConfigObject* orCurrent(const TxConfigObject* object) {
    return rf_IsTxObject(object) ? object : self.current;
}

}  // namespace

TxConfigObject* rf_AllocTxObject(const TxKey& key) {
    for (TxConfigObject& object : self.objects) {
        if (rf_IsTxObject(&object)) continue;
        object.tag = RX_PROFILE_TAG;
        object.changed = true;
        object.key = key;
        return &object;
    }
    return nullptr;
}

bool rf_IsTxObject(const TxConfigObject* object) {
    return object != nullptr && object->tag == RX_PROFILE_TAG;
}

bool rf_ConfigureTxObject(TxConfigObject* object, const TxKey& key) {
    if (!rf_IsTxObject(object)) return false;
    object->key = key;
    object->changed = true;
    object->powerRow = std::min(rf_TxPowerRowLimit(), key.powerRow);
    rf_BuildTxSynthRecord(key.frequency, &object->record);
    rf_ComputeTxPowerFields(key.frequency, &object->power);
    rf_RebuildTxImage(object);
    if (self.current == nullptr) self.current = object;
    return true;
}

void rf_RebuildTxImage(TxConfigObject* object) {
    object->image = {};
    rf_BuildSynthImage(object->record, &object->image);
    rf_FillTxPowerPart(object->key.frequency, object->powerRow, object->power, &object->image);
    if (!object->record.transmits) {
        for (const RegisterField field : powerFields) rf_ImageWriteField(&object->image, field, 0);
    }
    rf_ImageWriteField(&object->image, IMAGE_KIND, IMAGE_TRANSMIT);
    rf_ImageWriteField(&object->image, IMAGE_STATE, IMAGE_COMPLETE);
}

bool rf_ApplyTxObject(TxConfigObject* object) {
    if (!rf_IsTxObject(object)) return false;
    rf_EndPowerChange();
    const uint32_t row = std::min(rf_TxPowerRowLimit(), object->key.powerRow);
    if (object == self.current && !object->changed && row == object->powerRow) return true;
    object->powerRow = row;
    rf_RebuildTxImage(object);  // it may have been made while a calibration held the modulation
    if (!rf_TxImageApply(object->image)) return false;
    rx_SendTxDeviation(object->key.bandwidthClass);
    object->changed = false;
    self.current = object;
    return true;
}

TxConfigObject* rf_CurrentTxObject() { return self.current; }
void rf_ForgetCurrentTxObject() { self.current = nullptr; }

uint32_t txProfile_GetFrequency(const TxConfigObject* object) {
    object = orCurrent(object);
    return object == nullptr ? 0 : object->key.frequency;
}

uint32_t txProfile_GetKeyPowerRow(const TxConfigObject* object) {
    object = orCurrent(object);
    return object == nullptr ? 0 : object->key.powerRow;
}

uint32_t txProfile_GetPowerRow(const TxConfigObject* object) {
    object = orCurrent(object);
    return object == nullptr ? 0 : object->powerRow;
}

int32_t rf_TxRefOffset(const TxConfigObject* object) {
    return rf_IsTxObject(object) ? object->record.reference.offset : 0;
}

void rf_SetTxBandwidthClass(uint32_t bandwidthClass) {
    if (self.current == nullptr) return;
    self.current->key.bandwidthClass = bandwidthClass;
    rx_SendTxDeviation(bandwidthClass);
}

bool rf_SetTxSynthSetting(SynthSetting setting, uint32_t value) {
    return self.current != nullptr && rf_SetSynthSetting(setting, true, value) &&
           rf_ConfigureTxObject(self.current, self.current->key);
}
