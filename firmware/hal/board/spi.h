// The SPI bus of the board's small chips. A transfer belongs to one device at a time; a device with
// a lock is only for the thread that holds it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/kernel.h"

enum SpiDeviceId : uint8_t {
    SPI_ADC,
    SPI_DISPLAY_DATA,
    SPI_DISPLAY_COMMAND,
    SPI_DISPLAY_RESET,
    SPI_UNUSED,
    SPI_EXPANDER,
    SPI_BOARD_INPUTS,
    SPI_BOARD_ID,
    SPI_RTC,
    SPI_ACCELEROMETER,
    SPI_DEVICE_COUNT,
};

void spi_Init();
void spi_Shutdown();
void spi_ResetDevices();
void spi_SetDeviceLock(SpiDeviceId device, KernelMutex* lock);

// send null: zeros go out. receive null: what comes back is dropped. Both may be one buffer.
void spi_Transfer(const void* send, void* receive, uint16_t length, SpiDeviceId device);

// The same in steps, for a device that stays selected between them.
struct SpiDevice;
SpiDevice* spi_Begin(SpiDeviceId device);
void spi_TransferData(const void* send, void* receive, uint16_t length, SpiDevice* device);
void spi_End(SpiDevice* device);
