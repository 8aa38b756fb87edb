// Conventional operation as one kind of context, and how a channel is entered: its owner makes the
// record, this applies it to receiver, transmitter and DSP. In the CP task.
#pragma once
#include "cp/channel/channelBusy.h"
#include "cp/channel/contextSwitch.h"
#include "cp/speaker/audioProf.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/ctcssDcs.h"

struct ChannelRecord : ContextRecord {
    const SwitchingSteps* steps;  // of the channel, after those of every conventional one
    bool fixedThresholds;
    bool signalled;  // somebody listens for more than speech
    bool altRxAudio;
    bool subAudibleOn;
    bool rxSwitch15;
    bool attenuated;
    bool audioLevelFlag;
    bool unmuteCallFlag;
    ChannelCallConfig busy;
    SubSigChannel subAudible;
    AudioProfileConfig audio;
};

// With the record that the handlers' create gives: a ChannelRecord, or one that begins with it.
[[nodiscard]] ContextAnswer cp_EnterChannelContext(const ChannelHandlerSet& handlers);
[[nodiscard]] ContextAnswer cp_LeaveChannelContext(const ChannelHandlerSet& handlers);

extern const ContextKindEntry cp_ConvKind;
