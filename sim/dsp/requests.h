// What the DSP does on request and answers with an event a moment later.
#pragma once
#include <cstdint>

struct DspCommand;

void requests_Echo(DspCommand& command);
void requests_Data(DspCommand& command);
void requests_Capture(DspCommand& command);
void requests_Sampler(DspCommand& command);
void requests_Test(DspCommand& command);
void requests_PrivacyKey(DspCommand& command);
void requests_PrivacyStart(DspCommand& command);
void requests_EndPrivacy(DspCommand& command);
void requests_EndPrivacySide(DspCommand& command);
bool requests_HasReceiveKey(uint16_t algorithm, uint16_t keyId);  // and its start value
void requests_Load(DspCommand& command);
void requests_FreeStack(DspCommand& command);
void requests_Version(DspCommand& command);
