// The connection between a member and the hub of its air.
#pragma once
#include <vector>

#include "sim/air/airMessage.h"
#include "sim/cpu/clock.h"

// What is sent takes effect so much later in other processes, which may therefore run so far ahead.
constexpr RawTime AIR_DELAY = 5 * 1024;

enum AirArrival : uint8_t { AIR_ARRIVED, AIR_NOTHING, AIR_MALFORMED, AIR_CONNECTION_LOST };
// Whose process has sent the message is only known of a socket that asks for it; else it is 0.
AirArrival airSocket_Receive(int socket, AirMessage* message, bool waits,
                             uint32_t* process = nullptr);
void airSocket_AskForProcesses(int socket);
// Never waits. False: the other end is gone, or hasn't read for long.
[[nodiscard]] bool airSocket_Send(int socket, const AirMessage& message);

// The carriers that are on, each as its latest message.
using AirCarriers = std::vector<AirMessage>;
const AirMessage* airCarriers_Find(const AirCarriers& carriers, uint32_t sender);
void airCarriers_Follow(AirCarriers& carriers, const AirMessage& message);

// A radio, a site or another program, as its hub sees it.
struct AirMember {
    int socket;            // -1: gone
    AirCarriers carriers;  // that it has on the air
};
// Closes the connection; gives what the others have to hear now.
std::vector<AirMessage> airMember_Leave(AirMember& member);
