// A trunked call on the home screen (call_): its tones, popups, rows and soft keys, and the records
// of the last caller and the last call that are left of it.
#pragma once
#include "ui/engine/uiState.h"

enum PartyTextKind : uint32_t {
    PARTY_NONE,
    PARTY_ALIAS,
    PARTY_DIALLED,  // as the user has dialled it
    PARTY_NUMBER,
    PARTY_UNKNOWN,
    PARTY_EXTENSION,
    PARTY_PHONE,
    PARTY_ANONYMOUS,
};
PartyTextKind call_PartyText(char* out, size_t size, const UiCallRecord& call, bool force,
                             bool preferAlias);
// As dialled, or as a number.
PartyTextKind call_PartyText2(char* out, size_t size, const PartyRecord& party);

void call_OnProgress(const JobNotice& job);
void call_OnRecord(const CallNotice& notice);
void call_OnOutcome(const DialAnswer& answer);
void call_OnRecordCleared(const StatusRead& read);
bool call_IndicationAllowed();
bool call_IsToGroup(uint32_t number);  // the present one

// --- The rows

void call_ShowPresent();  // if its notices haven't reached the home screen
void call_ShowState();
void call_ShowTimer(uint16_t seconds);
void call_ShowEnded(bool clearA);
UiText call_EmergencyHint();  // what the display says under one's own
void call_AddPartyRow(bool preferAlias, const UiCallRecord& call);
size_t call_GetPartyText(char* out, size_t size);
void call_ForgetPartyText();

// --- What is left of calls. With a tone: the user has dismissed it.

bool call_HasNotice();  // of somebody's emergency
bool call_IsSending();  // a status, a text or data: it may still fail
bool call_IsOver();     // the latest one, and neither a lost site nor an engine start has ended it
void call_GiveUp();     // whatever is under way: nobody will hear of its end
const UiCallRecord& call_SavedRecord();
void call_AckNotice();
void call_EndLastCall(bool withTone);
void call_EndParty(bool withTone);
void call_ForgetLast();  // both, so that PTT calls the group
void call_EndPartyHold();

// --- Calling

void call_DialText(const char* text, size_t length, bool listed);
void home_ClearDialText();
void call_CallParty(const UiCallRecord& call, uint16_t flags);
void call_CallBackLast();
void call_PostCallBackLast();
