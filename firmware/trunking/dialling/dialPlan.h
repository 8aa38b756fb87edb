// The grammar of what is dialled on a trunked system: star and hash codes, and the numbers behind
// them (MPT1343 and its kin). A parse fills the call manager's template record. In PERS.
#pragma once
#include <cstdint>

struct TrunkCallRecord;

enum DialStatus : uint32_t {
    DIAL_INVALID,
    DIAL_BARRED,      // valid, but this radio may not
    DIAL_CALL,        // the record holds a request
    DIAL_SETTING,     // the same, of a setting
    DIAL_COMMAND,     // nothing goes on the air
    DIAL_LIST_ENTRY,  // the record's listEntry was chosen
};

enum DialCode : uint32_t {
    DIAL_CODE_NONE = 0,
    DIAL_CODE_REQUEST = 1,  // the record's kind says which
    DIAL_CODE_UNIT = 2,
    DIAL_CODE_GROUP = 3,
    DIAL_CODE_PABX = 4,
    DIAL_CODE_PSTN = 5,
    DIAL_CODE_SHORT = 6,
    DIAL_CODE_SERVICE = 7,
    DIAL_CODE_DONE = 8,
    DIAL_CODE_FULL_ADDRESS = 9,
    DIAL_CODE_MODE_ENTERED = 10,
    DIAL_CODE_MODE_LEFT = 11,
    DIAL_CODE_FLAGS_SET = 12,
    DIAL_CODE_FLAGS_CLEARED = 13,
    DIAL_CODE_SETTING_SET = 14,
    DIAL_CODE_SETTING_CLEARED = 15,
    DIAL_CODE_SHOW_NUMBER = 16,
    DIAL_CODE_SYSTEM = 17,  // listEntry
    DIAL_CODE_CHOOSE_GROUP = 18,
    DIAL_CODE_UNCHOOSE_GROUP = 19,
    DIAL_CODE_NOTICE_UNCHOSEN = 20,
    DIAL_CODE_NOTICE_CHOSEN = 21,
    DIAL_CODE_CHOOSE_ALL = 22,
    DIAL_CODE_UNCHOOSE_ALL = 23,
    DIAL_CODE_ZONE = 24,        // selectionA
    DIAL_CODE_TALK_GROUP = 25,  // selectionB
    DIAL_CODE_PAIR = 26,        // both
    DIAL_CODE_POSITION = 27,
    DIAL_CODE_PRIVACY_TOGGLE = 28,
    DIAL_CODE_PRIVACY_ON = 29,
    DIAL_CODE_PRIVACY_OFF = 30,
};

struct DialResult {
    DialStatus status;
    DialCode code;

    bool operator==(const DialResult&) const = default;
};

// Clears the template, parses into it and copies it out; an empty text only copies. Unrestricted:
// the radio's permissions don't count. The record's text stays empty, unless a stored number was
// dialled: then it has what that stands for.
DialResult dialPlan_ParseIntoRecord(const char* text, bool unrestricted, TrunkCallRecord* record);

// What was only parsed, and is still in the template, becomes the user's choice: a group at once,
// a list entry or a system when nothing else has followed for 1.5 s.
void dialPlan_StoreResult(DialResult result);
