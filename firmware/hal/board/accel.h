// The accelerometer: averages of the samples that have gathered since the last reading.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

// Readings of an axis, 256 being one g: their range, then the axis at these angles to the vertical.
struct AccelLimits {
    int16_t lowest;
    int16_t highest;
    int16_t at25Degrees;
    int16_t at30Degrees;
    int16_t at40Degrees;
    int16_t at45Degrees;
    int16_t at55Degrees;
    int16_t at60Degrees;
};
const AccelLimits& accel_Init();  // at any time: the first call starts it

enum AccelResult : uint32_t {
    ACCEL_OK = 0,
    ACCEL_NO_SAMPLE = 2,
    ACCEL_NOT_STARTED = 3,
    ACCEL_SETTLING = 4,
};

enum AccelFlag : uint32_t {
    ACCEL_FLAG_OVERRUN = 1u << 24,
    ACCEL_FLAG_WATERMARK = 1u << 25,
    ACCEL_FLAG_DATA_READY = 1u << 31,
    ACCEL_FLAG_SINGLE_TAP = 1u << 22,
    ACCEL_FLAG_DOUBLE_TAP = 1u << 21,
    ACCEL_FLAG_ACTIVITY = 1u << 12,
    ACCEL_FLAG_INACTIVITY = 1u << 11,
    ACCEL_FLAG_FREE_FALL = 1u << 2,
};
[[nodiscard]] AccelResult accel_Read(int16_t (&xyz)[3], uint32_t* flags);

void accel_TestCommand(const TestCommandBlock& command, TestCommandResult& result);
