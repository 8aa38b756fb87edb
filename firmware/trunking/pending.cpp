#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptPai.h"

void mpt_TaskStartHook() {}
void mpt_TaskMessageHandler(const TaskMessageBody&) {}
void mptPai_TaskStart() {}
void mptPai_HandleMessage(const TaskMessageBody&) {}
