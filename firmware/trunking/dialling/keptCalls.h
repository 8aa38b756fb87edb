// The last call and the last dialled party of a trunked radio (callMgr_), which the user interface
// has PERS keep over a restart. A record that doesn't make sense is replaced by an empty one.
#pragma once
#include "pers/interface/callMessages.h"

void callMgr_SaveItem116(const CallRecord& call);
CallRecord callMgr_LoadItem116();  // the last call
inline void callMgr_ResetItem116() { callMgr_SaveItem116({}); }

void callMgr_SaveItem118(const LastCallRecord& call);
LastCallRecord callMgr_LoadItem118();  // whom the user called last
inline void callMgr_ResetItem118() { callMgr_SaveItem118({}); }
