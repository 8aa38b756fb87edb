#include "ui/entry/partyRequests.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/osClock.h"
#include "ui/engine/uiRequests.h"
#include "ui/home/homeCalls.h"

namespace {

constexpr uint64_t DIALLING_MS = 2000;  // the keys of a number or a sequence come faster

constinit struct {
    char previous;  // of a sequence with * and #
    uint64_t previousMs;
} self{};

}  // namespace

void screen_BuildDialRequest(ChannelEntry channel, const char* text, size_t length,
                             const DialOptions& options) {
    DialRequest request{
        .channel = channel,
        .method = options.method != DIAL_NO_METHOD ? options.method : uiState_CurrentPartySlot(),
        .tag = options.tag,
        .option = options.option,
        .options = {options.choice.zone, options.choice.group, options.choice.positionWord}};
    request.textLength =
        static_cast<uint16_t>(baseLib_CopyPadUtf8(request.text, text, length, sizeof request.text));
    if (request.textLength < length) sysErr_Record(243, request.textLength, length);
    pers_Post(request);
}

void screen_SendDialRequest(ChannelEntry channel, uint8_t tag, const char* text, size_t length,
                            uint8_t option, uint32_t method) {
    screen_BuildDialRequest(channel, text, length,
                            {.tag = tag, .option = option, .method = method});
}

void screen_DialString(ChannelEntry channel, const char* text, size_t length, bool listed,
                       const TrunkChoice& choice) {
    screen_BuildDialRequest(channel, text, length, {.option = listed, .choice = choice});
}

void screen_SendEntryClass(ChannelEntry channel, uint32_t service, uint8_t target) {
    pers_Post(DialServiceQuery{.channel = channel, .service = service, .target = target});
}

void screen_SendIdentityRequest(ChannelEntry channel, const char* digits, uint32_t value,
                                RequestedCallType callType, CallRequestPhase phase, uint32_t word,
                                uint16_t flag) {
    CallTypeEvent request{.phase = phase,
                          .callType = callType,
                          .word = word,
                          .value = value,
                          .channel = channel,
                          .flag = flag};
    if (digits) request.digits.set(digits);
    pers_Post(request);
}
void screen_SendIdentityShort(ChannelEntry channel, uint32_t value, RequestedCallType callType,
                              CallRequestPhase phase) {
    screen_SendIdentityRequest(channel, nullptr, value, callType, phase, 0, 0);
}
void screen_SendIdentityFull(ChannelEntry channel, uint32_t value, RequestedCallType callType,
                             CallRequestPhase phase, uint32_t word, uint16_t flag) {
    screen_SendIdentityRequest(channel, nullptr, value, callType, phase, word, flag);
}

void screen_NoteUnitStatus(ChannelEntry channel, uint32_t call, uint32_t answer) {
    pers_Post(ToneSendRequest{.target = channel, .subject = answer, .value = call});
}

bool uiState_TakeUnitStatus(const DialServices& services) {
    if (!uiState_LookupUnit(services.receiverUnit)) return false;
    PartySlots& party = uiState_PartySlots();
    for (auto& slot : party.slots) slot = {DIAL_NO_METHOD, 0};
    const size_t count = std::min<size_t>(services.count, DIAL_MOST_SERVICES);
    for (const auto& [method, service] : std::span(services.services, count)) {
        if (method < DIAL_MOST_SERVICES) party.slots[method] = {method, service};
    }
    party.current = DIAL_NO_METHOD;
    party.currentValue = 0;
    return true;
}

void digit_SetParty(const DialServiceAnswer& answer) {
    PartySlots& party = uiState_PartySlots();
    const bool exists = answer.method < DIAL_MOST_SERVICES;
    party.current = exists ? answer.method : DIAL_NO_METHOD;
    party.currentValue = exists ? party.slots[answer.method].value : 0;
    party.limits = answer.limits;
    party.limits.text[sizeof party.limits.text - 1] = '\0';
}

bool digit_Collect(DigitSequence* result, char character, bool takesHash) {
    char previous = std::exchange(self.previous, character);
    const uint64_t ms = osClock_Milliseconds();
    if (ms - std::exchange(self.previousMs, ms) >= DIALLING_MS) previous = '\0';
    const bool afterStar = previous == '*';
    // The end of a number that a call has taken off the display answers nothing.
    const bool afterDigit = previous >= '0' && previous <= '9';
    if (character != '#' || afterDigit || (!afterStar && !takesHash)) return character == '*';
    *result = afterStar ? DIGITS_STAR_HASH : DIGITS_HASH;
    self.previous = '\0';
    return true;
}

bool digit_Submit(UiMode mode, DigitSequence sequence) {
    if (mode == UI_MODE_IDLE) return true;
    if (sequence == DIGITS_STAR_HASH) {
        if (uiState_HoldIs5()) call_EndParty(false);  // he rejects him, as with the soft key
        uiState_ControlOn();
    }
    if (sequence != DIGITS_HASH) return true;
    if (mode == UI_MODE_SETUP) uiState_ControlOff();
    return mode == UI_MODE_SETUP;
}
