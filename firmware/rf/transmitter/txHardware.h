// The transmitter's control bits and the times that its sequencer keeps. In IO_HI.
#pragma once
#include <cstdint>

// Any of these keeps the transmitter from keying.
enum TxHold : uint32_t {
    TX_HOLD_BLOCK_OFF = 1,
    TX_HOLD_INHIBITED = 2,   // somebody holds the inhibit lock
    TX_HOLD_AFTER_LOCK = 4,  // until the next start, stop or change of path
    TX_HOLD_PREPARED = 8,
};
void rf_TxHold(uint32_t holds);
void rf_TxRelease(uint32_t holds);
void rf_TxHoldAfterLock();

void rf_TxBlockInit();
void rf_TxBlockOff();
void rf_TxSetNormalPath();
void rf_TxSetSpecialPath();

// False: the DSP has the transmitter.
[[nodiscard]] bool rf_TxStart(bool mode, bool keyRelease);
[[nodiscard]] bool rf_TxReleasePrepared();
[[nodiscard]] bool rf_TxStop();

void rf_TxStrobePowerUpdate();
void rf_TxStrobeRampUpdate();
uint32_t rf_TxHardwareState();  // an RfState
bool rf_TxIsKeyed();

// Times of the sequencer, in us. The numbers from 106 to 113 can be written too, without limits.
enum HardwareTimer : uint32_t {
    FAST_SETTLE_TIMER = 104,
    SLOW_SETTLE_TIMER = 105,
    TX_ENABLE_ASSERT_DELAY = 204,
    TX_HV_ENABLE_ASSERT_DELAY = 205,
    GATE_BIAS_SETTLE_DELAY = 206,
    TX_RAMP_UP_START_DELAY = 207,
    TX_RAMP_UP_BOOST_DELAY = 208,
    TX_RAMP_DOWN_BOOST_DELAY = 209,
    TX_INHIBIT_ASSERT_DELAY = 210,
    TX_ENABLE_CLEAR_DELAY = 211,
    TX_HV_ENABLE_ON_SETTLE_DELAY = 212,
    TX_HV_ENABLE_OFF_SETTLE_DELAY = 213,
};
enum HardwareTimerResult : uint32_t {
    HARDWARE_TIMER_DONE,
    HARDWARE_TIMER_NO_ROW,
    HARDWARE_TIMER_OUT_OF_RANGE = 3,
    HARDWARE_TIMER_NOT_WRITTEN = 4,
    HARDWARE_TIMER_UNKNOWN = 5,
};
[[nodiscard]] bool rf_SetHardwareTimerRaw(uint32_t timer, uint32_t us);
[[nodiscard]] bool rf_ReadHardwareTimerRaw(uint32_t timer, int32_t* us);  // -1: unknown
HardwareTimerResult rf_SetHardwareTimerByIndex(uint32_t row, uint32_t us);
HardwareTimerResult rf_SetHardwareTimer(uint32_t timer, uint32_t us);
HardwareTimerResult rf_GetHardwareTimer(uint32_t timer, int32_t* us);
HardwareTimerResult rf_LoadDefaultHardwareTimers();
