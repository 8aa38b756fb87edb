// What the call manager (callMgr_) tells user interface and API of the trunked system in use: the
// radio's numbers and name there, and what it may do. In PERS.
#pragma once

void callMgr_SendStartReport(bool isNewSystem);  // starts the inbox
void callMgr_SendServiceReport(bool restart);
void callMgr_SendServiceFlagsNotice();

// The user's alias; the signalling gets it too, and with `request` the system.
void callMgr_SendLabelReport(bool value, bool request);
