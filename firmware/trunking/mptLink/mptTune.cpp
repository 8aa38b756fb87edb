#include "trunking/mptLink/mptTune.h"

#include <utility>

#include "cp/channel/convContext.h"
#include "cp/signalling/linkPort.h"
#include "cp/signalling/modemClient.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxLevel.h"
#include "rf/synth/bands.h"
#include "settings/board.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t USUAL_LOCK_MS = 200, LONGEST_LOCK_MS = 600;
constexpr uint32_t RETRY_MS = 10;
constexpr uint32_t LONGEST_LOAN_MS = 6000;
constexpr uint32_t LOCK_POLL_MS = 100;
constexpr uint32_t POWER_ROW = 5;
constexpr uint16_t CTCSS_DEVIATION = 130;
constexpr uint16_t MSG_STILL_UNLOCKED = 0x104B;
constexpr int ERROR_LATE_LOCK = 191, ERROR_NO_LOCK_YET = 279;

struct Tune {
    uint32_t number;
    uint16_t channel;
    bool isTraffic;
};

constinit struct {
    // Of the MPT task.
    bool started;
    uint32_t tunes;
    KernelSemaphore locked;
    KernelSemaphore returned;
    bool modemSuspended;

    uint32_t awaited;  // number of the tune that the MPT task waits for; 0: none
    bool isCarrierThere;

    // Of the CP task.
    Tune wanted;
    Tune entered;
    TimeoutHolder retry;
    bool rfRegistered;
    bool lockExpected;
    SoftTimer* pollTimer;
} self{};

// Whoever comes first ends the wait: the level, a synthesizer out of lock, or the time limit.
bool takeAwaited(uint32_t number) {
    const SchedulerLock lock;
    if (self.awaited == 0 || self.awaited != number) return false;
    self.awaited = 0;
    return true;
}

// --- What the receiver reports, in the CP task

void mpt_OnSynthLock(uint32_t tune, bool carrier, int16_t level) {
    if (!takeAwaited(tune)) return;
    self.isCarrierThere = carrier;
    osMsg_Send(TASK_ID_MPT, MptTuned{.carrier = carrier, .level = level});
    cyg_semaphore_post(&self.locked);
}

void onLevel(int16_t level, uint32_t frequency, bool carrier) {
    if (frequency != ctxParam_RxFrequency() || !std::exchange(self.lockExpected, false)) return;
    mpt_OnSynthLock(self.entered.number, carrier, level);
}
void postLevel(int16_t level, uint32_t frequency, bool carrier) {  // in IO_HI
    osMsg_Call<onLevel>(TASK_ID_CP, level, frequency, carrier);
}

void mpt_ReportRxEnable(BusyState state) {
    if (!self.modemSuspended) osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_RX_ENABLE, state == BUSY_BUSY);
}

void releaseRfCallbacks() {
    mpt_StopModemPath();
    if (!std::exchange(self.rfRegistered, false)) return;
    rf_RemoveKeyedPair(RX_DETECTOR_CHANNEL, postLevel);
    chanStat_RemoveListener(mpt_ReportRxEnable);
}

// --- The channel as a context

void startDecoders() {
    if (subSig_DecoderActive()) subSig_DecoderStart();
    if (self.modemSuspended) mpt_InvokeClientSlot7();  // the borrower listens to each carrier
}

constexpr SwitchingSteps steps{
    .receiving = mpt_OnReceiving,
    .channelBusy = startDecoders,
    .keyingUp = subSig_DecoderStop,
};

SubSigChannel tonesOf(const BandMptParams& band) {
    SubSigChannel tones{};
    if (band.receiveTone.on) {
        tones.receive = {.type = SUB_SIG_TONE, .tone = band.receiveTone.value};
    }
    if (band.transmitTone.on) {
        tones.transmit = {.type = SUB_SIG_TONE,
                          .tone = band.transmitTone.value,
                          .parameter = CTCSS_DEVIATION,
                          .level = static_cast<uint16_t>(paramDb_ReadField(toneLevels_ctcssLevel)),
                          .releaseDelay = band.toneEndsFirst};
    }
    return tones;
}

ContextRecord* mpt_BuildRadioMode() {
    self.entered = self.wanted;
    uint16_t row;
    BandFrequencies frequencies;
    if (!hunt_FindChannelBand(self.entered.channel, &row) ||
        !hunt_ChannelToFrequencies(self.entered.channel, &frequencies)) {
        sysErr_FatalStop(self.entered.channel);
    }
    auto* record = osHeap_New<ChannelRecord>();
    record->contextKind = CONTEXT_CONVENTIONAL;
    record->channelType = frequencies.attribute;
    record->rxFrequency = frequencies.rxHz;
    record->onRaster = rf_IsFrequencyOnRaster(frequencies.rxHz);
    record->tx = {.valid = true, .frequency = frequencies.txHz, .powerRow = POWER_ROW};
    record->steps = &steps;
    record->busy = {.mode = BUSY_BY_LEVEL, .detector = true};
    record->audio = hunt_GetChannelProfile();
    if (const BandMptFlags* flags = band_GetMptFlags()) {
        record->fixedThresholds = flags->fixedThresholds;
        record->rxSwitch15 = flags->rxSwitch15;
        record->attenuated = flags->attenuated;
        record->audioLevelFlag = flags->audioLevelFlag;
    }
    if (const BandMptParams* band = band_GetMptParams(row); band && self.entered.isTraffic) {
        record->subAudible = tonesOf(*band);
        record->subAudibleOn = band->receiveTone.on;
    }
    return record;
}

void mpt_StartRfCallbacks(ContextRecord*) {
    cp_SetLinkCapabilities();
    self.lockExpected = true;
    if (std::exchange(self.rfRegistered, true)) return;
    rf_AddKeyedPair(RX_DETECTOR_CHANNEL, postLevel);
    chanStat_AddListener(mpt_ReportRxEnable, 1);
}

constexpr ChannelHandlerSet radioMode{
    .waitsForOthers = [](bool) { return false; },
    .create = mpt_BuildRadioMode,
    .prepare = mpt_StartRfCallbacks,
    .release =
        [](ContextRecord*, void (*)()) {
            subSig_DecoderStop();
            return true;
        },
    .destroy = [](ContextRecord* record) { osHeap_Free(record); },
};

// The transmitter may still be on, or another change under way.
void enterChannel(TimeoutHolder* retry) {
    if (self.awaited != self.wanted.number) return;
    if (cp_EnterChannelContext(radioMode) != CONTEXT_SWITCHES) baseLib_TimeoutArm(retry, RETRY_MS);
}

void onTune(Tune tune) {
    if (!self.retry.callback) baseLib_TimeoutInit(&self.retry, enterChannel);
    baseLib_TimeoutCancel(&self.retry);
    mpt_InitModemPath();
    self.wanted = tune;
    enterChannel(&self.retry);
}

// --- In the MPT task

void awaitLock(uint32_t tune) {
    const KernelTick begun = cyg_current_time();
    const auto lockedWithin = [begun](uint32_t ms) {
        return cyg_semaphore_timed_wait(&self.locked, begun + osClock_MsToTicksUp(ms));
    };
    if (lockedWithin(USUAL_LOCK_MS)) return;
    sysErr_Record(ERROR_NO_LOCK_YET, osTask_PendingTotal());
    if (lockedWithin(LONGEST_LOCK_MS)) {
        sysErr_Record(ERROR_LATE_LOCK, osClock_TicksToMs(cyg_current_time() - begun));
    } else if (takeAwaited(tune)) {
        osMsg_Send(TASK_ID_MPT, MptTuned{.carrier = false, .level = RX_NO_LEVEL});
    } else {
        cyg_semaphore_wait(&self.locked);  // the CP task is just reporting it
    }
}

// --- Lending the modem

void tellPers(ModemLoan loan) { osMsg_SendEvent(TASK_ID_PERS, CP_MODEM_LOAN, loan); }

void mpt_RequestModem() {
    if (hunt_GetTrunkMode() != TRUNK_MODE_MPT) return tellPers(MODEM_TAKEN_BACK);
    if (self.modemSuspended) return tellPers(MODEM_LENT_ALREADY);
    osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_MODEM_REQUEST);
}

void mpt_ReturnModem() {
    if (!self.modemSuspended || cyg_semaphore_peek(&self.returned) != 0) {
        return tellPers(MODEM_NOT_LENT);
    }
    cyg_semaphore_post(&self.returned);
}

void handOver() {
    mpt_StopModemPath();
    tellPers(MODEM_LENT);
}

void takeBack() {
    if (mpt_GetCallbackOwner() == MPT_CLIENT_LINK_PORT) linkPort_Close();
    if (cp_IsTransmitBusy()) cp_AbortAllTransmitRequests();
    cp_ReleaseLinkClient();
}

constexpr MsgRow messages[] = {
    on<MSG_STILL_UNLOCKED, [] { osMsg_SendEvent(TASK_ID_PERS, CP_OUT_OF_LOCK); }>,
    on<CP_MSG_MODEM_BORROW, mpt_RequestModem>,
    on<CP_MSG_MODEM_RETURN, mpt_ReturnModem>,
};

}  // namespace

void mpt_TuneChannel(uint16_t channel, bool isTraffic) {
    osTask_AssertCurrent(TASK_ID_MPT);
    if (!std::exchange(self.started, true)) hunt_PostServiceIndication(HUNT_SPEAKER_IDLE);
    mpt_AbortTransmit();
    hunt_SetCurrentChannel(channel, true, 0, 0);
    hunt_SetCurrentChannelKind(TRUNK_MODE_MPT);
    if (!hunt_IsChannelInBandPlan(channel)) {  // sites may announce any number
        return osMsg_Send(TASK_ID_MPT, MptTuned{.carrier = false, .level = RX_NO_LEVEL});
    }
    if (mptPai_IsActive()) return mptPai_Tune(hunt_ChannelOf(channel));
    if (++self.tunes == 0) self.tunes++;
    cyg_semaphore_init(&self.locked, 0);
    self.awaited = self.tunes;
    self.isCarrierThere = false;
    osMsg_Call<onTune>(TASK_ID_CP, Tune{self.tunes, hunt_ChannelOf(channel), isTraffic});
    awaitLock(self.tunes);
}

bool mpt_IsCarrierThere() { return self.isCarrierThere; }

void mpt_ReleaseRfCallbacks() {
    self.started = false;
    osMsg_Call<releaseRfCallbacks>(TASK_ID_CP);
    osMsg_Call<mpt_StopCpPoll>(TASK_ID_CP);
}

void mpt_LendModem(void (*retune)()) {
    cyg_semaphore_init(&self.returned, 0);
    self.modemSuspended = true;
    osMsg_Call<handOver>(TASK_ID_CP);
    const bool inTime = cyg_semaphore_timed_wait(
        &self.returned, cyg_current_time() + osClock_MsToTicksUp(LONGEST_LOAN_MS));
    self.modemSuspended = false;
    osMsg_Call<takeBack>(TASK_ID_CP);
    retune();
    tellPers(inTime ? MODEM_RETURNED : MODEM_TAKEN_BACK);
}

bool mpt_IsModemSuspended() { return self.modemSuspended; }

void mpt_PostLockSemaphore() { mpt_OnSynthLock(self.entered.number, false, RX_NO_LEVEL); }

// A synthesizer that is unlocked only for a moment is no news.
void mpt_CpPoll() {
    if (!self.pollTimer) self.pollTimer = osTimer_CreateEvent(MSG_STILL_UNLOCKED);
    if (!osTimer_IsRunning(self.pollTimer)) osTimer_Start(self.pollTimer, LOCK_POLL_MS);
}
void mpt_StopCpPoll() {
    if (self.pollTimer) osTimer_Stop(self.pollTimer);
}

bool mptTune_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
