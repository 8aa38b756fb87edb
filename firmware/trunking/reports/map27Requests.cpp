#include "trunking/reports/map27Requests.h"

#include <cstring>
#include <utility>

#include "cp/task/powerDown.h"
#include "gps/reports/geoZone.h"
#include "pers/channel/zoneList.h"
#include "pers/talk/volumeLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/hunting.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/homeAssign.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Services.h"
#include "trunking/reports/map27Sessions.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constinit struct {
    bool talks;  // the terminal holds the talk key
} self{};

uint16_t wordAt(TermBytes message, size_t place) {
    return message[place] << 8 | message[place + 1];
}

// --- Questions

void tellText(uint8_t which, const char* text) {
    constexpr size_t LONGEST = 31;
    if (strlen(text) > LONGEST) sysErr_Record(1462, strlen(text));
    TermMessage(0x06).add({which}).send(
        {reinterpret_cast<const uint8_t*>(text), strnlen(text, LONGEST)});
}

void tellSerialAsText() {
    char digits[11];
    baseLib_U32ToDecimalString(paramDb_Db3Value(), digits, sizeof digits);
    tellText(0, digits);
}

void tellSerialPacked() {
    char digits[10];
    const size_t count = (baseLib_DecimalDigitCount(paramDb_Db3Value()) + 1) / 2 * 2;
    baseLib_U32ToDecimalFixed(paramDb_Db3Value(), count, digits);
    TermMessage message = TermMessage(0x06).add({1});
    for (size_t i = 0; i < count; i += 2)
        message.add({(digits[i] & 0xFu) << 4 | (digits[i + 1] & 0xFu)});
    message.send();
}

// The question has no room for a line, and an empty one is no command.
void tellTestCommand() {
    constexpr uint8_t NO_SUCH_COMMAND = 1;
    TermMessage(0x07).add({0, NO_SUCH_COMMAND}).send();
}

void tellHomeAssignment() {
    bool isTrunked;
    uint16_t zone, group;
    if (!homeAssign_IsActive() || !homeAssign_GetReport(&isTrunked, &zone, &group))
        return callMgr_TermSendError(TERM_ERROR_INVALID);
    TermMessage(0x07).add({2, isTrunked}).add16(zone).add16(group).send();
}

struct Question {
    uint8_t number;
    void (*answer)();
};
constexpr Question questions[] = {
    {0x00, callMgr_TermRadioDescription},
    {0x01, callMgr_TermOwnIdentity},
    {0x02, callMgr_TermServiceFlags},
    {0x03, callMgr_TermRadioState},
    {0x04, callMgr_TermListValues},
    {0x80, tellSerialAsText},
    {0x81, tellSerialPacked},
    {0x82, [] { TermMessage(0x06).add({2}).add32(paramDb_Db3Value()).send(); }},
    {0x83, [] { tellText(3, baseLib_VersionString()); }},
    {0x84, tellTestCommand},
    {0x85, [] { tellText(4, flash_BoardName()); }},
    {0x86, callMgr_TermListPosition},
    {0x87, tellHomeAssignment},
};

void onQuestion(TermBytes message) {
    const Question* question = std::ranges::find(questions, message[1], &Question::number);
    if (question == std::end(questions)) return callMgr_TermSendError(TERM_ERROR_INVALID);
    question->answer();
}

// --- Working the radio

void onHandset(TermBytes message) {
    constexpr uint8_t TALKS = 0x01, OFF_HOOK = 0x02;
    if (!(message[1] & OFF_HOOK)) {
        callMgr_TermReleaseTalkKey();
        return txKey_AuxKeyUp();
    }
    txKey_AuxKeyDown();
    const bool hasTalked = std::exchange(self.talks, (message[1] & TALKS) != 0);
    if (self.talks) return txKey_NoticeSource1Waiting(hasTalked);
    txKey_NoticeSource1Released();
}

void onDisconnect(TermBytes) {
    callMgr_WithdrawWaitingCall();
    if (!callMgr_HasDisplayFlags(TRUNK_CALL_STEALTH)) callMgr_SetBusy(false);
}

void onHoldChannel(TermBytes message) {
    if (!tcfg_Read(huntingOptions_dialCode50) || !callMgr_HasOpSetting()) return;
    const uint16_t key = wordAt(message, 1);
    const uint16_t slot = key - hunt_ChannelOf(key);
    const bool isChannel = (slot == 0 || slot == HUNT_KEY_SLOT_1 || slot == HUNT_KEY_SLOT_2) &&
                           tcfg_HasChannelNumbered(hunt_ChannelOf(key));
    if (key != 0 && !isChannel) return callMgr_TermSendError(TERM_ERROR_INVALID);
    pers_PostAnswer(pers_OwnRequester(),
                    callMgr_RequestSetting({.kind = TRUNK_REQUEST_SETTING, .settingValue = key}));
}

// While calls are queued, speech is never refused.
void setRefusals(bool takesSpeech, bool takesData) {
    if (takesSpeech && takesData) return svcFlag_Clear(false, SERVICE_FLAG_BOTH);
    if (!takesSpeech && !takesData)
        return svcFlag_Set(false, svcMode_IsMode1() ? SERVICE_FLAG_DATA : SERVICE_FLAG_BOTH);
    if (takesSpeech) {
        if (svcFlag_Is2Set()) svcFlag_Clear(false, SERVICE_FLAG_SPEECH);
        if (!svcFlag_Is1Set()) svcFlag_Set(false, SERVICE_FLAG_DATA);
    } else {
        if (!svcFlag_Is2Set() && !svcMode_IsMode1()) svcFlag_Set(false, SERVICE_FLAG_SPEECH);
        if (svcFlag_Is1Set()) svcFlag_Clear(false, SERVICE_FLAG_DATA);
    }
}

void onServices(TermBytes message) {
    const bool queues = message[1] & TERM_QUEUES_CALLS;
    const bool takesSpeech = message[1] & TERM_TAKES_SPEECH;
    if (queues && !takesSpeech) return callMgr_TermSendError(TERM_ERROR_INVALID);
    svcMode_ClearReenter();
    if (queues != svcMode_IsMode1() && !(queues ? svcMode_TryEnter1(true) : svcMode_Leave1(true)))
        return callMgr_TermSendError(TERM_ERROR_INVALID);
    setRefusals(takesSpeech, message[1] & TERM_TAKES_DATA);
    callMgr_TermServiceFlags();
}

void onVolume(TermBytes message) {
    enum : uint8_t { SPEECH = 0x01, ALERTS = 0x02 };
    enum : uint8_t { KEEP, UP, DOWN, SET };
    constexpr int STEP = 17;
    const uint8_t how = message[2] & 3;
    const int steps = message[2] >> 4;
    if (how == KEEP || !(message[1] & (SPEECH | ALERTS)))
        return callMgr_TermSendError(TERM_ERROR_INVALID);
    if (message[1] & SPEECH) {
        const int level =
            how == SET ? steps * STEP : pers_GetSelectedUnit() + (how == UP ? STEP : -STEP);
        pers_SelectUnitAll(std::clamp(level, 0, UINT8_MAX), LEVEL_OF_USER);
    }
    if (message[1] & ALERTS) {
        const bool isLoud = how == UP || (how == SET && steps != 0);
        pers_Post(AlertCommand{.command = isLoud ? ALERTS_HIGH : ALERTS_LOW});
    }
}

void onRestart(TermBytes message) {
    if (message[1] != '^') return callMgr_TermSendError(TERM_ERROR_LENGTH);
    powerDown_RequestOnce();
}

void onSetting(TermBytes message) {
    constexpr uint8_t SESSION = 0, TRACE = 1;
    if (message[1] == TRACE) return hunt_RequestTraceFlags(message[2]);
    if (message[1] != SESSION || message[2] != 1) return callMgr_TermSendError(TERM_ERROR_INVALID);
    if (message.size() != 5) return callMgr_TermSendError(TERM_ERROR_LENGTH);
    callMgr_TermControlSession(message.subspan(3));
}

// --- A terminal that knows where the radio is

void onZoneReport(TermBytes message) {
    const auto kind = static_cast<ZoneReportKind>(message[1] >> 4 & 3);
    if (!zoneList_OnCallManagerReport(kind, wordAt(message, 1) & 0xFFF))
        callMgr_TermSendError(TERM_ERROR_LENGTH);
}

void onCandidateAnswer(TermBytes message) { geoZone_AnswerCandidate(message[1] & 1); }

// --- The table

template <TermError Error>
void refuse(TermBytes) {
    callMgr_TermSendError(Error);
}

void onSessionData(TermBytes message) { callMgr_TermWriteSession(message.subspan(1)); }

enum LengthRule : uint8_t {
    EXACTLY = 0,
    AT_LEAST = 1,
    WITH_PARTY = 2,  // longer by as many bytes as its address block says
    OR_ALONE = 4,    // its type is enough
};
struct MessageType {
    uint8_t type;
    uint8_t length;
    uint8_t rule;
    void (*handle)(TermBytes message);
};
// clang-format off
constexpr MessageType messageTypes[] = {
    {0x00, 2, EXACTLY,               onRestart},
    {0x01, 3, AT_LEAST,              onSetting},
    {0x08, 3, EXACTLY,               onZoneReport},
    {0x09, 2, AT_LEAST,              refuse<TERM_ERROR_LENGTH>},  // asks a map that this radio hasn't
    {0x0A, 2, EXACTLY,               onCandidateAnswer},
    {0x19, 4, EXACTLY,               [](TermBytes) {}},
    {0x29, 3, AT_LEAST,              onSessionData},
    {0x80, 6, WITH_PARTY,            callMgr_TermOnStatus},
    {0x81, 7, WITH_PARTY | AT_LEAST, callMgr_TermOnShortData},
    {0x82, 7, WITH_PARTY | AT_LEAST, callMgr_TermOnShortData},
    {0x83, 7, WITH_PARTY | AT_LEAST, callMgr_TermOnShortDataWithOption},
    {0x84, 6, WITH_PARTY,            callMgr_TermOnPoll},
    {0x85, 6, WITH_PARTY | AT_LEAST, callMgr_TermOnGroups},
    {0x86, 5, OR_ALONE,              onDisconnect},
    {0x87, 6, WITH_PARTY | AT_LEAST, callMgr_TermOnDivert},
    // The group lists of a signalling that it hasn't.
    {0x88, 6, WITH_PARTY | AT_LEAST, [](TermBytes) { callMgr_TermReject(TERM_REJECT_CODING); }},
    {0x90, 3, EXACTLY,               [](TermBytes all) { callMgr_TermControlSession(all.subspan(1)); }},
    {0x91, 4, AT_LEAST,              onSessionData},
    {0xA2, 3, AT_LEAST,              callMgr_TermOnAddressedCallData},
    {0xA3, 2, AT_LEAST,              callMgr_TermOnCallData},
    {0xA4, 6, WITH_PARTY,            callMgr_TermOnCall},
    {0xA5, 6, WITH_PARTY,            callMgr_TermOnEmergencyCall},
    {0xA6, 5, EXACTLY,               onDisconnect},
    {0xA7, 6, WITH_PARTY,            callMgr_TermOnUndivert},
    {0xB0, 2, EXACTLY,               onQuestion},
    {0xB2, 2, EXACTLY,               onHandset},
    {0xB3, 5, EXACTLY,               onServices},
    {0xB4, 2, EXACTLY,               refuse<TERM_ERROR_INVALID>},
    {0xB5, 3, EXACTLY,               onHoldChannel},
    {0xB6, 3, EXACTLY,               onVolume},
    {0xB7, 2, AT_LEAST,              callMgr_TermOnDial},
};
// clang-format on

bool hasItsLength(TermBytes message, const MessageType& row) {
    if (row.rule & OR_ALONE && message.size() == 1) return true;
    if (message.size() < row.length) return false;
    const size_t length =
        row.length + (row.rule & WITH_PARTY ? message[1 + TERM_ADDRESS_SIZE] & 0xF : 0);
    return row.rule & AT_LEAST ? message.size() >= length : message.size() == length;
}

void handle(TermBytes message) {
    if (message.empty()) return callMgr_TermSendError(TERM_ERROR_LENGTH);
    const MessageType* row = std::ranges::find(messageTypes, message[0], &MessageType::type);
    if (row == std::end(messageTypes)) return callMgr_TermSendError(TERM_ERROR_UNKNOWN_TYPE);
    if (!hasItsLength(message, *row)) return callMgr_TermSendError(TERM_ERROR_LENGTH);
    if (!callMgr_TermIsEnabled()) return callMgr_TermSendError(TERM_ERROR_REFUSED);
    callMgr_TermTraceReceived(message);
    row->handle(message);
}

}  // namespace

// A key that stayed down would transmit in the next call.
void callMgr_TermReleaseTalkKey() {
    if (std::exchange(self.talks, false)) txKey_NoticeSource1Released();
}

void callMgr_TermListPosition() {
    if (!callMgr_TermIsEnabled()) return;
    SelectionList list = selList_Build(false);
    const SelectionAddressRecord current = selList_GetCurrentRecord(list);
    TermMessage(0x07)
        .add({1})
        .add32(current.scheme)
        .add32(current.address)
        .add32(current.kind)
        .add16(list.count)
        .add16(list.storedCount)
        .send();
    selList_Free(list);
}

void callMgr_TermOnMessage(const Map27Received& message) {
    handle({message.bytes, message.size});
    osHeap_Free(message.bytes);
}
