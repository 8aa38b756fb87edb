// A server asks what kind of radio this is: the discovery file, piece by piece. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapDatagram.h"

// Writes the file anew. Any task; done runs in any task.
using OtapDiscoveryWriter = void (*)(const char* path, void (*done)(uintptr_t argument),
                                     uintptr_t argument);
void otap_SetDiscoveryWriter(OtapDiscoveryWriter write);

void otap_OnDiscoveryRequest(uint32_t peerId, const OtapDatagram& request);
