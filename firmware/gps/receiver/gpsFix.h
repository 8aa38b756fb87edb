// Where the radio is: the newest position that the receiver has found.
#pragma once
#include <cstdint>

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

bool gps_IsEnabled();
bool gps_GetCurrentFix(PositionFix* out);      // any task; true: valid, and not older than 2 s
const char* gps_ReceiverText(uint32_t index);  // 0 to 3: what the receiver has said last
void gps_ReportSatellites();

// Sentences may come from a receiver outside as well.
void gps_StartFromSettings();
void gps_SetExternalEnable();
void gps_HandleSentence(SentenceKind sentenceKind, const char* text);
void gps_ResetCurrentFix();
