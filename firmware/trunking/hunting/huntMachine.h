// Finds a control channel and stays on it. In the CP task.
#pragma once
#include "platform/osMsg.h"

enum HuntState : uint32_t {
    HUNT_STOPPING,
    HUNT_STOPPED,
    HUNT_INIT,
    HUNT_HUNTING,
    HUNT_CHANNEL_SELECTED,
    HUNT_CHANNEL_RESELECTED,
    HUNT_VERIFIES_SYSTEM,
    HUNT_REGISTERS,
    HUNT_DEREGISTERS,
    HUNT_IN_SERVICE,
    HUNT_SERVICE_POSSIBLE,
    HUNT_BACKGROUND,
    HUNT_VOTES,
};
HuntState hunt_GetState();

bool huntMachine_HandleMessage(const TaskMessageBody& body);
