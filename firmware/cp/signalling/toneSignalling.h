// DTMF and selective calls from texts and stored sequences, and single tones as the user presses
// keys. There are two systems: A goes with any channel, B is the signalling of some. In the CP
// task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

struct ToneSigAConfig {
    bool enabled;
    bool quick;
    uint16_t toneMs;
    uint16_t otherToneMs;
    uint16_t gapMs;
    uint16_t leadMs;
    uint16_t firstValueMs;
    uint16_t secondValueMs;
    uint8_t factor;
    uint16_t level;
};
void toneSigA_ReadConfig(uint16_t profile, ToneSigAConfig* config);
void toneSigA_ApplyConfig(const ToneSigAConfig& config);
void toneSigA_Reset();  // for each channel: what it was sending is forgotten

struct ToneSigBConfig {
    bool externalAudio;
    bool countTones;
    uint8_t holdTones;
    uint16_t busyTime;
    bool on;
    uint16_t times[4];  // ms
    uint16_t gaps[2];
    uint8_t count;
    uint16_t level;
};
void toneSigB_ReadConfig(uint16_t profile, ToneSigBConfig* config);
void toneSigB_ApplyConfig(const ToneSigBConfig& config);
void toneSigB_Reset();
void toneSigB_Stop();
void toneSigB_OnSendRequest(const TransmitRequest& request, const SignallingItem& item);

bool toneSig_AreOnAir();  // any task

bool toneSignalling_HandleMessage(const TaskMessageBody& body);
