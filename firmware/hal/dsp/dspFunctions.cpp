#include "hal/dsp/dspFunctions.h"

#include "platform/BaseLibrary/tables.h"
#include "platform/sysErr.h"

namespace {

constexpr unsigned BOUNDS_TRAP = 5;

enum Direction : uint8_t { RECEIVE, TRANSMIT };
struct CapabilityRow {
    DspCapability capability;
    Direction direction;
    bool configurable;
};
constexpr CapabilityRow rows[] = {
    {DSP_CAP_TONE_DECODER, RECEIVE, true},       {DSP_CAP_TONE_ENCODER, TRANSMIT, true},
    {DSP_CAP_CODE_DECODER, RECEIVE, true},       {DSP_CAP_CODE_ENCODER, TRANSMIT, true},
    {DSP_CAP_MODEM_RECEIVER, RECEIVE, true},     {DSP_CAP_MODEM_TRANSMITTER, TRANSMIT, true},
    {DSP_CAP_SELCALL_DECODER, RECEIVE, true},    {DSP_CAP_SELCALL_ENCODER, TRANSMIT, true},
    {DSP_CAP_TONE_GENERATOR, TRANSMIT, true},    {DSP_CAP_TONE_SEQUENCE_DECODER, RECEIVE, true},
    {DSP_CAP_TONE_BURST_DECODER, RECEIVE, true}, {DSP_CAP_TONE_BURST_ENCODER, TRANSMIT, false},
};
static_assert(table_IsIndexedBy(&CapabilityRow::capability, rows));
static_assert(sizeof rows / sizeof *rows == DSP_CAP_COUNT);

struct Capability {
    void (*configure)();
    bool enabled;
    bool active;
};

constinit struct { Capability capabilities[DSP_CAP_COUNT]; } self{};

Capability& at(DspCapability capability) {
    if (capability >= DSP_CAP_COUNT) sysErr_Trap(BOUNDS_TRAP);
    return self.capabilities[capability];
}

void activate(const CapabilityRow& row) {
    Capability& capability = at(row.capability);
    if (!capability.enabled) return;
    capability.active = true;
    if (row.configurable && capability.configure != nullptr) capability.configure();
}

void activateDirection(Direction direction) {
    for (Capability& capability : self.capabilities) capability.active = false;
    for (const CapabilityRow& row : rows) {
        if (row.direction == direction) activate(row);
    }
}

}  // namespace

void dspCap_Register(DspCapability capability, void (*configure)()) {
    at(capability).configure = configure;
}

void dspCap_Enable(DspCapability capability) { at(capability).enabled = true; }
void dspCap_Disable(DspCapability capability) {
    at(capability).enabled = at(capability).active = false;
}
bool dspCap_IsActive(DspCapability capability) {
    return at(capability).active || !rows[capability].configurable;
}
void dspCap_ClearAll() {
    for (Capability& capability : self.capabilities) capability.enabled = capability.active = false;
}

void dspCap_ActivateReceive() { activateDirection(RECEIVE); }
void dspCap_ActivateTransmit() { activateDirection(TRANSMIT); }

void dspCap_RefreshSystemFeature() {
    at(DSP_CAP_TONE_GENERATOR).active = false;
    activate(rows[DSP_CAP_TONE_GENERATOR]);
}
