// The device API: applications reach the radio through CoAP.
#pragma once
#include "platform/osMsg.h"

void api_Start();
void api_OnPersMessage(const TaskMessageBody& body);  // sees every message of PERS
