// Registration (RQR): tells the network in which area the radio is, and remembers where it is
// registered and where it was refused. In the MPT task.
#pragma once
#include "trunking/hunting/huntOps.h"
#include "trunking/mpt1327/mptMessages.h"

// With the option to keep it, what is remembered outlives a stop.
constexpr uint32_t MPT_START_KEEPS_REGISTRATION = 2;
void mpt_StartRegistrationFile(bool first, uint32_t option);
void mpt_InitRegistration();
void mpt_ResetRegistration(bool restart);

void mpt_RegistrationRequest(RegistrationKind registrationKind, uint16_t identity,
                             RegistrationFn callback);
void mpt_Reregister(RegistrationKind registrationKind);  // at the same site
void mpt_StopRegistration();
bool mpt_IsRegistering();

void mpt_RegistrationMessageStep();  // at the end of each slot while it runs
void mpt_OnRegistrationTimer(MptTimer timer);

bool mpt_IsRegisteredIn(uint16_t area);
bool mpt_IsRegisteredHere();
bool mpt_IsAreaRefused(uint16_t area);
void mpt_ForgetRefusals();
uint16_t mpt_RegistrationIdentity();  // of the site
void mpt_MakeAreaCurrent();           // the site has dealt with the radio: it knows where it is

// What the site announces.
enum MptRegistrationType : uint32_t {
    MPT_REGISTERED_TEMPORARILY = 1,  // the site is cut off from its network
    MPT_REGISTERED = 2,
    MPT_REGISTRATION_UNKNOWN = 255,
};
void mpt_OnHuntRegistrationResult(uint16_t area, uint16_t zone, MptRegistrationType type);
void mpt_SetMemoryLimit(uint8_t areas);
