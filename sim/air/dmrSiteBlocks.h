// The messages of DMR tier III (ETSI TS 102 361-4) as a site knows them: control blocks, alone or
// in twos, and unified data transport (UDT); their fields, their bursts, and what they say in
// words.
#pragma once
#include "sim/air/siteBits.h"
#include "sim/air/siteBurst.h"

struct SiteDmr {
    static constexpr size_t BLOCK = 12, INFORMATION = 10;  // octets, with and without the check

    enum Opcode : uint32_t {
        C_ALOHA = 0x19,
        C_UDTHD,
        C_UDTHU,
        C_AHOY,
        C_ACKVIT = 0x1E,
        C_RAND,
        C_ACKD,
        C_ACKU,
        P_ACKD,
        P_ACKU,
        C_DGNAHD,
        C_DGNAHU,
        C_BCAST = 0x28,
        P_MAINT = 0x2A,
        P_CLEAR = 0x2E,
        P_PROTECT,
        PV_GRANT,
        TV_GRANT,
        BTV_GRANT,
        PD_GRANT,
        TD_GRANT,
        C_MOVE = 0x39,
    };
    enum Kind : uint32_t {
        UNIT_SPEECH,
        GROUP_SPEECH,
        UNIT_DATA,
        GROUP_DATA,
        UNIT_MESSAGE,
        GROUP_MESSAGE,
        POLL,
        STATUS,
        DIVERSION,
        ANSWER,
        MAKER_FUNCTION = 12,
        SUPPLEMENTARY,
        REGISTRATION,
        CANCEL,
    };
    enum Reason : uint32_t {
        RECIPIENT_REFUSED = 0x14,
        NOT_SUPPORTED = 0x20,
        USER_REFUSED,
        NOT_REGISTERED = 0x24,
        NOT_IN_CONTACT,
        CALL_CANCELLED,
        SYSTEM_BUSY,
        CANCEL_REFUSED = 0x29,
        REGISTRATION_DENIED = 0x2B,
        CALLED_BUSY = 0x2E,
        UNIT_ACCEPTED = 0x44,
        CALL_BACK,
        RINGING,
        UNIT_STATUS,
        UNIT_RESPONSE,
        ACCEPTED = 0x60,
        REGISTERED = 0x62,
        POLLED_STATUS,
        SITE_RESPONSE,
        SUBSCRIBED,
        QUEUED = 0xA0,
        WAIT = 0xE0,
    };
    enum Gateway : uint32_t {
        LAST_UNIT = 0xFFFCDF,
        PSTNI = 0xFFFEC0,
        PABXI,
        IPI = 0xFFFEC3,
        SUPLI,
        SDMI,
        REGI,
        MSI,
        DIVERTI = 0xFFFEC9,
        TSI,
        STUNI = 0xFFFECC,
        AUTHI,
        GPI,
        ALLMSI = 0xFFFED4,
        DGNAI = 0xFFFED6,
        TATTSI,
        MAKERI = 0xFFFEF3,
        ALL = 0xFFFFFF,
    };
    enum Format : uint32_t {
        FORMAT_ADDRESSES = 1,
        FORMAT_DIGITS,
        FORMAT_7_BITS,
        FORMAT_8_BITS,
        FORMAT_NMEA,
        FORMAT_IP,
        FORMAT_16_BITS,
        FORMAT_MAKER = 9,
        FORMAT_LIP = 11,
    };
    enum Announcement : uint32_t { TIMERS = 1, VOTE_NOW, MASS_REGISTRATION = 4, NEIGHBOUR = 6 };
    static constexpr uint32_t MAKER_FID = 0x58;

    static constexpr SiteField LAST_BLOCK{1, 1}, OPCODE{3, 6}, FID{9, 8}, TARGET{33, 24},
        SOURCE{57, 24};
    // C_RAND and C_AHOY
    static constexpr SiteField OPTIONS{17, 7}, EMERGENCY{17, 1}, BROADCAST{20, 1}, PRIORITY{22, 2},
        KIND_FLAG{24, 1}, AMBIENT{25, 1}, IS_GROUP{26, 1}, BLOCKS{27, 2}, KIND{29, 4};
    static constexpr SiteField STATUS_HIGH{19, 5}, ATTACHMENT{25, 2}, REJECTS{27, 1};
    static constexpr SiteField INFO{17, 7}, REASON{24, 8};  // acknowledgements
    // Grants and P_CLEAR
    static constexpr SiteField CHANNEL{17, 12}, TIMESLOT{29, 1}, LATE_ENTRY{30, 1},
        GRANT_EMERGENCY{31, 1}, CLEARS_GROUP{32, 1};
    // C_ALOHA, C_BCAST and C_MOVE
    static constexpr SiteField REGISTER{36, 1}, BACKOFF{37, 4}, SYSTEM_CODE{41, 16},
        ANNOUNCEMENT{17, 5}, ANNOUNCED_CHANNEL{69, 12}, MOVE_CHANNEL{45, 12};
    static constexpr SiteField UDT_GROUP{1, 1}, UDT_ANSWER{2, 1}, DPF{5, 4}, UDT_FORMAT{13, 4},
        UDT_TARGET{17, 24}, UDT_SOURCE{41, 24}, UDT_PAD{65, 5}, UDT_BLOCKS{71, 2},
        UDT_SUPPLEMENTARY{73, 1}, UDT_OPCODE{75, 6}, UDT_FIRST_ADDRESS{105, 24};

    static constexpr uint16_t COLOUR_CODE = 1;
    static constexpr uint32_t hzOf(uint32_t channel) { return 450'000'000 + channel * 12'500; }
    static constexpr uint32_t DUPLEX_HZ = 10'000'000;  // radios send so much higher
};

// Whole blocks, the first of this type; the checks are written when it is sent.
struct SiteDmrMessage {
    SiteBurstType type;
    SiteOctets octets;

    uint32_t get(SiteField field) const { return siteBits_Get(octets, field); }
    bool isUdt() const { return type == SITE_DATA_HEADER; }
    bool is(SiteDmr::Opcode opcode) const {
        return type == SITE_CSBK && get(SiteDmr::OPCODE) == opcode;
    }
    uint32_t source() const { return get(isUdt() ? SiteDmr::UDT_SOURCE : SiteDmr::SOURCE); }
};

SiteDmrMessage dmrSiteBlocks_Csbk(SiteDmr::Opcode opcode, SiteValues values);
SiteDmrMessage dmrSiteBlocks_Udt(SiteValues values, const SiteOctets& data);  // 46 octets at most
constexpr size_t SITE_MOST_UDT_OCTETS = 46;
SiteOctets dmrSiteBlocks_DataOf(const SiteDmrMessage& udt);
std::string dmrSiteBlocks_DigitsOf(const SiteDmrMessage& udt);
std::vector<uint32_t> dmrSiteBlocks_AddressesOf(const SiteDmrMessage& udt);

std::vector<SiteBurst> dmrSiteBlocks_Bursts(const SiteDmrMessage& message);
// Takes a sound burst. True: with it `message` is whole and sound.
bool dmrSiteBlocks_Receive(SiteDmrMessage& message, const SiteBurst& burst);

struct SiteTimeslot {
    uint16_t channel;
    uint8_t slot;  // 0 or 1
    bool operator==(const SiteTimeslot&) const = default;
};
std::string dmrSiteBlocks_NameOf(SiteTimeslot timeslot);
std::string dmrSiteBlocks_NameOf(uint32_t address);
std::string dmrSiteBlocks_ContentOf(const SiteDmrMessage& udt);
void dmrSiteBlocks_Trace(SiteTimeslot timeslot, SiteEvent direction, const SiteDmrMessage& message);
void dmrSiteBlocks_Trace(SiteTimeslot timeslot, SiteEvent direction, const SiteBurst& burst);
// False, and it is traced: a collision, another colour code or a wrong check.
bool dmrSiteBlocks_Accepts(SiteTimeslot timeslot, const SiteBurst& burst, bool isClear);
void dmrSiteBlocks_Send(unsigned carrier, uint8_t slot, SiteBurst burst);
void dmrSiteBlocks_Tune(unsigned carrier, uint16_t channel);
