#include "dmr/calls/dmrTalker.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrUdtRecords.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/mac/dmrMac.h"
#include "platform/BaseLibrary/textCodec.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint8_t FLCO_ALIAS_HEADER = 4;  // its blocks have the next ones
constexpr uint8_t FLCO_SHORT_NAME = 8;
constexpr size_t PART_SIZE = sizeof DmrLcAlias::octets;

constinit struct {
    uint32_t talker;
    uint16_t callFlags;
    bool awaitsName;
    std::optional<uint32_t> lcSource;
    DmrAliasCollection alias;
} self{};

// The parts of an alias, one behind the other, are a string of bits. Of its first octet, where the
// header has format and length, only the last bit belongs to the name.
struct AliasLayout {
    TextCodec codec;
    uint16_t firstBit;
    uint16_t width;
    uint8_t longest;
};
constexpr AliasLayout layouts[] = {{TEXT_CODEC_ASCII, 7, 7, 31},
                                   {TEXT_CODEC_CODEPAGE, 8, 8, 27},
                                   {TEXT_CODEC_UTF8, 8, 8, 27},
                                   {TEXT_CODEC_UTF16BE, 8, 16, 13}};

size_t partsOf(const DmrAliasCollection& alias) {
    const AliasLayout& layout = layouts[alias.format];
    return (layout.firstBit + alias.length * layout.width + 8 * PART_SIZE - 1) / (8 * PART_SIZE);
}

// Text has octets, of which a character of 16 bits takes two.
size_t octetsOf(const DmrAliasCollection& alias) {
    return alias.format == DMR_ALIAS_UTF16 ? 2 * alias.length : alias.length;
}
BitField placeOfOctet(const DmrAliasCollection& alias, size_t index) {
    const AliasLayout& layout = layouts[alias.format];
    const uint16_t width = std::min<uint16_t>(layout.width, 8);
    return {static_cast<uint16_t>(layout.firstBit + index * width), width};
}

size_t toUtf8(std::span<char> utf8, TextCodec codec, TextSource text, int error) {
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({utf8.data(), utf8.size() - 1}, &length, codec, TEXT_CODEC_UTF8, text);
    if (status != TEXT_OK && text.size != 0) sysErr_Record(error, status);
    utf8[length] = '\0';
    return strlen(utf8.data());
}

// --- Received

void dmrTa_SendText(std::string_view name) {
    self.awaitsName = false;
    hunt_SendCallMgrText(name, dmrCall_Address(self.talker), self.callFlags, TALKER_TEXT_UTF8);
}

void onShortName(const DmrLcPayload& lc) {
    char name[DMR_ALIAS_SIZE];
    const size_t octets = std::ranges::find(lc.payload, 0) - lc.payload;
    dmrTa_SendText({name, toUtf8(name, TEXT_CODEC_CODEPAGE, {lc.payload, octets}, 259)});
}

void onAliasPart(bool isHeader, const DmrLcAlias& part) {
    if (!(isHeader ? dmrTa_OnHeader : dmrTa_OnBlock)(&self.alias, part)) return;
    char name[DMR_ALIAS_SIZE];
    dmrTa_SendText({name, dmrTa_GetText(self.alias, name)});
}

void forwardPosition(const DmrMsg& linkControl) {
    if (!self.lcSource) return;
    hunt_SendCallMgrBlocks(trunkAddr_Block(dmrCall_Address(*self.lcSource)), 0,
                           dmrUdtRec_LinkControl(linkControl), 0);
}

// --- Sent

DmrLcOctets buildShortName(std::string_view name) {
    DmrLcPayload lc{{.flco = FLCO_SHORT_NAME, .fid = DMR_MAKER_FID}};
    const TextStatus status =
        baseLib_TextConvertCore({lc.payload, sizeof lc.payload}, nullptr, nullptr, TEXT_CODEC_UTF8,
                                TEXT_CODEC_CODEPAGE, {name.data(), name.size()}, sizeof lc.payload);
    if (status != TEXT_OK) sysErr_Record(265, status);
    return dmrLc_BuildPayload(lc);
}

size_t buildOwnName(DmrLcOctets (&parts)[DMR_ALIAS_PARTS]) {
    enum : uint8_t { AS_7_BIT, AS_8_BIT, AS_UTF16, AS_SHORT_NAME, AS_UTF8 };
    if (!dmrTrunkCfg_AliasPresent()) return 0;
    char name[DMR_ALIAS_SIZE];
    dmrTrunkCfg_CopyAlias(name);
    switch (dmrTrunkCfg_AliasFormat()) {
        case AS_7_BIT:
            return dmrTa_BuildOwnAlias(DMR_ALIAS_7_BIT, name, parts);
        case AS_UTF16:
            return dmrTa_BuildOwnAlias(DMR_ALIAS_UTF16, name, parts);
        case AS_UTF8:
            return dmrTa_BuildOwnAlias(DMR_ALIAS_UTF8, name, parts);
        case AS_SHORT_NAME:
            parts[0] = buildShortName(name);
            return 1;
    }
    return dmrTa_BuildOwnAlias(DMR_ALIAS_8_BIT, name, parts);
}

}  // namespace

void dmrTa_SetTalker(uint32_t unit, uint16_t callFlags) {
    self.callFlags = callFlags;
    if (unit == 0) self.lcSource.reset();
    if (std::exchange(self.talker, unit) == unit) return;
    hunt_SendCallMgrText("", dmrCall_Address(unit), callFlags, TALKER_NO_TEXT);
    self.awaitsName = unit != 0;
    self.alias = {};
}

void dmrTa_SetLcSource(uint32_t unit) { self.lcSource = unit; }

void dmrTa_OnLinkControl(const DmrMsg& linkControl) {
    switch (static_cast<DmrLcKind>(linkControl.kind)) {
        case DMR_LC_GROUP_VOICE:
        case DMR_LC_UNIT_VOICE:
        case DMR_LC_GROUP_VOICE_10:
        case DMR_LC_UNIT_VOICE_10:
            return;
        case DMR_LC_POSITION_A1:
        case DMR_LC_POSITION_A2:
        case DMR_LC_POSITION_B1:
        case DMR_LC_POSITION_B2:
        case DMR_LC_POSITION_C1:
        case DMR_LC_POSITION_C2:
        case DMR_LC_GPS_INFO:
            return forwardPosition(linkControl);
        case DMR_LC_GRANT_GROUP_VOICE:
        case DMR_LC_GRANT_BROADCAST:
        case DMR_LC_GRANT_GROUP_DATA:
            sysErr_Record(81, linkControl.kind);
            return;
        case DMR_LC_PAYLOAD:
            if (self.awaitsName) onShortName(dmrMsg_Fields<DmrLcPayload>(linkControl));
            return;
        case DMR_LC_ALIAS_HEADER:
        case DMR_LC_ALIAS_BLOCK:
            if (!self.awaitsName) return;
            return onAliasPart(linkControl.kind == DMR_LC_ALIAS_HEADER,
                               dmrMsg_Fields<DmrLcAlias>(linkControl));
    }
    sysErr_Record(96, linkControl.kind);
}

void dmrTa_InstallOwnAlias() {
    DmrLcOctets parts[DMR_ALIAS_PARTS];
    dmrMac_SetEntryList({parts, buildOwnName(parts)});
}

size_t dmrTa_BuildOwnAlias(DmrAliasFormat format, std::string_view name,
                           DmrLcOctets (&parts)[DMR_ALIAS_PARTS]) {
    if (name.empty()) return 0;
    const AliasLayout& layout = layouts[format];
    uint8_t text[2 * DMR_ALIAS_SIZE];
    size_t octets = 0;
    const TextStatus status = baseLib_TextConvert({text, sizeof text}, &octets, TEXT_CODEC_UTF8,
                                                  layout.codec, {name.data(), name.size()});
    if (status != TEXT_OK) sysErr_Record(421, status);
    DmrAliasCollection alias{format, static_cast<uint8_t>(layout.width > 8 ? octets / 2 : octets)};
    if (alias.length == 0 || alias.length > layout.longest) return 0;
    for (size_t i = 0; i < octets; i++) {
        baseLib_BitFieldWrite(placeOfOctet(alias, i), text[i], alias.octets);
    }

    DmrLcAlias header{{.flco = FLCO_ALIAS_HEADER}, format, alias.length, alias.octets[0] != 0};
    std::copy_n(&alias.octets[1], PART_SIZE - 1, header.octets);
    parts[0] = dmrLc_BuildAliasHeader(header);
    for (size_t i = 1; i < partsOf(alias); i++) {
        DmrLcAlias block{{.flco = static_cast<uint8_t>(FLCO_ALIAS_HEADER + i)}};
        std::copy_n(&alias.octets[i * PART_SIZE], PART_SIZE, block.octets);
        parts[i] = dmrLc_BuildAliasBlock(block);
    }
    return partsOf(alias);
}

bool dmrTa_OnHeader(DmrAliasCollection* alias, const DmrLcAlias& header) {
    *alias = {};
    if (header.aliasFormat >= std::size(layouts)) return false;
    *alias = {.format = static_cast<DmrAliasFormat>(header.aliasFormat),
              .length = std::min(header.aliasLength, layouts[header.aliasFormat].longest),
              .parts = 1,
              .octets = {header.firstBit}};
    std::copy_n(header.octets, PART_SIZE - 1, &alias->octets[1]);
    return alias->parts == partsOf(*alias);
}

bool dmrTa_OnBlock(DmrAliasCollection* alias, const DmrLcAlias& block) {
    if (alias->parts == 0 || alias->parts >= partsOf(*alias) ||
        block.flco != FLCO_ALIAS_HEADER + alias->parts) {
        *alias = {};
        return false;
    }
    std::ranges::copy(block.octets, &alias->octets[alias->parts++ * PART_SIZE]);
    return alias->parts == partsOf(*alias);
}

size_t dmrTa_GetText(const DmrAliasCollection& alias, std::span<char> utf8) {
    uint8_t text[DMR_ALIAS_SIZE];
    for (size_t i = 0; i < octetsOf(alias); i++) {
        text[i] = static_cast<uint8_t>(baseLib_BitFieldRead(placeOfOctet(alias, i), alias.octets));
    }
    return toUtf8(utf8, layouts[alias.format].codec, {text, octetsOf(alias)},
                  alias.format == DMR_ALIAS_UTF16 ? 84 : 94);
}
