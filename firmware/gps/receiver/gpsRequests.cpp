#include "gps/receiver/gpsRequests.h"

#include <cstdlib>
#include <optional>
#include <utility>

#include "gps/receiver/gpsConvert.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"

namespace {

constexpr int MOVING_KNOTS = 2;  // below it the course is noise

struct Quantity {
    uint16_t threshold;
    std::optional<int> reference;
};

struct LocationRequest {
    LocationRequest* next;
    uint16_t id;
    LocationCallback callback;
    uint32_t triggers;
    uint32_t needs;
    bool lastUsable;
    uint32_t intervalMask;
    uint32_t minIntervalMs;
    uint64_t lastDeliveryMs;
    uint64_t distanceSquared;
    std::optional<PositionF> place;
    uint32_t stationaryMs;
    std::optional<uint64_t> stoppedSinceMs;
    bool stationaryReported;
    Quantity speed, altitude, heading;
};

constinit struct {
    LocationRequest* first;
    uint16_t lastId;
    bool hadData;
} self{};

// The link that leads to the request, or the list's end.
LocationRequest** linkTo(uint16_t id) {
    LocationRequest** link = &self.first;
    while (*link && (*link)->id != id) link = &(*link)->next;
    return link;
}

template <class Change>
bool change(uint16_t id, Change apply) {
    const SchedulerLock lock;
    LocationRequest* request = *linkTo(id);
    if (request) apply(*request);
    return request != nullptr;
}

// --- Judging one request

struct Reading {
    uint64_t nowMs;
    PositionF place;
    int speed, altitude, heading;
};

int rounded(int whole, int tenths) { return tenths < 5 ? whole : whole + (whole < 0 ? -1 : 1); }

bool isUsable(const LocationRequest& request, const PositionFix& fix) {
    const bool needsRmc = (request.needs & GPS_NEEDS_RMC) ||
                          (request.triggers & (GPS_STATIONARY | GPS_SPEED | GPS_HEADING));
    const bool needsGga = (request.needs & GPS_NEEDS_GGA) || (request.triggers & GPS_ALTITUDE);
    return gps_IsGoodFix(fix) && (fix.hasRmc || !needsRmc) && (fix.hasGga || !needsGga);
}

bool hasStopped(LocationRequest& request, const Reading& now) {
    if (request.stoppedSinceMs && now.speed >= MOVING_KNOTS) {
        request.stoppedSinceMs.reset();
        request.stationaryReported = false;
    } else if (!request.stoppedSinceMs && now.speed == 0) {
        request.stoppedSinceMs = now.nowMs;
    }
    return request.stoppedSinceMs && now.nowMs - *request.stoppedSinceMs >= request.stationaryMs &&
           !std::exchange(request.stationaryReported, true);
}

bool hasMoved(LocationRequest& request, const Reading& now) {
    if (!request.place ||
        gps_SquaredDistance(*request.place, now.place) < request.distanceSquared) {
        return false;
    }
    request.place.reset();
    if (request.triggers & GPS_DISTANCE_AGAIN) request.place = now.place;
    return true;
}

bool hasChanged(Quantity& quantity, int value, bool again, bool isAngle = false) {
    if (!quantity.reference) return false;
    int difference = std::abs(value - *quantity.reference);
    if (isAngle && difference > 180) difference = 360 - difference;
    if (difference < quantity.threshold) return false;
    quantity.reference.reset();
    if (again) quantity.reference = value;
    return true;
}

uint32_t judgeUsableFix(LocationRequest& request, const Reading& now) {
    constexpr uint32_t LIMITABLE =
        GPS_EVERY_FIX | GPS_DISTANCE | GPS_SPEED | GPS_ALTITUDE | GPS_HEADING;
    uint32_t due = request.triggers;
    if (now.nowMs - request.lastDeliveryMs < request.minIntervalMs) {
        due &= ~(request.intervalMask & LIMITABLE);
    }
    uint32_t fired = due & (GPS_EVERY_FIX | GPS_TAKE_REFERENCES);
    if (due & GPS_TAKE_REFERENCES) {
        request.triggers &= ~GPS_TAKE_REFERENCES;
        request.place = now.place;
        request.speed.reference = now.speed;
        request.altitude.reference = now.altitude;
        request.heading.reference = now.heading;
    }
    if ((due & GPS_STATIONARY) && hasStopped(request, now)) fired |= GPS_STATIONARY;
    if ((due & GPS_DISTANCE) && hasMoved(request, now)) fired |= GPS_DISTANCE;
    if ((due & GPS_SPEED) && hasChanged(request.speed, now.speed, due & GPS_SPEED_AGAIN)) {
        fired |= GPS_SPEED;
    }
    if ((due & GPS_ALTITUDE) &&
        hasChanged(request.altitude, now.altitude, due & GPS_ALTITUDE_AGAIN)) {
        fired |= GPS_ALTITUDE;
    }
    if ((due & GPS_HEADING) && now.speed >= MOVING_KNOTS &&
        hasChanged(request.heading, now.heading, due & GPS_HEADING_AGAIN, true)) {
        fired |= GPS_HEADING;
    }
    return fired;
}

}  // namespace

uint16_t gps_AddLocationRequest(LocationCallback callback, uint32_t triggers, uint32_t needs) {
    auto* request = osHeap_New<LocationRequest>();
    *request = {.callback = callback,
                .triggers = triggers,
                .needs = needs,
                .stoppedSinceMs = osClock_Milliseconds(),
                .stationaryReported = true};
    const SchedulerLock lock;
    do {
        request->id = ++self.lastId;
    } while (request->id == 0 || *linkTo(request->id));
    *linkTo(request->id) = request;
    return request->id;
}

void gps_RemoveLocationRequest(uint16_t id) {
    LocationRequest* request;
    {
        const SchedulerLock lock;
        LocationRequest** link = linkTo(id);
        request = *link;
        if (!request) return;
        *link = request->next;
    }
    osHeap_Free(request);
}

bool gps_SetRequestTriggers(uint16_t id, uint32_t triggers) {
    return change(id, [=](LocationRequest& request) { request.triggers = triggers; });
}
bool gps_SetRequestDistance(uint16_t id, uint32_t metres) {
    const uint64_t squared = uint64_t{metres} * metres;
    return change(id, [=](LocationRequest& request) { request.distanceSquared = squared; });
}
bool gps_SetRequestSpeedThreshold(uint16_t id, uint16_t knots) {
    return change(id, [=](LocationRequest& request) { request.speed.threshold = knots; });
}
bool gps_SetRequestStationaryTime(uint16_t id, uint16_t seconds) {
    return change(id, [=](LocationRequest& request) { request.stationaryMs = seconds * 1000u; });
}
bool gps_SetRequestAltitudeThreshold(uint16_t id, uint16_t metres) {
    return change(id, [=](LocationRequest& request) { request.altitude.threshold = metres; });
}
bool gps_SetRequestHeadingThreshold(uint16_t id, uint16_t degrees) {
    return change(id, [=](LocationRequest& request) { request.heading.threshold = degrees; });
}
bool gps_SetRequestMinInterval(uint16_t id, uint32_t ms, uint32_t limitedTriggers) {
    return change(id, [=](LocationRequest& request) {
        request.minIntervalMs = ms;
        request.intervalMask = limitedTriggers;
    });
}

void gps_DispatchLocationRequests() {
    if (!self.first) return;
    LocationEvent event;
    gps_GetCurrentFix(&event.fix);
    const PositionBlock& at = event.fix.position;
    const Reading now{osClock_Milliseconds(), gps_FixToPositionF(event.fix), at.speedKnots,
                      rounded(at.altitudeMetres, at.altitudeTenths),
                      rounded(at.courseDegrees, at.courseTenths)};
    const bool hasData = !event.fix.receiverSilent;
    uint32_t ofReceiver = 0;
    if (std::exchange(self.hadData, hasData) != hasData) {
        ofReceiver = hasData ? GPS_RESUMED : GPS_WENT_SILENT;
    }

    const SchedulerLock lock;
    for (LocationRequest* request = self.first; request; request = request->next) {
        const bool usable = isUsable(*request, event.fix);
        uint32_t fired = ofReceiver;
        if (std::exchange(request->lastUsable, usable) != usable) fired |= GPS_USABLE_CHANGED;
        fired &= request->triggers;
        if (usable) fired |= judgeUsableFix(*request, now);
        if (fired == 0) continue;
        request->lastDeliveryMs = now.nowMs;
        event.firedTriggers = fired;
        event.requestId = request->id;
        request->callback(event);
    }
}
