// The output functions (lamps, icons, lines) of trunked calls, the indicator key, and the request
// to be called back. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "trunking/calls/callRecord.h"

struct StatusIndication;

void callInd_Open();
void callInd_Close();

void callInd_On1();  // in service
void callInd_Off1();
void callInd_On5();  // in a call
void callInd_Off5();
void callInd_On11();  // the microphone is off its hook
void callInd_Off11();
void callInd_On12();  // a PTT key with priority is down
void callInd_Off12();
void callInd_On21();  // no call
void callInd_Off21();
void callInd_On22();  // ready for data
void callInd_Off22();
void callInd_On42();  // in a data call
void callInd_Off42();
void callInd_On43();  // the radio has its system
void callInd_PostCallState(bool isHeard);
void callInd_OnStatusIndication(const StatusIndication& indication);

[[nodiscard]] bool callInd_OnRequest280F(const InputFunctionRequest& request);  // true: taken
void callInd_OnIndicatorKey(bool pressed);
void callInd_ClearKeyFlag();
void callInd_OnBearerEvent(TrunkEvent event);
TrunkOutcome callInd_RequestStoredAddress(const TrunkCallRecord& record);
