// PPP over the serial channels that the data port owns: a computer dials in, or greets as over a
// direct cable, and then reaches the radio by IP. Belongs to the network task.
#pragma once
#include <cstdint>

void dataLink_Init();            // PERS, at start
void dataLink_SendDownNotice();  // PERS

void dataLink_CloseAll();  // until the next dataLink_Init

// Who has to know of links that carry IP. An id is the radio's own address on the link.
struct DataBearer {
    uint8_t kind;
    uint16_t mostBytes;  // of a datagram
    uint32_t bitsPerSecond;
    uint32_t metric;
    uint16_t profile;
};
struct DataBearerListener {
    void (*up)(uint32_t id, const DataBearer& bearer);  // again: its metric has changed
    void (*down)(uint32_t id);
};
void dataLink_SetBearerListener(const DataBearerListener* listener);
