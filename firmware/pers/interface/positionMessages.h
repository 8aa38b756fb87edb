// Messages of PERS: the radio's position (GNSS).
#pragma once
#include "pers/interface/persMessage.h"

struct PositionUpdates : PersMessage {
    static constexpr uint16_t ID = 0x1C73;
    uint32_t subject;
    uint32_t on;
};
enum PositionSubject : uint32_t {  // the value is a unit, or a place in the table of units
    POSITION_TRACK_NEW,
    POSITION_ENABLE,
    POSITION_FORGET,
    POSITION_ASK_BLOCKED,  // whether the radio keeps its own position to itself
    POSITION_BLOCK,
    POSITION_SEND_TRACKED,
    POSITION_SELECT_PLACE,
    POSITION_SELECT,
    POSITION_SELECT_NONE,
    POSITION_TRACK,
    POSITION_UNTRACK_PLACE,
    POSITION_UNTRACK,
    POSITION_TRACK_PLACE,
    POSITION_SELECT_HEARD = 14,
    POSITION_NOTE_UNIT = 16,
};
struct PositionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CFD;
    uint32_t subject;
    uint32_t value;
};

struct ShownFix {  // as much of a fix as a screen shows
    struct Angle {
        uint16_t degrees;
        uint16_t minutes;
        uint16_t fraction;
        uint32_t hemisphere;
    };
    struct Tenths {
        int16_t whole;
        int16_t tenths;
    };
    uint32_t status;
    uint8_t hour, minute, second;
    uint8_t year, month, day;
    Angle latitude;
    Angle longitude;
    Tenths knots;
    Tenths course;
    Tenths variation;
    uint32_t variationDirection;
    Tenths altitude;
    Tenths hdop;
    uint16_t satellitesUsed;
    uint16_t satellitesLatest;
};
static_assert(sizeof(ShownFix) == 64);
constexpr uint32_t SHOWN_FIX_NONE = 3;  // its status

struct PositionUpdatesState : PersMessage {
    static constexpr uint16_t ID = 0x1C74;
    uint32_t subject;
    bool on;
};
struct OwnPosition : PersMessage {  // every second, while the updates are on
    static constexpr uint16_t ID = 0x1C75;
    bool isFirst;
    bool receiverSilent;
    ShownFix fix;
    uint32_t isEstimate;
    bool hasRmc;
    bool hasGga;
    uint32_t checksumErrors;
};

struct UnitPosition {  // of another radio, as seen from here
    ShownFix fix;
    uint32_t unused;
    bool hasDistance;
    uint32_t distanceM;
    uint16_t bearing;
    int32_t ageSeconds;  // -1: not known
    uint32_t spare[2];
};
static_assert(sizeof(UnitPosition) == 92);
enum UnitPositionReason : uint32_t { POSITION_SELECTED, POSITION_RECEIVED, POSITION_REFRESHED };
struct UnitPositionNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CFE;
    UnitPositionReason reason;
    uint32_t unitId;
    uint8_t nameLength;
    bool canBeTracked;
    char name[99];
    UnitPosition position;
};
enum TrackingResult : uint32_t {
    POSITION_NOT_OFFERED,
    POSITION_BLOCKING = 3,
    POSITION_DISABLED,
    POSITION_TRACKED = 6,
    POSITION_NOT_TRACKED,
    POSITION_UNTRACKED,
    POSITION_NOT_UNTRACKED,
};
struct TrackingAnswer : PersMessage {  // of a PositionRequest
    static constexpr uint16_t ID = 0x1CFF;
    uint32_t result;  // 6, 7: a unit is tracked, or can't be; 8, 9: the same for its end
    uint8_t detail;
};

// --- Between the position modules and an application that exchanges positions

enum UnitOperation : uint32_t { UNITS_ASK, UNITS_ENABLE, UNITS_SET_VALUE = 3, UNITS_OWN_SENTENCES };
enum UnitAddressee : uint32_t { UNITS_ONE, UNITS_ALL = 2, UNITS_OF_SETTINGS };
struct UnitCommand : TaskMessageBody {
    static constexpr uint16_t ID = 0x1430;
    UnitOperation operation;
    UnitAddressee whom;
    uint32_t value;
};
struct RemoteUnitEntry {
    bool used;
    uint32_t unitId;
    char name[67];  // empty: its number is shown
    uint32_t messageKind;
    char* text;            // the table's; null: it hasn't been heard
    uint32_t value;        // when that came, in seconds since 1970
    uint32_t receivedAtS;  // and since switch-on
};
struct UnitCommandWithEntries : UnitCommand {
    RemoteUnitEntry entries[10];
};

// --- What location zones say

struct ZoneBearers : PersMessage {  // that they prefer, in this order
    static constexpr uint16_t ID = 0x143A;
    struct Choice {
        uint32_t code;
        uint32_t zone;
    };
    Choice bearers[10];
    uint16_t count;
    void (*done)();  // the zones wait for it
};
struct ZoneFixState : PersMessage {
    static constexpr uint16_t ID = 0x143C;
    bool hasFix;
    bool zoneFlag;
};
