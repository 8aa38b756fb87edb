// Event records: what happens to the radio and its calls, kept in files or sent to a serial port.
#pragma once
#include <cstdint>

enum SmlogOutput : uint32_t { SMLOG_OFF, SMLOG_TO_PORT, SMLOG_TO_FILES };
void smlog_Start();
void smlog_Stop();
SmlogOutput smlog_GetOutputMode();
uint32_t smlogPort_GetPortSelector();
void smlog_SetReadyListener(void (*listener)(bool ready));  // once records can be written
