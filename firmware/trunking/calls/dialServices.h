// The dial services that a trunked radio offers to user interface and API: numbers and codes, and,
// where the system has them, DTMF tones in a call (callMgr_). In PERS.
#pragma once
#include "pers/interface/dialMessages.h"

void callMgr_AnnounceDialServices();
void callMgr_OnDial(const DialRequest& request);
void callMgr_OnDialServiceQuery(const DialServiceQuery& query);
