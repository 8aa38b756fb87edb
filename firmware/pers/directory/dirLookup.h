// Names of those who call or are called, from the user's own directory first, else from the
// programmed one. Keeps an index of the user's entries, which it builds in steps; until that is
// done, only programmed entries are found. In the task PERS.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "pers/interface/directoryMessages.h"
#include "pers/interface/trunkMessages.h"

void dirLookup_BuildIndex();  // after an edit, and when the mode or the trunked system is another

// All answer false, with an empty text, when there is no name. With its group, the name of an
// entry's team follows on a line of its own.

// --- On conventional channels

bool dirLookup_NameForNumber(uint32_t number, uint16_t profile, bool withGroup, char* text,
                             size_t size, bool* groupAppended = nullptr,
                             uint16_t* record = nullptr);
bool dirLookup_NameForCode(const char* code, bool withGroup, std::span<char> text);
bool dirLookup_NameForDialText(const char* dialText, uint16_t profile, std::span<char> text,
                               uint16_t* record = nullptr);  // the user's entries only

// The user's entry itself.
bool dirLookup_FindNumber(uint32_t number, uint16_t profile, uint16_t* record);
bool dirLookup_FindCode(const char* code, uint16_t* record);

// --- On a trunked system, where several entries may have one address for different kinds of call

struct TrunkParty {
    uint16_t prefix;
    uint16_t ident;
    bool isUnit;
    uint16_t flags;  // TrunkCallFlags
};

constexpr uint8_t DIR_EXACT_MATCH = 5;
struct DirectoryMatch {
    uint16_t record;
    uint8_t priority;  // how well the kind of call fits
};
bool dirLookup_FindBinding(const TrunkParty& party, DirectoryMatch* match);  // the user's entries

struct DirectoryNameForm {
    bool withGroup;
    bool withAddress;     // on a last line:
    const char* address;  // this text; null or empty: the entry's own address
};
// A position word that isn't 0 names the entry; else it is set.
bool dirLookup_NameForAddress(const TrunkParty& party, const DirectoryNameForm& form,
                              uint16_t* positionWord, std::span<char> text,
                              bool* groupAppended = nullptr);
