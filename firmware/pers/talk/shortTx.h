// When the radio transmits by itself on the selected channel, and a single tone for those who do
// (auxTx_). In the task PERS.
#pragma once
#include <cstdint>

void auxTx_Init();
void auxTx_LoadChannel(uint16_t profile);

struct AuxOwner {  // whoever sends may carry more behind it
    uint16_t channel;
};
using AuxStarted = void (*)(const AuxOwner* owner, uint8_t user);
using AuxResult = void (*)(const AuxOwner* owner, uint8_t user, bool failed, uint32_t code);

// Which setting of the channel allows it: 0 to 2; 3: none has to. Without an owner it goes out on
// the channel of the present service. False, with CHANNEL_USER_NONE: refused.
bool auxTx_Request(uint32_t trigger, const AuxOwner* owner, AuxStarted started, AuxResult result,
                   uint8_t* user);
bool auxTx_IsBusy();
bool auxTx_IsBlocked();

bool auxTx_GetFlag1C();  // the settings 0 to 2
bool auxTx_GetFlag1D();
bool auxTx_GetFlag1E();
bool auxTx_GetFlag1F();  // not while somebody else is heard
