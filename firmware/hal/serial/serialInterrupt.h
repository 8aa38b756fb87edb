// The interrupt of the serial block (serBlk_): receive rings of the three UARTs, and the services
// of the other sources that share it.
#pragma once
#include <cstddef>
#include <cstdint>

enum SerialBlockSource : uint16_t {
    SERIAL_SOURCE_CHANNEL_0 = 0x001,
    SERIAL_SOURCE_CHANNEL_1 = 0x002,
    SERIAL_SOURCE_CHANNEL_2 = 0x004,
    SERIAL_SOURCE_SPI = 0x008,
    SERIAL_SOURCE_GPIO = 0x020,
    SERIAL_SOURCE_BOARD_INPUTS = 0x100,
};

struct SerialChannelDesc {
    SerialBlockSource source;
    uint32_t configuration;  // addresses of its registers
    uint32_t status;
    uint32_t data;  // both ways
};
extern const SerialChannelDesc serBlk_channels[3];

void hal_InstallSerialInterrupts();
void serBlk_EnableSources(uint16_t sources);
void serBlk_DisableSources(uint16_t sources);
// Runs with the scheduler locked after an interrupt of SERIAL_SOURCE_GPIO or _BOARD_INPUTS. May be
// set before the interrupt is installed.
void serBlk_SetService(SerialBlockSource source, void (*service)());

// watchStatus: 1 or 2 when that watch character has come since the last call.
using SerialChannelCallback = void (*)(uintptr_t argument, uint32_t count, uint32_t watchStatus,
                                       bool txEmpty, bool txReady);

enum SerialRingResult : uint32_t {
    SERIAL_RING_OK = 0,
    SERIAL_RING_NO_CHANNEL = 2,
    SERIAL_RING_ALREADY_OPEN = 3,
    SERIAL_RING_BAD_BUFFER = 4,
};

// end is the ring's last byte.
[[nodiscard]] SerialRingResult serBlk_ChannelOpen(uint32_t channel, uintptr_t argument,
                                                  uint8_t* start, uint8_t* end,
                                                  SerialChannelCallback callback);
void serBlk_ChannelReset(uint32_t channel);  // closes it
uint32_t serBlk_ChannelCount(uint32_t channel);
uint16_t serBlk_ChannelRead(uint32_t channel, uint16_t most, uint8_t* buffer);
uint32_t serBlk_ChannelFlush(uint32_t channel);
void serBlk_EmptyReceiver(uint32_t channel);  // drops what no interrupt has fetched yet
// Two characters that are reported and not stored: XON and XOFF.
void serBlk_ChannelWatch(uint32_t channel, uint8_t first, uint8_t second);
void serBlk_ChannelUnwatch(uint32_t channel);
