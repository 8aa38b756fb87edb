// Sixteen sources want the audio; the one with the highest rank has it, and those below are quiet.
// In the CP task, unless said.
#pragma once
#include <cstdint>

#include "cp/task/cpMessages.h"

void audioArb_Init();
void audioArb_SetRequest(uint32_t source, bool on);  // an AudioSource
void audioArb_SetInhibit(uint32_t source, bool on);
void audioArb_PutRequestBit(uint32_t source, bool on);  // counts from audioArb_Evaluate on
void audioArb_PutInhibitBit(uint32_t source, bool on);
void audioArb_Evaluate();  // any task

struct AudioClientOps {  // of a source, called with its audio channel
    void (*start)(uint32_t channel);
    void (*active)(uint32_t channel);
    void (*stop)(uint32_t channel);  // audioArb_PostReleased follows
};
void audioArb_RegisterClient(uint32_t source, const AudioClientOps& ops);
void audioArb_UnregisterClient(uint32_t source);
void audioArb_PostReleased(uint32_t source);        // any task
void audioArb_PostChannelActive(uint32_t channel);  // any task

bool audioArb_IsIdle();
bool audioArb_OwnerChannelIs(uint32_t channel);

// Hears of each change: whether anybody is heard, who wants to be, who keeps others quiet.
using AudioListener = void (*)(bool active, uint16_t requests, uint16_t inhibits);
void audioArb_AddListener(AudioListener listener);     // any task
void audioArb_RemoveListener(AudioListener listener);  // any task
