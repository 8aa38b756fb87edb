#include "hal/dsp/toneGen.h"

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/dsp/toneDurations.h"
#include "platform/sysErr.h"

namespace {

struct SequenceTable {
    Be16 elements[TONE_GEN_MOST_ELEMENTS];
    Be16 durationsMs[TONE_DURATIONS];
    Be16 elementBytes;
    Be16 unused;
};
static_assert(sizeof(SequenceTable) == 84);

struct Instance {
    ToneGenParams params;
    SequenceTable table;
};

constinit struct {
    Instance instances[TONE_GEN_SINGLE];
    bool busy;
    ToneGenInstance selected = TONE_GEN_B;
    uint16_t level;
} self{};

Instance& at(ToneGenInstance instance) {
    if (instance >= TONE_GEN_SINGLE) sysErr_FatalStop(instance);
    return self.instances[instance];
}

bool isReady() { return dspCap_IsActive(DSP_CAP_TONE_GENERATOR); }

void toneGen_ResendValue() {
    if (isReady()) dsp_Cmd20(self.level);
}

uint16_t msOf(ToneGenLength duration, const ToneGenParams& params) {
    switch (duration) {
        case TONE_GEN_TONE:
            return params.toneMs;
        case TONE_GEN_OTHER_TONE:
            return params.otherToneMs;
        case TONE_GEN_FIRST_TONE:
            return params.firstToneFactor * params.toneMs;
        case TONE_GEN_FIRST_OTHER_TONE:
            return params.firstToneFactor * params.otherToneMs;
        case TONE_GEN_PAUSE:
            return params.gapMs;
    }
    sysErr_FatalStop(duration);
}

uint16_t elementWord(uint8_t code, uint8_t tonePlace, uint8_t gapPlace) {
    constexpr uint16_t CODE_BITS = 0x1F, WITH_GAP = 0x1000;
    return (code & CODE_BITS) | tonePlace << 5 | WITH_GAP | gapPlace << 13;
}

bool take(ToneGenInstance instance) {
    if (self.busy || !isReady()) return false;
    self.busy = true;
    self.selected = instance;
    return true;
}

}  // namespace

void toneGen_CheckFreed() {
    self.busy = false;
    self.selected = TONE_GEN_B;
}

bool toneGen_SetValue(uint16_t level) {
    if (self.busy) return false;
    self.level = level;
    dspCap_Register(DSP_CAP_TONE_GENERATOR, toneGen_ResendValue);
    toneGen_ResendValue();
    dsp_Cmd21();
    return true;
}

bool toneGen_SetParams(ToneGenInstance instance, const ToneGenParams& params) {
    at(instance).params = params;
    return toneGen_SetValue(params.level);
}

// There are five durations at most, so each finds a place.
bool toneGen_Compile(ToneGenInstance instance, std::span<const ToneGenElement> elements) {
    if (elements.size() > TONE_GEN_MOST_ELEMENTS) return false;
    if (self.busy && self.selected == instance) return false;
    auto& [params, table] = at(instance);
    table = {};
    ToneDurations durations{table.durationsMs};
    size_t count = 0;
    for (const ToneGenElement& element : elements) {
        if (count == 0 && element.duration == TONE_GEN_PAUSE) continue;
        const uint8_t tonePlace = *durations.placeOf(msOf(element.duration, params));
        const uint8_t gapPlace = *durations.placeOf(params.gapMs);
        table.elements[count++] = elementWord(element.code, tonePlace, gapPlace);
    }
    table.elementBytes = count * sizeof(Be16);
    return true;
}

bool toneGen_Start(ToneGenInstance instance) {
    if (!take(instance)) return false;
    dsp_Cmd23(at(instance).table);
    dsp_Cmd22();
    return true;
}

bool toneGen_PlayCode(uint8_t code, ToneGenInstance instance) {
    if (code >= TONE_GEN_CODES || !take(instance)) return false;
    dsp_Cmd24(code);
    return true;
}

void toneGen_Stop() {
    self.busy = false;
    if (isReady()) dsp_Cmd25();
}

void toneGen_OnDone() {
    self.busy = false;
    if (!isReady()) return;  // the transmission was cut short meanwhile
    dsp_Cmd21();
    audioRoute_RefreshTransmit();
}

bool toneGen_IsBusy() { return self.busy; }
ToneGenInstance toneGen_GetSelected() { return self.selected; }

void toneGen_PeripheralOn() {
    audioRoute_TxSourceC();
    audioRoute_SelectTxSource();
    audioRoute_RefreshTransmit();
}
void toneGen_PeripheralOff() {
    audioRoute_TxSourceCOff();
    audioRoute_TxMonitorOn();
    audioRoute_RefreshTransmit();
}
