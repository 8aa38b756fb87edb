// The way between receiving and transmitting, one step of the RF section after the other. In the CP
// task.
#pragma once
#include "platform/osMsg.h"
#include "storage/files/smlogRecords.h"

// What a context does on the way; empty steps are skipped.
struct SwitchingSteps {
    void (*toReceive)();
    void (*receiving)();
    void (*channelBusy)();
    void (*keyingUp)();
    void (*keyed)();
    void (*dekeyed)(bool wasTimed);  // the transmission had a time limit
    void (*dekeying)();
};
extern const SwitchingSteps cp_ConvDriverOps;

void cp_ChannelModuleInit();

// What the channel adds to its context's steps; null: nothing.
void cp_SetChannelOps(const SwitchingSteps* steps);

void cp_RequestKeyUp();
void cp_RequestDekey();
bool cp_RequestReceiveMode();  // false: not while the radio transmits

enum SwitchingState : uint32_t {
    SWITCHING_RECEIVES,
    SWITCHING_RECEIVES_BUSY,
    SWITCHING_TRANSMITS,
    SWITCHING_KEYS_UP,
    SWITCHING_OTHER,
};
SwitchingState cp_SwitchingState();
bool cp_ChannelTxFlag();  // the carrier stands
bool cp_CanTune();        // nor has the DSP taken receiver and transmitter

// The getter is asked when the radio next receives; null from it keeps the present steps.
void cp_SetPendingDriverOpsGetter(const SwitchingSteps* (*getter)());
// Once, when the carrier stands, or at once. False: another one waits.
bool cp_SetKeyCallback(void (*keyed)());

// An RF step has ended: CP_MSG_RF_STEP_DONE with the step's number. Who hands it on later stops the
// clock that watches over the step meanwhile.
void cp_OnRfStepDone(uint8_t step);
void cp_PauseSupervision();
void cp_ResumeSupervision();

void cp_PostSetChannelType(uint32_t channelType, uint32_t frequency);  // any task
void cp_SetSystemTypeForLog(DiagnosticsEvent start);  // the first diagnostic record tells it
