#include "service/sercmd/serCalls.h"

#include <algorithm>
#include <iterator>

#include "cp/channel/presentChannel.h"
#include "pers/channel/posDial.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/textSend.h"
#include "pers/talk/monitorLevel.h"
#include "service/sercmd/serParameters.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr Requester CHANNEL_REQUESTER = {0, REQUESTER_SERIAL.host};

constinit struct {
    bool emergencyCycles;
    bool emergencyAllowsChange;
    void (*takeValue)(const SerialValue& value);
} self{};

// --- Addresses

enum AddressKind : uint32_t {
    ADDRESS_SELCALL,
    ADDRESS_DTMF,
    ADDRESS_HEX_TEXT,
    ADDRESS_TWO_TONE,  // this and the next three are for other radios
    ADDRESS_EIGHT_DIGITS,
    ADDRESS_FIVE_DIGITS,
    ADDRESS_NUMBER_LIST,
    ADDRESS_DMR_DIGITS,
    ADDRESS_DMR_NUMBER,
    ADDRESS_DMR_SERVICE,
};

constexpr uint32_t DMR_HIGHEST_NUMBER = 16'776'415;
constexpr uint32_t DMR_ALL = 16'777'215;
constexpr std::string_view DECIMAL_DIGITS = "0123456789";

// Its digit, the number of a radio, and perhaps a value.
struct DmrServiceRow {
    char prefix;
    uint32_t callType;
    size_t valueDigits;
    uint32_t lowestValue;
    uint32_t highestValue;
};
constexpr DmrServiceRow dmrServices[] = {
    {'1', 5},            // call alert
    {'2', 3},            // radio check
    {'3', 9},            // inhibit
    {'4', 10},           // uninhibit
    {'5', 4, 1, 1, 3},   // remote monitor
    {'8', 8, 2, 0, 99},  // status
};

bool hasOnly(std::string_view text, std::string_view characters) {
    return text.find_first_not_of(characters) == std::string_view::npos;
}
bool isDmrNumber(std::optional<uint32_t> number) {
    return number && *number >= 1 && *number <= DMR_HIGHEST_NUMBER;
}

std::optional<CallTypeRequest> parseDmrService(std::string_view text) {
    const auto* row = std::ranges::find(dmrServices, text[0], &DmrServiceRow::prefix);
    if (row == std::end(dmrServices) || text.size() < 2 + row->valueDigits) return std::nullopt;
    const size_t end = text.size() - row->valueDigits;
    const auto number = serPayload_Decimal(text, 1, end - 1);
    const auto value = serPayload_Decimal(text, end);
    if (!isDmrNumber(number) || !value || value < row->lowestValue || value > row->highestValue) {
        return std::nullopt;
    }
    return CallTypeRequest{
        .callType = row->callType, .number = *number, .status = static_cast<uint16_t>(*value)};
}

bool serCmd_CheckAddress(std::string_view text, AddressKind addressKind) {
    const auto number = serPayload_Decimal(text);
    switch (addressKind) {
        case ADDRESS_SELCALL:
            return hasOnly(text, "-0123456789ABCDEFV");
        case ADDRESS_DTMF:
            return hasOnly(text, "0123456789ABCD#*");
        case ADDRESS_HEX_TEXT:
            return true;
        case ADDRESS_TWO_TONE:
            return text.size() == 4 && number && *number / 100 > 8 &&
                   (*number % 100 == 0 || *number % 100 > 8);
        case ADDRESS_EIGHT_DIGITS:
            return text.size() <= 8 && hasOnly(text, DECIMAL_DIGITS);
        case ADDRESS_FIVE_DIGITS:
            return text.size() <= 5 && hasOnly(text, DECIMAL_DIGITS);
        case ADDRESS_NUMBER_LIST:
            return text[0] != '0' && hasOnly(text, "0123456789,");
        case ADDRESS_DMR_DIGITS:
            return isDmrNumber(number);
        case ADDRESS_DMR_NUMBER:
            return isDmrNumber(number) || number == DMR_ALL;
        case ADDRESS_DMR_SERVICE:
            return parseDmrService(text).has_value();
    }
    return false;
}

// --- Calls

enum DialCommand : uint32_t {
    DIAL_SELCALL = 0,
    DIAL_TONES = 1,
    DIAL_DMR_DIGITS = 5,
    DIAL_HEX_TEXT = 6,
};

SerResult serCmd_SendDialRequest(std::string_view address, DialCommand command) {
    SerialDialRequest request{.commandKind = command,
                              .textLength = static_cast<uint16_t>(address.size())};
    static_assert(sizeof request.text > sizeof SerCmdLink::line);
    const TextStatus status =
        baseLib_TextConvert({request.text, sizeof request.text}, nullptr, TEXT_CODEC_ASCII,
                            TEXT_CODEC_UTF8, {address.data(), address.size()});
    if (status != TEXT_OK) sysErr_Record(540, status);
    request.senderUnit = request.receiverUnit = REQUESTER_SERIAL.unit;
    request.senderHost = request.receiverHost = REQUESTER_SERIAL.host;
    osMsg_Send(TASK_ID_PERS, request);
    return SER_DONE;
}

SerResult serCmd_DialNumber(CallTypeRequest request) {
    request.channel =
        textMsg_ResolveChannel(request.number, nullptr, radioSvc_QueryProviderValue16());
    pers_PostFor({baseLib_OwnUnitAddress(), REQUESTER_SERIAL.host}, request);
    return SER_DONE;
}

bool channelTakesTones() {
    uint16_t profile;
    if (!pers_GetSelectedItem(&profile)) return false;
    const bool signalsByTones =
        dbGet_MaySendStatuses(profile) && dbGet_Kind(profile) == PROFILE_KIND_TONE_SIGNALLING;
    return signalsByTones || dbGet_DtmfCallsListed(profile) || dbGet_DtmfCallsOthers(profile);
}

// --- Channels

SerResult dialWithinZone(uint32_t number) {
    CurrentActivityInfo now;
    const bool scans = pers_FillCurrentEntry(&now) && now.isScan;
    const ChannelEntry entry = radioSvc_QueryProviderValue16();  // perhaps only just chosen
    if (!scans && !pers_IsChannelIndexValid(entry)) return SER_BAD_VALUE;
    const uint16_t zone = scans ? dbGet_ZoneOfScanList(now.scanList) : dbGet_ZoneOfEntry(entry);
    return posDial_Dial(zone, number, CHANNEL_REQUESTER) ? SER_DONE : SER_BAD_VALUE;
}

// --- Clearing

constexpr uint32_t SWITCH_SCAN_STATE = 2;
constexpr uint32_t SWITCH_TALK_STATE = 3;

void hal_SendUnitEvent(PersEvent event) {
    PersMessage message{.senderUnit = REQUESTER_SERIAL.unit,
                        .receiverUnit = baseLib_OwnUnitAddress(),
                        .receiverHost = baseLib_HostUnitAddress()};
    static_cast<TaskMessageBody&>(message) = {sizeof message, event, MSG_KIND_INLINE};
    osMsg_Send(TASK_ID_PERS, &message);
}

SerResult endCall() {
    const SerEmergencyState emergency = serCmd_EmergencyState();
    if (emergency == SER_EMERGENCY_CALLS) return SER_NOT_NOW;
    if (emergency == SER_EMERGENCY_CYCLES) {
        pers_PostFor(REQUESTER_SERIAL, EmergencyRequest{.code = EMERGENCY_CANCEL});
    }
    hal_SendUnitEvent(PERS_CALL_END);
    return SER_DONE;
}

struct VirtualKeyRow {
    char character;
    uint8_t key;  // of a KeyPress
};
constexpr VirtualKeyRow virtualKeys[] = {
    {' ', 0},                                    // talk
    {'!', 2},                                    // emergency
    {'^', 1},                                    // the hook
    {'+', 3},  {'-', 4},                         // up and down
    {'A', 7},  {'B', 8},  {'C', 30}, {'D', 31},  // F1 to F4
    {'E', 32}, {'F', 33},                        // the accessory's
};

void tellOutcome(CallOutcome outcome, CallFailure value, SendRoute route) {
    pers_PostRequest1c17(REQUESTER_SERIAL,
                         SendOutcome{.outcome = outcome, .value = value, .route = route});
}

}  // namespace

SerResult serCmd_CmdDial(SerCmdLink& link, std::string_view payload) {
    const auto digit = serPayload_Decimal(payload, 0, 1);
    const std::string_view address = payload.substr(1);
    if (!digit || !serCmd_CheckAddress(address, AddressKind{*digit})) return SER_BAD_VALUE;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    switch (AddressKind{*digit}) {
        case ADDRESS_SELCALL:
            return serCmd_SendDialRequest(address, DIAL_SELCALL);
        case ADDRESS_DTMF:
            if (!channelTakesTones()) return SER_NOT_AVAILABLE;
            return serCmd_SendDialRequest(address, DIAL_TONES);
        case ADDRESS_HEX_TEXT:
            return serCmd_SendDialRequest(address, DIAL_HEX_TEXT);
        case ADDRESS_TWO_TONE:
            return SER_NOT_AVAILABLE;
        case ADDRESS_DMR_DIGITS:
            return serCmd_SendDialRequest(address, DIAL_DMR_DIGITS);
        case ADDRESS_DMR_NUMBER:
            return serCmd_DialNumber(
                {.number = *serPayload_Decimal(address), .group = 1, .status = 1});
        case ADDRESS_DMR_SERVICE:
            return serCmd_DialNumber(*parseDmrService(address));
        case ADDRESS_EIGHT_DIGITS:
        case ADDRESS_FIVE_DIGITS:
        case ADDRESS_NUMBER_LIST:
            break;
    }
    return SER_BAD_VALUE;
}

// A channel of the present zone, or with two digits more one of another zone.
SerResult serCmd_CmdGoChannel(SerCmdLink& link, std::string_view payload) {
    constexpr size_t ZONE_DIGITS = 2, WITH_ZONE = 6;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    if (payload.ends_with('f') || payload.size() == WITH_ZONE - 1) return SER_BAD_VALUE;
    const SerEmergencyState emergency = serCmd_EmergencyState();
    if (emergency == SER_EMERGENCY_CYCLES) return SER_NOT_NOW;
    if (emergency == SER_EMERGENCY_CALLS && !self.emergencyAllowsChange) return SER_NOT_NOW;
    if (payload.size() != WITH_ZONE) {
        const auto number = serPayload_Decimal(payload);
        return number ? dialWithinZone(*number) : SER_BAD_VALUE;
    }
    const auto zone = serPayload_Decimal(payload, 0, ZONE_DIGITS);
    const auto number = serPayload_Decimal(payload, ZONE_DIGITS);
    if (!zone || !number) return SER_BAD_VALUE;
    // What the next line asks for is meant for that channel, and must not overtake this.
    return posDial_Dial(*zone, *number, CHANNEL_REQUESTER) ? SER_DONE : SER_BAD_VALUE;
}

SerResult serCmd_CmdClear(SerCmdLink& link, std::string_view payload) {
    enum : uint32_t { CLEAR_CALL, CLEAR_MESSAGE, ASK_SCAN_STATE, ASK_TALK_STATE };
    const auto what = serPayload_Decimal(payload);
    if (!what || what > ASK_TALK_STATE) return SER_BAD_VALUE;
    if (what == ASK_TALK_STATE) {
        serCmd_SendReportSwitch(SWITCH_TALK_STATE, true);
        return SER_DONE;
    }
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    if (what == CLEAR_CALL) return endCall();
    if (what == CLEAR_MESSAGE) {
        pers_CancelDataHold();
    } else {
        serCmd_SendReportSwitch(SWITCH_SCAN_STATE, true);
        hal_SendUnitEvent(PERS_SCAN_STATE_QUERY);
    }
    return SER_DONE;
}

SerResult serCmd_CmdKey(SerCmdLink&, std::string_view payload) {
    enum : uint32_t { PRESS, RELEASE, LAST_OPERATION = 3 };
    const auto operation = serPayload_Decimal(payload, 0, 2);
    const auto code = serPayload_Hex(payload, 2);
    if (!operation || !code || operation > LAST_OPERATION) return SER_BAD_VALUE;
    const auto* row =
        std::ranges::find(virtualKeys, static_cast<char>(*code), &VirtualKeyRow::character);
    if (operation <= RELEASE && row != std::end(virtualKeys)) {
        serCmd_SendKey(row->key, operation == PRESS);
    }
    return SER_DONE;
}

SerResult serCmd_CmdPassValue(SerCmdLink& link, std::string_view payload) {
    const auto valueKind = serPayload_Decimal(payload, 0, 1);
    const auto value = serPayload_Decimal(payload, 1);
    if (!valueKind || !value) return SER_BAD_VALUE;
    if (!self.takeValue) return SER_UNKNOWN;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    if (valueKind > 2u) return SER_BAD_VALUE;
    self.takeValue({*valueKind, static_cast<uint16_t>(*value)});
    return SER_DONE;
}

void serCmd_OnChannelDialAnswer(const ChannelDialAnswer& answer) {
    const bool found = posDial_Dial(answer.zone, answer.channel, CHANNEL_REQUESTER);
    pers_Post(ChannelDialResult{.found = found});
}

void serCmd_SetPassValueConsumer(void (*consumer)(const SerialValue& value)) {
    self.takeValue = consumer;
}
void serCmd_SendReportSwitch(uint32_t which, bool on) {
    pers_Post(ReportSwitch{.which = which, .on = on});
}

void serCmd_RelayRequest1c17(CallOutcome outcome, CallFailure value) {
    tellOutcome(outcome, value, SEND_ROUTE_CALL);
}
void serCmd_RelayTonesRequest1c17(CallOutcome outcome, CallFailure value) {
    tellOutcome(outcome, value, SEND_ROUTE_TONES);
}

// Whether there is one, only the emergency's owner knows: he tells nobody of a refused request.
SerEmergencyState serCmd_EmergencyState() {
    if (!pers_AreBothFlagsSet()) return SER_NO_EMERGENCY;
    return self.emergencyCycles ? SER_EMERGENCY_CYCLES : SER_EMERGENCY_CALLS;
}
void serCmd_NoteEmergencyCycles(bool cycles) { self.emergencyCycles = cycles; }
void serCmd_SetCallHold(bool allowsChannelChange) {
    self.emergencyAllowsChange = allowsChannelChange;
}
