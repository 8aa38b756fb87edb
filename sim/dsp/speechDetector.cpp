#include "sim/dsp/speechDetector.h"

#include "sim/dsp/dspChip.h"

namespace {

constexpr uint32_t BEGINS_MS = 20, ENDS_MS = 200;  // a pause between two words ends nothing

constinit struct {
    bool speaks;
    bool runs;  // from its first start on: one command starts and stops it
    DspLater report;
} self{};

void reportSoon() {
    const uint16_t level = dspChip_Word(dspChip_Last(DSP_COMMAND_SPEECH_LEVELS), 0, 1);
    dspChip_ReportLater(&self.report, self.speaks ? BEGINS_MS : ENDS_MS,
                        self.speaks ? DSP_EVENT_SPEECH_BEGINS : DSP_EVENT_SPEECH_ENDS, {level});
}

}  // namespace

void speechDetector_Speak(bool speaks) {
    if (self.speaks == speaks) return;
    self.speaks = speaks;
    if (self.runs) reportSoon();
}

void speechDetector_Restart(DspCommand&) {
    self.runs = true;
    if (self.speaks) reportSoon();
}
