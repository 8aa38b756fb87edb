// The registers between processor and DSP. After a reset they are a queue of words, through which
// the DSP gets its program; then they carry messages, cut into frames.
#pragma once
#include <cstddef>
#include <cstdint>

constexpr size_t DSP_MESSAGE_BYTES = 128;

void dspMailbox_PowerOn(void (*receive)(const uint8_t* message, size_t length));
void dspMailbox_Send(const uint8_t* message, size_t length);  // nothing while no program runs
bool dspMailbox_IsEmpty();  // the processor has read all that was sent
