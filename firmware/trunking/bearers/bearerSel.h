// Which bearer carries the calls of a trunked radio: its own network or an outside one. The user
// chooses, a location zone prefers, an application wishes. A switch suspends call control, releases
// the old bearer, takes the new one and resumes; what fails on the way is undone. In PERS.
#pragma once
#include "trunking/bearers/extBearer.h"
#include "trunking/bearers/extTrunk.h"

struct ZoneBearers;

void bearerSel_Reset();  // when PERS starts
using BearerGate = void (*)(GateStep step, BearerChooser chooser, GateCompletion completion);
void bearerSel_Init(BearerGate gate, bool autoAllowed, const ExtBearerSelection& remembered);

uint32_t bearerSel_GetActive();
BearerChoice bearerSel_GetActivePair();
bool bearerSel_IsActive(uint32_t bearer);
bool bearerSel_IsSwitching();                     // from the active one to another
ExtBearerSelection bearerSel_GetLastingChoice();  // one that is waited for, else the active one

// The requester gets a BearerNotice.
void bearerSel_Apply(uint32_t bearer, Requester requester);   // unless the user has chosen one
void bearerSel_Select(uint32_t bearer, Requester requester);  // the user does
void bearerSel_Next(Requester requester);                     // with a key, a second after the last
// The user's choice is taken up again when the emergency is over, and that bearer has service.
[[nodiscard]] bool bearerSel_LeaveForHelp();  // false: no site is in reach

// What location zones prefer, and whether there are any that do.
void bearerSel_SetPreferences(const ZoneBearers& preferred);
void bearerSel_SetAutoEnabled(bool zonesHaveBearers);

// --- From the table of bearers

void bearerSel_ApplyPreferences();
bool bearerSel_MustLeave();  // a bearer that a place prefers, and that is of no use now
void bearerSel_OnBearerReady(uint32_t bearer, const char* name);
void bearerSel_OnBearerGone(uint32_t bearer);
void bearerSel_WatchActive();  // unless it is ready soon, it counts as gone
void bearerSel_OnStateAnswer(uint32_t bearer, bool accepted, BearerGrant grant);
