// The connection between a radio and the hub of its air.
#pragma once
#include <vector>

#include "sim/air/airMessage.h"
#include "sim/cpu/clock.h"

// What is sent takes effect so much later in other processes, which may therefore run so far ahead.
constexpr RawTime AIR_DELAY = 5 * 1024;

enum AirArrival : uint8_t { AIR_ARRIVED, AIR_NOTHING, AIR_CONNECTION_LOST };
AirArrival airSocket_Receive(int socket, AirMessage* message, bool waits);
[[nodiscard]] bool airSocket_Send(int socket, const AirMessage& message);  // false: lost

// A radio, as its hub sees it.
struct AirRadio {
    int socket;                        // -1: gone
    std::vector<AirMessage> carriers;  // that it has on the air
};
void airRadio_Remember(AirRadio& radio, const AirMessage& message);
// Closes the connection; gives what the others have to hear now.
std::vector<AirMessage> airRadio_Leave(AirRadio& radio);
