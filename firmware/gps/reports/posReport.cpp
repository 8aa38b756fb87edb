#include "gps/reports/posReport.h"

#include <bit>
#include <optional>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/task/cpMessages.h"
#include "cp/task/radioEvents.h"
#include "gps/receiver/gpsLink.h"
#include "gps/receiver/gpsTimer.h"
#include "gps/reports/nmeaQuery.h"
#include "gps/reports/posFrame.h"
#include "pers/core/persNotices.h"
#include "pers/interface/controllerMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/links.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr int ERROR_NO_ADDRESS = 3, ERROR_UNKNOWN_SUBJECT = 4;
constexpr size_t ADDRESS_SIZE = 8;
constexpr uint32_t SCREEN_PERIOD_MS = 1000;
constexpr uint32_t PERIODS_APART_MS = 500;

using Address = BoundedList<char, ADDRESS_SIZE>;

enum SlotState : uint8_t { SLOT_FREE, SLOT_AWAITS_FIX, SLOT_HANDED_OVER, SLOT_SENDING };
struct PositionReportSlot {
    SlotState state;
    PositionCompletion done;
    void (*take)(uint16_t slot, const PositionFix& fix);
    PositionReportType reportType;
    bool isLong;
    Address address;
    ChannelEntry ofChannel;
};

enum CycleState : uint8_t { CYCLE_IDLE, CYCLE_REPORTS, CYCLE_WAITS, CYCLE_FINISHED };

enum FrameKind : uint32_t { FOR_SCREEN, SHORT_FRAME, SENTENCES, EXTENDED_FRAME = 4 };

constinit struct {
    const PositionHost* host;
    PositionReportSlot slots[POSITION_SLOTS];
    bool hasReported;
    uint64_t othersSinceMs;  // since then each report has met others; 0: the last one hasn't

    bool replyIsLong;
    Address replyAddress;
    SoftTimer* replyTimer;

    CycleState cycle;
    uint32_t cycleReports;
    SoftTimer* cycleTimer;

    bool awaitsFrame;
    bool isFirstForScreen;
    SoftTimer* screenTimer;  // null: the screen gets nothing

    std::optional<uint16_t> profile;
    bool profileReports, userReports;
} self{};

Address addressOf(std::string_view text) {
    Address address{};
    address.count = text.copy(address.items, ADDRESS_SIZE);
    return address;
}

uint32_t numberOf(const char* text) {
    uint32_t number;
    return baseLib_ParseDecimal(&number, ADDRESS_SIZE, text) ? number : 0;
}

uint32_t identityOn(ChannelEntry channel) {
    if (!dbGet_IsChannel(channel, &channel)) return 0;
    if (dbGet_IsDmrChannel(channel)) return dbGet_OwnNumber(channel);
    char text[ADDRESS_SIZE + 1];
    dbGet_PortIdentityText(channel, text);
    return numberOf(text);
}

PositionReportFrame frameOn(ChannelEntry channel, const PositionFix& fix, PositionFormat format) {
    return posReport_EncodeFrame(
        fix, format,
        {identityOn(channel), posReport_IsPeriodicActive(), self.host->isInEmergency()});
}

// --- Over the air

void complete(PositionCompletion done, bool delivered) {
    if (done) done(delivered);
    self.host->reportOver(delivered);
}

void onSlotFix(uint16_t place, const PositionFix& fix) {
    PositionReportSlot& slot = self.slots[place];
    slot.state = SLOT_HANDED_OVER;
    slot.take(place, fix);
}

void posReport_OnRefused(PositionCompletion done) {
    self.othersSinceMs = 0;
    if (done) done(false);  // it has no service that an indication could end
}

void submit(const PositionReportSlot& request) {
    for (uint16_t place = 0; place < POSITION_SLOTS; place++) {
        if (self.slots[place].state != SLOT_FREE) continue;
        self.slots[place] = request;
        return osMsg_Send(TASK_ID_PERS, PositionFixWanted{.slot = place, .deliver = onSlotFix});
    }
    osMsg_Call<posReport_OnRefused>(TASK_ID_PERS, request.done);
}

// Whoever has asked waits for the answer. Else others may finish, but a carrier may never end.
bool goesAtOnce(const PositionReportSlot& slot) {
    constexpr uint64_t LONGEST_WAIT_MS = 60'000;
    const uint64_t sinceMs = self.othersSinceMs;
    return !slot.done || (sinceMs != 0 && osClock_Milliseconds() - sinceMs >= LONGEST_WAIT_MS);
}

bool findChannel(const PositionReportSlot& slot, ChannelEntry* channel) {
    ChannelEntry from;
    if (slot.reportType >= REPORT_IN_EMERGENCY) {
        if (!self.host->selectedChannel(&from)) return false;
    } else if (!dbGet_IsChannel(slot.ofChannel, &from)) {
        from = radioSvc_QueryProviderValue16();
    }
    return dbGet_IsChannel(from, &from) && cp_ReadSourceValue(from, channel) &&
           dbGet_IsChannel(*channel, channel);
}

void posReport_BuildAndSend(uint16_t place, const PositionFix& fix) {
    const PositionReportSlot& slot = self.slots[place];
    ChannelEntry channel;
    if (!findChannel(slot, &channel)) {
        return osMsg_Send(TASK_ID_PERS, PositionResult{.slot = place, .code = POSITION_REFUSED});
    }
    char address[ADDRESS_SIZE + 1] = {};
    std::ranges::copy(slot.address, address);
    if (slot.address.empty()) posReport_GetIdentityText(address);
    if (address[0] == 0) sysErr_Record(ERROR_NO_ADDRESS);

    const PositionReportFrame frame =
        frameOn(channel, fix, slot.isLong ? POSITION_LONG : POSITION_SHORT);
    char block[ADDRESS_SIZE + sizeof frame.items];
    const char* end = std::ranges::copy(frame, std::copy_n(address, ADDRESS_SIZE, block)).out;
    self.hasReported = true;
    self.host->sendReport(
        {place, channel, posReport_GetLeadMs(), {block, end}, slot.reportType, goesAtOnce(slot)});
}

// --- By the clock

uint32_t cycleMs() { return paramDb_IsLoaded(1) ? paramDb_ReadField(gps_period) * 5000 : 0; }
bool hasCycle() { return cycleMs() != 0 && gps_IsEnabled(); }

void posCycle_OnTimer() { osMsg_SendEvent(TASK_ID_PERS, PERS_POSITION_CYCLE); }

void awaitNext(CycleState state, uint32_t ms) {
    self.cycle = state;
    if (!self.cycleTimer) self.cycleTimer = osTimer_CreateFunction(posCycle_OnTimer);
    osTimer_Start(self.cycleTimer, ms);
}

void onCycleResult(bool delivered) {
    if (self.cycle != CYCLE_REPORTS) return;
    self.cycleReports += delivered;
    self.cycle = self.cycleReports < paramDb_ReadField(gps_reports) ? CYCLE_WAITS : CYCLE_FINISHED;
    // Of two whose periods agree the later one would meet the other each time. But amid a
    // conversation more reports than one in a period would cover more answers.
    if (posReport_HasMetOthers()) awaitNext(CYCLE_WAITS, cycleMs() / 2 + baseLib_Random(cycleMs()));
}

void posCycle_Start() {
    // At the same moment they wouldn't even notice each other.
    awaitNext(CYCLE_REPORTS, cycleMs() + baseLib_Random(PERIODS_APART_MS));
    posReport_Request(onCycleResult, REPORT_PERIODIC, gps_UsesLongFrames());
}

void onRadioEvent(RadioEvent event) {
    if (event == RADIO_EVENT_NEW_CHANNEL) osMsg_Call<posReport_PeriodicTrigger>(TASK_ID_PERS);
}

// --- For port and screen

void sendFrame(const PositionFix& fix, PositionFormat format) {
    const PositionReportFrame frame = frameOn(radioSvc_QueryProviderValue16(), fix, format);
    PositionFrame notice{.size = static_cast<uint16_t>(frame.size())};
    std::ranges::copy(frame, notice.bytes);
    osMsg_Send(TASK_ID_PERS, notice);
}

void sendSentences(const PositionFix& fix) {
    PositionSentences notice{};
    auto& [length, text] = notice.sentences;
    baseLib_Snprintf(text, sizeof text, "%s%s", fix.rmcText, fix.ggaText);
    length = static_cast<uint16_t>(strlen(text));
    osMsg_Send(TASK_ID_PERS, notice);
}

void showFix(const PositionFix& fix) {
    if (!self.screenTimer) return;
    pers_Post(OwnPosition{.isFirst = std::exchange(self.isFirstForScreen, false),
                          .receiverSilent = fix.receiverSilent,
                          .fix = std::bit_cast<ShownFix>(fix.position),
                          .hasRmc = fix.hasRmc,
                          .hasGga = fix.hasGga,
                          .checksumErrors = fix.checksumErrors});
}

void onFix(uint32_t frameKind, const PositionFix& fix) {
    if (frameKind == FOR_SCREEN) return showFix(fix);
    self.awaitsFrame = false;
    if (frameKind == SENTENCES) return sendSentences(fix);
    sendFrame(fix, frameKind == SHORT_FRAME ? POSITION_SHORT : POSITION_EXTENDED);
}

void askForFix(uint32_t frameKind) {
    gps_SetFixListener(onFix);
    osMsg_Send(TASK_ID_PERS, PositionFrames{.on = true, .frameKind = frameKind});
}

void askForScreen() { askForFix(FOR_SCREEN); }

bool isReportingBlocked() {
    uint16_t profile;
    if (self.host->selectedProfile(&profile) && std::exchange(self.profile, profile) != profile) {
        const uint16_t record = dbGet_ReportTriggers(profile);
        const bool exists = record < paramDb_RecordCount(table_reportTriggers);
        const uint32_t setting =
            exists ? paramDb_ReadField(reportTriggers_userMayReport, record) : 0;
        self.profileReports = setting != 0;
        self.userReports = setting == 2;
    }
    return !self.profileReports || !self.userReports;
}

}  // namespace

void posReport_Init(const PositionHost& host) {
    self.host = &host;
    radioSvc_AddEventListener(onRadioEvent);
}
const PositionHost& posReport_Host() { return *self.host; }

void posReport_Request(PositionCompletion done, PositionReportType reportType, bool isLong,
                       std::string_view address, ChannelEntry ofChannel) {
    submit({SLOT_AWAITS_FIX, done, posReport_BuildAndSend, reportType, isLong, addressOf(address),
            ofChannel});
}

void posReport_Submit(PositionCompletion done,
                      void (*take)(uint16_t slot, const PositionFix& fix)) {
    submit({SLOT_AWAITS_FIX, done, take});
}

void posReport_OnResult(const PositionResult& result) {
    PositionReportSlot& slot = self.slots[result.slot];
    if (slot.state < SLOT_HANDED_OVER) return;
    if (result.code == POSITION_LEAVES) {
        slot.state = SLOT_SENDING;
        return;
    }
    slot.state = SLOT_FREE;
    if (result.code != POSITION_MET_OTHERS) {
        self.othersSinceMs = 0;
    } else if (self.othersSinceMs == 0) {
        self.othersSinceMs = osClock_Milliseconds();
    }
    complete(slot.done, result.code == POSITION_DELIVERED);
}

bool posReport_HasMetOthers() { return self.othersSinceMs != 0; }

bool posReport_OnRemoteRequest(std::string_view payload, uint8_t format, uint8_t type) {
    constexpr uint8_t FORMAT_TEXT = 2, TYPE_SENTENCE = 6;
    constexpr uint8_t IS_REPORT = 0x80, HAS_ADDRESS = 0x08, WANTS_LONG = 0x01;
    if (format == FORMAT_TEXT && type == TYPE_SENTENCE) {
        SentenceQuery query{};
        query.textLength = static_cast<uint16_t>(payload.copy(query.text, sizeof query.text));
        if (query.textLength == payload.size()) osMsg_Send(TASK_ID_PERS, query);
        return true;
    }
    if (payload.empty()) return false;
    if (payload[0] & IS_REPORT) {
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_POSITION_RECEIVED);
        return false;
    }
    if (payload.size() != (payload[0] & HAS_ADDRESS ? 1 + ADDRESS_SIZE : 1)) return false;
    if (!gps_IsEnabled()) return true;
    self.replyIsLong = payload[0] & WANTS_LONG;
    self.replyAddress = addressOf(payload.substr(1));
    if (const uint32_t delayMs = posReport_GetReplyDelayMs()) {
        if (!self.replyTimer) self.replyTimer = osTimer_CreateEvent(PERS_POSITION_SEND);
        osTimer_Start(self.replyTimer, delayMs);
    } else {
        osMsg_SendEvent(TASK_ID_PERS, PERS_POSITION_SEND);
    }
    return true;
}

void posReport_OnReplyDue() {
    posReport_Request(nullptr, REPORT_ON_REQUEST, self.replyIsLong,
                      {self.replyAddress.items, self.replyAddress.size()});
}

bool posReport_NoPendingType() { return !self.hasReported; }

void posReport_PeriodicStart() {
    self.cycle = CYCLE_IDLE;
    self.cycleReports = 0;
    gps_DeleteTimer(self.cycleTimer);
}

void posReport_PeriodicTrigger() {
    if (!hasCycle() || self.cycle != CYCLE_IDLE) return;
    if (paramDb_ReadField(gps_reports) == 0) {
        self.cycle = CYCLE_FINISHED;
    } else if (self.host->isInEmergency()) {  // which tells the place itself
        awaitNext(CYCLE_WAITS, cycleMs());
    } else {
        posCycle_Start();
    }
}

void posReport_PeriodicOnTimer() {
    if (self.cycle == CYCLE_WAITS) return posCycle_Start();
    // The last one is slow to leave: its successor is left out.
    if (self.cycle == CYCLE_REPORTS) osTimer_Start(self.cycleTimer, cycleMs());
}

bool posReport_IsPeriodicActive() { return self.cycle != CYCLE_IDLE; }

void posReport_OnFrameRequest(const PositionFrameRequest& request) {
    const uint32_t kind = request.frameKind;
    if (kind != SHORT_FRAME && kind != SENTENCES && kind != EXTENDED_FRAME) return;
    if (std::exchange(self.awaitsFrame, true))
        return osMsg_SendEvent(TASK_ID_PERS, NOTICE_POSITION_BUSY);
    askForFix(kind);
}

void posReport_SetContinuous(bool on) {
    if (!on) return gps_DeleteTimer(self.screenTimer);
    if (!gps_IsEnabled()) return pers_Post(PositionUpdatesState{});
    self.isFirstForScreen = true;
    osTimer_StartPeriodic(gps_Timer<askForScreen>(self.screenTimer), SCREEN_PERIOD_MS);
    askForScreen();
}

void posReport_ShowOnScreen(bool on) {
    if (on && gps_IsEnabled()) return posReport_SetContinuous(true);
    if (self.screenTimer) pers_Post(PositionUpdatesState{});
    posReport_SetContinuous(false);
}

void posReport_OnContinuousRequest(const PositionUpdates& request) {
    if (request.subject == 0) return posReport_SetContinuous(request.on != 0);
    sysErr_Record(ERROR_UNKNOWN_SUBJECT, request.subject);
}

void posReport_OnUiRequest(const PositionRequest& request) {
    const Requester asker = pers_RequesterOf(request);
    switch (request.subject) {
        case POSITION_ENABLE:
            return pers_PostFor(asker, TrackingAnswer{.result = POSITION_NOT_OFFERED});
        case POSITION_ASK_BLOCKED:
            return pers_PostFor(
                asker, TrackingAnswer{.result = POSITION_BLOCKING, .detail = isReportingBlocked()});
        case POSITION_BLOCK:
            isReportingBlocked();  // the choice holds for the profile that is in use now
            self.userReports = request.value == 0;
    }
}

void posReport_OnPortRequest(const TextsForwarded& request) {
    osMsg_Send(TASK_ID_CP, ForwardTexts{.on = request.on == 1});
}

void posReport_ForwardText(const EmbeddedText& text) {
    PortText notice{};
    static_assert(sizeof text.text < sizeof notice.text);
    std::ranges::copy(text.text, notice.text);
    osMsg_Send(TASK_ID_PERS, notice);
}

// No application of this radio exchanges positions with other units.
void posReport_OnNmeaRequest(const UnitCommand& command) {
    if (command.operation == UNITS_ENABLE) pers_Post(TrackingAnswer{.result = POSITION_DISABLED});
    if (command.operation == UNITS_OWN_SENTENCES) {
        pers_Post(PositionFrameRequest{.frameKind = SENTENCES});
    }
}

bool gps_IsOptionSettingOn() { return paramDb_ReadField(gps_answersQueries) != 0; }
bool gps_UsesLongFrames() { return paramDb_ReadField(ports_longReports) != 0; }
bool gps_IsRequestFree() { return !gps_IsSendingSentence(); }

void posReport_GetIdentityText(char (&address)[9]) {
    std::ranges::fill(address, 0);
    paramDb_ReadText(gps_identity, 0, address);
}

std::optional<ChannelEntry> posReport_GetReportChannel() {
    constexpr uint32_t CHANNEL_OF_SETTINGS = 1;
    const ChannelEntry entry(paramDb_ReadField(gps_answerChannel));
    if (paramDb_ReadField(gps_sentenceChannel) != CHANNEL_OF_SETTINGS ||
        !paramDb_HasRecord(table_channelEntry, entry)) {
        return {};
    }
    return entry;
}

uint32_t posReport_GetLeadMs() { return paramDb_ReadField(gps_leadIn) * 5; }
uint32_t posReport_GetReplyDelayMs() { return paramDb_ReadField(gps_replyDelay) * 10; }
