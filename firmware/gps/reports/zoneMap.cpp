#include "gps/reports/zoneMap.h"

#include <algorithm>

#include "gps/receiver/gpsConvert.h"
#include "platform/osHeap.h"
#include "platform/osTask.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t RECORDS_AT_ONCE = 10, ADDED_DEFAULTS = 2;
constexpr uint32_t RADIUS_UNIT_M = 50;
constexpr int32_t PARTS_OF_DEGREE = 600'000;
constexpr double PARTS_OF_METRE = 5.4147714966;
constexpr uint16_t ANY_BEARER = 4;

// By their codes in the personality.
constexpr GeoActionKind actionKinds[] = {
    GEO_NOTHING,         GEO_CONVENTIONAL,    GEO_TRUNKED,      GEO_CHANNEL,
    GEO_SCAN_LIST,       GEO_FUNCTION_ON,     GEO_FUNCTION_OFF, GEO_ACCESSORY_ROUTE_OFF,
    GEO_ALARM_ON,        GEO_ALARM_OFF,       GEO_WORKGROUP,    GEO_CALL_ENTRY,
    GEO_PAUSE_B,         GEO_PAUSE_A,         GEO_BEARER,       GEO_FLAG_ON,
    GEO_FLAG_OFF,        GEO_OUTPUT_ON,       GEO_OUTPUT_OFF,   GEO_REMOTE_ACTION_A,
    GEO_REMOTE_ACTION_C, GEO_REMOTE_ACTION_B,
};

constinit struct {
    std::span<GeoZone> zones;
    std::span<GeoAction> actions;
    std::span<GeoVertex> vertices;
    std::span<GeoAction> defaults;
    ZoneMap map;
    bool isLoaded;
    size_t recordsRead;
    uintptr_t load;  // its number: an older one that was put off ends
    void (*loaded)();
} self{};

template <class Record>
void allocate(std::span<Record>& table, size_t count) {
    if (count == 0) return;
    table = {static_cast<Record*>(osHeap_Alloc(count * sizeof(Record))), count};
    std::ranges::fill(table, Record{});
}

template <class Record>
void release(std::span<Record>& table) {
    if (table.data()) osHeap_Free(table.data());
    table = {};
}

// Empty, if it reaches beyond the table.
template <class Record>
std::span<Record> rangeOf(std::span<Record> table, ParamField first, ParamField count,
                          uint16_t zone) {
    const size_t from = paramDb_ReadField(first, zone), size = paramDb_ReadField(count, zone);
    return from + size <= table.size() ? table.subspan(from, size) : std::span<Record>();
}

GeoAction actionOf(ParamField kind, ParamField value, uint16_t record) {
    const uint32_t code = paramDb_ReadField(kind, record);
    return {code < std::size(actionKinds) ? actionKinds[code] : GEO_NOTHING,
            static_cast<uint16_t>(paramDb_ReadField(value, record))};
}

bool namesBearer(const GeoAction& action) {
    return action.kind == GEO_BEARER && action.value != ANY_BEARER;
}

void readZone(uint16_t record) {
    const uint32_t shape = paramDb_ReadField(locationZone_shape, record);
    self.zones[record] = {
        .shape = shape <= GeoZone::SITE ? static_cast<GeoZone::Shape>(shape) : GeoZone::POLYGON,
        .vertices = rangeOf(self.vertices, locationZone_firstPoint, locationZone_points, record),
        .radiusM = uint64_t{paramDb_ReadField(locationZone_radius, record)} * RADIUS_UNIT_M,
        .site = paramDb_ReadField(locationZone_site, record),
        .entry =
            rangeOf(self.actions, locationZone_firstEntryAction, locationZone_entryActions, record),
        .exit =
            rangeOf(self.actions, locationZone_firstExitAction, locationZone_exitActions, record)};
    self.map.hasSiteZones |= shape == GeoZone::SITE;
}

void readAction(uint16_t record) {
    const GeoAction& action = self.actions[record] =
        actionOf(zoneAction_kind, zoneAction_value, record);
    self.map.hasWorkgroups |= action.kind == GEO_WORKGROUP;
    self.map.hasBearers |= namesBearer(action);
    self.map.hasFlags |= action.kind == GEO_FLAG_ON || action.kind == GEO_FLAG_OFF;
}

void readVertex(uint16_t record) {
    const auto read = [record](ParamField field, int32_t mostDegrees) {
        const auto parts = static_cast<int32_t>(paramDb_ReadField(field, record, 0, PARAM_SIGNED));
        return std::clamp(parts, -mostDegrees * PARTS_OF_DEGREE, mostDegrees * PARTS_OF_DEGREE);
    };
    self.vertices[record] = {read(zonePoint_longitude, 180), read(zonePoint_latitude, 90)};
}

// False: all have been read.
bool readRecord(size_t place) {
    const struct {
        size_t count;
        void (*read)(uint16_t record);
    } tables[] = {{self.zones.size(), readZone},
                  {self.actions.size(), readAction},
                  {self.vertices.size(), readVertex}};
    for (const auto& table : tables) {
        if (place < table.count) {
            table.read(static_cast<uint16_t>(place));
            return true;
        }
        place -= table.count;
    }
    return false;
}

// What only a zone sets is taken back outside it.
void readDefaults() {
    uint16_t count = 0;
    for (; count < self.defaults.size() - ADDED_DEFAULTS; count++) {
        self.defaults[count] = actionOf(zoneDefault_kind, zoneDefault_value, count);
    }
    const GeoActions given = self.defaults.first(count);
    if (self.map.hasBearers && std::ranges::none_of(given, namesBearer)) {
        self.defaults[count++] = {GEO_BEARER, ANY_BEARER};
    }
    if (self.map.hasWorkgroups && std::ranges::count(given, GEO_WORKGROUP, &GeoAction::kind) == 0) {
        self.defaults[count++] = {GEO_WORKGROUP, 0xFFFF};
    }
    self.map.defaults = self.defaults.first(count);
}

void install() {
    ZoneMap& map = self.map;
    readDefaults();
    map.zones = self.zones;
    const uint32_t preferred = paramDb_ReadField(options_zonesPrefer);
    map.preferredClass = preferred <= 2 ? preferred : 1;
    map.prefersCurrent = paramDb_ReadField(options_zonesKeepCurrent) != 0;
    map.holdMs = paramDb_ReadField(options_zoneAfterActivitySeconds) * 1000;
    map.messageMs = paramDb_ReadField(options_zoneMessageTime) * 5000;
    const uint64_t hysteresisM = paramDb_ReadField(options_zoneMarginMetres);
    map.hysteresisSquared = hysteresisM * hysteresisM;
    self.isLoaded = true;
    self.loaded();
}

uintptr_t continueLoad(uintptr_t load) {
    if (load != self.load) return 0;
    while (readRecord(self.recordsRead++)) {
        if (self.recordsRead % RECORDS_AT_ONCE == 0 && osTask_DeferUntilIdle(continueLoad, load))
            return 0;
    }
    install();
    return 0;
}

// --- Shapes

double squaredMetres(GeoVertex from, GeoVertex to) {
    const double shrink = gps_Cosine(static_cast<double>(from.latitude) / PARTS_OF_DEGREE);
    const double x = (to.longitude - from.longitude) * shrink / PARTS_OF_METRE;
    const double y = (to.latitude - from.latitude) / PARTS_OF_METRE;
    return x * x + y * y;
}

bool isWithin(GeoVertex centre, uint64_t radiusM, GeoVertex point) {
    const auto radius = static_cast<double>(radiusM);
    if (std::abs(point.latitude - centre.latitude) > radius * PARTS_OF_METRE) return false;
    return squaredMetres(centre, point) < radius * radius;
}

bool isInRectangle(GeoVertex northWest, GeoVertex southEast, GeoVertex point, uint32_t marginM) {
    if (northWest.longitude > southEast.longitude || southEast.latitude > northWest.latitude)
        return false;
    const GeoVertex nearest{std::clamp(point.longitude, northWest.longitude, southEast.longitude),
                            std::clamp(point.latitude, southEast.latitude, northWest.latitude)};
    return (nearest.longitude == point.longitude && nearest.latitude == point.latitude) ||
           isWithin(nearest, marginM, point);
}

// A ray to the east crosses the edges an odd number of times.
bool isInPolygon(std::span<const GeoVertex> vertices, GeoVertex point) {
    bool isInside = false;
    const GeoVertex* before = &vertices.back();
    for (const GeoVertex& vertex : vertices) {
        if ((point.latitude < vertex.latitude) != (point.latitude < before->latitude)) {
            const int64_t run = int64_t{before->longitude - vertex.longitude} *
                                (point.latitude - vertex.latitude) /
                                (before->latitude - vertex.latitude);
            isInside ^= point.longitude < vertex.longitude + run;
        }
        before = &vertex;
    }
    return isInside;
}

int32_t coordinateOf(const GeoPosPart& part, Hemisphere positive) {
    const int32_t parts = part.degrees * PARTS_OF_DEGREE + part.minutes * 10'000 + part.fraction;
    return part.hemisphere == positive ? parts : -parts;
}

}  // namespace

GeoVertex zoneMap_PointOf(const GeoPlace& place) {
    return {coordinateOf(place.longitude, HEMISPHERE_EAST),
            coordinateOf(place.latitude, HEMISPHERE_NORTH)};
}

void zoneMap_Load(void (*loaded)()) {
    zoneMap_Clear();
    const uint16_t zones = std::min(paramDb_RecordCount(table_locationZone), GEO_MOST_ZONES);
    if (zones == 0 || paramDb_RecordCount(table_zonePoint) == 0) return;
    allocate(self.zones, zones);
    allocate(self.actions, paramDb_RecordCount(table_zoneAction));
    allocate(self.vertices, paramDb_RecordCount(table_zonePoint));
    allocate(self.defaults, paramDb_RecordCount(table_zoneDefault) + ADDED_DEFAULTS);
    self.loaded = loaded;
    continueLoad(self.load);
}

void zoneMap_Clear() {
    release(self.zones);
    release(self.actions);
    release(self.vertices);
    release(self.defaults);
    self.map = {};
    self.isLoaded = false;
    self.recordsRead = 0;
    self.load++;
}

const ZoneMap* zoneMap_Get() { return self.isLoaded ? &self.map : nullptr; }

bool zoneMap_Contains(const GeoZone& zone, GeoVertex point, uint32_t marginM) {
    const auto vertices = zone.vertices;
    switch (zone.shape) {
        case GeoZone::POLYGON:
            return vertices.size() > 2 && isInPolygon(vertices, point);
        case GeoZone::RECTANGLE:
            return vertices.size() == 2 && isInRectangle(vertices[0], vertices[1], point, marginM);
        case GeoZone::CIRCLE:
            return vertices.size() == 1 && isWithin(vertices[0], zone.radiusM + marginM, point);
        case GeoZone::SITE:
            break;
    }
    return false;
}
