// Messages of PERS: channels and zones.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

struct ChannelPair : PersMessage {
    static constexpr uint16_t ID = 0x1CF9;
    uint8_t first;
    uint8_t second;
};

struct ChannelStatusQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C10;
    uint32_t firstWord;
    uint32_t subject;
    uint32_t tag;
    uint32_t subMode;
    uint32_t argument;
    uint32_t option;
};
struct ChannelStatusAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C11;
    uint32_t tag;
    uint32_t result;
    uint16_t value;
    ChannelEntry channel;
};
constexpr auto pers_PostRequest1c11 = pers_PostFor<ChannelStatusAnswer>;

struct ChannelInUse : PersMessage {
    static constexpr uint16_t ID = 0x1C12;
    uint32_t subject = 2;
    ChannelEntry channel;
    uint32_t words[2] = {4, 3};
};
constexpr auto pers_PostRequest1c12 = pers_PostFor<ChannelInUse>;

struct ChannelName : PersMessage {
    static constexpr uint16_t ID = 0x1C7F;
    ChannelEntry entry;
    uint8_t holdSlot;
    CountedText<99> name;  // ends in '*' when the user has changed its CTCSS or DCS
    uint32_t position;     // its number in the zone
    uint8_t inScanList;    // of its zone
    uint8_t listOption;
    uint8_t held;  // by an application, which ends that by the slot
    uint8_t announced;
};
constexpr auto pers_PostRequest1c7f = pers_PostFor<ChannelName>;

struct ZoneName : PersMessage {
    static constexpr uint16_t ID = 0x1C81;
    uint8_t held;
    uint8_t comesBack;  // the radio has been on another channel for a while
    NameRecord zone;
};
constexpr auto pers_PostRequest1c81 = pers_PostFor<ZoneName>;

enum ChannelProgress : uint32_t {
    CHANNEL_REQUEST_REFUSED = 1,
    CHANNEL_REQUEST_ENDED = 2,  // an application has let go of its channel
    CHANNEL_REQUEST_SERVED = 3,
    CHANNEL_REQUEST_WAITS = 4,
};
enum ChannelRefusalClass : uint32_t { REFUSAL_NONE, REFUSAL_LASTS, REFUSAL_FOR_NOW };
constexpr uint8_t CHANNEL_REQUEST_NO_SLOT = 99;  // of a choice that hasn't led to a request
struct CallProgress : PersMessage {              // of a request for a channel
    static constexpr uint16_t ID = 0x1C80;
    ChannelRefusalClass progressClass;
    uint8_t slot;
    ChannelProgress progress;
    uint32_t flagged;
};
constexpr auto pers_PostRequest1c80 = pers_PostFor<CallProgress>;

enum ChannelFeature : uint32_t {  // what the user may do on a channel, or in a trunked system
    CHANNEL_HAS_INHIBIT = 0x2,
    CHANNEL_HAS_MONITOR = 0x4,
    CHANNEL_HAS_CHECK = 0x8,
    CHANNEL_HAS_STATUS_QUERY = 0x10,
    CHANNEL_HAS_ALERT = 0x20,
    CHANNEL_HAS_STATUS = 0x40,
    CHANNEL_DIALS_NO_TONES = 0x100,
    CHANNEL_COUNTS_BIT_ERRORS = 0x200,
    CHANNEL_HAS_REGROUPING = 0x400,
    CHANNEL_IS_UNREGISTERED = 0x800,
    CHANNEL_HAS_POSITIONS = 0x2000,
    CHANNEL_SENDS_TRACKED_UNITS = 0x4000,
    CHANNEL_HAS_LINES = 0x8000,
    CHANNEL_HAS_EMERGENCY_KEY = 0x40000,
    CHANNEL_HAS_TEXTS = 0x400000,
};
enum ChannelSignalling : uint32_t {
    CHANNEL_SIGNALS_NOT = 0,
    CHANNEL_SIGNALS_DMR = 1,  // or P25
    CHANNEL_SIGNALS_TRUNKED = 2,
    CHANNEL_SIGNALS_MDC1200 = 5,
    CHANNEL_SIGNALS_SELCALL = 6,
};
enum SystemSites : uint32_t { SITES_OF_MPT1327 = 1, SITES_OF_DMR = 2 };  // added up
struct SelectionNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C84;
    ChannelEntry channel;  // 0xFFFE: a trunked system's
    ChannelSignalling signalling;
    uint32_t features;  // ChannelFeature, added up
    uint32_t sites;     // SystemSites; 0: on a channel
    uint8_t forced;
    uint8_t inScanList;
    uint8_t returnsToLast;  // at switch-on
};
void pers_PostRequest1c84(SelectionNotice message);
uint32_t pers_SelectedFeatures();  // of the last one

struct ListLookup : PersMessage {
    static constexpr uint16_t ID = 0x1D1A;
    uint16_t zone;
    uint16_t position;
};
struct ListLookupAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D1B;
    uint16_t list;  // to scan; 0xFFFF: there is none
};
enum SelectionSubject : uint32_t { SELECT_BY_NUMBER, SELECT_OFF_CHANNEL, SELECT_BY_KNOB };
struct SelectionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C7E;
    uint32_t subject;  // SelectionSubject
    uint16_t value;
    uint16_t secondValue;
};
struct PresetRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CED;
    uint32_t subject;
    uint16_t preset;
    ChannelEntry entry;
};
struct SelectionStep : PersMessage {
    static constexpr uint16_t ID = 0x1C8B;
    uint32_t wraps;
    uint32_t forward;
};
struct ChannelDial : PersMessage {  // by zone and number; answered with the same as 0x1D27
    static constexpr uint16_t ID = 0x1D26;
    uint32_t zone;
    uint32_t channel;
};
struct ChannelDialAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D27;
    uint32_t zone;
    uint32_t channel;
};

struct ChannelDialResult : PersMessage {
    static constexpr uint16_t ID = 0x1D28;
    uint16_t found;
};
