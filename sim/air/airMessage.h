// What the members of one air tell each other, also between processes. docs/air.md has it for those
// who write a member of their own.
#pragma once
#include <cstddef>

#include "platform/BaseLibrary/bigEndian.h"

enum AirMessageType : uint8_t {
    AIR_CARRIER = 1,  // at every change
    AIR_TONE,
    AIR_WORD,  // at its end, as is a burst
    AIR_BURST,
    AIR_TIME,  // between a radio and its hub
};
enum AirModulation : uint8_t { AIR_SILENCE, AIR_ANALOG, AIR_DMR };
enum AirBurstOrigin : uint8_t { AIR_FROM_SITE = 1, AIR_FROM_MOBILE };  // a burst's syncParameter

constexpr size_t AIR_MOST_CARRIERS = 256, AIR_MOST_CARRIERS_OF_MEMBER = 32;

struct AirMessage {
    Be32 magic = 0x41495231;
    uint8_t version = 1;
    uint8_t type;
    Be16 length;  // of the content
    Be32 sender;
    Be32 sequence;
    Be64 start;  // counts: in step of the sender's clock, behind a hub of the machine's
    Be32 hz;
    Be16 level;  // at every receiver, 0.1 dBm
    Be16 unused;
    union {
        struct {
            uint8_t modulation;  // AIR_SILENCE: the carrier is gone
            uint8_t subAudible;
            uint8_t isSilent;  // no microphone leads there
            uint8_t unused;
            Be32 subAudibleValue;
        } carrier;
        struct {
            uint8_t kind;
            uint8_t unused;
            Be16 ms;
            Be32 code;
        } tone;
        Be16 word;
        struct {
            uint8_t slot;
            uint8_t type;
            uint8_t sync;
            uint8_t syncParameter;
            Be16 colourCode;
            uint8_t content[28];
        } burst;
        struct {
            Be64 until;  // the radio's next step, or how far it may go
        } time;
    };
};
static_assert(offsetof(AirMessage, carrier) == 32 && sizeof(AirMessage) == 66);

// A message of this type with the length that belongs to it.
AirMessage air_Message(AirMessageType type);

// Whether a packet of this size is a message, with all that its type needs and values that exist.
bool air_IsWellFormed(const AirMessage& message, size_t size);
