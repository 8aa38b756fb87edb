#include "sim/dsp/requests.h"

#include <cstring>
#include <random>

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"

namespace {

constexpr uint32_t ANSWER_MS = 2;
constexpr uint32_t CAPTURE_MS = 100;
constexpr uint16_t RANDOM_DATA = 4;
constexpr char VERSION[26 + 1] = "QDSPIMAGE_1.00.00.0000    ";

void sendEcho(SimEvent*) {
    constexpr size_t WORDS = 9;
    Be16 answer[WORDS];
    for (size_t i = 0; i < WORDS; i++) {
        answer[i] = static_cast<uint16_t>(dspChip_Word(dspChip_Last(DSP_COMMAND_ECHO), 0, i) + 255);
    }
    dspChip_Report(DSP_EVENT_ECHO, answer, sizeof answer);
}

void sendData(SimEvent*) {
    struct {
        Be16 error;
        uint8_t valid;
        uint8_t unused;
        uint8_t data[64];
    } answer{.error = 0, .valid = 1, .unused = 0, .data = {}};
    if (dspChip_Word(dspChip_Last(DSP_COMMAND_DATA_REQUEST), 0) == RANDOM_DATA) {
        std::mt19937_64 noise(simClock_Now());
        for (uint8_t& octet : answer.data) octet = static_cast<uint8_t>(noise());
    }
    dspChip_Report(DSP_EVENT_DATA, &answer, sizeof answer);
}

// Silence at every tap; a stream without one has no data.
void sendCapture(SimEvent* event) {
    constexpr size_t STREAMS = 8;
    constexpr uint16_t NO_TAP = 43;
    Be16 ranges[2 * STREAMS]{};
    for (size_t i = 0; i < STREAMS; i++) {
        if (dspChip_Word(dspChip_Last(DSP_COMMAND_CAPTURE), 1, i) == NO_TAP) ranges[2 * i] = 1;
    }
    dspChip_Report(DSP_EVENT_CAPTURE, ranges, sizeof ranges);
    simClock_At(event, simClock_Now() + osClock_MsToRaw(CAPTURE_MS));
}

constinit struct {
    SimEvent echo = {.run = sendEcho};
    SimEvent data = {.run = sendData};
    SimEvent capture = {.run = sendCapture};
    DspLater sampler;
    DspLater test;
    DspLater privacyKey;
    DspLater privacyStart;
    struct {
        uint16_t algorithm;
        uint16_t keyId;
        bool hasStarted;
    } keys[2];  // of received speech, of the radio's own
} self{};

void after(SimEvent* event, uint32_t ms) {
    simClock_At(event, simClock_Now() + osClock_MsToRaw(ms));
}

}  // namespace

void requests_Echo(DspCommand&) { after(&self.echo, ANSWER_MS); }
void requests_Data(DspCommand&) { after(&self.data, ANSWER_MS); }

void requests_Capture(DspCommand& command) {
    if (dspChip_Word(command, 0) != 0) {
        after(&self.capture, CAPTURE_MS);
    } else {
        simClock_Cancel(&self.capture);
    }
}

void requests_Sampler(DspCommand&) {
    dspChip_ReportLater(&self.sampler, ANSWER_MS, DSP_EVENT_SAMPLER_MAY_START, {0});
}
void requests_Test(DspCommand&) { dspChip_ReportLater(&self.test, ANSWER_MS, DSP_EVENT_TEST, {0}); }
void requests_PrivacyKey(DspCommand& command) {
    self.keys[dspChip_Word(command, 0) & 1] = {dspChip_Word(command, 0, 1),
                                               dspChip_Word(command, 0, 2)};
    dspChip_ReportLater(&self.privacyKey, ANSWER_MS, DSP_EVENT_PRIVACY_KEY_TAKEN, {1, 0});
}
void requests_PrivacyStart(DspCommand& command) {
    self.keys[dspChip_Word(command, 0) & 1].hasStarted = true;
    dspChip_ReportLater(&self.privacyStart, ANSWER_MS, DSP_EVENT_PRIVACY_START_TAKEN, {1, 0});
}

void requests_EndPrivacy(DspCommand&) { self.keys[0] = self.keys[1] = {}; }
void requests_EndPrivacySide(DspCommand& command) { self.keys[dspChip_Word(command, 0) & 1] = {}; }
bool requests_HasReceiveKey(uint16_t algorithm, uint16_t keyId) {
    const auto& key = self.keys[0];
    return key.hasStarted && key.algorithm == algorithm && key.keyId == keyId;
}

void requests_Load(DspCommand& command) {
    for (size_t i : {0, 1, 3}) dspChip_SetWord(command, i, 100);
}
void requests_FreeStack(DspCommand& command) {
    dspChip_SetWord(command, 0, 2560);
    dspChip_SetWord(command, 1, 1536);
}
void requests_Version(DspCommand& command) {
    if (command.count == 0 || command.parameters[0].length > sizeof VERSION) return;
    memcpy(command.message + command.parameters[0].place, VERSION, command.parameters[0].length);
}
