#include "api/resources/apiLocation.h"

#include "gps/receiver/gpsConvert.h"
#include "gps/reports/reportTriggers.h"
#include "platform/osClock.h"

namespace {

float decimalOf(int whole, int tenths) {
    return static_cast<float>(whole + (whole < 0 ? -tenths : tenths) / 10.0);
}

ApiResult getLocation(const ApiQuery&, api_LocationInfo& out) {
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    if (!gps_HasPosition(fix)) return api_Refuse(COAP_UNAVAILABLE, "No GPS fix");
    apiLocation_Fill(&out, fix.position, osClock_Milliseconds() - fix.lastValidFixAtMs);
    out.has_altitude = fix.hasGga;
    out.has_speed = out.has_heading = fix.hasRmc;
    return API_DONE;
}

ApiResult reportLocation(const ApiQuery&, ApiAnswer& answer) {
    if (!locRep_CanSendReport()) return api_Refuse(COAP_UNAVAILABLE, "locrep cannot send report");
    locRep_PostExternalTrigger(LOCREP_TRIGGER_APPLICATION);
    answer.code = COAP_CREATED;
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "location/v0",
     .get = answers<getLocation>,
     .post = acts<reportLocation>,
     .calls = true},
};

}  // namespace

constexpr ApiFamily api_Location = {resources};

void apiLocation_Fill(api_LocationInfo* out, const PositionBlock& at, uint64_t ageMs) {
    *out = {.has_lat = true,
            .lat = gps_DegreesOf(at.latitude),
            .has_lon = true,
            .lon = gps_DegreesOf(at.longitude),
            .has_age = true,
            .age = static_cast<uint32_t>(ageMs / 1000),
            .has_altitude = true,
            .altitude = decimalOf(at.altitudeMetres, at.altitudeTenths),
            .has_speed = true,
            .speed = decimalOf(at.speedKnots, at.speedTenths),
            .has_heading = true,
            .heading = decimalOf(at.courseDegrees, at.courseTenths),
            .has_f7 = true,
            .f7 = 1,
            .has_time = true};
    api_PackedTimeToTimeInfo({at.hour, at.minute, at.second, at.year, at.month, at.day},
                             &out->time);
}
