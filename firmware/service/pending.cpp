#include "service/sercmd/serCmd.h"
#include "service/testmode/console.h"

void serCmd_OnPersMessage(const TaskMessageBody&) {}
void cmdText_OnTestCommandReply(const TaskMessageBody&) {}
