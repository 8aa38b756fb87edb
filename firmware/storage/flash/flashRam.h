// The inside of the parallel flash's driver, as its reads need it.
#pragma once
#include <cstdint>

struct FlashOpContext;

uint64_t flashRam_Init();  // the chip's own number

// The chip gives its content between these two. What it was at rests meanwhile.
FlashOpContext* flashRam_BeginRead();
void flashRam_EndRead(FlashOpContext* suspended);
