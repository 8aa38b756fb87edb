// Statuses (AHYQ) and short data (HEAD) that arrive on a control channel: whether the radio takes
// them, what it answers, and their way to the call manager. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptReceive.h"

void mpt_OnAhyqReceived(const MptReceived& message);
void mpt_OnHeadComplete(const MptReceived& message);

void mpt_ExpectShortData();  // the site has announced some
void mpt_EndDataReception();
bool mpt_DataTimerRunning();  // the site may have more to say about a message for the radio alone
bool mpt_AwaitsData();        // such a message is announced, or not whole yet
bool mpt_IsReceivingData();   // segments are still to come
