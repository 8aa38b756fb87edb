// CTCSS tones and DCS codes (subAud_) of the channels, as the personality or the user has chosen
// them. In the CP task.
#pragma once
#include "hal/dsp/ctcssDcs.h"
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

struct SubAudibleBlock {
    bool on;  // what is heard passes the filter for such signals
    SubSigConfig receive;
    SubSigConfig transmit;
};
SubAudibleBlock subAud_LoadBlock(RadioChannel channel, uint16_t profile);
void subAud_ReverseBlock(uint16_t profile, SubAudibleBlock* block);  // sends what it waits for

bool subAud_IsUsable(RadioChannel channel);  // its tones and codes exist

bool subAudible_HandleMessage(const TaskMessageBody& body);
