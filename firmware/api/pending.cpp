#include "api/core/apiStart.h"

void api_Start() {}
void api_OnPersMessage(const TaskMessageBody&) {}
