#include "sim/dsp/dspChip.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/BaseLibrary/tables.h"
#include "platform/osClock.h"
#include "sim/board/trace.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/burstModem.h"
#include "sim/dsp/dspMailbox.h"
#include "sim/dsp/hearing.h"
#include "sim/dsp/requests.h"
#include "sim/dsp/sounds.h"
#include "sim/dsp/speechDetector.h"
#include "sim/dsp/voiceStore.h"
#include "sim/dsp/wordModem.h"

namespace {

constexpr RawTime ANSWER_TIME = osClock_UsToRaw(200);
enum MessageType : uint16_t { MESSAGE_COMMAND, MESSAGE_REPLY, MESSAGE_EVENT = 3 };

struct CommandRow {
    uint16_t id;
    const char* name;
    void (*run)(DspCommand& command);
    uint16_t reply;
};
constexpr CommandRow commands[] = {
    {0, "are you there", nullptr, 1},
    {1, "faults"},
    {2, "test value"},
    {3, "test value"},
    {4, "transmit side in use"},
    {5, "receive side in use"},
    {6, "transmit side in use"},
    {7, "apply routes"},
    {8, "receive deviation"},
    {9, "transmit deviation"},
    {11, "what to play"},
    {12, "play", sounds_Play},
    {13, "stop playing", sounds_StopPlaying},
    {14, "modem reception", wordModem_Search},
    {15, "modem transmission"},
    {16, "modem: search for sync", wordModem_Search},
    {17, "modem"},
    {18, "modem"},
    {19, "modem: words to send", wordModem_TakeWords},
    {20, "tone generator"},
    {21, "tone generator: apply"},
    {22, "tone generator: start", sounds_StartGenerator},
    {23, "tone generator: sequence"},
    {24, "tone generator: one code", sounds_PlayCode},
    {25, "tone generator: stop", sounds_StopGenerator},
    {26, "routes",
     [](DspCommand&) {
         sounds_RoutesChanged();
         hearing_RoutesChanged();
     }},
    {27, "selector A"},
    {28, "selector B"},
    {29, "selector C"},
    {30, "selector A off"},
    {31, "selector B off"},
    {32, "selector C off"},
    {33, "output flags"},
    {34, "output flags"},
    {35, "RF section needed"},
    {36, "path mode"},
    {37, "is there a recording", voiceStore_ReadCanRecord},
    {38, "loudspeaker wanted"},
    {39, "microphone wanted"},
    {40, "receive level", hearing_ReadLevel},
    {42, "restart level detectors", hearing_RestartLevels},
    {43, "two levels", hearing_ReadTwoLevels},
    {44, "gains"},
    {45, "receive scale"},
    {46, "level detectors", hearing_RestartLevels},
    {47, "tone decoder"},
    {48, "tone encoder"},
    {49, "code decoder"},
    {50, "code encoder"},
    {51, "tone decoder: start", hearing_StartToneDecoder},
    {52, "tone encoder"},
    {53, "code decoder: start", hearing_StartCodeDecoder},
    {54, "encoder level"},
    {55, "tone encoder: start", sounds_StartTone},
    {56, "code encoder: start", sounds_StartCode},
    {57, "tone encoder: stop", sounds_StopTone},
    {58, "code encoder: stop", sounds_StopCode},
    {59, "selective-call decoder"},
    {60, "selective-call encoder"},
    {61, "selective-call decoder: apply"},
    {62, "selective call: stop", sounds_StopSelcall},
    {63, "selective call: start", sounds_StartSelcall},
    {64, "selective call: sequence"},
    {65, "selective call: start word"},
    {66, "selective call: refresh"},
    {67, "selective call: times"},
    {68, "tone burst encoder"},
    {69, "tone burst decoder"},
    {70, "tone burst decoder: start", hearing_StartBurstDecoder},
    {71, "tone-sequence decoder"},
    {72, "audio values"},
    {73, "audio filter"},
    {74, "squelch thresholds"},
    {75, "squelch: restart", hearing_RestartSquelch},
    {76, "frequency offset", hearing_ReadOffset},
    {77, "test value"},
    {79, "receive audio levels"},
    {80, "modem transmission: start or end", wordModem_StartOrEnd},
    {81, "debug"},
    {82, "debug"},
    {84, "sampler wants the receiver", requests_Sampler},
    {85, "sampler is done"},
    {87, "audio"},
    {88, "audio"},
    {89, "talk key pressed"},
    {90, "audio"},
    {91, "audio"},
    {92, "capture", requests_Capture},
    {93, "echo", requests_Echo},
    {94, "load", requests_Load},
    {95, "free stack", requests_FreeStack},
    {96, "version", requests_Version},
    {97, "data request", requests_Data},
    {98, "DMR path"},
    {99, "DMR: open", burstModem_Open},
    {100, "DMR: close", burstModem_Close},
    {101, "DMR: start timeslot", burstModem_StartSlot},
    {102, "DMR: stop timeslot", burstModem_StopSlot},
    {103, "DMR: start voice", burstModem_StartVoice},
    {104, "DMR: stop voice", burstModem_StopVoice},
    {105, "DMR: burst", burstModem_Send},
    {106, "DMR: embedded link control", burstModem_Embed},
    {107, "debug"},
    {109, "privacy off"},
    {110, "privacy key", requests_PrivacyKey},
    {111, "privacy start value", requests_PrivacyStart},
    {112, "privacy side off"},
    {113, "audio"},
    {114, "audio"},
    {115, "test value"},
    {116, "speech detector level"},
    {117, "speech detector", speechDetector_Restart},
    {118, "speech detector levels"},
    {119, "audio"},
    {120, "audio"},
    {121, "audio"},
    {122, "audio"},
    {123, "test value"},
    {124, "test", requests_Test},
    {127, "receive bandwidth"},
    {129, "test value"},
    {133, "voice slot", voiceStore_Control},
    {134, "voice slot data", voiceStore_TakeData},
    {135, "number of voice slots", voiceStore_ReadCount},
    {136, "voice slots' state", voiceStore_ReadState},
    {141, "debug"},
    {142, "audio filter"},
    {143, "audio filter"},
    {144, "audio filter"},
    {145, "audio filter"},
};
static_assert(table_IsSortedBy(&CommandRow::id, commands));
static_assert(commands[std::size(commands) - 1].id + 1 == DSP_COMMANDS);

struct EventRow {
    uint8_t id;
    const char* name;
};
constexpr EventRow events[] = {
    {1, "receive level"},
    {2, "level detector opened"},
    {3, "level detector closed"},
    {4, "receive level"},
    {5, "squelch"},
    {6, "tone heard"},
    {7, "code heard"},
    {8, "tone encoder has ended"},
    {9, "code encoder has ended"},
    {10, "selective-call tone begins"},
    {11, "selective-call tone ends"},
    {12, "selective call sent"},
    {13, "tone played"},
    {14, "voice slot played"},
    {15, "modem wants words"},
    {16, "modem has sent all"},
    {20, "tone sequence sent"},
    {21, "tone in a sequence"},
    {51, "gap in a sequence"},
    {52, "tone burst heard"},
    {53, "tone burst gone"},
    {57, "sampler may have the receiver"},
    {59, "DMR closed"},
    {60, "DMR sync"},
    {61, "DMR transmission over"},
    {62, "DMR voice started"},
    {63, "DMR voice stopped"},
    {64, "DMR burst sent"},
    {65, "DMR superframe"},
    {66, "DMR burst heard"},
    {67, "DMR embedded link control"},
    {68, "DMR reverse channel"},
    {69, "DMR short link control"},
    {70, "DMR signal"},
    {71, "DMR frame"},
    {74, "modem word"},
    {76, "echo"},
    {81, "voice slot"},
    {82, "voice slot data"},
    {86, "test"},
    {87, "privacy key taken"},
    {88, "privacy start value taken"},
    {89, "DMR speech needs a key"},
    {90, "DMR speech over"},
    {93, "data"},
    {96, "capture"},
};
static_assert(table_IsSortedBy(&EventRow::id, events));

struct Answer {
    uint8_t bytes[DSP_MESSAGE_BYTES];
    size_t length;
};

void sendAnswer(SimEvent*);

constinit struct {
    DspCommand last[DSP_COMMANDS];
    Answer answer;
    SimEvent answerDue = {.run = sendAnswer};
    std::string* lines;
} self{};

template <class Row, size_t Count>
const Row* find(const Row (&rows)[Count], uint16_t id) {
    const Row* row = std::find_if(rows, rows + Count, [id](const Row& r) { return r.id == id; });
    return row != rows + Count ? row : nullptr;
}

// --- What others see

bool isWatched() { return self.lines != nullptr || trace_IsOn(); }

void append(std::string& text, const uint8_t* bytes, size_t length) {
    char digits[4];
    for (size_t i = 0; i < length; i++) {
        snprintf(digits, sizeof digits, i % 2 == 0 ? " %02X" : "%02X", bytes[i]);
        text += digits;
    }
}

void show(const char* direction, const std::string& text, const char* name) {
    trace_Line("DSP %s %s%s%s", direction, text.c_str(), *name != 0 ? "  " : "", name);
    if (self.lines != nullptr) *self.lines += text + "\n";
}

void showCommand(const DspCommand& command, const char* name) {
    std::string text = std::to_string(command.id);
    for (size_t i = 0; i < command.count; i++) {
        text += i == 0 ? ":" : ",";
        append(text, dspChip_Bytes(command, i), command.parameters[i].length);
    }
    show("<-", text, name);
}

// --- Commands

size_t even(size_t length) { return (length + 1) & ~size_t{1}; }

// False: it is cut short.
bool parse(DspCommand& command, const uint8_t* message, size_t length) {
    memcpy(command.message, message, length);
    size_t place = 0;
    const auto next = [&] {
        Be16 word{0};
        if (place + sizeof word <= length) memcpy(&word, command.message + place, sizeof word);
        place += sizeof word;
        return uint16_t{word};
    };
    if (next() != MESSAGE_COMMAND) return false;
    command.id = next();
    command.replyLength = next();
    command.count = std::min<size_t>(next(), std::size(command.parameters));
    for (size_t i = 0; i < command.count; i++) {
        DspCommand::Parameter& parameter = command.parameters[i];
        parameter.length = next();
        parameter.place = static_cast<uint16_t>(place);
        place += even(parameter.length);
        parameter.output = next() != 0;
        if (place > length) return false;
    }
    return true;
}

void answer(const DspCommand& command) {
    bool wanted = command.replyLength != 0;
    Answer& reply = self.answer;
    reply.length = 0;
    const auto put = [&reply](const void* bytes, size_t length) {
        memcpy(reply.bytes + reply.length, bytes, length);
        reply.length += even(length);
    };
    const Be16 type = MESSAGE_REPLY;
    put(&type, sizeof type);
    for (size_t i = 0; i < command.count; i++) {
        if (!command.parameters[i].output) continue;
        wanted = true;
        put(dspChip_Bytes(command, i), command.parameters[i].length);
    }
    const Be16 value = command.reply;
    if (command.replyLength == sizeof value) put(&value, sizeof value);
    if (wanted) simClock_At(&self.answerDue, simClock_Now() + ANSWER_TIME);
}

void sendAnswer(SimEvent*) {
    if (isWatched()) {
        std::string text = "answer:";
        append(text, self.answer.bytes + sizeof(Be16), self.answer.length - sizeof(Be16));
        show("->", text, "");
    }
    dspMailbox_Send(self.answer.bytes, self.answer.length);
}

void onMessage(const uint8_t* message, size_t length) {
    DspCommand command{};
    const bool whole = parse(command, message, length);
    const CommandRow* row = find(commands, command.id);
    if (!whole || row == nullptr) {
        fprintf(stderr, "the DSP doesn't understand command %u\n", command.id);
        return;
    }
    if (isWatched()) showCommand(command, row->name);
    command.reply = row->reply;
    DspCommand& kept = self.last[command.id];
    kept = command;
    if (row->run != nullptr) row->run(kept);
    answer(kept);
}

}  // namespace

const uint8_t* dspChip_Bytes(const DspCommand& command, size_t parameter) {
    return command.message + command.parameters[parameter].place;
}

uint16_t dspChip_Word(const DspCommand& command, size_t parameter, size_t word) {
    Be16 value{0};
    if (parameter < command.count &&
        (word + 1) * sizeof value <= command.parameters[parameter].length) {
        memcpy(&value, dspChip_Bytes(command, parameter) + word * sizeof value, sizeof value);
    }
    return value;
}

void dspChip_SetWord(DspCommand& command, size_t parameter, uint16_t value) {
    const Be16 stored = value;
    if (parameter < command.count && command.parameters[parameter].length >= sizeof stored) {
        memcpy(command.message + command.parameters[parameter].place, &stored, sizeof stored);
    }
}

void dspChip_PowerOn() { dspMailbox_PowerOn(onMessage); }

const DspCommand& dspChip_Last(uint16_t id) { return self.last[id]; }

bool dspChip_IsRouted(uint8_t sink) {
    const DspCommand& routes = dspChip_Last(26);
    const uint16_t count = dspChip_Word(routes, 0);
    for (uint16_t i = 0; i < count; i++) {
        if ((dspChip_Word(routes, 1, i) & 0xFF) == sink) return true;
    }
    return false;
}

void dspChip_Report(uint8_t event, const void* payload, size_t length) {
    if (isWatched()) {
        std::string text = "event " + std::to_string(event) + ":";
        append(text, static_cast<const uint8_t*>(payload), length);
        const EventRow* row = find(events, event);
        show("->", text, row != nullptr ? row->name : "");
    }
    const Be16 header[] = {MESSAGE_EVENT, 0, event, static_cast<uint16_t>(length)};
    uint8_t message[DSP_MESSAGE_BYTES];
    memcpy(message, header, sizeof header);
    memcpy(message + sizeof header, payload, length);
    dspMailbox_Send(message, sizeof header + length);
}

void dspChip_ReportLater(DspLater* later, uint32_t ms, uint8_t event,
                         std::initializer_list<uint16_t> words) {
    later->event = event;
    later->words = words.size();
    std::copy(words.begin(), words.end(), later->payload);
    later->run = [](SimEvent* due) {
        const auto* report = static_cast<DspLater*>(due);
        dspChip_Report(report->event, report->payload, report->words * sizeof(Be16));
    };
    simClock_At(later, simClock_Now() + osClock_MsToRaw(ms));
}

void dspChip_Watch(std::string* lines) { self.lines = lines; }
