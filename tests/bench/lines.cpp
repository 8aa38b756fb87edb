// How soon the radio obeys a foot switch, and calls for help.
#include <cmath>

#include "pers/interface/emergencyMessages.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "platform/osTaskHandler.h"
#include "settings/calls.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

namespace {

constinit struct {
    uint64_t endUs;
    TaskMessageHandler pers;
} self{};

void start(const Personality& pages) {
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(3000);
}

void end() {
    if (self.endUs == 0) self.endUs = osClock_Microseconds();
}

double secondsAfter(const char* panelCommand) {
    const uint64_t startUs = osClock_Microseconds();
    panel_Do(panelCommand);
    sim_RunFor(20'000);
    return self.endUs != 0 ? static_cast<double>(self.endUs - startUs) / 1e6 : NAN;
}

double footSwitch() {
    start(pages_Default());
    rfBlock_SetListener([] {
        if (rfBlock_OnAir().keyed) end();
    });
    return 1000 * secondsAfter("line 32 1");
}

double lying() {
    Personality pages = pages_Default();
    pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
    start(pages);
    self.pers = osTask_ExchangeHandler(TASK_ID_PERS, [](const TaskMessageBody& body) {
        if (body.id == EmergencyRequest::ID) end();
        self.pers(body);
    });
    return secondsAfter("tilt 0 0 256");
}

constexpr Figure figures[] = {
    {"foot switch to carrier, radio's time", "ms", AT_MOST, 50, footSwitch},
    {"lying to emergency, radio's time", "s", AT_MOST, 17, lying},
};

}  // namespace

constinit const std::span<const Figure> lineFigures = figures;
