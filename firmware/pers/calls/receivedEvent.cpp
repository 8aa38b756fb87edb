#include "pers/calls/receivedEvent.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/callers.h"
#include "pers/calls/requestTx.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/messages/alertSend.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

// PTT answers where a scan stands, so that it stays with whoever has called for help.
constexpr uint32_t SCAN_STAYS_MS = 60'000;

constinit struct {
    TimeoutHolder scanStays{nullptr, [](TimeoutHolder*) { persScan_LetGo(HELD_BY_ALARM); }};
} self{};

CallAddress addressOf(const uint8_t (&digits)[13], uint8_t length, uint32_t number) {
    CallAddress address{.length = std::min<uint8_t>(length, sizeof digits), .number = number};
    std::copy_n(digits, address.length, address.digits);
    return address;
}

ReceivedCallRecord recordOf(const SignallingEvent& event) {
    const ChannelEntry channel = radioSvc_EntryOf(event.channel);
    ReceivedCallRecord call{
        .channel = channel,
        .profile = event.profile,
        .zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(channel)),
        .phase = event.phase,
        .caller = addressOf(event.callerDigits, event.callerLength, event.caller),
        .called = addressOf(event.calledDigits, event.calledLength, event.called),
        .statusDigits = std::min(event.slotFormat, SLOT_DECIMAL),
        .status = {event.slotDigits[0], event.slotDigits[1]},
        .serviceWord = SERVICE_WORD_NONE,
    };
    const bool hasLevel = dbGet_DecodeCode(call.status, call.statusDigits, &call.level);
    if (event.phase == SIGNALLING_DMR) {
        call.contactList = dbGet_ContactListOfProfile(event.profile);
    } else if (event.phase != SIGNALLING_SELCALL) {
        call.caller.number = callPres_NumberOf(call.caller);
    } else if (hasLevel) {
        const auto entry = dbGet_CallLevel(dbGet_Signalling(event.profile), call.level);
        call.serviceWord = static_cast<ServiceWord>(entry.service);
    }
    return call;
}

bool isPlain(const ReceivedCallRecord& call) {
    return call.level == CALL_LEVEL_NONE || call.serviceWord == SERVICE_WORD_PLAIN;
}
bool isToOwnAddress(const SignallingEvent& event) {
    return event.eventKind == SIGNALLING_FIRST_ADDRESS ||
           event.eventKind == SIGNALLING_SECOND_ADDRESS;
}

// --- Answers

// An emergency call is answered with a plain call to this radio, or as its signalling has it.
bool answersEmergency(const SignallingEvent& event, const ReceivedCallRecord& call) {
    const bool isCall = isToOwnAddress(event) && event.callClass == SIGNALLING_TO_UNIT &&
                        event.subClass == SIGNALLING_PLAIN && isPlain(call) &&
                        emergRepeat_IsAnsweredByCall();
    const bool isAnswer =
        event.eventKind == SIGNALLING_EMERGENCY && event.subClass == SIGNALLING_ANSWER;
    if (!isCall && !isAnswer) return false;
    const bool isOurs =
        event.phase != SIGNALLING_MDC1200 || call.caller.number == dbGet_Mdc1200Unit(call.channel);
    if (isOurs) emergRepeat_End(true);
    return true;
}

std::span<const uint8_t> digitsOf(const CallAddress& address) {
    return {address.digits, address.length};
}

// Some fleets send fewer digits of the caller, or none.
bool isToItsCaller(const ReceivedCallRecord& call) {
    const auto caller = digitsOf(call.caller), called = digitsOf(call.called);
    const size_t sent = std::min(caller.size(), called.size());
    return std::ranges::equal(caller.last(sent), called.last(sent));
}

// The number may stand anywhere in the radio's own call, as its fleet has it. A letter there stands
// for another digit, such as the one before.
bool isWhomTheRadioCalls(const CallAddress& unit) {
    PartyRecord called{};
    callPres_NameCalled(callSess_Current(SESSION_LOCAL)->request.item, called);
    const std::string_view text = called.address.text;
    const auto fits = [](char sent, uint8_t code) {
        return sent >= 'A' || sent == dbGet_CodeChar(code);
    };
    return text.empty() || !std::ranges::search(text, digitsOf(unit), fits).empty();
}

// An answer is for whoever has called last. Whom the radio has called by his second number answers
// with his first one.
bool isOfOthers(const ReceivedCallRecord& call) {
    CallAddress& calledByOthers = callSess_Current(SESSION_LOCAL)->calledByOthers;
    if (!isToItsCaller(call)) {
        calledByOthers = call.called;
        return true;
    }
    const CallAddress awaited = std::exchange(calledByOthers, {});
    if (std::ranges::equal(digitsOf(awaited), digitsOf(call.called))) return true;
    return !isWhomTheRadioCalls(call.called) &&
           !paramDb_ReadField(profile_repliesToSecondAddress, call.profile);
}

// A selective call is answered with a call of the called radio to itself. Others may call each
// other meanwhile, or the same radio.
bool answersRequest(const SignallingEvent& event, const ReceivedCallRecord& call) {
    if (event.subClass != SIGNALLING_ANSWER && event.eventKind != SIGNALLING_OVERHEARD)
        return false;
    if (event.phase == SIGNALLING_MDC1200) return true;
    if (event.subClass != SIGNALLING_ANSWER && isOfOthers(call)) {
        reqTx_OnCallOfOthers();
        return false;
    }
    reqTx_OnAnswer({.isStatus = call.serviceWord == SERVICE_WORD_STATUS,
                    .channel = call.channel,
                    .level = call.level,
                    .statusDigits = call.statusDigits,
                    .status = {call.status[0], call.status[1]}});
    return true;
}

bool isAnswer(const SignallingEvent& event, const ReceivedCallRecord& call) {
    if (emergRepeat_AwaitsAnswer()) return answersEmergency(event, call);
    // The acknowledgement of an alarm, whose emergency is over.
    if (event.phase == SIGNALLING_DMR && event.eventKind == SIGNALLING_FIRST_ADDRESS) return true;
    return reqTx_IsWaitingAnswer() && answersRequest(event, call);
}

// --- What kind of call it is

struct Kind {
    ReceivedKind callKind;
    ReceivedSubKind subKind;
};

Kind resetBy(ReceivedSubKind subKind) {
    return {pers_AreBothFlagsSet() ? RECEIVED_EMERGENCY_RESET : RECEIVED_RESET, subKind};
}

bool isAction(ServiceWord word) {
    return word >= SERVICE_WORD_FIRST_ACTION && word <= SERVICE_WORD_LAST_ACTION;
}

Kind rxEvent_ClassifyByProfile(const ReceivedCallRecord& call) {
    const ParamField talks =
        call.ownAddress == 1 ? profile_talksAfterCall : profile_talksAfterSecondCall;
    const bool isCall = paramDb_ReadField(talks, call.profile) || call.phase == SIGNALLING_DMR;
    return {isCall ? RECEIVED_CALL : RECEIVED_NOTICE, CALL_TO_UNIT};
}

Kind classifyToUnit(const ReceivedCallRecord& call) {
    const ServiceWord word = call.serviceWord;
    if (isPlain(call)) return rxEvent_ClassifyByProfile(call);
    if (word == SERVICE_WORD_PRIORITY) return {RECEIVED_CALL, CALL_WITH_PRIORITY};
    if (word == SERVICE_WORD_CHECK) return {RECEIVED_CHECK};
    if (word <= SERVICE_WORD_REVIVE || isAction(word)) return {RECEIVED_SERVICE};
    if (word == SERVICE_WORD_EMERGENCY) return {RECEIVED_CALL, CALL_IN_EMERGENCY};
    if (word == SERVICE_WORD_STATUS) return {RECEIVED_CALL, CALL_TO_UNIT};
    return {};
}

Kind rxEvent_ClassifyByClass(const SignallingEvent& event, const ReceivedCallRecord& call) {
    if (event.subClass == SIGNALLING_RESET) return resetBy(RESET_BY_MARK);
    if (event.callClass == SIGNALLING_TO_UNIT) return classifyToUnit(call);
    if (call.addressing != ADDRESSED_TO_GROUP) return {};
    if (isAction(call.serviceWord)) return {RECEIVED_SERVICE};
    if (event.callClass == SIGNALLING_TO_ALL) return {RECEIVED_CALL, CALL_TO_ALL};
    const bool isEmergency = call.serviceWord == SERVICE_WORD_EMERGENCY;
    return {RECEIVED_CALL, isEmergency ? CALL_IN_EMERGENCY_TO_GROUP : CALL_TO_GROUP};
}

Kind kindOf(const SignallingEvent& event, const ReceivedCallRecord& call) {
    switch (event.eventKind) {
        case SIGNALLING_OVERHEARD:
            if (call.addressing == ADDRESSED_TO_GROUP && event.subClass == SIGNALLING_URGENT) {
                return {RECEIVED_NOTHING, CALL_IN_EMERGENCY_TO_GROUP};
            }
            // A reply or an identity is a call of a radio to itself. It may be the partner's.
            if (call.caller.length != 0 && isToItsCaller(call)) break;
            if (event.callClass == SIGNALLING_TO_NEIGHBOUR ||
                event.callClass == SIGNALLING_TO_OTHER_RESETS) {
                return {RECEIVED_RESET, RESET_BY_OTHER_CALL};
            }
            break;
        case SIGNALLING_FIRST_ADDRESS:
        case SIGNALLING_SECOND_ADDRESS:
            return rxEvent_ClassifyByClass(event, call);
        case SIGNALLING_THIRD_ADDRESS:
            return resetBy(RESET_BY_ADDRESS);
        case SIGNALLING_CALL_ALERT:
            return {RECEIVED_NOTICE, CALL_AS_ALERT};
        case SIGNALLING_EMERGENCY:
            return {RECEIVED_NOTICE, CALL_IN_EMERGENCY};
        case SIGNALLING_IDENTITY:
            return {RECEIVED_NOTICE, IDENTITY_OF_TALKER};
        case SIGNALLING_KILL:
            return {RECEIVED_NOTICE, COMMAND_TO_KILL};
        case SIGNALLING_REVIVE:
            return {RECEIVED_NOTICE, COMMAND_TO_REVIVE};
    }
    return {};
}

void classify(const SignallingEvent& event, ReceivedCallRecord& call) {
    const bool toUnit = event.callClass == SIGNALLING_TO_UNIT;
    if (toUnit) call.addressing = ADDRESSED_TO_UNIT;
    if (event.callClass == SIGNALLING_TO_GROUP || event.callClass == SIGNALLING_TO_ALL) {
        call.addressing = ADDRESSED_TO_GROUP;
    }
    if (isToOwnAddress(event)) call.ownAddress = event.eventKind;
    const Kind kind = kindOf(event, call);
    call.callKind = kind.callKind;
    call.subKind = kind.subKind;
    if (event.phase == SIGNALLING_DMR && event.subClass == SIGNALLING_URGENT) {
        call.subKind = toUnit ? CALL_IN_EMERGENCY : CALL_IN_EMERGENCY_TO_GROUP;
    }
}

}  // namespace

void rxEvent_OnCallEvent(const SignallingReceived& message) {
    const SignallingEvent& event = message.event;
    ReceivedCallRecord call = recordOf(event);
    if (event.phase == SIGNALLING_DMR) pers_ApplyChannel(call.channel);
    if (event.phase == SIGNALLING_SELCALL) dataMode_OnCall();
    if (isAnswer(event, call)) return;
    classify(event, call);
    if (call.subKind == CALL_IN_EMERGENCY || call.subKind == CALL_IN_EMERGENCY_TO_GROUP) {
        uint32_t caller = call.caller.number;
        if (event.phase != SIGNALLING_DMR) {
            for (const uint8_t digit : digitsOf(call.caller)) caller = caller * 16 + digit;
        }
        emergencyTurn_OnOthersCall(caller);
    }

    // His earlier calls are out of date. This one may be missed at once, where an alarm rings.
    if (event.callClass == SIGNALLING_TO_UNIT && call.callKind <= RECEIVED_CALL) {
        const CountedText<35> caller = callPres_AddressText(call);
        recQueue_RemoveMatching(call.caller.number, call.serviceWord, caller.text, caller.length);
    }
    const bool isMdc = event.phase == SIGNALLING_MDC1200;
    if (!isMdc) callSess_OnCallEvent(call);
    if (event.subClass == SIGNALLING_ANSWER) return;
    const uint32_t eventKind = event.eventKind;
    const bool isAlarm = isMdc && eventKind == SIGNALLING_EMERGENCY;
    if (eventKind == SIGNALLING_OVERHEARD || eventKind == SIGNALLING_IDENTITY || isAlarm) {
        callPres_FromCallEvent(call);
    }
    if (isAlarm) {
        persScan_Hold(HELD_BY_ALARM);
        baseLib_TimeoutArm(&self.scanStays, SCAN_STAYS_MS);
        chanLevel_OpenForHelp(call.profile);
        osMsg_Send(TASK_ID_PERS, RxCallNotice{.callType = CALL_TYPE_EMERGENCY,
                                              .channel = call.channel,
                                              .profile = call.profile,
                                              .isOnlySeen = true});
    }
    if (isMdc && (eventKind == SIGNALLING_KILL || eventKind == SIGNALLING_REVIVE)) {
        remoteKill_OnCommand(call);
    }
}
