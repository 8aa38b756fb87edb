// The loop of the program: descriptors to watch, and the time that the TCP/IP stack asks for.
#pragma once
#include <poll.h>

#include <functional>

struct Watch {
    int fd = -1;
    short events = POLLIN;
    std::function<void(short events)> ready;
};
void loop_Add(Watch* watch);
void loop_Remove(Watch* watch);  // also from within a call of ready

void loop_Run(const bool& ended);
