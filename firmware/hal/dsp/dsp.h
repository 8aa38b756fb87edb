// The link to the DSP: commands, which wait for their answer, and events for whoever asked for
// them. Everything on the link is big-endian; records are made of Be16, Be32 and bytes.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>

#include "platform/osMsg.h"

void dsp_LinkInit();
void dsp_LinkDown();

constexpr size_t DSP_LONGEST_MESSAGE = 128;
constexpr size_t DSP_MOST_PARAMETERS = 8;

struct DspParameter {
    enum Kind : uint8_t { IN_16, OUT_16, IN_BYTES, OUT_BYTES };
    Kind kind;
    uint16_t length;
    uint16_t value;  // of IN_16
    union {
        const void* source;  // of IN_BYTES
        void* destination;   // of OUT_BYTES
        uint16_t* variable;  // of OUT_16, in the processor's own order
    };
};
inline DspParameter dsp_In16(uint16_t value) {
    return {.kind = DspParameter::IN_16, .length = 2, .value = value, .source = nullptr};
}
// What an output holds before is sent too.
inline DspParameter dsp_Out16(uint16_t* variable) {
    return {.kind = DspParameter::OUT_16, .length = 2, .value = 0, .variable = variable};
}
inline DspParameter dsp_InBytes(const void* source, uint16_t length) {
    return {.kind = DspParameter::IN_BYTES, .length = length, .value = 0, .source = source};
}
inline DspParameter dsp_OutBytes(void* destination, uint16_t length) {
    return {
        .kind = DspParameter::OUT_BYTES, .length = length, .value = 0, .destination = destination};
}

// Waits for the answer when a reply or an output is wanted; a DSP that gives none stops the radio.
// False: the link is down. For tasks only; callers use the wrappers of dspCommands.h.
[[nodiscard]] bool dsp_Command(uint16_t command, std::initializer_list<DspParameter> parameters,
                               uint16_t* reply = nullptr);

// A handler gets the payload, followed by zeros up to DSP_LONGEST_EVENT. It runs with the scheduler
// locked: it only hands over to a task, which dsp_EventFor does.
constexpr size_t DSP_LONGEST_EVENT = 132;
using DspEventHandler = void (*)(const uint8_t* payload);

struct DspEventRow {
    uint8_t event;  // 0 to 96
    DspEventHandler handler;
};

template <class Record>
Record dsp_EventRecordOf(void (*)(const Record&));

// A row that runs function(record) in the task, the record being the payload's first bytes.
template <uint8_t Event, TaskId Task, auto Function>
constexpr DspEventRow dsp_EventFor = {
    Event, [](const uint8_t* payload) {
        using Record = decltype(dsp_EventRecordOf(+Function));
        static_assert(alignof(Record) == 1 && sizeof(Record) <= DSP_LONGEST_EVENT);
        Record record;
        memcpy(&record, payload, sizeof record);
        osMsg_Call<Function>(Task, record);
    }};

// Each subsystem adds its rows at its start. An event without a row is accepted and ignored.
void dsp_AddEvents(const DspEventRow* rows, size_t count);
template <size_t Count>
void dsp_AddEvents(const DspEventRow (&rows)[Count]) {
    dsp_AddEvents(rows, Count);
}
