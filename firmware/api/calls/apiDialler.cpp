#include "api/calls/apiDialler.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

#include "api/coap/coapExchange.h"
#include "cp/channel/presentChannel.h"
#include "pers/interface/dialMessages.h"
#include "trunking/calls/callRecord.h"

namespace {

constexpr uint8_t TAGS = 255;  // answers that nobody has asked for have this one
constexpr std::string_view DIGITS = "0123456789";
constexpr char NO_TARGET[] = "Payload empty or no target";

struct PendingDial {
    uint32_t request;  // without a result it ends with this one
    uint32_t last;     // the latest request for the same call, which gets the same result
    CoapBytes payload;
    uint8_t tag;
    CoapCode result;  // 0: PERS hasn't said
};

constinit struct {
    std::optional<DialServices> services;
    std::optional<PendingDial> pending;
    uint8_t nextTag;
} self{};

// --- What can be dialled

void addScheme(api_DialCapabilities& out, const char* name) {
    if (out.scheme_count == std::size(out.scheme)) return;
    baseLib_StrlcpyUtf8(out.scheme[out.scheme_count++], name, sizeof *out.scheme);
}

ApiResult api_VoiceDiallerGet(const ApiQuery&, api_DialCapabilities& out) {
    if (!self.services) return api_Refuse(COAP_UNAVAILABLE, "Empty encoded capabilities");
    for (size_t i = 0; i < self.services->count; i++) {
        const auto method = static_cast<ChannelClass>(self.services->services[i].method);
        const ClassSchemes schemes = addr_SchemesOfClass(method);
        if (method == CHANNEL_CLASS_TONE_SIGNALLING) addScheme(out, "dtmf");
        if (schemes.unit != SCHEME_ANALOG_UNIT) addScheme(out, addr_SchemeText(schemes.unit));
        if (method == CHANNEL_CLASS_PLAIN) addScheme(out, addr_SchemeText(schemes.group));
    }
    return API_DONE;
}

void api_VoiceOnDialCapabilities(const DialServices& services) {
    if (services.count > DIAL_MOST_SERVICES) sysErr_FatalStop(services.count);
    self.services = services;
}

// --- From a target to what a user would dial

constexpr struct {
    std::string_view scheme;
    bool trunked;
    ChannelClass method;
    std::string_view characters = DIGITS;
    bool group;
} targets[] = {
    {"mpt-1343", true, CHANNEL_CLASS_FLEETS},
    {"mpt-1327", true, CHANNEL_CLASS_IDENT_BANDS},
    {"nokia-ann", true, CHANNEL_CLASS_BLOCKS},
    {"dmr-tier3", true, CHANNEL_CLASS_DMR_FLEETS},
    {"dmr-unit", true, CHANNEL_CLASS_PLAIN},
    {"dmr-group", true, CHANNEL_CLASS_PLAIN, DIGITS, true},
    {"p25-unit", false, CHANNEL_CLASS_P25},
    {"dmr-unit", false, CHANNEL_CLASS_DMR},
    {"dtmf", false, CHANNEL_CLASS_TONE_SIGNALLING, "0123456789*#"},
};

using DialString = char[sizeof DialRequest::text];

bool api_VoiceBuildTrunkDialString(const api_Dial& dial, const char* identity, bool group,
                                   DialString& out) {
    DialledAddress address;
    const DialledKind kind = callMgr_ParseDialledAddress(identity, &address);
    if (kind != DIALLED_ADDRESS && kind != DIALLED_DIGITS) return false;
    char urgency[] = "*8 *";
    if (dial.emergency) {
        strcpy(urgency, "*9*");
    } else if (dial.priority == 0) {
        urgency[0] = '\0';
    } else if (dial.priority < DIGITS.size()) {
        urgency[2] = DIGITS[dial.priority];
    } else {
        return false;
    }
    const char* toGroup = *urgency ? "1*" : "*1*";
    const int length = snprintf(out, sizeof out, "%s%s%s", urgency, group ? toGroup : "", identity);
    return length < static_cast<int>(sizeof out);
}

std::optional<ChannelClass> dialStringOf(const api_Dial& dial, bool trunked, DialString& out) {
    const char* colon = strchr(dial.target, ':');
    if (!colon) return {};
    const std::string_view scheme(dial.target, colon), identity = colon + 1;
    for (const auto& target : targets) {
        if (target.scheme != scheme || target.trunked != trunked) continue;
        if (identity.empty() || identity.find_first_not_of(target.characters) != identity.npos)
            break;
        baseLib_StrlcpyUtf8(out, identity.data(), sizeof out);
        if (trunked && !api_VoiceBuildTrunkDialString(dial, identity.data(), target.group, out))
            break;
        return target.method;
    }
    return {};
}

// --- A call

void endPending() {
    coap_FreeDatagram(&self.pending->payload);
    self.pending.reset();
}

ApiResult api_VoiceDiallerStartDial(const ApiQuery& query) {
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    api_Dial dial{};
    DialString text;
    const auto method = pbw_Decode(&dial, query.request.payload)
                            ? dialStringOf(dial, channel == CHANNEL_OF_SYSTEM, text)
                            : std::nullopt;
    if (!method) return api_Refuse(COAP_BAD_REQUEST, NO_TARGET);
    self.pending = {query.number, query.number, coap_KeepDatagram(query.request.payload),
                    self.nextTag};
    api_PostDialRequest(API_HOST_CALLS, channel, *method, self.nextTag, text);
    self.nextTag = (self.nextTag + 1) % TAGS;
    return API_WAIT;
}

bool isOver(const PendingDial& dial, uint32_t request) {
    if (request == dial.request || coap_IsWaiting(dial.request)) return false;
    return !dial.result || request > dial.last;
}

ApiResult api_VoiceDiallerRequest(const ApiQuery& query, ApiAnswer& answer) {
    if (self.pending && isOver(*self.pending, query.number)) endPending();
    if (!self.pending) return api_VoiceDiallerStartDial(query);
    if (!std::ranges::equal(query.request.payload, self.pending->payload)) {
        return api_Refuse(COAP_UNAVAILABLE, "Request mismatch");
    }
    self.pending->last = std::max(self.pending->last, query.number);
    const bool isFirst = query.number == self.pending->request;
    if (!self.pending->result || (!isFirst && coap_IsWaiting(self.pending->request))) {
        return API_WAIT;
    }
    answer.code = self.pending->result;
    return API_DONE;
}

// One that was accepted may have found no turn, as while another call rings.
void api_VoiceOnDialResult(const DialAnswer& answer) {
    if (!self.pending || !api_IsFor(API_HOST_CALLS, answer)) return;
    const uint8_t tag = self.pending->result ? DialAnswer::HOW_IT_ENDED : self.pending->tag;
    if (answer.tag != tag) return;
    self.pending->result = answer.result == TRUNK_ACCEPTED ? COAP_CREATED : COAP_UNAVAILABLE;
}

constexpr ApiResource resources[] = {
    {.path = "voice/v0/dialler",
     .observable = true,
     .get = answers<api_VoiceDiallerGet>,
     .post = acts<api_VoiceDiallerRequest>,
     .calls = true},
};

constexpr MsgRow notices[] = {
    on<DialAnswer::ID, api_VoiceOnDialResult>,
    on<DialServices::ID, api_VoiceOnDialCapabilities>,
};

}  // namespace

constexpr ApiFamily api_Dialler = {.resources = resources, .notices = notices};

void api_PostDialRequest(ApiHost host, ChannelEntry channel, ChannelClass method, uint8_t tag,
                         const char* text) {
    DialRequest request{.channel = channel, .method = method, .tag = tag};
    request.textLength = baseLib_StrlcpyUtf8(request.text, text, sizeof request.text);
    pers_PostFor(api_Requester(host), request);
}
