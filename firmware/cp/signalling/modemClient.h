// A user of the FFSK modem on conventional channels: starts and ends the modem's sessions for it,
// and sends its frames four words at a time. In the CP task.
#pragma once
#include <span>

#include "trunking/codewords/mptModemClients.h"

constexpr uint16_t MODEM_PREAMBLE = 0xAAAA;
constexpr uint8_t MODEM_FILL = 0x55;  // completes the last word of an odd number of bytes
constexpr size_t MODEM_WORDS_AT_ONCE = 4;

// MPT_CLIENT_NONE: done. Else who has the modem.
MptClient cp_RegisterLinkClient(const MptClientCallbacks& callbacks, MptClient owner);
// PERS hears that the modem is taken from its owner, and that it has one again.
void cp_ReleaseLinkClient();
void cp_NotifyLinkOwner();

// A frame is the preamble, the modem's sync word and the bytes, 2,044 at most.
void cp_PrepareLinkFrame(std::span<const uint8_t> bytes);
void cp_StartLinkFrame();
void cp_DropLinkFrame();

// For a client that makes its own frames.
void cp_StartLinkWords(std::span<const uint16_t> first);

void cp_SetLinkCapabilities();  // the channel's modem, in both directions
uint16_t cp_ReadModemLevel();
