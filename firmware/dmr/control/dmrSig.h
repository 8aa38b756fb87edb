// Sends the signalling of trunked DMR. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

constexpr auto DMR_SIG_VOICE_HEADER = static_cast<DmrMsgKind>(46);  // of a DmrLcVoiceUser

// Once; the fields are the record of that kind.
void dmrSig_Send(uint16_t channelWord, DmrMsgKind kind, const void* fields,
                 void (*done)(bool sent));
