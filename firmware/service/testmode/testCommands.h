// The test commands, and the mode that belongs to them. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool testCommands_HandleMessage(const TaskMessageBody& body);
