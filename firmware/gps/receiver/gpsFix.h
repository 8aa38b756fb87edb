// Where the radio is: the newest position (fix) that the GNSS receiver has found. In the task PERS,
// unless said.
#pragma once
#include <cstdint>
#include <ctime>

enum SentenceKind : uint32_t {
    SENTENCE_NONE = 0,
    SENTENCE_RMC = 1,
    SENTENCE_GGA = 2,
    SENTENCE_GSA = 4,
};

enum FixStatus : uint32_t {
    FIX_VOID,   // the receiver doesn't know
    FIX_VALID,  // now
    FIX_STALE,  // once, and lost since
    FIX_NONE,
};

enum Hemisphere : uint32_t {
    HEMISPHERE_NORTH = 1,
    HEMISPHERE_SOUTH = 2,
    HEMISPHERE_EAST = 3,
    HEMISPHERE_WEST = 4,
    HEMISPHERE_UNKNOWN = 32,
};

struct GeoPosPart {  // a latitude or a longitude
    uint16_t degrees;
    uint16_t minutes;
    uint16_t fraction;  // 1/10000 minute
    Hemisphere hemisphere;
};
static_assert(sizeof(GeoPosPart) == 12);

// A value as its whole part and a digit behind the point.
struct PositionBlock {  // also in notices
    FixStatus status;
    uint8_t hour, minute, second;  // UTC
    uint8_t year, month, day;      // 20xx
    GeoPosPart latitude;
    GeoPosPart longitude;
    int16_t speedKnots, speedTenths;
    int16_t courseDegrees, courseTenths;
    int16_t variationDegrees, variationTenths;
    Hemisphere variationDirection;
    int16_t altitudeMetres, altitudeTenths;  // the sign is that of the metres
    int16_t hdop, hdopTenths;
    uint16_t satellitesUsed;
    uint16_t satellitesLatest;
};
static_assert(sizeof(PositionBlock) == 64);

constexpr unsigned SENTENCE_SIZE = 128;

struct PositionFix {
    SentenceKind kind;  // of the newest sentence
    bool receiverSilent;
    bool parseError;
    bool hasRmc;  // date, speed, course, variation
    bool hasGga;  // altitude, dilution, satellites
    char rmcText[SENTENCE_SIZE];
    char ggaText[SENTENCE_SIZE];
    PositionBlock position;
    uint64_t receivedAtMs;
    uint32_t checksumErrors;
    uint64_t lastValidFixAtMs;
};

// --- For everybody, in any task

bool gps_IsEnabled();  // a receiver is configured, or sentences come from outside
bool gps_GetCurrentFix(PositionFix* out);  // true: valid, and not older than 2 s; out may be null
inline bool gps_HasFreshFix() { return gps_GetCurrentFix(nullptr); }
inline bool gps_HasPosition(const PositionFix& fix) {
    return fix.position.status == FIX_VALID || fix.position.status == FIX_STALE;
}
inline bool gps_IsGoodFix(const PositionFix& fix) {
    return fix.position.status == FIX_VALID && !fix.receiverSilent;
}
bool gps_GetFixDateTime(tm* out);  // false: only the radio's clock says so

void gps_ResetFix(PositionFix* fix);
// One fix of the two kinds of sentences; gives how many of them went into it.
unsigned gps_MergeFixes(const PositionFix& rmc, const PositionFix& gga, PositionFix* out);

bool gps_IsReceiverConfigured();
bool gps_IsInternalReceiver();
uint32_t gps_ReadReceiverKind();  // the type of its port
uint16_t gps_ReadReceiverPortSetting();

// --- For whoever brings sentences: the receiver's port, or a serial command

struct ReceiverWatch {  // a time of 0 switches its notice off
    uint32_t updatePeriodMs;
    bool silentNoticeValue;
    uint32_t lostFixTimeoutMs;
    bool fixNoticeValue;
};
void gps_StartReceiverProcessing(const ReceiverWatch& watch);
void gps_StartFromSettings();
void gps_StopReceiverProcessing();
void gps_SetExternalEnable();
void gps_ReadClockSetting();  // from now on the fix may set the radio's clock

void gps_HandleSentence(SentenceKind sentenceKind, const char* text);
void gps_ResetCurrentFix();
const char* gps_ReceiverText(uint32_t index);  // the last RMC, GGA and GSA; any other is empty
