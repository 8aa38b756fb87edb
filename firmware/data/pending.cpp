#include "data/dataLink.h"
#include "data/ipInterface.h"
#include "data/map27Link.h"
#include "data/portForward.h"
#include "data/rip.h"
#include "data/sock.h"

void map27_TaskStart() {}
void map27_TaskHandleMessage(const TaskMessageBody&) {}
void sock_Init() {}
void sock_SetPingReply(bool) {}
void sock_IfInitTable() {}
void dataPort_LoadPortForwards() {}
void dataLink_Init() {}
void dataLink_CloseAll() {}
void dataLink_SendDownNotice() {}
void rip_Start() {}
