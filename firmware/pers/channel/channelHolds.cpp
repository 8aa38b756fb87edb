#include "pers/channel/channelHolds.h"

#include <utility>

#include "cp/channel/convChan.h"
#include "cp/channel/presentChannel.h"
#include "cp/task/powerDown.h"
#include "cp/task/radioEvents.h"
#include "gps/reports/posReport.h"
#include "gps/reports/reportTriggers.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/listMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/transmitting.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t PRIORITY_OF_API = 6;
constexpr uint32_t PRIORITY_OF_USER_INTERFACE = 7;
constexpr uint32_t CHANGE_LASTS_MS = 2000;

enum RxOverrideState : uint8_t { REQ_IDLE, REQ_SWITCHING_ON, REQ_ON, REQ_SWITCHING_OFF };
enum TalkAroundResult : uint32_t { IS_ON, IS_OFF, CANNOT_BEGIN = 6, CANNOT_END = 7 };

struct Place {
    bool scans;
    uint16_t target;
    bool operator==(const Place&) const = default;
};

constinit struct {
    bool apiWaits;
    uint8_t userInterfaceSlot = ACT_NO_SLOT;

    struct {
        bool wanted;
        bool kept;
        bool resumes;  // on the first channel
        ChannelEntry channel = ACT_NO_TARGET;
        bool useless;
        RxOverrideState state;
        uint8_t unanswered;  // only the last answer counts
    } talkAround;

    uint8_t locationProfile;
    bool reportsPositions;
    uint8_t reportRetries;  // while others talk
    Place place;
    Place newPlace;
    TimeoutHolder settling;

    ChannelEntry presetEntry;
    bool presetWaits;  // for the end of a transmission
} self{};

// --- Holds

void persApiHold_OnActive(uint8_t slot, Requester requester) {
    CurrentActivityInfo info{.channelState = CHANNEL_STATE_NONE};
    pers_FillCurrentEntry(&info);
    pers_SendNotice2c03(slot, requester, info.channel);
    if (info.channelState == CHANNEL_STATE_KNOWN) {
        chanSel_Select(info.channel, 0);
    } else {
        chanSel_Invalidate();
    }
    self.apiWaits = false;
}

void persApiHold_OnAborted(uint8_t slot, uint32_t reason, Requester requester) {
    pers_NoticeCallProgress(requester, reason, slot);
    self.apiWaits = false;
}

void persApiHold_OnFinished(uint8_t slot, Requester requester) {
    pers_NoticeProgress2Flagged(slot, requester);
    self.apiWaits = false;
}

constexpr ActivityOps apiOps = {
    .active = persApiHold_OnActive,
    .aborted = persApiHold_OnAborted,
    .leaving = [](uint8_t, Requester) { self.apiWaits = true; },
    .activeAgain = persApiHold_OnActive,
    .finished = [](uint8_t slot, Requester owner,
                   Requester) { persApiHold_OnFinished(slot, owner); },
};

void persMmiHold_OnActive(uint8_t, Requester) {
    chanSel_Invalidate();
    chanLevel_OnChannelEntered();
    callSess_ResetAlerts();
    sendJob_Refresh();
}

void tellOnChannel(bool on) {
    pers_PostRequest1c9c(OutputRequest{.function = OUTPUT_FN_RADIO_ON, .active = on});
}

// Its slot may be somebody else's by the time that the user interface lets go.
void onHoldLost(uint8_t slot) {
    if (slot != self.userInterfaceSlot) return;
    self.userInterfaceSlot = ACT_NO_SLOT;
    tellOnChannel(true);
}

constexpr ActivityOps userInterfaceOps = {
    .active = persMmiHold_OnActive,
    .aborted = [](uint8_t slot, uint32_t, Requester) { onHoldLost(slot); },
    .finished = [](uint8_t slot, Requester, Requester) { onHoldLost(slot); },
};

// --- Talk-around

enum KeptTalkAround : uint8_t { WAS_OFF, WAS_HERE, WAS_KEPT };
uint8_t& keptOn() { return osTask_PersistRecord().talksAround; }

void indicate(TalkAroundResult result, bool byUser) {
    const KeptTalkAround present = self.talkAround.kept ? WAS_KEPT : WAS_HERE;
    if (result <= IS_OFF && !powerDown_IsUnderway()) keptOn() = result == IS_ON ? present : WAS_OFF;
    pers_PostIndicationEvent(FUNCTION_TALK_AROUND, result, byUser, 1);
}

bool persRxOverride_ChannelAllows() {
    const ChannelEntry entry = pers_GetLastUserTarget();
    if (entry == ACT_NO_TARGET) return false;
    const RadioChannel channel = dbGet_ChannelOfEntry(entry);
    return paramDb_ReadField(channel_talkAround, channel) != 0 && !dbGet_IsDmrChannel(entry);
}

bool persRxOverride_CanRun() {
    return !self.talkAround.useless && !persScan_IsActive() && persRxOverride_ChannelAllows() &&
           pers_IsHeadActiveOnTarget();
}

// What the CP task refuses is asked again when the transmission has ended.
void persRxOverride_OnSwitched(bool refused) {
    auto& talkAround = self.talkAround;
    if (--talkAround.unanswered != 0 || refused) return;
    if (talkAround.state == REQ_SWITCHING_ON) talkAround.state = REQ_ON;
    if (talkAround.state == REQ_SWITCHING_OFF) talkAround.state = REQ_IDLE;
}

void switchTo(bool on) {
    self.talkAround.state = on ? REQ_SWITCHING_ON : REQ_SWITCHING_OFF;
    self.talkAround.unanswered++;
    convChan_PostTalkAround(
        !on, [](bool refused) { osMsg_Call<persRxOverride_OnSwitched>(TASK_ID_PERS, refused); });
}

// --- Tone presets

// The channel is entered anew, with its new signal.
void usePreset() {
    if (!std::exchange(self.presetWaits, false)) return;
    pers_PostFor({3, 0}, ChannelRequest{.entry = self.presetEntry});
}

// --- Position reports

void persLoc_OnFixDelivered(bool delivered) {
    const bool comesLater = posReport_HasMetOthers() && !pers_AreBothFlagsSet();
    LocationDelivery result = comesLater ? LOCREP_RETRY_AFTER_CALL : LOCREP_FAILED;
    if (delivered) result = LOCREP_DELIVERED;
    if (self.reportsPositions) locRep_PostDeliveryResult(result);
    pers_CancelPendingSelection(nullptr);
}

// Whose settings say where reports go.
ChannelEntry reportingChannel() {
    const ChannelEntry users = persScan_UsersChannel();
    return users != ENTRY_NONE ? users : radioSvc_QueryProviderValue16();
}

// Between two overs a report covers the beginning of the answer. Where the channel is never silent
// for longer, it goes out in such a pause after 40 s.
bool isAnswerDue(uint32_t triggers) {
    constexpr uint32_t OF_DRIVING = LOCREP_TRIGGER_PERIODIC | LOCREP_TRIGGER_DISTANCE |
                                    LOCREP_TRIGGER_HEADING | LOCREP_TRIGGER_SPEED;
    constexpr uint8_t MOST_RETRIES = 20;
    constexpr uint64_t ANSWER_MS = 3000;
    const uint64_t spokenMs = dataMode_SpokenMs();
    const bool isPause = spokenMs != 0 && osClock_Milliseconds() - spokenMs < ANSWER_MS;
    return (triggers & ~OF_DRIVING) == 0 && isPause && self.reportRetries < MOST_RETRIES;
}

// Whoever has pressed PTT amid somebody's report mostly begins by then. Behind speech a report that
// came later would meet the answer.
bool isTalkersTurn() {
    constexpr uint64_t TURN_MS = 400;
    const bool isBehindSpeech = osClock_Milliseconds() - dataMode_SpokenMs() < TURN_MS;
    return dataMode_SinceMs() < TURN_MS && !isBehindSpeech;
}

// Others talk. The radio may be barred from the channel then; and on an analog one nobody could
// read a report that covers somebody's speech, but a carrier that never ends holds it up for a
// minute only. Nor does it wait behind a message: once that is over, others may talk.
bool letsOthersFinish(uint32_t triggers) {
    constexpr uint8_t MOST_RETRIES = 30;
    const ChannelEntry entry = reportingChannel();
    const bool doOthersTalk = dataMode_IsOn();
    const bool waits =
        doOthersTalk || isTalkersTurn() || pers_IsMessageUnderWay() || isAnswerDue(triggers);
    if (!waits || entry == ACT_NO_TARGET) {
        self.reportRetries = 0;
        return false;
    }
    const bool isBarred =
        doOthersTalk && paramDb_ReadField(channel_busyLockout, dbGet_ChannelOfEntry(entry)) !=
                            CHANNEL_BUSY_LOCKOUT_NEVER;
    const bool isPolite = !dbGet_IsDmrChannel(entry) && !(triggers & LOCREP_TRIGGER_EMERGENCY) &&
                          self.reportRetries < MOST_RETRIES;
    self.reportRetries = isPolite ? self.reportRetries + 1 : 0;
    return isBarred || isPolite;
}

// On an analog channel a report goes out in the pauses of a call; one for another channel, once the
// call no longer rings.
bool awaitsEndOfCall() {
    if (!rxCall_IsInCall() && !callFlag_IsActive()) return false;
    const ChannelEntry entry = reportingChannel();
    ChannelEntry reportTo;
    const bool staysHere =
        cp_ReadSourceValue(entry, &reportTo) && reportTo == radioSvc_QueryProviderValue16();
    return dbGet_IsDmrChannel(entry) || (!staysHere && (rxCall_IsInCall() || persScan_IsActive()));
}

void persLoc_SinkSend(const LocationReport& report, const PositionFix&) {
    if (pers_IsChannelActivityOn() || awaitsEndOfCall() || sendJob_IsInCall() ||
        letsOthersFinish(report.triggers)) {
        return locRep_PostDeliveryResult(LOCREP_RETRY_SOON);
    }
    const bool isEmergency = report.triggers & LOCREP_TRIGGER_EMERGENCY;
    posReport_Request(persLoc_OnFixDelivered, isEmergency ? REPORT_OF_ALARM : REPORT_ON_REQUEST,
                      gps_UsesLongFrames(), {}, persScan_UsersChannel());
}
constexpr LocationSink sink = {.send = persLoc_SinkSend};

void startReports(uint16_t profile) {
    LocationProfile reports{};
    if (!locRep_ReadProfile(&reports, self.locationProfile, gps_IsOptionSettingOn(), true)) return;
    // On analog channels the emergency call sends its own position.
    if (!dbGet_IsDmrProfile(profile)) reports.emergencyEnable = false;
    locRep_DetachSink();
    if (!locRep_ApplyProfile(&reports) || !locRep_AttachSink(sink)) sysErr_Record(119, profile);
    self.reportsPositions = true;
}

void endReports() {
    locRep_DetachSink();
    if (!locRep_ApplyProfile(nullptr)) sysErr_Record(127);
    self.locationProfile = 0;
    self.reportsPositions = false;
}

void persLoc_OnDebounceTimer(TimeoutHolder*) {
    self.place = self.newPlace;
    radioSvc_BroadcastEvent(RADIO_EVENT_NEW_CHANNEL);
}

}  // namespace

void persApiHold_OnStart(const ApiChannelHold& request) {
    if (self.apiWaits) return;
    const Requester requester = pers_RequesterOf(request);
    uint8_t slot;
    const SubmitResult result = pers_SubmitChannelActivity(
        {.priority = PRIORITY_OF_API, .requester = requester, .ops = &apiOps}, request.entry,
        &slot);
    if (result == SUBMIT_AT_HEAD) {
        pers_ApplyUserChannel(request.entry, request.entry, request.entry != ACT_NO_TARGET);
        pers_NoticeProgress3(requester, slot);
    } else if (result == SUBMIT_QUEUED) {
        pers_NoticeProgress4Flagged(requester, slot);
        self.apiWaits = true;
    } else {
        pers_NoticeCallProgress(requester, ACT_FAILED_BUSY, slot);
    }
}

void persApiHold_OnEnd(const ApiChannelRelease& request) {
    if (request.slot >= ACT_SLOTS) return;
    const auto slot = static_cast<uint8_t>(request.slot);
    if (actList_At(slot).ops != &apiOps) return;
    pers_EndChannelActivity(slot, pers_RequesterOf(request),
                            {[](uint8_t ended, Requester requester, uintptr_t) {
                                persApiHold_OnFinished(ended, requester);
                            }});
}

void persMmiHold_OnRequest(bool on, Requester requester) {
    if (!on) {
        const uint8_t slot = std::exchange(self.userInterfaceSlot, ACT_NO_SLOT);
        if (pers_EndChannelActivity(slot, requester)) tellOnChannel(true);
    } else if (self.userInterfaceSlot == ACT_NO_SLOT) {
        const BackgroundActivity hold = {.priority = PRIORITY_OF_USER_INTERFACE,
                                         .requester = requester,
                                         .mandatory = true,
                                         .ops = &userInterfaceOps};
        const SubmitResult result =
            pers_SubmitChannelActivity(hold, ACT_NO_TARGET, &self.userInterfaceSlot);
        if (result != SUBMIT_REFUSED) tellOnChannel(false);
    }
}

void persRxOverride_Reset() { self.talkAround = {}; }
void persRxOverride_AfterStart(bool goesOn) {
    const uint8_t before = std::exchange(keptOn(), WAS_OFF);
    if (before == WAS_OFF || !goesOn) return;
    persRxOverride_Resume();
    self.talkAround.resumes = before == WAS_HERE;
}
void persRxOverride_Resume() { self.talkAround = {.wanted = true, .kept = true, .resumes = true}; }

void persRxOverride_Start(uint32_t requestKind, ChannelEntry channel) {
    auto& talkAround = self.talkAround;
    if (talkAround.wanted) return;
    talkAround.wanted = talkAround.kept = requestKind == TALK_AROUND_KEPT;
    talkAround.channel = channel;
    if (!persRxOverride_CanRun()) return indicate(CANNOT_BEGIN, true);
    talkAround.wanted = !pers_IsChannelActivityOn();
    if (!talkAround.wanted) return indicate(CANNOT_BEGIN, true);
    indicate(IS_ON, true);
    // A message that awaits its answer mostly has the user's own channel.
    CurrentActivityInfo current;
    const bool isHere = pers_FillCurrentEntry(&current) && current.channel == channel;
    if (isHere || !pers_IsBackgroundChannelInUse()) switchTo(true);
}

void persRxOverride_Stop(ChannelEntry channel) {
    auto& talkAround = self.talkAround;
    if (channel == ACT_NO_TARGET) sysErr_Record(236);
    if (!talkAround.wanted || (channel != talkAround.channel && !talkAround.kept)) return;
    if (pers_IsChannelActivityOn()) return indicate(CANNOT_END, true);
    if (persRxOverride_CanRun()) {
        indicate(IS_OFF, true);
        switchTo(false);
    }
    talkAround.wanted = false;
    keptOn() = WAS_OFF;  // also amid a scan, which tells nothing
    talkAround.channel = ACT_NO_TARGET;
}

bool persRxOverride_IsOnFor(ChannelEntry channel) {
    const RxOverrideState state = self.talkAround.state;
    return channel != ACT_NO_TARGET && channel == self.talkAround.channel &&
           (state == REQ_ON || state == REQ_SWITCHING_ON);
}

void persRxOverride_OnBlockChange(TalkAroundBlock block) {
    auto& talkAround = self.talkAround;
    talkAround.useless = block == TALK_AROUND_USELESS;
    if (!talkAround.wanted) return;
    talkAround.state = REQ_IDLE;
    talkAround.wanted = talkAround.kept;
    const bool goesOn =
        talkAround.kept && block == TALK_AROUND_POSSIBLE && persRxOverride_ChannelAllows();
    if (goesOn) {
        talkAround.channel = pers_GetLastUserTarget();
        switchTo(true);
    }
    if (std::exchange(talkAround.resumes, false)) talkAround.kept = false;
    indicate(goesOn ? IS_ON : IS_OFF, false);
}

void persRxOverride_Reapply() {
    auto& talkAround = self.talkAround;
    if (!persRxOverride_CanRun()) {
        talkAround.state = REQ_IDLE;
        return;
    }
    switchTo(talkAround.wanted);
    if (talkAround.kept) indicate(talkAround.wanted ? IS_ON : IS_OFF, false);
}

void persRxOverride_Resend() {
    const RxOverrideState state = self.talkAround.state;
    if (state == REQ_SWITCHING_ON || state == REQ_SWITCHING_OFF)
        switchTo(state == REQ_SWITCHING_ON);
    usePreset();
}

void persLoc_ApplyChannelProfile(uint16_t profile, uint8_t mode) {
    if (mode > LOCATION_BY_PROFILE) {
        self.locationProfile = 0;
        self.reportsPositions = false;
        return;
    }
    const uint8_t wanted = dbGet_LocationParameter(profile);
    if (std::exchange(self.locationProfile, wanted) == wanted) return;
    if (mode == LOCATION_BY_PROFILE) {
        startReports(profile);
    } else {
        endReports();
    }
    radioSvc_BroadcastEvent(RADIO_EVENT_IN_SERVICE);
}

void persLoc_NoteChange(bool scans, uint16_t target) {
    if (!self.settling.callback) baseLib_TimeoutInit(&self.settling, persLoc_OnDebounceTimer);
    self.newPlace = {scans, target};
    if (self.newPlace == self.place) return baseLib_TimeoutCancel(&self.settling);
    baseLib_TimeoutArm(&self.settling, CHANGE_LASTS_MS);
}

void persRelay_OnRequest1ced(const PresetRequest& request) {
    if (!dbGet_TakesTonePreset(request.entry)) return;
    self.presetEntry = request.entry;
    osMsg_Send(TASK_ID_CP, SubAudiblePreset{.preset = request.preset, .entry = request.entry});
}

void persRelay_OnEvent0c30() {
    self.presetWaits = true;
    if (!pers_IsChannelActivityOn()) usePreset();
    pers_Post(TonePresetNotice{.stage = TONE_PRESET_APPLIED});
}

void persRelay_OnRequest2815(const PresetQuery& query) {
    osMsg_Send(TASK_ID_CP, SubAudibleCodesQuery{.senderUnit = query.senderUnit,
                                                .senderHost = query.senderHost,
                                                .channel = query.channel});
}

void persRelay_OnEvent0c32(const SubAudibleCodes& codes) {
    pers_PostFor({codes.senderUnit, codes.senderHost},
                 ChannelTonesNotice{.overridden = codes.overridden != 0,
                                    .entry = codes.channel,
                                    .transmitKind = codes.txType,
                                    .transmitTone = codes.txCode,
                                    .receiveKind = codes.rxType,
                                    .receiveTone = codes.rxCode});
}
