// Messages of PERS: the radio's position (GNSS).
#pragma once
#include "pers/interface/persMessage.h"

struct PositionUpdates : PersMessage {
    static constexpr uint16_t ID = 0x1C73;
    uint32_t subject;
    uint32_t on;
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
struct TrackingAnswer : PersMessage {  // of a PositionRequest
    static constexpr uint16_t ID = 0x1CFF;
    uint32_t result;  // 6, 7: a unit is tracked, or can't be; 8, 9: the same for its end
    uint8_t detail;
};
