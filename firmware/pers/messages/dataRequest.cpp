#include "pers/messages/dataRequest.h"

#include <algorithm>
#include <utility>

#include "cp/task/cpEvents.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/persEvents.h"
#include "pers/core/serialReports.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/talk/monitorLevel.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"

namespace {

enum DataReqState : uint8_t { DATAREQ_OFF, DATAREQ_READY, DATAREQ_SENDING, DATAREQ_AWAITING_ACK };
enum Delivery : uint32_t { DELIVERY_NOT_ACKNOWLEDGED, DELIVERY_ACKNOWLEDGED, DELIVERY_REFUSED };

constinit struct {
    DataReqState state;
    DataReqOps ops;
    SdlMode mode;
    bool awaitsAck;
    bool nextAckIsOfOthers;
    uint16_t key;
    SoftTimer* timer;
} self{};

template <class... Arguments>
void tell(void (*function)(Arguments...), std::type_identity_t<Arguments>... arguments) {
    if (function) function(arguments...);
}
void tellDelivery(Delivery delivery) {
    sysman_SerialReports().progress(PROGRESS_DELIVERY, delivery, PROGRESS_NO_VALUE);
}

bool isUnderWay() { return self.state >= DATAREQ_SENDING; }

void begin(const DataReqOps& ops, SdlMode mode) {
    self.state = DATAREQ_SENDING;
    self.ops = ops;
    self.mode = mode;
}

// Gives whom to tell, once.
DataReqOps dataReq_Finish() {
    if (isUnderWay()) self.state = DATAREQ_READY;
    self.awaitsAck = false;
    if (self.timer) osTimer_Stop(self.timer);
    return std::exchange(self.ops, {});
}

void fail(DataReqResult why) { tell(dataReq_Finish().result, why); }

void acknowledge(bool ok) {
    sysman_SerialReports().updateDataPath();
    tellDelivery(ok ? DELIVERY_ACKNOWLEDGED : DELIVERY_NOT_ACKNOWLEDGED);
    tell(dataReq_Finish().acknowledged, ok);
}

uint8_t leadInOf(uint32_t ms) {
    return static_cast<uint8_t>(std::min<uint32_t>(ms / SDM_LEAD_IN_UNIT_MS, UINT8_MAX));
}

// --- As a service

struct Report {
    DataReqOps ops;
    uint8_t leadIn;
    SdlMode mode;
    size_t size;
    char block[300];
};

void dataReq_Start(void* data) {
    const Report& report = *static_cast<const Report*>(data);
    if (!dataReq_IsReady()) return tell(report.ops.refused, DATAREQ_BUSY);
    begin(report.ops, report.mode);
    if (report.size == 0) return fail(DATAREQ_NOT_SENDABLE);
    if (sdl_IsSending() || !sdl_SendBlock(report.leadIn, {report.block, report.size}, self.mode)) {
        return fail(DATAREQ_BUSY);
    }
    tell(self.ops.sent);
}

void tellNoChannel(void* data) {
    tell(static_cast<const Report*>(data)->ops.result, DATAREQ_WITHOUT_CHANNEL);
}

// A report that nobody acknowledges holds up neither calls nor a choice of the user's. On DMR it
// may wait until just that call is over.
ArbitrateAnswer arbitrate(bool, ServiceKind newcomer, void*) {
    const bool isReceived = pers_IsReceivedCall(newcomer);
    const bool isShownNow = isReceived && dbGet_IsDmrChannel(pers_CurrentServiceTarget());
    if (isReceived) osMsg_Call<dataReq_StopWaiting>(TASK_ID_PERS);
    const bool mayEnd = pers_IsMessage(pers_CurrentServiceKind());
    const bool isSpeech = newcomer == SERVICE_TALK_KEY || newcomer == SERVICE_DMR_CALL;
    const bool isUsers = pers_IsChannelChoice(newcomer) || pers_IsOwnCall(newcomer) || isSpeech;
    if (mayEnd && (isUsers || isShownNow)) return pers_ArbitrateForMessage(newcomer);
    return ARBITRATE_WAIT;
}

// The end of a call that has run on top of it isn't its own.
IndicationAnswer filter(Indication indication, void*) {
    const bool isOver = indication == INDICATION_DATA_SENT || indication == INDICATION_DATA_FAILED;
    return isOver ? INDICATION_ACCEPTED_BY_ALL : INDICATION_IGNORED;
}

constexpr ServiceHandlers reportService = {
    .start = dataReq_Start,
    .end = [](Requester, void* data, uint32_t) { tellNoChannel(data); },
    .filter = filter,
    .arbitrate = arbitrate,
    .rejected = [](Requester, void* data) { tellNoChannel(data); },
};

struct ReportType {
    DataReqType type;
    ServiceKind service;
    uint8_t flag;  // in the first byte of the payload
};
constexpr ReportType reportTypes[] = {
    {DATAREQ_PLAIN, SERVICE_TEXT, 0},
    {DATAREQ_WITH_SPEECH, SERVICE_POSITION_WITH_SPEECH, 0},
    {DATAREQ_ASKED_FOR, SERVICE_POSITION_ASKED_FOR, 0},
    {DATAREQ_EMERGENCY, SERVICE_POSITION_EMERGENCY, SDM_POSITION_IN_EMERGENCY},
    {DATAREQ_EMERGENCY_REPEATED, SERVICE_POSITION_EMERGENCY_REPEATED, SDM_POSITION_IN_EMERGENCY},
    {DATAREQ_PERIODIC, SERVICE_POSITION_PERIODIC, SDM_POSITION_PERIODIC},
};
static_assert(table_IsIndexedBy(&ReportType::type, reportTypes));

}  // namespace

bool dataReq_IsReady() { return self.state == DATAREQ_READY; }

void dataReq_Submit(const DataReqDescriptor& descriptor, const DataReqOps& ops) {
    const bool isKnown = descriptor.type < std::size(reportTypes);
    const ReportType& type = reportTypes[isKnown ? descriptor.type : DATAREQ_PLAIN];
    auto* report = osHeap_New<Report>();
    report->ops = ops;
    report->leadIn = leadInOf(descriptor.leadMs);
    report->mode = type.type == DATAREQ_WITH_SPEECH ? SDL_BY_POSITION_WITH_SPEECH : descriptor.mode;
    report->size = descriptor.block.copy(report->block, sizeof report->block);
    report->block[sizeof(DataAddress)] |= static_cast<char>(type.flag);
    pers_StartService(descriptor.channel, type.service, DATAREQ_REQUESTER, report, reportService);
}

void dataReq_SendDirect(SdlSendRecord record, const DataReqOps& ops, uint32_t leadMs) {
    if (!dataReq_IsReady()) return tell(ops.refused, DATAREQ_BUSY);
    record.leadIn = leadInOf(leadMs);
    begin(ops, record.mode);
    if (!sdl_SendRecord(record, true)) fail(DATAREQ_NOT_SENDABLE);
}

bool dataReq_SendFromSerial(bool typed, uint8_t leadIn, std::string_view bytes,
                            const DataReqOps& ops) {
    if (!dataReq_IsReady() || sdl_IsSending()) return false;
    begin(ops, SDL_BY_PORT);
    if ((typed ? sdl_SendText : sdl_SendBlock)(leadIn, bytes, SDL_BY_PORT)) return true;
    dataReq_Finish();
    return false;
}

void dataReq_StopWaiting() {
    sdl_StopWaiting();
    if (self.state == DATAREQ_AWAITING_ACK) acknowledge(false);
}

void dataReq_HurryAnswer() {
    sdl_StopWaiting();
    const uint32_t withinMs = (self.state == DATAREQ_AWAITING_ACK ? 1000 : 3000) +
                              dataLinkFe_LeadMs() + dataLinkFe_TailMs();
    if (self.awaitsAck && osTimer_Remaining(self.timer) > withinMs) {
        osTimer_Start(self.timer, withinMs);
    }
}

void dataReq_LinkUp() {
    if (self.state == DATAREQ_OFF) self.state = DATAREQ_READY;
}
void dataReq_LinkDown() {
    self.state = DATAREQ_OFF;
    fail(DATAREQ_FAILED);
}

void dataReq_StartAckTimer(uint32_t ms, uint16_t key) {
    self.awaitsAck = true;
    self.key = key;
    if (!self.timer) self.timer = osTimer_CreateEvent(PERS_DATA_ANSWER_LATE);
    osTimer_Start(self.timer, ms);
}
bool dataReq_IsAwaitingAck() { return self.awaitsAck; }

void dataReq_OnTransmitted(bool wantsAck) {
    if (self.state != DATAREQ_SENDING) return;
    if (self.mode != SDL_BY_POSITION_WITH_SPEECH) chanLevel_OnData();  // else part of an over
    if (!wantsAck) return tell(dataReq_Finish().transmitted, false);
    self.state = DATAREQ_AWAITING_ACK;
    self.nextAckIsOfOthers = false;
    tell(self.ops.transmitted, true);
}

void dataReq_OnTransmitFailed(uint32_t reasons, bool lacksAck) {
    if (self.state != DATAREQ_SENDING) return;
    if (reasons & TX_REFUSED_BY_RECEIVER) {
        if (self.mode == SDL_BY_PORT) tellDelivery(DELIVERY_REFUSED);
        return fail(DATAREQ_FORBIDDEN);
    }
    const bool comesLater = self.mode == SDL_BY_POSITION || self.mode == SDL_BY_POSITION_AT_ONCE;
    if (comesLater && reasons & TX_REFUSED_BUSY) return fail(DATAREQ_BUSY);
    if (lacksAck) return acknowledge(false);
    fail(reasons & TX_NOT_CHECKED ? DATAREQ_TIMED_OUT : DATAREQ_FAILED);
}

void dataReq_OnAckReceived() {
    if (self.state == DATAREQ_AWAITING_ACK) acknowledge(true);
}
void dataReq_OnAckTimeout() {
    if (self.awaitsAck && !osTimer_IsRunning(self.timer)) acknowledge(false);
}

void dataReq_OnMessageOfOthers(uint16_t key) { self.nextAckIsOfOthers |= key == self.key; }
void dataReq_OnAckHeard(uint16_t key) {
    if (key != self.key || std::exchange(self.nextAckIsOfOthers, false)) return;
    dataReq_OnAckReceived();
}
