// The link to a tier III site (dmrCtl_): opens and closes a control or payload channel, tells its
// owner what the MAC hears there, and knows what each timeslot is used for. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

enum DmrLinkCode : uint32_t {
    DMR_CTL_OTHER = 0,
    DMR_CTL_CLOSED = 1,
    DMR_CTL_BUSY = 2,  // a carrier, and no sync yet
    DMR_CTL_FREE = 3,
    DMR_CTL_UNUSABLE = 4,
    DMR_CTL_SYNC = 5,
    DMR_CTL_NO_SYNC = 6,
    DMR_CTL_BURST = 7,
    DMR_CTL_BAD_BURST = 8,
    DMR_CTL_NOT_SENT = 9,
    DMR_CTL_FAILED = 10,
    DMR_CTL_OPENING = 11,
    DMR_CTL_CLOSING = 12,
};
using DmrLinkListener = void (*)(DmrLinkCode code, DmrSyncValue value);

enum DmrSlotRole : uint8_t {  // the first three are also a DmrChannelClass
    DMR_ROLE_CONTROL = 1,
    DMR_ROLE_PAYLOAD = 2,
    DMR_ROLE_SECOND_SLOT = 8,
    DMR_ROLE_NONE = 255,
};
enum DmrLinkKind : uint8_t {
    DMR_LINK_KIND_PLAIN = 0,
    DMR_LINK_KIND_ALIGNED = 1,  // of a payload channel: the timing of its two directions
    DMR_LINK_KIND_OFFSET = 2,
};
struct DmrLinkRequest {
    uint16_t channelWord;
    uint32_t txFrequencyHz;  // unless both are given, they and the colour code are the band plan's
    uint32_t rxFrequencyHz;
    uint16_t colourCode;
    DmrSlotRole role;
    DmrLinkKind kind;
    DmrLinkListener listener;  // until it has heard of DMR_CTL_CLOSED, or of another open
};
void dmrCtl_RequestOpen(
    const DmrLinkRequest& request);                   // in its turn; also in place of an open one
void dmrCtl_OpenLink(const DmrLinkRequest& request);  // from a procedure that has its turn
bool dmrCtl_RequestClose();                           // false: no link is open

DmrSlotRole dmrCtl_SlotStatus(uint16_t channelWord);
DmrSlotRole dmrCtl_CurrentSlotStatus();

// The other timeslot of the control channel's carrier, where C_ALOHA announces it.
void dmrCtl_SecondLink(uint16_t channelWord, bool announced);
void dmrCtl_OnSecondSlotMessage(uint16_t channelWord, DmrPduKind kind, const DmrMsg& message);

void dmrCtl_Reset();
void dmrCtl_StartStatusTimer();  // the channel's status is renewed twice a second
