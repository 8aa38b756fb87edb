// The socket of over-the-air programming, on the best link there is. In FS_CLIENT.
#pragma once
#include <cstdint>

struct OtapEndpoint {
    uint32_t address;
    uint16_t port;
};

uint16_t otap_BearerMaxPayload();  // of a datagram on that link
