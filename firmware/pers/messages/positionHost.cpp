#include "pers/messages/positionHost.h"

#include <utility>

#include "cp/channel/presentChannel.h"
#include "gps/reports/posReport.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/zoneList.h"
#include "pers/core/modes.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/outputFunctions.h"
#include "pers/messages/dataRequest.h"
#include "pers/talk/monitorLevel.h"
#include "storage/config/dbGet.h"

namespace {

constinit struct {
    OutgoingSentence sentence;  // without done: it is over
} self{};

// --- Reports

template <uint16_t Slot>
void tell(PositionResultCode code) {
    osMsg_Send(TASK_ID_PERS, PositionResult{.slot = Slot, .code = code});
}

template <uint16_t Slot>
constexpr DataReqOps opsOfSlot = {
    .sent = [] { tell<Slot>(POSITION_LEAVES); },
    .refused = [](DataReqResult) { tell<Slot>(POSITION_REFUSED); },
    .transmitted =
        [](bool answerFollows) {
            tell<Slot>(answerFollows ? POSITION_LEAVES : POSITION_DELIVERED);
        },
    .result =
        [](DataReqResult why) {
            tell<Slot>(why == DATAREQ_BUSY ? POSITION_MET_OTHERS : POSITION_FAILED);
        },
    .acknowledged = [](bool ok) { tell<Slot>(ok ? POSITION_DELIVERED : POSITION_FAILED); },
};
constexpr DataReqOps reportOps[POSITION_SLOTS] = {opsOfSlot<0>, opsOfSlot<1>, opsOfSlot<2>};

void sendReport(const OutgoingPosition& report) {
    const DataReqOps& ops = reportOps[report.slot];
    if (sysman_GetModeHandlerIndex() != PERS_MODE_NORMAL)
        return ops.refused(DATAREQ_WITHOUT_CHANNEL);
    // It would cover somebody's speech.
    const bool isAnalog = !dbGet_IsDmrChannel(report.channel);
    if (report.reportType == REPORT_PERIODIC && isAnalog && dataMode_IsOn())
        return ops.result(DATAREQ_BUSY);
    const SdlMode mode = report.goesAtOnce ? SDL_BY_POSITION_AT_ONCE : SDL_BY_POSITION;
    dataReq_Submit({report.channel, report.leadMs, report.block, mode,
                    static_cast<DataReqType>(report.reportType)},
                   ops);
}

// Ends its service. One that has been refused has none, and must not end another's; an emergency
// hears of it in any case.
void reportOver(bool delivered) {
    const ServiceKind service = pers_CurrentServiceKind();
    const bool isReport =
        service >= SERVICE_POSITION_ASKED_FOR && service <= SERVICE_POSITION_EMERGENCY_REPEATED;
    const Indication indication = delivered ? INDICATION_DATA_SENT : INDICATION_DATA_FAILED;
    if (isReport || service == SERVICE_EMERGENCY_CHANNEL) {
        pers_RaiseIndication(indication);
    } else {  // a call is shown on top of it
        pers_TellService(SERVICE_POSITION_ASKED_FOR, indication);
        pers_TellService(SERVICE_POSITION_PERIODIC, indication);
    }
}

bool selectedChannel(ChannelEntry* channel) {
    CurrentActivityInfo info;
    if (sysman_GetModeHandlerIndex() != PERS_MODE_NORMAL || !pers_FillCurrentEntry(&info))
        return false;
    *channel = info.channel;
    if (info.channelState == CHANNEL_STATE_SCANNING) {  // and stands nowhere
        *channel = persScan_UsersChannel();
        if (*channel == ENTRY_NONE) *channel = radioSvc_QueryProviderValue16();
    }
    return true;
}

// --- Sentences

void onSentenceOver(bool sent) {
    const auto done = std::exchange(self.sentence.done, nullptr);
    if (!done) return;
    if (self.sentence.channel) reportOver(sent);
    done();
}
// Its service has gone, or never ran.
void onSentenceDropped() {
    if (const auto done = std::exchange(self.sentence.done, nullptr)) done();
}
void endSentence(bool sent) { osMsg_Call<onSentenceOver>(TASK_ID_PERS, sent); }

constexpr DataReqOps sentenceOps = {
    .refused = [](DataReqResult) { endSentence(false); },
    .transmitted =
        [](bool answerFollows) {
            if (!answerFollows) endSentence(true);
        },
    .result = [](DataReqResult) { endSentence(false); },
    .acknowledged = endSentence,
};

void transmitSentence() {
    const OutgoingSentence& sentence = self.sentence;
    dataReq_SendDirect({.payload = sentence.text,
                        .address = sdm_AddressOf(sentence.address),
                        .mode = SDL_BY_RADIO,
                        .code = sdm_Code(SDM_TEXT, SDM_LONG),
                        .asks = {sentence.asksAnswer, sentence.asksAnswer}},
                       sentenceOps, sentence.leadMs);
}

constexpr ServiceHandlers sentenceService = {
    .start = [](void*) { transmitSentence(); },
    .end = [](Requester, void*, uint32_t) { osMsg_Call<onSentenceDropped>(TASK_ID_PERS); },
    .rejected = [](Requester, void*) { osMsg_Call<onSentenceDropped>(TASK_ID_PERS); },
};

void sendSentence(const OutgoingSentence& sentence) {
    self.sentence = sentence;
    if (!sentence.channel) return transmitSentence();
    pers_StartService(*sentence.channel, SERVICE_POSITION_ASKED_FOR, DATAREQ_REQUESTER, nullptr,
                      sentenceService);
}

constexpr PositionHost host = {
    .sendReport = sendReport,
    .reportOver = reportOver,
    .sendSentence = sendSentence,
    .selectedChannel = selectedChannel,
    .selectedProfile = pers_GetSelectedItem,
    .isInEmergency = pers_AreBothFlagsSet,
};

// --- Zones

// Without the switch for automatic zones, which the user can overrule, the radio obeys at once.
void onZoneSelection(const GeoSelection& selection) {
    zoneList_OnLocationReport(selection);
    if (fn20_IsEnabled() || selection.isBack) return;  // meanwhile the channel is the user's
    const GeoActionKind holdsAlready = sysman_IsNormalOperation() ? GEO_CONVENTIONAL : GEO_TRUNKED;
    const bool hasNoTarget = selection.firstValue() == ACT_NO_TARGET;
    if (selection.kind == GEO_NOTHING || hasNoTarget) return;
    // The mode that the radio has takes back a choice that still waits for the end of a call.
    osMsg_Send(TASK_ID_PERS, ChannelActionRequest{.enabled = true,
                                                  .action = zoneList_ActionOf(selection.kind),
                                                  .run = selection.kind != holdsAlready,
                                                  .values = selection.values});
}

}  // namespace

void positionHost_Init() {
    posReport_Init(host);
    geoZone_RegisterSelectionListener(onZoneSelection);
    geoZone_RegisterOutputHandler(
        [](uint32_t function, bool on) { outFn_Set(function, on, false, false); });
}
