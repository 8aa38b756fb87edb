// A control channel while no call is set up, and the look at a channel that hunting asks for. In
// the MPT task.
#pragma once
#include "trunking/hunting/huntOps.h"
#include "trunking/mpt1327/mptMessages.h"

void mpt_InitInactive();
void mpt_OnInactiveSlot();
void mpt_SetBackgroundPending(bool on);  // idle slots count towards the next background hunt

enum MptCheckDepth : uint8_t { MPT_CHECK_LOCK, MPT_CHECK_SYSTEM, MPT_CHECK_ERRORS };
void mpt_StartChannelCheck(HuntTry channel, MptCheckDepth depth);  // ends in one hunt_PostResult
void mpt_TuneForHunting(uint16_t channel, ChannelResultFn result);

ChannelResultCode mpt_LockResult(const MptTuned& tuned);
void mpt_ChannelCheckStep(ChannelResultCode lockResult);
uint32_t mpt_FrameTime(FrameTimeKind which, bool searching);  // ms; any task
