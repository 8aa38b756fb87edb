// When the radio transmits by itself on the selected channel, and a short transmission for those
// who do. In the task PERS.
#pragma once
#include <cstdint>

void auxTx_Init();
void auxTx_LoadChannel(uint16_t profile);

// By the kind of call; 3: whatever the profile says.
struct AuxOwner;
using AuxStarted = void (*)(const AuxOwner* owner, uint8_t user);
using AuxResult = void (*)(const AuxOwner* owner, uint8_t user, bool failed, uint32_t code);
struct AuxOwner {  // whoever sends may carry more behind it
    uint16_t channel;
};
bool auxTx_Request(uint32_t trigger, const AuxOwner* owner, AuxStarted started, AuxResult result,
                   uint8_t* user);  // false, with CHANNEL_USER_NONE: refused
bool auxTx_IsBusy();
bool auxTx_IsBlocked();
bool auxTx_GetFlag1C();
bool auxTx_GetFlag1D();
bool auxTx_GetFlag1E();
bool auxTx_GetFlag1F();
