// The fields of MPT1327's messages: one template a message says where they stand in its codeword,
// and serves to read and to build it. In the caller's task.
#pragma once
#include "trunking/codewords/mptCodeword.h"

// Idents that name no unit or group.
constexpr uint16_t MPT_LAST_USER_IDENT = 8100;
constexpr uint16_t MPT_IDENT_PSTN = 8101;  // a telephone number, whose digits follow
constexpr uint16_t MPT_IDENT_PABX = 8102;  // the same, of a private exchange
constexpr uint16_t MPT_IDENT_REGISTRATION = 8185;
constexpr uint16_t MPT_IDENT_INCLUDE = 8186;  // somebody adds the radio to his call
constexpr uint16_t MPT_IDENT_DIVERSION = 8187;
constexpr uint16_t MPT_IDENT_SHORT_DATA = 8188;
constexpr uint16_t MPT_IDENT_OTHER_PREFIX = 8189;  // the address follows
constexpr uint16_t MPT_IDENT_SITE = 8190;
constexpr uint16_t MPT_IDENT_ALL = 8191;

bool mpt_IsSpecialIdent(uint16_t ident);  // one that may call the radio

enum MptAckFunction : uint8_t {
    MPT_ACK,
    MPT_ACKI,  // more follows; without QUAL: the called party is alerted
    MPT_ACKQ,  // queued
    MPT_ACKX,  // refused; with QUAL: the system is overloaded
    MPT_ACKV,  // not available; with QUAL: engaged
    MPT_ACKE,  // an emergency call is accepted
    MPT_ACKT,  // try another address
    MPT_ACKB,  // will call back; with QUAL: send it again
    MPT_ACK_FUNCTIONS,
};

enum MptMaintOperation : uint8_t {
    MPT_MAINT_PTT_ON,
    MPT_MAINT_PTT_OFF,
    MPT_MAINT_PERIODIC,
    MPT_MAINT_DISCONNECT,
    MPT_MAINT_CLEAR_OTHERS = 6,
    MPT_MAINT_NO_TRANSMIT = 7,
};

// Each message has a few of them; the others are 0.
struct MptFields {
    uint8_t pfix;
    uint16_t ident1;  // the called party
    uint16_t ident2;  // the calling one
    uint8_t func;
    bool qual;
    bool dFlag;  // a data call
    uint16_t chan;
    uint16_t cont;  // a control channel
    uint16_t sys;   // a system's identity
    bool revert;

    // Aloha.
    uint8_t chan4;  // the low bits of the control channel's number
    uint8_t wt;     // how long an answer may take
    uint8_t m;      // so many low bits of the address say who is meant
    uint8_t n;      // the length of a frame that begins

    // Ahoy.
    bool ahyPoint;  // the calling party is to answer, not the called one
    bool ahyCheck;  // the user must be ready
    bool ahyE;      // an emergency
    bool ahyAd;     // a data codeword follows
    uint8_t status;
    uint8_t ahycDesc;  // AHYC: slots reserved for the answer
    uint8_t slots;     // AHYC: what is asked for

    // HEAD.
    uint8_t headPfix;
    uint8_t headLen;  // data codewords that follow, less one
    uint8_t headPfix2;

    // MAINT and CLEAR.
    uint8_t oper;
    bool maintFlag;  // only for the site that maintParam names
    uint8_t maintParam;

    // Broadcasts.
    bool callParA;     // no periodic MAINT
    uint8_t callParB;  // else its interval in seconds
    bool callParC;     // no MAINT when PTT is pressed
    bool callParD;     // MAINT names the unit, not its group
    uint8_t callParE;  // the longest call
    uint8_t regParA;   // areas that a unit may be registered in
    bool regParB;      // registrations are temporary
    uint8_t adjSite;
    uint8_t bcastParam;
    uint8_t sys24Code;
    uint8_t sys24Flags;
    uint8_t sys24Value;

    // Data on a traffic channel.
    uint16_t sithnChan;
    uint16_t sithnIdent;
    bool sithnFlag;      // changes with each new set of blocks
    uint8_t sithnSlot;   // bits in its last block
    uint8_t sithnCount;  // blocks
    bool sithnLast;      // a repetition
    uint8_t dackParam;
    uint32_t sackBits;

    // Requests.
    uint8_t txPfix;
    uint16_t txIdent1;
    uint16_t txIdent2;
    bool txDt;     // a data call
    bool txLevel;  // without priority
    bool txExt;    // to an extension
    bool txFlag1;
    bool txFlag2;
    uint8_t txStatus;
    uint8_t rqtMode;  // which calls are diverted
    bool rqtFlag;     // the diversion ends
    uint8_t rqcMode;  // slots that the message needs
    uint16_t rqrInfo;

    // What didn't fit into a request.
    uint8_t samisPfix;
    uint8_t samisExt;
    uint16_t samisIdent;
    uint32_t samisDigitsA;
    uint32_t samisDigitsB;
    uint8_t serA;
    uint8_t serB;
    uint8_t serC;
    uint32_t serD;

    // Data codewords.
    bool dataFlag;
    uint64_t dataBits;
    bool appNoDigits;
    uint8_t appMore;  // codewords
    uint64_t appData;
    bool appFlag;  // the address is a group's
    uint8_t appPfix;
    uint16_t appIdent;
    uint8_t appAhyKind;
    uint16_t appAhyIdent;
};

// What a data codeword means follows from the message that it is appended to.
enum MptAppendedTemplate : uint8_t {
    MPT_APP_NONE,
    MPT_APP_PABX,    // ACKT: an extension, or up to 9 digits
    MPT_APP_ADDR,    // ACKT: an address with another prefix
    MPT_APP_DIGITS,  // ACKT: 11 digits
    MPT_APP_AHYQ,    // the sender of a status
    MPT_APP_AHY,     // the caller
    MPT_APP_EXTRA,   // fills the slot
    MPT_APP_CONTROL_DATA,
    MPT_APP_TRAFFIC_DATA,
};

MptFields mpt_ReadMessage(MptMessageKind message, const MptCodeword& codeword);
// Adds to the fields of its message.
void mpt_ReadAppended(MptAppendedTemplate appended, const MptCodeword& codeword, MptFields* fields);
MptCodeword mpt_BuildCodeword(MptMessageKind message, const MptFields& fields);
bool mpt_IsAddressCodeword(const MptCodeword& codeword);

// The 15 bits of a system's identity.
struct MptIdentity {
    bool sysForm;      // regional, else national
    uint8_t sysNet;    // national: 7 bits
    uint8_t sysZone;   // regional: 2 bits
    uint16_t sysArea;  // 4 bits, or regional 9
    uint8_t sysTail;   // the label: which categories of users are served
};
MptIdentity mpt_SplitIdentity(uint16_t sys);
