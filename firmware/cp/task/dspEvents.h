// What the DSP tells the CP task, and three small services that wait for such an event. In the CP
// task.
#pragma once
#include "cp/task/cpTask.h"
#include "hal/dsp/dsp.h"

// A row for dsp_AddEvents: runs function(record) in the CP task. An event that has been on its way
// while the radio stopped, or that means nothing in the present state, is dropped there.
enum DspEventGate : uint8_t {
    DSP_EVENT_ALWAYS,
    DSP_EVENT_IN_SERVICE,  // conventional or trunked
    DSP_EVENT_CONVENTIONAL,
};
bool cp_PassesDspEvent(DspEventGate gate);
template <DspEventGate Gate, auto Function>
void cp_RunDspEvent(const decltype(dsp_EventRecordOf(+Function))& record) {
    if (cp_PassesDspEvent(Gate)) Function(record);
}
template <uint8_t Event, DspEventGate Gate, auto Function>
constexpr DspEventRow cp_OnDspEvent =
    dsp_EventFor<Event, TASK_ID_CP, cp_RunDspEvent<Gate, Function>>;

void cp_AddDspEvents();

struct DspRequest {  // for data of the DSP; a count of 0 asks for nothing
    Be16 what;
    uint8_t count;
    uint8_t unused;
};
using DspDataCallback = void (*)(const uint8_t (&data)[64]);
void cp_RequestDspData(const DspRequest& request, DspDataCallback callback);  // one at a time

constexpr size_t DSP_VERSION_LENGTH = 26;
void cp_ReadDspVersion(char (&text)[DSP_VERSION_LENGTH + 1]);
