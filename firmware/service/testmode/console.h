// The test console.
#pragma once
#include "platform/osMsg.h"

void cmdText_OnTestCommandReply(const TaskMessageBody& body);
