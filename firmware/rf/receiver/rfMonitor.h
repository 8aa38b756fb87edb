// PLL lock detect (rfMon_): watches whether the synthesizers of receiver and transmitter are
// locked. Listeners are called in IO_HI, also with the present state when they are added; the rest
// may come from any task.
#pragma once
#include <cstdint>

enum RfLockEvent : uint32_t {
    RF_LOCKED,
    RF_OUT_OF_LOCK,
    RF_LOCK_NO_ROOM,  // the listener couldn't be added
    RF_LOCK_KNOWN_ALREADY,
};
using RfLockListener = void (*)(RfLockEvent event);
void rfMon_AddRxListener(RfLockListener listener);
void rfMon_AddTxListener(RfLockListener listener);
void rfMon_RemoveRxListener(RfLockListener listener);
void rfMon_RemoveTxListener(RfLockListener listener);

bool rfMon_RxState();  // true: locked, as far as the listeners know
bool rfMon_TxState();
void rfMon_ForceRxAlarm();  // reports "locked", whatever the hardware says
void rfMon_ForceTxAlarm();

// In IO_HI, whenever the block has been switched on.
void rfMon_StartRx();
void rfMon_StartTx();

void rfMon_Hold();  // the states stay as they are
void rfMon_Release();
