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

void dspChip_PowerOn();
const DspCommand& dspChip_Last(uint16_t id);  // the latest command of this number
bool dspChip_IsRouted(uint8_t sink);          // by the latest list of routes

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
