// The radio's position in the compact forms that DMR carries, and what the layers above tell the
// codec of it: where measurements come from, and whether a fixed position takes the receiver's
// place. In the CP task.
#pragma once
#include <cstddef>
#include <cstdint>

#include "gps/receiver/gpsFix.h"
#include "trunking/system/signallingOps.h"

enum DmrPosFormat : uint32_t {
    DMR_POS_DEFAULT = 0,   // what the system's settings say
    DMR_POS_NMEA = 1,      // with the time
    DMR_POS_COARSE = 2,    // fractions of 5/10000 minute, with a measurement
    DMR_POS_ALTITUDE = 3,  // the same with the altitude
    DMR_POS_GPS_INFO = 4,  // two numbers for the whole globe
    DMR_POS_LOCATION = 5,  // a report of the location protocol
    DMR_POS_FINE = 6,      // as 3, whole fractions and course
};

// A format sends only some of the members. Fractions stand in its own unit.
struct DmrPosReport {
    uint32_t format;  // DmrPosFormat
    bool extra;
    bool valid;
    bool north;
    bool east;
    uint8_t latDegrees, latMinutes;
    uint8_t lonDegrees, lonMinutes;
    uint16_t latFraction, lonFraction;
    uint8_t speed;  // knots, at most 126
    uint8_t directionCode;
    uint16_t course;
    uint8_t altitude;  // metres, at most 255
    uint8_t hour, minute, second, tensOfSeconds;

    bool valueA, valueB;
    uint8_t valueC, valueD, valueE;
    uint16_t valueF, valueG, valueH;
    uint8_t levelCode;
    bool hasExtras;
    bool notOwn;
    uint8_t ageClass;
    uint16_t source;

    uint8_t positionErrorCode;
    uint32_t longitude25, latitude24;

    uint8_t locationReport[10];

    bool operator==(const DmrPosReport&) const = default;
};

struct DmrPosMeasurement {
    uint64_t timeMs;
    uint8_t valueA, valueB, valueI;
    uint8_t levelCode;  // 0 to 63
    uint8_t valueC;
    uint16_t valueD;
    uint8_t valueE;
    uint16_t valueF, valueH, valueG;
    uint32_t source;  // 2: of the radio's own speech
};

DmrPosReport dmrPos_BuildReport(DmrPosFormat format, bool callerFlag);
DmrPosReport dmrPos_FormatReport(DmrPosFormat format, const PositionFix& fix,
                                 const DmrPosMeasurement* measurement, bool callerFlag,
                                 bool withExtras, uint64_t fixTimeMs);
// False: the format doesn't tell enough.
[[nodiscard]] bool dmrPos_ReportToFix(const DmrPosReport& report, PositionBlock* out);

uint8_t dmrPos_DirectionCode(uint16_t course);
uint8_t dmrPos_AgeClass(FixStatus status, uint64_t fixTimeMs, uint64_t measuredMs);

void dmrPos_SetMode(uint8_t mode);  // not 0: a fixed position; forgets the measurement
uint8_t dmrPos_Mode();
PositionFix dmrPos_CurrentFix();  // the receiver's, or the fixed one
bool dmrPos_IsAvailable();
bool dmrPos_IsStunned();

DmrPosMeasurement dmrPos_MeasurementOf(const RadioSnapshot& snapshot);
void dmrPos_PostMeasurement(const DmrPosMeasurement& measurement);  // any task
DmrPosMeasurement dmrPos_CopyStoredMeasurement();                   // zeros without one

// --- What the call manager hands to trunked DMR

constexpr size_t DMR_POS_ADDRESSES = 16;
struct DmrPosAddresses {
    uint32_t addresses[DMR_POS_ADDRESSES];
};

void dmrPos_PostBlock208(const TrunkDataBlock& block);  // any task
TrunkDataBlock dmrPos_CopyBlock208();  // the talk groups that are followed, encoded
void dmrPos_PostAddressList(const DmrPosAddresses& list);  // any task
bool dmrPos_IsInAddressList(uint32_t address);
size_t dmrPos_AddressListCount();
bool dmrPos_AddressListLastSet();
void dmrPos_TrunkStartReset(uint8_t positionMode, uint32_t protocolLevel);
bool dmrPos_LevelAbove2AndOver99(uint8_t value);  // the system keeps this status for itself
