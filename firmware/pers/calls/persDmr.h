// Calls of DMR channels as the user sees them (dmrCall_), and the service that chooses whom PTT
// calls. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/channel/channelJobs.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

void dmrCall_Init();
void dmrCall_PostDmrResume();
void dmrCall_RegisterAlertReport();  // short messages are received

struct DmrCallRequest {
    Requester requester;
    ServiceKind serviceKind = SERVICE_DMR_CALL;
    ChannelEntry channel;
    uint32_t unit;
    bool quiet;              // without the talk-permit tone
    CallCompletion started;  // these two may be null
    void (*ended)();
};
void dmrCall_StartService(const DmrCallRequest& request);
void dmrCall_EndNotice();
bool dmrCall_DoOthersTalk();  // whomever they call

// False: it is no number, or no matter for DMR. What is dialled is a DialServiceKind.
bool dmrCall_StartFromDigits(Requester requester, const char* text);
bool dmrCall_OnDigitsRequest(Requester requester, ChannelEntry channel, uint32_t service,
                             const char* text);

// A call of this radio to a unit, with the radio's own name and number.
CallRecord dmrCall_NewRecord(ChannelEntry channel);
