// Beside calls and messages: the radio tells a bearer that it is taken or released (bearerCtl_),
// follows its network and its signal (bearerStatus_), and sends positions (bearerLoc_). The
// operations post to PERS, where the hooks are called.
#pragma once
#include "api/bearer/apiBearer.h"
#include "gps/receiver/gpsFix.h"
#include "pers/interface/networkMessages.h"

// --- Presence

enum BearerGrant : uint32_t { BEARER_UNCONFIRMED, BEARER_RELEASED, BEARER_TAKEN };
using BearerGrantHook = void (*)(uint32_t bearer, bool accepted, BearerGrant grant);
// Of two for the same bearer only the later one is answered.
void bearerCtl_PostActivate(uint32_t bearer, BearerGrant grant, BearerGrantHook answered);

// --- Network and signal

struct BearerNetwork {
    bool isValid;  // else the bearer hasn't answered, or has no name
    NetworkCondition state;
    uint32_t networkKind;  // 1 to 5
    char name[BEARER_NAME_SIZE];
};
struct BearerSignal {
    bool isValid;
    int16_t rssi;
    char label[11];
    uint16_t percent;
    uint16_t quality;
    bool transmitting;
};
void apiBearer_SetNetworkHook(void (*hook)(uint32_t bearer, const BearerNetwork& network));
void apiBearer_SetRadioHook(void (*hook)(uint32_t bearer, const BearerSignal& signal));
void bearerStatus_PostNetworkObservation(uint32_t bearer, bool on);
void bearerStatus_PostRadioObservation(uint32_t bearer, bool on);

// --- Positions

constexpr uint32_t BEARER_REPORT_KINDS = 15;  // from 1
struct BearerLocation {
    PositionBlock position;
    uint64_t measuredMs;
    uint32_t bearer;
    ApiAddress to;
    bool emergency;
    uint32_t reportKind;
};
void bearerLoc_PostSetHook(void (*hook)(BearerResult result, uint32_t reportKind, uint32_t bearer));
void bearerLoc_PostSend(const BearerLocation& location);
