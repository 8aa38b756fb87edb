// Jobs that send DTMF: a text, stored digits, or keys as they are pressed. Such tones mostly
// connect the channel to a telephone line; the connection stands until the monitor closes or the
// radio goes to another channel, and meanwhile PTT calls nobody first. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/interface/dialMessages.h"
#include "storage/config/channelNumbers.h"

struct SigTxOps;

enum SendJobMode : uint8_t {
    JOB_CONNECTS,  // and waits for 30 s to be told to dial, if there are digits to connect
    JOB_DIALS,
    JOB_DISCONNECTS,
};

void sendJob_SubmitText(const CallClient& client, ChannelEntry channel, SendJobMode mode,
                        const char* text);
// A target of table dtmfStatus.
void sendJob_SubmitStored(const CallClient& client, ChannelEntry channel, uint16_t target,
                          SendJobMode mode);
void sendJob_SubmitLive(const CallClient& client, ChannelEntry channel, const SigTxOps& ops);

void sendJob_StopAll();
bool sendJob_IsCalling(ChannelEntry channel);  // a stored call is under way there
bool sendJob_AnyOnAir();                       // a connection stands
bool sendJob_IsInCall();                       // one that isn't only there for a status
void sendJob_ShowConnection();  // if there is one; also after something else has been shown
void sendJob_Refresh();         // another channel: hangs up
// Who chooses a channel before he has said whether to dial has done with that call, and the radio
// doesn't go back for it.
void sendJob_LeaveUndialled();
void sendJob_OnNormalTimer();  // the monitor is off: the same

// Sends the digits that disconnect, if there are such, once the call has been ended here.
void sendJob_HangUp();

void sendJob_OnKeyRequest();  // the user disconnects
void sendJob_OnStoredRequest(const ToneSendRequest& request);
void sendJob_OnTimeoutMessage(const SendJobLate& message);
