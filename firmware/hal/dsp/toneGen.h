// The DSP's generator of DTMF tones: a sequence of them, or one for as long as it is wanted. Two
// senders keep a sequence each; only one thing plays at a time. In the CP task.
#pragma once
#include <cstdint>
#include <span>

enum ToneGenInstance : uint8_t {
    TONE_GEN_A,
    TONE_GEN_B,
    TONE_GEN_SINGLE,  // has no sequence
};

struct ToneGenParams {
    uint16_t toneMs;
    uint16_t otherToneMs;
    uint16_t gapMs;  // behind each tone
    uint8_t firstToneFactor;
    uint16_t level;
};

enum ToneGenLength : uint8_t {
    TONE_GEN_TONE,
    TONE_GEN_OTHER_TONE,
    TONE_GEN_FIRST_TONE,  // these two times the factor
    TONE_GEN_FIRST_OTHER_TONE,
    TONE_GEN_PAUSE,  // as long as a gap; those before the first tone are left out
};
struct ToneGenElement {
    uint8_t code;
    ToneGenLength duration;
};
constexpr size_t TONE_GEN_MOST_ELEMENTS = 32;
constexpr uint8_t TONE_GEN_CODES = 16;

void toneGen_CheckFreed();  // at the start: forgets what was played

// False: something plays.
[[nodiscard]] bool toneGen_SetValue(uint16_t level);
[[nodiscard]] bool toneGen_SetParams(ToneGenInstance instance, const ToneGenParams& params);

// False: too many elements, or the instance's last sequence still plays.
[[nodiscard]] bool toneGen_Compile(ToneGenInstance instance,
                                   std::span<const ToneGenElement> elements);

// While the radio transmits. False: something plays already, or there is no such tone.
[[nodiscard]] bool toneGen_Start(ToneGenInstance instance);
[[nodiscard]] bool toneGen_PlayCode(uint8_t code, ToneGenInstance instance);
void toneGen_Stop();
void toneGen_OnDone();  // the DSP has played the sequence

bool toneGen_IsBusy();
ToneGenInstance toneGen_GetSelected();  // who plays, or has played last

// The generator takes the place of the microphone.
void toneGen_PeripheralOn();
void toneGen_PeripheralOff();
