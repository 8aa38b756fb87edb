#include "data/map27Link.h"
#include "data/rip.h"

void map27_TaskStart() {}
void map27_TaskHandleMessage(const TaskMessageBody&) {}
void rip_Start() {}
void rip_AddListener(void (*)(uint32_t, uint32_t)) {}
