// What passes over the socket "panel" of a state directory: one command, ended by a zero byte, and
// one answer, ended by the end of the connection.
#pragma once
#include <sys/socket.h>
#include <sys/un.h>

#include <cstdio>

// An answer begins with one of these.
constexpr char PANEL_DONE = '+';
constexpr char PANEL_REFUSED = '-';

inline sockaddr_un panel_AddressIn(int directory) {  // short, however long the directory's path is
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/panel", directory);
    return address;
}
