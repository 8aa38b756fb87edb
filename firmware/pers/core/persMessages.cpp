#include "pers/core/persMessages.h"

#include <algorithm>
#include <utility>

#include "pers/channel/channelJobs.h"
#include "pers/core/modes.h"
#include "platform/crashDump.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramFields.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t NOBODY = 99;
constexpr uint32_t INDICATION_LOCK_FREE = 14;
constexpr uint32_t ROUTE_UNKNOWN = 9;

constinit struct {
    uint32_t lockOwner = NOBODY;
    void (*lockReleased)(uint8_t unit);
    const RequestCallbacks* callbacks;

    uint16_t requests;
    bool countsNext;

    uint32_t activeBearer;
    uint32_t features;
} self{};

bool hasCode(const JobResult& result, uint32_t lowest, uint32_t highest, uint32_t codes) {
    const bool ofCall = result.jobClass == JOB_CLEARED || result.jobClass == JOB_FAILED;
    return ofCall && result.code >= lowest && result.code <= highest &&
           (codes >> (result.code - lowest) & 1) != 0;
}
bool countsAsRequest(const JobResult& result) { return hasCode(result, 19, 33, 0x6BFF); }
bool endsCall(const JobResult& result) { return hasCode(result, 0, 31, 0xFFF8763A); }

void releaseLock(Requester requester) {
    self.lockOwner = NOBODY;
    if (auto released = std::exchange(self.lockReleased, nullptr)) released(requester.unit);
    pers_PostRequest1c14(requester, {});
    pers_RaiseIndication(INDICATION_LOCK_FREE);
}

bool isTrunkStart() {
    const SystemType type = sysman_ComputeSystemType();
    return type == SYSTEM_TRUNKED_CHOSEN || type == SYSTEM_TRUNKED_OTHER || sysman_GetStartFlag() ||
           sysErr_DumpPendingSaved();
}

ModeEntered modeEntered(uint32_t modeIndex, uint32_t status, uint8_t detail) {
    return {.modeIndex = modeIndex,
            .detail = detail,
            .status = status,
            .systemType = sysman_ComputeSystemType(),
            .trunkStart = isTrunkStart()};
}

Requester own() { return {baseLib_OwnUnitAddress(), baseLib_HostUnitAddress()}; }

const DialService* findService(const DialService* services, size_t count,
                               uint32_t DialService::*key, uint32_t value) {
    const DialService* end = services + count;
    const DialService* found = std::find_if(
        services, end, [&](const DialService& service) { return service.*key == value; });
    return found == end ? nullptr : found;
}

}  // namespace

void pers_PostRequest1c0f(Requester requester, JobNotice message) {
    pers_PostFor(requester, message);
    if (self.countsNext && countsAsRequest(message.result)) {
        pers_CountRequest();
        self.countsNext = false;
    }
}
void pers_PostRequest1c0fOwn(JobNotice message) { pers_PostRequest1c0f(own(), message); }

void pers_PostResultNoticeFrom(Requester requester, JobNotice message) {
    pers_PostRequest1c0f(requester, message);
    if (endsCall(message.result)) releaseLock(requester);
}
void pers_PostResultNotice(JobNotice message) { pers_PostResultNoticeFrom(own(), message); }

void pers_PostRequest1c13(Requester requester, const CallRecord& call) {
    self.countsNext = call.incoming == 0;
    pers_PostFor(requester, CallNotice{.call = call});
}
void pers_PostRequest1c13Own(const CallRecord& call) { pers_PostRequest1c13(own(), call); }

void pers_PostRequest1c40(const DialService* services, size_t count) {
    DialServices message{.count = static_cast<uint8_t>(std::min(count, DIAL_MOST_SERVICES))};
    for (size_t i = 0; i < message.count; i++) {
        message.services[i] = {services[i].method, services[i].service};
    }
    pers_Post(message);
}

void pers_PostRequest1c6b(uint32_t modeIndex, uint32_t status, uint8_t detail) {
    pers_Post(modeEntered(modeIndex, status, detail));
}
void pers_PostRequest1c6bTo(uint8_t unit, uint32_t modeIndex, uint32_t status, uint8_t detail) {
    pers_PostFor({unit, 8}, modeEntered(modeIndex, status, detail));
}

void pers_PostRequest1c70(Requester requester, TransmitKeyState message) {
    smlog_WriteTest(static_cast<uint8_t>(message.source), static_cast<uint8_t>(message.value),
                    static_cast<uint8_t>(message.state));
    pers_PostFor(requester, message);
}
void pers_PostRequest1c82(NetworkDetails message) {
    message.bearerActive = message.bearer == self.activeBearer;
    pers_Post(message);
}
void pers_PostRequest1c83(RadioStatus message) { pers_Post(message); }
void pers_PostRequest1c84(SelectionNotice message) {
    self.features = message.features;
    message.returnsToLast = !paramDb_IsLoaded(1) || paramDb_ReadField(powerUp_last) != 0;
    pers_Post(message);
}
void pers_PostRequest1c86(NetworkState message) {
    message.bearerActive = message.bearer == self.activeBearer;
    pers_Post(message);
}

void pers_PostRequest1ccb(TalkRouteNotice message) {
    if (message.route == ROUTE_UNKNOWN) {
        sysErr_Record(1904, message.source);
        return;
    }
    if (message.route > ROUTE_UNKNOWN) message.route = 1;
    pers_PostFor({baseLib_OwnUnitAddress(), 8}, message);
}

void pers_SetActiveBearer(uint32_t bearer) { self.activeBearer = bearer; }
uint32_t pers_ActiveBearer() { return self.activeBearer; }
uint32_t pers_SelectedFeatures() { return self.features; }

bool pers_TryTakeRequestLock(uint32_t owner, uint8_t* out) {
    *out = 0;
    if (self.lockOwner != NOBODY && self.lockOwner != owner) return false;
    self.lockOwner = owner;
    return true;
}
bool pers_HoldsRequestLock(uint32_t owner) {
    return pers_IsRequestLockTaken() && self.lockOwner == owner;
}
bool pers_IsRequestLockTaken() { return self.lockOwner != NOBODY; }
void pers_SetLockReleaseCallback(void (*callback)(uint8_t unit)) { self.lockReleased = callback; }

void pers_RegisterRequestCallbacks(const RequestCallbacks* callbacks) {
    self.callbacks = callbacks;
}

bool pers_RunRequestCallback(uint32_t value, uint32_t which) {
    if (self.callbacks == nullptr || which > 2) return false;
    const bool wasTaken = pers_IsRequestLockTaken();
    void (*const callbacks[])(uint32_t) = {self.callbacks->first, self.callbacks->second,
                                           self.callbacks->third};
    if (callbacks[which] == nullptr) return false;
    callbacks[which](value);
    return which != 1 || wasTaken;
}

uint32_t pers_RequestKindCode(uint32_t number) {
    switch (number) {
        case 1:
        case 2:
        case 3:
            return number + 1;
        case 4:
            return 6;
    }
    return 1;
}

void pers_CountRequest() {
    if (self.requests < UINT16_MAX) self.requests++;
}
uint16_t pers_ReadRequestCount(bool clear) {
    return clear ? std::exchange(self.requests, uint16_t{0}) : self.requests;
}

void pers_DispatchRecord(const DialService* services, size_t count, uint32_t service,
                         uint8_t target, bool always) {
    if (service == 0 && !always) return;
    const DialService* found = findService(services, count, &DialService::service, service);
    if (!found && !always) return;
    DialServiceAnswer answer{.target = target, .method = DIAL_NO_METHOD};
    if (found) {
        answer.method = static_cast<uint8_t>(found->method);
        answer.limits = found->limits;
    }
    pers_PostRequest1c3f(answer);
}

void pers_AnswerHandler(const DialRequest& request, const DialService* services, size_t count) {
    const DialService* found = findService(services, count, &DialService::method, request.method);
    DialAnswer answer{.tag = request.tag};
    if (found && found->dial) answer.result = found->dial(request);
    pers_PostRequest1c3d(pers_RequesterOf(request), answer);
}

void pers_PostAnswer(Requester requester, uint32_t result) {
    pers_PostRequest1c3d(requester, {.tag = 255, .result = result});
}
