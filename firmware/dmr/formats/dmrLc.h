// DMR link control (LC, ETSI TS 102 361-1 and -2): what travels beside speech: link control, its
// short form, and the header that tells the key of encrypted speech. In the CP task.
#pragma once
#include <array>

#include "dmr/formats/dmrMsg.h"
#include "dmr/formats/dmrPosFormats.h"
#include "platform/BaseLibrary/boundedList.h"

constexpr size_t DMR_LC_SIZE = 9;
using DmrLcOctets = std::array<uint8_t, DMR_LC_SIZE>;

enum DmrLcKind : uint32_t {
    DMR_LC_GROUP_VOICE = 0,
    DMR_LC_UNIT_VOICE = 1,
    DMR_LC_POSITION_A1 = 2,  // each in two parts
    DMR_LC_POSITION_A2 = 3,
    DMR_LC_POSITION_B1 = 4,
    DMR_LC_POSITION_B2 = 5,
    DMR_LC_GRANT_GROUP_VOICE = 6,
    DMR_LC_GRANT_BROADCAST = 7,
    DMR_LC_GRANT_GROUP_DATA = 8,
    DMR_LC_GROUP_VOICE_10 = 9,  // feature set 0x10
    DMR_LC_UNIT_VOICE_10 = 10,
    DMR_LC_PAYLOAD = 11,
    DMR_LC_POSITION_C1 = 12,
    DMR_LC_POSITION_C2 = 13,
    DMR_LC_GPS_INFO = 14,
    DMR_LC_ALIAS_HEADER = 15,
    DMR_LC_ALIAS_BLOCK = 16,
};

struct DmrLcHeader {
    bool protectFlag;
    uint8_t flco;
    uint8_t fid;
};
enum DmrServiceOption : uint8_t {  // added up
    DMR_OPTION_PRIORITY = 0x03,
    DMR_OPTION_BROADCAST = 0x08,
    DMR_OPTION_PRIVACY = 0x40,
    DMR_OPTION_EMERGENCY = 0x80,
};
struct DmrLcVoiceUser : DmrLcHeader {  // Grp_V_Ch_Usr, UU_V_Ch_Usr
    uint8_t serviceOptions;
    uint32_t target;
    uint32_t source;
};
DmrLcVoiceUser dmrLc_VoiceUser(bool toGroup, bool encrypted, uint8_t serviceOptions,
                               uint32_t target, uint32_t source);
constexpr bool dmrLc_IsVoiceUser(uint32_t kind) {
    return kind == DMR_LC_GROUP_VOICE || kind == DMR_LC_UNIT_VOICE ||
           kind == DMR_LC_GROUP_VOICE_10 || kind == DMR_LC_UNIT_VOICE_10;
}

struct DmrLcPayload : DmrLcHeader {
    uint8_t payload[7];
};
struct DmrLcGpsInfo : DmrLcHeader {  // GPS_Info
    uint8_t positionError;
    uint32_t longitude;  // 25 bits
    uint32_t latitude;   // 24 bits
};
struct DmrLcGrant : DmrLcHeader {
    uint16_t channel;
    bool logicalSlot;
    bool lateEntry;
    bool hiRate;
    bool offset;
    bool emergency;
    uint32_t talkgroup;
};
struct DmrLcAlias : DmrLcHeader {  // talker alias; a name's header has 6 octets of it, each block 7
    uint8_t aliasFormat;
    uint8_t aliasLength;
    bool firstBit;
    uint8_t octets[7];
};
struct DmrLcPosition : DmrLcHeader, DmrPosReport {  // as it travels: fractions aren't scaled back
    uint8_t part;
};

// The message's kind is a DmrLcKind.
[[nodiscard]] bool dmrLc_Parse(std::span<const uint8_t, DMR_LC_SIZE> octets, DmrMsg** out);

DmrLcOctets dmrLc_BuildVoiceUser(const DmrLcVoiceUser& lc);
DmrLcOctets dmrLc_BuildPayload(const DmrLcPayload& lc);
DmrLcOctets dmrLc_BuildGpsInfo(const DmrLcGpsInfo& lc);
BoundedList<DmrLcOctets, 2> dmrLc_BuildPosition(const DmrPosReport& report);  // its parts
DmrLcOctets dmrLc_BuildAliasHeader(const DmrLcAlias& lc);
DmrLcOctets dmrLc_BuildAliasBlock(const DmrLcAlias& lc);

struct DmrPrivacyHeader {  // PI header
    bool group;
    uint8_t algorithm;
    uint8_t fid;  // 0x10
    uint8_t keyId;
    uint32_t initialisationValue;
    uint32_t target;
};
constexpr size_t DMR_PI_SIZE = 10;
std::array<uint8_t, DMR_PI_SIZE> dmrPi_Build(const DmrPrivacyHeader& header);
[[nodiscard]] bool dmrPi_Parse(const uint8_t (&octets)[DMR_PI_SIZE], DmrMsg** out);

enum DmrSlcKind : uint32_t {
    DMR_SLC_NULL = 0,             // Nul_Msg
    DMR_SLC_ACTIVITY = 1,         // Act_Updt
    DMR_SLC_CONTROL_CHANNEL = 2,  // C_SYS_Parms, of ETSI TS 102 361-4 as the next one
    DMR_SLC_PAYLOAD_CHANNEL = 3,  // P_SYS_Parms
    DMR_SLC_12 = 4,
};
struct DmrShortLc {  // members of another kind are 0
    DmrSlcKind slcKind;
    uint32_t nullData;

    uint8_t activity1, activity2;
    uint8_t hash1, hash2;
    uint8_t hashMatch;

    uint16_t systemCode;
    bool registrationRequired;
    uint16_t slotCounter;

    bool flag;
    uint16_t value12;
};
constexpr size_t DMR_SLC_SIZE = 4;
[[nodiscard]] bool dmrSlc_Parse(const uint8_t (&octets)[DMR_SLC_SIZE], DmrShortLc* out);

uint8_t dmrAddr_Hash8(uint32_t address);
// Whose hashes the radio's conventional identity has: 1 own and 2 group in the first, 8 and 16 in
// the second.
uint8_t dmrAddr_HashMatch(uint8_t hash1, uint8_t hash2);
