// Which simulated device answers which addresses of the processor.
#pragma once
#include <cstdint>

struct RegisterRange {
    uint32_t first;
    uint32_t last;
    uint32_t (*read)(uint32_t address);
    void (*write)(uint32_t address, uint32_t value);
    RegisterRange* next;
};
void registers_Attach(RegisterRange* range);
void registers_Trace(void (*trace)(bool write, uint32_t address, uint32_t value));  // null: ends it
