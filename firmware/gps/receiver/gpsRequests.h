// Location requests: who wants to hear of the position, and when. Any task may add, change and
// remove them; they are judged in PERS after each sentence.
#pragma once
#include "gps/receiver/gpsFix.h"
#include "platform/osMsg.h"

enum GpsTrigger : uint32_t {  // added up
    GPS_EVERY_FIX = 0x0001,
    GPS_USABLE_CHANGED = 0x0002,
    GPS_DISTANCE = 0x0004,
    GPS_WENT_SILENT = 0x0008,
    GPS_RESUMED = 0x0010,
    GPS_TAKE_REFERENCES = 0x0020,  // once; without references no change is noticed
    GPS_DISTANCE_AGAIN = 0x0040,   // each event makes the next reference
    GPS_STATIONARY = 0x0080,
    GPS_SPEED = 0x0100,
    GPS_SPEED_AGAIN = 0x0200,
    GPS_ALTITUDE = 0x0400,
    GPS_ALTITUDE_AGAIN = 0x0800,
    GPS_HEADING = 0x1000,
    GPS_HEADING_AGAIN = 0x2000,
};
enum GpsNeed : uint32_t { GPS_NEEDS_RMC = 1, GPS_NEEDS_GGA = 2 };  // for a fix to be usable

struct LocationEvent {
    uint32_t firedTriggers;
    PositionFix fix;
    uint16_t requestId;
};
// Runs with the scheduler locked: it may only post, as gps_PostEvent does.
using LocationCallback = void (*)(const LocationEvent& event);
template <LocationCallback Handler>
void gps_PostEvent(const LocationEvent& event) {
    osMsg_Call<Handler>(TASK_ID_PERS, event);
}

// Gives its id, which is never 0.
[[nodiscard]] uint16_t gps_AddLocationRequest(LocationCallback callback, uint32_t triggers,
                                              uint32_t needs);
void gps_RemoveLocationRequest(uint16_t id);

// False: there is no such request.
bool gps_SetRequestTriggers(uint16_t id, uint32_t triggers);
bool gps_SetRequestDistance(uint16_t id, uint32_t metres);
bool gps_SetRequestSpeedThreshold(uint16_t id, uint16_t knots);
bool gps_SetRequestStationaryTime(uint16_t id, uint16_t seconds);
bool gps_SetRequestAltitudeThreshold(uint16_t id, uint16_t metres);
bool gps_SetRequestHeadingThreshold(uint16_t id, uint16_t degrees);
bool gps_SetRequestMinInterval(uint16_t id, uint32_t ms, uint32_t limitedTriggers);

void gps_DispatchLocationRequests();
