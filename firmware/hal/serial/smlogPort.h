// The serial port that takes the event records, when the settings send them there.
#pragma once
#include "hal/serial/serialChannels.h"

extern const SerialOwnerOps smlogPort_ChannelOps;
