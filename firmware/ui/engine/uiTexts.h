// What the screens say (uiSvc_) and how they are set up (uiCfg_), both from database 2. The wording
// of every id stands on the page personality/default/texts. Any task may read.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>

#include "platform/BaseLibrary/textCodec.h"
#include "ui/window/pw_draw.h"

enum LabelText : uint32_t {
    LABEL_NONE = 0,
    LABEL_BACK = 1,
    LABEL_CANCEL = 2,
    LABEL_CHANNELS = 3,
    LABEL_CLEAR = 4,
    LABEL_REJECT = 5,
    LABEL_END = 6,
    LABEL_NO = 8,
    LABEL_RECENT_CALLS = 9,
    LABEL_ZONES = 10,
    LABEL_ANSWER = 12,
    LABEL_CALL = 13,
    LABEL_CHANGE = 14,
    LABEL_DELETE = 15,
    LABEL_EDIT = 16,
    LABEL_MENU = 19,
    LABEL_OPTIONS = 20,
    LABEL_SAVE = 21,
    LABEL_SELECT = 22,
    LABEL_SEND_REQUEST = 23,
    LABEL_SEND = 24,
    LABEL_LOCATE = 25,
    LABEL_YES = 26,
    LABEL_OK = 27,
    LABEL_EXIT = 29,
    LABEL_RESET = 31,
    LABEL_STORED_CALLS = 32,
    LABEL_STATUS = 33,
    LABEL_MY_GROUPS = 34,
    LABEL_LATER = 37,
    LABEL_REFRESH = 38,
    LABEL_GROUPS = 39,
    LABEL_CONNECT = 40,
    LABEL_CALL_GROUP = 44,
    LABEL_RETRY = 45,
    LABEL_MESSAGE = 46,
    LABEL_CALL_UNIT = 48,
    LABEL_SEARCH = 50,
    LABEL_CALL_LOG = 51,
    LABEL_HOLD = 52,
    LABEL_SITES = 53,
    LABEL_UPDATE = 54,
    LABEL_CONTINUE = 58,
    LABEL_TRUNKED_ZONES = 60,
    LABEL_CONTACTS = 61,
    LABEL_REPLACE = 62,
    LABEL_ADD = 63,
    LABEL_ACCEPT = 64,
    LABEL_TRY_AGAIN = 66,
};

enum ShortText : uint32_t {
    TITLE_NONE = 0,
    TITLE_SCROLL_KEYS = 7,
    TITLE_GROUP_CALLS = 19,
    TITLE_CALL_BACK = 20,
    TITLE_DO_NOT_DISTURB = 22,
    TITLE_SCANNING = 25,
    TITLE_DIAL_PATTERN = 44,
    TITLE_DIAL = 45,
    TITLE_STORED_CALLS = 49,
    TITLE_SCRAMBLER = 52,
    TITLE_PRESET_CALLS = 53,
    TITLE_LOCAL_CALLS = 59,
    TITLE_CHOOSE_GROUP = 60,
    TITLE_STATUS_CALLS = 76,
    TITLE_EXTERNAL_ALERT = 80,
    TITLE_SQUELCH_OVERRIDE = 88,
    TITLE_QUIET = 89,
    TITLE_POSITION = 96,
    TITLE_CALL_QUEUING = 97,
    TITLE_IDENTITY = 98,
    TITLE_PRESETS = 100,
    TITLE_SITE_LOCK = 101,
    TITLE_HANDS_FREE = 102,
    TITLE_NETWORKS = 103,
    TITLE_CONTROL_HEAD = 104,
    TITLE_RADIO_CHECK = 106,
    TITLE_RADIO_MONITOR = 107,
    TITLE_CALL_ALERT = 108,
    TITLE_INHIBIT = 109,
    TITLE_UNINHIBIT = 110,
    TITLE_CALL_UNIT = 113,
    TITLE_SEND_STATUS = 117,
    TITLE_STATUS_REQUEST = 118,
    TITLE_SEND_TO = 151,
    TITLE_MEMBERS = 158,
    TITLE_TIME_FORMAT = 162,
    TITLE_GROUP_SCAN = 175,
    TITLE_GROUP_OPTIONS = 178,
    TITLE_PHONE_NUMBER = 197,
    TITLE_ADD_UNIT = 202,
};

enum UiText : uint32_t {
    TEXT_NONE = 0,
    TEXT_GROUP_SCAN_ON = 1,
    TEXT_GROUP_SCAN_OFF = 2,
    TEXT_LOW_POWER_ON = 3,
    TEXT_LOW_POWER_OFF = 4,
    TEXT_CALL_CANCELLED = 6,
    TEXT_CALL_DIVERTED = 8,
    TEXT_WILL_CALL_BACK = 9,
    TEXT_CALL_QUEUED = 10,
    TEXT_QUEUING_ON = 11,
    TEXT_QUEUING_OFF = 12,
    TEXT_CALL_ENDS_SOON = 16,
    TEXT_NO_ANSWER = 17,
    TEXT_RINGING = 18,
    TEXT_CALL_FAILED = 20,
    TEXT_CANNOT_TRANSMIT = 22,
    TEXT_CHANNEL_BUSY = 25,
    TEXT_EMERGENCY_CALL_FROM = 26,
    TEXT_GROUP_CALL_FROM = 27,
    TEXT_PRIORITY_CALL_FROM = 28,
    TEXT_BROADCAST_FROM = 29,
    TEXT_WAITING_FOR_ANSWER = 35,
    TEXT_DO_NOT_DISTURB_ON = 39,
    TEXT_DO_NOT_DISTURB_OFF = 40,
    TEXT_DO_NOT_DISTURB = 41,
    TEXT_ALERT = 45,
    TEXT_EMERGENCY_MODE = 46,
    TEXT_TALKED_TOO_LONG = 47,
    TEXT_MONITOR_ON = 48,
    TEXT_MONITOR_OFF = 49,
    TEXT_PRIVACY_ON = 51,
    TEXT_PRIVACY_OFF = 52,
    TEXT_RADIO_HOT = 54,
    TEXT_CHECK_ANTENNA = 55,
    TEXT_BATTERY_EMPTY = 57,
    TEXT_SCANNING_ON = 60,
    TEXT_SCANNING_OFF = 61,
    TEXT_CALLING = 63,
    TEXT_INCOMING_CALL = 65,
    TEXT_INCOMING_EMERGENCY = 66,
    TEXT_INCOMING_GROUP_CALL = 67,
    TEXT_NOW_IN_ZONE = 71,
    TEXT_CANNOT_SCAN = 78,
    TEXT_CHANNEL_UNUSABLE = 81,
    TEXT_EMERGENCY_FAILED = 82,
    TEXT_INVALID_NUMBER = 86,
    TEXT_UNKNOWN_PARTY = 87,
    TEXT_BATTERY_LOW = 88,
    TEXT_PHONE = 91,
    TEXT_NOT_PROGRAMMED = 94,
    TEXT_EXCHANGE = 97,
    TEXT_SEARCHING = 109,
    TEXT_INDIVIDUAL_CALL_FROM = 112,
    TEXT_CALL_ALERT_FROM = 113,
    TEXT_PLACING_CALL = 115,
    TEXT_BUSY = 124,
    TEXT_UNKNOWN_CALLER = 137,
    TEXT_BEING_PROGRAMMED = 138,
    TEXT_MESSAGE_SENT = 158,
    TEXT_STATUS_SENT = 162,
    TEXT_GROUP_ADDED = 164,
    TEXT_GROUP_REMOVED = 168,
    TEXT_NOT_DURING_CALL = 178,
    TEXT_NOT_AVAILABLE = 179,
    TEXT_NO_ENTRIES = 180,
    TEXT_OFF = 187,
    TEXT_ON = 188,
    TEXT_LOW = 189,
    TEXT_MEDIUM = 190,
    TEXT_HIGH = 191,
    TEXT_AUTOMATIC = 192,
    TEXT_MANUAL = 193,
    TEXT_DEFAULT = 194,
    TEXT_CALL_ACCEPTED = 201,
    TEXT_DIVERSION_SET = 202,
    TEXT_DIVERSION_CANCELLED = 203,
    TEXT_CALL_ENDED = 204,
    TEXT_CHANGING_SYSTEM = 205,
    TEXT_SYSTEM_CHANGED = 206,
    TEXT_ALL = 207,
    TEXT_SELECTED = 208,
    TEXT_CALL_FROM = 210,
    TEXT_CALLED_BY = 211,
    TEXT_NOT_REGISTERED = 212,
    TEXT_LAST_CALLER = 213,
    TEXT_LAST_CALL = 214,
    TEXT_DATA_CALL = 215,
    TEXT_SYSTEM_CALL = 216,
    TEXT_VOICE_CALLS = 237,
    TEXT_TEXT_SENT_TO = 238,
    TEXT_SENDING_STATUS = 239,
    TEXT_GROUP_CALL_PREFIX = 240,
    TEXT_GROUP_PREFIX = 241,
    TEXT_OUTGOING_EMERGENCY = 242,
    TEXT_SENDING_DATA = 243,
    TEXT_OUTGOING_PRIORITY = 244,
    TEXT_OUTGOING_BROADCAST = 245,
    TEXT_OUTGOING_GROUP_CALL = 246,
    TEXT_ALL_CALLS_DIVERTED = 263,
    TEXT_DATA_DIVERTED = 264,
    TEXT_VOICE_DIVERTED = 265,
    TEXT_PACKET_DATA = 266,
    TEXT_SERVICE_FLAG = 269,
    TEXT_LOOSE = 278,
    TEXT_TIGHT = 279,
    TEXT_VOLUME = 363,
    TEXT_LEVEL_LOWEST = 364,
    TEXT_LEVEL_HIGHEST = 365,
    TEXT_LAST_BROADCAST = 378,
    TEXT_LAST_GROUP_CALL = 379,
    TEXT_END_CALL_FIRST = 383,
    TEXT_GROUP = 411,
    TEXT_ALL_GROUPS = 412,
    TEXT_NO_GROUP = 413,
    TEXT_SOME_GROUPS = 414,
    TEXT_YES = 416,
    TEXT_NO = 417,
    TEXT_ALWAYS = 422,
    TEXT_SYSTEM_FAULT = 424,
    TEXT_UP = 451,
    TEXT_DOWN = 452,
    TEXT_CURRENT_OUTPUT = 453,
    TEXT_SWITCHED_ON = 462,
    TEXT_SWITCHED_OFF = 463,
    TEXT_IS_ON = 464,
    TEXT_IS_OFF = 465,
    TEXT_OUTPUT_CHANGED = 466,
    TEXT_TALK_AROUND_ON = 471,
    TEXT_TALK_AROUND_OFF = 472,
    TEXT_NOTHING = 477,
    TEXT_CONNECT = 493,
    TEXT_DISCONNECT = 494,
    TEXT_FORGET = 495,
    TEXT_12_HOURS = 508,
    TEXT_24_HOURS = 509,
    TEXT_NO_UPDATE = 520,
    TEXT_UPDATING = 528,
    TEXT_PLEASE_WAIT = 529,
    TEXT_UNLOCKED = 542,
    TEXT_LOCKED = 543,
    TEXT_NOW_IN_GROUP = 545,
    TEXT_NOW_IN_ZONE_AND_GROUP = 546,
    TEXT_HOME_GROUP = 553,
    TEXT_GROUP_BARRED = 570,
    TEXT_DISPATCHER = 572,
    TEXT_NO_SUCH_GROUP = 574,
    TEXT_CALL_TIME_OVER = 576,
    TEXT_LAST_DEVICE = 590,
    TEXT_ANY_DEVICE = 591,
    TEXT_HIDDEN = 592,
    TEXT_VISIBLE = 593,
    TEXT_NO_ROOM_FOR_GROUP = 616,
    TEXT_SENDING_POSITION = 617,
    TEXT_LAST_CALL_FAILED = 665,
    TEXT_RESTARTING = 674,
    TEXT_URGENT_CALL = 677,
    TEXT_BROADCAST_PREFIX = 678,
    TEXT_BROADCAST_CALL_PREFIX = 679,
    TEXT_GROUP_LETTER = 680,
    TEXT_BROADCAST_LETTER = 681,
    TEXT_LIMITED_SERVICE = 689,
    TEXT_SENDING_FAILED = 691,
    TEXT_ITEM_CALL = 709,
    TEXT_ITEM_DETAILS = 710,
    TEXT_ITEM_REPLY = 711,
    TEXT_ITEM_DELETE = 712,
    TEXT_ITEM_DELETE_ALL = 713,
    TEXT_NO_BEARER = 731,
    TEXT_LOWEST = 732,
    TEXT_HIGHEST = 733,
    TEXT_TRACKED = 757,
    TEXT_ITEM_TRACK = 759,
    TEXT_ITEM_STOP_TRACKING = 760,
    TEXT_ITEM_SEND_POSITION = 761,
    TEXT_NO_SERVICE = 782,
    TEXT_ITEM_SHOW = 788,
    TEXT_ITEM_REMOVE = 789,
    TEXT_ITEM_LOCATE = 817,
    TEXT_REGISTERED = 831,
    TEXT_REGISTRATION_FAILED = 832,
    TEXT_DEREGISTERED = 833,
    TEXT_REGISTRATION_REFUSED = 834,
    TEXT_ITEM_SELECT_GROUP = 835,
    TEXT_ITEM_ADD_GROUP = 836,
    TEXT_ITEM_REMOVE_GROUP = 837,
    TEXT_ITEM_HOME_GROUP = 838,
    TEXT_ITEM_NEXT = 841,
    TEXT_ITEM_PREVIOUS = 842,
    TEXT_GROUP_NOT_AVAILABLE = 853,
    TEXT_RADIO_DISABLED = 879,
    TEXT_EMERGENCY_FROM = 882,
    TEXT_CHANNEL_FREE = 890,
    TEXT_PLEASE_HOLD = 891,
    TEXT_GO_AHEAD = 892,
    TEXT_TALK_REFUSED = 893,
    TEXT_TALK_INTERRUPTED = 894,
    TEXT_TALK_TIME_OVER = 895,
    TEXT_TALK_FAILED = 896,
    TEXT_SENDING_ALARM = 897,
    TEXT_CALL_REFUSED = 898,
    TEXT_NO_TEXTS_ON = 908,
    TEXT_NO_DATA_CALLS_ON = 909,
    TEXT_NO_PRIORITY_CALLS_ON = 911,
    TEXT_NO_GROUP_CALLS_ON = 914,
    TEXT_NO_BROADCASTS_ON = 915,
    TEXT_NO_PHONE_CALLS_ON = 916,
    TEXT_NO_DIVERSION_ON = 917,
    TEXT_NO_SUCH_CALLS_ON = 918,
    TEXT_NO_SUCH_FUNCTION_ON = 919,
    TEXT_NO_STATUSES_ON = 920,
    TEXT_NO_CALLS_ON = 921,
    TEXT_NO_INTERRUPT_ON = 922,
    TEXT_SCHEME_DARK = 923,
    TEXT_SCHEME_NIGHT = 924,
    TEXT_SCHEME_CONTRAST = 925,
    TEXT_SCHEME_LIGHT = 927,
    TEXT_SCHEME_DAY = 928,
    TEXT_LAST_GROUP_HEARD = 933,
    TEXT_TIMED = 937,
    TEXT_ALWAYS_ON = 938,
    TEXT_ITEM_FORWARD = 987,
    TEXT_DIVERSIONS_CLEARED = 1003,
    TEXT_IN_CALL = 1004,
    TEXT_SCANNING = 1005,
    TEXT_VOTING = 1006,
    TEXT_MISSED_CALL = 1007,
    TEXT_SERVICE_MODE = 1008,
    TEXT_EMERGENCY_SENDING = 1010,
    TEXT_EMERGENCY_HINT = 1011,
    TEXT_CHANNEL_NUMBER = 1012,
    TEXT_NO_CHANNEL_CHOSEN = 1013,
    TEXT_TEXT_FROM = 1014,
    TEXT_STATUS_FROM = 1015,
    TEXT_TALK_TIME_ENDS = 1016,
    TEXT_UNIT_TRACKED = 1017,
    TEXT_UNIT_UNTRACKED = 1018,
    TEXT_TRACKING = 1026,
    TEXT_OLD_POSITION = 1028,
    TEXT_NO_POSITION = 1029,
    TEXT_ITEM_RECONNECT = 1032,
    TEXT_ACCEPT_NONE = 1034,
    TEXT_ACCEPT_ASK = 1035,
    TEXT_ACCEPT_ALL = 1036,
};

constexpr size_t UI_TEXT_SIZE = 73;
constexpr size_t UI_TITLE_SIZE = 41;

struct ScreenLabel {  // of a soft key
    PwColour colour;
    char text[17];
};

// A text without wording is empty, and is recorded once. Each gives its buffer.
char* uiSvc_GetText(UiText id, char* buffer, size_t size);
char* uiSvc_GetShortText(ShortText id, char* buffer, size_t size);
char* uiSvc_GetMenuRowText(uint16_t menuRow, char* buffer, size_t size);
void uiSvc_SetLabelText(LabelText id, ScreenLabel& label);
bool uiSvc_LabelIs(LabelText id, const ScreenLabel& label);

struct Wording {  // for the length of an expression: widget_AddRowA(Wording(TEXT_BUSY))
    explicit Wording(UiText id) { uiSvc_GetText(id, text, sizeof text); }
    operator const char*() const { return text; }
    char text[UI_TEXT_SIZE];
};

// From a field of a message, which needn't be ended, and without cutting a character.
template <size_t Size, size_t FieldSize>
void uiText_Copy(char (&buffer)[Size], const char (&field)[FieldSize]) {
    char text[FieldSize + 1]{};
    memcpy(text, field, FieldSize);
    baseLib_StrlcpyUtf8(buffer, text, Size);
}

// The wording is the user's and can't be trusted as a format of printf. Each conversion takes the
// next argument if that is of its kind, text (%s) or number (%d %u %x %X, with a width), and else
// stands for nothing.
struct TextArgument {
    TextArgument(const char* value) : text(value ? value : "") {}
    TextArgument(int value) : number(value) {}
    TextArgument(unsigned value) : number(value) {}
    const char* text = nullptr;
    int64_t number = 0;
};
char* uiText_Format(char* buffer, size_t size, const char* format,
                    std::initializer_list<TextArgument> arguments);

constexpr size_t UI_DOTTED_QUAD_SIZE = 16;
void uiFmt_FormatDottedQuad(uint32_t address, char* buffer);
void uiSvc_FormatCode(char* buffer, size_t size, uint16_t code);  // of a site, in hexadecimal
void uiSvc_GetDateSeparator(char* buffer, size_t size);

// --- Settings. Without database 2 no key does anything at home.

uint32_t uiCfg_ScreenSeconds();  // without a key, until the home screen is back; 0: never
bool uiCfg_ListsWrap();
bool uiState_ShowUnitNumbers();  // of channels, in lists
uint32_t uiCfg_ConventionalScroll();
uint32_t uiCfg_ConventionalLeftKey();
uint32_t uiCfg_DigitKey();
bool uiCfg_KeepsPopups();  // in the present kind of operation

// Of trunked operation.
uint32_t uiSvc_GetSettingA();  // what the scroll keys do
uint32_t uiSvc_GetSettingB();  // what the left soft key does
uint32_t uiCfg_HomeStyle();
enum LastCallMode : uint32_t { LAST_CALL_NEVER, LAST_CALL_AFTER_CALL, LAST_CALL_BY_TALK_KEY };
LastCallMode uiCfg_LastCallMode();
bool uiCfg_LastCallMode1();
bool uiCfg_ShowParty();     // who has called
bool uiCfg_ShowPartyAlt();  // which group was called
bool uiCfg_CallBackLast();
bool uiCfg_CallBackParty();
uint32_t uiCfg_HoldSeconds();
uint32_t uiCfg_PartyHoldSeconds();
bool uiCfg_KeyRepeat();
bool uiCfg_TextHoldOff();
bool uiCfg_TextCountdown();
