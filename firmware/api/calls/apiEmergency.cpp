#include "api/calls/apiEmergency.h"

#include <utility>

#include "pers/core/modes.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/textMessages.h"
#include "platform/osTimer.h"

namespace {

constexpr std::string_view STATUS = "emergency/v0";
constexpr uint32_t START_MS = 5000;  // an emergency that hasn't begun by then was refused

struct Status {
    bool active;
    bool cycling;  // the microphone has opened
    bool operator==(const Status&) const = default;
};

constinit struct {
    Status status;
    bool hasFeature;    // in a system
    bool wasSupported;  // when observers were told
    bool intent;
    SoftTimer* starting;
} self{};

void change(Status status) {
    if (status == self.status) return;
    self.status = status;
    coap_ResourceChanged(STATUS);
}

// --- Notices

// On channels a scan may change that without a notice.
bool isSupported() { return sysman_IsNormalOperation() ? emergency_IsAllowed() : self.hasFeature; }
void tellSupport() {
    const bool supported = isSupported();
    if (std::exchange(self.wasSupported, supported) != supported) coap_ResourceChanged(STATUS);
}

void onSettings(const TextSettings& settings) {
    self.hasFeature = settings.features & FEATURE_EMERGENCY;
    tellSupport();
}

enum Meaning : uint8_t { COUNTS_DOWN, RUNS, CYCLES, IS_OVER };
constexpr struct {
    uint32_t code;
    Meaning meaning;
} meanings[] = {
    {EMERGENCY_NOTICE_COUNTDOWN, COUNTS_DOWN},
    {EMERGENCY_NOTICE_BEGUN, RUNS},
    {EMERGENCY_NOTICE_BEGUN_SILENT, RUNS},
    {EMERGENCY_NOTICE_CYCLE, CYCLES},
    {EMERGENCY_NOTICE_OVER, IS_OVER},
    {EMERGENCY_NOTICE_REFUSED, IS_OVER},
    {EMERGENCY_NOTICE_NOT_ALLOWED, IS_OVER},
    {EMERGENCY_NOTICE_STATUS_SENT, RUNS},
    {EMERGENCY_NOTICE_CANCEL_SENT, IS_OVER},
    // Nobody sends these.
    {9, RUNS},
    {13, RUNS},
    {10, IS_OVER},
    {11, IS_OVER},
    {12, IS_OVER},
};

void onEmergency(const EmergencyNotice& notice) {
    for (const auto& [code, meaning] : meanings) {
        if (code != notice.code) continue;
        osTimer_Stop(self.starting);
        if (meaning == IS_OVER) {
            self.intent = false;
            change({});
        } else if (meaning != COUNTS_DOWN) {
            change({.active = true, .cycling = self.status.cycling || meaning == CYCLES});
        }
    }
}

void onNotStarted() {
    if (!self.status.active && !osTimer_IsRunning(self.starting)) self.intent = false;
}

// --- Resources

ApiResult getStatus(const ApiQuery&, api_EmergencyStatus& out) {
    out = {.has_active = true,
           .active = self.status.active,
           .has_microphone_opened = self.status.active,
           .microphone_opened = self.status.cycling,
           .has_supported = true,
           .supported = isSupported()};
    return API_DONE;
}

ApiResult refuse() { return api_Refuse(COAP_UNAVAILABLE, "Not supported"); }

ApiResult setIntent(const ApiQuery&, ApiAnswer& answer) {
    if (!isSupported()) return refuse();
    if (self.intent) return API_DONE;
    self.intent = true;
    answer.code = COAP_CREATED;
    // Also while one is active, since it may be ending. A running one ignores it.
    pers_PostFor(api_Requester(API_HOST_CALLS), EmergencyRequest{.code = EMERGENCY_START});
    osTimer_Start(self.starting, START_MS);
    return API_DONE;
}

// An emergency may have led to a channel on which none can be started.
ApiResult clearIntent(const ApiQuery&) {
    if (!isSupported() && !self.status.active) return refuse();
    self.intent = false;
    pers_PostFor(api_Requester(API_HOST_CALLS), EmergencyRequest{.code = EMERGENCY_CANCEL});
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = STATUS, .observable = true, .get = answers<getStatus>},
    {.path = "emergency/v0/intent",
     .put = acts<setIntent>,
     .del = acts<clearIntent>,
     .calls = true},
};

constexpr MsgRow notices[] = {
    on<EmergencyNotice::ID, onEmergency>,
    on<TextSettings::ID, onSettings>,
    on<SelectionNotice::ID, tellSupport>,
};

void start() {
    self.starting = osTimer_CreateCall([] { osMsg_Call<onNotStarted>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_Emergency = {resources, notices, start};
