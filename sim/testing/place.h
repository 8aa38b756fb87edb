// For tests of location zones: a place of 100 m around 1 degree north and 1 degree east, where the
// radio does something. New radios are far from there.
#pragma once
#include "personality/pages.h"
#include "settings/position.h"

inline void sim_SetPlace(Personality& pages, ParamZoneActionKind action, uint32_t value = 0) {
    constexpr uint32_t DEGREE = 600'000;
    pages.set(locationZone_shape, 0, 0, LOCATION_ZONE_SHAPE_CIRCLE);
    pages.set(locationZone_radius, 0, 0, 2);
    pages.set(locationZone_points, 0, 0, 1);
    pages.set(locationZone_entryActions, 0, 0, 1);
    pages.set(zonePoint_latitude, 0, 0, DEGREE);
    pages.set(zonePoint_longitude, 0, 0, DEGREE);
    pages.set(zoneAction_kind, 0, 0, action);
    pages.set(zoneAction_value, 0, 0, value);
}
