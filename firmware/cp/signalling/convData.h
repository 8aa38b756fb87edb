// Short data frames on conventional channels. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool convData_HandleMessage(const TaskMessageBody& body);
