// Finds a control channel and stays on it. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool huntMachine_HandleMessage(const TaskMessageBody& body);
