// Signal strength (RSSI) and service state (sigRec_) of the four bearers: 0 is the trunked channel,
// the others are outside ones. In PERS.
#pragma once
#include "pers/interface/networkMessages.h"

struct ChannelStatusRecord;

constexpr uint32_t SIG_REC_BEARERS = 4;

void sigRec_Reset();
void sigRec_OnChannelStatus(const ChannelStatusRecord& status);
void sigRec_RegisterServiceListener(void (*listener)(bool inService));  // of the active bearer
void sigRec_RemoveServiceListener();

struct BearerLevel {
    int16_t level;
    const char* label;
    uint16_t extra;
    uint16_t quality;
    uint8_t mark;
};
void sigRec_SetBearerLevel(uint32_t bearer, const BearerLevel& level);
// The state is the code that the display gets: 3 and 5 in service, 4 none, 9 and 10 unregistered.
void sigRec_SetBearerState(uint32_t bearer, NetworkCondition state, const char* name,
                           uint32_t handle, const char* text);
void sigRec_Redisplay();

uint16_t sigRec_GetChannel(uint32_t bearer);
uint16_t sigRec_GetSystemNumber(uint32_t bearer);
uint32_t sigRec_GetActiveIndex();
bool sigRec_IsActiveInService();
bool sigRec_HasNoService();
bool sigRec_GetActiveIndication();  // the service is limited
int16_t sigRec_GetActiveLevel();    // dBm
uint16_t sigRec_GetActiveLastSystem();
uint16_t sigRec_GetActiveLastChannel();
void sigRec_SetLastDisplayValue(uint16_t value);  // of the last alarm trigger
uint16_t sigRec_GetLastDisplayValue();
