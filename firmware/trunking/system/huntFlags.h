// What the layers of trunking share. In the CP task.
#pragma once
#include <cstdint>

struct HuntListedAddress {  // of a group that the radio follows
    uint32_t value;
    uint32_t address;  // 24 bits
    uint32_t kind;     // 0 to 2
    uint8_t unused;
    uint8_t flag;
    uint8_t others[2];  // the call manager's own
};
uint8_t hunt_GetAddressList(const HuntListedAddress** list);  // their number

bool hunt_BusyFlag();
