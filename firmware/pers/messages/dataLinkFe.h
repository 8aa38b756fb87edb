// PERS's side of the data link of conventional channels (FFSK): sets it up, checks what it
// receives, and keeps the last message and the last position until the serial port has them.
#pragma once
#include <string_view>

#include "pers/core/persEvents.h"

struct DeviceObject;

void dataLinkFe_Init();
void dataLinkFe_RefreshLocation();

// To the CP task; nothing while that works in a trunked system.
void dataLinkFe_ConfigureBuffer(DeviceObject* port);  // whose bytes it may send; null: nobody's
void dataLinkFe_SetTransmit(bool on);                 // stops what the modem does
void dataLinkFe_Notify1816(bool dataMode);
void dataLinkFe_SetHeaderOptions(bool sendsIdentity, bool takesIdentity);
void dataLinkFe_SetRxCheck(bool on);  // frames count only with the channel's tone

// Their payloads; empty: there is none.
std::string_view dataLinkFe_StoredMessage();
std::string_view dataLinkFe_StoredPosition();
void pers_CancelDataHold();      // forgets the message
void pers_ClearStatusPending();  // the position
