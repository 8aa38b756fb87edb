#include "service/sercmd/serCmd.h"

void serCmd_OnPersMessage(const TaskMessageBody&) {}
void serCmd_DeferCallEnd(void (*)()) {}
