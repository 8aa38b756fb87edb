// The PERS task: starts the modules that live in it, and hands each message to whom it concerns.
#pragma once
#include "platform/osMsg.h"

void sysman_TaskStartHook();
void sysman_DispatchMessage(const TaskMessageBody& body);
void sysman_NetworkTaskHandler(const TaskMessageBody& body);  // the network task lives on calls
