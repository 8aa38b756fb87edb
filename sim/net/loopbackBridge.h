// UDP between this machine and the radio, without a cable: what arrives at a port of 127.0.0.1
// comes in at the port of the device API, through the radio's own network stack. Its clients are
// 192.0.2.1 there, each with its own port.
#pragma once
#include <cstdint>

// Before the first start, so that the port outlasts the others. 0: the API's own port, or the next
// free one. Gives the port; 0, with a line that says why: there is none.
[[nodiscard]] uint16_t loopbackBridge_Open(uint16_t port);

// A second port, any free one, for the server of updates. To the radio he has the port that its
// default pages name, and what it sends there goes to whoever has sent the last command. The port's
// number is written into a file of the state directory.
constexpr uint16_t BRIDGE_UPDATE_PORT = 5690;
constexpr char BRIDGE_UPDATE_PORT_FILE[] = "/update.port";
[[nodiscard]] uint16_t loopbackBridge_OpenForUpdates(const char* state);

void loopbackBridge_Plug();  // into the radio that this process runs
