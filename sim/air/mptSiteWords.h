// MPT1327 codewords as a site knows them: their fields, their check, and what they say in words.
#pragma once
#include "sim/air/siteBits.h"

// A message is an address codeword and the data codewords appended to it: six octets for each,
// without their checks. An address is PFIX above the 13 bits of its ident.
struct SiteMpt {
    static constexpr size_t OCTETS = 6;
    static constexpr uint16_t PREAMBLE = 0xAAAA, SYNC = 0xC4D7, SYNT = 0x3B28;

    // CAT, TYPE and FUNC. A radio's requests have the codes of the site's ahoys.
    enum Type : uint32_t {
        ALH = 0x00,
        ALHR = 0x04,
        ACK = 0x08,
        ACKI,
        ACKQ,
        ACKX,
        ACKV,
        ACKE,
        ACKT,
        ACKB,
        AHY = 0x10,
        AHYI,
        AHYX,
        AHYK,
        AHYL,
        AHYP,
        AHYQ,
        AHYC,
        MARK,
        MAINT,
        CLEAR,
        MOVE,
        BCAST,
        SAMIS = 0x20,
        SAMIS_PSTN,
        SAMIS_PABX,
        HEAD = 0x30,
        DACK = 0xA0,
        SACK = 0xB0,
        SITH = 0xB8,
        GTC = 0x100,  // these two have no such field
        DATA,
        RQS = AHY,
        RQX = AHYX,
        RQT = AHYK,
        RQE = AHYL,
        RQR = AHYP,
        RQQ = AHYQ,
        RQC = AHYC,
    };
    enum Ident : uint32_t {
        PSTNGI = 8101,
        PABXI,
        REGI = 8185,
        DIVERTI = 8187,
        SDMI,
        IPFIXI,
        TSCI,
        ALLI,
    };
    enum Operation : uint32_t {
        PRESSEL_ON,
        PRESSEL_OFF,
        PERIODIC,
        DISCONNECT,
        OTHERS_LEAVE = 6,
        NO_TALKING
    };

    static constexpr SiteField IS_ADDRESS{1, 1}, PFIX{2, 7}, IDENT1{9, 13}, ADDRESS1{2, 20},
        IS_NO_GTC{22, 1}, TYPE{23, 8}, IDENT2{31, 13};
    static constexpr SiteField CHAN4{31, 4}, WT{35, 3}, M{40, 5}, N{45, 4};  // Aloha
    static constexpr SiteField QUAL{44, 1};
    static constexpr SiteField D{44, 1}, CHECK{46, 1}, E{47, 1}, AD{48, 1};  // AHY
    static constexpr SiteField DT{44, 1}, LEVEL{45, 1}, EXT{46, 1}, FLAG1{47, 1}, FLAG2{48, 1},
        FLAGS{47, 2};
    static constexpr SiteField SD{44, 2}, DIV{46, 1};      // RQT
    static constexpr SiteField STATUS{44, 5};              // RQQ, AHYQ
    static constexpr SiteField SLOTS{44, 2}, DESC{46, 3};  // RQC, AHYC
    static constexpr SiteField GTC_D{23, 1}, GTC_CHAN{24, 10}, GTC_IDENT2{34, 13}, GTC_N{47, 2};
    static constexpr SiteField CHAN{31, 10}, OPER{41, 3};  // MAINT; CHAN also of MOVE and BCAST
    static constexpr SiteField CLEAR_CHAN{2, 10}, CLEAR_CONT{12, 10}, CLEAR_REVS{37, 12};
    static constexpr SiteField SYSDEF{2, 5}, SYS{7, 15}, ADJSITE{45, 4};  // BCAST
    static constexpr SiteField LEN{27, 2}, ADDRESS2{29, 20};              // HEAD
    static constexpr SiteField MORE_DIGITS{31, 2};                        // SAMIS for a telephone
    static constexpr SiteField BLOCKS{42, 6};                             // SITH
    static constexpr SiteField APPENDED_ADDRESS{48 + 29, 20};

    static constexpr uint32_t address(uint32_t prefix, uint32_t ident) {
        return prefix << 13 | ident;
    }
    static constexpr uint32_t prefixOf(uint32_t address) { return address >> 13; }
    static constexpr uint32_t identOf(uint32_t address) { return address & 0x1FFF; }
    static constexpr uint32_t hzOf(uint32_t channel) { return 420'000'000 + channel * 12'500; }
    static constexpr uint32_t DUPLEX_HZ = 10'000'000;  // radios send so much lower
};

SiteOctets mptSiteWords_Make(SiteMpt::Type type, SiteValues values, size_t appended = 0);
SiteOctets mptSiteWords_Ccsc(uint16_t identity);
SiteMpt::Type mptSiteWords_TypeOf(std::span<const uint8_t> message);
uint32_t mptSiteWords_SecondParty(const SiteOctets& message);  // IDENT2, with its prefix

// Cuts codewords before each address codeword.
std::vector<SiteOctets> mptSiteWords_Split(const SiteOctets& codewords);

// Four for each codeword, of which `errors` may spoil one.
std::vector<uint16_t> mptSiteWords_OnAir(const SiteOctets& message);
uint16_t mptSiteWords_PerhapsSpoilt(uint16_t word);

std::string mptSiteWords_NameOf(uint32_t address);
std::string mptSiteWords_DigitsOf(const SiteOctets& samis);
std::string mptSiteWords_Text(const SiteOctets& message, SiteEvent direction);
void mptSiteWords_Trace(uint32_t channel, SiteEvent direction, const SiteOctets& message);

// Makes messages of one sender's words.
struct SiteMptReceiver {
    uint32_t sender;
    uint64_t latestMs;
    bool isInMessage, isSpoilt;
    bool isInvited;  // for whoever owns the receiver
    SiteOctets message;
    std::vector<uint16_t> words;  // of the codeword that is coming
};
enum SiteMptStep : uint8_t {
    SITE_WORD_TAKEN,
    SITE_MESSAGE_BEGINS,
    SITE_MESSAGE_HEARD,
    SITE_MESSAGE_COLLIDED,
};
// It traces each message, also one that it can't take.
SiteMptStep mptSiteWords_Receive(SiteMptReceiver& receiver, uint32_t channel, uint16_t sync,
                                 uint16_t word, bool isClear);
