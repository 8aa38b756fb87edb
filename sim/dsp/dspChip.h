// The DSP as the radio sees it: it answers commands, keeps what it is told and reports events. What
// it does with the larger part of them stands beside this file.
#pragma once
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>

#include "platform/BaseLibrary/bigEndian.h"
#include "sim/cpu/clock.h"

constexpr size_t DSP_COMMANDS = 146;

// Commands whose latest parameters the simulated hardware looks up, and all events.
enum DspCommandId : uint16_t {
    DSP_COMMAND_TX_DEVIATION = 9,
    DSP_COMMAND_WHAT_TO_PLAY = 11,
    DSP_COMMAND_MODEM_RECEPTION = 14,
    DSP_COMMAND_MODEM_TRANSMISSION = 15,
    DSP_COMMAND_TONE_SEQUENCE = 23,
    DSP_COMMAND_ROUTES = 26,
    DSP_COMMAND_LEVEL_DETECTORS = 46,
    DSP_COMMAND_TONE_DECODER = 47,
    DSP_COMMAND_TONE_ENCODER = 48,
    DSP_COMMAND_CODE_DECODER = 49,
    DSP_COMMAND_CODE_ENCODER = 50,
    DSP_COMMAND_SELCALL_SEQUENCE = 64,
    DSP_COMMAND_BURST_ENCODER = 68,
    DSP_COMMAND_BURST_DECODER = 69,
    DSP_COMMAND_SQUELCH_THRESHOLDS = 74,
    DSP_COMMAND_CAPTURE = 92,
    DSP_COMMAND_ECHO = 93,
    DSP_COMMAND_DATA_REQUEST = 97,
    DSP_COMMAND_DMR_START_SLOT = 101,
    DSP_COMMAND_SPEECH_LEVELS = 118,
    DSP_COMMAND_VOLUME = 119,
    DSP_COMMAND_OUTPUT = 121,
};
enum DspEventId : uint8_t {
    DSP_EVENT_FIRST_LEVEL = 1,
    DSP_EVENT_LEVEL_ABOVE,
    DSP_EVENT_LEVEL_BELOW,
    DSP_EVENT_LEVEL,
    DSP_EVENT_SQUELCH,
    DSP_EVENT_TONE_HEARD,
    DSP_EVENT_CODE_HEARD,
    DSP_EVENT_TONE_ENCODER_ENDED,
    DSP_EVENT_CODE_ENCODER_ENDED,
    DSP_EVENT_SELCALL_TONE,
    DSP_EVENT_SELCALL_SILENCE,
    DSP_EVENT_SELCALL_SENT,
    DSP_EVENT_TONE_PLAYED,
    DSP_EVENT_SLOT_PLAYED,
    DSP_EVENT_MODEM_WANTS_WORDS,
    DSP_EVENT_MODEM_HAS_SENT,
    DSP_EVENT_SPEECH_BEGINS = 18,
    DSP_EVENT_SPEECH_ENDS,
    DSP_EVENT_SEQUENCE_SENT,
    DSP_EVENT_SEQUENCE_TONE,
    DSP_EVENT_SEQUENCE_GAP = 51,
    DSP_EVENT_BURST_TONE,
    DSP_EVENT_BURST_SILENCE,
    DSP_EVENT_SAMPLER_MAY_START = 57,
    DSP_EVENT_DMR_CLOSED = 59,
    DSP_EVENT_DMR_SYNC,
    DSP_EVENT_DMR_TRANSMISSION_OVER,
    DSP_EVENT_DMR_VOICE_STARTED,
    DSP_EVENT_DMR_VOICE_STOPPED,
    DSP_EVENT_DMR_BURST_SENT,
    DSP_EVENT_DMR_SUPERFRAME,
    DSP_EVENT_DMR_BURST_HEARD,
    DSP_EVENT_DMR_EMBEDDED_LC,
    DSP_EVENT_DMR_REVERSE_CHANNEL,
    DSP_EVENT_DMR_SHORT_LC,
    DSP_EVENT_DMR_SIGNAL,
    DSP_EVENT_DMR_FRAME,
    DSP_EVENT_MODEM_WORD = 74,
    DSP_EVENT_ECHO = 76,
    DSP_EVENT_VOICE_SLOT = 81,
    DSP_EVENT_VOICE_SLOT_DATA,
    DSP_EVENT_TEST = 86,
    DSP_EVENT_PRIVACY_KEY_TAKEN,
    DSP_EVENT_PRIVACY_START_TAKEN,
    DSP_EVENT_SPEECH_NEEDS_KEY,
    DSP_EVENT_SPEECH_OVER,
    DSP_EVENT_DATA = 93,
    DSP_EVENT_CAPTURE = 96,
};

struct DspCommand {
    struct Parameter {
        uint16_t place;  // in the message
        uint16_t length;
        bool output;  // goes back with the answer, as the handler leaves it
    };
    uint16_t id;
    uint16_t replyLength;
    uint16_t reply;
    size_t count;
    Parameter parameters[8];
    uint8_t message[128];
};
const uint8_t* dspChip_Bytes(const DspCommand& command, size_t parameter);
// 0 where there is none.
uint16_t dspChip_Word(const DspCommand& command, size_t parameter, size_t word = 0);
void dspChip_SetWord(DspCommand& command, size_t parameter, uint16_t value);

// Sinks through which the audio of each has to pass.
constexpr uint8_t DSP_SINK_OF_RECEIVER = 23, DSP_SINK_OF_MICROPHONE = 31;

void dspChip_PowerOn();
const DspCommand& dspChip_Last(uint16_t id);  // the latest command of this number
std::string dspChip_Routes();                 // the latest list of routes, in numbers
bool dspChip_IsRouted(uint8_t sink);          // by that list

void dspChip_Report(uint8_t event, const void* payload, size_t length);
template <class... Words>
void dspChip_ReportWords(uint8_t event, Words... words) {
    const Be16 payload[] = {static_cast<uint16_t>(words)...};
    dspChip_Report(event, payload, sizeof payload);
}

// An event that is due later. The record is the caller's; to report it again moves it.
struct DspLater : SimEvent {
    uint8_t event;
    size_t words;
    Be16 payload[2];
};
void dspChip_ReportLater(DspLater* later, uint32_t ms, uint8_t event,
                         std::initializer_list<uint16_t> words);

// All that passes, a line each, from now on: "47: 0375 0000 0000", "answer: 0001", "event 5: 0001".
// Null ends it.
void dspChip_Watch(std::string* lines);
