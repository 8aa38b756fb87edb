// CTCSS and DCS (subSig_), the sub-audible signalling under speech: a tone or a digital code. One
// decoder for the receiver, one encoder for the transmitter, both in the DSP. In the CP task.
#pragma once
#include <cstdint>

enum SubSigType : uint32_t { SUB_SIG_OFF, SUB_SIG_TONE, SUB_SIG_CODE };

// One side's signalling on a channel.
struct SubSigConfig {
    SubSigType type;
    uint16_t tone;      // 0.1 Hz
    uint16_t code;      // 9 bits
    uint16_t polarity;  // of the code; 1: inverted
    uint16_t parameter;

    bool gates;       // decoder: speech is heard only while the signal is there
    bool blocksKeys;  // decoder: nobody keys while the signal is there

    uint16_t toneForm;  // encoder, of a tone
    uint16_t level;     // encoder: 0 is the highest, 17530 silence
    uint16_t tailMs;    // encoder: how long it goes on after the speech
    uint8_t releaseDelay;
};

// What a scanner wants to hear instead of the decoder's results.
struct SubSigForce {
    bool once;    // until the first real result
    bool always;  // as long as the channel is in use
    uint32_t onceValue;
    uint32_t alwaysValue;  // 1: present
};

struct SubSigChannel {
    SubSigConfig receive;
    SubSigConfig transmit;
    SubSigForce force;
};

enum SubSigResult : uint32_t { SUB_SIG_RESULT_NONE, SUB_SIG_PRESENT, SUB_SIG_ABSENT };

void subSig_Init();
void subSig_SuspendAll();
enum SubSigResume : uint32_t {
    SUB_SIG_RESUME_DECODER = 1,
    SUB_SIG_RESUME_ENCODER,
    SUB_SIG_RESUME_ENCODER_QUIETLY,  // the same, but the answer is false
};
bool subSig_Resume(SubSigResume what);

void subSig_DecoderConfigure(const SubSigConfig& config);
void subSig_DecoderConfigureFromChannel(const SubSigChannel& channel);
void subSig_DecoderStart();
void subSig_DecoderStartOnce();  // the signal counts as present until the first real result
void subSig_DecoderStop();
SubSigResult subSig_DecoderResult();
bool subSig_HasJustEnded();  // its carrier goes on for a moment
SubSigType subSig_DecoderType();
bool subSig_DecoderActive();
const SubSigConfig& subSig_DecoderGetConfig();

bool subSig_SquelchOpen();
bool subSig_UpdateGate();  // keeps and gives what subSig_SquelchOpen says
bool subSig_GateAllows();
bool subSig_OptionBMatch();  // the signal is there, and blocks keys

void subSig_SetResultCallback(void (*callback)(SubSigResult));
void subSig_SetTypeCallback(void (*callback)(SubSigResult));
void subSig_SetChangeCallback(void (*callback)());
void subSig_SetFirstDetectionListener(void (*listener)());
void subSig_ClearFirstDetectionListener(void (*listener)());
void subSig_AddListener(void (*listener)(SubSigResult), uint32_t order);  // order 0 comes first
void subSig_RemoveListener(void (*listener)(SubSigResult));

void subSig_EncoderConfigure(const SubSigConfig& config);
void subSig_EncoderConfigureFromChannel(const SubSigChannel& channel);
void subSig_EncoderStart(void (*onEvent)(SubSigType type, uint32_t value));
void subSig_EncoderStop();  // its end is the event of value 1
void subSig_EncoderRoutesOn();
void subSig_EncoderRoutesOff();
void subSig_EncoderSendCmd52();
SubSigType subSig_EncoderType();
bool subSig_EncoderActive();
const SubSigConfig& subSig_EncoderGetConfig();
uint16_t subSig_EncoderWord16();  // tailMs
uint8_t subSig_EncoderByte18();   // releaseDelay

// Events of the DSP, which CP hands on.
void subSig_OnDetection(bool present);
void subSig_OnEncoderEvent(uint32_t value);
