// Test commands for the audio: mutes, filters, routes, outputs and volume. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdAudio_Monitor(const TestCommandBlock& command, TestCommandResult& result);         // 24, 26
void cmdAudio_Output(const TestCommandBlock& command, TestCommandResult& result);          // 74
void cmdAudio_Volume(const TestCommandBlock& command, TestCommandResult& result);          // 110
void cmdAudio_OutputMode(const TestCommandBlock& command, TestCommandResult& result);      // 138
void cmdAudio_ReceiveFilter(const TestCommandBlock& command, TestCommandResult& result);   // 308
void cmdAudio_TransmitFilter(const TestCommandBlock& command, TestCommandResult& result);  // 309
void cmdAudio_Route(const TestCommandBlock& command, TestCommandResult& result);           // 321
void cmdAudio_Hold(const TestCommandBlock& command,
                   TestCommandResult& result);  // 346, 347, 348, 349
void cmdAudio_MuteReports(const TestCommandBlock& command, TestCommandResult& result);  // 381
