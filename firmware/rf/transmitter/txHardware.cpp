#include "rf/transmitter/txHardware.h"

#include <iterator>

#include "platform/BaseLibrary/tables.h"
#include "platform/kernel.h"
#include "platform/osMsg.h"
#include "rf/synth/baseband.h"
#include "rf/synth/sequencer.h"
#include "rf/transmitter/powerRows.h"
#include "rf/transmitter/txKeying.h"

namespace {

constexpr uint32_t COUNTS_A_MS = 12'288;
constexpr uint32_t MOST_COUNTS = 0xFFFF;

struct TimerRow {
    HardwareTimer timer;
    uint32_t highestUs;
    uint32_t usualUs;
};
constexpr TimerRow timers[] = {
    {FAST_SETTLE_TIMER, 5333, 4000},
    {SLOW_SETTLE_TIMER, 5333, 4000},
    {TX_ENABLE_ASSERT_DELAY, 4000, 500},
    {TX_HV_ENABLE_ASSERT_DELAY, 5333, 1500},
    {GATE_BIAS_SETTLE_DELAY, 5333, 12},
    {TX_RAMP_UP_START_DELAY, 5333, 0},
    {TX_RAMP_UP_BOOST_DELAY, 5333, 0},
    {TX_RAMP_DOWN_BOOST_DELAY, 5333, 0},
    {TX_INHIBIT_ASSERT_DELAY, 5333, 1000},
    {TX_ENABLE_CLEAR_DELAY, 5333, 200},
    {TX_HV_ENABLE_ON_SETTLE_DELAY, 5333, 3500},
    {TX_HV_ENABLE_OFF_SETTLE_DELAY, 5333, 500},
};
static_assert(table_IsSortedBy(&TimerRow::timer, timers));

constinit struct {
    uint32_t holds = TX_HOLD_BLOCK_OFF;
    bool available = true;  // not the DSP's
} self{};

// The number names a register of bank 0 and, by its hundreds, the half of it.
bool findField(uint32_t timer, RegisterField* field) {
    const uint32_t reg = timer % 100;
    if (timer / 100 < 1 || timer / 100 > 2 || reg < 4 || reg > 13) return false;
    *field = {static_cast<uint8_t>(reg), 16, static_cast<uint8_t>(timer < 200 ? 0 : 16)};
    return true;
}

void setBit(RegisterField field) { rf_WriteBasebandRegMasked(field, 1); }
void clearBit(RegisterField field) { rf_WriteBasebandRegMasked(field, 0); }

}  // namespace

void rf_TxHold(uint32_t holds) {
    const InterruptLock lock;
    clearBit(BB_TX_RELEASE);
    self.holds |= holds;
}

void rf_TxRelease(uint32_t holds) {
    const InterruptLock lock;
    self.holds &= ~holds;
    if (self.holds == 0) setBit(BB_TX_RELEASE);
}

void rf_TxHoldAfterLock() {
    if (self.available) rf_TxHold(TX_HOLD_AFTER_LOCK);
}

void rf_TxBlockInit() {
    setBit(BB_TX_OFF);
    rf_LoadTxPowerTables();
    if (!rf_TxSlotsInit()) sysErr_FatalStop();
    rf_TxRelease(~0u);
    clearBit(BB_TX_RUN);
    clearBit(BB_TX_MODE);
    clearBit(BB_TX_OFF);
}

void rf_TxBlockOff() {
    setBit(BB_TX_OFF);
    rf_TxHold(TX_HOLD_BLOCK_OFF);
    clearBit(BB_TX_RUN);
    clearBit(BB_TX_MODE);
    rf_TxSlotFree(0);
    rf_TxSlotFree(1);
    rf_ReleaseTxRampTables();
}

void rf_TxSetNormalPath() {
    self.available = true;
    clearBit(BB_TX_RUN);
    clearBit(BB_TX_MODE);
}

void rf_TxSetSpecialPath() {
    clearBit(BB_TX_RUN);
    setBit(BB_TX_MODE);
    rf_TxRelease(TX_HOLD_PREPARED | TX_HOLD_AFTER_LOCK);
    self.available = false;
}

bool rf_TxStart(bool mode, bool keyRelease) {
    if (!self.available) return false;
    if (keyRelease) {
        rf_TxRelease(TX_HOLD_PREPARED);
    } else {
        rf_TxHold(TX_HOLD_PREPARED);
    }
    rf_WriteBasebandRegMasked(BB_TX_MODE, mode);
    setBit(BB_TX_START);
    setBit(BB_TX_RUN);
    rf_TxRelease(TX_HOLD_AFTER_LOCK);
    return true;
}

bool rf_TxReleasePrepared() {
    if (self.available) rf_TxRelease(TX_HOLD_PREPARED | TX_HOLD_AFTER_LOCK);
    return self.available;
}

bool rf_TxStop() {
    if (!self.available) return false;
    const bool runs = rf_ReadBasebandField(BB_TX_RUN) != 0;  // also one that never got anywhere
    if (rf_TxHardwareState() == RF_STATE_OFF) osMsg_Call<rf_OnTxOff>(TASK_ID_IO_HI);
    if (!runs) return true;
    clearBit(BB_TX_RUN);
    rf_TxRelease(TX_HOLD_PREPARED | TX_HOLD_AFTER_LOCK);
    clearBit(BB_TX_MODE);
    return true;
}

void rf_TxStrobePowerUpdate() { setBit(BB_TX_POWER_UPDATE); }
void rf_TxStrobeRampUpdate() { setBit(BB_TX_RAMP_UPDATE); }
uint32_t rf_TxHardwareState() { return rf_ReadBasebandField(BB_TX_STATE); }
bool rf_TxIsKeyed() { return rf_TxHardwareState() == RF_STATE_ON; }

bool rf_SetHardwareTimerRaw(uint32_t timer, uint32_t us) {
    const uint64_t counts = uint64_t{us} * COUNTS_A_MS / 1000;
    RegisterField field;
    return findField(timer, &field) && counts <= MOST_COUNTS &&
           rf_SeqWriteBankField(0, field, static_cast<uint32_t>(counts));
}

bool rf_ReadHardwareTimerRaw(uint32_t timer, int32_t* us) {
    *us = -1;
    RegisterField field;
    uint32_t counts;
    if (!findField(timer, &field) || !rf_SeqReadBankField(0, field, &counts)) return false;
    *us = static_cast<int32_t>((counts * 1000 + COUNTS_A_MS / 2) / COUNTS_A_MS);
    return true;
}

HardwareTimerResult rf_SetHardwareTimerByIndex(uint32_t row, uint32_t us) {
    if (row >= std::size(timers)) return HARDWARE_TIMER_NO_ROW;
    if (us > timers[row].highestUs) return HARDWARE_TIMER_OUT_OF_RANGE;
    return rf_SetHardwareTimerRaw(timers[row].timer, us) ? HARDWARE_TIMER_DONE
                                                         : HARDWARE_TIMER_NOT_WRITTEN;
}

HardwareTimerResult rf_SetHardwareTimer(uint32_t timer, uint32_t us) {
    for (const TimerRow& row : timers) {
        if (row.timer != timer) continue;
        return rf_SetHardwareTimerByIndex(static_cast<uint32_t>(&row - timers), us);
    }
    return rf_SetHardwareTimerRaw(timer, us) ? HARDWARE_TIMER_DONE : HARDWARE_TIMER_NOT_WRITTEN;
}

HardwareTimerResult rf_GetHardwareTimer(uint32_t timer, int32_t* us) {
    if (us == nullptr) {
        sysErr_Record(152, timer);
        return HARDWARE_TIMER_UNKNOWN;
    }
    return rf_ReadHardwareTimerRaw(timer, us) ? HARDWARE_TIMER_DONE : HARDWARE_TIMER_UNKNOWN;
}

HardwareTimerResult rf_LoadDefaultHardwareTimers() {
    for (const TimerRow& row : timers) {
        const auto result = rf_SetHardwareTimer(row.timer, row.usualUs);
        if (result != HARDWARE_TIMER_DONE) return result;
    }
    return HARDWARE_TIMER_DONE;
}
