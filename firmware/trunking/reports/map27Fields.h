// What the messages of a MAP27 terminal are made of (callMgr_Term...): address fields, the codes of
// data types, and a message as it is put together. Only for the modules that speak to the terminal.
#pragma once
#include <initializer_list>
#include <optional>
#include <span>

#include "platform/BaseLibrary/boundedList.h"
#include "trunking/system/signallingOps.h"

using TermBytes = std::span<const uint8_t>;

// What no longer fits is dropped; no message that is sent comes near that.
struct TermMessage {
    BoundedList<uint8_t, 256> bytes;

    explicit TermMessage(uint8_t type) : bytes{{type}, 1} {}
    TermMessage& add(TermBytes more);
    TermMessage& add(std::initializer_list<uint32_t> more);  // a byte of each
    TermMessage& add16(uint16_t value);
    TermMessage& add24(uint32_t value);
    TermMessage& add32(uint32_t value);
    TermMessage& addAddress(TrunkAddress address);
    TermMessage& addAddress(TrunkAddressParts address);

    void send(TermBytes data = {}) const;                // the data follow it, however many
    void sendUpTo(size_t longest, int errorCode) const;  // a longer one is recorded instead
};

constexpr size_t TERM_ADDRESS_SIZE = 3;
constexpr uint16_t TERM_IDENT_PSTN = 8101;
constexpr uint16_t TERM_IDENT_PABX = 8102;

uint32_t callMgr_TermRead24(TermBytes field);
// None: the system has no such address.
std::optional<TrunkAddress> callMgr_TermReadAddress(TermBytes field);

// An address field, a byte that says what it is, and as many more as that one says.
struct TermParty {
    bool isValid;
    TrunkAddressBlock block;
    uint16_t callFlags;  // a group's, where the terminal or the own fleet's range says so
    TermBytes rest;      // of the message
};
TermParty callMgr_TermDecodeAddress(TermBytes message);  // its length has been checked

// Data types go by a code of four bits; behind one of them follows a byte with a further code.
constexpr uint8_t TERM_DATA_EXTENDED = 7;
struct TermDataCode {
    uint8_t code;
    uint8_t extended;  // 0 behind the others

    bool operator==(const TermDataCode&) const = default;
};
TrunkDataType callMgr_TermDataType(TermDataCode code);  // or TRUNK_DATA_UNKNOWN
std::optional<TermDataCode> callMgr_TermDataCode(TrunkDataType type);
