// Where the DSP ends and the air begins: the receiver is its ear, the transmitter its mouth. Who
// simulates the two fills these records, and calls hearing_, wordModem_ and burstModem_ with what
// comes in. Until then the receiver is off, and what the DSP says is lost.
#pragma once
#include <cstdint>

enum SubAudible : uint8_t { SUB_AUDIBLE_NONE, SUB_AUDIBLE_TONE, SUB_AUDIBLE_CODE };

constexpr int16_t LEVEL_NOISE = -1280;   // 0.1 dBm, without a carrier
constexpr int16_t LEVEL_MODEMS = -1200;  // below it they understand nothing

struct Heard {
    bool receiverOn;
    bool speech;    // the carrier has analog modulation, which opens the noise squelch
    bool isSilent;  // no microphone leads there
    int16_t level = LEVEL_NOISE;
    int16_t offset;        // from the tuned frequency, as command 76 tells it
    uint8_t frontEndLoss;  // 0.1 dB; only command 43 tells it
    SubAudible subAudible;
    uint32_t subAudibleValue;  // 0.1 Hz, or a code of 23 bits
    bool operator==(const Heard&) const = default;
};
struct Ear {
    Heard (*listen)();
};

enum ToneKind : uint8_t { TONE_SELCALL = 1, TONE_SEQUENCE, TONE_BURST, TONE_GENERATOR };
// A tone lasts until the next one, this one, or the end of its carrier. The code of a sequence's
// tone is what the detector makes of it, that of a burst its frequency in 0.1 Hz.
constexpr uint32_t TONE_SILENCE = 0xFFFF;

enum BurstType : uint8_t {
    BURST_PRIVACY_HEADER,
    BURST_VOICE_HEADER,
    BURST_CSBK = 3,
    BURST_EMBEDDED = 12,
    BURST_SHORT_LC,
    BURST_REVERSE_CHANNEL = 15,
    BURST_SPEECH,  // stands for a whole superframe; the content is its embedded link control
};
enum BurstSync : uint8_t { SYNC_VOICE, SYNC_DATA, SYNC_IDLE, SYNC_NOT_DMR, SYNC_UNKNOWN };
constexpr uint8_t SYNC_OF_SITE = 1, SYNC_OF_MOBILE = 2;  // the sync parameter
struct AirBurst {
    uint8_t slot;  // 0, 1, or 2 for both
    uint8_t type;
    BurstSync sync;
    uint8_t syncParameter;
    uint16_t colourCode;
    uint8_t content[28];
    bool bad;
};

struct Mouth {
    bool (*isKeyed)();
    void (*routesChanged)();
    void (*subAudible)(SubAudible kind, uint32_t value);      // from now on
    void (*tone)(ToneKind kind, uint16_t ms, uint32_t code);  // ms: 0 where it isn't known
    void (*word)(uint16_t word);                              // at its end, as are bursts
    void (*burst)(const AirBurst& burst);
};

void ear_Connect(const Ear& ear);
void mouth_Connect(const Mouth& mouth);
const Ear& ear_Connected();
const Mouth& mouth_Connected();
