// Functions of the DSP that belong to one direction (dspCap_): their set-up is sent again whenever
// the radio turns there, and their commands are allowed only until it turns away. In the CP task.
#pragma once
#include <cstdint>

enum DspCapability : uint32_t {
    DSP_CAP_TONE_DECODER,  // sub-audible tones
    DSP_CAP_TONE_ENCODER,
    DSP_CAP_CODE_DECODER,  // sub-audible codes
    DSP_CAP_CODE_ENCODER,
    DSP_CAP_MODEM_RECEIVER,
    DSP_CAP_MODEM_TRANSMITTER,
    DSP_CAP_SELCALL_DECODER,
    DSP_CAP_SELCALL_ENCODER,
    DSP_CAP_TONE_GENERATOR,
    DSP_CAP_TONE_SEQUENCE_DECODER,
    DSP_CAP_TONE_BURST_DECODER,
    DSP_CAP_TONE_BURST_ENCODER,  // needs no set-up: always active
    DSP_CAP_COUNT,
};

// The function that sends the set-up; a function without one has nothing to send yet.
void dspCap_Register(DspCapability capability, void (*configure)());

void dspCap_Enable(DspCapability capability);  // counts from the next change of direction on
void dspCap_Disable(DspCapability capability);
bool dspCap_IsActive(DspCapability capability);
void dspCap_ClearAll();

void dspCap_ActivateReceive();
void dspCap_ActivateTransmit();
void dspCap_RefreshSystemFeature();  // the tone generator, at once
