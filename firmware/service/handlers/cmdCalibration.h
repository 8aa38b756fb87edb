// Test commands that calibrate the RF section and show how it is calibrated. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdCalibration_Crystal(const TestCommandBlock& command, TestCommandResult& result);  // 297
void cmdCalibration_VerifyCrystal(const TestCommandBlock& command,
                                  TestCommandResult& result);                               // 300
void cmdCalibration_Deviation(const TestCommandBlock& command, TestCommandResult& result);  // 298
void cmdCalibration_LineCoefficients(const TestCommandBlock& command,
                                     TestCommandResult& result);                              // 301
void cmdCalibration_Gains(const TestCommandBlock& command, TestCommandResult& result);        // 302
void cmdCalibration_Unsupported(const TestCommandBlock& command, TestCommandResult& result);  // 299
