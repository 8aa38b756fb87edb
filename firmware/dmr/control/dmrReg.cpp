#include "dmr/control/dmrReg.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/control/dmrAuth.h"
#include "dmr/control/dmrBearer.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrSys.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/formats/dmrCodes.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t LEAVING_MS = 1000;
constexpr uint32_t HOUR_MS = 3'600'000;
constexpr uint32_t CALL_CHECK_MS = 1000;
constexpr size_t MOST_REFUSALS = 8;

constexpr uint8_t OPTION_REGISTER = 1;  // of the C_RAND; 0 deregisters
constexpr uint8_t TARGET_IS_GROUP = 1;
constexpr uint32_t RECORD_OF_DMR = 2;

enum State : uint8_t { IDLE, REQUESTS, WAITS, LEAVES };

struct Request {
    RegistrationKind kind;
    uint16_t systemCode;
    RegistrationFn result;
};
struct Refusal {
    uint16_t systemCode;
    uint64_t untilMs;
};

void onWaitOver(TimeoutHolder*);
void onHourOver(TimeoutHolder*);

constinit struct {
    State state;
    Request request;
    bool namesGroup;
    std::optional<Request> pending;
    TimeoutHolder wait{.callback = onWaitOver};

    bool required = true;
    BoundedList<Refusal, MOST_REFUSALS> refusals;  // the oldest first
    uint8_t hoursLeft;
    TimeoutHolder hour{.callback = onHourOver};
} self{};

// --- Where the radio is registered

struct Area {  // the sites that share one registration
    uint16_t number;
    uint16_t network;
};
Area areaOf(uint16_t systemCode) {
    const DmrSystemCode code = dmrSys_DecodeSystemCode(systemCode);
    return {dmrSys_ReduceToSiteWidth(systemCode, code.site, code.siteBits),
            dmrSys_NetworkPart(systemCode, code.model)};
}

void storeRegistration(uint16_t systemCode) {
    const Area area = areaOf(systemCode);
    hunt_SetPersistRecord8({.area = area.number, .result = RECORD_OF_DMR});
    hunt_SetPersistWord16(area.network);
}

void noteRefusal(uint16_t systemCode) {
    if (dmrReg_WasRefusedBy(systemCode)) return;
    if (self.refusals.full()) self.refusals.dropFirst();
    self.refusals.add(
        {systemCode, osClock_Milliseconds() + dmrTrunkCfg_RefusedSiteSeconds() * 1000u});
}

// --- The procedure

bool isRegistering() { return self.state == REQUESTS || self.state == WAITS; }

void start(const Request& request);

void end() {
    self.state = IDLE;
    dmrRa_Abort(DMR_RA_REGISTRATION);
    baseLib_TimeoutCancel(&self.wait);
    if (const std::optional<Request> next = std::exchange(self.pending, {})) start(*next);
}

void finish(RegistrationResult result, uint32_t value = 0) {
    const RegistrationFn tell = self.request.result;
    end();
    tell(result, value);
}

// Whatever the site says, a radio that leaves has left.
void giveUp() {
    if (isRegistering()) return finish(REGISTRATION_REFUSED);
    if (self.state != LEAVES) return;
    hunt_ResetPersistProtocol();
    finish(REGISTRATION_ACCEPTED);
}
void onWaitOver(TimeoutHolder*) { giveUp(); }

void giveUpUnlessDone(DmrSigResult result) {
    if (result != DMR_SIG_DONE) giveUp();
}

void waitForAnswer() {
    if (!isRegistering()) return giveUp();
    self.state = WAITS;
    baseLib_TimeoutArm(&self.wait, std::max(dmrTrunkCfg_AnswerSeconds() * 1000u, 1u));
}

DmrRandRequest randomAccessTo(uint32_t target, uint8_t options) {
    DmrRandRequest request{{{}, target, hunt_GetOwnTrunkAddress().value}};
    request.serviceOptions = options;
    request.serviceKind = DMR_SERVICE_REGISTRATION;
    return request;
}

void send() {
    hunt_ResetPersistProtocol();
    DmrRandRequest request = randomAccessTo(self.request.systemCode, OPTION_REGISTER);
    TrunkAddress group{};
    self.namesGroup = dmrSys_ProtocolLevel() > 2 && hunt_IsGroupsFormOne() &&
                      hunt_SendsGroups() == GROUPS_TOLD_AT_EACH_REGISTRATION &&
                      hunt_GetSingleFlagged(&group);
    if (self.namesGroup) {
        request.target = group.value;
        request.reserved = TARGET_IS_GROUP;
    }
    self.state = REQUESTS;
    if (dmrRa_Start(request, giveUpUnlessDone, DMR_RA_REGISTRATION) != DMR_RA_STARTED) giveUp();
}

void start(const Request& request) {
    self.request = request;
    hunt_TraceHuntEvent(HUNT_TRACE_REG_ATTEMPT, areaOf(request.systemCode).number);
    if (request.kind == REGISTRATION_ON_DEMAND) {
        if (hunt_IsInService()) hunt_SetServiceState(false, false);
        return send();
    }
    if (!self.required) {
        hunt_ResetPersistProtocol();
    } else if (!dmrReg_IsRegisteredAt(request.systemCode)) {
        if (dmrReg_WasRefusedBy(request.systemCode)) return finish(REGISTRATION_REFUSED);
        return send();
    } else if (self.hoursLeft == 0) {  // the registration is from before the start
        dmrReg_StartRefreshTimer();
    }
    dmrHunt_ArmSiteNotice();
    dmrCall_OnSiteAgain();
    finish(REGISTRATION_NOT_NEEDED);
}

void leave(const Request& request) {
    if (self.state != IDLE || !dmrReg_IsRegistered())
        return request.result(REGISTRATION_ACCEPTED, 0);
    self.pending.reset();
    dmrBearer_SetWanted(false);
    dmrHunt_ClearSiteNoticeAck();
    self.request = request;
    self.state = LEAVES;
    baseLib_TimeoutArm(&self.wait, LEAVING_MS);
    const DmrRandRequest leaving = randomAccessTo(request.systemCode, 0);
    if (dmrRa_Start(leaving, giveUpUnlessDone, DMR_RA_REGISTRATION) != DMR_RA_STARTED) giveUp();
}

void onRequest(const Request& request) {
    if (request.kind == REGISTRATION_LEAVE) return leave(request);
    if (self.state == IDLE) return start(request);
    const bool outranks =
        request.kind == REGISTRATION_ON_DEMAND && self.request.kind == REGISTRATION_RANDOM_ACCESS;
    if (!outranks) return;
    self.pending = request;
    if (self.state == REQUESTS) end();
}

void onAccepted(bool withGroup) {
    if (!isRegistering()) return giveUp();
    storeRegistration(self.request.systemCode);
    dmrHunt_ArmSiteNotice();
    dmrReg_StartRefreshTimer();
    if (self.request.kind == REGISTRATION_RANDOM_ACCESS) dmrCall_OnNewSite();
    finish(REGISTRATION_ACCEPTED, withGroup);
}

// --- What the site answers

// Until the request has gone out, that is still for an earlier one.
bool isUnsent() { return dmrRa_IsUnsent(DMR_RA_REGISTRATION); }

void onChallenge(const DmrAhoy& ahoy) {
    if (isUnsent()) return;
    if (ahoy.source > DMR_HIGHEST_CHALLENGE) {
        if (ahoy.source == DMR_GATEWAY_IP || ahoy.serviceOptions == 1)
            sysErr_Record(724, ahoy.source);
        return;
    }
    dmrRa_OnValidResponse(DMR_RA_REGISTRATION);
    if (isRegistering()) dmrAuth_SendResponse(ahoy.source, giveUpUnlessDone);
    waitForAnswer();
}

void onAck(const DmrAck& ack) {
    if (isUnsent()) return;
    dmrRa_OnValidResponse(DMR_RA_REGISTRATION);
    const bool isOfRegistrar = ack.source == DMR_GATEWAY_REGISTRATION;
    if (!isOfRegistrar && ack.source != DMR_GATEWAY_IP && ack.source != DMR_GATEWAY_ATTACHMENT) {
        return giveUp();
    }
    switch (ack.reasonCode) {
        case DMR_REASON_REGISTERED:
            return onAccepted(self.namesGroup);
        case DMR_REASON_GROUPS_ATTACHED:
            if (isOfRegistrar && ack.responseInfo == 0) return onAccepted(false);
            return waitForAnswer();
        case DMR_REASON_SITE_ACCEPTED:
        case DMR_REASON_WAIT:
            return waitForAnswer();
        case DMR_REASON_REGISTRATION_DENIED:
            if (isRegistering()) noteRefusal(self.request.systemCode);
            break;
    }
    giveUp();
}

void registerAgain() {
    if (hunt_GetState() != HUNT_IN_SERVICE || self.state != IDLE) return;
    hunt_OnForceReg(hunt_GetCurrentSystemNumber(), REGISTRATION_ON_DEMAND);
}

// It waits for the end of a call: one that rings could else be neither answered nor given up.
void onHourOver(TimeoutHolder*) {
    if (self.hoursLeft == 1 && hunt_IsInCall())
        return baseLib_TimeoutArm(&self.hour, CALL_CHECK_MS);
    if (--self.hoursLeft > 0) return baseLib_TimeoutArm(&self.hour, HOUR_MS);
    hunt_ResetPersistProtocol();
    registerAgain();
}

}  // namespace

void dmrReg_Open() {
    dmrRa_Open(DMR_RA_REGISTRATION);
    self.required = true;
    dmrReg_ForgetRefusals();
    dmrHunt_ResetSiteNotice();
}

void dmrReg_Close() {
    self.pending.reset();
    end();
    dmrRa_Close(DMR_RA_REGISTRATION);
    self.hoursLeft = 0;
    baseLib_TimeoutCancel(&self.hour);
}

void dmrReg_Request(RegistrationKind kind, uint16_t systemCode, RegistrationFn result) {
    if (kind == REGISTRATION_ON_DEMAND) hunt_SendGroupServiceReset();
    // Hunting may have given up while the request was on its way.
    constexpr auto unlessAborted = [](Request request) {
        if (request.kind == REGISTRATION_LEAVE || hunt_GetState() == HUNT_REGISTERS)
            onRequest(request);
    };
    osMsg_Call<unlessAborted>(TASK_ID_CP, Request{kind, systemCode, result});
}

void dmrReg_Abort() {
    self.pending.reset();
    if (isRegistering()) end();
}

void dmrReg_CancelForMove() { giveUp(); }

void dmrReg_OnOffsetTiming() {
    if (!isRegistering()) return;
    hunt_TraceHuntEvent(HUNT_TRACE_OFFSET_TIMING, hunt_GetCurrentChannel());
    giveUp();
}

void dmrReg_OnMessage(const DmrMsg& message) {
    if (message.kind == DMR_C_ACKD) return onAck(dmrMsg_Fields<DmrAck>(message));
    if (message.kind == DMR_C_AHOY) {
        const DmrAhoy& ahoy = dmrMsg_Fields<DmrAhoy>(message);
        if (ahoy.serviceKind == DMR_SERVICE_REGISTRATION) onChallenge(ahoy);
        return;
    }
    // A site that has something for this radio knows it; but these two address it by a mask.
    const bool isMasked =
        message.kind == DMR_C_ALOHA || message.kind == DMR_C_MOVE || message.kind == DMR_C_MOVE_MBC;
    if (!isMasked && hunt_GetState() == HUNT_REGISTERS && !dmrReg_IsRegistered()) {
        storeRegistration(hunt_GetCurrentSystemNumber());
    }
}

// Hunting ignores the demand during a call, so it is made with each announcement.
void dmrReg_SetRequired(bool required) {
    if (dmrTch_TxRequestPending()) return;
    self.required = required;
    if (!dmrReg_MayProceed() && !hunt_IsInCall()) registerAgain();
}

bool dmrReg_IsRegistered() { return !(hunt_GetPersistRecord8().area & HUNT_AREA_PROVISIONAL); }

bool dmrReg_IsRegisteredAt(uint16_t systemCode) {
    const Area area = areaOf(systemCode);
    return hunt_GetPersistRecord8().area == area.number && hunt_GetPersistWord16() == area.network;
}

bool dmrReg_MayProceed() {
    return !self.required || dmrReg_IsRegistered() || hunt_GetState() == HUNT_REGISTERS;
}

void dmrReg_StartRefreshTimer() {
    self.hoursLeft = dmrTrunkCfg_RegisterEveryHours();
    baseLib_TimeoutArm(&self.hour, self.hoursLeft != 0 ? HOUR_MS : 0);
}

bool dmrReg_WasRefusedBy(uint16_t systemCode) {
    return std::ranges::any_of(self.refusals, [&](const Refusal& refusal) {
        return dmrSys_IsSameSite(refusal.systemCode, systemCode) &&
               osClock_Milliseconds() < refusal.untilMs;
    });
}
void dmrReg_ForgetRefusals() { self.refusals.count = 0; }
