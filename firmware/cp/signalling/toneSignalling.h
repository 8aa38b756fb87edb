// DTMF: texts, stored digits, and single tones as the user presses keys. There are two systems:
// toneSigA_ goes with any channel whose profile has DTMF, toneSigB_ is the signalling of some. In
// the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"
#include "hal/dsp/toneGen.h"

struct ToneSigConfig {
    bool enabled;
    bool audible;  // the user hears what is sent
    ToneGenParams tones;
    uint16_t leadMs;
    uint16_t tailMs;
    uint16_t hangMs;  // the carrier waits so long for the next key
};

void toneSigA_ReadConfig(uint16_t profile, ToneSigConfig* config);
void toneSigA_ApplyConfig(const ToneSigConfig& config);

void toneSigB_ReadConfig(uint16_t profile, ToneSigConfig* config);
void toneSigB_ApplyConfig(const ToneSigConfig& config);
void toneSigB_OnSendRequest(const TransmitRequest& request, const SignallingItem& item);

void toneSig_OnSequenceDone();  // from the DSP

// While PERS has tones on air no key transmits. Any task.
void toneSig_SetOnAir(bool on);
bool toneSig_AreOnAir();

bool toneSignalling_HandleMessage(const TaskMessageBody& body);
