// DMR bursts as a site knows them from ETSI TS 102 361: their checks, and what they say in words.
#pragma once
#include "sim/air/site.h"

enum SiteBurstType : uint8_t {
    SITE_PI_HEADER,
    SITE_VOICE_HEADER,
    SITE_TERMINATOR,
    SITE_CSBK,
    SITE_MBC_HEADER,
    SITE_MBC_BLOCK,
    SITE_DATA_HEADER,
    SITE_RATE_1_2,
    SITE_RATE_3_4,
    SITE_IDLE,
    SITE_RATE_1,
    SITE_USBD,
    SITE_REVERSE_CHANNEL = 15,
    SITE_SPEECH = 16,  // a superframe, by its embedded link control
};

// With the check of its type behind these octets.
SiteBurst siteBurst_Make(SiteBurstType type, std::span<const uint8_t> information);
SiteBurst siteBurst_Idle();

// Of a type that radios send, and its check holds. Blocks behind a header have none of their own.
bool siteBurst_IsSound(const SiteBurst& burst);
uint16_t siteBurst_Crc(std::span<const uint8_t> octets);  // CCITT, inverted, without a mask

uint8_t siteBurst_Opcode(const SiteBurst& burst);  // CSBKO or FLCO
uint8_t siteBurst_FeatureSet(const SiteBurst& burst);
uint32_t siteBurst_Address(const SiteBurst& burst, size_t firstOctet);

// Of a burst with link control: it names the parties of a speech call, not a name or a position.
bool siteBurst_NamesCall(const SiteBurst& burst);
bool siteBurst_IsTalking(const SiteBurst& burst);  // speech follows
// Fill between the blocks of a packet would end it, and one of them may be a frame late.
bool siteBurst_IsOfPacket(const SiteBurst& burst);
size_t siteBurst_Length(const SiteBurst& burst);  // with its check

std::string siteBurst_Hex(const SiteBurst& burst);
// Name, parties and fields of a sound one, then its octets. Control blocks of trunking are `CSBK`.
std::string siteBurst_Text(const SiteBurst& burst);
// The line for one that a site can't take. Empty: it can.
std::string siteBurst_FaultOf(const SiteBurst& burst, bool isClear, uint16_t colourCode);
