#include "sim/dsp/earAndMouth.h"

namespace {

constinit struct {
    Ear ear = {.listen = [] { return Heard{}; }};
    Mouth mouth = {
        .isKeyed = [] { return true; },
        .routesChanged = [] {},
        .subAudible = [](SubAudible, uint32_t) {},
        .tone = [](ToneKind, uint16_t, uint32_t) {},
        .word = [](uint16_t) {},
        .burst = [](const AirBurst&) {},
    };
} self{};

}  // namespace

void ear_Connect(const Ear& ear) { self.ear = ear; }
void mouth_Connect(const Mouth& mouth) { self.mouth = mouth; }
const Ear& ear_Connected() { return self.ear; }
const Mouth& mouth_Connected() { return self.mouth; }
