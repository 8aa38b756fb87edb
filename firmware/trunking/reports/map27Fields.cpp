#include "trunking/reports/map27Fields.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/map27Terminal.h"

namespace {

enum AddressKind : uint8_t { ADDRESS_PLAIN, ADDRESS_DIGITS, ADDRESS_GROUP, ADDRESS_EXTENSION };

struct DataTypeRow {
    TermDataCode code;
    TrunkDataType type;
};
constexpr DataTypeRow dataTypes[] = {
    // of two codes for a type, the first one is sent
    {{0}, TRUNK_DATA_BITS},
    {{8}, TRUNK_DATA_BINARY},
    {{9}, TRUNK_DATA_DIGITS},
    {{1}, TRUNK_DATA_DIGITS},
    {{10}, TRUNK_DATA_TEXT_5},
    {{2}, TRUNK_DATA_TEXT_5},
    {{11}, TRUNK_DATA_TEXT_7},
    {{14}, TRUNK_DATA_GROUP_LIST},
    {{15}, TRUNK_DATA_TEXT_8},
    {{3}, TRUNK_DATA_NMEA},
    {{4}, TRUNK_DATA_IP_ADDRESS},
    {{5}, TRUNK_DATA_TEXT_16},
    {{6}, TRUNK_DATA_ADDRESSES},
    {{TERM_DATA_EXTENDED, 1}, TRUNK_DATA_POSITION_COARSE},
    {{TERM_DATA_EXTENDED, 4}, TRUNK_DATA_SPEECH_A1},
    {{TERM_DATA_EXTENDED, 5}, TRUNK_DATA_SPEECH_A2},
    {{TERM_DATA_EXTENDED, 6}, TRUNK_DATA_SPEECH_B1},
    {{TERM_DATA_EXTENDED, 7}, TRUNK_DATA_SPEECH_B2},
    {{TERM_DATA_EXTENDED, 8}, TRUNK_DATA_POSITION_ALTITUDE},
    {{TERM_DATA_EXTENDED, 8}, TRUNK_DATA_POSITION_FINE},  // begins like that one
    {{TERM_DATA_EXTENDED, 9}, TRUNK_DATA_SPEECH_C1},
    {{TERM_DATA_EXTENDED, 10}, TRUNK_DATA_SPEECH_C2},
    {{TERM_DATA_EXTENDED, 11}, TRUNK_DATA_BOARD_NAME},
    {{TERM_DATA_EXTENDED, 12}, TRUNK_DATA_VERSION_TEXT},
    {{TERM_DATA_EXTENDED, 13}, TRUNK_DATA_DATABASE_NUMBER},
    {{TERM_DATA_EXTENDED, 14}, TRUNK_DATA_ALIAS},
    {{TERM_DATA_EXTENDED, 15}, TRUNK_DATA_VERSION},
    {{TERM_DATA_EXTENDED, 16}, TRUNK_DATA_SPEECH_GPS_INFO},
};

TrunkAddressBlock digitsBlock(uint16_t ident, TermBytes digits) {
    TrunkAddressBlock block{.form = ident == TERM_IDENT_PSTN ? TRUNK_FORM_PSTN : TRUNK_FORM_PABX};
    block.digitCount = 2 * digits.size() - ((digits.back() & 0xF) == 0xF ? 1 : 0);
    std::ranges::copy(digits, block.digits);
    return block;
}

// It is a group of the own MPT1327 fleet.
bool callMgr_TermIsOwnSystem(TrunkAddress address) {
    return tcfg_GetNumberingScheme() != TRUNK_SCHEME_LONG && address.scheme != TRUNK_SCHEME_LONG &&
           tcfg_IsFleetGroupAddress(address);
}

}  // namespace

TermMessage& TermMessage::add(TermBytes more) {
    for (const uint8_t byte : more) bytes.add(byte);
    return *this;
}

TermMessage& TermMessage::add(std::initializer_list<uint32_t> more) {
    for (const uint32_t value : more) bytes.add(static_cast<uint8_t>(value));
    return *this;
}

TermMessage& TermMessage::add16(uint16_t value) { return add(Be16(value).bytes); }
TermMessage& TermMessage::add24(uint32_t value) { return add({value >> 16}).add16(value); }
TermMessage& TermMessage::add32(uint32_t value) { return add(Be32(value).bytes); }

TermMessage& TermMessage::addAddress(TrunkAddress address) {
    return addAddress(trunkAddr_Split({tcfg_GetNumberingScheme(), address.value}));
}

TermMessage& TermMessage::addAddress(TrunkAddressParts address) {
    if (address.scheme == TRUNK_SCHEME_LONG)
        return add24(address.prefix << 15 | (address.ident & 0x7FFF));
    return add({address.prefix}).add16(address.ident);
}

void TermMessage::send(TermBytes data) const { callMgr_TermSend(bytes, data); }

void TermMessage::sendUpTo(size_t longest, int errorCode) const {
    if (bytes.size() <= longest) return send();
    sysErr_Record(errorCode, bytes.size(), longest);
}

uint32_t callMgr_TermRead24(TermBytes field) { return field[0] << 16 | field[1] << 8 | field[2]; }

std::optional<TrunkAddress> callMgr_TermReadAddress(TermBytes field) {
    const uint32_t value = callMgr_TermRead24(field);
    if (tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG)
        return TrunkAddress{TRUNK_SCHEME_LONG, value};
    const TrunkAddressParts parts{TRUNK_SCHEME_MPT, field[0], static_cast<uint16_t>(value)};
    const bool isShort = parts.prefix <= 0x7F && parts.ident <= 0x1FFF;
    if (isShort) return trunkAddr_Join(parts);
    if (value > 0xFF1FFF) return TrunkAddress{TRUNK_SCHEME_MPT, value};
    return {};
}

TermParty callMgr_TermDecodeAddress(TermBytes message) {
    const uint8_t descriptor = message[1 + TERM_ADDRESS_SIZE];
    const TermBytes more = message.subspan(2 + TERM_ADDRESS_SIZE, descriptor & 0xF);
    TermParty party{.rest = message.subspan(2 + TERM_ADDRESS_SIZE + more.size())};
    const std::optional<TrunkAddress> address = callMgr_TermReadAddress(message.subspan(1));
    if (!address) return party;
    const uint16_t ident = trunkAddr_Split(*address).ident;
    const auto kind = static_cast<AddressKind>(descriptor >> 4);
    switch (kind) {
        case ADDRESS_PLAIN:
        case ADDRESS_GROUP:
            party.block = trunkAddr_Block(*address);
            if (kind == ADDRESS_GROUP || callMgr_TermIsOwnSystem(*address))
                party.callFlags = TRUNK_FLAG_GROUP;
            break;
        case ADDRESS_DIGITS:
            if (!more.empty()) party.block = digitsBlock(ident, more);
            break;
        case ADDRESS_EXTENSION:
            if (!more.empty())
                party.block = {.form = TRUNK_FORM_EXTENSION,
                               .extension = ident,
                               .exchange = static_cast<uint8_t>(more[0] >> 4)};
            break;
    }
    party.isValid = party.block.form != TRUNK_FORM_NONE;
    return party;
}

TrunkDataType callMgr_TermDataType(TermDataCode code) {
    const auto* row = std::ranges::find(dataTypes, code, &DataTypeRow::code);
    return row != std::end(dataTypes) ? row->type : TRUNK_DATA_UNKNOWN;
}

std::optional<TermDataCode> callMgr_TermDataCode(TrunkDataType type) {
    for (const DataTypeRow& row : dataTypes) {
        if (row.type == type) return row.code;
    }
    return {};
}
