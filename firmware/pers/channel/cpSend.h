// Requests to transmit, as PERS sends them to the CP task, and whether the channel is busy.
#pragma once
#include "pers/channel/channelUsers.h"

// Each takes a channel user for its owner and gives its number. With report, a request refused for
// somebody who transmits already is told when he has ended.
uint8_t cpReq_SendPlain(uintptr_t owner, const ChannelUserOps& ops, bool report, bool setUp,
                        uint32_t txKind);
uint8_t cpReq_SendBlock24(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const SignallingItem& item, uint32_t txKind, bool setUp);
uint8_t cpReq_SendBlock40(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const DataSendBlock& block, uint32_t txKind, bool setUp);
uint8_t cpReq_SendBlock20(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const ToneSendBlock& block, uint32_t txKind, bool setUp);

void chanUserHooks_Install();
void normalMode_InitLinkModules();

bool dataMode_IsOn();  // somebody else transmits
void dataMode_OnStart();
void dataMode_OnEnd();
void emergencyHost_OnCpEvent();  // there was nothing to abort
