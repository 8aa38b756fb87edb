#include "pers/interface/callMessages.h"

#include <utility>

#include "pers/channel/channelJobs.h"

namespace {

constexpr uint32_t NOBODY = 99;

constinit struct {
    uint32_t lockOwner = NOBODY;
    void (*lockReleased)(uint8_t unit);
    const RequestCallbacks* callbacks;

    uint16_t requests;
    bool countsNext;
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
    pers_PostRequest1c14(requester, RequestLockFree{});
    pers_RaiseIndication(INDICATION_LOCK_FREE);
}

}  // namespace

void pers_PostRequest1c0f(Requester requester, JobNotice message) {
    pers_PostFor(requester, message);
    if (self.countsNext && countsAsRequest(message.result)) {
        pers_CountRequest();
        self.countsNext = false;
    }
}

void pers_PostRequest1c0fOwn(JobNotice message) {
    pers_PostRequest1c0f(pers_OwnRequester(), message);
}

void pers_PostResultNoticeFrom(Requester requester, JobNotice message) {
    pers_PostRequest1c0f(requester, message);
    if (endsCall(message.result)) releaseLock(requester);
}

void pers_PostResultNotice(JobNotice message) {
    pers_PostResultNoticeFrom(pers_OwnRequester(), message);
}

void pers_PostRequest1c13(Requester requester, const CallRecord& call) {
    self.countsNext = call.incoming == 0;
    pers_PostFor(requester, CallNotice{.call = call});
}

void pers_PostRequest1c13Own(const CallRecord& call) {
    pers_PostRequest1c13(pers_OwnRequester(), call);
}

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
void pers_ReleaseRequestLock() { releaseLock(pers_OwnRequester()); }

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
