// The control head's chip: display, port expander and identification behind one select line. The
// first byte of each selection tells them apart.
#pragma once
#include <cstdint>
#include <string>

void headChip_PowerOn();

uint8_t headChip_Port(unsigned port);  // the four outputs of one of four ports

constexpr unsigned SCREEN_COLUMNS = 128;
constexpr unsigned SCREEN_ROWS = 60;
bool headChip_ScreenOn();
uint8_t headChip_Contrast();
uint64_t headChip_DrawnAt();  // in raw time: the last change of its dots
bool headChip_Pixel(unsigned column, unsigned row);
uint64_t headChip_Column(unsigned column);  // its top pixel is the lowest bit
