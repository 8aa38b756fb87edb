// Sixteen sources want the audio; the one with the highest rank has it, and those below are quiet.
// In the CP task, unless said.
#pragma once
#include <cstdint>

#include "cp/task/cpMessages.h"

// Those of the CP task itself; cp/task/cpMessages.h has the ones that others name. The higher one
// wins, but alerts win over the microphone.
constexpr AudioSource AUDIO_RECEPTION{0};
constexpr AudioSource AUDIO_APPLICATION{1};
constexpr AudioSource AUDIO_LINK_PORT_SILENCE{2};
constexpr AudioSource AUDIO_HELD_REQUEST{3};  // these two, until the test console's monitor
constexpr AudioSource AUDIO_HELD_SILENCE{4};  // commands
constexpr AudioSource AUDIO_SIGNALLING_SILENCE{7};
constexpr AudioSource AUDIO_VOTE_SILENCE{8};
constexpr AudioSource AUDIO_RESERVED_REQUEST{9};
constexpr AudioSource AUDIO_RESERVED_SILENCE{10};
constexpr AudioSource AUDIO_SIDETONE{12};  // of what is transmitted in place of speech
constexpr AudioSource AUDIO_ALERTS{13};
constexpr AudioSource AUDIO_MICROPHONE{14};  // the user's own voice

void audioArb_Init();
void audioArb_SetRequest(AudioSource source, bool on);
void audioArb_SetInhibit(AudioSource source, bool on);
void audioArb_PutRequestBit(AudioSource source, bool on);  // counts from audioArb_Evaluate on
void audioArb_PutInhibitBit(AudioSource source, bool on);
void audioArb_Evaluate();  // any task

struct AudioClientOps {  // of a source, called with its audio channel
    void (*start)(uint32_t channel);
    void (*active)(uint32_t channel);
    void (*stop)(uint32_t channel);  // audioArb_PostReleased follows
};
void audioArb_RegisterClient(AudioSource source, const AudioClientOps& ops);
void audioArb_UnregisterClient(AudioSource source);
void audioArb_PostReleased(AudioSource source);     // any task
void audioArb_PostChannelActive(uint32_t channel);  // any task

bool audioArb_IsIdle();
bool audioArb_OwnerChannelIs(uint32_t channel);

// Hears of each change: whether anybody is heard, who wants to be, who keeps others quiet.
using AudioListener = void (*)(bool active, uint16_t requests, uint16_t inhibits);
void audioArb_AddListener(AudioListener listener);     // any task
void audioArb_RemoveListener(AudioListener listener);  // any task
