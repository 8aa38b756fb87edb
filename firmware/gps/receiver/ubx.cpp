#include "gps/receiver/ubx.h"

#include <array>
#include <cstring>

#include "gps/receiver/gpsTimer.h"
#include "platform/BaseLibrary/boundedList.h"
#include "settings/position.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_SHORT_WRITE = 58;
constexpr uint32_t RETRY_MS = 1000;
constexpr size_t LONGEST_PAYLOAD = 104;
constexpr uint8_t PORT_SPI = 4;

constinit struct {
    std::optional<UbxGeneration> generation;  // empty: not read yet
    DeviceObject* asked;
    SoftTimer* retry;
    BoundedList<void (*)(UbxGeneration), 2> handlers;
} self{};

std::array<uint8_t, UBX_CHECK_SIZE> checkOf(UbxBytes frame) {
    uint8_t a = 0, b = 0;
    for (size_t i = sizeof UbxHead::sync; i + UBX_CHECK_SIZE < frame.size(); i++) {
        a += frame[i];
        b += a;
    }
    return {a, b};
}

template <class Record>
void send(DeviceObject* device, UbxMessage message, const Record& record) {
    static_assert(alignof(Record) == 1);
    ubx_Send(device, message, {reinterpret_cast<const uint8_t*>(&record), sizeof record});
}

// --- The generation

bool takesKeys() { return ubx_Generation() == UBX_GENERATION_2; }

void setSpeed(DeviceObject* device, SerialSpeed speed) {
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = speed;
    dev_SetConfig(device, config);
}

void storeGeneration(UbxGeneration generation) {
    self.generation = generation;
    const Be32 stored = generation;
    persStore_SaveItem(PERS_ITEM_GNSS_GENERATION, &stored, sizeof stored);
}

void onRetry() {
    if (!self.retry) return;
    gps_DeleteTimer(self.retry);
    if (ubx_Generation() != UBX_GENERATION_UNKNOWN) return;
    setSpeed(self.asked, SERIAL_SPEED_38400);
    ubx_PollVersion(self.asked);
}

void tellGeneration(UbxGeneration generation) {
    for (const auto handler : self.handlers) handler(generation);
}

// --- Keys and values

struct KeyValue {
    uint32_t key;  // its highest digit tells the value's size
    std::optional<uint32_t> value;
};
enum Layers : uint8_t { IN_RAM = 1, ALSO_IN_BACKUP = 3 };

void setValues(DeviceObject* device, std::initializer_list<KeyValue> pairs,
               Layers layers = ALSO_IN_BACKUP) {
    constexpr size_t sizes[] = {0, 1, 1, 2, 4, 8};
    uint8_t payload[LONGEST_PAYLOAD] = {0, layers};
    size_t length = 4;
    for (const KeyValue& pair : pairs) {
        if (!pair.value) continue;
        const Le32 words[] = {pair.key, *pair.value, 0};
        const size_t size = sizeof(Le32) + sizes[pair.key >> 28];
        memcpy(payload + length, words, size);
        length += size;
    }
    ubx_Send(device, UBX_CFG_VALSET, {payload, length});
}

std::optional<uint32_t> onlyIf(bool applies, uint32_t value) {
    if (!applies) return {};
    return value;
}
std::optional<uint32_t> unlessZero(uint32_t value) { return onlyIf(value != 0, value); }

void setPortValues(DeviceObject* device, const UbxPort& port) {
    const uint32_t ready = port.transmitReady;
    const auto spi = [&](uint32_t value) { return onlyIf(port.portId == PORT_SPI, value); };
    const auto uart = [&](uint32_t value) { return onlyIf(port.portId != PORT_SPI, value); };
    setValues(device, {{0x10050007, 0}});
    // clang-format off
    setValues(device, {
        // The transmit-ready line: on, polarity, pin, threshold, interface.
        {0x10A20001, ready & 1}, {0x10A20002, ready >> 1 & 1}, {0x20A20003, ready >> 2 & 0x1F},
        {0x30A20004, ready >> 7}, {0x20A20005, port.portId == PORT_SPI},
        {0x20640001, spi(0)}, {0x10640002, spi(0)}, {0x10640003, spi(0)},
        {0x10790002, spi(port.nmeaIn)}, {0x107A0002, spi(port.nmeaOut)},
        {0x10790001, spi(port.ubxIn)}, {0x107A0001, spi(port.ubxOut)},
        {0x10640005, spi(1)}, {0x10640006, spi(1)},
        // Eight data bits, the speed, no parity, one stop bit.
        {0x20520003, uart(0)}, {0x40520001, uart(38'400)}, {0x20520004, uart(0)},
        {0x20520002, uart(1)},
        {0x10730002, uart(port.nmeaIn)}, {0x10740002, uart(port.nmeaOut)},
        {0x10730001, uart(port.ubxIn)}, {0x10740001, uart(port.ubxOut)},
        {0x10520005, uart(1)},
    });
    // clang-format on
}

// --- Messages of the first generation

struct CfgPrt {
    uint8_t portId, zero;
    Le16 transmitReady;
    Le32 mode;
    Le32 baud;
    Le16 protocolsIn, protocolsOut;
    uint8_t zeros[4];
};
static_assert(sizeof(CfgPrt) == 20);

struct CfgNav5 {
    Le16 mask;
    uint8_t dynamicModel, fixMode;
    Le32 fixedAltitude, fixedAltitudeVariance;
    uint8_t minimumElevation, deadReckoningLimit;
    Le16 positionDop, timeDop, positionAccuracyM, timeAccuracyM;
    uint8_t staticHoldThreshold, dgnssTimeout;
    uint8_t zeros[12];
};
static_assert(sizeof(CfgNav5) == 36);

struct CfgNavx5 {
    Le16 version, mask;
    uint8_t zerosA[6];
    uint8_t fewestSatellites, mostSatellites, minimumCn0, zero, initialFix3d;
    uint8_t zerosB[3];
    Le16 weekRollover;
    uint8_t zerosC[20];
};
static_assert(sizeof(CfgNavx5) == 40);

struct CfgGnss {
    uint8_t version, channels, usedChannels, blockCount;
    struct {
        uint8_t system, reservedChannels, mostChannels, zero;
        Le32 enabled;
    } blocks[4];
};
static_assert(sizeof(CfgGnss) == 36);

struct AidIni {
    Le32 x, y, z, positionAccuracyCm;
    Le16 timeMark, week;
    Le32 msOfWeek, ns, timeAccuracyMs;
    uint8_t zeros[12];
    Le32 flags;
};
static_assert(sizeof(AidIni) == 48);

constexpr uint16_t bitIf(bool isSet, uint16_t bit) { return isSet ? bit : 0; }

template <size_t Words>
void sendOrbit(DeviceObject* device, UbxMessage message, const UbxOrbit<Words>& orbit) {
    Le32 words[2 + Words] = {uint32_t{orbit.satellite}, uint32_t{orbit.stamp}};
    for (size_t i = 0; i < Words; i++) words[2 + i] = uint32_t{orbit.words[i]};
    const size_t size = orbit.stamp != 0 ? sizeof words : 2 * sizeof(Le32);
    ubx_Send(device, message, {reinterpret_cast<const uint8_t*>(words), size});
}

template <size_t Words>
bool parseOrbit(UbxBytes payload, UbxOrbit<Words>* orbit) {
    Le32 words[2 + Words];
    if (payload.size() != sizeof words) return false;
    memcpy(words, payload.data(), sizeof words);
    orbit->satellite = uint32_t{words[0]};
    orbit->stamp = uint32_t{words[1]};
    for (size_t i = 0; i < Words; i++) orbit->words[i] = uint32_t{words[2 + i]};
    return true;
}

}  // namespace

void ubx_Seal(std::span<uint8_t> frame) {
    frame[0] = UBX_SYNC_1;
    frame[1] = UBX_SYNC_2;
    std::ranges::copy(checkOf(frame), frame.last(UBX_CHECK_SIZE).begin());
}

bool ubx_IsIntact(UbxBytes frame) {
    return std::ranges::equal(checkOf(frame), frame.last(UBX_CHECK_SIZE));
}

void ubx_Send(DeviceObject* device, UbxMessage message, UbxBytes payload) {
    uint8_t frame[sizeof(UbxHead) + LONGEST_PAYLOAD + UBX_CHECK_SIZE];
    if (payload.size() > LONGEST_PAYLOAD) sysErr_FatalStop(payload.size(), LONGEST_PAYLOAD);
    const UbxHead head{.message = message, .length = static_cast<uint16_t>(payload.size())};
    memcpy(frame, &head, sizeof head);
    std::ranges::copy(payload, frame + sizeof head);
    const auto size = static_cast<uint32_t>(sizeof head + payload.size() + UBX_CHECK_SIZE);
    ubx_Seal({frame, size});
    const uint16_t written = dev_Write(device, frame, size);
    if (written != size) sysErr_Record(ERROR_SHORT_WRITE, written, size);
}

UbxGeneration ubx_Generation() {
    if (!self.generation) {
        Be32 stored = 0;
        persStore_ReadItem(PERS_ITEM_GNSS_GENERATION, &stored, sizeof stored);
        self.generation = static_cast<UbxGeneration>(stored <= UBX_GENERATION_2 ? +stored : 0);
    }
    return *self.generation;
}

void ubx_ForgetGeneration() {
    if (ubx_Generation() != UBX_GENERATION_UNKNOWN) storeGeneration(UBX_GENERATION_UNKNOWN);
}

void ubx_SetSpeedOfGeneration(DeviceObject* device) {
    setSpeed(device, takesKeys() ? SERIAL_SPEED_38400 : SERIAL_SPEED_9600);
}

void ubx_DetectStart(DeviceObject* device) {
    self.asked = device;
    ubx_SetSpeedOfGeneration(device);
    ubx_PollVersion(device);
    osTimer_Start(gps_Timer<onRetry>(self.retry), RETRY_MS);
}

void ubx_DetectStop() { gps_DeleteTimer(self.retry); }

void ubx_OnMonVer(UbxBytes payload) {
    constexpr size_t HARDWARE_AT = 30, SHORTEST = 40;
    constexpr char SECOND_HARDWARE[] = "000A0000";
    if (ubx_Generation() != UBX_GENERATION_UNKNOWN || payload.size() < SHORTEST) return;
    const bool isSecond =
        memcmp(&payload[HARDWARE_AT], SECOND_HARDWARE, sizeof SECOND_HARDWARE) == 0;
    storeGeneration(isSecond ? UBX_GENERATION_2 : UBX_GENERATION_1);
    osMsg_Call<tellGeneration>(TASK_ID_PERS, *self.generation);
}

void ubx_AddGenerationHandler(void (*detected)(UbxGeneration generation)) {
    if (std::ranges::count(self.handlers, detected) != 0) return;
    if (!self.handlers.add(detected)) sysErr_FatalStop(self.handlers.size());
}

void ubx_ConfigurePort(DeviceObject* device, const UbxPort& port) {
    constexpr uint32_t MODE_SPI = 0x3200, MODE_8N1 = 0x08D0;
    constexpr uint16_t UBX = 0x01, NMEA = 0x02, RTCM = 0x24;
    if (takesKeys()) return setPortValues(device, port);
    const uint16_t in =
        bitIf(port.ubxIn, UBX) | bitIf(port.nmeaIn, NMEA) | bitIf(!ubx_CorrectionsFlag(), RTCM);
    const uint16_t out = bitIf(port.ubxOut, UBX) | bitIf(port.nmeaOut, NMEA);
    send(device, UBX_CFG_PRT,
         CfgPrt{.portId = port.portId,
                .transmitReady = port.transmitReady,
                .mode = port.portId == PORT_SPI ? MODE_SPI : MODE_8N1,
                .baud = 9600,
                .protocolsIn = in,
                .protocolsOut = out});
}

void ubx_ConfigureNavigation(DeviceObject* device, const UbxNavigation& to) {
    constexpr uint8_t FIX_2D = 1;
    const auto altitude = static_cast<uint32_t>(to.fixedAltitude);
    if (takesKeys()) {
        const bool isFlat = to.appliesFixMode && to.fixMode == FIX_2D;
        return setValues(device, {{0x20110021, to.dynamicModel},
                                  {0x20110011, onlyIf(to.appliesFixMode, to.fixMode)},
                                  {0x401100C1, unlessZero(altitude)},
                                  {0x201100A4, to.minimumElevation},
                                  {0x301100B1, unlessZero(to.positionDop)},
                                  {0x301100B2, unlessZero(to.timeDop)},
                                  {0x301100B3, to.positionAccuracyM},
                                  {0x301100B4, to.timeAccuracyM},
                                  {0x20250038, to.staticHoldThreshold},
                                  {0x201100C4, to.dgnssTimeout},
                                  {0x401100C2, unlessZero(isFlat ? to.fixedAltitudeVariance : 0)}});
    }
    const uint16_t mask =
        bitIf(to.dynamicModel.has_value(), 0x01) | bitIf(to.minimumElevation.has_value(), 0x02) |
        bitIf(to.appliesFixMode, 0x04) | bitIf(to.deadReckoningLimit.has_value(), 0x08) |
        bitIf(to.positionAccuracyM.has_value(), 0x10) | bitIf(to.timeAccuracyM.has_value(), 0x20) |
        bitIf(to.staticHoldThreshold.has_value(), 0x40) | bitIf(to.dgnssTimeout.has_value(), 0x80);
    send(device, UBX_CFG_NAV5,
         CfgNav5{.mask = mask,
                 .dynamicModel = to.dynamicModel.value_or(0),
                 .fixMode = to.fixMode,
                 .fixedAltitude = altitude,
                 .fixedAltitudeVariance = to.fixedAltitudeVariance,
                 .minimumElevation = static_cast<uint8_t>(to.minimumElevation.value_or(0)),
                 .deadReckoningLimit = to.deadReckoningLimit.value_or(0),
                 .positionDop = to.positionDop,
                 .timeDop = to.timeDop,
                 .positionAccuracyM = to.positionAccuracyM.value_or(0),
                 .timeAccuracyM = to.timeAccuracyM.value_or(0),
                 .staticHoldThreshold = to.staticHoldThreshold.value_or(0),
                 .dgnssTimeout = to.dgnssTimeout.value_or(0)});
}

void ubx_ConfigureNavigationExpert(DeviceObject* device, const UbxNavigationExpert& to) {
    const auto [fewest, most] = to.satellites.value_or(UbxNavigationExpert::Satellites{});
    if (takesKeys()) {
        return setValues(device, {{0x201100A1, onlyIf(to.satellites.has_value(), fewest)},
                                  {0x201100A2, onlyIf(to.satellites.has_value(), most)},
                                  {0x201100A3, to.minimumCn0},
                                  {0x10110013, to.initialFix3d},
                                  {0x30110017, to.weekRollover}});
    }
    const uint16_t mask =
        bitIf(to.satellites.has_value(), 0x0004) | bitIf(to.minimumCn0.has_value(), 0x0008) |
        bitIf(to.initialFix3d.has_value(), 0x0040) | bitIf(to.weekRollover.has_value(), 0x0200);
    send(device, UBX_CFG_NAVX5,
         CfgNavx5{.mask = mask,
                  .fewestSatellites = fewest,
                  .mostSatellites = most,
                  .minimumCn0 = to.minimumCn0.value_or(0),
                  .initialFix3d = to.initialFix3d.value_or(false),
                  .weekRollover = to.weekRollover.value_or(0)});
}

void ubx_ConfigureConstellations(DeviceObject* device, UbxSystem selection) {
    if (takesKeys()) {
        const auto sbasOff = onlyIf(!ubx_CorrectionsFlag(), 0);
        // clang-format off
        return setValues(device, {
            {0x1031001F, 1}, {0x10310001, 1},                   // GPS
            {0x10310020, sbasOff}, {0x10310005, sbasOff},
            {0x10310024, 1}, {0x10310012, 1},                   // QZSS
            {0x10310025, 1}, {0x10310018, 1},                   // GLONASS
            {0x10310021, 0}, {0x10310007, 0},                   // Galileo
            {0x10310022, 0}, {0x1031000D, 0}, {0x1031000F, 0},  // BeiDou
            {0x10310014, 0},                                    // the corrections of QZSS
        });
        // clang-format on
    }
    send(device, UBX_CFG_GNSS,
         CfgGnss{.channels = 22,
                 .usedChannels = 22,
                 .blockCount = 4,
                 .blocks = {{UBX_GPS, 4, 255, 0, selection == UBX_GPS},
                            {UBX_SBAS, 1, 3},
                            {UBX_QZSS, 0, 3},
                            {UBX_GLONASS, 8, 255, 0, selection == UBX_GLONASS}}});
}

void ubx_ConfigureSbas(DeviceObject* device, bool testMode, uint8_t mode) {
    if (takesKeys()) {
        return setValues(device, {{0x10360002, testMode},
                                  {0x10360003, 1},
                                  {0x10360004, 1},
                                  {0x10360005, 1},
                                  {0x50360006, 0}});
    }
    constexpr uint8_t ALL_USES = 7, CHANNELS = 3;
    const uint8_t payload[] = {static_cast<uint8_t>(mode | bitIf(testMode, 0x02)),
                               ALL_USES,
                               CHANNELS,
                               0x7F,
                               0xFF,
                               0xFF,
                               0xFF,
                               0xFF};
    ubx_Send(device, UBX_CFG_SBAS, payload);
}

void ubx_ConfigureAntenna(DeviceObject* device) {
    setValues(device, {{0x20A30036, 5}, {0x10A3002E, 1}, {0x10A30034, 0}});
}
void ubx_EnableAidingAcknowledge(DeviceObject* device) {
    setValues(device, {{0x10110025, 1}}, IN_RAM);
}

bool ubx_CorrectionsFlag() { return paramDb_ReadField(gps_corrections) != 0; }
bool ubx_SecondConfigFlag() { return paramDb_ReadField(gps_testMode) != 0; }

void ubx_SendInitialPositionTime(DeviceObject* device, const PositionE7& position,
                                 const UbxTime& time, bool isGeodetic) {
    const auto accuracyCm = static_cast<uint32_t>(position.accuracyCm);
    const uint32_t flags = bitIf(accuracyCm != UBX_ACCURACY_UNKNOWN, 0x01) |
                           bitIf(time.accuracyMs != UBX_ACCURACY_UNKNOWN, 0x02) | 0x08 |
                           bitIf(isGeodetic, 0x20) |
                           bitIf(isGeodetic && position.altitudeCm == ALTITUDE_UNKNOWN, 0x40);
    send(device, UBX_AID_INI,
         AidIni{.x = static_cast<uint32_t>(position.latitude),
                .y = static_cast<uint32_t>(position.longitude),
                .z = static_cast<uint32_t>(position.altitudeCm),
                .positionAccuracyCm = accuracyCm,
                .week = time.week,
                .msOfWeek = time.msOfWeek,
                .timeAccuracyMs = time.accuracyMs,
                .flags = flags});
}

void ubx_PollAlmanac(DeviceObject* device, uint8_t satellite) {
    send(device, UBX_AID_ALM, satellite);
}
void ubx_PollEphemeris(DeviceObject* device, uint8_t satellite) {
    send(device, UBX_AID_EPH, satellite);
}
void ubx_PollHealthUtc(DeviceObject* device) { ubx_Send(device, UBX_AID_HUI); }

void ubx_SendAlmanac(DeviceObject* device, const UbxAlmanac& almanac) {
    sendOrbit(device, UBX_AID_ALM, almanac);
}
void ubx_SendEphemeris(DeviceObject* device, const UbxEphemeris& ephemeris) {
    sendOrbit(device, UBX_AID_EPH, ephemeris);
}
void ubx_SendHealthUtc(DeviceObject* device, const UbxHealthUtc& health) {
    send(device, UBX_AID_HUI, health);
}

bool ubx_ParseAlmanac(UbxBytes payload, UbxAlmanac* almanac) {
    return parseOrbit(payload, almanac);
}
bool ubx_ParseEphemeris(UbxBytes payload, UbxEphemeris* ephemeris) {
    return parseOrbit(payload, ephemeris);
}
bool ubx_ParseHealthUtc(UbxBytes payload, UbxHealthUtc* health) {
    if (payload.size() != sizeof health->bytes) return false;
    std::ranges::copy(payload, health->bytes);
    return true;
}

void ubx_PollHardware(DeviceObject* device) { ubx_Send(device, UBX_MON_HW); }
void ubx_PollVersion(DeviceObject* device) { ubx_Send(device, UBX_MON_VER); }
void ubx_PollRf(DeviceObject* device) { ubx_Send(device, UBX_MON_RF); }

void ubx_RequestBackup(DeviceObject* device, uint32_t ms) {
    constexpr uint32_t TO_BACKUP = 2;
    const Le32 request[] = {ms, TO_BACKUP};
    send(device, UBX_RXM_PMREQ, request);
}
