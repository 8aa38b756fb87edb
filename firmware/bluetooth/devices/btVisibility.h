// The Bluetooth stack, started when it is first needed (btMgr_): searching, being seen, being
// called. In PERS.
#pragma once

// False: it is being started, and the manager's request goes on when it is up. Ends a search.
[[nodiscard]] bool btMgr_NeedStack();
void btMgr_ShutDownStack();  // for good: the power is about to go

void btMgr_Scan();
void btMgr_EndScan();
bool btMgr_IsScanning();
void btMgr_TellFoundList();
void btMgr_SetDiscoverable(bool on);  // for 90 s, and connectable from then on
void btMgr_SetConnectable(bool on);   // off: not discoverable either

[[nodiscard]] bool btMgr_AnswerCaller(bool accept);  // false: nobody waits for that
