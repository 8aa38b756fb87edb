// Test commands for the synthesizers: lock, reference, corrections, registers. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdSynth_LockStatus(const TestCommandBlock& command, TestCommandResult& result);       // 72
void cmdSynth_LockReports(const TestCommandBlock& command, TestCommandResult& result);      // 73
void cmdSynth_ReferenceOffset(const TestCommandBlock& command, TestCommandResult& result);  // 407
void cmdSynth_Correction(const TestCommandBlock& command, TestCommandResult& result);       // 371
void cmdSynth_Setting(const TestCommandBlock& command, TestCommandResult& result);          // 333
void cmdSynth_Modulation(const TestCommandBlock& command, TestCommandResult& result);       // 372
void cmdSynth_ReferenceWord(const TestCommandBlock& command, TestCommandResult& result);    // 406
void cmdSynth_RfSwitch(const TestCommandBlock& command, TestCommandResult& result);         // 334
void cmdSynth_Strobe(const TestCommandBlock& command, TestCommandResult& result);           // 335
void cmdSynth_StoredGains(const TestCommandBlock& command, TestCommandResult& result);      // 508
void cmdSynth_Timer(const TestCommandBlock& command, TestCommandResult& result);            // 330
void cmdSynth_Register(const TestCommandBlock& command, TestCommandResult& result);         // 338
void cmdSynth_Ramp(const TestCommandBlock& command, TestCommandResult& result);             // 373
void cmdSynth_ReferenceValue(const TestCommandBlock& command, TestCommandResult& result);   // 507

// Corrects for the crystal's error, and tunes anew. Hz.
void cmdSynth_Correct(int32_t txCorrection, int32_t rxCorrection);
