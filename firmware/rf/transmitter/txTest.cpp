#include "rf/transmitter/txTest.h"

#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txObject.h"

namespace {

constexpr uint32_t PULSE_MS = 60;

constinit struct {
    SoftTimer* pulse;
    void (*callback)(bool off);
} self{};

void setTransmits(bool transmits, TxConfigObject* object) {
    if (!rf_IsTxObject(object)) return;
    object->record.transmits = transmits;
    object->changed = true;
}

void endPulse() {
    const bool off = rf_LevelChannelsOff();
    const auto callback = self.callback;
    self.callback = nullptr;
    if (callback != nullptr) callback(off);
}

void postEndPulse() { osMsg_Call<endPulse>(TASK_ID_IO_HI); }

}  // namespace

void rf_PostTestTransmitA(bool transmits, TxConfigObject* object) {
    osMsg_Call<setTransmits>(TASK_ID_IO_HI, transmits, object);
}

void rf_PostTestTransmitB(TxConfigObject* object) {
    osMsg_Call<setTransmits>(TASK_ID_IO_HI, false, object);
}

bool rf_LevelPulse(uint32_t value, void (*callback)(bool off)) {
    if (rf_SetLevelRaw(RF_LEVEL_DAC_B, value) != RF_LEVEL_IS_SET ||
        rf_SetLevelRaw(RF_LEVEL_DAC_A, 1023) != RF_LEVEL_IS_SET ||
        rf_SetLevelRaw(RF_LEVEL_DAC_A, 0) != RF_LEVEL_IS_SET) {
        return false;
    }
    self.callback = callback;
    if (self.pulse == nullptr) self.pulse = osTimer_CreateFunction(postEndPulse);
    osTimer_Start(self.pulse, PULSE_MS);
    return true;
}

bool rf_LevelChannelsOff() {
    const RfLevelResult b = rf_SetLevelRaw(RF_LEVEL_DAC_B, 0);
    const RfLevelResult a = rf_SetLevelRaw(RF_LEVEL_DAC_A, 0);
    return a == RF_LEVEL_IS_SET && b == RF_LEVEL_IS_SET;
}
