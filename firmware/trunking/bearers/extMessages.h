// Texts and short data over the active bearer: the call manager's, one at a time (extMsgTx_), and
// those that the bearer has for the radio (extMsgRx_). In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void extMsgTx_Start();
void extMsgTx_Stop();
void extMsgTx_Send(const ShortDataRequest& request);  // as a job
bool extMsgTx_Cancel();                               // false: no text is on its way

void extMsgRx_Start();
void extMsgRx_Stop();
void extMsgRx_Follow();
void extMsgRx_Unfollow();
