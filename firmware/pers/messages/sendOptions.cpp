#include "pers/messages/sendOptions.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>

#include "cp/signalling/selcallSend.h"
#include "pers/core/persEvents.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/dbGet.h"

namespace {

// The method of a service is the ChannelClass of its addresses.
constexpr uint32_t METHOD_NONE = 0;

// The places of DialLimits::options.
enum : size_t { OPTION_GROUP_CODE, OPTION_REPEAT_CODE, OPTION_CODE, OPTION_ALT, OPTION_HAS_FORMAT };

constinit struct { SdmDataMode dataMode = SDM_MESSAGES_TYPED; } self{};

struct Options {
    DialService services[3];
    size_t count;
};

// --- Sending

std::string_view textOf(const DialRequest& request) {
    return {request.text, strnlen(request.text, sizeof request.text)};
}

uint32_t persMsgOpt_SendText(const DialRequest& request, uint32_t sendKind, uint8_t parameter,
                             int cutError) {
    SendRequest send{.channel = request.channel,
                     .sendKind = sendKind,
                     .parameter = parameter,
                     .value = request.tag};
    const std::string_view text = textOf(request);
    send.textLength = static_cast<uint16_t>(text.copy(send.text, sizeof send.text - 1));
    if (send.textLength != text.size()) sysErr_Record(cutError, send.textLength, text.size());
    send.senderUnit = send.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_PERS, send);
    return TRUNK_ACCEPTED;
}

template <uint32_t SendKind, int CutError>
uint32_t sendWithParameter(const DialRequest& request) {
    return persMsgOpt_SendText(request, SendKind, request.option, CutError);
}

uint32_t sendToUnit(const DialRequest& request) {
    constexpr uint32_t LAST_UNIT = 0xFFFCDF;
    const std::string_view text = textOf(request);
    uint32_t unit = 0;
    if (!baseLib_ParseDecimal(&unit, text.size(), text.data()) || unit == 0 || unit > LAST_UNIT) {
        return TRUNK_NOT_POSSIBLE;
    }
    return persMsgOpt_SendText(request, DIAL_ADDRESS, 0, 71);
}

uint32_t dialPhone(const DialRequest& request) {
    return persMsgOpt_SendText(request, DIAL_PHONE, 0, 121);
}

// --- What a profile offers

// Without one of its own: an address as long as the radio's, then that one as the caller's.
void writeFormat(DialLimits& limits, uint16_t profile) {
    const uint16_t calls = dbGet_Signalling(profile);
    if (const uint16_t format = paramDb_ReadField(selectiveCall_textFormat, calls)) {
        selcall_CallText(profile, format, limits.text, sizeof limits.text);
        return;
    }
    char* text = limits.text;
    size_t at = dbGet_FieldCodesText(selectiveCall_ownAddress, calls, text, 0, sizeof limits.text);
    memset(text, 'X', at);
    at = dbGet_AppendDashes(1, text, at, sizeof limits.text);
    dbGet_FieldCodesText(selectiveCall_ownAddress, calls, text, at, sizeof limits.text);
}

// An address alone, as that of a missed call, gets the rest of the format: mostly who calls.
uint32_t callSelectively(const DialRequest& request) {
    uint16_t profile;
    const std::string_view address = textOf(request);
    DialRequest whole = request;
    DialLimits limits{};
    if (dbGet_FindProfile(request.channel, &profile)) writeFormat(limits, profile);
    const std::string_view format = limits.text;
    if (std::ranges::count(format, 'X') == std::ssize(address)) {
        const char* digit = address.data();
        char* out = whole.text;
        for (const char sign : format) *out++ = sign == 'X' ? *digit++ : sign;
        *out = 0;
        whole.option = CALL_LEVEL_NONE;
    }
    return sendWithParameter<DIAL_ADDRESS, 65>(whole);
}

DialService addressService(uint16_t profile) {
    const uint16_t signalling = dbGet_Signalling(profile);
    DialService service{.service = DIAL_ADDRESS};
    DialLimits& limits = service.limits;
    limits.target = dbGet_AltDigits(profile);
    limits.options[OPTION_GROUP_CODE] = '@';
    switch (dbGet_Kind(profile)) {
        case PROFILE_KIND_TONE_SIGNALLING:
            service.method = CHANNEL_CLASS_TONE_SIGNALLING;
            service.dial = sendWithParameter<DIAL_ADDRESS, 64>;
            limits.listKind = 1;
            if (limits.target == 1) {
                limits.longestText =
                    static_cast<uint8_t>(paramDb_ReadField(toneSignalling_senderValue, signalling));
            }
            limits.options[OPTION_ALT] = limits.target == 2;
            break;
        case PROFILE_KIND_DMR_PROFILE:
            service.method = CHANNEL_CLASS_DMR;
            service.dial = sendToUnit;
            limits.listKind = 1;
            limits.longestText = 8;
            break;
        case PROFILE_KIND_SELECTIVE_CALL:
            service.method = CHANNEL_CLASS_SELECTIVE_CALL;
            service.dial = callSelectively;
            limits.listKind = 3;
            limits.options[OPTION_CODE] = dbGet_GroupCodeChar(profile);
            limits.options[OPTION_GROUP_CODE] =
                dbGet_TimingCodeChar(callTiming_groupCode, signalling, 'A');
            limits.options[OPTION_REPEAT_CODE] =
                dbGet_TimingCodeChar(callTiming_repeatCode, signalling, 'E');
            limits.options[OPTION_HAS_FORMAT] = 1;
            writeFormat(limits, profile);
            break;
    }
    return service;
}

bool hasPhoneKeypad(uint16_t profile) { return paramDb_ReadField(profile_statusKeypad, profile); }

Options persMsgOpt_BuildForProfile(uint16_t profile) {
    constexpr uint8_t LONGEST_NUMBER = 34;
    Options options{};
    if (profile == PARAM_NO_RECORD) return options;
    const auto add = [&](const DialService& service) {
        options.services[options.count++] = service;
    };
    if (dbGet_MaySendStatuses(profile)) add(addressService(profile));
    if (dbGet_DtmfCallsListed(profile) || dbGet_DtmfCallsOthers(profile)) {
        DialLimits limits{.longestText = dbGet_DtmfDialling(profile),
                          .target = dbGet_DtmfClass(profile),
                          .listKind = 1};
        limits.options[OPTION_ALT] = limits.target == 2;
        add({DIAL_TONES, METHOD_NONE, sendWithParameter<DIAL_TONES, 110>, limits});
    }
    if (hasPhoneKeypad(profile)) {
        add({DIAL_PHONE,
             CHANNEL_CLASS_TONE_SIGNALLING,
             dialPhone,
             {.longestText = LONGEST_NUMBER, .target = 1, .listKind = 1}});
    }
    return options;
}

uint16_t profileOf(ChannelEntry channel) {
    uint16_t profile;
    return dbGet_FindProfile(channel, &profile) ? profile : PARAM_NO_RECORD;
}

void publish(uint16_t profile, uint32_t service, bool isAsked) {
    const Options options = persMsgOpt_BuildForProfile(profile);
    pers_PostRequest1c40(options.services, options.count);
    NetworkTexts abilities{.number = isAsked};
    if (profile != PARAM_NO_RECORD) {
        abilities.flags[0] = paramDb_ReadField(profile_shortNameList, profile) != 0;
        abilities.flags[1] = hasPhoneKeypad(profile);
        abilities.flags[2] = dbGet_DtmfCallsListed(profile);
        abilities.flags[3] = dbGet_DtmfCallsOthers(profile);
        abilities.word = (paramDb_ReadField(profile_shortNameOption, profile) != 0) +
                         2 * paramDb_ReadField(profile_statusOption, profile);
    }
    pers_PostRequest1c46(abilities);
    pers_DispatchRecord(options.services, options.count, service, 0, isAsked);
}

}  // namespace

void persMsgOpt_Publish(uint16_t profile) { publish(profile, 0, false); }
void persMsgOpt_PublishForChannel(ChannelEntry channel, uint32_t option) {
    publish(profileOf(channel), option, true);
}

void persMsgOpt_OnListRequest(const DialServiceQuery& query) {
    const Options options = persMsgOpt_BuildForProfile(profileOf(query.channel));
    pers_DispatchRecord(options.services, options.count, query.service,
                        static_cast<uint8_t>(query.target), true);
}

void persMsgOpt_OnSendRequest(const DialRequest& request) {
    const Options options = persMsgOpt_BuildForProfile(profileOf(request.channel));
    pers_AnswerHandler(request, options.services, options.count);
}

void persMsgOpt_LoadDataMode() {
    self.dataMode = paramDb_IsLoaded(1) ? static_cast<SdmDataMode>(paramDb_ReadField(gps_dataMode))
                                        : SDM_MESSAGES_TYPED;
}
SdmDataMode persMsgOpt_DataMode() { return self.dataMode; }
bool persMsgOpt_TakesTypedPositions() {
    return self.dataMode >= SDM_BOTH_TYPED && self.dataMode <= SDM_MESSAGES_TYPED;
}
bool persMsgOpt_UntypedMayBePosition() {
    return self.dataMode == SDM_ONLY_POSITIONS || self.dataMode == SDM_MESSAGES_TYPED;
}
bool persMsgOpt_UntypedIsMessage() {
    return self.dataMode == SDM_ONLY_MESSAGES || self.dataMode == SDM_POSITIONS_TYPED;
}
