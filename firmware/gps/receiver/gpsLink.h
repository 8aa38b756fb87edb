// The GNSS receiver's serial port: wakes the receiver, finds its generation, sets it up and hands
// on what it says. In the task PERS.
#pragma once
#include "gps/receiver/gpsInput.h"
#include "hal/serial/serialChannels.h"

constexpr uint32_t GPS_INTERNAL_CHANNEL = 2;

extern const SerialOwnerOps gps_portOps;
void gps_RequestReceiverPort();  // that of a receiver outside, in place of the internal one

void gps_SetGnssMode(GnssMode mode);
void gps_OnReceiverSilent();  // when it comes back it is set up anew

// The current fix for those who ask by message. The one listener gets the word of the message that
// called it, and 0 when the receiver has gone silent.
void gps_ReportCurrentFixTo(const PositionFixWanted& request);
void gps_SetFixListener(void (*listener)(uint32_t word, const PositionFix& fix));
void gps_CallFixListener(const PositionFrames& request);
