// What the radio does when its supply fails: it stops transmitting, tells of it, and goes off. In
// the task PERS.
#pragma once

void supplyFault_Start();
void supplyFault_OnLow();  // goes off 3 s later
void supplyFault_SwitchOff();
