// Test commands for signalling: CTCSS and DCS, tone bursts (SIBT), selective calls. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdTones_ResumeSubAudible(const TestCommandBlock& command, TestCommandResult& result);  // 16
void cmdTones_IsDecoded(const TestCommandBlock& command, TestCommandResult& result);         // 17
void cmdTones_Encoder(const TestCommandBlock& command, TestCommandResult& result);  // 366, 367
void cmdTones_Decoder(const TestCommandBlock& command, TestCommandResult& result);  // 368, 369
void cmdTones_DecoderReports(const TestCommandBlock& command, TestCommandResult& result);  // 370
void cmdTones_SendBurst(const TestCommandBlock& command, TestCommandResult& result);       // 360
void cmdTones_BurstEncoder(const TestCommandBlock& command, TestCommandResult& result);    // 361
void cmdTones_BurstDecoder(const TestCommandBlock& command, TestCommandResult& result);    // 362
void cmdTones_Sequence(const TestCommandBlock& command, TestCommandResult& result);        // 502
void cmdTones_CallPattern(const TestCommandBlock& command, TestCommandResult& result);     // 504
void cmdTones_CallTimes(const TestCommandBlock& command, TestCommandResult& result);       // 510
