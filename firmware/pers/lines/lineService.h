// The radio's lines, with the functions that the configuration gives them.
#pragma once
#include "platform/osMsg.h"

void ioFn_Init();
void ioFn_OnPersMessage(const TaskMessageBody& body);
