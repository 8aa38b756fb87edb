#include "bluetooth/kitport/btService.h"

void bt_TaskStart() {}
void bt_TaskHandleMessage(const TaskMessageBody&) {}
