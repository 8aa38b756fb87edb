#include "dmr/formats/dmrPosFormats.h"

#include <algorithm>
#include <iterator>

#include "cp/task/stunKill.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/formats/dmrMsg.h"
#include "gps/reports/lip.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t OLDEST = 3;
constexpr uint16_t TENTH_UNKNOWN = 1001;
constexpr uint16_t VALUE_UNKNOWN = 0xF0FF;

constinit struct {
    uint8_t mode;
    bool stored;
    DmrPosMeasurement measurement;
    TrunkDataBlock block;
    DmrPosAddresses list;
} self{};

constexpr PositionBlock fixedPosition{
    .status = FIX_VALID,
    .year = 24,
    .month = 1,
    .day = 1,
    .latitude = {0, 0, 0, HEMISPHERE_NORTH},
    .longitude = {0, 0, 0, HEMISPHERE_EAST},
    .variationDirection = HEMISPHERE_EAST,
};

// --- From the fix

// The diagonals have codes of their own, every other course one of 60.
struct Diagonal {
    uint16_t course;
    uint8_t code;
};
constexpr Diagonal diagonals[] = {{45, 60}, {135, 61}, {225, 62}, {315, 63}};

uint16_t courseOf(uint8_t directionCode) {
    for (const Diagonal& d : diagonals) {
        if (d.code == directionCode) return d.course;
    }
    return static_cast<uint16_t>((directionCode * 6 + 357) % 360);
}

template <class Value>
Value within(int value, int most) {
    return static_cast<Value>(std::clamp(value, 0, most));
}

void setPosition(const PositionBlock& at, unsigned fractionUnit, DmrPosReport* report) {
    report->valid = at.status == FIX_VALID;
    report->north = at.latitude.hemisphere == HEMISPHERE_NORTH;
    report->east = at.longitude.hemisphere != HEMISPHERE_WEST;
    report->latDegrees = static_cast<uint8_t>(at.latitude.degrees);
    report->latMinutes = static_cast<uint8_t>(at.latitude.minutes);
    report->latFraction = static_cast<uint16_t>(at.latitude.fraction / fractionUnit);
    report->lonDegrees = static_cast<uint8_t>(at.longitude.degrees);
    report->lonMinutes = static_cast<uint8_t>(at.longitude.minutes);
    report->lonFraction = static_cast<uint16_t>(at.longitude.fraction / fractionUnit);
    report->speed = within<uint8_t>(at.speedKnots, 126);
    report->course = static_cast<uint16_t>(at.courseDegrees);
    report->altitude = within<uint8_t>(at.altitudeMetres, 255);
}

// --- From the measurement

uint16_t tenthOf(uint16_t value) {
    return value == VALUE_UNKNOWN || value / 10 >= TENTH_UNKNOWN
               ? TENTH_UNKNOWN
               : static_cast<uint16_t>(value / 10);
}

constexpr DmrPosMeasurement noMeasurement{.valueF = VALUE_UNKNOWN, .valueH = VALUE_UNKNOWN};

void setMeasurement(const DmrPosMeasurement& measured, DmrPosReport* report) {
    report->valueA = measured.valueA != 0;
    report->valueB = measured.valueB != 0;
    report->levelCode = measured.levelCode;
    if (report->format != DMR_POS_ALTITUDE) {
        report->valueC = within<uint8_t>(measured.valueC, 15);
        report->valueD = measured.valueD & 0x0F;
        report->valueE = within<uint8_t>((measured.valueE + 4) / 5, 20);
    }
    if (report->format == DMR_POS_COARSE) {
        if (measured.valueH != VALUE_UNKNOWN) report->valueH = measured.valueH;
        return;
    }
    if (measured.source == 3) report->levelCode = 0;
    report->valueF = tenthOf(measured.valueF);
    report->valueG = measured.valueG > 1000 ? 0 : measured.valueG;
    report->valueH = tenthOf(measured.valueH);
    report->source = static_cast<uint16_t>(measured.source);
}

// --- In the CP task

void storeMeasurement(const DmrPosMeasurement& measurement) {
    switch (hunt_GetState()) {
        case HUNT_IN_SERVICE:
        case HUNT_BACKGROUND:
        case HUNT_VOTES:
            if (measurement.levelCode == 0) return;
            self.measurement = measurement;
            self.stored = true;
            return;
        case HUNT_STOPPING:
        case HUNT_STOPPED:
        case HUNT_INIT:
        case HUNT_HUNTING:
        case HUNT_DEREGISTERS:
        case HUNT_SERVICE_POSSIBLE:
            self.stored = false;
            return;
        case HUNT_CHANNEL_SELECTED:
        case HUNT_CHANNEL_RESELECTED:
        case HUNT_VERIFIES_SYSTEM:
        case HUNT_REGISTERS:
            return;
    }
}
void storeBlock(const TrunkDataBlock& block) { self.block = block; }
void storeList(const DmrPosAddresses& list) { self.list = list; }

DmrPosFormat defaultFormat() {
    constexpr DmrPosFormat formats[] = {DMR_POS_NMEA, DMR_POS_COARSE, DMR_POS_ALTITUDE,
                                        DMR_POS_LOCATION, DMR_POS_FINE};
    const uint8_t selected = dmrTrunkCfg_UdtFormatSelect();
    if (selected < std::size(formats)) return formats[selected];
    sysErr_Record(180, selected);
    return DMR_POS_NMEA;
}

}  // namespace

uint8_t dmrPos_DirectionCode(uint16_t course) {
    for (const Diagonal& d : diagonals) {
        if (d.course == course) return d.code;
    }
    return static_cast<uint8_t>((course + 3) % 360 / 6);
}

uint8_t dmrPos_AgeClass(FixStatus status, uint64_t fixTimeMs, uint64_t measuredMs) {
    if (status == FIX_NONE) return OLDEST;
    if (measuredMs < fixTimeMs) {
        sysErr_Record(719);
        return OLDEST;
    }
    const uint64_t age = measuredMs - fixTimeMs;
    if (age < 2'000) return 0;
    if (age < 10'000) return 1;
    return age < 100'000 ? 2 : OLDEST;
}

DmrPosReport dmrPos_BuildReport(DmrPosFormat format, bool callerFlag) {
    if (format == DMR_POS_GPS_INFO || format > DMR_POS_FINE) {
        sysErr_Record(200, format);
        format = DMR_POS_DEFAULT;
    }
    if (format == DMR_POS_DEFAULT) format = defaultFormat();
    const PositionFix fix = dmrPos_CurrentFix();
    DmrPosMeasurement measurement = self.measurement;
    measurement.timeMs = osClock_Milliseconds();
    return dmrPos_FormatReport(format, fix, self.stored ? &measurement : nullptr, callerFlag, false,
                               fix.lastValidFixAtMs);
}

DmrPosReport dmrPos_FormatReport(DmrPosFormat format, const PositionFix& fix,
                                 const DmrPosMeasurement* measurement, bool callerFlag,
                                 bool withExtras, uint64_t fixTimeMs) {
    const PositionBlock& at = fix.position;
    DmrPosReport report{.format = format};
    switch (format) {
        case DMR_POS_COARSE:
        case DMR_POS_ALTITUDE:
        case DMR_POS_FINE:
            setPosition(at, format == DMR_POS_FINE ? 1 : 5, &report);
            report.directionCode = dmrPos_DirectionCode(report.course);
            setMeasurement(measurement ? *measurement : noMeasurement, &report);
            if (callerFlag) report.valueB = true;
            if (format == DMR_POS_COARSE && !withExtras) return report;
            report.hasExtras = withExtras;
            report.notOwn = !callerFlag;
            report.ageClass = OLDEST;
            if (measurement) {
                report.ageClass = dmrPos_AgeClass(at.status, fixTimeMs, measurement->timeMs);
            }
            return report;
        case DMR_POS_GPS_INFO:
            report.positionErrorCode = at.status == FIX_VALID ? 1 : 7;
            report.longitude25 = lip_EncodeLongitude(at.longitude);
            report.latitude24 = lip_EncodeLatitude(at.latitude);
            return report;
        case DMR_POS_LOCATION:
            lip_EncodeReport(fix, callerFlag ? 3 : 20, report.locationReport);
            return report;
        case DMR_POS_DEFAULT:
        case DMR_POS_NMEA:
            break;
    }
    if (format != DMR_POS_NMEA) sysErr_Record(332, format);
    report.format = DMR_POS_NMEA;
    setPosition(at, 1, &report);
    report.hour = at.hour;
    report.minute = at.minute;
    report.second = at.second;
    report.tensOfSeconds = at.second / 10;
    return report;
}

bool dmrPos_ReportToFix(const DmrPosReport& report, PositionBlock* out) {
    if (report.format != DMR_POS_ALTITUDE && report.format != DMR_POS_FINE) return false;
    const bool fine = report.format == DMR_POS_FINE;
    const unsigned unit = fine ? 1 : 5;
    *out = {
        .status = report.valid ? FIX_VALID : FIX_VOID,
        .latitude = {report.latDegrees, report.latMinutes,
                     static_cast<uint16_t>(report.latFraction * unit),
                     report.north ? HEMISPHERE_NORTH : HEMISPHERE_SOUTH},
        .longitude = {report.lonDegrees, report.lonMinutes,
                      static_cast<uint16_t>(report.lonFraction * unit),
                      report.east ? HEMISPHERE_EAST : HEMISPHERE_WEST},
        .speedKnots = report.speed,
        .courseDegrees =
            static_cast<int16_t>(fine ? report.course : courseOf(report.directionCode)),
        .altitudeMetres = report.altitude,
    };
    return true;
}

void dmrPos_SetMode(uint8_t mode) {
    self.mode = mode;
    self.stored = false;
    self.measurement = {};
}
uint8_t dmrPos_Mode() { return self.mode; }
PositionFix dmrPos_CurrentFix() {
    PositionFix fix{};
    if (self.mode == 0) {
        gps_GetCurrentFix(&fix);
    } else {
        fix.position = fixedPosition;
        fix.receivedAtMs = fix.lastValidFixAtMs = osClock_Milliseconds();
    }
    return fix;
}
bool dmrPos_IsAvailable() {
    constexpr uint8_t WITHOUT_RECEIVER = 1;
    return hunt_WantsPositions() && (gps_IsEnabled() || (self.mode & WITHOUT_RECEIVER));
}
bool dmrPos_IsStunned() { return radioSvc_IsStunnedOrKilled(); }

DmrPosMeasurement dmrPos_MeasurementOf(const RadioSnapshot& snapshot) {
    return {.timeMs = snapshot.timeMs,
            .valueB = snapshot.emergencyCall,
            .valueI = snapshot.reportByte,
            .levelCode = snapshot.signalLevel,
            .valueC = snapshot.statusSubState,
            .valueD = snapshot.channelValue,
            .valueE = snapshot.managerValues[0],
            .valueF = snapshot.errorRate,
            .valueH = snapshot.average,
            .valueG = snapshot.homePosition,
            .source = snapshot.reportNumber};
}
void dmrPos_PostMeasurement(const DmrPosMeasurement& measurement) {
    osMsg_Call<storeMeasurement>(TASK_ID_CP, measurement);
}
DmrPosMeasurement dmrPos_CopyStoredMeasurement() {
    return self.stored ? self.measurement : DmrPosMeasurement{};
}

// --- What the call manager hands over

void dmrPos_PostBlock208(const TrunkDataBlock& block) { osMsg_Call<storeBlock>(TASK_ID_CP, block); }
TrunkDataBlock dmrPos_CopyBlock208() { return self.block; }

void dmrPos_PostAddressList(const DmrPosAddresses& list) {
    osMsg_Call<storeList>(TASK_ID_CP, list);
}
bool dmrPos_IsInAddressList(uint32_t address) {
    const auto& list = self.list.addresses;
    return std::find(std::begin(list), std::end(list), address) != std::end(list);
}
size_t dmrPos_AddressListCount() {
    const auto& list = self.list.addresses;
    return std::size(list) - static_cast<size_t>(std::count(std::begin(list), std::end(list), 0u));
}
bool dmrPos_AddressListLastSet() { return self.list.addresses[DMR_POS_ADDRESSES - 1] != 0; }

void dmrPos_TrunkStartReset(uint8_t positionMode, uint32_t protocolLevel) {
    self.block = {};
    self.list = {};
    dmrSys_SetDefaultProtocolLevel(protocolLevel);
    self.mode = positionMode;
}
bool dmrPos_LevelAbove2AndOver99(uint8_t value) { return dmrSys_ProtocolLevel() > 2 && value > 99; }
