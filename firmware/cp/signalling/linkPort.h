// The data-link port that has the modem: keys the transmitter for its frames and takes what comes.
// Its driver follows it by lines, like those of a modem. In the CP task.
#pragma once
#include <span>

#include "platform/osMsg.h"

constexpr size_t LINK_PORT_BYTES = 128;

enum LinkLine : uint8_t {
    LINK_LINE_OPEN,
    LINK_LINE_GRANTED,  // the carrier stands
    LINK_LINE_SENDS,
    LINK_LINE_SENT,
    LINK_LINE_SPARE,
    LINK_LINE_RECEIVES,
    LINK_LINES,
};

struct DataLinkPort {
    uint32_t keyedUs;  // from the carrier to the lead-in
    uint32_t leadInUs;
    uint32_t tailUs;
    uint32_t format;  // of the modem
    uint16_t sync;
    void (*line)(LinkLine line, bool on);
    void (*received)(uint8_t byte, uint64_t nowUs);  // from the sync word on

    uint8_t frame[LINK_PORT_BYTES];  // waits to be sent
    size_t size;
};

// The port stays where it is until its line LINK_LINE_OPEN has dropped.
void linkPort_Open(DataLinkPort* port);
void linkPort_Close();
void linkPort_SearchSync();
void linkPort_TxPut(DataLinkPort* port, std::span<const uint8_t> frame);  // in place of the former
// Starts or ends a transmission at that time; 0: now, or as soon as the present one is over.
void linkPort_Request(bool transmits, uint64_t dueUs = 0);
bool linkPort_IsSending();     // from the wish for the transmitter on
bool linkPort_HasSentWhole();  // its last frame

void linkPort_RunDueEvents();
