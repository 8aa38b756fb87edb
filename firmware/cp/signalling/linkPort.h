// Data-link ports: connections that carry bytes over a channel. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool linkPort_HandleMessage(const TaskMessageBody& body);
