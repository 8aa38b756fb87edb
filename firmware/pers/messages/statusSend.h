// Status messages and the short services of DMR (sigCall_): radio check, remote monitor, call
// alert, inhibit. Sends them for whoever asks, and takes those of other radios. In the task PERS.
#pragma once
#include "cp/transmit/txRequest.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

struct OutgoingStatus {
    Requester requester;
    ChannelEntry channel;
    uint16_t value;
    CountedText<33> text;
    uint32_t number;  // 0: the channel's own group
    bool toGroup;
    TransmitKind txKind;
};
void sigCall_StartStatus(const OutgoingStatus& status);

struct TypedCall {
    Requester requester;
    ChannelEntry channel;
    uint32_t callType;  // RequestedCallType
    uint32_t number;
    uint8_t flag;  // of a remote monitor: for how many units of time
};
void sigCall_StartByType(const TypedCall& call);

// What the user interface has prepared, while the user chooses the rest.
void sigCall_SetCurrentType(uint32_t callType);

// The unit that has been asked to open its microphone: its call is none that can be missed.
bool sigCall_IsMarkedId(uint32_t unit);
void sigCall_SetMarkedId(bool marked, uint32_t unit);

// Any task.
void sigCall_PostDmrEvent(const DmrEvent& event);
void sigCall_PostDmrResultEvent(const DmrResult& result);

bool sigCall_HandleMessage(const TaskMessageBody& body);
