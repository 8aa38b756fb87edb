// Received selective calls: gathers the tones into blocks, finds the channel's pattern in them, and
// tells PERS who is called, by whom and with which status. In the CP task.
#pragma once
#include <span>

#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

constexpr size_t SELCALL_LONGEST_PATTERN = 49;

// With the pattern and the own addresses of a record of table selectiveCall.
void selcall_StartReception(RadioChannel channel, uint16_t calls);
void selcall_StopReception();
void selcall_LoadPattern(std::span<const uint8_t> entries);  // SelcallEntry

bool selcall_IsReceiving();     // tones that may be a call, or a carrier that is about to send some
bool selcall_HearsEndOfOver();  // the talker's identity
bool selcall_HasJustEnded();    // a call or identity: its carrier will be gone soon
uint32_t selcall_IdentityMs();  // so long its tones take
void selcall_OnToneEvent(uint16_t tone);
void selcall_OnToneGap();
bool selcallReceive_HandleMessage(const TaskMessageBody& body);
