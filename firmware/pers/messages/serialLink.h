// Frames between a serial port and the channel.
#pragma once
#include <cstdint>

void sdl_LoadSettings();
void sdl_SetLink(bool up);
bool sdl_IsEnabled();
bool sdl_IsSending();
