#include "gps/receiver/gpsAiding.h"

#include <algorithm>
#include <utility>

#include "gps/receiver/gpsTimer.h"
#include "hal/board/rtc.h"
#include "hal/board/sysTime.h"
#include "platform/osHeap.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t UPLOAD_STEP_MS = 800, POLL_MS = 300;
constexpr uint32_t DOWNLOAD_PERIOD_MS = 900'000, SAVE_PERIOD_MS = 300'000;
constexpr PositionE7 NO_POSITION{.accuracyCm = -1};

// Both transfers go through the ephemerides, the health record and the almanacs.
constexpr size_t HEALTH_ITEM = GPS_SATELLITES, ITEMS = 2 * GPS_SATELLITES + 1;

enum DatabaseState : uint8_t {
    DATABASE_IDLE,
    DATABASE_UPLOADS,
    DATABASE_UPLOADED,
    DATABASE_DOWNLOAD_WAITS,  // for the upload's acknowledgement
    DATABASE_DOWNLOADS,
};

constinit struct {
    DeviceObject* device;
    AidingStore store;
    bool uploadStarted;
    size_t uploadItem;
    bool downloads;
    size_t downloadItem;
    DatabaseState databaseState;
    void (*whenIdle)();
    PositionE7 lastPosition = NO_POSITION;
    SoftTimer* uploadTimer;  // null: no upload runs
    SoftTimer* pollTimer;
    SoftTimer* periodTimer;
    SoftTimer* saveTimer;
} self{};

struct StoredPosition {
    Be32 latitude, longitude, altitudeCm, accuracyCm;
};
static_assert(sizeof(StoredPosition) == 16);

void writeItem(PersItem item, const void* value, uint16_t size) {
    persStore_SaveItem(item, value, size);
}

void eraseItem(PersItem item) {
    if (!persStore_BeginWrite()) return;
    persStore_InvalidateItem(item);
    persStore_EndWrite();
}

bool keepsDatabase() { return ubx_Generation() == UBX_GENERATION_2; }

void clearStore() {
    self.store = {};
    if (keepsDatabase()) return;
    for (uint32_t i = 0; i < GPS_SATELLITES; i++) {
        self.store.orbits.almanacs[i].satellite = i + 1;
        self.store.orbits.ephemerides[i].satellite = i + 1;
    }
}

void becomeIdle() {
    if (self.whenIdle) std::exchange(self.whenIdle, nullptr)();
}

void finishDownload() {
    self.store.isComplete = 1;
    gps_WriteAidingStore(self.store);
    self.downloads = false;
    self.downloadItem = 0;
    becomeIdle();
}

// --- To the receiver

// Gives what it counts against the receiver's buffer.
size_t uploadItem(size_t item) {
    constexpr size_t OVERHEAD = 10, WITHOUT_WORDS = 8;
    const AidingStore::Orbits& orbits = self.store.orbits;
    if (item == HEALTH_ITEM) {
        ubx_SendHealthUtc(self.device, orbits.health);
        return OVERHEAD + sizeof orbits.health;
    }
    if (item < HEALTH_ITEM) {
        const UbxEphemeris& ephemeris = orbits.ephemerides[item];
        ubx_SendEphemeris(self.device, ephemeris);
        return OVERHEAD + (ephemeris.stamp != 0 ? sizeof ephemeris : WITHOUT_WORDS);
    }
    const UbxAlmanac& almanac = orbits.almanacs[item - HEALTH_ITEM - 1];
    ubx_SendAlmanac(self.device, almanac);
    return OVERHEAD + (almanac.stamp != 0 ? sizeof almanac : WITHOUT_WORDS);
}

void uploadOrbits() {
    constexpr size_t MOST_BYTES = 475, INITIAL_BYTES = 58;
    size_t bytes = self.uploadItem == 0 ? INITIAL_BYTES : 0;
    while (self.uploadItem < ITEMS && bytes <= MOST_BYTES) bytes += uploadItem(self.uploadItem++);
    if (self.uploadItem < ITEMS) return osTimer_Start(self.uploadTimer, UPLOAD_STEP_MS);
    gps_DeleteTimer(self.uploadTimer);
}

// The records themselves aren't sent: the second generation starts from its own backup memory. So
// the time for an acknowledgement counts as one.
void passDatabaseRecord() {
    const bool isOvertaken = self.databaseState == DATABASE_DOWNLOAD_WAITS;
    if (!isOvertaken && self.uploadItem++ < self.store.recordCount) {
        return osTimer_Start(self.uploadTimer, UPLOAD_STEP_MS);
    }
    gps_DeleteTimer(self.uploadTimer);
    self.databaseState = isOvertaken ? DATABASE_DOWNLOADS : DATABASE_UPLOADED;
    becomeIdle();
}

void onUploadStep() {
    if (!self.uploadTimer) return;
    (keepsDatabase() ? passDatabaseRecord : uploadOrbits)();
}

UbxTime timeForReceiver() {
    constexpr uint32_t CLOCK_ACCURACY_MS = 750;
    tm utc;
    GpsWeekTime time;
    if (sysTime_SourceState() == TIME_SOURCE_OFF || sysTime_Get(&utc) == -1 ||
        !gps_UtcToGpsWeek(utc, LEAP_SECONDS_BY_DATE, &time)) {
        return {};
    }
    return {time.week, time.seconds * 1000, CLOCK_ACCURACY_MS};
}

// --- From the receiver

void poll() {
    if (!self.pollTimer) return;
    if (self.uploadTimer) return osTimer_Start(self.pollTimer, POLL_MS);
    const auto item = static_cast<uint8_t>(self.downloadItem);
    if (item < HEALTH_ITEM) return ubx_PollEphemeris(self.device, item + 1);
    if (item == HEALTH_ITEM) return ubx_PollHealthUtc(self.device);
    ubx_PollAlmanac(self.device, item - HEALTH_ITEM);
}

// A round that has got no answer goes on where it stood.
void startDownload() {
    if (!self.device) return;
    osTimer_Start(gps_Timer<startDownload>(self.periodTimer), DOWNLOAD_PERIOD_MS);
    if (keepsDatabase()) return clearStore();
    if (ubx_Generation() == UBX_GENERATION_UNKNOWN) return;
    if (self.downloadItem == 0 && self.store.isComplete != 1) clearStore();
    self.downloads = true;
    osTimer_Start(gps_Timer<poll>(self.pollTimer), POLL_MS);
}

template <class Orbit>
void keepOrbit(bool (*parse)(UbxBytes, Orbit*), UbxBytes payload, Orbit (&table)[GPS_SATELLITES]) {
    Orbit orbit;
    if (!parse(payload, &orbit) || orbit.satellite < 1 || orbit.satellite > GPS_SATELLITES) return;
    table[orbit.satellite - 1] = orbit;
}

// --- GPS time

struct Month {
    int year, month;
};
constexpr Month leapSecondsBefore[] = {
    {1981, 7}, {1982, 7}, {1983, 7}, {1985, 7}, {1988, 1}, {1990, 1},
    {1991, 1}, {1992, 7}, {1993, 7}, {1994, 7}, {1996, 1}, {1997, 7},
    {1999, 1}, {2006, 1}, {2009, 1}, {2012, 7}, {2015, 7}, {2017, 1},
};

}  // namespace

void gps_StartAiding(DeviceObject* device) {
    self.device = device;
    if (self.lastPosition.accuracyCm == -1) return;
    osTimer_StartPeriodic(gps_Timer<gps_SaveLastPosition>(self.saveTimer), SAVE_PERIOD_MS);
    osTimer_Start(gps_Timer<startDownload>(self.periodTimer), DOWNLOAD_PERIOD_MS);
}

void gps_StopAiding() {
    if (!std::exchange(self.device, nullptr)) return;
    gps_SaveLastPosition();
    self.downloads = false;
    gps_DeleteTimer(self.saveTimer);
    gps_DeleteTimer(self.uploadTimer);
    gps_DeleteTimer(self.pollTimer);
    gps_DeleteTimer(self.periodTimer);
}

void gps_StartAidingUpload() {
    if (!self.device || std::exchange(self.uploadStarted, true)) return;
    if (self.databaseState >= DATABASE_DOWNLOAD_WAITS) return;  // it has a fix already
    if (!keepsDatabase()) {
        PositionE7 position;
        if (!gps_ReadSavedPosition(&position)) position = NO_POSITION;
        ubx_SendInitialPositionTime(self.device, position, timeForReceiver());
    }
    if (!gps_ReadAidingStore(&self.store) || self.store.isComplete != 1) return clearStore();
    if (keepsDatabase()) self.databaseState = DATABASE_UPLOADS;
    gps_Timer<onUploadStep>(self.uploadTimer);
    osMsg_Call<onUploadStep>(TASK_ID_PERS);
}

void gps_RunWhenAidingIdle(void (*function)()) {
    self.whenIdle = function;
    if (keepsDatabase()) {
        if (self.uploadTimer) return;
        self.databaseState = DATABASE_DOWNLOADS;
    }
    becomeIdle();
}

void gps_OnAidingAnswer(UbxMessage message, UbxBytes payload) {
    if (!self.downloads || gps_TimerRuns(self.pollTimer)) return;  // nobody has asked
    AidingStore::Orbits& orbits = self.store.orbits;
    UbxHealthUtc health;
    if (message == UBX_AID_EPH) keepOrbit(ubx_ParseEphemeris, payload, orbits.ephemerides);
    if (message == UBX_AID_ALM) keepOrbit(ubx_ParseAlmanac, payload, orbits.almanacs);
    if (message == UBX_AID_HUI && ubx_ParseHealthUtc(payload, &health)) orbits.health = health;
    if (++self.downloadItem == ITEMS) return finishDownload();
    osTimer_Start(self.pollTimer, POLL_MS);
}

void gps_OnDatabaseRecord(UbxBytes payload) {
    AidingStore::Database& database = self.store.database;
    const uint32_t count = self.store.recordCount;
    if (!keepsDatabase() || count >= std::size(database.records)) return;
    const size_t length = std::min(payload.size(), sizeof database.records[0] - 1);
    std::ranges::copy(payload.first(length), database.records[count]);
    database.lengths[count] = static_cast<uint32_t>(length);
    self.store.recordCount = count + 1;
}

void gps_OnDatabaseAck(UbxBytes payload) {
    constexpr size_t MESSAGE_AT = 3;
    constexpr uint8_t OF_DATABASE_RECORD = 0x80;
    if (!keepsDatabase() || payload.size() <= MESSAGE_AT) return;
    if (payload[MESSAGE_AT] != OF_DATABASE_RECORD) return;
    if (self.uploadTimer) return passDatabaseRecord();
    if (self.databaseState != DATABASE_UPLOADED) finishDownload();
}

bool gps_UtcToGpsWeek(const tm& utc, uint16_t leapSeconds, GpsWeekTime* out) {
    constexpr int64_t GPS_EPOCH = 315'964'800, WEEK = 604'800;
    int64_t seconds = rtc_SecondsOf(utc) - GPS_EPOCH;
    if (seconds < 0) return false;
    if (leapSeconds == LEAP_SECONDS_BY_DATE) {
        seconds += std::ranges::count_if(leapSecondsBefore, [&](const Month& first) {
            return std::pair(utc.tm_year + 1900, utc.tm_mon + 1) >=
                   std::pair(first.year, first.month);
        });
    } else {
        seconds += leapSeconds;
    }
    *out = {static_cast<uint16_t>(seconds / WEEK), static_cast<uint32_t>(seconds % WEEK)};
    return true;
}

void gps_StoreLastPosition(const PositionE7& position) {
    if (position.accuracyCm == -1) return;
    if (std::exchange(self.lastPosition, position).accuracyCm != -1) return;
    osMsg_Call<gps_SaveLastPosition>(TASK_ID_PERS);
    osTimer_StartPeriodic(gps_Timer<gps_SaveLastPosition>(self.saveTimer), SAVE_PERIOD_MS);
    const bool uploads = self.databaseState == DATABASE_UPLOADS;
    self.databaseState = uploads ? DATABASE_DOWNLOAD_WAITS : DATABASE_DOWNLOADS;
    osMsg_Call<startDownload>(TASK_ID_PERS);
}

void gps_SaveLastPosition() {
    if (self.lastPosition.accuracyCm != -1) gps_WriteSavedPosition(self.lastPosition);
}

void gps_WriteSavedPosition(const PositionE7& position) {
    const StoredPosition stored{
        static_cast<uint32_t>(position.latitude), static_cast<uint32_t>(position.longitude),
        static_cast<uint32_t>(position.altitudeCm), static_cast<uint32_t>(position.accuracyCm)};
    writeItem(PERS_ITEM_LAST_POSITION, &stored, sizeof stored);
}

bool gps_ReadSavedPosition(PositionE7* position) {
    StoredPosition stored;
    if (!persStore_ReadItem(PERS_ITEM_LAST_POSITION, &stored, sizeof stored)) return false;
    *position = {static_cast<int32_t>(+stored.latitude), static_cast<int32_t>(+stored.longitude),
                 static_cast<int32_t>(+stored.altitudeCm),
                 static_cast<int32_t>(+stored.accuracyCm)};
    return true;
}

void gps_ForgetSavedPosition() { eraseItem(PERS_ITEM_LAST_POSITION); }

bool gps_ReadAidingStore(AidingStore* store) {
    return persStore_ReadItem(PERS_ITEM_GNSS_AIDING, store, sizeof *store);
}
void gps_WriteAidingStore(const AidingStore& store) {
    writeItem(PERS_ITEM_GNSS_AIDING, &store, sizeof store);
}
void gps_EraseAidingStore() { eraseItem(PERS_ITEM_GNSS_AIDING); }

void gps_ClearStoredEphemerides() {
    auto* store = osHeap_New<AidingStore>();
    if (gps_ReadAidingStore(store)) {
        for (UbxEphemeris& entry : store->orbits.ephemerides)
            entry = {.satellite = entry.satellite};
        gps_WriteAidingStore(*store);
    }
    osHeap_Free(store);
}
