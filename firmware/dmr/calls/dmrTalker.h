// Who talks in a trunked DMR call (dmrTa_): his address, his name (talker alias, ETSI TS 102 361-2)
// and his position as they come beside his speech; and the name that this radio sends. In the CP
// task.
#pragma once
#include <string_view>

#include "dmr/formats/dmrLc.h"

void dmrTa_SetTalker(uint32_t unit, uint16_t callFlags);  // 0: nobody
void dmrTa_SetLcSource(uint32_t unit);                    // whose positions come now
void dmrTa_OnLinkControl(const DmrMsg& linkControl);

void dmrTa_InstallOwnAlias();  // for each over, until the MAC is closed

// --- An alias and its link controls: a header, and up to three blocks

enum DmrAliasFormat : uint8_t { DMR_ALIAS_7_BIT, DMR_ALIAS_8_BIT, DMR_ALIAS_UTF8, DMR_ALIAS_UTF16 };
constexpr size_t DMR_ALIAS_PARTS = 4;

// Gives their number; 0: the name, in UTF-8, is empty or too long.
size_t dmrTa_BuildOwnAlias(DmrAliasFormat format, std::string_view name,
                           DmrLcOctets (&parts)[DMR_ALIAS_PARTS]);

struct DmrAliasCollection {
    DmrAliasFormat format;
    uint8_t length;  // characters; in UTF-8 octets
    uint8_t parts;   // that have come
    uint8_t octets[DMR_ALIAS_PARTS * sizeof DmrLcAlias::octets];
};
// Both: true when the alias is complete. A block out of its turn drops what has come.
bool dmrTa_OnHeader(DmrAliasCollection* alias, const DmrLcAlias& header);
bool dmrTa_OnBlock(DmrAliasCollection* alias, const DmrLcAlias& block);
size_t dmrTa_GetText(const DmrAliasCollection& alias, std::span<char> utf8);  // gives its length
