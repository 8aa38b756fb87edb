// DTMF and selective calls from texts and stored sequences, and single tones as the user presses
// keys. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool toneSignalling_HandleMessage(const TaskMessageBody& body);
