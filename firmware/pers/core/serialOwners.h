// Who answers on a serial port: settled when the radio enters its mode, by the settings and by what
// the last restart was for. In PERS.
#pragma once

void sysman_AssignSerialPorts();    // normal and trunked operation
void sysman_EnterRestrictedMode();  // the test console
void sysman_EnterMinimalMode();     // the programming port
