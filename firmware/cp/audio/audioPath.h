// Plays tones, pauses and announcements, one after the other. In the CP task.
#pragma once
#include <cstdint>

void audioPath_Init();
void audioPath_Shutdown();
