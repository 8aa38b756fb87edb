// CTCSS tones and DCS codes (subAud_) of the channels, as the personality or the user has chosen
// them. In the CP task.
#pragma once
#include "hal/dsp/ctcssDcs.h"
#include "platform/osMsg.h"

struct SubAudibleBlock {
    bool on;  // what is heard passes the filter for such signals
    SubSigConfig receive;
    SubSigConfig transmit;
};
SubAudibleBlock subAud_LoadBlock(uint16_t channel, uint16_t profile);
void subAud_ReverseBlock(uint16_t profile, SubAudibleBlock* block);  // sends what it waits for

bool subAud_IsUsable(uint16_t channel);  // its tones and codes exist

bool subAudible_HandleMessage(const TaskMessageBody& body);
