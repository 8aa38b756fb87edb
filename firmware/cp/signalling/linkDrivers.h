// Data-link ports: connections that carry blocks of bytes over a channel, as a record of table
// dataLink says. Framed: a sync word and so many bytes. Slotted: ten bytes, when a base station
// calls the radio's slot. In the CP task.
#pragma once
#include "platform/osMsg.h"

enum LinkPortSignal : uint32_t {  // as functions of output lines
    LINK_PORT_RECEIVES = 44,
    LINK_PORT_SENDS = 45,
};
using LinkPortListener = void (*)(LinkPortSignal signal, bool on);  // of framed ports
void linkPort_PostSetListener(LinkPortListener listener);           // any task

bool linkPort_HandleMessage(const TaskMessageBody& body);
