// The way in for a message, whether it came as short data or as a datagram (persSdm_): tells the
// serial port, the call log and the user. In the task PERS.
#pragma once
#include "pers/core/persNotices.h"
#include "pers/interface/textMessages.h"

struct MessageParty {
    uint32_t number;  // of DMR
    CountedText<13> text;
};
MessageParty persSdm_PartyOf(uint32_t number);

struct MessageArrival {
    CallReportSource source;
    CallReportType reportType;
    bool toGroup;
    bool toAll;
    MessageParty sender;
    MessageParty receiver;
    ChannelEntry channelEntry;  // where it came
    uint16_t profile;

    bool isText;     // else it is only reported
    char text[180];  // UTF-8
    size_t textLength;
};
// False: nobody has got its text, as the call log is full.
bool persSdm_OnArrival(const MessageArrival& message);

// To the user interface: something has come, whatever it is.
void persSdm_NoticeDelivery(bool toGroup);
