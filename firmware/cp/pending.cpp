#include "cp/task/cpTask.h"

void cp_TaskStart() {}
void cp_TaskMessageHandler(const TaskMessageBody&) {}
