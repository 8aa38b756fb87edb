// Short data frames on conventional channels. In the CP task.
#pragma once
#include "cp/channel/signallingMode.h"

// As the channel's profile has it, for MDC1200.
struct ChannelDataOptions {
    bool confirm;
    bool mdcSync;
};
void convData_OnChannelKind(const ChannelDataOptions& options, SignallingMode mode);
void convData_ApplyChannelOption();

bool convData_HandleMessage(const TaskMessageBody& body);
