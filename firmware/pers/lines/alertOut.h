// Horn and lights of a trunked radio.
#pragma once

void alertOut_Enable();
void alertOut_Disable();
void alertOut_SetUnavailable();
bool alertOut_IsEnabled();
