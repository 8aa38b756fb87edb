#include "hal/board/accel.h"

#include <cstdio>
#include <cstring>

#include "hal/board/spi.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/mutexLock.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t TEST_COMMAND = 0xEE;
constexpr uint32_t SETTLE_MS = 50;
constexpr uint32_t TEST_RETRY_MS = 80;

enum Register : uint8_t { INTERRUPT_SOURCE = 0x30, DATA = 0x32, FIFO_STATUS = 0x39 };
constexpr uint8_t READ_MANY = 0xC0;
constexpr uint8_t FIFO_SAMPLES = 0x3F;
constexpr size_t MOST_BYTES = 6;

// The chip's set-up, in this order: a register, and what goes into it and those after it.
struct SetUp {
    uint8_t length;
    uint8_t bytes[11];
};
constexpr SetUp setUps[] = {
    {2, {0x38, 0x96}},  // samples gather in the FIFO
    {2, {0x38, 0x96}},
    {2, {0x2C, 0x0A}},  // 100 a second
    {2, {0x31, 0x00}},  // 2 g, 10 bits
    {2, {0x2D, 0x08}},  // measure
    {2, {0x1D, 0x30}},  // taps, activity, free fall
    {11, {0x61, 0x20, 0x20, 0x80, 0x0A, 0x02, 0x01, 0xFF, 0x05, 0x14, 0x07}},
    {2, {0x2E, 0xFF}},  // all of them are told
};

constexpr AccelLimits limits = {
    .lowest = -512,
    .highest = 511,
    .at25Degrees = 231,
    .at30Degrees = 221,
    .at40Degrees = 195,
    .at45Degrees = 180,
    .at55Degrees = 146,
    .at60Degrees = 128,
};

struct Sample {
    Le16 x;
    Le16 y;
    Le16 z;
};
static_assert(sizeof(Sample) == MOST_BYTES);

// From the bits of the chip's register, the lowest first.
constexpr AccelFlag flagOf[] = {
    ACCEL_FLAG_OVERRUN,  ACCEL_FLAG_WATERMARK,  ACCEL_FLAG_FREE_FALL,  ACCEL_FLAG_INACTIVITY,
    ACCEL_FLAG_ACTIVITY, ACCEL_FLAG_DOUBLE_TAP, ACCEL_FLAG_SINGLE_TAP, ACCEL_FLAG_DATA_READY,
};

enum State : uint8_t { OFF, NOT_SET_UP, SETTLING, RUNNING };

constinit struct {
    State state;
    KernelMutex mutex;  // the chip's lock on its bus: the detector and test mode both read it
    SoftTimer* settling;
} self{};

void read(Register first, void* destination, uint8_t count) {
    if (first + count < 30 || first + count > 58 || count > MOST_BYTES) {
        sysErr_FatalStop(first, count);
    }
    uint8_t bytes[1 + MOST_BYTES] = {static_cast<uint8_t>(first | READ_MANY)};
    spi_Transfer(bytes, bytes, static_cast<uint16_t>(1 + count), SPI_ACCELEROMETER);
    memcpy(destination, bytes + 1, count);
}

void onSettled() {  // in IO_HI
    osTimer_Delete(&self.settling);
    self.state = RUNNING;
}

void setUp() {
    for (const SetUp& row : setUps) {
        spi_Transfer(row.bytes, nullptr, row.length, SPI_ACCELEROMETER);
    }
    self.settling = osTimer_CreateFunction([] { osMsg_Call<onSettled>(TASK_ID_IO_HI); });
    osTimer_Start(self.settling, SETTLE_MS);
    self.state = SETTLING;
}

AccelResult readSamples(int16_t (&xyz)[3], uint32_t* flags) {
    uint8_t status;
    read(FIFO_STATUS, &status, sizeof status);
    const int count = status & FIFO_SAMPLES;
    if (count == 0) return ACCEL_NO_SAMPLE;
    int sums[3]{};
    for (int i = 0; i < count; i++) {
        Sample sample;
        read(DATA, &sample, sizeof sample);
        sums[0] += static_cast<int16_t>(sample.x);
        sums[1] += static_cast<int16_t>(sample.y);
        sums[2] += static_cast<int16_t>(sample.z);
    }
    for (int axis = 0; axis < 3; axis++) xyz[axis] = static_cast<int16_t>(-(sums[axis] / count));

    uint8_t source;
    read(INTERRUPT_SOURCE, &source, sizeof source);
    *flags = 0;
    for (unsigned bit = 0; bit < 8; bit++) {
        if (source >> bit & 1) *flags |= flagOf[bit];
    }
    return ACCEL_OK;
}

}  // namespace

const AccelLimits& accel_Init() {
    if (self.state == OFF) {
        cyg_mutex_init(&self.mutex);
        spi_SetDeviceLock(SPI_ACCELEROMETER, &self.mutex);
        self.state = NOT_SET_UP;
    }
    return limits;
}

AccelResult accel_Read(int16_t (&xyz)[3], uint32_t* flags) {
    if (self.state == OFF) return ACCEL_NOT_STARTED;
    const MutexLock lock(self.mutex);
    if (self.state == NOT_SET_UP) setUp();
    return self.state == RUNNING ? readSamples(xyz, flags) : ACCEL_SETTLING;
}

void accel_TestCommand(const TestCommandBlock& command, TestCommandResult& result) {
    if (command.commandId != TEST_COMMAND) sysErr_Record(72, command.commandId);
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (!sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) return;
    int16_t xyz[3];
    uint32_t flags;
    AccelResult reading = accel_Read(xyz, &flags);
    if (reading == ACCEL_NOT_STARTED) {
        accel_Init();
        reading = accel_Read(xyz, &flags);
    }
    if (reading != ACCEL_OK) {
        osTask_SleepMs(TEST_RETRY_MS);
        reading = accel_Read(xyz, &flags);
    }
    result.status = reading == ACCEL_OK ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
    if (reading != ACCEL_OK) return;
    char text[80];
    snprintf(text, sizeof text, "X: %d Y: %d Z: %d\r", xyz[0], xyz[1], xyz[2]);
    sidata_ReplyTextInterim(TEST_COMMAND, text);
}
