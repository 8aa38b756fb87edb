#include "data/map27Link.h"

void map27_TaskStart() {}
void map27_TaskHandleMessage(const TaskMessageBody&) {}
