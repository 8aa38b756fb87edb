// DTMF digits during a trunked call, for whichever signalling owns it. The sequencer of the CP task
// (cpDtmf_) times them. In the MPT task while MPT1327 owns the call, else in the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "platform/osMsg.h"

struct DtmfKeyDown : TaskMessageBody {
    static constexpr uint16_t ID = 0x102F;
    char key;
    bool (*mayBegin)();  // asked before a burst of tones
    void (*burstEnded)();
};
// The key's release is the event CP_MSG_DTMF_KEY_UP.

void dtmf_SetupForSystem();
void dtmf_ClearState();

void dtmf_OnKeyDown(const DtmfKeyDown& key);
void dtmf_OnKeyUp();
bool dtmf_IsActive();  // a burst runs

// Pauses between two tones, and then calls the function. Keys are kept until the resume.
void dtmf_Hold(void (*paused)());
void dtmf_Resume();
void dtmf_PostResume();
void dtmf_Stop();

bool dtmf_HandleMessage(const TaskMessageBody& body);  // the two keys, in the CP task
