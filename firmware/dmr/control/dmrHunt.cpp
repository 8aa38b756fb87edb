#include "dmr/control/dmrHunt.h"

#include <algorithm>
#include <utility>

#include "dmr/calls/dmrTx.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrBearer.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrRx.h"
#include "dmr/control/dmrSys.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "gps/reports/remoteUnits.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t SYNC_WAIT_MS = 200;
constexpr uint32_t FRAME_MS = 60;
constexpr uint32_t IDENTITY_MARGIN_MS = 300;
constexpr uint32_t FIRST_NOTICE_RETRY_MS = 10'000, LAST_NOTICE_RETRY_MS = 640'000;

enum Depth : uint8_t { FINDS_SYNC, FINDS_SITE, FINDS_CLEAN_SITE };
enum MacState : uint8_t { MAC_CLOSED, MAC_OPEN, MAC_CLOSES };

struct Check {
    enum : uint8_t { NONE, AWAITS_SYNC, LISTENS, CLOSES } phase;
    Depth depth;
    HuntTry channel;
    bool isClean;
    HuntReport report;
};

void onNoSync(TimeoutHolder*) { dmrHunt_CheckCancel(); }
void onSiteTimer(TimeoutHolder*);
void onNoticeRetry(TimeoutHolder*);

constinit struct {
    Check check;
    TimeoutHolder syncWait{.callback = onNoSync};
    ChannelResultFn tuned;

    TimeoutHolder siteTimer{.callback = onSiteTimer};
    bool siteTimerRuns;
    uint32_t periodMs;  // after a pause what was left of it
    uint64_t dueMs;

    MacState mac;
    void (*macClosed)();

    bool noticePending;
    bool noticeAcknowledged;
    TimeoutHolder noticeRetry{.callback = onNoticeRetry};
    uint32_t noticeRetryMs = FIRST_NOTICE_RETRY_MS;  // doubles with each failure in a row
} self{};

// --- A look at a channel

bool isChecking() {
    return self.check.phase == Check::AWAITS_SYNC || self.check.phase == Check::LISTENS;
}

void finishCheck() {
    if (!isChecking()) return;
    baseLib_TimeoutCancel(&self.syncWait);
    syscheck_Reset();
    errcheck_Reset();
    self.check.report.level = hunt_GetSignalLevel();
    self.check.phase = Check::CLOSES;
    dmrCtl_RequestClose();
}

void reportCheck() {
    const Check check = std::exchange(self.check, {});
    HuntReport report = check.report;
    if (check.depth == FINDS_CLEAN_SITE) {
        const bool accepted = check.isClean && report.signalPresent;
        report.result = accepted ? HUNT_VERDICT_ACCEPTED : HUNT_VERDICT_REFUSED;
    }
    if (report.detail == DMR_CTL_UNUSABLE) report.level = HUNT_NO_SIGNAL;
    hunt_PostResult(report);
}

void onSiteChecked(const ChannelInfo& info) {
    Check& check = self.check;
    check.report.protocolValue = info.systemNumber;
    check.report.status = info.status;
    check.report.signalPresent = info.code == CHANNEL_INFO_VALID;
    if (!check.report.signalPresent || check.depth == FINDS_SITE || check.isClean) finishCheck();
}

void onErrorsChecked(ErrCheckVerdict verdict) {
    self.check.isClean = verdict == ERRCHECK_GOOD;
    if (!self.check.isClean || self.check.report.signalPresent) finishCheck();
}

void onSync(DmrSyncValue value) {
    Check& check = self.check;
    baseLib_TimeoutCancel(&self.syncWait);
    if (value == DMR_SYNC_VOICE || check.depth == FINDS_SYNC) return finishCheck();
    check.phase = Check::LISTENS;
    syscheck_Arm({.kind = SYSCHECK_SINGLE,
                  .channel = check.channel.key,
                  .mode = TRUNK_MODE_DMR,
                  .callback = onSiteChecked});
    syscheck_Start();
    if (check.depth != FINDS_CLEAN_SITE) return;
    errcheck_Arm({ERRCHECK_PROBE, ERRCHECK_UNSTOPPABLE, hunt_SupervisionSeconds() * 1000u},
                 check.channel.attributeFlag, onErrorsChecked);
    errcheck_Start();
}

void onCheckedLink(DmrLinkCode code, DmrSyncValue value) {
    if (self.check.phase == Check::CLOSES && code == DMR_CTL_CLOSED) return reportCheck();
    if (self.check.phase != Check::AWAITS_SYNC) return;
    if (code > DMR_CTL_NO_SYNC && code != DMR_CTL_FAILED) return;
    self.check.report.detail = code;
    if (code == DMR_CTL_BUSY) {
        baseLib_TimeoutArm(&self.syncWait, SYNC_WAIT_MS);
    } else if (code == DMR_CTL_SYNC) {
        onSync(value);
    } else {
        finishCheck();
    }
}

void startCheck(HuntTry channel, Depth depth) {
    if (self.check.phase != Check::NONE) sysErr_Record(222, channel.key);
    baseLib_TimeoutCancel(&self.syncWait);
    self.check = {.phase = Check::AWAITS_SYNC, .depth = depth, .channel = channel};
    dmrCtl_OpenLink(
        {.channelWord = channel.key, .role = DMR_ROLE_CONTROL, .listener = onCheckedLink});
}

template <Depth How>
void dmrHunt_CheckChannel(HuntTry channel) {
    dmrProc_Submit<startCheck>(DMR_PROC_CHECK_CHANNEL, DMR_SLOTS, channel, How);
}

// --- System codes

bool namesPartition(uint16_t code) { return dmrSys_DecodeSystemCode(code).partition != 0; }

ChannelInfo dmrHunt_SystemStatus(uint16_t code) {
    const uint8_t partition = dmrSys_DecodeSystemCode(code).partition;
    const bool accepted = dmrTrunkCfg_IsKnownNetwork(code) && dmrTrunkCfg_IsSiteAllowed(code) &&
                          !dmrReg_WasRefusedBy(code) &&
                          (partition == 0 || (partition & dmrTrunkCfg_NetworkValueB(code)));
    const uint8_t priority = dmrTrunkCfg_SitePriority(code);
    return {.code = accepted ? CHANNEL_INFO_VALID : CHANNEL_INFO_REFUSED,
            .status = priority,
            .systemNumber = code,
            .accepted = accepted,
            .registered = priority == 0 && dmrReg_IsRegisteredAt(code)};
}

// A short link control has the code without its partition.
IdentityMatch compareCodes(uint16_t code, uint16_t expected) {
    if (namesPartition(code) && namesPartition(expected)) {
        return code == expected ? IDENTITY_EQUAL : IDENTITY_DIFFERENT;
    }
    return dmrSys_IsSameSite(code, expected) ? IDENTITY_UNDECIDED : IDENTITY_DIFFERENT;
}

uint32_t frameTime(FrameTimeKind which, bool searching) {
    if (which == FRAME_TIME_ONE) return FRAME_MS;
    return hunt_IdentitiesNeeded(searching) * FRAME_MS + IDENTITY_MARGIN_MS;
}

// --- The moments of the background hunt

void reloadPeriod() { self.periodMs = hunt_BackgroundSeconds() * 1000u; }

void startSiteTimer() {
    if (hunt_BackgroundSeconds() == 0) return;  // never
    self.siteTimerRuns = true;
    self.dueMs = osClock_Milliseconds() + self.periodMs;
    baseLib_TimeoutArm(&self.siteTimer, std::max(self.periodMs, FRAME_MS));
}

void onSiteTimer(TimeoutHolder*) {
    reloadPeriod();
    startSiteTimer();
    if (hunt_BackgroundHuntAllowed()) hunt_SubmitHuntRequest(HUNT_KIND_BACKGROUND);
}

void pauseSiteHunting() {
    if (std::exchange(self.siteTimerRuns, false)) {
        self.periodMs =
            static_cast<uint32_t>(self.dueMs - std::min(self.dueMs, osClock_Milliseconds()));
    }
    baseLib_TimeoutCancel(&self.siteTimer);
    hunt_SuspendBackgroundHunt();
}

void resumeSiteHunting() {
    if (!hunt_SearchesInBackground()) return;
    startSiteTimer();
    hunt_ResumeBackgroundHunt();
}

// --- The control channel that hunting has chosen

void tellHunting(DmrLinkCode code, DmrSyncValue value) {
    self.tuned({static_cast<ChannelResultCode>(code), value});
}

void tuneChannel(uint16_t key, uint32_t role, uint32_t kind, ChannelResultFn result) {
    self.tuned = result;
    dmrCtl_RequestOpen({.channelWord = key,
                        .role = static_cast<DmrSlotRole>(role),
                        .kind = static_cast<DmrLinkKind>(kind),
                        .listener = tellHunting});
}

bool waitsForSync(bool flag) {
    if (flag) sysErr_Record(50);
    return !flag;
}

void onSearchResult(const SettingRequest& request) {
    if (!request.cleared) return hunt_SubmitHuntRequest(HUNT_KIND_SITE, request.settingValue);
    dmrReg_ForgetRefusals();
    dmrHunt_ClearSiteNoticeAck();
    hunt_SubmitHuntRequest(HUNT_KIND_RESTART);
}

void onMacClosed() {
    self.mac = MAC_CLOSED;
    std::exchange(self.macClosed, nullptr)();
}

void armSiteNotice() {
    if (!self.noticeAcknowledged && dmrTrunkCfg_HasDataAddress()) self.noticePending = true;
}
void onNoticeRetry(TimeoutHolder*) { armSiteNotice(); }

void forgetNoticeFailures() {
    baseLib_TimeoutCancel(&self.noticeRetry);
    self.noticeRetryMs = FIRST_NOTICE_RETRY_MS;
}

void onNoticeResult(BlockResult result) {
    switch (result) {
        case BLOCK_INTERRUPTED:
            self.noticePending = true;
            return;
        case BLOCK_FAILED:
            baseLib_TimeoutArm(&self.noticeRetry, self.noticeRetryMs);
            self.noticeRetryMs = std::min(2 * self.noticeRetryMs, LAST_NOTICE_RETRY_MS);
            return;
        case BLOCK_DONE:
            forgetNoticeFailures();
            self.noticeAcknowledged = true;
            dmrBearer_SetWanted(true);
            return;
    }
}

}  // namespace

constexpr TrunkProtocolOps dmrProtocolOps{
    .mode = TRUNK_MODE_DMR,
    .tryChannel = dmrHunt_CheckChannel<FINDS_SYNC>,
    .measureChannel = dmrHunt_CheckChannel<FINDS_SITE>,
    .probeChannel = dmrHunt_CheckChannel<FINDS_CLEAN_SITE>,
    .getChannelInfo = dmrHunt_SystemStatus,
    .isValidIdentity = namesPartition,
    .frameTime = frameTime,
    .compareIdentity = compareCodes,
    .getConstant = []() -> uint32_t { return 1; },
    .onChannelChange = dmrBcast_CancelMassRegistration,
    .onLeaveControl = pauseSiteHunting,
    .abortRegistration = dmrReg_Abort,
    .forgetRefusals = dmrReg_ForgetRefusals,
    .onResumeService = resumeSiteHunting,
    .onChannelConfirmed = [] {},
    .onLeaveChannel = dmrRa_ResetAlohaParams,
    .tuneChannel = tuneChannel,
    .isTuned = dmrCtl_RequestClose,
    .requestRegistration = dmrReg_Request,
    .isChannelBusy = waitsForSync,
    .onServiceStart = reloadPeriod,
};

void dmrHunt_Reset() {
    self.check = {};
    self.siteTimerRuns = false;
    baseLib_TimeoutCancel(&self.syncWait);
    baseLib_TimeoutCancel(&self.siteTimer);
    syscheck_Reset();
    errcheck_Reset();
    reloadPeriod();
}

bool dmrHunt_OnlyLooks() { return self.check.phase != Check::NONE; }

void dmrHunt_CheckCancel() {
    if (isChecking()) self.check.report.detail = DMR_CTL_NO_SYNC;
    finishCheck();
}

void dmrHunt_RestartSiteTimer() {
    if (self.siteTimerRuns) startSiteTimer();
}

void dmrHunt_SearchResult(const SettingRequest& request) {
    dmrProc_Submit<onSearchResult>(DMR_PROC_SEARCH_RESULT, DMR_SLOTS, request);
}

// --- The MAC

void dmrHunt_OpenMac(DmrSlotRole role) {
    if (self.mac == MAC_CLOSED) {
        dmrMac_Install(hunt_GetOwnTrunkAddress().value, DMR_MAC_TRUNKED,
                       {.busyLevel = hunt_LowestLevel()});
    }
    self.mac = MAC_OPEN;
    dmrMacRx_RegisterControl(dmrRx_OnPdu);
    if (role == DMR_ROLE_PAYLOAD) dmrCall_AttachMac();
}

void dmrHunt_CloseMac(void (*closed)()) {
    self.macClosed = closed;
    if (std::exchange(self.mac, MAC_CLOSES) == MAC_CLOSES) return;
    dmrMacRx_UnregisterControl();
    dmrCall_DetachMac();
    dmrMac_Close(onMacClosed);
}

bool dmrHunt_MacIsOpen() { return self.mac != MAC_CLOSED; }

// --- The radio's IP address

void dmrHunt_ArmSiteNotice() {
    forgetNoticeFailures();
    armSiteNotice();
}

void dmrHunt_SendSiteNotice() {
    if (hunt_GetState() != HUNT_IN_SERVICE || !std::exchange(self.noticePending, false)) return;
    SiteNotice notice{.block = {.option = 1}, .reply = [](BlockResult result) {
                          osMsg_Call<onNoticeResult>(TASK_ID_CP, result);
                      }};
    std::ranges::copy(dmrTrunkCfg_DataAddress(), notice.block.ip.octets);
    hunt_SendCallMgrRecord28(notice);
}

bool dmrHunt_HasToldAddress() { return self.noticeAcknowledged; }
void dmrHunt_ClearSiteNoticeAck() { self.noticeAcknowledged = false; }
void dmrHunt_ResetSiteNotice() {
    forgetNoticeFailures();
    self.noticePending = self.noticeAcknowledged = false;
}

bool dmrHunt_OnLocationRequest(const DmrUdt& udt) {
    constexpr uint16_t POLLED = 4, POLLED_TOO = 5;  // why the report was made
    const bool isPosition =
        udt.subFormat == DMR_OWN_POSITION_ALTITUDE || udt.subFormat == DMR_OWN_POSITION_FINE;
    if (!isPosition || gps_IsSecondListMember(udt.source)) return false;
    if (udt.position.source != POLLED && udt.position.source != POLLED_TOO) return false;
    DmrPosReport report = udt.position;
    report.format = udt.subFormat == DMR_OWN_POSITION_FINE ? DMR_POS_FINE : DMR_POS_ALTITUDE;
    PositionBlock position{};
    if (!dmrPos_ReportToFix(report, &position)) return false;
    hunt_SendPosition({hunt_GetNumberingScheme(), udt.source}, position);
    return true;
}
