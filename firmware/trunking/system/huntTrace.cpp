#include "trunking/system/huntTrace.h"

#include <algorithm>
#include <cstring>

#include "data/map27Messages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr struct {
    const char* text;
    HuntTraceFields fields;
} huntEvents[] = {
    {"SING CH HUNT", HUNT_FIELDS_CHANNEL},
    {"RESUMING HUNT", HUNT_FIELDS_CHANNEL},
    {"IN CALL HUNT", HUNT_FIELDS_CHANNEL},
    {"ADJ HUNT", HUNT_FIELDS_CHANNEL},
    {"PREF HUNT", HUNT_FIELDS_CHANNEL},
    {"COMP HUNT", HUNT_FIELDS_CHANNEL},
    {"BH PRE-HUNT", HUNT_FIELDS_CHANNEL_RSSI},
    {"VN AVGD LEVEL", HUNT_FIELDS_CHANNEL_RSSI},
    {"MOVE HUNT", HUNT_FIELDS_CHANNEL_RSSI},
    {"SITE HUNT", HUNT_FIELDS_CHANNEL},
    {"SITE HUNT END (FORCE REHUNT)", HUNT_FIELDS_NONE},
    {"REG ATTEMPT", HUNT_FIELDS_AREA},
    {"GTC", HUNT_FIELDS_CHANNEL},
    {"VN BCAST", HUNT_FIELDS_CHANNEL},
    {"ADJ SITE BCAST", HUNT_FIELDS_CHANNEL},
    {"SYNTH OUT OF LOCK", HUNT_FIELDS_CHANNEL},
    {"SYNTH IN LOCK", HUNT_FIELDS_CHANNEL},
    {"SIGNAL", HUNT_FIELDS_THRESHOLD},
    {"VN PRE-HUNT", HUNT_FIELDS_CHANNEL_RSSI},
    {"DEBUG", HUNT_FIELDS_NUMBERS},
    {"BH SAMPLING", HUNT_FIELDS_CHANNEL_RSSI},
    {"CC uses offset timing", HUNT_FIELDS_CHANNEL},
    {"HUNT SELECTION", HUNT_FIELDS_CHANNEL_RSSI},
    {"VN THRESHOLD", HUNT_FIELDS_PRIORITY_RSSI},
    {"VN ADVICE MARGIN", HUNT_FIELDS_PRIORITY_RSSI},
    {"VN PRIORITIES", HUNT_FIELDS_PRIORITIES},
};
static_assert(std::size(huntEvents) == HUNT_TRACE_VOTE_PRIORITIES + 1);

constinit struct {
    uint16_t signalAbove;  // of the last line "SIGNAL"
    uint16_t signalThreshold;
} self{};

struct Number {
    char digits[5];
    uint8_t count;

    operator std::string_view() const { return {digits, count}; }
};

Number decimal(uint32_t value, uint8_t count = 4) {
    Number number{.count = count};
    baseLib_U32ToDecimalFixed(value > 9999 ? 0 : value, count, number.digits);
    return number;
}

Number hex(uint16_t value) {
    Number number{.count = 4};
    for (int place = 3; place >= 0; place--) {
        number.digits[place] = baseLib_HexDigit(value & 0xF);
        value >>= 4;
    }
    return number;
}

Number channel(uint16_t key) {
    const Number plain = decimal(key & ~HUNT_KEY_SLOTS);
    const int variant = key / HUNT_KEY_SLOT_1;
    if (variant == 0) return plain;
    Number number{.digits = {static_cast<char>('0' + variant)}, .count = 5};
    std::copy_n(plain.digits, plain.count, number.digits + 1);
    return number;
}

char* put(char* position, std::string_view text) { return std::ranges::copy(text, position).out; }

// A text is cut where the line is full; a field that doesn't fit is left out.
struct Line {
    char text[HUNT_TRACE_LONGEST];
    char* end = hunt_WriteTraceTimestamp(text);
    const char* limit = end + HUNT_TRACE_CONTENT;

    size_t room() const { return limit - end; }
    void add(std::string_view words) { end = put(end, words.substr(0, room())); }
    void addWord(std::string_view word) {
        if (word.empty()) return;
        add(" ");
        add(word);
    }
    void addField(std::string_view label, std::string_view value) {
        if (label.size() + value.size() <= room()) end = put(put(end, label), value);
    }
    void send() { hunt_SendStateTrace(text, hunt_AppendTraceLineEnd(end) - text); }
};

void addFields(Line& line, HuntTraceFields fields, uint16_t a, uint16_t b) {
    switch (fields) {
        case HUNT_FIELDS_NONE:
            return;
        case HUNT_FIELDS_CHANNEL:
            return line.addField(" CH=", channel(a));
        case HUNT_FIELDS_AREA:
            return line.addField(" AREA=", hex(a));
        case HUNT_FIELDS_SYSTEM_RSSI:
            line.addField(" SYS=", hex(a));
            return line.addField(" RSSI=-", decimal(b));
        case HUNT_FIELDS_CHANNEL_RSSI:
            line.addField(" CH=", channel(a));
            return line.addField(" RSSI=-", decimal(b));
        case HUNT_FIELDS_CHANNEL_SYSTEM:
            line.addField(" CH=", channel(a));
            return line.addField(" SYS=", hex(b));
        case HUNT_FIELDS_THRESHOLD:
            return line.addField(a ? " ABOVE" : " BELOW",
                                 b == 1 ? " L0 THRESHOLD" : " L2 THRESHOLD");
        case HUNT_FIELDS_NUMBERS:
            line.addField(" INF1=", decimal(a));
            return line.addField(" INF2=", decimal(b));
        case HUNT_FIELDS_PRIORITY_RSSI:
            line.addField(" PRI=", decimal(a));
            return line.addField(" RSSI=-", decimal(b));
        case HUNT_FIELDS_PRIORITIES:
            line.addField(" CONF=", decimal(a));
            return line.addField(" CAND=", decimal(b));
    }
}

bool isTracing() { return hunt_IsTraceEnabled() && hunt_IsTraceOutputOn(); }

void hunt_TraceGasLine(const HuntGasTrace& gas) {
    if (!hunt_IsTraceOption2On() && !hunt_IsTraceOutputOn()) return;
    Line line;
    line.add("G ");
    if (gas.length <= sizeof gas.text) line.add({gas.text, gas.length});
    line.send();
}

}  // namespace

char* hunt_WriteTraceTimestamp(char* line) {
    const auto ms = static_cast<uint32_t>(osClock_Milliseconds());
    line = put(line, "05 ");
    line = put(line, decimal(ms / 1000 % 65536 % 10000));
    line = put(line, ".");
    line = put(line, decimal(ms % 1000, 3));
    return put(line, " ");
}

char* hunt_AppendTraceLineEnd(char* position) { return put(position, " \r"); }

void hunt_SendTraceText(const char* line, size_t length) {
    if (length > HUNT_TRACE_LONGEST) return;
    auto* bytes = static_cast<uint8_t*>(osHeap_Alloc(length));
    memcpy(bytes, line, length);
    osMsg_Send(TASK_ID_MAP27, Map27Trace{.bytes = bytes, .size = static_cast<uint32_t>(length)});
}

void hunt_SendStateTrace(const char* line, size_t length) {
    if (hunt_IsTraceEnabled() && length <= hunt_GetTraceMaxLength()) {
        hunt_SendTraceText(line, length);
    }
}

void hunt_TraceLine(const char* event, const char* state, const char* extra, uint16_t a,
                    uint16_t b) {
    if (!isTracing()) return;
    Line line;
    line.add(event);
    line.addWord(state);
    line.addWord(extra);
    if (a != 0) line.addField(" ", hex(a));
    if (b != 0) line.addField(" ", hex(b));
    line.send();
}

HuntChannelText hunt_FormatChannelText(uint16_t key) {
    HuntChannelText result{};
    put(put(result.text, "CH="), channel(key));
    return result;
}

void hunt_TraceEvent(std::string_view text, HuntTraceFields fields, uint16_t a, uint16_t b) {
    if (!hunt_IsTraceEnabled()) return;
    Line line;
    line.add(text);
    addFields(line, fields, a, b);
    line.send();
}

void hunt_TraceHuntEvent(HuntTraceCode code, uint16_t a, uint16_t b) {
    if (!isTracing() || code >= std::size(huntEvents)) return;
    if (code == HUNT_TRACE_SIGNAL) {
        if (a == self.signalAbove && b == self.signalThreshold) return;
        self = {.signalAbove = a, .signalThreshold = b};
    }
    hunt_TraceEvent(huntEvents[code].text, huntEvents[code].fields, a, b);
}

void hunt_TraceServiceMode(bool inService, uint32_t modeIndex) {
    constexpr const char* texts[][2] = {{"NO SVC MPT mode", "SVC MPT mode"},
                                        {"NO SVC DMR mode", "SVC DMR mode"},
                                        {"NO SVC mode unknown", "SVC mode unknown"}};
    if (isTracing()) hunt_TraceEvent(texts[std::min<uint32_t>(modeIndex, 2)][inService]);
}

void hunt_TraceCallPhase(uint32_t phase, uint32_t former) {
    constexpr const char* names[] = {"Inactive", "Outgoing",    "Incoming",
                                     "Payload",  "TxInterrupt", "Stopped"};
    if (std::max(phase, former) < std::size(names))
        hunt_TraceLine(names[former], "->", names[phase]);
}

void hunt_TraceCurrentChannel(uint16_t key, uint16_t system, uint16_t rssi) {
    if (!isTracing()) return;
    Line line;
    line.addField("CURRENT CHAN=", channel(key));
    addFields(line, HUNT_FIELDS_SYSTEM_RSSI, system, rssi);
    if (key < HUNT_KEY_SLOT_1) line.add(" ");
    line.send();
}

void hunt_PostGasTrace(const HuntGasTrace& line) {
    osMsg_Call<hunt_TraceGasLine>(TASK_ID_CP, line);
}

void hunt_OnTraceFlagsCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(values, sidata_FLAVOUR_NONE)) {
        sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
        sidata_AppendSigned(result.values, hunt_GetTraceFlags());
    } else if (sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) &&
               sidata_SignedCount(values) == 1 && sidata_SignedInRange(values, 0, 0, UINT16_MAX)) {
        hunt_SetTraceFlags(sidata_GetSigned(values, 0));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}
