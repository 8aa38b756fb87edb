// Requests to transmit, as PERS sends them to the CP task, and whether the channel is busy.
#pragma once
#include "cp/transmit/txRequest.h"
#include "pers/channel/channelUsers.h"

// Each takes a channel user for its owner, and returns that user's number. With report, the owner
// of a request that was refused because somebody transmits is told when that has ended.
uint8_t cpReq_SendPlain(uintptr_t owner, const ChannelUserOps& ops, bool report, bool emergency,
                        TransmitKind txKind);
uint8_t cpReq_SendBlock24(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const SignallingItem& item, TransmitKind txKind, bool emergency);
uint8_t cpReq_SendBlock40(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const DataSendBlock& block, TransmitKind txKind, bool emergency);
uint8_t cpReq_SendBlock20(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const ToneSendBlock& block, TransmitKind txKind, bool emergency);

void chanUserHooks_Install();
void normalMode_InitLinkModules();

bool dataMode_IsOn();  // somebody else transmits
// Anybody does, without a repeater: of those who use another colour code only the carrier shows.
bool dataMode_IsCarrierOn(ChannelEntry channel);
bool dataMode_WasJustOn();     // also when this radio has begun to, and no longer hears him
uint64_t dataMode_SinceMs();   // for how long that has been so, or not
uint64_t dataMode_SpokenMs();  // when somebody's speech or call has ended, or the user's own speech
uint64_t dataMode_TalkedMs();  // the same without calls by tones
void dataMode_OnSpeechSent();
void dataMode_OnStart();
void dataMode_OnData();
void dataMode_OnCall();
void dataMode_OnEnd();
void emergencyHost_OnCpEvent();  // there was nothing to abort
