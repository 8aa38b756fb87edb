// Lets a controller run the few commands of the test console that only measure. In the task PERS.
#pragma once
#include "pers/interface/controllerMessages.h"
#include "service/sercmd/serCmd.h"

// Its values and its failure follow as frames. False: the console doesn't know it.
[[nodiscard]] bool serCmd_RunTestCommand(std::string_view digits, uint32_t number);
uint32_t serCmd_TestBusyNumber();  // 0: none runs
void serCmd_TestDone();

void serCmd_OnTestValue(const TestValueNotice& notice);
void serCmd_OnTestEnded(const TestEndNotice& notice);
