// Sends a selective call of the radio's own (reqTx_). Where the channel wants an answer it waits
// for one, and repeats the call without it. Started by txTurns. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/calls/signallingTx.h"

void reqTx_Start(const SignallingItem& item, const SigTxOps* ops);
bool reqTx_Abort();  // false: none runs

bool reqTx_IsWaitingAnswer();
void reqTx_OnAnswer(const CallAnswer& answer);
void reqTx_OnCallOfOthers();   // nobody has spoken: these were tones
void reqTx_OnTalkKey();        // its user talks: to whomever he has heard since
bool reqTx_IsAnsweredAloud();  // the called user has spoken, and the radio still awaits its tones
void reqTx_OnOffAir();         // the radio no longer transmits
void reqTx_ClearAnswerWait();  // none will come
