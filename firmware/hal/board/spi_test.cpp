#include "hal/board/spi.h"

#include <gtest/gtest.h>

#include <string>

#include "sim/board/accelChip.h"
#include "sim/board/registers.h"

namespace {

std::string bursts;  // how many bytes each one moves: + sent, - received

void countBytes(bool write, uint32_t address, uint32_t) {
    constexpr uint32_t FIFO = 0x80000144;
    static bool counts;
    static char direction;
    static unsigned count;
    const char now = address != FIFO ? 0 : write ? '+' : '-';
    if (counts && now != direction) {
        if (count != 0) bursts += direction + std::to_string(count);
        count = 0;
    }
    counts = true;
    direction = now;
    if (now != 0) count++;
}

std::string burstsOf(const void* send, void* receive, uint16_t length, SpiDeviceId device) {
    bursts.clear();
    registers_Trace(countBytes);
    spi_Transfer(send, receive, length, device);
    registers_Trace(nullptr);
    return bursts;
}

}  // namespace

TEST(Spi, LongTransfersGoInBurstsWithThePrefixBeforeTheFirst) {
    spi_Init();
    uint8_t data[40]{};
    EXPECT_EQ(burstsOf(data, nullptr, sizeof data, SPI_EXPANDER), "+16+16+9");
    EXPECT_EQ(burstsOf(data, data, sizeof data, SPI_EXPANDER), "+16-16+16-16+9-9");
    EXPECT_EQ(burstsOf(nullptr, nullptr, 0, SPI_BOARD_INPUTS), "+1");
    EXPECT_EQ(burstsOf(nullptr, data, 4, SPI_ADC), "+4-4");
}

TEST(Spi, ATransferMayInterruptThatOfAnotherBus) {
    spi_Init();
    accelChip_Set(100, 0, 0);
    uint8_t sample[7] = {0xF2};
    SpiDevice* accelerometer = spi_Begin(SPI_ACCELEROMETER);
    spi_Transfer(nullptr, nullptr, 4, SPI_ADC);
    spi_TransferData(sample, sample, sizeof sample, accelerometer);
    spi_End(accelerometer);
    EXPECT_EQ(sample[1], 100);
}

TEST(Spi, ADeviceWithoutALockBelongsToOneThread) {
    spi_Init();
    spi_Transfer(nullptr, nullptr, 1, SPI_ADC);
    const auto useFromAnotherThread = [] {
        static KernelThread thread;
        cyg_thread_create(
            10, [](uintptr_t) { spi_Transfer(nullptr, nullptr, 1, SPI_ADC); }, 0, "", nullptr, 0,
            &thread);
        cyg_thread_resume(&thread);
    };
    EXPECT_DEATH(useFromAnotherThread(), "");
}
