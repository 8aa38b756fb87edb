// PERS's side of the data link of conventional channels (FFSK): sets it up, sorts what it
// receives, and keeps the last message and the last position until the serial port has them.
#pragma once
#include <string_view>

#include "pers/core/persEvents.h"
#include "pers/messages/shortMessage.h"

struct DeviceObject;

void dataLinkFe_Init();
void dataLinkFe_RefreshLocation();
uint16_t dataLinkFe_LeadMs();  // from the carrier to the data
uint16_t dataLinkFe_TailMs();

// To the CP task; nothing while that works in a trunked system.
void dataLinkFe_ConfigureBuffer(DeviceObject* port);  // whose bytes it may send; null: nobody's
void dataLinkFe_SetTransmit(bool on);                 // stops what the modem does
void dataLinkFe_Notify1816(bool dataMode);
void dataLinkFe_SetHeaderOptions(bool sendsIdentity, bool takesIdentity);
void dataLinkFe_SetRxCheck(bool on);  // frames count only with the channel's tone
void dataLinkFe_SetRxHold(bool on);   // frames are not heard
void dataLinkFe_SendIdentity();

void dataLinkFe_SendFrame(const SerialDataReady& request);

// An intact frame of the air, or the whole of a message that DMR has brought.
void dataLinkFe_OnFrame(std::span<const uint8_t> frame, MessageOrigin origin);
void dataLinkFe_DropPart();  // the rest of the message that has begun won't come
void dataLinkFe_OnDataArrives();
void dataLinkFe_OnDataOver();

enum AddressMatch : uint8_t { ADDRESS_OF_OTHER, ADDRESS_OWN, ADDRESS_SHARED };
AddressMatch dataLinkFe_MatchAddress(const DataAddress& address);

// Their payloads; empty: there is none.
std::string_view dataLinkFe_StoredMessage();
std::string_view dataLinkFe_StoredPosition();
void pers_CancelDataHold();      // forgets the message
void pers_ClearStatusPending();  // the position
