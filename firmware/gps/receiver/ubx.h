// UBX, the binary protocol of the GNSS receiver: what the radio sends, and which of two generations
// is fitted. The first takes a message for each topic, the second keys and values. In the task
// PERS.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "gps/receiver/gpsConvert.h"
#include "hal/serial/device.h"
#include "platform/BaseLibrary/bigEndian.h"

// --- Frames

enum UbxMessage : uint16_t {  // class and id
    UBX_RXM_PMREQ = 0x0241,
    UBX_ACK_NAK = 0x0500,
    UBX_ACK_ACK = 0x0501,
    UBX_CFG_PRT = 0x0600,
    UBX_CFG_RST = 0x0604,
    UBX_CFG_SBAS = 0x0616,
    UBX_CFG_NAVX5 = 0x0623,
    UBX_CFG_NAV5 = 0x0624,
    UBX_CFG_GNSS = 0x063E,
    UBX_CFG_VALSET = 0x068A,
    UBX_MON_VER = 0x0A04,
    UBX_MON_HW = 0x0A09,
    UBX_MON_RF = 0x0A38,
    UBX_AID_INI = 0x0B01,
    UBX_AID_HUI = 0x0B02,
    UBX_AID_ALM = 0x0B30,
    UBX_AID_EPH = 0x0B31,
    UBX_MGA_ACK = 0x1360,
    UBX_MGA_DBD = 0x1380,
};

constexpr uint8_t UBX_SYNC_1 = 0xB5, UBX_SYNC_2 = 0x62;
struct UbxHead {
    uint8_t sync[2];
    Be16 message;
    Le16 length;  // of the payload, which two check bytes follow
};
static_assert(sizeof(UbxHead) == 6);
constexpr size_t UBX_CHECK_SIZE = 2;

using UbxBytes = std::span<const uint8_t>;
void ubx_Seal(std::span<uint8_t> frame);  // writes its sync and check bytes
bool ubx_IsIntact(UbxBytes frame);
void ubx_Send(DeviceObject* device, UbxMessage message, UbxBytes payload = {});

// --- The generation, which is remembered

enum UbxGeneration : uint32_t { UBX_GENERATION_UNKNOWN, UBX_GENERATION_1, UBX_GENERATION_2 };
UbxGeneration ubx_Generation();
void ubx_ForgetGeneration();
void ubx_SetSpeedOfGeneration(DeviceObject* device);  // an unknown one: as the first

void ubx_DetectStart(DeviceObject* device);  // asks at the speed of the first, then of the second
void ubx_DetectStop();
void ubx_OnMonVer(UbxBytes payload);
void ubx_AddGenerationHandler(void (*detected)(UbxGeneration generation));  // two at most

// --- Settings. What is empty stays as it is in the receiver.

struct UbxPort {
    uint8_t portId;  // 1: the UART; 4: SPI
    bool nmeaIn, ubxIn, nmeaOut, ubxOut;
    uint16_t transmitReady;
};
void ubx_ConfigurePort(DeviceObject* device, const UbxPort& port);

struct UbxNavigation {
    std::optional<uint8_t> dynamicModel;
    uint8_t fixMode;
    bool appliesFixMode;
    int32_t fixedAltitude;
    uint32_t fixedAltitudeVariance;
    std::optional<int8_t> minimumElevation;
    std::optional<uint8_t> deadReckoningLimit;
    uint16_t positionDop;  // in tenths
    std::optional<uint16_t> positionAccuracyM;
    uint16_t timeDop;
    std::optional<uint16_t> timeAccuracyM;
    std::optional<uint8_t> staticHoldThreshold;
    std::optional<uint8_t> dgnssTimeout;
};
void ubx_ConfigureNavigation(DeviceObject* device, const UbxNavigation& settings);

struct UbxNavigationExpert {
    struct Satellites {
        uint8_t fewest, most;
    };
    std::optional<Satellites> satellites;
    std::optional<uint8_t> minimumCn0;  // dBHz
    std::optional<bool> initialFix3d;
    std::optional<uint16_t> weekRollover;
};
void ubx_ConfigureNavigationExpert(DeviceObject* device, const UbxNavigationExpert& settings);

enum UbxSystem : uint8_t { UBX_GPS = 0, UBX_SBAS = 1, UBX_QZSS = 5, UBX_GLONASS = 6 };
void ubx_ConfigureConstellations(DeviceObject* device, UbxSystem selection);
void ubx_ConfigureSbas(DeviceObject* device, bool testMode, uint8_t mode);
void ubx_ConfigureAntenna(DeviceObject* device);  // these two: keys and values only
void ubx_EnableAidingAcknowledge(DeviceObject* device);

bool ubx_CorrectionsFlag();   // SBAS is used
bool ubx_SecondConfigFlag();  // also in its test mode

// --- Aiding data

constexpr uint32_t UBX_ACCURACY_UNKNOWN = 0xFFFFFFFF;
struct UbxTime {
    uint16_t week;
    uint32_t msOfWeek;
    uint32_t accuracyMs = UBX_ACCURACY_UNKNOWN;
};
// Without isGeodetic the position's three members are x, y and z in cm.
void ubx_SendInitialPositionTime(DeviceObject* device, const PositionE7& position,
                                 const UbxTime& time, bool isGeodetic = true);

template <size_t Words>
struct UbxOrbit {  // as the radio stores it
    Be32 satellite;
    Be32 stamp;  // an almanac's week, the hand-over word of an ephemeris; 0: there are no words
    Be32 words[Words];
};
using UbxAlmanac = UbxOrbit<8>;
using UbxEphemeris = UbxOrbit<24>;
struct UbxHealthUtc {
    uint8_t bytes[72];
};

void ubx_PollAlmanac(DeviceObject* device, uint8_t satellite);
void ubx_PollEphemeris(DeviceObject* device, uint8_t satellite);
void ubx_PollHealthUtc(DeviceObject* device);
void ubx_SendAlmanac(DeviceObject* device, const UbxAlmanac& almanac);
void ubx_SendEphemeris(DeviceObject* device, const UbxEphemeris& ephemeris);
void ubx_SendHealthUtc(DeviceObject* device, const UbxHealthUtc& health);
// False: the payload isn't a whole one.
[[nodiscard]] bool ubx_ParseAlmanac(UbxBytes payload, UbxAlmanac* almanac);
[[nodiscard]] bool ubx_ParseEphemeris(UbxBytes payload, UbxEphemeris* ephemeris);
[[nodiscard]] bool ubx_ParseHealthUtc(UbxBytes payload, UbxHealthUtc* health);

// --- State and power

void ubx_PollHardware(DeviceObject* device);
void ubx_PollVersion(DeviceObject* device);
void ubx_PollRf(DeviceObject* device);
void ubx_RequestBackup(DeviceObject* device, uint32_t ms);  // 0: until a byte wakes it
