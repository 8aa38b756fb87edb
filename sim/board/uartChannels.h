// The three serial ports of the board. Each has 256 bytes of room either way; what the radio has
// sent leaves it only once the far end has taken it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "sim/cpu/clock.h"

constexpr unsigned UART_PORTS = 3;
constexpr RawTime UART_BYTE_TIME = 22;  // at the highest speed; all ports run at it

// Whoever holds the far end of a port's line.
struct UartPeer {
    // What the radio sends; gives how many bytes were taken. After less than all of them the peer
    // says when it takes more.
    size_t (*take)(UartPeer* peer, const uint8_t* data, size_t size);
};

void uartChannels_PowerOn();
void uartChannels_Connect(unsigned port, UartPeer* peer);  // null: what the radio sends is lost
UartPeer* uartChannels_Peer(unsigned port);
void uartChannels_TakeMore(unsigned port);
// A chip of the board that has the line in the peer's place while it is on.
void uartChannels_Share(unsigned port, UartPeer* chip, bool (*isOn)());
void uartChannels_SendFromChip(unsigned port, const void* data, size_t size);

size_t uartChannels_Room(unsigned port);
void uartChannels_Send(unsigned port, const void* data, size_t size);  // beyond the room: lost
uint32_t uartChannels_Speed(unsigned port);  // the code that the radio has set
