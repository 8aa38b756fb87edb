#include "sim/air/siteBurst.h"

#include <algorithm>
#include <numeric>

#include "sim/air/siteBits.h"

namespace {

constexpr uint8_t GROUP_VOICE = 0x00, UNIT_VOICE = 0x03, END_OF_DATA = 0x30;  // FLCO

enum Check : uint8_t { CHECK_NONE, CHECK_CRC, CHECK_REED_SOLOMON, CHECK_SUM };

std::string privacyText(const SiteBurst& burst);
std::string linkControlText(const SiteBurst& burst);
std::string controlText(const SiteBurst& burst);
std::string dataHeaderText(const SiteBurst& burst);

struct TypeRow {
    SiteBurstType type;
    const char* name;
    uint8_t octets;
    Check check;
    uint8_t mask;                                 // of each octet of the check
    std::string (*says)(const SiteBurst& burst);  // null: no more than its name
};
constexpr TypeRow types[] = {
    {SITE_PI_HEADER, "PI_Header ", 12, CHECK_CRC, 0x69, privacyText},
    {SITE_VOICE_HEADER, "Voice_LC_Header ", 12, CHECK_REED_SOLOMON, 0x96, linkControlText},
    {SITE_TERMINATOR, "Terminator_with_LC ", 12, CHECK_REED_SOLOMON, 0x99, linkControlText},
    {SITE_CSBK, "", 12, CHECK_CRC, 0xA5, controlText},
    {SITE_MBC_HEADER, "MBC_Header", 12, CHECK_CRC, 0xAA},
    {SITE_MBC_BLOCK, "MBC_Continuation", 12},
    {SITE_DATA_HEADER, "Data_Header ", 12, CHECK_CRC, 0xCC, dataHeaderText},
    {SITE_RATE_1_2, "Rate_1/2_Data", 12},
    {SITE_RATE_3_4, "Rate_3/4_Data", 18},
    {SITE_IDLE, "Idle", 12},
    {SITE_RATE_1, "Rate_1_Data", 24},
    {SITE_USBD, "USBD", 12, CHECK_CRC, 0x33},
    {SITE_SPEECH, "Voice ", 10, CHECK_SUM, 0, linkControlText},
};

const TypeRow* rowOf(const SiteBurst& burst) {
    const TypeRow* row = std::ranges::find(types, burst.type, &TypeRow::type);
    return row != std::end(types) ? row : nullptr;
}

// --- Checks

// In GF(256) with x^8 + x^4 + x^3 + x^2 + 1.
uint8_t times(uint8_t a, uint8_t b) {
    unsigned product = 0;
    for (int bit = 7; bit >= 0; bit--) {
        product = product << 1 ^ (product & 0x80 ? 0x11D : 0) ^ (b >> bit & 1 ? a : 0);
    }
    return static_cast<uint8_t>(product);
}

// Reed-Solomon (12,9): the rest of a long division by (x + 2)(x + 4)(x + 8).
void putParity(uint8_t* octets, uint8_t mask) {
    constexpr uint8_t divisor[] = {0x0E, 0x38, 0x40};
    uint8_t rest[12] = {};
    std::copy_n(octets, 9, rest);
    for (size_t i = 0; i < 9; i++) {
        for (size_t k = 0; k < 3; k++) rest[i + 1 + k] ^= times(rest[i], divisor[k]);
    }
    for (size_t i = 9; i < 12; i++) octets[i] = rest[i] ^ mask;
}

void putCheck(const TypeRow& row, uint8_t* octets) {
    switch (row.check) {
        case CHECK_NONE:
            break;
        case CHECK_CRC: {
            const uint16_t crc = siteBurst_Crc({octets, 10});
            octets[10] = static_cast<uint8_t>(crc >> 8 ^ row.mask);
            octets[11] = static_cast<uint8_t>(crc ^ row.mask);
            break;
        }
        case CHECK_REED_SOLOMON:
            putParity(octets, row.mask);
            break;
        case CHECK_SUM:
            octets[9] = static_cast<uint8_t>(std::accumulate(octets, octets + 9, 0) % 31);
            break;
    }
}

// --- Words

std::string partiesText(uint32_t source, uint32_t target, bool isGroup) {
    return std::to_string(source) + (isGroup ? " to group " : " to ") + std::to_string(target);
}

std::string privacyText(const SiteBurst& burst) {
    return (burst.content[0] & 0x20 ? "to group " : "to ") +
           std::to_string(siteBurst_Address(burst, 7)) + ", algorithm " +
           std::to_string(burst.content[0] & 7) + ", key number " +
           std::to_string(burst.content[2]);
}

std::string linkControlText(const SiteBurst& burst) {
    constexpr uint8_t EMERGENCY = 0x80, PRIVACY = 0x40;
    const uint8_t opcode = siteBurst_Opcode(burst);
    if (opcode == END_OF_DATA) {
        return "TD_LC " + partiesText(siteBurst_Address(burst, 5), siteBurst_Address(burst, 2),
                                      burst.content[8] & 0x80);
    }
    if (opcode != GROUP_VOICE && opcode != UNIT_VOICE) return "FLCO " + std::to_string(opcode);
    const uint8_t options = burst.content[2];
    return partiesText(siteBurst_Address(burst, 6), siteBurst_Address(burst, 3),
                       opcode == GROUP_VOICE) +
           (options & EMERGENCY ? ", emergency" : "") + (options & PRIVACY ? ", privacy" : "");
}

std::string controlText(const SiteBurst& burst) {
    constexpr uint8_t PREAMBLE = 0x3D, ANSWER = 0x80;
    enum Parties : uint8_t { TARGET_FIRST, SOURCE_FIRST, SOURCE_ONLY, ASKER_FIRST };
    constexpr struct {
        uint8_t featureSet;
        uint8_t opcode;
        const char* name;
        Parties parties;
    } blocks[] = {
        {0x00, 0x04, "UU_V_Req"},
        {0x00, 0x05, "UU_Ans_Rsp"},
        {0x00, 0x26, "NACK_Rsp", SOURCE_FIRST},
        {0x00, 0x38, "BS_Dwn_Act", SOURCE_ONLY},
        {0x00, PREAMBLE, "Pre_CSBK"},
        {0x10, 0x1D, "Remote_Monitor", SOURCE_FIRST},
        {0x10, 0x1F, "Call_Alert"},
        {0x10, 0x20, "Ack_Rsp"},
        {0x10, 0x24, "Ext_Fnct", ASKER_FIRST},
        {0x10, 0x27, "Emergency_Alarm"},
    };
    const uint32_t first = siteBurst_Address(burst, 4), second = siteBurst_Address(burst, 7);
    for (const auto& [featureSet, opcode, name, parties] : blocks) {
        if (featureSet != siteBurst_FeatureSet(burst) || opcode != siteBurst_Opcode(burst))
            continue;
        const std::string head = std::string(name) + " ";
        switch (parties) {
            case TARGET_FIRST:
                return head +
                       partiesText(second, first, opcode == PREAMBLE && burst.content[2] & 0x40);
            case SOURCE_FIRST:
                return head + partiesText(first, second, false);
            case SOURCE_ONLY:
                return head + "from " + std::to_string(second);
            case ASKER_FIRST:
                if (burst.content[3] & ANSWER) return head + partiesText(second, first, false);
                return head + partiesText(first, second, false);
        }
    }
    return "CSBK " + std::to_string(siteBurst_Opcode(burst)) + " of feature set " +
           std::to_string(siteBurst_FeatureSet(burst));
}

std::string dataHeaderText(const SiteBurst& burst) {
    constexpr uint8_t PROPRIETARY = 15;
    constexpr const char* formats[16] = {
        "UDT", "response", "unconfirmed",        "confirmed", "", "", "", "", "", "", "",
        "",    "",         "defined short data", "short data"};
    const uint8_t format = burst.content[0] & 0x0F;
    if (format == PROPRIETARY) return "proprietary";
    return partiesText(siteBurst_Address(burst, 5), siteBurst_Address(burst, 2),
                       burst.content[0] & 0x80) +
           ", " + (*formats[format] != 0 ? formats[format] : "format " + std::to_string(format));
}

}  // namespace

SiteBurst siteBurst_Make(SiteBurstType type, std::span<const uint8_t> information) {
    SiteBurst burst{.type = type};
    std::ranges::copy(information, burst.content);
    if (const TypeRow* row = rowOf(burst)) putCheck(*row, burst.content);
    return burst;
}

SiteBurst siteBurst_Idle() {
    constexpr uint8_t pattern[] = {0xFF, 0x83, 0xDF, 0x17, 0x32, 0x09,
                                   0x4E, 0xD1, 0xE7, 0xCD, 0x8A, 0x91};
    return siteBurst_Make(SITE_IDLE, pattern);
}

bool siteBurst_IsSound(const SiteBurst& burst) {
    const TypeRow* row = rowOf(burst);
    if (row == nullptr) return false;
    SiteBurst right = burst;
    putCheck(*row, right.content);
    return std::ranges::equal(right.content, burst.content);
}

uint16_t siteBurst_Crc(std::span<const uint8_t> octets) {
    unsigned rest = 0;
    for (const uint8_t octet : octets) {
        for (int bit = 7; bit >= 0; bit--) {
            rest = rest << 1 ^ ((rest >> 15 ^ octet >> bit) & 1 ? 0x1021 : 0);
        }
    }
    return static_cast<uint16_t>(~rest);
}

uint8_t siteBurst_Opcode(const SiteBurst& burst) { return burst.content[0] & 0x3F; }
uint8_t siteBurst_FeatureSet(const SiteBurst& burst) { return burst.content[1]; }

uint32_t siteBurst_Address(const SiteBurst& burst, size_t firstOctet) {
    const uint8_t* octets = burst.content + firstOctet;
    return static_cast<uint32_t>(octets[0] << 16 | octets[1] << 8 | octets[2]);
}

bool siteBurst_NamesCall(const SiteBurst& burst) {
    const bool isLinkControl = burst.type == SITE_VOICE_HEADER || burst.type == SITE_TERMINATOR ||
                               burst.type == SITE_SPEECH;
    return isLinkControl &&
           (siteBurst_Opcode(burst) == GROUP_VOICE || siteBurst_Opcode(burst) == UNIT_VOICE);
}

bool siteBurst_IsTalking(const SiteBurst& burst) {
    return burst.type == SITE_VOICE_HEADER || burst.type == SITE_PI_HEADER ||
           burst.type == SITE_SPEECH;
}

bool siteBurst_IsOfPacket(const SiteBurst& burst) {
    return burst.type >= SITE_MBC_HEADER && burst.type <= SITE_RATE_1 && burst.type != SITE_IDLE;
}

size_t siteBurst_Length(const SiteBurst& burst) {
    const TypeRow* row = rowOf(burst);
    return row != nullptr ? row->octets : 12;
}

std::string siteBurst_Hex(const SiteBurst& burst) {
    return siteBits_Hex({burst.content, siteBurst_Length(burst)});
}

std::string siteBurst_Text(const SiteBurst& burst) {
    const TypeRow& row = *rowOf(burst);
    return row.name + (row.says != nullptr ? row.says(burst) : "") + "  " + siteBurst_Hex(burst);
}

std::string siteBurst_FaultOf(const SiteBurst& burst, bool isClear, uint16_t colourCode) {
    const auto line = [&](const std::string& fault) {
        return "? " + fault + "  " + siteBurst_Hex(burst);
    };
    if (!isClear) return line("collision");
    if (burst.colourCode != colourCode)
        return line("colour code " + std::to_string(burst.colourCode));
    if (!siteBurst_IsSound(burst)) return line("burst of type " + std::to_string(burst.type));
    return {};
}
