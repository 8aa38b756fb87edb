#include "trunking/mpt1327/mptIdle.h"

#include <utility>

#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptWithdrawal.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t SLOT_MS = 108;  // with a little to spare
constexpr int ERROR_CHECK_RUNS = 182, ERROR_NO_SUCH_TIME = 538;

enum Availability : uint8_t { AVAILABILITY_REFUSED, AVAILABILITY_ANSWERED };

struct MptChannelCheck {
    bool active;
    uint16_t channel;
    MptCheckDepth depth;
    ChannelResultCode lockResult;
    bool gotSystem;
    bool gotErrors;
    uint8_t systemStatus;
    uint16_t systemCode;
};

constinit struct {
    MptChannelCheck check;
    ChannelResultFn tuneResult;
    bool backgroundPending;
    uint32_t idleSlots;
} self{};

// --- Looking at a channel

void finishCheck() {
    const MptChannelCheck check = std::exchange(self.check, {});
    errcheck_PostReset();
    syscheck_PostReset();
    HuntVerdict verdict = HUNT_VERDICT_NONE;
    if (check.depth == MPT_CHECK_ERRORS) {
        verdict = check.gotErrors && check.gotSystem ? HUNT_VERDICT_ACCEPTED : HUNT_VERDICT_REFUSED;
    }
    hunt_PostResult({.protocolValue = check.systemCode,
                     .signalPresent = check.gotSystem,
                     .status = check.systemStatus,
                     .result = verdict,
                     .detail = check.lockResult,
                     .level = hunt_GetSignalLevel()});
}

void goOn(bool hasPassed) {
    const MptChannelCheck& check = self.check;
    const bool isDone = check.gotSystem && (check.gotErrors || check.depth != MPT_CHECK_ERRORS);
    if (!hasPassed || isDone) finishCheck();
}

void mpt_OnSystemCheckResult(ChannelInfo result) {
    if (!self.check.active) return;
    self.check.systemStatus = result.status;
    self.check.systemCode = result.systemNumber;
    self.check.gotSystem = result.code == CHANNEL_INFO_VALID;
    mpt_SetExpectedIdentity(result.systemNumber);
    goOn(self.check.gotSystem);
}

void mpt_OnErrorCheckResult(ErrCheckVerdict verdict) {
    if (!self.check.active) return;
    self.check.gotErrors = verdict == ERRCHECK_GOOD;
    goOn(self.check.gotErrors);
}

void onCheckLocked(ChannelResultCode lockResult) {
    MptChannelCheck& check = self.check;
    check.lockResult = lockResult;
    if (lockResult != CHANNEL_RESULT_BUSY || check.depth == MPT_CHECK_LOCK) return finishCheck();
    syscheck_PostArm({.kind = SYSCHECK_NEW_CHANNEL,
                      .channel = check.channel,
                      .searching = true,
                      .mode = TRUNK_MODE_MPT,
                      .callback = [](const ChannelInfo& result) {
                          osMsg_Call<mpt_OnSystemCheckResult>(TASK_ID_MPT, result);
                      }});
    if (check.depth != MPT_CHECK_ERRORS) return;
    errcheck_PostArm(
        {ERRCHECK_PROBE, ERRCHECK_ONCE, 1000u * hunt_SupervisionSeconds()}, true,
        [](ErrCheckVerdict verdict) { osMsg_Call<mpt_OnErrorCheckResult>(TASK_ID_MPT, verdict); });
    errcheck_PostStart();
}

// --- Idle in service

bool startsBackgroundHunt() {
    constexpr uint32_t SLOTS_IN_1000_SECONDS = 9375;
    const uint32_t limit = hunt_BackgroundSeconds() * SLOTS_IN_1000_SECONDS / 1000;
    if (!self.backgroundPending || limit == 0 || ++self.idleSlots <= limit) return false;
    self.idleSlots = 0;
    if (!hunt_BackgroundHuntAllowed()) return false;
    mpt_ReportHuntResult(HUNT_KIND_BACKGROUND);
    return true;
}

// IDENT2 names a group that the radio is to follow from now on, or none.
void onAhyi(const MptReceived& message) {
    if (mpt_SystemParams().answersAvailability == AVAILABILITY_REFUSED)
        return mpt_SendAck(MPT_ACKX);
    const uint16_t group = message.fields.ident2;
    hunt_SendSignalledAddress(group != 0 ? mpt_Address(mpt_OwnParty().prefix, group)
                                         : MPT_NO_ADDRESS);
    if (message.addrMatch == MPT_MATCH_OWN &&
        mpt_SystemParams().answersAvailability == AVAILABILITY_ANSWERED) {
        mpt_SendAck(MPT_ACK);
    }
}

}  // namespace

void mpt_InitInactive() { self = {}; }

void mpt_OnInactiveSlot() {
    const MptReceived& message = mpt_Received();
    mpt_OnWithdrawalSlot();
    if (startsBackgroundHunt() || !message.isComplete()) return;
    if (!hunt_IsRegRequired()) return;  // calls and messages come over an outside bearer
    if (message.rxKind == MPT_KIND_AHYI && message.addrMatch != 0) {
        onAhyi(message);
    } else if (mpt_IsIncomingAhy(message)) {
        mpt_OnIncomingAhy();
    }
}

void mpt_SetBackgroundPending(bool on) {
    self.backgroundPending = on;
    self.idleSlots = 0;
}

void mpt_StartChannelCheck(HuntTry channel, MptCheckDepth depth) {
    if (self.check.active) sysErr_Record(ERROR_CHECK_RUNS, self.check.channel, channel.key);
    self.check = {.active = true, .channel = channel.key, .depth = depth};
    mpt_TuneChannel(channel.key, false);
    hunt_SetLastTriedChannel(channel.key);
}

void mpt_TuneForHunting(uint16_t channel, ChannelResultFn result) {
    self.check = {};
    self.tuneResult = result;
    mpt_TuneChannel(channel, false);
}

ChannelResultCode mpt_LockResult(const MptTuned& tuned) {
    const bool isBusy = tuned.carrier && hunt_IsAboveThreshold(tuned.level, HUNT_THRESHOLD_L0);
    return isBusy ? CHANNEL_RESULT_BUSY : CHANNEL_RESULT_NOT_BUSY;
}

void mpt_ChannelCheckStep(ChannelResultCode lockResult) {
    if (self.check.active && self.check.lockResult == CHANNEL_RESULT_NONE) {
        onCheckLocked(lockResult);
        mpt_ResumeReceive();
    }
    if (const ChannelResultFn result = std::exchange(self.tuneResult, nullptr)) {
        hunt_AddFrameLevel(hunt_GetRawLevel(), lockResult);
        mpt_ResumeReceive();
        result({.code = lockResult});
    }
}

uint32_t mpt_FrameTime(FrameTimeKind which, bool searching) {
    switch (which) {
        case FRAME_TIME_ONE:
            return SLOT_MS;
        case FRAME_TIME_IDENTITIES:
            return (hunt_IdentitiesNeeded(searching) + 1u) * SLOT_MS;
    }
    sysErr_Record(ERROR_NO_SUCH_TIME, which);
    return 0;
}
