#include "sim/air/rfPage.h"

#include <cstdio>

#include "rf/transmitter/txObject.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"

namespace {

const char* nameOf(uint32_t state) {
    constexpr const char* names[] = {"?", "off", "on", "ready", "refused"};
    return names[state < 5 ? state : 0];
}

std::string frequency(uint32_t hz) {
    char text[32] = "no frequency";
    if (hz != 0) snprintf(text, sizeof text, "%.4f MHz", hz / 1e6);
    return text;
}

}  // namespace

std::string rfPage_Text() {
    const RfOnAir now = rfBlock_OnAir();
    const RfStates states = rfBlock_States();
    const Heard heard = ear_Connected().listen();
    const DspCommand& squelch = dspChip_Last(DSP_COMMAND_SQUELCH_THRESHOLDS);
    char text[512];
    snprintf(text, sizeof text,
             "receiver     %s, %s, %.1f dBm, %s\n"
             "transmitter  %s, %s, %.1f W: row %u, level %u, ramp in bank %u\n"
             "squelch      opens below %u, closes above %u\n%s",
             nameOf(states.receiver), frequency(now.receiveHz).c_str(), heard.level / 10.0,
             heard.speech ? "a carrier" : "noise", nameOf(states.transmitter),
             frequency(now.transmitHz).c_str(), now.powerMw / 1000.0,
             txProfile_GetPowerRow(nullptr), states.powerTarget, states.rampBank,
             dspChip_Word(squelch, 0, 1), dspChip_Word(squelch, 0, 2),
             now.dspSwitches ? "The DSP switches both.\n" : "");
    return text;
}
