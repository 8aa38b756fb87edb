// Frequencies, power (txPower_) and the rest of the channel in use (ctxParam_), as the RF section
// has them. In the CP task.
#pragma once
#include "cp/transmit/txRequest.h"
#include "cp/transmit/txTimeout.h"
#include "rf/receiver/rxProfile.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txObject.h"

enum ContextKind : uint32_t {
    CONTEXT_CONVENTIONAL,
    CONTEXT_KIND_1,  // this and the next one are reserved
    CONTEXT_KIND_2,
    CONTEXT_DMR,
    CONTEXT_KINDS,
    CONTEXT_NONE,
};

struct ContextTx {
    bool valid;  // false: the context only receives
    uint32_t frequency;
    uint32_t powerRow;     // 0 to 6
    uint32_t busyLockout;  // what its veto hook makes of a busy channel
    TxTimeLimit timeLimit;
    VetoHook veto;  // null: it has no check of its own
    void (*cancelVeto)();
};

// What every context begins with.
struct ContextRecord {
    ContextKind contextKind;
    uint32_t channelType;  // bandwidth: 12.5, 20, 25 kHz
    uint32_t rxFrequency;  // 0: it doesn't receive
    bool onRaster;         // these two as in RxProfileParams
    bool switchOne;
    ContextTx tx;
};

// For contextSwitch. The first call takes a receive profile and a transmit object.
void ctxParam_Init();
void ctxParam_Take(const ContextRecord& record);
void ctxParam_Clear();
void ctxParam_Configure(TxPathMode path, void (*configured)());  // the answer comes in the CP task

uint32_t ctxParam_RxFrequency();
uint32_t ctxParam_TxFrequency();
bool ctxParam_HasTxFrequency();
bool ctxParam_TxPossible();
uint32_t ctxParam_ChannelType();
ContextKind ctxParam_ContextKind();
uint32_t ctxParam_PowerLevel();    // as the channel or the user wants it
uint32_t ctxParam_ChannelValue();  // its busyLockout
VetoHook ctxParam_VetoHook();
void (*ctxParam_VetoCancel())();
RxProfile* ctxParam_RxObject();
TxConfigObject* ctxParam_TxObject();

void ctxParam_SetRxFrequency(uint32_t frequency);
void ctxParam_SetTxFrequency(uint32_t frequency);
void ctxParam_SetChannelType(uint32_t channelType, uint32_t frequency);
[[nodiscard]] bool ctxParam_SetFlagA(bool on);  // false: nothing is received with yet
[[nodiscard]] bool ctxParam_SetFlagB(bool on);
[[nodiscard]] bool ctxParam_SetPowerLevel(uint32_t row);  // false: no such row
// The DSP has receiver and transmitter, for tests of its modem. On a DMR channel it has them
// anyway.
void ctxParam_DirectConfigOn();
void ctxParam_DirectConfigOff();

// The user may want less power than the channel, and the radio as a whole less than the user.
void txPower_LimitOn();   // any task
void txPower_LimitOff();  // any task
void txPower_Hold(uint32_t row);
void txPower_ClearHold();
uint32_t txPower_Limited(uint32_t row);      // what may be used of it
void txPower_Watch(void (*limitChanged)());  // for a transmitter that keeps to it by itself
void txPower_OnKeyUp(uint32_t leastRow);     // above 0: a call that must get through

bool channelParams_HandleMessage(const TaskMessageBody& body);
