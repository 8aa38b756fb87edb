#include "hal/dsp/dsp.h"

#include <algorithm>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/crashDump.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"
#include "platform/sysErr.h"

namespace {

enum : uint32_t { MAILBOX_DATA = 0x800000E0, MAILBOX_CONTROL = 0x800000E4 };
enum : uint32_t {  // read from the control register
    STATUS_NO_FRAME = 1,
    STATUS_FRAME_WAITS = 2,
    STATUS_ROOM = 4,
};
enum : uint32_t {  // written to it
    CONTROL_RESET_LAST = 1,
    CONTROL_FRAME_WRITTEN = 2,
    CONTROL_RESET_FIRST = 4,
};
constexpr unsigned MOST_STATUS_READS = 1001;

constexpr KernelTick REPLY_TICKS = 5;
constexpr size_t RING_FRAMES = 8;
constexpr uint32_t MOST_INTERRUPTS_UNSERVED = 251;

enum MessageType : uint16_t { MESSAGE_COMMAND, MESSAGE_REPLY, MESSAGE_EVENT = 3 };
enum FrameKind : uint8_t { FRAME_FIRST = 0, FRAME_NEXT = 3, FRAME_KIND_BITS = 0x0F };
constexpr uint8_t FRAME_IS_LAST = 0x80;

struct Frame {
    uint8_t count;
    uint8_t kind;
    uint8_t data[30];
};
constexpr size_t FRAME_WORDS = sizeof(Frame) / sizeof(Be32);
static_assert(sizeof(Frame) == 32);

struct CommandHeader {
    Be16 type;
    Be16 command;
    Be16 replyLength;
    Be16 parameterCount;
};

struct EventHeader {
    Be16 type;
    Be16 unused;
    Be16 event;
    Be16 length;
};
constexpr size_t EVENT_COUNT = 97;
constexpr size_t LONGEST_PAYLOAD = DSP_LONGEST_MESSAGE - sizeof(EventHeader);

struct ReceivedFrame {
    Frame frame;
    bool afterLoss;  // there was no room for at least one frame before it
};

enum Assembly : uint8_t { ASSEMBLY_NEVER_USED, ASSEMBLY_IDLE, ASSEMBLY_COLLECTING };

constinit struct {
    bool up;
    KernelInterrupt interrupt;
    uint32_t interruptsUnserved;
    ReceivedFrame ring[RING_FRAMES];
    size_t ringWrite;  // the interrupt's
    size_t ringRead;   // the deferred part's

    Assembly assembly;
    uint8_t message[DSP_LONGEST_MESSAGE];
    size_t messageLength;
    uint32_t badMessages;

    KernelMutex command;  // held from the command to the end of its answer
    uint32_t currentId;   // these two stand in the crash record
    uint32_t previousId;
    KernelSemaphore replied;
    uint8_t reply[DSP_LONGEST_MESSAGE];
    size_t replyLength;  // 0: none

    DspEventHandler handlers[EVENT_COUNT];
} self{};

constexpr size_t even(size_t length) { return (length + 1) & ~size_t{1}; }

// --- Frames to the DSP

bool writeFrame(const Frame& frame) {
    const InterruptLock lock;
    unsigned reads = 0;
    while (!(hw_Read32(MAILBOX_CONTROL) & STATUS_ROOM)) {
        if (++reads == MOST_STATUS_READS) return false;
    }
    Be32 words[FRAME_WORDS];
    memcpy(words, &frame, sizeof words);
    for (const Be32& word : words) hw_Write32(MAILBOX_DATA, word);
    hw_Write32(MAILBOX_CONTROL, CONTROL_FRAME_WRITTEN);
    return true;
}

bool sendMessage(const uint8_t* message, size_t length) {
    Frame frame{.kind = FRAME_FIRST};
    do {
        frame.count = static_cast<uint8_t>(std::min(length, sizeof frame.data));
        memcpy(frame.data, message, frame.count);
        message += frame.count;
        length -= frame.count;
        if (length == 0) frame.kind |= FRAME_IS_LAST;
        if (!writeFrame(frame)) return false;
        frame.kind = FRAME_NEXT;
    } while (length != 0);
    return true;
}

// --- Commands

// A message under construction or in hand. Each field starts at an even place.
struct Fields {
    uint8_t* bytes;
    size_t length;  // of the whole
    size_t place;
};

void put(Fields& fields, const void* source, size_t length) {
    if (fields.place + even(length) > fields.length) {
        sysErr_FatalStop(self.currentId, DSP_LONGEST_MESSAGE);
    }
    memcpy(fields.bytes + fields.place, source, length);
    fields.place += even(length);
}

void put(Fields& fields, uint16_t value) {
    const Be16 stored = value;
    put(fields, &stored, sizeof stored);
}

// What a short answer doesn't reach keeps its value.
void get(Fields& fields, void* destination, size_t length) {
    if (fields.place < fields.length) {
        memcpy(destination, fields.bytes + fields.place,
               std::min(length, fields.length - fields.place));
    }
    fields.place += even(length);
}

void get(Fields& fields, uint16_t* value) {
    Be16 stored = *value;
    get(fields, &stored, sizeof stored);
    *value = stored;
}

bool isOutput(const DspParameter& parameter) {
    return parameter.kind == DspParameter::OUT_16 || parameter.kind == DspParameter::OUT_BYTES;
}

void putParameter(Fields& fields, const DspParameter& parameter) {
    put(fields, parameter.length);
    switch (parameter.kind) {
        case DspParameter::IN_16:
            put(fields, parameter.value);
            break;
        case DspParameter::OUT_16:
            put(fields, *parameter.variable);
            break;
        case DspParameter::IN_BYTES:
        case DspParameter::OUT_BYTES:
            put(fields, parameter.source, parameter.length);
            break;
    }
    put(fields, isOutput(parameter));
}

void getOutput(Fields& fields, const DspParameter& parameter) {
    if (parameter.kind == DspParameter::OUT_16) {
        get(fields, parameter.variable);
    } else {
        get(fields, parameter.destination, parameter.length);
    }
}

// An answer that nobody waited for would be taken for the next command's.
void forgetReplies() {
    const SchedulerLock lock;
    while (cyg_semaphore_peek(&self.replied) != 0) cyg_semaphore_wait(&self.replied);
    self.replyLength = 0;
}

void awaitReply() {
    const bool inTime = cyg_semaphore_timed_wait(&self.replied, cyg_current_time() + REPLY_TICKS);
    if (!inTime) sysErr_FatalStop(self.currentId, self.previousId);
}

// --- Messages from the DSP

// Events 74 and 82 begin with the number of bytes that follow, 75 with that of bytes, 78 with a
// value and the number of words; all others are whole words.
bool isWellFormed(unsigned event, const uint8_t* payload, size_t length) {
    Be16 words[2];
    memcpy(words, payload, sizeof words);
    switch (event) {
        case 74:
        case 82:
            return words[0] % 2 == 0 && sizeof words[0] + words[0] <= length;
        case 75:
            return sizeof words[0] + words[0] <= length;
        case 78:
            return words[1] <= 20 && sizeof words + 2 * words[1] <= length;
    }
    return length % 2 == 0;
}

void onEvent(const uint8_t* message, size_t length) {
    EventHeader header;
    if (length < sizeof header) {
        self.badMessages++;
        return;
    }
    memcpy(&header, message, sizeof header);
    if (header.event >= EVENT_COUNT) {
        sysErr_Record(586, header.event, EVENT_COUNT);
        return;
    }
    if (header.length > LONGEST_PAYLOAD) {
        sysErr_Record(587, header.event, header.length);
        return;
    }
    uint8_t payload[DSP_LONGEST_EVENT]{};
    const bool whole = sizeof header + header.length <= length;
    if (whole) memcpy(payload, message + sizeof header, header.length);
    if (!whole || !isWellFormed(header.event, payload, header.length)) {
        self.badMessages++;
        return;
    }
    if (self.handlers[header.event] == nullptr) return;
    const PseudoTask identity(TASK_ID_DSP_EVENT);
    self.handlers[header.event](payload);
}

void onReply(const uint8_t* message, size_t length) {
    if (self.replyLength != 0) return;
    memcpy(self.reply, message, length);
    self.replyLength = length;
    cyg_semaphore_post(&self.replied);
}

void onMessage(const uint8_t* message, size_t length) {
    Be16 type;
    memcpy(&type, message, sizeof type);
    if (length >= sizeof type && type == MESSAGE_REPLY) {
        onReply(message, length);
    } else if (length >= sizeof type && type == MESSAGE_EVENT) {
        onEvent(message, length);
    } else {
        self.badMessages++;
    }
}

// A message with a hole is dropped up to the next one's first frame.
void onFrame(const ReceivedFrame& received) {
    const Frame& frame = received.frame;
    const uint8_t kind = frame.kind & FRAME_KIND_BITS;
    if (kind != FRAME_FIRST && kind != FRAME_NEXT) return;
    if (kind == FRAME_NEXT && self.assembly == ASSEMBLY_NEVER_USED) sysErr_FatalStop();
    if (kind == FRAME_FIRST) {
        self.assembly = ASSEMBLY_COLLECTING;
        self.messageLength = 0;
    } else if (received.afterLoss) {
        self.assembly = ASSEMBLY_IDLE;
    }
    if (frame.count > sizeof frame.data) self.assembly = ASSEMBLY_IDLE;
    if (self.assembly != ASSEMBLY_COLLECTING) return;

    const size_t count = std::min<size_t>(frame.count, sizeof self.message - self.messageLength);
    memcpy(self.message + self.messageLength, frame.data, count);
    self.messageLength += count;
    if (!(frame.kind & FRAME_IS_LAST) && self.messageLength < sizeof self.message) return;
    self.assembly = ASSEMBLY_IDLE;
    onMessage(self.message, self.messageLength);
}

// --- The mailbox's interrupt

void receiveFrame() {
    unsigned reads = 0;
    uint32_t status = hw_Read32(MAILBOX_CONTROL);
    while (!(status & (STATUS_NO_FRAME | STATUS_FRAME_WAITS)) && ++reads < MOST_STATUS_READS) {
        status = hw_Read32(MAILBOX_CONTROL);
    }
    if (status & STATUS_NO_FRAME || !(status & STATUS_FRAME_WAITS)) return;

    Be32 words[FRAME_WORDS];
    for (Be32& word : words) word = hw_Read32(MAILBOX_DATA);
    ReceivedFrame& place = self.ring[self.ringWrite];
    const size_t next = (self.ringWrite + 1) % RING_FRAMES;
    if (next == self.ringRead) {
        place.afterLoss = true;
        return;
    }
    memcpy(&place.frame, words, sizeof words);
    self.ringWrite = next;
}

uint32_t onInterrupt(uint32_t vector, uintptr_t) {
    cyg_interrupt_acknowledge(vector);  // first: the next frame may come while this one is read
    receiveFrame();
    if (++self.interruptsUnserved > MOST_INTERRUPTS_UNSERVED) cyg_interrupt_mask(vector);
    return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR;
}

bool takeFrame(ReceivedFrame* frame) {
    const InterruptLock lock;
    if (self.ringRead == self.ringWrite) return false;
    *frame = self.ring[self.ringRead];
    self.ring[self.ringRead].afterLoss = false;
    self.ringRead = (self.ringRead + 1) % RING_FRAMES;
    return true;
}

void serve(uint32_t vector, uint32_t, uintptr_t) {
    const bool masked = self.interruptsUnserved > MOST_INTERRUPTS_UNSERVED;
    self.interruptsUnserved = 0;
    ReceivedFrame frame;
    while (takeFrame(&frame)) onFrame(frame);
    if (masked && self.up) cyg_interrupt_unmask(vector);
}

void installInterrupt() {
    cyg_interrupt_mask(VECTOR_DSP);
    hw_Write32(MAILBOX_CONTROL, CONTROL_RESET_FIRST);
    hw_Write32(MAILBOX_CONTROL, CONTROL_RESET_LAST);
    cyg_interrupt_create(VECTOR_DSP, 0, onInterrupt, serve, &self.interrupt);
    cyg_interrupt_attach(&self.interrupt);
    cyg_interrupt_acknowledge(VECTOR_DSP);
    cyg_interrupt_unmask(VECTOR_DSP);
}

// --- The DSP's own troubles

struct ErrorReport {
    Be16 level;
    Be16 unused;
    Be32 codeA;
    Be32 codeB;
};

void onErrorReport(const ErrorReport& report) {
    if (report.level > 1) sysErr_FatalStop(report.codeB, report.codeA);
    sysErr_Record(880, report.codeA, report.codeB);
}

constexpr DspEventRow events[] = {dsp_EventFor<55, TASK_ID_IO_HI, onErrorReport>};

}  // namespace

void dsp_LinkInit() {
    cyg_mutex_init(&self.command);
    cyg_semaphore_init(&self.replied, 0);
    dsp_AddEvents(events);
    installInterrupt();
    sysErr_KeepWords(CRASH_WORDS_DSP_LINK, &self.currentId);
    self.up = true;
}

void dsp_LinkDown() {
    self.up = false;
    cyg_interrupt_mask(VECTOR_DSP);
    cyg_interrupt_detach(&self.interrupt);
}

bool dsp_Command(uint16_t command, std::initializer_list<DspParameter> parameters,
                 uint16_t* reply) {
    if (!self.up) return false;
    const TaskId task = osTask_CurrentId();
    if (task > TASK_ID_FOREIGN) sysErr_Record(282, command, task);
    if (parameters.size() > DSP_MOST_PARAMETERS) sysErr_FatalStop(command, parameters.size());

    const MutexLock lock(self.command);
    self.previousId = self.currentId;
    self.currentId = command;
    forgetReplies();

    uint8_t bytes[DSP_LONGEST_MESSAGE]{};
    Fields message{bytes, sizeof bytes, 0};
    const CommandHeader header{MESSAGE_COMMAND, command,
                               static_cast<uint16_t>(reply != nullptr ? sizeof *reply : 0),
                               static_cast<uint16_t>(parameters.size())};
    put(message, &header, sizeof header);
    for (const DspParameter& parameter : parameters) putParameter(message, parameter);
    if (!sendMessage(bytes, message.place)) sysErr_FatalStop(self.currentId, self.previousId);

    if (reply != nullptr || std::any_of(parameters.begin(), parameters.end(), isOutput)) {
        awaitReply();
        Fields answer{self.reply, self.replyLength, sizeof(Be16)};
        for (const DspParameter& parameter : parameters) {
            if (isOutput(parameter)) getOutput(answer, parameter);
        }
        if (reply != nullptr) {
            if (answer.place + sizeof *reply > answer.length) sysErr_FatalStop();
            get(answer, reply);
        }
    }
    return true;
}

void dsp_AddEvents(const DspEventRow* rows, size_t count) {
    for (const DspEventRow* row = rows; row != rows + count; row++) {
        if (row->event >= EVENT_COUNT) sysErr_FatalStop(row->event, EVENT_COUNT);
        DspEventHandler& handler = self.handlers[row->event];
        if (handler != nullptr && handler != row->handler) sysErr_FatalStop(row->event, 0);
        handler = row->handler;
    }
}
