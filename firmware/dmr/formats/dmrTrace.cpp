#include "dmr/formats/dmrTrace.h"

#include <algorithm>
#include <string_view>

#include "dmr/control/dmrLink.h"
#include "platform/BaseLibrary/numbers.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntTrace.h"

namespace {

using Octets = std::span<const uint8_t>;

constexpr size_t ROOM_FOR_NAME = 15;
constexpr BitField opcodeBits{2, 6};

struct Name {
    uint8_t number;
    const char* text;
};

constexpr const char* serviceKinds[] = {
    "IND_V",  "GRP_V",  "IND_D", "GRP_D", "IND_SDM", "GRP_SDM", "DATA_POLL", "STATUS",
    "DIVERT", "ANSWER", "SK?",   "SK?",   "GAS",     "SUPP.",   "REG_AUTH",  "CANCEL"};
constexpr const char* acknowledgements[] = {"NACK", "ACK", "QACK", "WACK"};
constexpr const char* broadcasts[] = {"BCAST_A/W_TSCC", "BCAST_TIMERS",   "BCAST_VOTE_NOW",
                                      "BCAST_LOC.TIME", "BCAST_MASS_REG", "BCAST_CHAN_FR",
                                      "BCAST_ADJ.SITE", "BCAST?"};
constexpr const char* voiceBursts[] = {"", " HDR", " TERM", " PI"};
constexpr const char* reverseCommands[] = {
    "INC PWR ONE STEP", "DEC PWR ONE STEP", "SET PWR HIGHEST", "SET PWR LOWEST",
    "CEASE TX CMD",     "CEASE TX REQ",     "UNKNOWN"};

struct Detail {  // a field, and a name for each of its values; the last one for all higher ones
    BitField place;
    std::span<const char* const> names;
};
constexpr Detail serviceKind{{28, 4}, serviceKinds};
constexpr Detail reasonClass{{23, 2}, acknowledgements};
constexpr Detail announcement{{16, 5}, broadcasts};

struct CsbkName {
    uint8_t opcode;
    const char* text;
    const Detail* detail = nullptr;
    bool isIdle = false;  // a site repeats it all the time
};
constexpr CsbkName csbkNames[] = {
    {0x04, "VOICE_REQ"},
    {0x05, "ANS_RSP"},
    {0x19, "ALH", nullptr, true},
    {0x1C, "AHY_", &serviceKind},
    {0x1E, "ACKVIT_", &serviceKind},
    {0x1F, "RAND_", &serviceKind},
    {0x20, "", &reasonClass},
    {0x21, "", &reasonClass},
    {0x22, "", &reasonClass},
    {0x23, "", &reasonClass},
    {0x26, "NACK RSP"},
    {0x28, "", &announcement, true},
    {0x2A, "MAINT_DISC."},
    {0x2E, "CLEAR"},
    {0x2F, "PROTECT", nullptr, true},
    {0x30, "GRANT_IND_V"},
    {0x31, "GRANT_GRP_V"},
    {0x32, "GRANT_BCAST_V"},
    {0x33, "GRANT_IND_D"},
    {0x34, "GRANT_GRP_D"},
    {0x37, "GRANT_IND_MI_D"},
    {0x38, "GRANT_GRP_MI_D"},
    {0x39, "MOVE"},
    {0x3D, "PRE_CSBK"},
};
constexpr CsbkName unknownCsbk{0, "?"};

constexpr Name pduNames[] = {
    {DMR_PDU_VOICE, " VOICE"},   {DMR_PDU_MBC, " MBC"},   {DMR_PDU_UDT, " UDT"},
    {DMR_PDU_SHORT_LC, " CACH"}, {DMR_PDU_IDLE, " IDLE"}, {DMR_PDU_EMBEDDED_LC, " EMB_DATA"},
    {DMR_PDU_USBD, " USBD"},
};

// What doesn't fit is left out.
struct Line {
    char text[HUNT_TRACE_LONGEST];
    char* end = hunt_WriteTraceTimestamp(text);
    char* const limit = end + HUNT_TRACE_CONTENT;

    size_t room() const { return static_cast<size_t>(limit - end); }
    void add(std::string_view words) { end += words.copy(end, room()); }
    void addTimeslot(uint16_t channelWord) {
        if ((channelWord & DMR_SLOTS) == DMR_SLOT_1) add("1 ");
        if ((channelWord & DMR_SLOTS) == DMR_SLOT_2) add("2 ");
    }
    void addHex(Octets octets, size_t roomToLeave) {
        for (uint8_t octet : octets.first(std::min(octets.size(), (room() - roomToLeave) / 2))) {
            *end++ = baseLib_HexDigit(octet >> 4);
            *end++ = baseLib_HexDigit(octet & 0xF);
        }
    }
    void send() {
        hunt_SendStateTrace(text, static_cast<size_t>(hunt_AppendTraceLineEnd(end) - text));
    }
};

bool isOn() { return hunt_IsTraceEnabled() && hunt_IsTraceOption2On(); }

const char* nameOf(std::span<const char* const> names, uint64_t value) {
    return names[static_cast<size_t>(std::min<uint64_t>(value, names.size() - 1))];
}

const CsbkName& csbkNameOf(Octets block) {
    if (block.size() < DMR_BLOCK_SIZE) return unknownCsbk;
    const uint64_t opcode = baseLib_BitFieldRead(opcodeBits, block);
    const CsbkName* row = std::ranges::find(csbkNames, opcode, &CsbkName::opcode);
    return row != std::end(csbkNames) ? *row : unknownCsbk;
}

bool isWanted(DmrPduKind kind, uint16_t channelWord, Octets octets) {
    if (dmrCtl_SlotStatus(channelWord) == DMR_ROLE_SECOND_SLOT) return hunt_IsTraceOption8On();
    if (!hunt_IsTraceOption3On()) return true;
    if (kind == DMR_PDU_CSBK) return !csbkNameOf(octets).isIdle;
    return kind == DMR_PDU_MBC || kind == DMR_PDU_UDT || kind == DMR_PDU_USBD;
}

void addCsbkName(Line& line, Octets block) {
    const CsbkName& name = csbkNameOf(block);
    line.add(" ");
    line.add(name.text);
    if (const Detail* detail = name.detail) {
        line.add(nameOf(detail->names, baseLib_BitFieldRead(detail->place, block)));
    }
}

const char* pduNameOf(DmrPduKind kind) {
    if (kind > DMR_PDU_UDT && kind <= DMR_PDU_STATUS) return " PACKET_DATA";
    const Name* row = std::ranges::find(pduNames, kind, &Name::number);
    return row != std::end(pduNames) ? row->text : " ????";
}

}  // namespace

void dmr_CsbkTraceName(DmrPduKind kind, uint16_t channelWord, std::span<const uint8_t> octets,
                       DmrTraceDirection direction, DmrTraceVoice voice) {
    if (!isOn() || !isWanted(kind, channelWord, octets)) return;
    Line line;
    line.add(direction == DMR_TRACE_SENT ? "T " : "R ");
    line.addTimeslot(channelWord);
    line.addHex(octets, ROOM_FOR_NAME);
    if (kind == DMR_PDU_CSBK) {
        addCsbkName(line, octets);
    } else {
        line.add(pduNameOf(kind));
    }
    if (kind == DMR_PDU_VOICE) line.add(voiceBursts[voice]);
    line.send();
}

void dmrTrace_QueuedEmbeddedData(uint16_t channelWord, std::span<const uint8_t> octets) {
    if (!isOn() || hunt_IsTraceOption3On()) return;
    Line line;
    line.add("Queue ES Tx Data ");
    line.addTimeslot(channelWord);
    line.addHex(octets, 0);
    line.send();
}

void dmrTrace_ReverseChannel(uint8_t command) {
    if (!isOn()) return;
    Line line;
    line.add("ReverseChannel ");
    line.add(nameOf(reverseCommands, command));
    line.send();
}
