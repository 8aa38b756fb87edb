// Switches the receiver on and off for two users: the channel, and one with priority who looks at
// another frequency for a moment. Requests come from any task; the switching belongs to IO_HI.
#pragma once
#include "rf/receiver/rxProfile.h"

void rx_RequestRxOn(RxProfile* profile, RxCallback callback);
void rx_RequestRxOff(RxProfile* profile, RxCallback callback);
void rx_RequestPriorityRxOn(RxProfile* profile, RxCallback callback);
void rx_RequestPriorityRxOff(RxProfile* profile, RxCallback callback);
void rx_WaitRxOn(RxCallback callback);  // once, at once if it is on

// Also tells the one who waits for it when the receiver is off already. False: it isn't ours.
[[nodiscard]] bool rx_SwitchOff();

bool rx_IsSequencerOn();
bool rx_IsSequencerOff();

// What the sequencer reports; posted to IO_HI by its interrupt.
void rx_OnSequencerOn();
void rx_OnSequencerOff();
void rx_OnSequencerSettling();

// The whole RF section. In the CP task.
void rf_StartLayer();
void rf_StopLayer();
void rx_StartDrivers();
void rx_StopDrivers();
