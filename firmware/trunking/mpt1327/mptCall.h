// What the procedures of MPT1327 share about the call that is set up or under way, and whom an
// address means. In the MPT task.
#pragma once
#include "trunking/codewords/mptTemplates.h"
#include "trunking/system/signallingOps.h"

enum MptCallPhase : uint32_t {
    MPT_PHASE_INACTIVE,
    MPT_PHASE_OUTGOING,
    MPT_PHASE_INCOMING,
    MPT_PHASE_PAYLOAD,  // on a traffic channel
};
MptCallPhase mpt_GetCallPhase();
void mpt_SetCallPhase(MptCallPhase phase);

enum MptServiceStatus : uint8_t {  // the radio waits for the site, and so takes no other system
    MPT_WAITS_OUTGOING = 0x01,
    MPT_WAITS_INCOMING = 0x02,
    MPT_WAITS_REGISTRATION = 0x04,
};

struct MptCall {
    uint8_t serviceStatus;
    uint16_t incomingWord;  // its TrunkFlags
    uint8_t callControl;    // its TrunkExtension
    bool dataCall;
    bool alertPending;  // the user hasn't reacted to it

    bool isSpecialEmergency() const { return callControl & TRUNK_EXTENSION_ON; }
};
MptCall& mpt_Call();
void mpt_InitCall();

// --- Addresses

constexpr TrunkAddress MPT_NO_ADDRESS{TRUNK_SCHEME_MPT, 0};
TrunkAddress mpt_Address(uint16_t prefix, uint16_t ident);

struct MptParty {
    uint8_t prefix;
    uint16_t ident;

    bool operator==(const MptParty&) const = default;
};
MptParty mpt_PartyOf(TrunkAddress address);
MptParty mpt_OwnParty();

enum MptAddrMatch : uint8_t {
    MPT_MATCH_OWN = 0x01,  // IDENT1
    MPT_MATCH_GROUP = 0x02,
    MPT_MATCH_ALL = 0x04,
    MPT_MATCH_CALLER = 0x08,  // IDENT2 is the radio
    MPT_MATCH_CALLER_GROUP = 0x10,
    MPT_MATCH_CALLER_ALL = 0x20,
    MPT_MATCH_DEMAND = 0x40,  // an Aloha for the radio alone, or for one of its groups
};
constexpr uint16_t MPT_NO_IDENT = 0xFFFF;
constexpr uint8_t MPT_ADDRESS_BITS = 20;
// Only so many low bits of an address count.
uint8_t mpt_MatchAddresses(uint8_t prefix, uint16_t ident1, uint16_t ident2 = MPT_NO_IDENT,
                           uint8_t bits = MPT_ADDRESS_BITS);
bool mpt_IsOwnAddress(uint8_t prefix, uint16_t ident, uint8_t bits);
bool mpt_IsOwnOrGroupAddress(uint8_t prefix, uint16_t ident, uint8_t bits);
uint16_t mpt_CallFlagsOf(uint8_t addrMatch);  // TRUNK_FLAG_GROUP, TRUNK_FLAG_ALL

// The caller as the call manager shows him; a gateway's ident names nobody.
TrunkAddressBlock mpt_CallerBlock(uint16_t ident2, TrunkAddress caller, bool isKnown);
