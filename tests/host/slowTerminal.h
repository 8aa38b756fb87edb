// A program at the terminal of a serial port that sends much and reads slowly.
#pragma once
#include "hal/serial/device.h"

// Sends 200 KB through the first port and back, in the kernel of a radio that runs nothing else.
// Gives the percentage that comes back before the first wrong byte.
int slowTerminal_Echo(FlowControl flowControl);
