// A preset of the directory, in five steps: to its channel or scan list, then a text, a call or
// tones there. One at a time. In the task PERS.
#pragma once
#include <string_view>

#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"

void presetSeq_Reset();

struct PresetStart {
    Requester requester;
    uint16_t preset;
    uint16_t level;  // these two of a call
    uint32_t manner;
    std::string_view text;  // these two replace the preset's own
    std::string_view address;
};
void presetSeq_Start(const PresetStart& start);
void presetSeq_OnRequest(const TextSendRequest& request);
void presetSeq_OnPlainRequest(const StoredSendRequest& request);

void presetSeq_Next();
void presetSeq_Abort();
