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
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/hearing.h"
#include "sim/dsp/requests.h"
#include "sim/dsp/sounds.h"
#include "sim/dsp/speechDetector.h"
#include "sim/dsp/voiceStore.h"
#include "sim/dsp/wordModem.h"

namespace {

constexpr RawTime ANSWER_TIME = osClock_UsToRaw(200);
enum MessageType : uint16_t { MESSAGE_COMMAND, MESSAGE_REPLY, MESSAGE_EVENT = 3 };
constexpr uint16_t PRIVACY_KEY = 110;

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
    {DSP_COMMAND_TX_DEVIATION, "transmit deviation"},
    {DSP_COMMAND_WHAT_TO_PLAY, "what to play"},
    {12, "play", sounds_Play},
    {13, "stop playing", sounds_StopPlaying},
    {DSP_COMMAND_MODEM_RECEPTION, "modem reception", wordModem_Search},
    {DSP_COMMAND_MODEM_TRANSMISSION, "modem transmission"},
    {16, "modem: search for sync", wordModem_Search},
    {17, "modem"},
    {18, "modem"},
    {19, "modem: words to send", wordModem_TakeWords},
    {20, "tone generator"},
    {21, "tone generator: apply"},
    {22, "tone generator: start", sounds_StartGenerator},
    {DSP_COMMAND_TONE_SEQUENCE, "tone generator: sequence"},
    {24, "tone generator: one code", sounds_PlayCode},
    {25, "tone generator: stop", sounds_StopGenerator},
    {DSP_COMMAND_ROUTES, "routes",
     [](DspCommand&) {
         sounds_RoutesChanged();
         hearing_RoutesChanged();
         mouth_Connected().routesChanged();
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
    {DSP_COMMAND_LEVEL_DETECTORS, "level detectors", hearing_RestartLevels},
    {DSP_COMMAND_TONE_DECODER, "tone decoder"},
    {DSP_COMMAND_TONE_ENCODER, "tone encoder"},
    {DSP_COMMAND_CODE_DECODER, "code decoder"},
    {DSP_COMMAND_CODE_ENCODER, "code encoder"},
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
    {DSP_COMMAND_SELCALL_SEQUENCE, "selective call: sequence"},
    {65, "selective call: start word"},
    {66, "selective call: refresh"},
    {67, "selective call: times"},
    {DSP_COMMAND_BURST_ENCODER, "tone burst encoder"},
    {DSP_COMMAND_BURST_DECODER, "tone burst decoder"},
    {70, "tone burst decoder: start", hearing_StartBurstDecoder},
    {71, "tone-sequence decoder"},
    {72, "audio values"},
    {73, "audio filter"},
    {DSP_COMMAND_SQUELCH_THRESHOLDS, "squelch thresholds"},
    {75, "squelch: restart", hearing_RestartSquelch},
    {76, "frequency offset", hearing_ReadOffset},
    {77, "test value"},
    {79, "receive audio levels"},
    {80, "modem transmission: start or end", wordModem_StartOrEnd},
    {81, "debug"},
    {82, "debug"},
    {84, "sampler wants the receiver", requests_Sampler},
    {85, "sampler is done"},
    {87, "loudspeaker boost"},
    {88, "audio filter"},
    {89, "talk key pressed"},
    {90, "switch that follows the volume"},
    {91, "test value"},
    {DSP_COMMAND_CAPTURE, "capture", requests_Capture},
    {DSP_COMMAND_ECHO, "echo", requests_Echo},
    {94, "load", requests_Load},
    {95, "free stack", requests_FreeStack},
    {96, "version", requests_Version},
    {DSP_COMMAND_DATA_REQUEST, "data request", requests_Data},
    {98, "DMR path"},
    {99, "DMR: open", burstModem_Open},
    {100, "DMR: close", burstModem_Close},
    {DSP_COMMAND_DMR_START_SLOT, "DMR: start timeslot", burstModem_StartSlot},
    {102, "DMR: stop timeslot", burstModem_StopSlot},
    {103, "DMR: start voice", burstModem_StartVoice},
    {104, "DMR: stop voice", burstModem_StopVoice},
    {105, "DMR: burst", burstModem_Send},
    {106, "DMR: embedded link control", burstModem_Embed},
    {107, "debug"},
    {109, "privacy off", requests_EndPrivacy},
    {PRIVACY_KEY, "privacy key", requests_PrivacyKey},
    {111, "privacy start value", requests_PrivacyStart},
    {112, "privacy side off", requests_EndPrivacySide},
    {113, "test transmission"},
    {114, "filter of the detectors"},
    {115, "test value"},
    {116, "speech detector level"},
    {117, "speech detector", speechDetector_Restart},
    {DSP_COMMAND_SPEECH_LEVELS, "speech detector levels"},
    {DSP_COMMAND_VOLUME, "volume"},
    {120, "Bluetooth headset"},
    {DSP_COMMAND_OUTPUT, "audio output"},
    {122, "microphone gain"},
    {123, "test value"},
    {124, "test", requests_Test},
    {127, "receive bandwidth"},
    {129, "test value"},
    {133, "voice slot", voiceStore_Control},
    {134, "voice slot data", voiceStore_TakeData},
    {135, "number of voice slots", voiceStore_ReadCount},
    {136, "voice slots' state", voiceStore_ReadState},
    {141, "debug"},
    {142, "microphone gains"},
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
    {DSP_EVENT_FIRST_LEVEL, "receive level"},
    {DSP_EVENT_LEVEL_ABOVE, "level detector opened"},
    {DSP_EVENT_LEVEL_BELOW, "level detector closed"},
    {DSP_EVENT_LEVEL, "receive level"},
    {DSP_EVENT_SQUELCH, "squelch"},
    {DSP_EVENT_TONE_HEARD, "tone heard"},
    {DSP_EVENT_CODE_HEARD, "code heard"},
    {DSP_EVENT_TONE_ENCODER_ENDED, "tone encoder has ended"},
    {DSP_EVENT_CODE_ENCODER_ENDED, "code encoder has ended"},
    {DSP_EVENT_SELCALL_TONE, "selective-call tone begins"},
    {DSP_EVENT_SELCALL_SILENCE, "selective-call tone ends"},
    {DSP_EVENT_SELCALL_SENT, "selective call sent"},
    {DSP_EVENT_TONE_PLAYED, "tone played"},
    {DSP_EVENT_SLOT_PLAYED, "voice slot played"},
    {DSP_EVENT_MODEM_WANTS_WORDS, "modem wants words"},
    {DSP_EVENT_MODEM_HAS_SENT, "modem has sent all"},
    {DSP_EVENT_SPEECH_BEGINS, "speech at the microphone"},
    {DSP_EVENT_SPEECH_ENDS, "no more speech"},
    {DSP_EVENT_SEQUENCE_SENT, "tone sequence sent"},
    {DSP_EVENT_SEQUENCE_TONE, "tone in a sequence"},
    {DSP_EVENT_SEQUENCE_GAP, "gap in a sequence"},
    {DSP_EVENT_BURST_TONE, "tone burst heard"},
    {DSP_EVENT_BURST_SILENCE, "tone burst gone"},
    {DSP_EVENT_SAMPLER_MAY_START, "sampler may have the receiver"},
    {DSP_EVENT_DMR_CLOSED, "DMR closed"},
    {DSP_EVENT_DMR_SYNC, "DMR sync"},
    {DSP_EVENT_DMR_TRANSMISSION_OVER, "DMR transmission over"},
    {DSP_EVENT_DMR_VOICE_STARTED, "DMR voice started"},
    {DSP_EVENT_DMR_VOICE_STOPPED, "DMR voice stopped"},
    {DSP_EVENT_DMR_BURST_SENT, "DMR burst sent"},
    {DSP_EVENT_DMR_SUPERFRAME, "DMR superframe"},
    {DSP_EVENT_DMR_BURST_HEARD, "DMR burst heard"},
    {DSP_EVENT_DMR_EMBEDDED_LC, "DMR embedded link control"},
    {DSP_EVENT_DMR_REVERSE_CHANNEL, "DMR reverse channel"},
    {DSP_EVENT_DMR_SHORT_LC, "DMR short link control"},
    {DSP_EVENT_DMR_SIGNAL, "DMR signal"},
    {DSP_EVENT_DMR_FRAME, "DMR frame"},
    {DSP_EVENT_MODEM_WORD, "modem word"},
    {DSP_EVENT_ECHO, "echo"},
    {DSP_EVENT_VOICE_SLOT, "voice slot"},
    {DSP_EVENT_VOICE_SLOT_DATA, "voice slot data"},
    {DSP_EVENT_TEST, "test"},
    {DSP_EVENT_PRIVACY_KEY_TAKEN, "privacy key taken"},
    {DSP_EVENT_PRIVACY_START_TAKEN, "privacy start value taken"},
    {DSP_EVENT_SPEECH_NEEDS_KEY, "DMR speech needs a key"},
    {DSP_EVENT_SPEECH_OVER, "DMR speech over"},
    {DSP_EVENT_DATA, "data"},
    {DSP_EVENT_CAPTURE, "capture"},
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
    const size_t shown = command.id == PRIVACY_KEY ? 0 : command.count;  // it is a secret
    for (size_t i = 0; i < shown; i++) {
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

std::string dspChip_Routes() {
    const DspCommand& list = dspChip_Last(DSP_COMMAND_ROUTES);
    std::string text;
    for (size_t i = 0; i < dspChip_Word(list, 0); i++)
        text += std::to_string(dspChip_Word(list, 1, i)) + " ";
    return text;
}

bool dspChip_IsRouted(uint8_t sink) {
    const DspCommand& routes = dspChip_Last(DSP_COMMAND_ROUTES);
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
