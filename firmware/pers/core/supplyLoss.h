// A battery that loses contact for a moment ends no call for help, and switches no man-down alarm
// off. The RAM is lost with it: while that matters, flash has the last minute in which the radio
// was on. In the task PERS.
#pragma once
#include <cstdint>

void supplyLoss_Init();       // from now on osTask_HasRestarted() knows of it
bool supplyLoss_HasFailed();  // under a radio that was on, with ignition or without

enum SupplyLossUser : uint8_t { SUPPLY_LOSS_EMERGENCY = 1, SUPPLY_LOSS_ALARM = 2 };
void supplyLoss_Outlast(SupplyLossUser user, bool isWanted);
void supplyLoss_OnSwitchOff();
