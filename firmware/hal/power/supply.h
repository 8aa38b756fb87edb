// The supply that sensors, knob, parts of the RF section, satellite receiver and Bluetooth share:
// on while anybody needs it.
#pragma once

void supply_Init();
void supply_Shutdown();
bool supply_IsOn();
void supply_RequestAdc();
void supply_RequestRf();
void supply_ReleaseRf();
void supply_RequestBluetooth();
void supply_RequestGnss();
void supply_ReleaseGnss();
