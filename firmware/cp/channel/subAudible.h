// CTCSS tones and DCS codes of the channels, as the personality or the user has chosen them. In the
// CP task.
#pragma once
#include "hal/dsp/ctcssDcs.h"
#include "platform/osMsg.h"

void subAud_LoadBlock(uint16_t channel, uint16_t profile, SubSigChannel* block, bool* on);
void subAud_ReverseBlock(uint16_t channel, uint16_t profile, SubSigChannel* block);
SubSigForce subAud_TakeForceRecord();

bool subAudible_HandleMessage(const TaskMessageBody& body);
