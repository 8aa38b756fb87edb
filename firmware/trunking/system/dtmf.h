// DTMF digits during a trunked call. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool dtmf_HandleMessage(const TaskMessageBody& body);
