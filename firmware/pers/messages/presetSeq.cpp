#include "pers/messages/presetSeq.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/sendRequests.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/directory/dirReq.h"
#include "pers/interface/textMessages.h"
#include "pers/messages/textSend.h"
#include "pers/talk/transmitting.h"
#include "platform/osTimer.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/position.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr int ERROR_WRONG_REQUEST = 9, ERROR_TEXT_CUT = 10;
constexpr uint8_t HIGHEST_LEVEL = 98;
constexpr uint32_t MOVE_WITHIN_MS = 30'000;

enum TargetKind : uint32_t { TARGET_NONE, TARGET_CHANNEL, TARGET_SCAN_LIST, TARGET_STAYS };
// The first two are kinds of profile as well.
enum Requirement : uint32_t {
    NEEDS_NOTHING,
    NEEDS_SELECTIVE_CALL,
    NEEDS_TONE_SIGNALLING,
    NEEDS_TONES,
    NEEDS_TEXT
};
enum Step : uint8_t { STEP_AVAILABLE, STEP_MOVE, STEP_CHECK, STEP_LEVEL, STEP_SEND, STEPS };

struct PresetSequence {
    Requester requester;
    uint32_t targetKind;
    uint16_t target;
    uint32_t requirement;
    uint8_t ownLevel;
    uint16_t operation;
    uint16_t level;
    uint32_t manner;
    bool sendsText;
    bool isKeptAway;  // from its target, for now
    char address[9];
    char text[161];
};

constinit struct {
    bool running;
    uint8_t step;
    SoftTimer* moveTimer;
    PresetSequence preset;
} self{};

void goOn() { osMsg_SendEvent(TASK_ID_PERS, PERS_PRESET_NEXT); }
void abandon() { osMsg_SendEvent(TASK_ID_PERS, PERS_PRESET_END); }

SendRoute routeOf(uint32_t requirement) {
    if (requirement == NEEDS_TONES) return SEND_ROUTE_TONES;
    return requirement == NEEDS_NOTHING || requirement > NEEDS_TEXT ? SEND_ROUTE_NONE
                                                                    : SEND_ROUTE_CALL;
}

void refuse(Requester requester, uint32_t requirement, CallFailure reason = CALL_REFUSED) {
    pers_PostRequest1c17(
        requester,
        SendOutcome{.outcome = CALL_FAILED, .value = reason, .route = routeOf(requirement)});
}

void refuseText(TextRefusal reason) {
    pers_PostFor(
        self.preset.requester,
        TextResult{.noticeKind = TEXT_WAS_TO_BE_SENT, .outcome = TEXT_REFUSED, .reason = reason});
}

// --- To the target

// The activity outlives the sequence, and tells of its later fate as well.
bool awaitsMove() { return self.running && (self.step == STEP_MOVE || self.step == STEP_CHECK); }

void onKeptAway() {
    self.preset.isKeptAway = true;
    abandon();
}

// Whoever holds the channel may keep it for long, and the user wants to choose another preset.
void onMoveTimer() {
    if (awaitsMove() && !osTimer_IsRunning(self.moveTimer)) onKeptAway();
}
void awaitMove() {
    if (!self.moveTimer) {
        self.moveTimer = osTimer_CreateFunction([] { osMsg_Call<onMoveTimer>(TASK_ID_PERS); });
    }
    osTimer_Start(self.moveTimer, MOVE_WITHIN_MS);
}

template <const ActivityOps& Usual, auto Handler, class... Arguments>
void asUsual(Arguments... arguments) {
    if (Usual.*Handler) (Usual.*Handler)(arguments...);
}

template <const ActivityOps& Usual>
constexpr ActivityOps opsLike = {
    .active =
        [](uint8_t slot, Requester requester) {
            asUsual<Usual, &ActivityOps::active>(slot, requester);
            if (awaitsMove()) goOn();
        },
    .aborted =
        [](uint8_t slot, uint32_t reason, Requester requester) {
            asUsual<Usual, &ActivityOps::aborted>(slot, reason, requester);
            if (awaitsMove()) onKeptAway();
        },
    .leaving = asUsual<Usual, &ActivityOps::leaving>,
    .activeAgain = asUsual<Usual, &ActivityOps::activeAgain>,
    .finished = asUsual<Usual, &ActivityOps::finished>,
};

void onChannelAsked(SubmitResult result, uint8_t slot, Requester requester, uint32_t extra) {
    userChan_OnServiceResult(result, slot, requester, extra);
    if (result >= SUBMIT_REFUSED) return onKeptAway();
    if (slot == ACT_NO_SLOT) goOn();  // the scan takes the radio there, and no activity of its own
}

void moveToChannel() {
    const PresetSequence& preset = self.preset;
    if (!pers_IsChannelIndexValid(ChannelEntry{preset.target})) return abandon();
    awaitMove();
    pers_StartUserChannelService(
        {{.requester = preset.requester,
          .entry = ChannelEntry{preset.target},
          .announced = true,
          .mandatory = true,
          .ops = &opsLike<userChan_ops>,
          .viaScan = preset.requirement == NEEDS_NOTHING && !preset.sendsText},
         onChannelAsked});
}

// --- The steps

void checkAvailability() {
    if (!self.preset.sendsText ||
        !(pers_IsChannelActivityOn() || rxCall_IsInCall() || callFlag_IsActive())) {
        return goOn();
    }
    self.running = false;
    refuseText(TEXT_BUSY);
}

void move() {
    const PresetSequence& preset = self.preset;
    if (preset.targetKind == TARGET_CHANNEL) return moveToChannel();
    if (preset.targetKind != TARGET_SCAN_LIST) return goOn();
    if (!paramDb_HasRecord(table_scanList, preset.target)) return abandon();
    if (persScan_IsActive() && persScan_ActiveList() == preset.target) return goOn();
    awaitMove();
    persScan_RequestStart(preset.requester, preset.target, &opsLike<persScan_ops>, false,
                          onKeptAway);
}

bool fits(ChannelEntry channel) {
    const PresetSequence& preset = self.preset;
    if (!paramDb_HasRecord(table_channelEntry, channel)) return false;
    if (preset.sendsText) return !dbGet_IsDmrChannel(channel) && dbGet_AllowsTexts(channel);
    if (preset.targetKind == TARGET_SCAN_LIST) {
        return preset.requirement == NEEDS_TONES ||
               dbGet_KindOfChannel(channel) == preset.requirement;
    }
    return pers_IsChannelIndexValid(ChannelEntry{preset.target}) &&
           dbGet_ProfileOfEntry(channel) == dbGet_ProfileOfEntry(ChannelEntry{preset.target});
}

void checkChannel() {
    const PresetSequence& preset = self.preset;
    if (preset.requirement == NEEDS_NOTHING && !preset.sendsText) return abandon();
    if (preset.targetKind > TARGET_STAYS) return abandon();
    if (preset.targetKind == TARGET_CHANNEL || fits(radioSvc_QueryProviderValue16())) return goOn();
    if (preset.targetKind == TARGET_SCAN_LIST) return abandon();
    moveToChannel();
}

void applyLevel() {
    if (!self.preset.sendsText && self.preset.ownLevel <= HIGHEST_LEVEL) {
        persona_RequestLevel(radioSvc_QueryProviderValue16(), self.preset.ownLevel);
    }
    goOn();
}

void send() {
    const PresetSequence& preset = self.preset;
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    if (preset.sendsText) {
        return textMsg_Submit({.channel = channel,
                               .requester = preset.requester,
                               .text = preset.text,
                               .address = preset.address,
                               .completed = goOn});
    }
    if (preset.operation == 0) return goOn();
    const CallClient client{preset.requester, [](auto...) { goOn(); }, routeOf(preset.requirement)};
    if (pers_SendStoredRequest(client, channel, preset.operation,
                               static_cast<uint8_t>(preset.level), preset.manner)) {
        return;
    }
    refuse(preset.requester, preset.requirement);
    goOn();
}

constexpr void (*steps[STEPS])() = {checkAvailability, move, checkChannel, applyLevel, send};

// --- The preset

void readOwnTexts(uint16_t record) {
    const auto function = static_cast<uint16_t>(paramDb_ReadField(preset_function, record));
    if (paramDb_HasRecord(table_remoteFunction, function)) {
        paramDb_ReadText(remoteFunction_text, function, self.preset.text);
    }
    const auto contact = static_cast<uint16_t>(paramDb_ReadField(preset_contact, record));
    if (!paramDb_HasRecord(table_entry, contact)) return;
    const auto code = static_cast<uint16_t>(paramDb_ReadField(entry_code, contact));
    if (!paramDb_HasRecord(table_entryCode, code)) return;
    paramDb_ReadArray(entryCode_code, code,
                      std::span(self.preset.address).first(sizeof self.preset.address - 1));
}

template <size_t Size>
void replace(char (&own)[Size], std::string_view given) {
    if (given.empty()) return;
    if (given.size() >= Size) sysErr_Record(ERROR_TEXT_CUT, given.size(), Size - 1);
    baseLib_CopyPadUtf8(own, given.data(), given.size(), Size - 1);
}

void presetSeq_StartPlain(ChannelEntry, uint16_t preset, uint16_t level, uint32_t manner,
                          Requester requester) {
    presetSeq_Start({requester, preset, level, manner});
}

}  // namespace

void presetSeq_Reset() {
    self.running = false;
    dirReq_SetTargetCallHook(presetSeq_StartPlain);
}

void presetSeq_Start(const PresetStart& start) {
    if (!paramDb_HasRecord(table_preset, start.preset))
        return refuse(start.requester, NEEDS_NOTHING);
    const auto read = [&](ParamField field) {
        return static_cast<uint16_t>(paramDb_ReadField(field, start.preset));
    };
    const uint32_t requirement = read(preset_sends);
    if (self.running) return refuse(start.requester, requirement);
    self.preset = {.requester = start.requester,
                   .targetKind = read(preset_kind),
                   .target = read(preset_channel),
                   .requirement = requirement,
                   .ownLevel = static_cast<uint8_t>(read(preset_callLevel)),
                   .operation = read(preset_operation),
                   .level = start.level,
                   .manner = start.manner,
                   .sendsText = !start.text.empty() || requirement == NEEDS_TEXT};
    if (requirement == NEEDS_TEXT) readOwnTexts(start.preset);
    replace(self.preset.text, start.text);
    replace(self.preset.address, start.address);
    self.running = true;
    self.step = STEP_AVAILABLE;
    steps[self.step]();
}

void presetSeq_OnRequest(const TextSendRequest& request) {
    const bool namesPreset = request.addressKind == TEXT_TO_PRESET;
    if (request.subject != TEXT_BY_CHANNEL ||
        (!namesPreset && request.addressKind != TEXT_TO_TEXT)) {
        sysErr_Record(ERROR_WRONG_REQUEST, request.subject, request.addressKind);
        return;
    }
    const char* address = request.address.text;
    presetSeq_Start({.requester = pers_RequesterOf(request),
                     .preset = namesPreset ? request.preset : uint16_t{0},
                     .text = {request.text.text,
                              std::min<size_t>(request.text.length, sizeof request.text.text)},
                     .address = {address, strnlen(address, sizeof self.preset.address - 1)}});
}

void presetSeq_OnPlainRequest(const StoredSendRequest& request) {
    presetSeq_StartPlain(request.channel, request.place, request.level, 0,
                         pers_RequesterOf(request));
}

void presetSeq_Next() {
    if (!self.running) return;
    self.running = ++self.step < STEPS;
    if (self.running) steps[self.step]();
}

void presetSeq_Abort() {
    if (!std::exchange(self.running, false)) return;
    const PresetSequence& preset = self.preset;
    if (preset.sendsText) return refuseText(preset.isKeptAway ? TEXT_NO_CHANNEL : TEXT_NO_ADDRESS);
    if (preset.requirement == NEEDS_NOTHING) return;
    refuse(preset.requester, preset.requirement, preset.isKeptAway ? CALL_REFUSED : CALL_TO_NOBODY);
}
