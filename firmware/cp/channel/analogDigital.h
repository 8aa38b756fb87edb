// Whether the channel in use is analog or digital (chanMode_), and what the digital side does for
// one of its own. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"
#include "storage/config/channelNumbers.h"

enum ChannelMode : uint32_t {
    CHANNEL_MODE_NONE,  // no channel has been selected yet
    CHANNEL_MODE_ANALOG = 1,
    CHANNEL_MODE_DIGITAL = 3,
};
ChannelMode chanMode_Get();
void chanMode_Set(ChannelMode mode);

enum DigitalActivity : uint32_t {
    DIGITAL_ACTIVITY_UNKNOWN,
    DIGITAL_ACTIVITY_OURS,
    DIGITAL_ACTIVITY_NONE,  // or that of others
    DIGITAL_ACTIVITY_UNDECIDED,
};
struct DigitalWatch {
    void (*level)(int16_t level, uint32_t frequency, bool open);
    void (*changed)();
    void (*ended)();  // nothing more will come to decide by
};
struct DigitalChannelOps {
    void (*load)(RadioChannel channel, uint16_t profile);
    void (*entered)();
    void (*left)();
    void (*otherSelected)(RadioChannel channel);  // an analog one, or CHANNEL_NONE

    void (*transmit)(const TransmitRequest& request, const SignallingItem& item);
    VetoAnswer (*mayTransmit)();
    bool (*isSoonFree)();                       // what others send isn't speech
    bool (*isAnswered)();                       // whoever talks answers this radio
    void (*setDecidedHook)(void (*decided)());  // null: none

    DigitalActivity (*activity)();
    bool (*hasSignal)();
    bool (*isLinked)();                           // follows somebody's transmission
    bool (*isInCall)();                           // and it is a call for this radio
    bool (*receivesPacket)();                     // anybody's, or is about to answer one
    void (*setWatch)(const DigitalWatch* watch);  // null: none
};
// Whoever registers the digital kind of context gives them before; null until then.
void chanMode_SetDigitalOps(const DigitalChannelOps* ops);
const DigitalChannelOps* chanMode_DigitalOps();
