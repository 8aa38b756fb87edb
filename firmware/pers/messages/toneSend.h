// One request for DTMF on its way to the CP task and back. While its tones are on air, no key
// transmits. In the task PERS.
#pragma once
#include "cp/task/cpMessages.h"
#include "storage/config/channelNumbers.h"

enum ToneSendResult : uint8_t { TONES_NOT_SENT, TONES_NOTHING_TO_SEND, TONES_SENT };

struct SendJob;
struct ToneSendOps {
    void (*started)(SendJob* owner);
    void (*result)(SendJob* owner, ToneSendResult result);  // the next one may start here
};

// Its text stays where it is until the result.
void toneSend_Start(ToneSendBlock block, ChannelEntry channel, const ToneSendOps& ops,
                    SendJob* owner);
bool toneSend_IsBusy();
