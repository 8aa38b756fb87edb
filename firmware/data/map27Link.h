// The MAP27 task: the link to a data terminal on a serial port. It carries the messages of PERS and
// MPT_PAI and the trunking trace (map27Messages.h), either in frames that are acknowledged and
// repeated, or raw, as lines of hex digits.
#pragma once
#include "hal/serial/serialChannels.h"
#include "platform/osMsg.h"

extern const SerialOwnerOps map27_portOps;

void map27_TaskHandleMessage(const TaskMessageBody& body);

bool map27_ConfigFlagEnabled();  // a terminal or a modem stands in for the air
