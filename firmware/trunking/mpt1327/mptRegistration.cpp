#include "trunking/mpt1327/mptRegistration.h"

#include <algorithm>
#include <utility>

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/boundedList.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptRequest.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mptLink/mptAppended.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint16_t MOST_AREAS = 3;
constexpr int ERROR_NO_CALLBACK = 2076;

struct Remembered {
    uint16_t secondsLeft;
    HuntRegistration registration;
};

constinit struct {
    uint32_t option;
    BoundedList<uint16_t, 8> refusedAreas;  // the oldest first
    Remembered regMemory[2];                // the newest first
    uint8_t memoryCount;

    uint16_t identity;
    uint16_t regArea;
    MptRegistrationType pendingResult = MPT_REGISTRATION_UNKNOWN;
    RegistrationResult regResult;
    RegistrationFn regCallback;

    bool runs;
    RegistrationKind regKind;
    MptRequestRecord request;
    bool sent;
    bool noAnswerFlag;   // the site has demanded it while the radio was asking by itself
    uint8_t frameCount;  // slots since the answer to a demand
} self{};

// --- What is remembered. The current registration is hunting's, and outlives a restart.

std::span<Remembered> memory() { return {self.regMemory, self.memoryCount}; }

Remembered* remembered(uint16_t area) {
    for (Remembered& entry : memory()) {
        if (entry.registration.area == area) return &entry;
    }
    return nullptr;
}

void mpt_RemoveRegistration(uint16_t area) {
    Remembered* entry = remembered(area);
    if (!entry) return;
    std::shift_left(entry, self.regMemory + self.memoryCount, 1);
    self.memoryCount--;
}

void mpt_PushRegistration() {
    self.regMemory[1] = self.regMemory[0];
    self.regMemory[0] = {static_cast<uint16_t>(60 * mpt_SystemParams().memoryMinutes),
                         hunt_GetPersistRecord8()};
    const size_t most = std::min<size_t>(std::size(self.regMemory), hunt_GetPersistWord18());
    if (self.memoryCount < most) self.memoryCount++;
}

void setCurrent(uint16_t area, uint32_t result) {
    hunt_SetPersistRecord8({area, hunt_GetPersistRecord8().spare, result});
}
void makeProvisional() { setCurrent(self.regArea | HUNT_AREA_PROVISIONAL, MPT_REGISTERED); }

// Once the site may have heard the request, the radio can't count on its former area.
void noteAttempt() {
    if (hunt_GetPersistRecord8().area == (self.regArea | HUNT_AREA_PROVISIONAL)) return;
    mpt_PushRegistration();
    makeProvisional();
}

void mpt_RestartRegistrationArea() {
    makeProvisional();
    hunt_SetPersistWord18(1);
    hunt_SetPersistWord16(HUNT_NO_NETWORK);
}

void noteNetwork() {
    const MptIdentity identity = mpt_SplitIdentity(hunt_GetCurrentSystemNumber());
    if (!identity.sysForm) hunt_SetPersistWord16(identity.sysNet);
}

// Refusals are forgotten with the memory's entries, so there must be one. None may name the area
// that refuses: once that is forgotten, the radio would take itself for registered there.
void noteRefusal() {
    mpt_RemoveRegistration(self.regArea);
    if (!mpt_IsAreaRefused(self.regArea)) {
        if (self.refusedAreas.full()) self.refusedAreas.dropFirst();
        self.refusedAreas.add(self.regArea);
    }
    const uint16_t network = hunt_GetPersistWord16();
    if (network == 0 || network == HUNT_NO_NETWORK) noteNetwork();
    if (self.memoryCount == 0) mpt_PushRegistration();
}

void mpt_RegistrationTimerA() {
    for (Remembered& entry : memory()) {
        if (entry.secondsLeft != 0) entry.secondsLeft--;
    }
    const uint8_t before = self.memoryCount;
    while (self.memoryCount != 0 && memory().back().secondsLeft == 0) {
        radioSvc_BroadcastEvent(RADIO_EVENT_REGISTRATION_EXPIRED);
        self.refusedAreas.count = 0;
        self.memoryCount--;
    }
    const bool isSettled =
        self.option == MPT_START_KEEPS_REGISTRATION || self.regResult == REGISTRATION_ACCEPTED;
    if (self.memoryCount != before && !isSettled) mpt_PushRegistration();
}

// --- The procedure

void mpt_ReportRegistration(RegistrationResult result) {
    mpt_StopRegistration();
    self.regResult = result == REGISTRATION_NOT_NEEDED ? REGISTRATION_ACCEPTED : result;
    if (self.regCallback) {
        self.regCallback(result, 0);
    } else {
        sysErr_Record(ERROR_NO_CALLBACK);
    }
}

void stopAsking() {
    mpt_CloseRequest(&self.request);
    mpt_StopTimer(MPT_TIMER_REG_REQUEST);
}

void awaitAnswer() {
    mpt_StartTimerSeconds(MPT_TIMER_REG_ANSWER, mpt_GetStatusTimeout());
    mpt_Call().serviceStatus |= MPT_WAITS_REGISTRATION;
}

// The answer to a request that was sent may still come.
void mpt_RegistrationTimeout() {
    stopAsking();
    if (!self.sent) mpt_ReportRegistration(REGISTRATION_REFUSED);
}

void onAccepted() {
    setCurrent(self.regArea, self.pendingResult);
    self.regMemory[0].registration.area = self.regArea;
    noteNetwork();
    mpt_ReportRegistration(REGISTRATION_ACCEPTED);
}

void onAck(const MptFields& fields) {
    if (fields.func == MPT_ACK && !fields.qual) return onAccepted();
    if (fields.func == MPT_ACKI && fields.qual && self.regKind == REGISTRATION_RANDOM_ACCESS) {
        return stopAsking();
    }
    if (fields.func != MPT_ACKX) return;
    if (!fields.qual) noteRefusal();
    mpt_ReportRegistration(REGISTRATION_REFUSED);
}

void onAhy(const MptFields& fields) {
    if (self.regKind == REGISTRATION_ON_DEMAND || !self.sent ||
        fields.ident1 != MPT_IDENT_REGISTRATION) {
        return mpt_SendAck(MPT_ACKX);
    }
    awaitAnswer();
    mpt_SendAck(MPT_ACK);
}

void onAhyc(const MptFields& fields) {
    if (!mpt_AsksSerialNumber(fields)) return mpt_SendAck(MPT_ACKX);
    mpt_SendSerialNumber(MPT_TX_CONTROL);
    mpt_AfterAnswer();
    stopAsking();
}

void onMove(const MptFields& fields) {
    mpt_StopRegistration();
    if (fields.cont != 0 && hunt_IsChannelInBandPlan(fields.cont)) {
        mpt_ReportHuntResult(HUNT_KIND_SINGLE, fields.cont);
    } else {
        mpt_ReportHuntResult(HUNT_KIND_PREFERRED);
    }
}

void onMessage(const MptReceived& message) {
    const MptFields& fields = message.fields;
    const bool isCalled = message.addrMatch & MPT_MATCH_OWN;
    const bool isCaller = message.addrMatch & MPT_MATCH_CALLER;
    const bool hasAsked = self.sent || self.regKind == REGISTRATION_ON_DEMAND;
    if (message.rxKind == MPT_KIND_ACK && isCaller && hasAsked) {
        if (fields.ident1 == MPT_IDENT_REGISTRATION) onAck(fields);
    } else if (message.rxKind == MPT_KIND_AHY && isCaller && fields.ahyPoint) {
        onAhy(fields);
    } else if (message.rxKind == MPT_KIND_AHYC && isCalled && self.sent) {
        onAhyc(fields);
    } else if (message.rxKind == MPT_KIND_MOVE && isCalled) {
        onMove(fields);
    }
}

// A site need not answer what it has demanded.
void demandedSlotStep() {
    if (++self.frameCount <= mpt_AlohaFrame().waitSlots) return;
    if (!std::exchange(self.noAnswerFlag, false)) mpt_ReportRegistration(REGISTRATION_ACCEPTED);
}

void randomSlotStep() {
    if (self.request.state == MPT_REQUEST_GIVEN_UP) {
        mpt_RegistrationTimeout();
        radioSvc_BroadcastEvent(RADIO_EVENT_REQUEST_GIVEN_UP);
    } else if (mpt_RequestSlotStep(&self.request)) {
        self.sent = true;
        awaitAnswer();
        noteAttempt();
    }
}

}  // namespace

void mpt_StartRegistrationFile(bool first, uint32_t option) {
    self.option = option;
    mpt_StartPeriodicTimer(MPT_TIMER_REG_AGEING, 1000);
    if (option == MPT_START_KEEPS_REGISTRATION && self.regResult == REGISTRATION_REFUSED) return;
    mpt_ResetRegistration(first);
}

void mpt_InitRegistration() {
    self.runs = false;
    if (self.option != MPT_START_KEEPS_REGISTRATION) self = {};
}

void mpt_ResetRegistration(bool restart) {
    if (restart || hunt_RegistersAtStart()) mpt_RestartRegistrationArea();
    const HuntRegistration current = hunt_GetPersistRecord8();
    if (current.result == MPT_REGISTRATION_UNKNOWN) setCurrent(current.area, MPT_REGISTERED);
    if (mpt_Call().serviceStatus != 0 && current.area != self.regArea && remembered(self.regArea)) {
        makeProvisional();
    }
    const uint16_t limit = hunt_GetPersistWord18();
    if (limit == 0 || limit > MOST_AREAS) hunt_SetPersistWord18(1);
    self.refusedAreas.count = 0;
    self.memoryCount = 0;
    self.regArea = 0;
    self.pendingResult = MPT_REGISTRATION_UNKNOWN;
    self.noAnswerFlag = false;
}

void mpt_RegistrationRequest(RegistrationKind registrationKind, uint16_t identity,
                             RegistrationFn callback) {
    self.regCallback = callback;
    self.identity = identity;
    self.regArea = mpt_DigitGroups(identity).area;
    self.pendingResult = MPT_REGISTRATION_UNKNOWN;
    hunt_TraceHuntEvent(HUNT_TRACE_REG_ATTEMPT, self.regArea);
    if (mpt_IsForeignPrefix(identity)) {
        mpt_RestartRegistrationArea();
        self.refusedAreas.count = 0;
    }
    mpt_ClearSiteStatus();
    const bool isDemanded = registrationKind == REGISTRATION_ON_DEMAND;
    if (!isDemanded && mpt_IsRegisteredHere())
        return mpt_ReportRegistration(REGISTRATION_NOT_NEEDED);

    self.noAnswerFlag = isDemanded && self.runs && self.regKind == REGISTRATION_RANDOM_ACCESS;
    mpt_StopRegistration();
    self.runs = true;
    self.regKind = registrationKind;
    self.sent = false;
    const MptParty own = mpt_OwnParty();
    const MptFields rqr{
        .txPfix = own.prefix, .txIdent1 = own.ident, .rqrInfo = mpt_SystemParams().registerInfo};
    mpt_StartTimerSeconds(MPT_TIMER_REG_REQUEST, mpt_SystemParams().answerSeconds);
    if (isDemanded) {
        noteAttempt();
        mpt_SendMessage(MPT_TX_CONTROL, MPT_KIND_RQR, rqr);
        mpt_AfterAnswer();
        self.frameCount = 0;
    } else {
        self.request =
            mpt_InitRequest(MPT_CLASS_REGISTRATION, mpt_GetRequestRepeats(), MPT_KIND_RQR, rqr);
    }
}

void mpt_Reregister(RegistrationKind registrationKind) {
    if (self.runs) {
        mpt_RegistrationRequest(registrationKind, self.identity, self.regCallback);
    } else {
        hunt_PostForceReg(hunt_GetCurrentSystemNumber(), registrationKind);
    }
}

void mpt_StopRegistration() {
    stopAsking();
    mpt_StopTimer(MPT_TIMER_REG_ANSWER);
    mpt_Call().serviceStatus &= ~MPT_WAITS_REGISTRATION;
    self.runs = false;
}

bool mpt_IsRegistering() { return self.runs; }

void mpt_RegistrationMessageStep() {
    const MptReceived& message = mpt_Received();
    if (message.isComplete() && message.appendedErrors == 0) onMessage(message);
    if (!self.runs) return;
    if (self.regKind == REGISTRATION_ON_DEMAND) {
        demandedSlotStep();
    } else {
        randomSlotStep();
    }
}

void mpt_OnRegistrationTimer(MptTimer timer) {
    if (timer == MPT_TIMER_REG_AGEING) mpt_RegistrationTimerA();
    if (timer == MPT_TIMER_REG_ANSWER) mpt_ReportRegistration(REGISTRATION_NO_ANSWER);
    if (timer == MPT_TIMER_REG_REQUEST) mpt_RegistrationTimeout();
}

bool mpt_IsRegisteredIn(uint16_t area) {
    return mpt_SystemParams().areaBits == 0 || area == 0 || hunt_GetPersistRecord8().area == area ||
           remembered(area);
}
bool mpt_IsRegisteredHere() { return mpt_IsRegisteredIn(self.regArea); }
bool mpt_IsAreaRefused(uint16_t area) {
    return std::ranges::find(self.refusedAreas, area) != self.refusedAreas.end();
}
void mpt_ForgetRefusals() { self.refusedAreas.count = 0; }
uint16_t mpt_RegistrationIdentity() { return self.identity; }

void mpt_MakeAreaCurrent() {
    const HuntRegistration current = hunt_GetPersistRecord8();
    if (current.area == self.regArea || !mpt_IsChannelConfirmed()) return;
    mpt_RemoveRegistration(self.regArea);
    mpt_PushRegistration();
    setCurrent(self.regArea, current.result);
}

void mpt_OnHuntRegistrationResult(uint16_t area, uint16_t zone, MptRegistrationType type) {
    self.pendingResult = type;
    hunt_UpdateExcludedChannel(type == MPT_REGISTERED, hunt_GetCurrentChannel());
    const HuntRegistration current = hunt_GetPersistRecord8();
    const bool isCurrent = current.area == area;
    Remembered* entry = remembered(area);
    if (!isCurrent && !entry) return;
    const uint32_t before = isCurrent ? current.result : entry->registration.result;

    // The network hasn't heard of a temporary registration: the radio makes up for it.
    if (type == MPT_REGISTERED && before == MPT_REGISTERED_TEMPORARILY) {
        if (isCurrent) setCurrent(area | HUNT_AREA_PROVISIONAL, MPT_REGISTERED);
        mpt_RemoveRegistration(area);
        return mpt_Reregister(REGISTRATION_RANDOM_ACCESS);
    }
    const bool isTaken = before == MPT_REGISTRATION_UNKNOWN ||
                         (before != MPT_REGISTERED && zone == mpt_SystemParams().homeZone);
    if (!isTaken) return;
    if (isCurrent) {
        setCurrent(area, type);
    } else {
        entry->registration.result = type;
    }
}

void mpt_SetMemoryLimit(uint8_t areas) {
    hunt_SetPersistWord18(areas);
    self.memoryCount = std::min<uint8_t>(self.memoryCount, areas - 1);
}
