// The radio tells its server that it is there, until that answers, and again every 12 hours. The
// waits are random and grow, so that a fleet doesn't ask all at once. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapDatagram.h"

void otap_StartRegistration(uint32_t entityAddress, bool required);
void otap_StopRegistration();
bool otap_IsRegistered();
void otap_SetNextInterval(uint32_t ms);  // the next start waits less than this; 0: as usual

// For the server's answer, and for whatever it sends to a radio that isn't registered.
void otap_RegistrationResponse(const OtapEndpoint& source, const OtapDatagram& datagram);
