#include "pers/core/relay.h"

#include <cstring>
#include <iterator>

#include "cp/audio/alertTones.h"
#include "cp/task/cpMessages.h"
#include "gps/receiver/gpsLink.h"
#include "gps/reports/remoteUnits.h"
#include "hal/power/ioHi.h"
#include "pers/channel/posDial.h"
#include "pers/core/inventory.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/core/relayNotices.h"
#include "pers/directory/dirEdit.h"
#include "pers/directory/dirReq.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/positionMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lines/alertPattern.h"
#include "pers/lines/lineService.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/listSel.h"
#include "pers/lists/listSvc.h"
#include "pers/records/inbox.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/osHeap.h"
#include "service/sercmd/serCmd.h"
#include "service/testmode/console.h"
#include "trunking/calls/userRequests.h"
#include "trunking/groups/groupLists.h"

namespace {

enum Block : uint16_t { BLOCK_REQUESTS = 0x1C00, BLOCK_TIMERS = 0x2000, BLOCK_NOTICES = 0x2C00 };
constexpr uint16_t blockOf(uint16_t id) { return id & 0xFC00; }

// How the radio came up; settled by the first mode notification.
enum AvailState : uint32_t {
    AVAIL_STARTING,
    AVAIL_CONVENTIONAL,
    AVAIL_TRUNKED,
    AVAIL_RESTRICTED,
    AVAIL_MINIMAL,
    AVAIL_OTHER,
};

constinit struct { AvailState state; } self{};

// --- A copy for the user interface

constexpr uint8_t FIRST_CONTROL_HEAD = 7;
constexpr uint8_t LAST_CONTROL_HEAD = 11;
constexpr uint8_t CLIENT_UI = 4;

void copyToUserInterface(const TaskMessageBody& body) {
    if (body.length < sizeof(PersMessage)) return osMsg_Send(TASK_ID_UIMMI_ENGINE, &body);
    auto* copy = static_cast<PersMessage*>(osHeap_Alloc(body.length));
    memcpy(copy, &body, body.length);
    if (copy->senderUnit < FIRST_CONTROL_HEAD || copy->senderUnit > LAST_CONTROL_HEAD) {
        copy->senderUnit = baseLib_OwnUnitAddress();
        copy->senderHost = baseLib_HostUnitAddress();
    }
    copy->receiverUnit = baseLib_OwnUnitAddress();
    copy->receiverHost = CLIENT_UI;
    osMsg_SendHeap(TASK_ID_UIMMI_ENGINE, body.id, copy);
}

// --- What every state serves

template <class Notice>
void tellLists(const Notice& notice) {
    list_NotifyAll(notice);
}

void onMotion(const TaskEvent& event) { alarmMon_OnSensor(static_cast<MotionState>(event.value)); }

constexpr MsgRow commonMessages[] = {
    on<ListOpenRequest::ID, listSvc_Open>,
    on<ListReadRequest::ID, listSvc_OnFetch>,
    on<ListCloseRequest::ID, listSvc_OnClose>,
    on<ListSelectRequest::ID, listSvc_OnActivate>,
    on<ListCommandRequest::ID, listSvc_OnOperate>,
    on<AlertSettings::ID, avail_On1c6e>,
    on<InventoryQuery::ID, avail_OnInventoryQuery>,
    on<SelectionStep::ID, recQueue_OnNavigateRequest>,
    on<CallLogDelete::ID, recQueue_OnDeleteRequest>,
    on<CallLogQuery::ID, recQueue_OnShowRequest>,
    on<AlertRequest::ID, alertQ_HandleRequest>,
    on<AlertCommand::ID, alertQ_Command>,
    on<AlertSuppress::ID, alertQ_SetSuppress>,
    on<PositionRequest::ID, gps_RemoteUnitRequest>,
    on<DirectoryCallRequest::ID, dirReq_OnCall>,
    on<DirectoryTextRequest::ID, dirReq_OnSendText>,
    on<DirectoryStatusRequest::ID, dirReq_OnBindingText>,
    on<DirectoryStoreRequest::ID, dirEdit_OnStore>,
    on<TextRequest::ID, avail_OnSendRequest>,
    on<PeerSearchNotice::ID, tellLists<PeerSearchNotice>>,
    on<PairedDevicesNotice::ID, tellLists<PairedDevicesNotice>>,
    on<NOTICE_LISTS_46, list_NotifyAll>,
    on<UserDirectoryNotice::ID, tellLists<UserDirectoryNotice>>,
    on<TrackedUnitsNotice::ID, tellLists<TrackedUnitsNotice>>,
    on<HeardUnitsNotice::ID, tellLists<HeardUnitsNotice>>,
    on<NOTICE_LISTS_5A, list_NotifyAll>,
    on<NOTICE_LISTS_5B, list_NotifyAll>,
    on<NOTICE_MOTION, onMotion>,
};
void onCommon(const TaskMessageBody& body) { osMsg_Dispatch<commonMessages>(body); }

// --- The states

void onModeNotice(const ModeNotice& notice) {
    constexpr AvailState states[] = {
        AVAIL_CONVENTIONAL, AVAIL_TRUNKED, AVAIL_TRUNKED,
        AVAIL_MINIMAL,      AVAIL_OTHER,   AVAIL_RESTRICTED,
    };
    if (notice.mode >= std::size(states)) return;
    const AvailState wanted = states[notice.mode];
    const bool calibrationFailed = wanted == AVAIL_MINIMAL && self.state <= AVAIL_TRUNKED;
    if (self.state == AVAIL_STARTING || calibrationFailed) self.state = wanted;
}

void onEntryQuery(const DirectoryEntryQuery& query) {
    if (query.subject == DIR_QUERY_DETAILS) return dirReq_SendProgrammedDetails(query);
    sysErr_Record(255, query.subject);
}

void onSelectionRequest(const SelectionRequest& request) {
    const uint16_t zone = listSel_SelectedEntry();
    if (request.subject == SELECT_BY_NUMBER) posDial_OnTrunkRequest(request, zone);
    if (request.subject == SELECT_BY_KNOB) posDial_OnAddressRequest(request, zone);
}

void onPresetRequest(const PresetRequest& request) {
    constexpr uint32_t WHICH_TONES = 1;
    if (request.subject == WHICH_TONES) listProv_SendOwnPair(request);
}

void onChannelChosen(const ChannelChosen& notice) {
    listSel_OnChannelNotice(notice);
    posMemory_NoteTable07(notice.entry);
}

void onCallLevel(const CallLevelNotice& notice) {
    listSel_SetUnitWords(notice);
    list_NotifyAll(notice);
}

void onScanBegins(const ScanBegins& notice) {
    listSel_OnGroupNotice(notice);
    posMemory_NoteTable10(notice.list);
    list_NotifyAll(notice);
}

constexpr MsgRow conventionalRequests[] = {
    on<DirectoryEntryQuery::ID, onEntryQuery>,
    on<SelectionRequest::ID, onSelectionRequest>,
    on<PresetRequest::ID, onPresetRequest>,
};
constexpr MsgRow conventionalNotices[] = {
    on<ChannelChosen::ID, onChannelChosen>,
    on<CallLevelNotice::ID, onCallLevel>,
    on<ScanBegins::ID, onScanBegins>,
    on<ScanEnds::ID, listSel_ClearGroup>,
    on<ScanReset::ID, listSel_SetPendingGroupRecord>,
    on<CallModeNotice::ID, recQueue_Start>,
    on<ChannelTonesNotice::ID, listProv_StorePairRecord>,
};

void onStarting(const TaskMessageBody& body) {
    const uint16_t block = blockOf(body.id);
    if (block == BLOCK_TIMERS) ioFn_OnPersMessage(body);
    if (block == BLOCK_REQUESTS || block == BLOCK_TIMERS || block == BLOCK_NOTICES) {
        alert_OnMessage(body);
    }
    if (block == BLOCK_REQUESTS) ioFn_OnPersMessage(body);
    onCommon(body);
}

void onConventional(const TaskMessageBody& body) {
    switch (blockOf(body.id)) {
        case BLOCK_REQUESTS:
            if (!osMsg_Dispatch<conventionalRequests>(body)) onCommon(body);
            alert_OnMessage(body);
            return ioFn_OnPersMessage(body);
        case BLOCK_TIMERS:
            ioFn_OnPersMessage(body);
            alert_OnMessage(body);
            break;
        case BLOCK_NOTICES:
            ioFn_OnPersMessage(body);
            osMsg_Dispatch<conventionalNotices>(body);
            alert_OnMessage(body);
            break;
    }
    onCommon(body);
}

void onTrunked(const TaskMessageBody& body) {
    switch (blockOf(body.id)) {
        case BLOCK_REQUESTS:
            if (!trkUi_OnRequest(body)) onCommon(body);
            alert_OnMessage(body);
            return ioFn_OnPersMessage(body);
        case BLOCK_TIMERS:
            ioFn_OnPersMessage(body);
            return alert_OnMessage(body);
        case BLOCK_NOTICES:
            if (!trkUi_OnNotice(body)) onCommon(body);
            if (body.id == NOTICE_SPEAKER_ON || body.id == NOTICE_SPEAKER_OFF) {
                ioFn_OnPersMessage(body);
            }
            return alert_OnMessage(body);
    }
    onCommon(body);
}

// Updates and tools leave the emergency buttons on.
void onMinimal(const TaskMessageBody& body) {
    if (blockOf(body.id) == BLOCK_TIMERS) ioFn_OnPersMessage(body);
    onCommon(body);
}

constexpr TaskMessageHandler states[] = {
    onStarting, onConventional, onTrunked, onCommon, onMinimal, onCommon,
};

// --- Test replies, accessory, positions

void onAccessoryValue(const AccessoryValue& message) { accLink_SetValue(message.value); }
void onAccessoryConfig(const AccessoryConfig& message) {
    accLink_Configure(message.task, message.eventId, message.value);
}

constexpr MsgRow taps[] = {
    on<TestCommandReply::ID, cmdText_OnTestCommandReply>,
    on<PERS_ACCESSORY_RESEND, accLink_Resend>,
    on<AccessoryValue::ID, onAccessoryValue>,
    on<AccessoryConfig::ID, onAccessoryConfig>,
    on<PositionFixWanted::ID, gps_ReportCurrentFixTo>,
    on<PositionFrames::ID, gps_CallFixListener>,
    on<SentenceWanted::ID, gps_SetSentenceListener>,
    on<PERS_SENTENCE_FORGET, gps_ClearSentenceListener>,
};

}  // namespace

void avail_Init() {
    ioFn_Init();
    avail_InitCommon();
    listSel_Init();
    trkScan_Init();
    trkUi_ResetFlags();
    gps_InitRemoteUnits();
}

void avail_RouteTaps(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<taps>(body)) serCmd_OnPersMessage(body);
}

void avail_HandleMessage(const TaskMessageBody& body) {
    avail_RouteTaps(body);
    if (blockOf(body.id) == BLOCK_REQUESTS) copyToUserInterface(body);
    avail_OnStatusNotice(body);
    avail_CommonActions(body);
    if (body.id == ModeNotice::ID) onModeNotice(static_cast<const ModeNotice&>(body));
    states[self.state](body);
}

void avail_ForwardUiRequest(const TaskMessageBody& body) {
    const bool forSpeaker = body.id == AudioChannelAnswer::ID || body.id == AudioUnitPresent::ID;
    osMsg_Send(forSpeaker ? TASK_ID_CP : TASK_ID_PERS, &body);
}
