#include "sim/board/trace.h"

#include <cstdarg>
#include <cstdio>

#include "sim/board/registers.h"
#include "sim/cpu/clock.h"

namespace {

struct RegisterName {
    uint32_t first;
    uint32_t last;
    const char* name;
};
constexpr RegisterName names[] = {
    {0x80000000, 0x80000000, "memory configuration"},
    {0x80000014, 0x80000014, "cache control"},
    {0x8000004C, 0x8000004C, "watchdog"},
    {0x80000090, 0x8000009C, "processor interrupts"},
    {0x800000E0, 0x800000E4, nullptr},  // the DSP shows its messages whole
    {0x80000104, 0x8000010C, "serial status"},
    {0x80000110, 0x80000110, "SPI status"},
    {0x80000124, 0x80000124, "SPI mode"},
    {0x80000128, 0x80000128, "SPI select"},
    {0x8000012C, 0x80000134, "serial speed"},
    {0x80000138, 0x80000140, "serial data"},
    {0x80000144, 0x80000144, "SPI data"},
    {0x80000150, 0x8000015C, "pins 16 to 31"},
    {0x80000160, 0x8000016C, "pins 48 to 63"},
    {0x80000170, 0x8000017C, "pins 32 to 47"},
    {0x80000180, 0x8000018C, "pins 0 to 15"},
    {0x80000190, 0x80000190, "sources enabled"},
    {0x80000194, 0x80000194, "sources pending"},
    {0x80000198, 0x80000198, "control port"},
    {0x800001B0, 0x800001B0, "FPGA address"},
    {0x800001B4, 0x800001B4, "FPGA data"},
    {0x800001B8, 0x800001B8, "FPGA control"},
    {0x800001D8, 0x800001D8, "board identification"},
    {0x800001DC, 0x800001E0, "buttons"},
    {0x80000800, 0x80000BFF, "sequencer"},
    {0x80000C00, 0x80000C3F, "baseband"},
};

constinit FILE* file = nullptr;

const char* nameOf(uint32_t address) {
    for (const RegisterName& row : names) {
        if (address >= row.first && address <= row.last) return row.name;
    }
    return "";
}

void onRegister(bool write, uint32_t address, uint32_t value) {
    const char* name = nameOf(address);
    if (name == nullptr) return;
    trace_Line("%08x %s %08x  %s", address, write ? "<-" : "->", value, name);
}

}  // namespace

void trace_Start(const char* path) {
    trace_Stop();
    file = fopen(path, "a");
    if (file != nullptr) registers_Trace(onRegister);
}

void trace_Stop() {
    if (file == nullptr) return;
    registers_Trace(nullptr);
    fclose(file);
    file = nullptr;
}

bool trace_IsOn() { return file != nullptr; }

void trace_Line(const char* format, ...) {
    if (file == nullptr) return;
    const RawTime now = simClock_Now();
    fprintf(file, "%6llu.%06llu  ", static_cast<unsigned long long>(now / 1'024'000),
            static_cast<unsigned long long>(now % 1'024'000 * 1000 / 1024));
    va_list arguments;
    va_start(arguments, format);
    vfprintf(file, format, arguments);
    va_end(arguments);
    fputc('\n', file);
    fflush(file);
}
