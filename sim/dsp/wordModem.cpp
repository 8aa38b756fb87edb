#include "sim/dsp/wordModem.h"

#include <utility>

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"

namespace {

constexpr size_t MOST_WORDS = 64;
constexpr size_t FEW_WORDS = 4;
constexpr uint32_t BITS_PER_SECOND = 1200;
constexpr uint16_t DIFFERENTIAL_SYNC = 0x99A7;  // what follows it is sent as changes
constexpr RawTime WORD = 16 * osClock_MsToRaw(1000) / BITS_PER_SECOND;
constexpr uint16_t NOISE = 0x5555;
constexpr uint8_t SINK_RECEIVER = 19;

void continueSending(SimEvent*);

constinit struct {
    bool found;       // the sync word: all that follows is reported
    RawTime heardAt;  // the latest word
    bool differential;
    uint16_t lastBit;

    uint16_t words[MOST_WORDS];  // wait to be sent
    size_t count;
    uint16_t firstBits;  // of the very first word
    uint16_t current;
    bool sends;
    bool hasSent;
    bool mayAsk;  // once a command
    SimEvent step = {.run = continueSending};
} self{};

// --- Reception

bool isSync(uint16_t word) {
    const DspCommand& setUp = dspChip_Last(DSP_COMMAND_MODEM_RECEPTION);
    return dspChip_Word(setUp, 0, 1) != 0 &&
           (word == dspChip_Word(setUp, 0, 2) || word == dspChip_Word(setUp, 0, 3));
}

// A bit that is 1 repeats the one before it.
uint16_t undoChanges(uint16_t word) {
    uint16_t plain = 0;
    for (int bit = 15; bit >= 0; bit--) {
        if (!(word >> bit & 1)) self.lastBit ^= 1;
        plain = static_cast<uint16_t>(plain << 1 | self.lastBit);
    }
    return plain;
}

void report(uint16_t word) {
    if (dspChip_Word(dspChip_Last(DSP_COMMAND_MODEM_RECEPTION), 0, 8) != 0) {
        dspChip_ReportWords(DSP_EVENT_MODEM_WORD, 4, word, ear_Connected().listen().level);
    } else {
        dspChip_ReportWords(DSP_EVENT_MODEM_WORD, 2, word);
    }
}

// A modem in step goes on and makes words of noise, too. One is enough for a radio to notice.
bool hasBeenNoise() {
    const RawTime before = std::exchange(self.heardAt, simClock_Now());
    return !simClock_IsReal() && self.heardAt - before > 2 * WORD;
}

// --- Transmission

void append(uint16_t word) {
    if (self.count < MOST_WORDS) self.words[self.count++] = word;
}

void sendNext() {
    self.current = self.words[0];
    for (size_t i = 1; i < self.count; i++) self.words[i - 1] = self.words[i];
    self.count--;
    const uint16_t bits = self.hasSent ? 16 : self.firstBits;
    self.sends = self.hasSent = true;
    simClock_At(&self.step, simClock_Now() + bits * osClock_MsToRaw(1000) / BITS_PER_SECOND);
}

void continueSending(SimEvent*) {
    if (!mouth_Connected().isKeyed()) {
        simClock_At(&self.step, simClock_Now() + osClock_MsToRaw(1));
        return;
    }
    if (self.sends) mouth_Connected().word(self.current);
    self.sends = false;
    if (self.count != 0) {
        sendNext();
    } else if (self.hasSent) {
        dspChip_ReportWords(DSP_EVENT_MODEM_HAS_SENT, 0);
        return;
    }
    if (self.count < FEW_WORDS && self.mayAsk) {
        self.mayAsk = false;
        dspChip_ReportWords(DSP_EVENT_MODEM_WANTS_WORDS, 0);
    }
}

void begin() {
    if (!self.step.waits) simClock_At(&self.step, simClock_Now());
}

}  // namespace

void wordModem_Hear(uint16_t word) {
    const bool isBehindNoise = hasBeenNoise();
    if (!dspChip_IsRouted(SINK_RECEIVER)) {
        self.found = false;
        return;
    }
    const bool isFirst = !self.found;
    if (isFirst && !isSync(word)) return;
    self.found = true;
    if (!isFirst && isBehindNoise) report(NOISE);
    if (isFirst) {
        self.differential = word == DIFFERENTIAL_SYNC;
        self.lastBit = 1;
    } else if (self.differential) {
        word = undoChanges(word);
    }
    report(word);
}

void wordModem_Search(DspCommand&) { self.found = false; }

void wordModem_StartOrEnd(DspCommand& command) {
    simClock_Cancel(&self.step);
    self.count = 0;
    self.sends = self.hasSent = false;
    if (dspChip_Word(command, 0) == 0) return;
    const DspCommand& setUp = dspChip_Last(DSP_COMMAND_MODEM_TRANSMISSION);
    const uint16_t count = dspChip_Word(setUp, 0, 2);
    for (uint16_t i = 0; i < count; i++) append(dspChip_Word(setUp, 0, 3 + i));
    self.firstBits = dspChip_Word(setUp, 0, 7);
    self.mayAsk = true;
    begin();
}

void wordModem_TakeWords(DspCommand& command) {
    const uint16_t count = dspChip_Word(command, 1);
    for (uint16_t i = 0; i < count; i++) append(dspChip_Word(command, 0, i));
    self.mayAsk = true;
    begin();
}
