// The two numbers of a channel. Users, lists, scans and calls know it by its entry: a row in a
// zone, with a number and a name (table channelEntry). The entry says which radio channel it is: a
// pair of frequencies with its signalling (table channel). In the pages of personality both numbers
// are equal; the settings of other tools may number them differently.
#pragma once
#include <cstdint>

// A number that only counts in its own table. One that is written in the code is taken as it
// stands; a variable must say what it is.
template <class Table>
struct RecordNumber {
    uint16_t record;

    RecordNumber() = default;
    consteval RecordNumber(int constant) : record(static_cast<uint16_t>(constant)) {}
    template <class Value>
    explicit constexpr RecordNumber(Value value) : record(static_cast<uint16_t>(value)) {}
    constexpr operator uint16_t() const { return record; }
};

using ChannelEntry = RecordNumber<struct ChannelEntryTable>;
using RadioChannel = RecordNumber<struct RadioChannelTable>;

constexpr ChannelEntry ENTRY_NONE = 0xFFFF;
constexpr RadioChannel RADIO_CHANNEL_NONE = 0xFFFF;

// In place of an entry, where that is said.
constexpr ChannelEntry CHANNEL_OF_SYSTEM = 0xFFFE;  // the trunked system in use
constexpr ChannelEntry CHANNEL_INVALID = 0xFFFD;    // recorded as an error
