#include "sim/dsp/dspMailbox.h"

#include <algorithm>
#include <cstring>

#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/kernel.h"
#include "sim/board/pins.h"
#include "sim/board/registers.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"

namespace {

enum : uint32_t { DATA = 0x800000E0, CONTROL = 0x800000E4 };
enum : uint32_t { STATUS_IDLE = 0, STATUS_WORDS_WAIT = 2, STATUS_READY = 4 };
enum : uint32_t { CONTROL_RESET_LAST = 1, CONTROL_WRITTEN = 2, CONTROL_RESET = 4, CONTROL_RUN = 8 };

constexpr RawTime FRAME_GAP = 10;  // from the last word of a frame that is read to the next one
constexpr size_t FRAME_WORDS = 8;
constexpr size_t FRAME_DATA = 30;
constexpr size_t LINE_FRAMES = 1024;
enum : uint8_t { KIND_NEXT = 3, KIND_BITS = 0x0F, KIND_LAST = 0x80 };

struct Frame {
    uint8_t count;
    uint8_t kind;
    uint8_t data[FRAME_DATA];
};
static_assert(sizeof(Frame) == FRAME_WORDS * sizeof(Be32));

enum Phase : uint8_t {
    PHASE_LOAD,       // the program comes in; nobody looks at it
    PHASE_HANDSHAKE,  // what comes in goes out again
    PHASE_RUN,
};

struct Port {  // one direction
    Be32 words[FRAME_WORDS];
    size_t count;
};

void showNext(SimEvent*);

constinit struct {
    void (*receive)(const uint8_t* message, size_t length);
    Phase phase;
    Port in;
    Port out;  // its count: words that are still to be read
    uint8_t message[DSP_MESSAGE_BYTES];
    size_t messageLength;
    Frame line[LINE_FRAMES];  // waits for the processor
    size_t first;
    size_t waiting;
    SimEvent next = {.run = showNext};
} self{};

void reset() {
    self.in = self.out = {};
    self.messageLength = self.waiting = 0;
    simClock_Cancel(&self.next);
}

void showNext(SimEvent*) {
    memcpy(self.out.words, &self.line[self.first], sizeof self.out.words);
    self.out.count = FRAME_WORDS;
    self.first = (self.first + 1) % LINE_FRAMES;
    self.waiting--;
    simInterrupt_Raise(VECTOR_DSP);
}

void showSoon() {
    if (self.waiting != 0 && self.out.count == 0 && !self.next.waits) {
        simClock_At(&self.next, simClock_Now() + FRAME_GAP);
    }
}

void takeFrame() {
    Frame frame;
    memcpy(&frame, self.in.words, sizeof frame);
    self.in.count = 0;
    if ((frame.kind & KIND_BITS) == 0) self.messageLength = 0;
    const size_t count =
        std::min({size_t{frame.count}, FRAME_DATA, sizeof self.message - self.messageLength});
    memcpy(self.message + self.messageLength, frame.data, count);
    self.messageLength += count;
    if (frame.kind & KIND_LAST) self.receive(self.message, self.messageLength);
}

uint32_t read(uint32_t address) {
    if (address == CONTROL)
        return STATUS_READY | (self.out.count != 0 ? STATUS_WORDS_WAIT : STATUS_IDLE);
    if (self.out.count == 0) return 0;
    const uint32_t word = self.out.words[FRAME_WORDS - self.out.count--];
    showSoon();
    return word;
}

void writeControl(uint32_t value) {
    switch (value) {
        case CONTROL_RESET_LAST:
            reset();
            break;
        case CONTROL_RESET:
            reset();
            if (self.phase == PHASE_LOAD) self.phase = PHASE_HANDSHAKE;
            break;
        case CONTROL_WRITTEN:
            if (self.phase == PHASE_HANDSHAKE) {
                self.out = self.in;
            } else if (self.phase == PHASE_RUN) {
                takeFrame();
            }
            break;
        case CONTROL_RUN:
            reset();
            self.phase = PHASE_RUN;
            break;
    }
}

void write(uint32_t address, uint32_t value) {
    if (address == CONTROL) {
        writeControl(value);
    } else if (self.phase != PHASE_LOAD && self.in.count < FRAME_WORDS) {
        self.in.words[self.in.count++] = value;
    }
}

void onControlPort(uint32_t before, uint32_t now) {
    if (!(before & ~now & CONTROL_PORT_DSP_RUN)) return;
    reset();
    self.phase = PHASE_LOAD;
}

constinit RegisterRange range{DATA, CONTROL, read, write};

}  // namespace

void dspMailbox_PowerOn(void (*receive)(const uint8_t*, size_t)) {
    self.receive = receive;
    registers_Attach(&range);
    pins_WatchControlPort(onControlPort);
}

void dspMailbox_Send(const uint8_t* message, size_t length) {
    const size_t frames = length == 0 ? 1 : (length + FRAME_DATA - 1) / FRAME_DATA;
    if (self.phase != PHASE_RUN || self.waiting + frames > LINE_FRAMES) return;
    for (size_t i = 0; i < frames; i++) {
        Frame& frame = self.line[(self.first + self.waiting++) % LINE_FRAMES];
        frame.count = static_cast<uint8_t>(std::min(length, FRAME_DATA));
        frame.kind =
            static_cast<uint8_t>((i == 0 ? 0 : KIND_NEXT) | (i == frames - 1 ? KIND_LAST : 0));
        memcpy(frame.data, message, frame.count);
        message += frame.count;
        length -= frame.count;
    }
    showSoon();
}

bool dspMailbox_IsEmpty() { return self.waiting == 0 && self.out.count == 0; }
