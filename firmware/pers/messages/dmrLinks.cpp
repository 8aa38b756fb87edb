#include "pers/messages/dmrLinks.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "cp/scan/convScan.h"
#include "cp/task/radioEvents.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txRequest.h"
#include "dmr/conventional/dmrMessages.h"
#include "gps/receiver/gpsFix.h"
#include "gps/reports/lip.h"
#include "gps/reports/locationProtocol.h"
#include "gps/reports/reportTriggers.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/modeMessages.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/dmrInbox.h"
#include "pers/talk/talkKeys.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint32_t AFTER_MONITOR_MS = 1000;

void timedTx_OnExpired(TimeoutHolder*);
void timedTx_OnOver(TimeoutHolder*);

constinit struct {
    struct {
        uint32_t ms;
        TimeoutHolder duration{.callback = timedTx_OnExpired};
        TimeoutHolder followUp{.callback = timedTx_OnOver};
    } monitor;
    struct {
        PartyRecord party;
        ChannelEntry channel;
        bool active;
        bool dials;  // from the request until its outcome
        bool accepted;
        bool releases;
    } telephone;
    struct {
        std::optional<uint8_t> key;  // of the triggers, while it is bound
        uint16_t profile;
        std::optional<DataSendBlock> pending;
        uint8_t underWay;       // questions, answers and reports; the channel takes one at a time
        uintptr_t report;       // the triggered one among them, which alone is told its end
        ChannelEntry reportTo;  // the user's own channel; ENTRY_NONE: the present one
    } location;
} self{};

// --- Remote monitor

void tellMonitor(UnitChange change) {
    pers_Post(UnitNotice{.subject = UNIT_LISTENED_TO, .value = change, .secondValue = change});
}

void pressTalkKey(bool pressed) {
    pers_PostFor({baseLib_OwnUnitAddress(), TALK_HOST_REMOTE_MONITOR},
                 TalkRequest{.released = !pressed, .source = TALK_KEY_MICROPHONE});
}

void timedTx_OnStarted(CallOutcome, CallFailure) {
    baseLib_TimeoutCancel(&self.monitor.followUp);
    baseLib_TimeoutArm(&self.monitor.duration, self.monitor.ms);
    tellMonitor(UNIT_BEGINS);
    cp_PostSetKind0Override();
    dmrConv_SetSkipCallSetup();
    linkSlot_UnblockClasses(KEY_CLASS_LOCKOUT);
    pressTalkKey(true);
}

void timedTx_OnExpired(TimeoutHolder*) {
    if (pers_CurrentServiceKind() == SERVICE_DMR_LINK_CALL) pers_AskCurrentService();
}

void timedTx_OnEnded() {
    pressTalkKey(false);
    baseLib_TimeoutCancel(&self.monitor.duration);
    cp_PostClearKind0Override();
    // The user may have pressed a key meanwhile, and would talk on.
    if (radioSvc_IsStunnedOrKilled()) linkSlot_CutOff();
    dmrConv_ClearSkipCallSetup();
    baseLib_TimeoutArm(&self.monitor.followUp, AFTER_MONITOR_MS);
}

void timedTx_OnOver(TimeoutHolder*) { tellMonitor(UNIT_ENDS); }

// --- Telephone

void tell(JobClass jobClass, uint32_t code = 0) {
    pers_PostResultNotice({.result = {jobClass, code}});
}

bool maySignal() {
    uint8_t lock;
    return !sigTx_IsBusy() && pers_TryTakeRequestLock(0, &lock);
}

bool findShortName(const char* number, uint16_t profile, std::span<char> name) {
    const uint32_t list = paramDb_ReadField(profile_shortNameList, profile);
    uint16_t first = 0, end = paramDb_RecordCount(table_shortName);
    if (!paramDb_FindValue(nullptr, shortName_list, list, &first, &end)) return false;
    for (uint16_t record = first; record < end; record++) {
        if (!listTxt_EbText(record, name) || strcmp(name.data(), number) != 0) continue;
        const auto item = static_cast<uint16_t>(paramDb_ReadField(shortName_name, record));
        return paramDb_ReadTextOrNone(listItem_name, item, name) > 0;
    }
    return false;
}

PartyRecord partyOf(std::string_view text, uint16_t profile) {
    PartyRecord party{};
    auto& [length, number] = party.longAddress;
    for (const char digit : text) {
        if (digit != ' ' && length < sizeof number - 1) number[length++] = digit;
    }
    party.address.set(number);
    char name[sizeof party.name.text];
    const bool isKnown =
        listTxt_AddressText(number, profile, name) || findShortName(number, profile, name);
    party.name.set(isKnown ? name : party.address.text);
    return party;
}

void linkCall_OnConnected(uint8_t, uintptr_t) {
    self.telephone.dials = false;
    if (!std::exchange(self.telephone.accepted, false)) return;
    CallRecord record = dmrCall_NewRecord(self.telephone.channel);
    record.lineType = CALL_LINE_PHONE;
    record.called = self.telephone.party;
    pers_PostRequest1c13Own(record);
    tell(JOB_CONNECTED);
    self.telephone.active = true;
    callFlag_Set(false);
}

void linkCall_OnFailed(uint8_t, uintptr_t, uint32_t reasons) {
    self.telephone.dials = self.telephone.accepted = false;
    if (reasons == TX_FAILED_REJECTED) return tell(JOB_CLEARED, JOB_NOT_ALLOWED);
    tell(JOB_FAILED, JOB_CALL_NOT_REACHED);
}

constexpr ChannelUserOps dialOps{
    .accepted = [](uint8_t, uintptr_t) { self.telephone.accepted = true; },
    .refused = linkCall_OnFailed,
    .ended = linkCall_OnConnected,
    .aborted = linkCall_OnFailed,
};

// Whatever has become of it, the user may try again.
template <class... Reasons>
void linkCall_OnReleaseDone(uint8_t, uintptr_t, Reasons...) {
    self.telephone.releases = false;
}
constexpr ChannelUserOps releaseOps{.refused = linkCall_OnReleaseDone,
                                    .ended = linkCall_OnReleaseDone,
                                    .aborted = linkCall_OnReleaseDone};

void sendToGateway(const SignallingItem& item, const ChannelUserOps& ops) {
    cpReq_SendBlock24(0, ops, false, item, TX_KIND_AUTOMATIC, pers_AreBothFlagsSet());
}

// --- Positions. The bytes of a request are its owner, and freed at its end.

void finish(uintptr_t bytes, LocationDelivery result) {
    self.location.underWay--;
    osHeap_Free(reinterpret_cast<void*>(bytes));
    if (bytes != self.location.report) return;
    self.location.report = 0;
    osMsg_Call<linkSlot_Replay>(TASK_ID_PERS);
    locRep_PostDeliveryResult(result);
}
// While others talk a report waits, and then says where the radio is by then. Where a scan doesn't
// stand for their call, each try takes it there for some seconds.
void locBearer_OnFailed(uint8_t, uintptr_t bytes, uint32_t reasons) {
    constexpr uint32_t busy = TX_REFUSED_FOREIGN_SIGNAL | TX_REFUSED_BUSY | TX_REFUSED_OWN_SIGNAL;
    if (!(reasons & busy)) return finish(bytes, LOCREP_FAILED);
    const bool stopsScan = persScan_IsActive() && !callFlag_IsActive();
    finish(bytes, stopsScan ? LOCREP_RETRY_LATER : LOCREP_RETRY_AFTER_CALL);
}
void locBearer_OnCompleted(uint8_t, uintptr_t bytes) { finish(bytes, LOCREP_DELIVERED); }
constexpr ChannelUserOps bearerOps{
    .refused = locBearer_OnFailed, .ended = locBearer_OnCompleted, .aborted = locBearer_OnFailed};
void locBearer_OnAnswered(uint8_t user, uintptr_t bytes) {
    osMsg_Call<convScan_OnOwnAnswer>(TASK_ID_CP);
    locBearer_OnCompleted(user, bytes);
}
constexpr ChannelUserOps answerOps{
    .refused = locBearer_OnFailed, .ended = locBearer_OnAnswered, .aborted = locBearer_OnFailed};

void locBearer_OnChannelReady(ChannelSelection selection) {
    if (selection == SELECTION_PENDING || !self.location.pending) return;
    const DataSendBlock block = *std::exchange(self.location.pending, {});
    const auto bytes = reinterpret_cast<uintptr_t>(block.bytes);
    if (selection != SELECTION_SAME || !self.location.key) {
        if (selection == SELECTION_SAME) pers_CancelPendingSelection(nullptr);  // the scan goes on
        return finish(bytes, LOCREP_FAILED);
    }
    const ChannelUserOps& ops = block.isAnswer ? answerOps : bearerOps;
    cpReq_SendBlock40(bytes, ops, false, block, TX_KIND_OWN_DATA, false);
}

// Amid a scan that stands nowhere a report goes to the user's own channel, like those of analog
// ones: the one that was heard last may not have any. An answer goes where it was asked for,
// though the scan has just come there.
ChannelEntry channelFor(const LocationPdu& pdu) {
    if (pdu.isAnswer) return persScan_CurrentChannel();
    return pdu.isSentOnce && !persScan_IsStopped() ? persScan_UsersChannel() : ENTRY_NONE;
}

// Without a server of its own a report goes to the channel's group.
void locBearer_Start(LocationPdu pdu) {
    const auto bytes = reinterpret_cast<uintptr_t>(pdu.bytes);
    self.location.underWay++;
    if (pdu.isSentOnce) self.location.report = bytes;
    if (self.location.pending) return finish(bytes, LOCREP_FAILED);
    const ChannelEntry channel = channelFor(pdu);
    const uint32_t destination = pdu.unit != 0 ? pdu.unit : profSet_FixedCall(channel);
    self.location.pending = {.dataKind = DATA_DATAGRAM_B,
                             .bytes = pdu.bytes,
                             .size = pdu.size,
                             .destination = destination,
                             .group = pdu.toGroup || destination == 0,
                             .isAnswer = pdu.isAnswer,
                             .yieldsToCalls = pdu.yieldsToCalls,
                             .isForHelp = pdu.isForHelp,
                             .isSentOnce = pdu.isSentOnce};
    if (pdu.isSentOnce) self.location.reportTo = channel;
    locBearer_OnChannelReady(pers_RequestChannelSelection(channel, locBearer_OnChannelReady));
}
void locBearer_PostSend(const LocationPdu& pdu) { osMsg_Call<locBearer_Start>(TASK_ID_PERS, pdu); }

void sendForController(uint32_t number, bool group, const uint8_t* bytes, size_t count) {
    if (self.location.pending) return;
    auto* copy = static_cast<uint8_t*>(memcpy(osHeap_Alloc(count), bytes, count));
    locBearer_Start({copy, static_cast<uint16_t>(count), number, group});
}
void tellController(const DmrRawData& data) {
    sysman_SerialReports().postProviderReport(data.octets, data.length, data.source);
}
void onReport(std::span<const uint8_t> report, uint32_t unit) {
    if (!lip_IsForHelp(report)) osMsg_Call<convScan_OnReport>(TASK_ID_CP);  // nobody answers it
    auto* copy = static_cast<uint8_t*>(osHeap_Alloc(report.size()));
    std::ranges::copy(report, copy);
    sysman_SerialReports().postProviderReport(copy, report.size(), unit);
}
bool isUnderWay() { return self.location.underWay != 0 || dmrConv_DataWaits(); }
constexpr SerialDataProvider provider{true,
                                      isUnderWay,
                                      sendForController,
                                      locProto_SendImmediateRequest,
                                      locProto_SendEnableRequest,
                                      locProto_SendParametersRequest};

}  // namespace

void timedTx_Start(ChannelEntry channel, uint32_t unit, uint8_t count) {
    uint16_t profile;
    const uint32_t ms =
        dbGet_FindProfile(channel, &profile) ? count * profSet_MonitorUnitMs(profile) : 0;
    if (ms == 0) return;
    self.monitor.ms = ms;
    dmrCall_StartService({.requester = REQUESTER_UI,
                          .serviceKind = SERVICE_DMR_LINK_CALL,
                          .channel = channel,
                          .unit = unit,
                          .quiet = true,
                          .started = timedTx_OnStarted,
                          .ended = timedTx_OnEnded});
}

// The CP task reads the number from the record: a second request must not change it.
void linkCall_Request(ChannelEntry channel, const char* number) {
    constexpr uint32_t NOT_NOW = 19;
    uint16_t profile;
    const bool isNumber = number[strspn(number, " ")] != '\0';
    if (!isNumber || self.telephone.dials || !dbGet_FindProfile(channel, &profile) ||
        !maySignal()) {
        return tell(JOB_FAILED, NOT_NOW);
    }
    // Else the gateway's call would count as speech of the one before, which PTT goes on answering.
    if (self.telephone.active) {
        callSess_StopAll();
        dmrConv_PostLeaveCall();
    }
    self.telephone.party = partyOf(number, profile);
    self.telephone.channel = channel;
    self.telephone.dials = true;
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_GATEWAY_DIGITS, channel);
    item.text = self.telephone.party.longAddress.text;
    sendToGateway(item, dialOps);
}

void linkCall_OnRequestMessage(const LinkCallRequest& request) {
    char number[sizeof request.text + 1] = {};
    memcpy(number, request.text, sizeof request.text);
    linkCall_Request(request.channel, number);
}

bool linkCall_RequestRelease() {
    if (!self.telephone.active || self.telephone.releases || !maySignal()) return false;
    self.telephone.releases = true;
    sendToGateway(callReq_Item(SIGNALLING_ITEM_GATEWAY_RELEASE, pers_CurrentServiceTarget()),
                  releaseOps);
    return true;
}
bool linkCall_IsReleasing() { return self.telephone.releases; }

void linkCall_FillName(NameRecord* party) {
    if (!self.telephone.active) return;
    *party = {self.telephone.party.name, self.telephone.party.number};
    party->shortName.set(self.telephone.party.address.text);
}

void linkCall_SetActive(PartyRecord* party) {
    const bool isOwnCall = std::exchange(self.telephone.active, true) || self.telephone.dials;
    if (!isOwnCall) self.telephone.party = {};
    *party = self.telephone.party;
}
void linkCall_ClearActive() { self.telephone.active = false; }
void linkCall_ResetFlags() { self.telephone.accepted = false; }

void locBearer_OnProfile(uint16_t profile) {
    self.location.profile = profile;
    // Without a receiver the radio reports nothing, but it asks others and hears of them.
    const uint32_t triggers =
        gps_IsEnabled() ? paramDb_ReadField(profile_locationParameter, profile) : 0;
    const auto key = static_cast<uint8_t>(triggers);
    if (std::exchange(self.location.key, key) == key) return;
    locProto_Start(key, locBearer_PostSend, true);
    dmrRx_SetDataListener(locProto_OnPdu);
    dmrConv_SetRawDataReceiver(tellController);
    locProto_SetReportHandler(onReport);
    radioSvc_BroadcastEvent(RADIO_EVENT_IN_SERVICE);
    sysman_SerialReports().postDataProvider(provider);
}

void locBearer_Stop() {
    if (!std::exchange(self.location.key, {})) return;
    locProto_Start(0, nullptr, false);
    dmrRx_SetDataListener(nullptr);
    dmrConv_SetRawDataReceiver(nullptr);
    locProto_SetReportHandler(nullptr);
    sysman_SerialReports().postDataProvider({});
}

bool locBearer_AwaitsChannel() { return self.location.pending.has_value(); }
bool locBearer_IsInWayOfSpeech() {
    const ChannelEntry channel = self.location.reportTo;
    const bool isElsewhere = channel != ENTRY_NONE && channel != persScan_TalkChannel();
    return self.location.report != 0 && isElsewhere && persScan_RoutesChannels();
}

void locBearer_OnReceiver() {
    if (self.location.key) locBearer_OnProfile(self.location.profile);
}
