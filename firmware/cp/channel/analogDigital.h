// Whether the channel in use is analog or digital. In the CP task.
#pragma once
#include <cstdint>

enum ChannelMode : uint32_t {
    CHANNEL_MODE_NONE,  // no channel has been selected yet
    CHANNEL_MODE_ANALOG = 1,
    CHANNEL_MODE_DIGITAL = 3,
};
ChannelMode chanMode_Get();
void chanMode_Set(ChannelMode mode);
