// What call control knows of the three outside bearers. One is ready once it has registered,
// confirmed its presence, and told of its network and its signal. In PERS.
#pragma once
#include "api/bearer/bearerState.h"
#include "pers/interface/networkMessages.h"

struct BearerChoice {
    uint32_t bearer;
    BearerChooser chooser;
};

void extBearer_Reset();
void extBearer_SetOwnName(const char* name);
void extBearer_SetInfoCallback(void (*callback)(uint32_t bearer, const BearerSignal& signal));
void extBearer_SetStateCallback(void (*callback)(uint32_t bearer, NetworkCondition state,
                                                 const char* name, uint32_t networkKind,
                                                 const char* text));
void extBearer_Repeat(uint32_t bearer);  // its state, to that callback

void extBearer_OnRegistration(const BearerRegistration& message);
void extBearer_SetState(uint32_t bearer, BearerGrant grant);  // bearerSel_OnStateAnswer follows

bool extBearer_IsReady(uint32_t bearer);  // the radio's own network always is
bool extBearer_CanDial(uint32_t bearer);
// To a place that prefers it: it has service, or is in use and has lost that just now.
bool extBearer_IsOfUse(uint32_t bearer);
uint32_t extBearer_FindByName(const char* name);  // of those that are ready; else BEARER_NONE

constexpr uint32_t NETWORK_KIND_OWN = 1, NETWORK_KIND_FOREMOST = 5;
uint32_t extBearer_FindReady(uint32_t networkKind);  // the first one of use; else BEARER_NONE

struct ExtBearerSelection {
    BearerChoice choice = {BEARER_NONE};
    char name[BEARER_NAME_SIZE];
    char displayName[BEARER_NAME_SIZE];
    uint32_t networkKind;
};
ExtBearerSelection extBearer_GetSelection(
    BearerChoice choice);  // zeros unless it is an outside one

// To user interface and device API.
void extBearer_SendNotice(BearerEvent event, uint32_t value, BearerChoice choice,
                          Requester requester = pers_OwnRequester());
