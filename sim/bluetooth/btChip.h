// The Bluetooth controller on the board's second serial port, which it has while it is powered. It
// answers HCI's commands itself; all else is for the devices around the radio.
#pragma once
#include "sim/bluetooth/btPacket.h"
#include "sim/cpu/clock.h"

constexpr RawTime BT_MS = SIM_TICK / 10;

void btChip_PowerOn();
bool btChip_IsPowered();
void btChip_Tell(const BtMessage& message, std::string_view data, uint32_t afterMs);  // the kit

void btChip_SetMaker(uint16_t maker);  // its number in HCI, 13 at first. 0: it never answers
// From now on some answers have a wrong status or never come, and events come unasked. 0 ends it.
void btChip_Misbehave(uint32_t seed);

void btChip_Trace(std::string_view path);  // all packets are added to this btsnoop file
