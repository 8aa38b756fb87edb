// The numbers in the signalling of a tier III system (ETSI TS 102 361-4): what is asked for, what
// is answered, and the addresses that stand for a gateway.
#pragma once
#include <cstdint>

constexpr uint8_t DMR_MAKER_FID = 0x58;

enum DmrServiceKind : uint8_t {  // of a C_RAND and a C_AHOY
    DMR_SERVICE_VOICE = 0,
    DMR_SERVICE_GROUP_VOICE = 1,
    DMR_SERVICE_DATA = 2,
    DMR_SERVICE_GROUP_DATA = 3,
    DMR_SERVICE_SHORT_DATA = 4,
    DMR_SERVICE_GROUP_SHORT_DATA = 5,
    DMR_SERVICE_POLL = 6,
    DMR_SERVICE_STATUS = 7,
    DMR_SERVICE_DIVERSION = 8,
    DMR_SERVICE_ANSWER = 9,
    DMR_SERVICE_DUPLEX_VOICE = 10,
    DMR_SERVICE_DUPLEX_DATA = 11,
    DMR_SERVICE_MAKER = 12,
    DMR_SERVICE_SUPPLEMENTARY = 13,
    DMR_SERVICE_REGISTRATION = 14,
    DMR_SERVICE_CANCEL = 15,
};

enum DmrRequestOption : uint8_t {  // of a call's C_RAND and C_AHOY, added up
    DMR_REQUEST_PRIORITY = 0x03,
    DMR_REQUEST_BROADCAST = 0x08,
    DMR_REQUEST_EMERGENCY = 0x40,
};

enum DmrReasonClass : uint8_t {  // the two highest bits of a reason
    DMR_NACK = 0x00,
    DMR_ACK = 0x40,
    DMR_QACK = 0x80,  // queued
    DMR_WACK = 0xC0,  // wait
};
constexpr DmrReasonClass dmrReason_Class(uint8_t reason) {
    return static_cast<DmrReasonClass>(reason & DMR_WACK);
}

enum DmrReason : uint8_t {
    // A radio's, also when the site passes them on.
    DMR_REASON_NOT_SUPPORTED = 0,
    DMR_REASON_BUSY = 18,
    DMR_REASON_EQUIPMENT_BUSY = 19,
    DMR_REASON_REFUSED = 20,
    DMR_REASON_CUSTOM_REFUSED = 21,
    DMR_REASON_NO_DUPLEX = 22,
    DMR_REASON_LAST_REFUSAL = 31,
    DMR_REASON_ACCEPTED = 68,
    DMR_REASON_CALL_BACK = 69,
    DMR_REASON_ALERTING = 70,
    DMR_REASON_POLLED_STATUS = 71,
    DMR_REASON_AUTHENTICATION = 72,

    // The site's.
    DMR_REASON_SITE_NOT_SUPPORTED = 32,
    DMR_REASON_NOT_PERMITTED = 33,
    DMR_REASON_REFUSED_FOR_NOW = 34,
    DMR_REASON_OVERLOAD = 35,
    DMR_REASON_PARTY_UNREGISTERED = 36,
    DMR_REASON_PARTY_AWAY = 37,
    DMR_REASON_DIVERSION_FAILED = 38,
    DMR_REASON_SITE_BUSY = 39,
    DMR_REASON_SITE_NOT_READY = 40,
    DMR_REASON_CANCELLED = 41,
    DMR_REASON_REGISTRATION_REFUSED = 42,
    DMR_REASON_REGISTRATION_DENIED = 43,
    DMR_REASON_NO_IP_CONNECTION = 44,
    DMR_REASON_NOT_REGISTERED = 45,
    DMR_REASON_PARTY_BUSY = 46,
    DMR_REASON_GROUP_NOT_ALLOWED = 47,
    DMR_REASON_LAST_SITE_REFUSAL = 63,
    DMR_REASON_SITE_ACCEPTED = 96,
    DMR_REASON_STORED = 97,
    DMR_REASON_REGISTERED = 98,
    DMR_REASON_SITE_POLLED_STATUS = 99,
    DMR_REASON_SITE_AUTHENTICATION = 100,
    DMR_REASON_GROUPS_ATTACHED = 101,
    DMR_REASON_QUEUED = 160,  // for a channel
    DMR_REASON_QUEUED_FOR_PARTY = 161,
    DMR_REASON_WAIT = 224,
};

enum DmrReservedStatus : uint8_t {  // from radio to radio; users choose among the lower ones
    DMR_STATUS_END_CALL = 123,      // to the talker: all leave
    DMR_STATUS_ALARM_OVER = 124,
    DMR_STATUS_INTERRUPT = 125,  // to the talker: give way
    DMR_STATUS_ALARM = 126,
    DMR_STATUS_POLL = 127,  // report your position
};

enum DmrProtectKind : uint8_t {  // of a P_PROTECT
    DMR_PROTECT_NO_PTT = 0,
    DMR_PROTECT_PTT = 1,
    DMR_PROTECT_PARTIES = 2,  // whoever isn't one of them leaves the channel
    DMR_PROTECT_ONE_TALKER = 3,
};

enum DmrGateway : uint32_t {
    DMR_LAST_UNIT = 0xFFFCDF,
    DMR_GATEWAY_PSTN = 0xFFFEC0,
    DMR_GATEWAY_PABX = 0xFFFEC1,
    DMR_GATEWAY_LINE = 0xFFFEC2,
    DMR_GATEWAY_IP = 0xFFFEC3,
    DMR_GATEWAY_SUPPLEMENTARY = 0xFFFEC4,
    DMR_GATEWAY_MESSAGES = 0xFFFEC5,  // asks for what belongs to one
    DMR_GATEWAY_REGISTRATION = 0xFFFEC6,
    DMR_GATEWAY_UNIT = 0xFFFEC7,       // a unit's address is appended
    DMR_GATEWAY_OLD_GROUP = 0xFFFEC8,  // up to protocol level 1: a group's, and all units
    DMR_GATEWAY_DIVERSION = 0xFFFEC9,
    DMR_GATEWAY_SITE = 0xFFFECA,
    DMR_GATEWAY_DISPATCHER = 0xFFFECB,
    DMR_GATEWAY_STUN = 0xFFFECC,
    DMR_GATEWAY_AUTHENTICATION = 0xFFFECD,
    DMR_GATEWAY_GROUP = 0xFFFECE,  // a group's address is appended
    DMR_GATEWAY_KILL = 0xFFFECF,
    DMR_GATEWAY_PSTN_OFFSET = 0xFFFED0,
    DMR_GATEWAY_PABX_OFFSET = 0xFFFED1,
    DMR_GATEWAY_OLD_GROUP_LISTS = 0xFFFED5,  // up to protocol level 1
    DMR_GATEWAY_ATTACHMENT = 0xFFFED7,       // takes the groups that a radio follows
    DMR_GATEWAY_IDENTITY = 0xFFFEF0,         // these four are the maker's
    DMR_GATEWAY_RF_STATUS = 0xFFFEF1,
    DMR_GATEWAY_POSITION = 0xFFFEF2,
    DMR_GATEWAY_GROUP_LISTS = 0xFFFEF3,
    DMR_ALL_UNITS = 0xFFFFFF,
};
