// Aiding: the radio keeps its last position and what the GNSS receiver knows of the sky, and gives
// both back at the next start, for an earlier first fix. In the task PERS.
#pragma once
#include "gps/receiver/ubx.h"

void gps_StartAiding(DeviceObject* device);
void gps_StopAiding();
void gps_StartAidingUpload();  // once after switch-on
void gps_RunWhenAidingIdle(void (*function)());

void gps_OnAidingAnswer(UbxMessage message, UbxBytes payload);
void gps_OnDatabaseRecord(UbxBytes payload);
void gps_OnDatabaseAck(UbxBytes payload);

struct GpsWeekTime {
    uint16_t week;
    uint32_t seconds;
};
constexpr uint16_t LEAP_SECONDS_BY_DATE = 0xFFFF;
// False: before 6 January 1980.
[[nodiscard]] bool gps_UtcToGpsWeek(const tm& utc, uint16_t leapSeconds, GpsWeekTime* out);

// --- The last position

void gps_StoreLastPosition(const PositionE7& position);  // it is saved every five minutes
void gps_SaveLastPosition();
void gps_WriteSavedPosition(const PositionE7& position);
[[nodiscard]] bool gps_ReadSavedPosition(PositionE7* position);
void gps_ForgetSavedPosition();

// --- The store

constexpr size_t GPS_SATELLITES = 32;
struct AidingStore {
    struct Orbits {  // of the first generation
        UbxAlmanac almanacs[GPS_SATELLITES];
        UbxEphemeris ephemerides[GPS_SATELLITES];
        UbxHealthUtc health;
        uint8_t unused[128];
    };
    struct Database {  // of the second
        uint8_t records[54][85];
        uint8_t unused[2];
        Be32 lengths[54];
    };
    Be32 isComplete;
    union {
        Orbits orbits;
        Database database;
    };
    Be32 recordCount;
};
static_assert(sizeof(AidingStore) == 4816 && sizeof(AidingStore::Orbits) == 4808);

[[nodiscard]] bool gps_ReadAidingStore(AidingStore* store);
void gps_WriteAidingStore(const AidingStore& store);
void gps_EraseAidingStore();
void gps_ClearStoredEphemerides();
