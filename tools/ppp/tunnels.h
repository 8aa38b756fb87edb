// Ports of this machine that lead to the radio, and back: what the radio opens on the computer's
// side of the link reaches the same port of 127.0.0.1.
#pragma once
#include <cstdint>

#include "lwip/ip_addr.h"

struct PortPair {
    uint16_t here;
    uint16_t radio;
};

// False, with a line that says why: the port here is taken.
[[nodiscard]] bool tunnels_OpenUdp(const PortPair& ports);
[[nodiscard]] bool tunnels_OpenTcp(const PortPair& ports);

void tunnels_SetRadio(const ip_addr_t& radio);
