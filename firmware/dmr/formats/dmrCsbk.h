// DMR control signalling blocks (CSBK, MBC), alone or in twos. The control channel's are those of
// trunked systems (ETSI TS 102 361-4), the others also go from radio to radio (-2). Each record
// names its PDU there.
#pragma once
#include "dmr/formats/dmrMsg.h"

struct DmrHeader {  // filled in when a record is sent, but for a fid that a record keeps
    bool lastBlock;
    bool protectFlag;
    uint8_t opcode;
    uint8_t fid;
};
struct DmrAddressed : DmrHeader {
    uint32_t target;
    uint32_t source;
};

// --- From the control channel

struct DmrAloha : DmrHeader {  // C_ALOHA: who may ask for what, and when
    bool bit18;
    bool siteTimeslotSync;
    uint8_t version;
    bool offset;
    bool activeConnection;
    uint8_t mask;  // how many bits of the address count
    uint8_t serviceFunction;
    uint8_t nRandWait;
    bool registrationRequired;
    uint8_t backoff;
    uint16_t systemCode;
    uint32_t msAddress;
    uint32_t matchedAddress;
};

struct DmrAhoy : DmrAddressed {  // C_AHOY
    uint8_t serviceOptions;
    bool serviceKindFlag;
    bool ambientListening;
    bool isGroup;
    uint8_t appendedBlocks;
    uint8_t serviceKind;
};

enum DmrAnnouncementKind : uint8_t {
    DMR_ANNOUNCES_CHANNELS = 0,      // Ann_WD_TSCC
    DMR_ANNOUNCES_TIMERS = 1,        // CallTimer_Parms
    DMR_ANNOUNCES_VOTE = 2,          // Vote_Now
    DMR_ANNOUNCES_TIME = 3,          // Local_Time
    DMR_ANNOUNCES_REGISTRATION = 4,  // MassReg
    DMR_ANNOUNCES_NEIGHBOUR = 6,     // Adjacent_Site
    DMR_ANNOUNCES_7 = 7,             // Gen_Site_Params
};
struct DmrBroadcast : DmrHeader {  // C_BCAST; of the rest, only what its kind has isn't 0
    uint8_t announcement;          // DmrAnnouncementKind
    bool registrationRequired;
    uint8_t backoff;
    uint16_t systemCode;

    uint8_t colourCode1, colourCode2;
    bool awFlag1, awFlag2;
    uint16_t channel1, channel2;

    uint16_t timerA;
    uint8_t timerB;
    uint16_t timerC, timerD;

    uint16_t siteCode;
    uint16_t channel;
    bool flagA, flagB;
    uint8_t valueA, valueB;

    uint8_t day, month, hours, minutes, seconds, dayOfWeek;
    uint8_t offsetA, offsetB;

    uint8_t registrationWindow;
    uint8_t alohaMask;
    uint32_t msAddress;
};

// A channel that a second block describes. Without one, or with another kind of description, there
// are no frequencies.
struct DmrAppendedChannel {
    uint8_t colourCode;
    uint8_t channelDefinitionType;
    uint16_t channelNumber;
    uint32_t txFrequencyHz;
    uint32_t rxFrequencyHz;
};

struct DmrMove : DmrHeader, DmrAppendedChannel {  // C_MOVE
    uint8_t mask;
    bool registrationRequired;
    uint8_t backoff;
    uint16_t channel;
    uint32_t msAddress;
};

constexpr uint16_t DMR_HANDLE_SLOT_1 = 0x4000;
constexpr uint16_t DMR_HANDLE_SLOT_2 = 0x8000;

struct DmrGrant : DmrAddressed, DmrAppendedChannel {  // PV_GRANT, TV_GRANT, PD_GRANT and so on
    uint16_t channel;
    uint16_t channelHandle;  // the number, and a bit for each timeslot
    bool logicalSlot;
    bool lateEntry;
    bool hiRate;  // data in both timeslots
    bool emergency;
    bool offset;
    bool isGroupCall;
    bool isBroadcast;
    bool isData;
    bool fromLc;  // it came with speech

    bool answersOwnHelp;  // not on air: this radio had called the group for help, too
    bool isAskedFor;      // nor is this: its user had called or chosen the group
    bool mayBeOver;       // nor this: until its group is heard the user knows nothing of this call
};

// --- Answers, both ways

struct DmrAck : DmrAddressed {  // C_ACKD and P_ACKD, C_ACKU and P_ACKU
    uint8_t responseInfo;
    uint8_t reasonCode;
};

// --- On a call's channel

struct DmrClear : DmrAddressed {  // P_CLEAR
    uint16_t channel;
    bool isGroup;
};
struct DmrProtect : DmrAddressed {  // P_PROTECT
    uint8_t protectKind;
    bool isGroup;
};
struct DmrMaint : DmrAddressed {  // P_MAINT; keeps its fid
    uint8_t maintKind;
};

// --- To the control channel

struct DmrRandRequest : DmrAddressed {  // C_RAND; keeps its fid
    uint8_t serviceOptions;             // 0x40: emergency
    bool proxyFlag;
    uint8_t reserved;
    uint8_t appendedBlocks;
    uint8_t serviceKind;
};
struct DmrAckvit : DmrAddressed {  // C_ACKVIT
    bool serviceKindFlag;
};

// --- From radio to radio

struct DmrVoiceRequest : DmrAddressed {  // UU_V_Req
    uint8_t serviceOptions;
};
struct DmrVoiceAnswer : DmrAddressed {  // UU_Ans_Rsp
    uint8_t serviceOptions;
    uint8_t answerResponse;
};
struct DmrPreamble : DmrAddressed {  // preamble CSBK
    bool isData;
    bool isGroup;
    uint8_t blocksToFollow;
};
struct DmrNack : DmrAddressed {  // NACK_Rsp
    bool additionalInfo;
    bool sourceType;
    uint8_t serviceType;
    uint8_t reasonCode;
};
struct DmrWakeUp : DmrHeader {  // BS_Dwn_Act
    uint32_t bsAddress;
    uint32_t source;
};
struct DmrChannelTiming : DmrHeader {  // CT_CSBK
    uint16_t syncAge;
    uint8_t generation;
    uint32_t leaderId;
    bool newLeader;
    uint8_t leaderDynamicId;
    uint32_t sourceId;
    uint8_t sourceDynamicId;
    uint8_t timingOpcode;
};

// Feature set 0x10; a Call Alert has nothing but its addresses.
struct DmrAckRsp : DmrAddressed {
    bool responseInfo;
    uint8_t ackedOpcode;
};
struct DmrEmergencyAlarm : DmrAddressed {
    uint8_t alertValue;  // another one for each emergency
};
struct DmrRemoteMonitor : DmrAddressed {
    uint8_t value;  // how many units of time the called radio transmits
};
struct DmrExtFunction : DmrAddressed {
    uint16_t function;
};

extern const std::span<const DmrMsgRow> dmrCsbk_rows;
