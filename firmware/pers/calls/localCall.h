// A call of the radio's own (reqCall_), from its turn at the channel to its outcome. Its service
// keeps the channel until the conversation that follows is over. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"

void reqCall_StartService(CallSession* session);
const CallSession* reqCall_Newest();  // that runs or waits for its turn; null: none
void reqCall_OnSessionFreed();

// From requestTx.
void reqCall_Resume(bool awaitsAnswer);  // it is sent
bool reqCall_LeadsToConversation();      // else it is a status or a request to the radio alone
void reqCall_OnDone(const CallAnswer* answer);  // null: none was awaited, or a spoken one came
void reqCall_OnCancelled();
void reqCall_OnFailed(CallFailure reason);
