#include "trunking/reports/alarmReport.h"

#include <utility>

#include "cp/task/statusInputs.h"
#include "cp/task/stunKill.h"
#include "gps/reports/locationProtocol.h"
#include "gps/reports/reportTriggers.h"
#include "pers/lines/alertOut.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "settings/dmrSystems.h"
#include "settings/trunkOptions.h"
#include "storage/config/persStore.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/dispatcherReport.h"
#include "trunking/reports/map27CallData.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr uint32_t ANSWER_AFTER_MS = 100;
constexpr uint32_t PUBLISH_EVERY_MS = 1000;
constexpr uint32_t INPUTS_APART_MS = 2000;
constexpr uint16_t INPUTS_NOT_REPORTED = 0x100;
constexpr uint8_t FORMAT_ON_INPUT_CHANGE = 1;  // of the setting reportMode
constexpr uint8_t FORMAT_LOCATION_PROTOCOL = 3;

enum ReportMode : uint32_t {
    MODE_DIRECT,
    MODE_BY_CALL,
    MODE_LONG
};  // only MPT1327 has the last two
struct StoredReportMode {
    Be32 mode;
    uint8_t prefix;
    Le16 ident;
    uint8_t spare;
};
static_assert(sizeof(StoredReportMode) == 8);

constexpr struct KindRow {
    AlarmReportKind kind;
    uint8_t code;  // on the air
    ReportClass reportClass;
} firstKinds[] = {
    {REPORT_BY_USER, 1, CLASS_OWN_WISH},       {REPORT_ON_REQUEST, 0, CLASS_ANSWER},
    {REPORT_ON_STATUS, 0, CLASS_ANSWER},       {REPORT_TRIGGERED, 4, CLASS_TRIGGERED},
    {REPORT_INPUT_CHANGED, 2, CLASS_OWN_WISH}, {REPORT_SWITCHED_ON, 5, CLASS_TRIGGERED},
    {REPORT_HISTORY, 0, CLASS_HISTORY},        {REPORT_EMERGENCY, 3, CLASS_TRIGGERED},
};
static_assert(table_IsIndexedBy(&KindRow::kind, firstKinds));

KindRow rowOf(AlarmReportKind kind) {
    constexpr uint8_t FIRST_TRIGGER_CODE = 6;
    if (kind < REPORT_FIRST_TRIGGER) return firstKinds[kind];
    return {kind, static_cast<uint8_t>(kind - REPORT_FIRST_TRIGGER + FIRST_TRIGGER_CODE),
            CLASS_TRIGGERED};
}

AlarmReportKind kindOfTriggers(uint32_t triggers) {
    constexpr uint32_t inOrderOfKinds[] = {0x4,   0x8,   0x20,  0x40,  0x80,
                                           0x100, 0x200, 0x400, 0x800, 0x2000};
    static_assert(REPORT_FIRST_TRIGGER + std::size(inOrderOfKinds) == REPORT_KINDS);
    if (triggers == LOCREP_TRIGGER_POWER_ON) return REPORT_SWITCHED_ON;
    const size_t place = std::ranges::find(inOrderOfKinds, triggers) - inOrderOfKinds;
    return place < std::size(inOrderOfKinds)
               ? static_cast<AlarmReportKind>(REPORT_FIRST_TRIGGER + place)
               : REPORT_TRIGGERED;
}

struct Recipient {
    TrunkAddress address;  // value 0: nobody
    bool isGroup;
};
Recipient recipientOf(ConfiguredAddress configured) {
    return {configured.parts.ident != 0 ? trunkAddr_Join(configured.parts) : TrunkAddress{},
            configured.isGroup};
}

struct Answer {
    TrunkAddress address;
    AlarmReportKind kind;
    bool asAlarm;
};

void onAnswerDue(TimeoutHolder*);
void publishStatus(TimeoutHolder*);
void onInputsApart(TimeoutHolder*);

constinit struct {
    bool answersShortData;  // these two: a dispatcher's questions
    bool answersInCalls;
    ReportMode mode;
    Recipient dispatcher;
    bool inEmergency;
    uint8_t stateByte;
    TimeoutHolder publishTimer{.callback = publishStatus};

    ActivityClient* userClient;
    ActivityClient* alarmClient;
    AlarmReportKind waitingKind;
    void (*tellResult)(LocationDelivery status);  // null: nobody waits for it
    PositionFix historyFix;

    Answer answer;
    TimeoutHolder answerTimer{.callback = onAnswerDue};

    ActivityClient* dataClient;
    ShortDataRequest dataReport;
    bool dataIsAnswer;

    uint8_t inputs;
    uint16_t reportedInputs;
    bool inputsHeld;
    TimeoutHolder inputTimer{.callback = onInputsApart};
} self{};

bool isMpt() { return tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT; }
bool offers(SignallingFlags flag) { return callMgr_GetStartRecord().flags & flag; }
ReportMode mode() { return isMpt() ? self.mode : MODE_DIRECT; }

// --- Where reports go

// A dispatcher on MPT1327 may have said so himself.
void alarmRpt_LoadMode() {
    StoredReportMode stored;
    persStore_ReadItem(PERS_ITEM_ALARM_REPORT, &stored, sizeof stored);
    const bool isRedirected = stored.ident != 0 && isMpt();
    self.mode = ReportMode{isRedirected ? uint32_t{stored.mode} : tcfg_Read(dataOptions_alarmMode)};
    self.dispatcher = recipientOf(
        isRedirected ? ConfiguredAddress{{TRUNK_SCHEME_MPT, stored.prefix, stored.ident}}
                     : tcfg_GetReportTarget());
    if (!posRpt_IsPositionAvailable()) self.dispatcher = {};
}

void alarmRpt_SetMode(ReportTarget target) {
    const TrunkAddressParts parts = trunkAddr_Split(target.address);
    const StoredReportMode stored{target.flag ? MODE_BY_CALL : MODE_DIRECT,
                                  static_cast<uint8_t>(parts.prefix), parts.ident};
    persStore_SaveItem(PERS_ITEM_ALARM_REPORT, &stored, sizeof stored);
    alarmRpt_LoadMode();
}

Recipient recipientFor(AlarmReportKind kind) {
    if (kind == REPORT_SWITCHED_ON) return recipientOf(tcfg_GetAlarmTarget());
    if (kind == REPORT_HISTORY) return recipientOf({tcfg_GetDefaultOneZero()});
    return self.dispatcher;
}

// Where a door is open, or the dispatcher hasn't been told of the latest change, the next start
// tells him how it is by then.
void noteReportedInputs(uint16_t inputs, bool isTold) {
    self.reportedInputs = inputs;
    osTask_PersistRecord().reportsInputs = inputs != 0 || !isTold;
}

// --- Sending, with the radio in hand. False: nothing went out.

uint16_t flagsFor(const KindRow& row, Recipient to) {
    const bool isAutomatic = row.kind != REPORT_EMERGENCY && (row.reportClass == CLASS_TRIGGERED ||
                                                              row.reportClass == CLASS_HISTORY);
    const bool isGroup =
        to.address.scheme == TRUNK_SCHEME_LONG ? to.isGroup : tcfg_IsFleetGroupAddress(to.address);
    uint16_t flags = isGroup ? TRUNK_FLAG_GROUP : 0;
    if (isAutomatic && !radioSvc_IsStunnedOrKilled()) flags |= TRUNK_FLAG_DATA_OPTION;
    if (self.inEmergency) flags |= TRUNK_FLAG_DURING_EMERGENCY;
    return flags;
}

bool alarmRpt_Send(ReportForm form, AlarmReportKind kind, Recipient to) {
    const KindRow row = rowOf(kind);
    ReportBlock block{.snapshot = posRpt_BuildSnapshot()};
    block.snapshot.reportByte = row.code;
    const bool hasBlock = form > REPORT_FORM_LONG || posRpt_GetPosition(&block.fix);
    if (form == REPORT_FORM_HISTORY) block.fix = self.historyFix;

    const uint16_t flags = flagsFor(row, to);
    if (isMpt() && !callMgr_IsOverBearer())
        return posRpt_SendAsShortData(hasBlock ? &block : nullptr, form, to.address, flags);
    return posRpt_SendAsReport(block, row.reportClass, to.address, flags,
                               callMgr_IsOverBearer() ? callCtl_GetActiveBearer() : 0);
}

bool sendByMode(AlarmReportKind kind, Recipient to, ReportForm direct, ReportForm inLongMode) {
    if (to.address.value == 0) return false;
    if (callMgr_IsOverBearer()) return alarmRpt_Send(REPORT_FORM_ALARM, kind, to);
    if (mode() == MODE_BY_CALL)
        return offers(SIGNALLING_HAS_CALL_DATA) && callMgr_CallAddressWithOption(to.address);
    if (mode() > MODE_LONG || !offers(SIGNALLING_HAS_REPORTS)) return false;
    return alarmRpt_Send(mode() == MODE_LONG ? inLongMode : direct, kind, to);
}

bool alarmRpt_SendKind(AlarmReportKind kind) {
    if (kind == REPORT_INPUT_CHANGED) noteReportedInputs(self.inputs, true);
    ReportForm form = REPORT_FORM_LONG;
    if (kind == REPORT_SWITCHED_ON) form = REPORT_FORM_NETWORK;
    if (kind == REPORT_HISTORY) form = REPORT_FORM_HISTORY;
    return sendByMode(kind, recipientFor(kind), REPORT_FORM_ALARM, form);
}

bool sendAnswer() {
    const Answer& answer = self.answer;
    return sendByMode(answer.kind, {answer.address},
                      answer.asAlarm ? REPORT_FORM_ALARM : REPORT_FORM_SHORT, REPORT_FORM_LONG);
}

void alarmRpt_SendPositionToTerminal(bool asAlarm, bool endAfter) {
    ReportBlock block{.snapshot = posRpt_BuildSnapshot()};
    const bool hasPosition = posRpt_GetPosition(&block.fix);
    uint8_t message[TRUNK_POSITION_MESSAGE_SIZE];
    const size_t size = callMgr_OpBuildMessage(hasPosition ? &block : nullptr, asAlarm,
                                               callMgr_HasDisplayFlags(TRUNK_CALL_GROUP), message);
    if (size == 0) {
        sysErr_Record(560, asAlarm);
        return;
    }
    callMgr_SendTerminalData(
        {.address = {TRUNK_SCHEME_MPT, 0}, .sizeClass = 1, .addressForm = {.count = 8}},
        {message, size}, true, endAfter);
}

// --- Waiting for the radio

bool requestTurn(TrunkPriority priority, ActivityClient* client, bool (*start)()) {
    return callMgr_RequestActivity(priority, client, start, tcfg_Read(dataOptions_alarmTries),
                                   tcfg_Read(dataOptions_alarmEvery), true);
}

TrunkPriority priorityByMode() {
    return mode() == MODE_BY_CALL ? TRUNK_PRIORITY_TERMINAL_CALL : TRUNK_PRIORITY_ALARM_REPORT;
}

LocationDelivery deliveryOf(TrunkActivityResult result) {
    if (result == TRUNK_ACTIVITY_DONE) return LOCREP_DELIVERED;
    return result == TRUNK_ACTIVITY_CANCELLED || result == TRUNK_ACTIVITY_NO_TURN
               ? LOCREP_RETRY_SOON
               : LOCREP_FAILED;
}

void onAlarmResult(TrunkActivityResult result) {
    if (const auto tell = std::exchange(self.tellResult, nullptr)) tell(deliveryOf(result));
}

bool queueReport(AlarmReportKind kind, TrunkPriority priority,
                 void (*tellResult)(LocationDelivery)) {
    if (!requestTurn(priority, self.alarmClient,
                     [] { return alarmRpt_SendKind(self.waitingKind); })) {
        tellResult(LOCREP_RETRY_SOON);
        return false;
    }
    self.waitingKind = kind;
    self.tellResult = tellResult;
    return true;
}

void onAnswerDue(TimeoutHolder*) {
    (void)callMgr_RequestActivity(priorityByMode(), self.alarmClient, sendAnswer, 0, 0, true);
}

// --- What makes the radio report by itself

void onTriggeredResult(LocationDelivery status) {
    locRep_PostDeliveryResult(status == LOCREP_RETRY_SOON ? LOCREP_RETRY_AFTER_CALL : status);
}

void alarmRpt_OnTrigger(const LocationReport& report, const PositionFix&) {
    sigRec_SetLastDisplayValue(report.reason);
    if (callMgr_IsOverBearer()) {
        if (!alarmRpt_SendKind(kindOfTriggers(report.triggers)))
            locRep_PostDeliveryResult(LOCREP_FAILED);
        return;
    }
    const bool isNewHere = report.triggers & (LOCREP_TRIGGER_POWER_ON | LOCREP_TRIGGER_SERVICE);
    queueReport(isNewHere ? REPORT_SWITCHED_ON : REPORT_TRIGGERED, TRUNK_PRIORITY_ALARM_REPORT,
                onTriggeredResult);
}

void alarmRpt_OnSourceData(const LocationHistoryRecord& record, uint64_t) {
    if (queueReport(REPORT_HISTORY, TRUNK_PRIORITY_ALARM_REPORT, locRep_PostHistoryResult))
        self.historyFix = record.fix;
}
constexpr LocationSink sink = {alarmRpt_OnTrigger, alarmRpt_OnSourceData};

void alarmRpt_OnEmergency(bool isActive) {
    const bool begins = isActive && !self.inEmergency;
    self.inEmergency = isActive;
    if (begins && callMgr_IsOverBearer()) alarmRpt_SendKind(REPORT_EMERGENCY);
}

void publishStatus(TimeoutHolder*) {
    RadioSnapshot snapshot = posRpt_BuildSnapshot();
    snapshot.reportByte = self.stateByte;
    callMgr_OpPublishStatus(snapshot);
    baseLib_TimeoutArm(&self.publishTimer, PUBLISH_EVERY_MS);
}

void startTriggers(const LocationProfile* profile) {
    locRep_DetachSink();
    if (profile && locRep_ApplyProfile(profile)) {
        if (!locRep_AttachSink(sink)) sysErr_Record(1003);
    } else if (!locRep_ApplyProfile(nullptr)) {
        sysErr_Record(1010);
    }
}

// --- Reports and answers of the location protocol

void tellDataResult(bool isAnswer, LocationDelivery status) {
    if (!isAnswer) locRep_PostDeliveryResult(status);
}

LocationDelivery queueData(const LocationPdu& pdu) {
    const Recipient to = pdu.unit != 0
                             ? Recipient{{tcfg_GetNumberingScheme(), pdu.unit}, pdu.toGroup}
                             : self.dispatcher;
    if (to.address.value == 0 || pdu.size > sizeof TrunkDataBlock::data) return LOCREP_FAILED;
    if (!requestTurn(TRUNK_PRIORITY_ALARM_REPORT, self.dataClient,
                     [] { return callMgr_RecordFromData(self.dataReport); })) {
        return LOCREP_RETRY_SOON;
    }
    self.dataIsAnswer = pdu.isAnswer;
    self.dataReport = {
        trunkAddr_Block(to.address),
        static_cast<uint16_t>(to.isGroup ? TRUNK_FLAG_GROUP : 0),
        {.dataType = TRUNK_DATA_LOCATION, .dataLength = pdu.size, .dataLastBits = 8}};
    std::copy_n(pdu.bytes, pdu.size, self.dataReport.dataBlock.data);
    return LOCREP_UNDER_WAY;
}

void sendData(const LocationPdu& pdu) {
    const LocationDelivery status = queueData(pdu);
    osHeap_Free(pdu.bytes);
    if (status != LOCREP_UNDER_WAY) tellDataResult(pdu.isAnswer, status);
}

void dataRpt_Start(uint8_t profileKey) {
    self.dataClient = callMgr_RegisterClient(
        [](TrunkActivityResult result) { tellDataResult(self.dataIsAnswer, deliveryOf(result)); },
        ACTIVITY_OF_RADIO);
    locProto_Start(profileKey, sendData, false);
}

void dataRpt_Stop() {
    callMgr_UnregisterClient(&self.dataClient);
    self.dataClient = nullptr;
    locProto_Start(0, nullptr, false);
}

// --- The input lines

void checkInputs() {
    if (!self.alarmClient || self.inputs == self.reportedInputs || self.inputsHeld) return;
    noteReportedInputs(self.inputs, false);
    self.inputsHeld = true;
    baseLib_TimeoutArm(&self.inputTimer, INPUTS_APART_MS);
    if (tcfg_Read(dmrData_reportMode) == FORMAT_ON_INPUT_CHANGE)
        alarmRpt_Request(REPORT_INPUT_CHANGED);
}

// During a call there is no turn for it.
void onInputsReported(LocationDelivery status) {
    if (status != LOCREP_RETRY_SOON) return;
    noteReportedInputs(INPUTS_NOT_REPORTED, false);
    checkInputs();
}

void onInputsApart(TimeoutHolder*) {
    self.inputsHeld = false;
    checkInputs();
}

void onInputs(uint16_t inputs) {
    self.inputs = static_cast<uint8_t>(inputs);
    checkInputs();
}
void postInputs(const StatusInputs& status) { osMsg_Call<onInputs>(TASK_ID_PERS, status.inputs); }

}  // namespace

void alarmRpt_Start() {
    alarmRpt_Stop();
    const bool hasPosition = posRpt_IsPositionAvailable();
    self.answersShortData = hasPosition && tcfg_Read(dataOptions_reportsOn);
    self.answersInCalls = hasPosition && tcfg_Read(dataOptions_positionInDataCalls);
    alarmRpt_LoadMode();
    self.alarmClient = callMgr_RegisterClient(onAlarmResult, ACTIVITY_OF_RADIO);
    self.userClient = callMgr_RegisterClient([](TrunkActivityResult) {});

    const uint8_t key = tcfg_Read(dataOptions_alarmOn);
    LocationProfile profile{.noFixOverride = true};
    const bool hasOwnAddress = recipientFor(REPORT_SWITCHED_ON).address.value != 0;
    const bool hasProfile =
        key != 0 && locRep_ReadProfile(&profile, key, hasPosition, hasOwnAddress);
    self.stateByte = profile.flag5;
    if (key != 0) emerg_SetObserver(alarmRpt_OnEmergency);
    // Any other one calls anew on this signalling, and tells of it then.
    self.inEmergency = key != 0 && emerg_WasOnlyStatus();
    const bool isByProtocol = tcfg_Read(dmrData_reportMode) == FORMAT_LOCATION_PROTOCOL;
    if (isByProtocol && !isMpt() && !callMgr_IsOverBearer()) {  // a bearer has a way of its own
        dataRpt_Start(key);
    } else {
        startTriggers(hasProfile ? &profile : nullptr);
    }

    const SignallingQueryOps* queries = callMgr_GetStartRecord().opsB;
    if (queries && queries->publishStatus) baseLib_TimeoutArm(&self.publishTimer, PUBLISH_EVERY_MS);
    posRpt_StartQueue();
    checkInputs();
}

void alarmRpt_Stop() {
    if (self.dataClient) dataRpt_Stop();
    baseLib_TimeoutCancel(&self.publishTimer);
    alarmRpt_CancelPending();
    for (ActivityClient** client : {&self.alarmClient, &self.userClient}) {
        callMgr_UnregisterClient(client);
        *client = nullptr;
    }
    emerg_SetObserver(nullptr);
}

// The signalling stays, and with it the emergency that goes on there.
void alarmRpt_OnReceiver() {
    if (!self.alarmClient) return;
    const bool inEmergency = self.inEmergency;
    alarmRpt_Start();
    self.inEmergency = inEmergency;
}

void cpTrigger_Start() {
    baseLib_TimeoutCancel(&self.inputTimer);
    self.inputs = self.reportedInputs = 0;
    self.inputsHeld = osTask_PersistRecord().reportsInputs != 0;
    if (self.inputsHeld) {  // until the lines have been read
        self.reportedInputs = INPUTS_NOT_REPORTED;
        baseLib_TimeoutArm(&self.inputTimer, INPUTS_APART_MS);
    }
    if (!cp_AddListener(postInputs)) sysErr_Record(89);
}
void cpTrigger_Stop() { cp_RemoveListener(postInputs); }

bool alarmRpt_Request(AlarmReportKind kind) {
    if (recipientFor(kind).address.value == 0) return false;
    if (callMgr_IsOverBearer()) return alarmRpt_SendKind(kind);
    if (kind == REPORT_INPUT_CHANGED) {
        return queueReport(kind, priorityByMode(), onInputsReported);
    }
    if (kind != REPORT_BY_USER) sysErr_FatalStop(kind);
    return callMgr_RequestActivity(
        TRUNK_PRIORITY_REQUESTED_REPORT, self.userClient,
        [] { return alarmRpt_SendKind(REPORT_BY_USER); }, 0, 0, true);
}

void alarmRpt_SetPending(TrunkAddress address, AlarmReportKind kind, bool asAlarm) {
    self.answer = {address, kind, asAlarm};
    baseLib_TimeoutArm(&self.answerTimer, ANSWER_AFTER_MS);
}
void alarmRpt_CancelPending() { baseLib_TimeoutCancel(&self.answerTimer); }

void alarmRpt_OnBearerResult(TrunkEvent event, uint32_t reportClass, uint32_t bearer) {
    if (!self.alarmClient || !callMgr_IsOverBearer()) return;
    if (reportClass == CLASS_TRIGGERED) {  // the next one waits for it
        if (event == TRUNK_EVENT_SETUP) return;
        return locRep_PostDeliveryResult(event == TRUNK_EVENT_DATA_SENT ? LOCREP_DELIVERED
                                                                        : LOCREP_FAILED);
    }
    // All others have waited for the radio, except for those by a function key or an input. Whoever
    // else has it by now would take this for the result of his own request.
    const TrunkPriority turn =
        reportClass == CLASS_OWN_WISH ? TRUNK_PRIORITY_POSITION : priorityByMode();
    if (callMgr_HeldPriority() == turn && bearer == callCtl_GetActiveBearer())
        callMgr_PostEvent(event);
}

// --- What a dispatcher sends

void alarmRpt_OnDispatcherMessage(const ShortDataRequest& message) {
    if (!self.answersShortData) return;
    const TrunkDataClass asked = callMgr_OpClassifyBlock(message.dataBlock);
    if (asked == TRUNK_CLASS_SETS_MODE) alarmRpt_SetMode(callMgr_OpBlockSender(message.dataBlock));
    if (asked == TRUNK_CLASS_ASKS_POSITION || asked == TRUNK_CLASS_ASKS_ALARM) {
        alarmRpt_SetPending(message.calledAddress.address, REPORT_ON_REQUEST,
                            asked == TRUNK_CLASS_ASKS_ALARM);
    }
}

bool alarmRpt_IsEnabledB() { return self.answersInCalls; }

bool alarmRpt_OnTerminalData(std::span<const uint8_t> data, uint32_t type) {
    if (!self.answersInCalls) return false;
    const TrunkDataClass asked =
        callMgr_OpClassifyPayload(data, type, callMgr_HasDisplayFlags(TRUNK_CALL_GROUP));
    if (asked >= TRUNK_CLASS_OTHER) return false;
    alertOut_StopAll();
    if (asked == TRUNK_CLASS_SETS_MODE) {
        alarmRpt_SetMode(callMgr_OpPayloadSender(data));
        return false;
    }
    if (asked != TRUNK_CLASS_NOT_FOR_THIS)
        alarmRpt_SendPositionToTerminal(asked == TRUNK_CLASS_ASKS_ALARM,
                                        callMgr_CanPassTerminalData());
    return true;
}

void alarmRpt_SendPositionInCall() { alarmRpt_SendPositionToTerminal(true, true); }

void dataRpt_OnReceived(std::span<const uint8_t> data, uint32_t sender) {
    locProto_OnPdu(data, sender);
}
