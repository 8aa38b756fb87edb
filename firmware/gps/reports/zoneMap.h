// The location zones of the personality (geofences) with their actions, read into memory, and
// whether a point lies in one. In the task PERS.
#pragma once
#include <span>

#include "gps/receiver/gpsFix.h"

constexpr uint16_t GEO_MOST_ZONES = 500, GEO_NO_ZONE = 0xFFFF;

struct GeoPlace {
    GeoPosPart longitude, latitude;
};
struct GeoVertex {  // in 1/10000 minute; east and north are positive
    int32_t longitude, latitude;
};
GeoVertex zoneMap_PointOf(const GeoPlace& place);

enum GeoActionKind : uint32_t {
    GEO_NOTHING,
    GEO_CONVENTIONAL,  // to GEO_WORKGROUP: selections, of which one holds at a time
    GEO_TRUNKED,
    GEO_CHANNEL,
    GEO_SCAN_LIST,
    GEO_WORKGROUP,
    GEO_FUNCTION_ON,  // one of six outputs
    GEO_FUNCTION_OFF,
    GEO_OUTPUT_ON,
    GEO_OUTPUT_OFF,
    GEO_ACCESSORY_ROUTE_OFF,
    GEO_ALARM_ON,
    GEO_ALARM_OFF,
    GEO_CALL_ENTRY,  // of the directory
    GEO_PAUSE_A,     // these two keep the queue waiting, as a call would
    GEO_PAUSE_B,
    GEO_BEARER,
    GEO_ZONE_LEFT,  // these two: only in the queue
    GEO_ZONE_ENTERED,
    GEO_FLAG_ON,
    GEO_FLAG_OFF,
    GEO_REMOTE_ACTION_A,
    GEO_REMOTE_ACTION_B,
    GEO_REMOTE_ACTION_C,
};
struct GeoAction {
    GeoActionKind kind;
    uint16_t value;
    uint16_t zone = GEO_NO_ZONE;
};
using GeoActions = std::span<const GeoAction>;

struct GeoZone {
    enum Shape : uint32_t { POLYGON, RECTANGLE, CIRCLE, SITE } shape;
    std::span<const GeoVertex> vertices;
    uint64_t radiusM;
    uint32_t site;
    GeoActions entry, exit;
};

struct ZoneMap {
    std::span<const GeoZone> zones;
    GeoActions defaults;  // outside all zones
    bool hasSiteZones, hasWorkgroups, hasBearers, hasFlags;
    uint32_t preferredClass;  // of selections; 0: none; 1: conventional; 2: trunked
    bool prefersCurrent;
    uint32_t holdMs, messageMs;
    uint64_t hysteresisSquared;  // m²
};

// Ten records at a time, whenever nothing else waits. Without zones or corners nobody is called.
void zoneMap_Load(void (*loaded)());
void zoneMap_Clear();
const ZoneMap* zoneMap_Get();  // null: not loaded

// By its shape alone. The margin widens circles and rectangles.
bool zoneMap_Contains(const GeoZone& zone, GeoVertex point, uint32_t marginM = 0);
