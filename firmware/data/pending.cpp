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
uint8_t sock_RegisterClient(const SocketCallbacks&) { return 0; }
void sock_Open(const SocketOpenRequest&) {}
void sock_Close(uint8_t) {}
void sock_Bind(const SocketAddress&) {}
void sock_SendTo(const SocketDatagram&) {}
pbuf* sock_AllocBuffer(uint16_t) { return nullptr; }
uint16_t sock_CopyToBuffer(pbuf*, const void*, uint16_t) { return 0; }
uint8_t* sock_BufferToHeap(const pbuf*, uint16_t* length) { return *length = 0, nullptr; }
void sock_FreeBuffer(pbuf*) {}
