// The MPT_PAI task: a terminal on the MAP27 port in place of the air. It describes what is to be
// heard on each channel, and is given what the radio would send.
#pragma once
#include <span>

#include "platform/osMsg.h"
#include "trunking/codewords/mptCodeword.h"

void mptPai_TaskStart();
void mptPai_HandleMessage(const TaskMessageBody& body);

// --- In the MPT task

bool mptPai_IsActive();  // once it has been started, the radio stays off the air
bool mptPai_CarrierPresent();
void mptPai_Tune(uint16_t channel);
void mptPai_SetSyncSearch(uint16_t syncA, uint16_t syncB);
void mptPai_StopSyncSearch();
void mptPai_SetTransmitting(bool on);
void mptPai_SetCallEndMark(bool on);
// With MptTransmitFlags. Ends in mpt_SignalTxDone; gives how many ms that takes.
uint32_t mptPai_Transmit(uint8_t flags, std::span<const MptCodeword> codewords);
void mptPai_PostStop();
