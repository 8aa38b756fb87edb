// PPP over the serial channels that the data port owns: a computer dials in, or greets as over a
// direct cable, and then reaches the radio by IP. Belongs to the network task.
#pragma once
#include <cstdint>

void dataLink_Init();            // PERS, at start
void dataLink_CloseAll();        // any task: no link opens until the next start
void dataLink_SendDownNotice();  // any task

// Of each link that carries IP; its id is the radio's own address on it.
enum IpMedium : uint8_t { IP_OVER_PPP, IP_OVER_DMR };
struct DataBearer {
    IpMedium medium;
    uint16_t mostBytes;  // of a datagram
    uint32_t bitsPerSecond;
    uint32_t metric;
    uint16_t profile;
};
struct DataBearerListener {
    void (*up)(uint32_t id, const DataBearer& bearer);  // again, when its metric has changed
    void (*down)(uint32_t id);
};
void dataLink_SetBearerListener(const DataBearerListener* listener);
