// The 21 GPIO lines to the outside: an input, watched for changes after a debounce time, or an
// output, whose state can survive a restart.
#pragma once
#include <cstdint>

constexpr uint32_t IO_LINE_COUNT = 21;
constexpr uint32_t IO_LINE_NONE = 21;
constexpr uint32_t IO_LINE_IGNITION = 0;
constexpr uint32_t IO_LINE_ACCESSORY = 4;

enum IoLineResult : uint32_t {
    IO_LINE_OK,
    IO_LINE_NOT_INPUT,
    IO_LINE_NOT_OUTPUT,
    IO_LINE_BUSY,
    IO_LINE_INPUT_ONLY,
    IO_LINE_OUTPUT_ONLY,
    IO_LINE_UNKNOWN,
    IO_LINE_NO_INPUT_PIN,
    IO_LINE_NO_OUTPUT_PIN,
    IO_LINE_NO_CALLBACK,
};

enum IoLineDebounce : uint32_t {
    IO_LINE_REPORT_LATE,   // the level after the debounce time, whether or not it has changed
    IO_LINE_REPORT_TWICE,  // a change at once, and the level after the debounce time if it differs
};

// Runs with the scheduler locked: it only posts.
using IoLineCallback = void (*)(uint32_t line, bool active);

[[nodiscard]] IoLineResult ioLine_OpenInput(uint32_t line, uint32_t activeLevel,
                                            uint32_t debounceMs, IoLineDebounce mode);
[[nodiscard]] IoLineResult ioLine_SetCallback(uint32_t line, IoLineCallback callback);
IoLineResult ioLine_MaskIrq(uint32_t line);  // no more reports; the line stays open
IoLineResult ioLine_Close(uint32_t line);
bool ioLine_IsActive(uint32_t line);

[[nodiscard]] IoLineResult ioLine_OpenOutput(uint32_t line, uint32_t activeLevel);
[[nodiscard]] IoLineResult ioLine_Drive(uint32_t line, bool active);
bool ioLine_IsOutputActive(uint32_t line);
// Drives the lines of the mask as they were before the restart, and keeps their states from now on.
void ioLine_RestoreOutputs(uint32_t mask);

void ioLine_ReleaseOutputs();  // of a radio that goes off: it drives none

// The numbers by which the rest of the radio calls the lines: 18 and up.
uint32_t ioLine_FromSystemLineId(uint32_t id);  // IO_LINE_NONE: no line
uint32_t ioLine_ToSystemLineId(uint32_t line);
bool ioLine_IsSystemLineId(uint32_t id);

void ioLine_OnPinsChanged(const uint16_t (&pending)[4]);  // of the four groups of pins
