#include "service/sercmd/serCmd.h"

void serCmd_OnPersMessage(const TaskMessageBody&) {}
