// What the radio's output lines say (outFn_): each follows one function, or toggles with it. In the
// task PERS; other tasks send an OutputRequest.
#pragma once
#include "pers/interface/lineMessages.h"

// At the start: each output of table ioLine, then outFn_Init. False: the line is left out.
[[nodiscard]] bool outFn_LoadLine(uint32_t id, uint16_t record);
void outFn_Init();
void outFn_AnnounceRemoteOutput();

// Only a press toggles. A function without a line stays off.
void outFn_Set(uint32_t function, bool on, bool isPress, bool isToBeShown);
void outFn_Request(uint32_t function, bool on);  // a press that is shown
void outFn_DriveLine(uint32_t id, bool active);  // 0: none
uint32_t outFn_GetLine(uint32_t function);       // its id; 0: none
bool outFn_IsToggle(uint32_t function);

void outFn_OnEvent(const TaskMessageBody& body);  // requests, and what outputs follow by themselves

// OUTPUT_FN_TRUNKED_CALL. Any task.
enum TimedOutput : uint32_t { TIMED_OUTPUT_ON, TIMED_OUTPUT_OFF_LATER, TIMED_OUTPUT_OFF };
void outFn_PostTimed(TimedOutput request);
