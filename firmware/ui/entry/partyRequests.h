// How screens dial (screen_, digit_): the requests to PERS, the ways to dial that it offers on a
// channel, and the keys * and # outside an entry.
#pragma once
#include <cstddef>

#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/trunkMessages.h"
#include "storage/config/channelNumbers.h"
#include "ui/engine/uiState.h"

struct DialOptions {
    uint8_t tag;         // comes back in the answer
    uint8_t option;      // trunked: the text is that of a stored number; else the call's status
    TrunkChoice choice;  // where the user has found it
    uint32_t method = DIAL_NO_METHOD;  // the current one
};
void screen_BuildDialRequest(ChannelEntry channel, const char* text, size_t length,
                             const DialOptions& options);
void screen_SendDialRequest(ChannelEntry channel, uint8_t tag, const char* text, size_t length,
                            uint8_t option, uint32_t method);
void screen_DialString(ChannelEntry channel, const char* text, size_t length, bool listed = false,
                       const TrunkChoice& choice = {});
void screen_SendEntryClass(ChannelEntry channel, uint32_t service, uint8_t target);

// To a unit on a DMR channel, by its number or by digits.
enum CallRequestPhase : uint32_t {
    CALL_REQUEST_ENDS = 0,
    CALL_REQUEST_PREPARES = 1,  // the item that is chosen next says who is called
    CALL_REQUEST_STARTS = 3,
};
void screen_SendIdentityRequest(ChannelEntry channel, const char* digits, uint32_t value,
                                RequestedCallType callType, CallRequestPhase phase, uint32_t word,
                                uint16_t flag);
void screen_SendIdentityShort(ChannelEntry channel, uint32_t value, RequestedCallType callType,
                              CallRequestPhase phase);
void screen_SendIdentityFull(ChannelEntry channel, uint32_t value, RequestedCallType callType,
                             CallRequestPhase phase, uint32_t word, uint16_t flag);

// The user's word on a call that PERS asks about: 1 make it, 2 don't.
void screen_NoteUnitStatus(ChannelEntry channel, uint32_t call, uint32_t answer);

bool uiState_TakeUnitStatus(const DialServices& services);
void digit_SetParty(const DialServiceAnswer& answer);

enum DigitSequence : uint32_t { DIGITS_NONE, DIGITS_STAR_HASH, DIGITS_HASH };
// True: the character belongs to a sequence. The result is written when one is complete.
bool digit_Collect(DigitSequence* result, char character, bool takesHash);
bool digit_Submit(UiMode mode, DigitSequence sequence);  // *# ends a call, # answers it
