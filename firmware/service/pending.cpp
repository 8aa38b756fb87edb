#include "service/progport/credentials.h"
#include "service/progport/keyBlock.h"
#include "service/sercmd/serCmd.h"
#include "service/testmode/console.h"

void cred_Init() {}
void flashId_LoadKeyBlock() {}
void serCmd_OnPersMessage(const TaskMessageBody&) {}
void cmdText_OnTestCommandReply(const TaskMessageBody&) {}
