// Makes the radio's databases equal to a personality, or a personality to them. Only what differs
// goes over the cable. A result is a complaint, empty when all went well.
#pragma once
#include "personality/personality.h"
#include "tools/program/port.h"

using TransferProgress = std::function<void(size_t done, size_t all)>;  // bytes

struct Transferred {
    size_t tables;
    size_t bytes;
    std::vector<uint32_t> lackingKeys;        // privacy keys that only another radio has
    std::vector<uint32_t> systemsWithoutKey;  // whose sites know such a one
    bool leavesContacts;                      // its user's, of which the pages have others
};

// What belongs to this one radio stays unless everything is asked for: its calibration, its serial
// number, its user's own directory. A radio that has none gets them. Its key for updates stays,
// too, unless the pages name one; where it has none either, it gets its owner's.
std::string transfer_ToRadio(Port& port, Personality personality, bool everything,
                             const TransferProgress& progress, Transferred& transferred,
                             const Elements& ownersKey = {});
std::string transfer_FromRadio(Port& port, Personality& personality,
                               const TransferProgress& progress, Transferred& transferred);
