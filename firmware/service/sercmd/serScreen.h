// Frames of type d: what the radio's screen shows, for a controller that mirrors it. In the task
// PERS.
#pragma once
#include "platform/osMsg.h"

bool serScreen_HandleMessage(const TaskMessageBody& body);
