// Low transmit power (limitMode_), as long as the user wants it. In the task PERS.
#pragma once

void limitMode_Init(bool on);
void limitMode_Set(bool on);
void limitMode_Toggle();
void limitMode_OnCpEvent(bool isToBeShown);  // the CP task has given the limit up
bool limitMode_IsOn();
