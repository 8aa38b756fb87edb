#include "dmr/control/dmrRandomAccess.h"

#include <utility>

#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/formats/dmrCodes.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntTrace.h"

namespace {

// Both by the index that the site announces.
constexpr uint8_t backoffSlots[16] = {0, 1, 2, 3, 4, 5, 8, 11, 15, 20, 26, 33, 41, 50, 70, 100};
constexpr uint8_t responseFrames[16] = {5, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 24};
constexpr uint8_t FIRST_RESPONSE_INDEX = 5;

constexpr uint32_t framesMs(uint8_t frames) { return frames * 60u + 20; }

enum ServiceFunction : uint8_t {  // what C_ALOHA invites, beside registrations and emergencies
    INVITES_ALL,
    INVITES_CALLS,
    INVITES_WITHOUT_CHANNEL,
};

enum State : uint8_t { IDLE, WAITS_FOR_SLOT, WAITS_FOR_RESPONSE, WAITS_FOR_ALOHA };
constexpr const char* stateNames[] = {"Idle St", "WaitSlot St", "WaitTsRsp St", "RBackoff St"};

struct Access {
    bool inUse;
    State state;
    DmrSigDone done;
    DmrRandRequest request;
    uint8_t maxAttempts;
    uint8_t attempts;
    uint8_t slotCount;
    uint8_t waitSlots;
    bool hasTime;
    TimeoutHolder overall;
    TimeoutHolder wait;  // for the slot, or for the response
};

constinit struct {
    Access accesses[2];
    Access* transmitting;
    bool permitted;
    uint8_t serviceFunction;
    uint16_t channelWord;
    uint8_t backoffIndex;
    uint8_t responseIndex = FIRST_RESPONSE_INDEX;
} self{};

Access& opened(DmrRaContext context) {
    Access& access = self.accesses[context];
    if (!access.inUse) sysErr_Record(288, context);
    return access;
}

Access& ownerOf(const TimeoutHolder* timer) {
    const Access& first = self.accesses[0];
    return self.accesses[timer != &first.overall && timer != &first.wait];
}

bool isEmergency(const DmrRandRequest& request) {
    const bool mayBe = request.serviceKind <= DMR_SERVICE_GROUP_DATA ||
                       request.serviceKind == DMR_SERVICE_DIVERSION;
    return mayBe && (request.serviceOptions & DMR_REQUEST_EMERGENCY);
}

void reset(Access& access) {
    access.state = IDLE;
    access.done = nullptr;
    baseLib_TimeoutCancel(&access.overall);
    baseLib_TimeoutCancel(&access.wait);
}

void finish(Access& access, DmrSigResult result) {
    const DmrSigDone done = access.done;
    reset(access);
    done(result);
}

// --- Waiting

void waitSlots(Access& access, uint8_t slots) {
    access.slotCount = 0;
    access.waitSlots = slots;
    access.state = self.permitted ? WAITS_FOR_SLOT : WAITS_FOR_ALOHA;
    const uint32_t longestMs = framesMs(backoffSlots[self.backoffIndex]);
    baseLib_TimeoutArm(&access.wait, self.permitted ? longestMs : 0);
}

void startWait(Access& access, bool afterAloha) {
    if (access.attempts >= access.maxAttempts) return finish(access, DMR_SIG_FAILED);
    const bool atOnce = afterAloha && &access == &self.accesses[DMR_RA_REGISTRATION];
    const uint32_t most = atOnce ? 0 : backoffSlots[self.backoffIndex];
    waitSlots(access, static_cast<uint8_t>(baseLib_Random(most + 1)));
}

void onNoResponse(Access& access) {
    if (!access.hasTime) return finish(access, DMR_RA_NO_RESPONSE);
    startWait(access, false);
}

void onWaitOver(TimeoutHolder* timer) {
    Access& access = ownerOf(timer);
    if (access.state == WAITS_FOR_RESPONSE) return onNoResponse(access);
    access.state = WAITS_FOR_ALOHA;
}

void onTimeOver(TimeoutHolder* timer) {
    Access& access = ownerOf(timer);
    access.hasTime = false;
    if (access.state != WAITS_FOR_RESPONSE) finish(access, DMR_RA_TIME_OVER);
}

// --- Sending

bool isInvited(const DmrRandRequest& request) {
    const uint8_t kind = request.serviceKind;
    if (kind == DMR_SERVICE_REGISTRATION || isEmergency(request)) return true;
    if (kind == DMR_SERVICE_DUPLEX_VOICE || kind == DMR_SERVICE_DUPLEX_DATA ||
        kind > DMR_SERVICE_CANCEL) {
        sysErr_Record(598, kind);
        return false;
    }
    const uint8_t fitting =
        kind <= DMR_SERVICE_GROUP_DATA ? INVITES_CALLS : INVITES_WITHOUT_CHANNEL;
    return self.serviceFunction == INVITES_ALL || self.serviceFunction == fitting;
}

// What binds an address or groups is a registration, too, but waits for that at the site.
bool maySend(const Access& access) {
    const HuntState state = hunt_GetState();
    const bool registers = &access == &self.accesses[DMR_RA_REGISTRATION] &&
                           (state == HUNT_REGISTERS || state == HUNT_DEREGISTERS);
    return (state == HUNT_IN_SERVICE || registers) && !self.transmitting && self.permitted &&
           isInvited(access.request);
}

DmrSigBlocks build(const DmrRandRequest& request) {
    return dmrSig_Build(DMR_C_RAND, &request, sizeof request);
}

void onRandSent(bool sent) {
    Access* access = std::exchange(self.transmitting, nullptr);
    hunt_StartFrameTimer();
    if (access && access->state == WAITS_FOR_RESPONSE && !sent) onNoResponse(*access);
}

void send(Access& access) {
    hunt_RestartFrameTimer();  // the radio is deaf while it transmits
    self.transmitting = &access;
    dmrSig_SendBlocks(self.channelWord, build(access.request), {}, onRandSent);
    access.attempts++;
    access.state = WAITS_FOR_RESPONSE;
    baseLib_TimeoutArm(&access.wait, dmrRa_ResponseWaitMs());
}

}  // namespace

void dmrRa_Open(DmrRaContext context) {
    Access& access = self.accesses[context];
    if (access.inUse) sysErr_FatalStop(context);
    access = {.inUse = true, .overall = {.callback = onTimeOver}, .wait = {.callback = onWaitOver}};
}

void dmrRa_Close(DmrRaContext context) {
    Access& access = self.accesses[context];
    if (!access.inUse) {
        sysErr_Record(240, context);
        return;
    }
    if (self.transmitting == &access && access.state != IDLE) sysErr_Record(245, access.state);
    reset(access);
    access.inUse = false;
}

DmrSigResult dmrRa_Start(const DmrRandRequest& request, DmrSigDone done, DmrRaContext context) {
    Access& access = self.accesses[context];
    if (!access.inUse || !done) sysErr_FatalStop(context);
    hunt_TraceLine("DMR RA", "Do RA", stateNames[access.state], request.serviceKind,
                   static_cast<uint16_t>(request.target));
    if (access.state != IDLE) {
        reset(access);
        return DMR_RA_BUSY;
    }
    const bool registers = request.serviceKind == DMR_SERVICE_REGISTRATION;
    const uint32_t overallMs =
        registers ? dmrTrunkCfg_RegistrationSeconds() * 1000u : hunt_TimeLeft();
    if (overallMs == 0) return DMR_RA_NO_TIME;
    if (!registers && !dmrReg_MayProceed()) return DMR_RA_NOT_REGISTERED;
    if (build(request).count == 0) return DMR_SIG_NOT_BUILT;
    access.done = done;
    access.request = request;
    access.attempts = 0;
    access.maxAttempts =
        isEmergency(request) ? dmrTrunkCfg_EmergencyTries() : dmrTrunkCfg_OtherTries();
    access.hasTime = true;
    baseLib_TimeoutArm(&access.overall, overallMs);
    waitSlots(access, 0);
    return DMR_RA_STARTED;
}

void dmrRa_OnValidResponse(DmrRaContext context) {
    Access& access = opened(context);
    if (access.state == IDLE) return;
    const uint8_t kind = access.request.serviceKind;
    if (access.attempts == 0) {
        sysErr_Record(access.state == WAITS_FOR_SLOT ? 960 : 954, access.state, kind);
    }
    hunt_TraceLine("DMR RA", "ValidResp Evt", stateNames[access.state], kind);
    finish(access, DMR_SIG_DONE);
}

void dmrRa_EndTime(DmrRaContext context) {
    if (dmrRa_IsActive(context)) onTimeOver(&self.accesses[context].overall);
}

bool dmrRa_Abort(DmrRaContext context) {
    if (!dmrRa_IsActive(context)) return false;
    reset(self.accesses[context]);
    return true;
}

bool dmrRa_IsActive(DmrRaContext context) { return self.accesses[context].state != IDLE; }
bool dmrRa_HasNotBegun(DmrRaContext context) {
    return dmrRa_IsActive(context) && self.accesses[context].attempts == 0;
}
bool dmrRa_IsUnsent(DmrRaContext context) {
    const Access& access = self.accesses[context];
    const bool isFirstOnAir = access.attempts == 1 && self.transmitting == &access;
    return dmrRa_HasNotBegun(context) || (dmrRa_IsActive(context) && isFirstOnAir);
}

bool dmrRa_IsAnswerDue(DmrRaContext context) {
    const Access& access = self.accesses[context];
    return access.state == WAITS_FOR_RESPONSE || self.transmitting == &access;
}

void dmrRa_OnAloha(const DmrMsg& message, uint16_t channelWord) {
    const DmrAloha& aloha = dmrMsg_Fields<DmrAloha>(message);
    self.permitted = false;
    if (aloha.offset || aloha.systemCode != hunt_GetCurrentSystemNumber()) return;
    self.responseIndex = aloha.nRandWait;
    self.backoffIndex = aloha.backoff;
    if (!(message.destMatch & (DMR_MATCH_UNIT | DMR_MATCH_EVERY_RADIO))) return;
    self.serviceFunction = aloha.serviceFunction;
    self.channelWord = channelWord;
    self.permitted = true;
    for (Access& access : self.accesses) {
        if (access.state == WAITS_FOR_ALOHA) startWait(access, true);
    }
}

void dmrRa_OnControlPdu() {
    for (Access& access : self.accesses) {
        if (access.state != WAITS_FOR_SLOT) continue;
        if (access.slotCount < access.waitSlots) {
            access.slotCount++;
        } else if (maySend(access)) {
            send(access);
        } else {
            startWait(access, false);
        }
    }
}

void dmrRa_SetBackoffIndex(uint8_t index) { self.backoffIndex = index % std::size(backoffSlots); }

void dmrRa_ResetAlohaParams() {
    self.permitted = false;
    self.serviceFunction = INVITES_ALL;
    self.channelWord = 0;
    self.responseIndex = FIRST_RESPONSE_INDEX;
}

void dmrRa_ResetAll() {
    for (Access& access : self.accesses) {
        if (access.inUse) reset(access);
        access.inUse = false;
    }
    self.transmitting = nullptr;
    self.backoffIndex = 0;
}

uint32_t dmrRa_ResponseWaitMs() { return framesMs(responseFrames[self.responseIndex]); }
