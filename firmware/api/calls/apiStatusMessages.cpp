#include "api/calls/apiStatusMessages.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "api/calls/apiDialler.h"
#include "api/calls/messageLists.h"
#include "cp/channel/presentChannel.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/config/persStore.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

static_assert(uint8_t{API_HOST_MESSAGES} == DialAnswer::HOST_OF_MESSAGES);

constexpr std::string_view CAPABILITIES = "status-msg/v0", SEND = "status-msg/v0/messages/send",
                           RECEIVED = "status-msg/v0/messages/received",
                           LATEST = "status-msg/v0/messages/received/latest";
constexpr size_t LONGEST_IDENTITY = 14;
constexpr uint32_t TAGS = 255;
constexpr uint32_t ORIGIN_FIRST_READ = 3, LAST_ORIGIN = 4;  // these count as read after a start

// Stored records name a scheme by its place here.
constexpr AddressScheme storedSchemes[] = {SCHEME_P25_UNIT,  SCHEME_P25_GROUP, SCHEME_DMR_UNIT,
                                           SCHEME_DMR_GROUP, SCHEME_MPT_1327,  SCHEME_MPT_1343,
                                           SCHEME_NOKIA_ANN, SCHEME_DMR_TIER3, SCHEME_NONE};
constexpr uint32_t NO_SCHEME = std::size(storedSchemes) - 1;
uint32_t indexOf(AddressScheme scheme) {
    return std::find(storedSchemes, storedSchemes + NO_SCHEME, scheme) - storedSchemes;
}

struct StatusMessageRecord {
    Be32 id;
    Be32 state;
    char to[16];
    Be32 addressType;
    char from[16];
    Be32 radioId;
    uint8_t status;
    uint8_t unused;
    Be16 selector;
    Be32 scheme;
    uint8_t read;
    uint8_t unusedToo[3];
    Be32 origin;
};
static_assert(sizeof(StatusMessageRecord) == 64);

constinit struct {
    StatusMessageRecord sent;
    ReceivedMessages<StatusMessageRecord> received;
} self{};
static_assert(sizeof self.received == 644);

// --- What the channel offers

ChannelEntry statusChannel() {
    return api_MessageChannel(dbGet_HasStatuses, radioSvc_QueryProviderValue16(),
                              ChannelEntry{self.sent.selector});
}

struct Schemes {
    AddressScheme list[2];
    size_t count;
    std::span<const AddressScheme> all() const { return {list, count}; }
};
Schemes schemesOf(ChannelEntry selector) {
    const ClassSchemes schemes = addr_SchemesOfClass(dbGet_ClassOfChannel(selector));
    if (schemes.unit == SCHEME_ANALOG_UNIT) return {};
    return {{schemes.unit, schemes.group}, schemes.unit == schemes.group ? 1u : 2u};
}

// A trunked system keeps some for itself: "call me back", alarms.
bool isForUsers(ChannelEntry selector, uint8_t status) {
    return selector != CHANNEL_OF_SYSTEM ||
           !(callMgr_IsReservedStatus(status) || callMgr_OpCheckAddress(status));
}

struct StatusLimits {
    uint8_t lowest;
    uint8_t highest;
};
StatusLimits limitsOf(ChannelEntry selector) {
    StatusLimits limits{dbGet_FirstStatus(selector), dbGet_LastStatus(selector)};
    while (limits.lowest < limits.highest && !isForUsers(selector, limits.lowest)) limits.lowest++;
    while (limits.lowest < limits.highest && !isForUsers(selector, limits.highest))
        limits.highest--;
    return limits;
}

bool takesStatus(ChannelEntry selector, uint32_t status) {
    const StatusLimits limits = limitsOf(selector);
    return dbGet_HasStatuses(selector) && limits.lowest <= status && status <= limits.highest &&
           isForUsers(selector, static_cast<uint8_t>(status));
}

ApiResult listSchemes(const ApiQuery& query, api_StatusMessageCapabilities& out) {
    if (api_QueryCount(query) > 0) return api_Refuse(COAP_BAD_REQUEST, "Scheme not supplied");
    const ChannelEntry selector = statusChannel();
    if (!dbGet_HasStatuses(selector)) return API_DONE;
    const Schemes schemes = schemesOf(selector);
    for (const AddressScheme scheme : schemes.all()) {
        addr_SchemeName(out.scheme[out.scheme_count++], scheme, sizeof *out.scheme);
    }
    return API_DONE;
}

ApiResult getLimits(const ApiQuery& query, api_StatusMessageSchemeCapabilities& out) {
    const ChannelEntry selector = statusChannel();
    const std::string_view asked = api_QueryText(query, "scheme=");
    const auto isAsked = [&](AddressScheme scheme) {
        const std::string_view name = addr_SchemeText(scheme);
        return name.starts_with(asked) || asked.starts_with(name);
    };
    if (std::ranges::none_of(schemesOf(selector).all(), isAsked)) {
        return api_Refuse(COAP_NOT_FOUND, "Unsupported scheme");
    }
    if (!dbGet_HasStatuses(selector)) return API_DONE;
    const StatusLimits limits = limitsOf(selector);
    out = {true, limits.lowest, true, limits.highest};
    return API_DONE;
}

// --- A message as applications read it

api_AddressInfo addressOf(uint32_t kind, AddressScheme scheme, const char* identity) {
    api_AddressInfo address{.has_kind = true, .kind = kind};
    pbw_SetText(&address.has_text, address.text, identity);
    if (scheme == SCHEME_NONE) return address;
    snprintf(address.uri[0], sizeof address.uri[0], "%s:%s", addr_SchemeText(scheme), identity);
    address.uri_count = 1;
    return address;
}

void describe(const StatusMessageRecord& record, const char* to, const char* from,
              api_StatusMessage& out) {
    const uint32_t index = std::min<uint32_t>(record.scheme, NO_SCHEME);
    const AddressScheme scheme = storedSchemes[index];
    const bool tellsKind = index <= indexOf(SCHEME_DMR_GROUP);
    const uint32_t storedKind =
        record.addressType <= STATUS_TO_GROUP ? uint32_t{record.addressType} : 0;
    const uint32_t kind = tellsKind ? addr_KindOfScheme(scheme) : storedKind;
    const AddressScheme unitScheme =
        storedSchemes[tellsKind && kind == ADDRESS_GROUP ? index - 1 : index];
    out = {.has_state = true,
           .state = static_cast<int32_t>(record.state),
           .has_status = true,
           .status = record.status,
           .has_to = true,
           .to = addressOf(kind, scheme, to),
           .has_from = true,
           .from = addressOf(ADDRESS_UNIT, unitScheme, from)};
}

// --- Sending

void keepState(StatusMessageState state) {
    self.sent.state = state;
    persStore_SaveItem(PERS_ITEM_STATUS_MESSAGE, &self.sent, sizeof self.sent);
}

// SCHEME_NONE: no status can go there.
AddressScheme parseTarget(const char* target, ChannelEntry selector, const char** identity) {
    const char* colon = strchr(target, ':');
    if (!colon) return SCHEME_NONE;
    *identity = colon + 1;
    const size_t length = strlen(*identity);
    if (length == 0 || length > LONGEST_IDENTITY || strspn(*identity, "0123456789") != length) {
        return SCHEME_NONE;
    }
    const Schemes schemes = schemesOf(selector);
    for (const AddressScheme scheme : schemes.all()) {
        if (selector == CHANNEL_OF_SYSTEM && scheme == SCHEME_DMR_GROUP) continue;
        if (std::string_view(target, colon) == addr_SchemeText(scheme)) return scheme;
    }
    return SCHEME_NONE;
}

ApiResult statusMsg_Send(const ApiQuery& query, ApiAnswer& answer) {
    if (api_IsUnderWay(self.sent.state)) {
        return api_Refuse(COAP_UNAVAILABLE, "Current message is queued/sending");
    }
    const ChannelEntry selector = statusChannel();
    const bool trunked = selector == CHANNEL_OF_SYSTEM;
    api_StatusMessageSendRequest request{};
    const bool isOffered = pbw_Decode(&request, query.request.payload) && request.has_status &&
                           takesStatus(selector, request.status);
    const char* identity;
    const AddressScheme scheme =
        isOffered ? parseTarget(request.to, selector, &identity) : SCHEME_NONE;
    uint32_t number = 0;
    if (scheme == SCHEME_NONE ||
        (!trunked && !(baseLib_ParseDecimal(&number, strlen(identity), identity) &&
                       addr_IsChannelNumber(selector, number)))) {
        return api_Refuse(COAP_BAD_REQUEST, "Request info for sending prep error");
    }

    const uint32_t id = self.sent.id + 1;
    const auto status = static_cast<uint8_t>(request.status);
    self.sent = {.id = id,
                 .state = MESSAGE_QUEUED,
                 .radioId = dbGet_OwnNumber(selector),
                 .status = status,
                 .selector = selector.record,
                 .scheme = indexOf(scheme)};
    baseLib_StrlcpyUtf8(self.sent.to, identity, sizeof self.sent.to);
    keepState(MESSAGE_QUEUED);  // after a power cut it has failed, and its id isn't given again
    if (trunked) {
        char text[32];
        snprintf(text, sizeof text, "*0%u*%s", status, self.sent.to);
        api_PostDialRequest(API_HOST_MESSAGES, selector, dbGet_ClassOfChannel(selector),
                            static_cast<uint8_t>(id % TAGS), text);
    } else {
        pers_PostFor(api_Requester(API_HOST_MESSAGES),
                     CallTypeRequest{.callType = REQUESTED_STATUS,
                                     .channel = selector,
                                     .number = number,
                                     .group = addr_KindOfScheme(scheme) == ADDRESS_GROUP,
                                     .status = status});
    }
    snprintf(answer.location, sizeof answer.location, "%s?id=%" PRIu32, SEND.data(), id);
    return API_DONE;
}

ApiResult statusMsg_GetSent(const ApiQuery& query, api_StatusMessage& out) {
    if (api_QueryText(query, "id=").empty()) {
        return api_Refuse(COAP_BAD_REQUEST, "ID message not supplied");
    }
    uint32_t id;
    if (!api_QueryNumber(query, "id=", &id) || id != self.sent.id ||
        self.sent.state == MESSAGE_NONE) {
        return api_Refuse(COAP_NOT_FOUND, "ID mismatch with the current/last request");
    }
    describe(self.sent, self.sent.to, "self", out);
    return API_DONE;
}

void statusMsg_OnCallSetup(const CallNotice& notice) {
    if (api_IsFor(API_HOST_MESSAGES, notice) && notice.call.source == STATUS_KIND_STATUS &&
        self.sent.state == MESSAGE_QUEUED) {
        self.sent.state = MESSAGE_SENDING;
    }
}

void statusMsg_OnCallState(const JobNotice& notice) {
    if (!api_IsFor(API_HOST_MESSAGES, notice) || !api_IsUnderWay(self.sent.state)) return;
    const uint32_t code = notice.result.code;
    if (notice.result.jobClass == JOB_FAILED || code == JOB_NOT_ANSWERED || code == JOB_CANCELLED) {
        keepState(MESSAGE_FAILED);
    } else if (code == JOB_STATUS_SENT || code == JOB_STATUS_DELIVERED) {
        keepState(MESSAGE_DELIVERED);
    }
}

void statusMsg_OnDialResult(const DialAnswer& answer) {
    if (!api_IsFor(API_HOST_MESSAGES, answer) || !api_IsUnderWay(self.sent.state)) return;
    if (self.sent.state == MESSAGE_SENDING || answer.isOfMessage) {
        keepState(answer.result == TRUNK_STATUS_SENT ? MESSAGE_DELIVERED : MESSAGE_FAILED);
    } else if (answer.tag == self.sent.id % TAGS) {
        self.sent.state = MESSAGE_SENDING;
        if (answer.result != TRUNK_ACCEPTED) keepState(MESSAGE_FAILED);
    }
}

// --- Receiving

void keepReceived() {
    persStore_SaveItem(PERS_ITEM_STATUS_MESSAGES, &self.received, sizeof self.received);
    coap_ResourceChanged(RECEIVED);
}

void statusMsg_OnReceived(const StatusMessage& notice) {
    const ClassSchemes schemes = addr_SchemesOfClass(dbGet_ClassOfChannel(notice.channel));
    StatusMessageRecord record{
        .id = self.received.count > 0 ? self.received.all().back().id + 1 : 0,
        .state = MESSAGE_RECEIVED,
        .addressType = notice.addressType,
        .radioId = notice.radioId,
        .status = notice.status,
        .selector = notice.channel.record,
        .scheme = indexOf(notice.addressType == STATUS_TO_GROUP ? schemes.group : schemes.unit),
        .origin = notice.origin};
    baseLib_StrlcpyUtf8(record.to, notice.addressee.text, LONGEST_IDENTITY + 1);
    baseLib_StrlcpyUtf8(record.from, notice.sender.text, LONGEST_IDENTITY + 1);
    if (notice.channel == CHANNEL_OF_SYSTEM) {  // an answer is dialled, and an ident isn't
        char number[36] = "";
        dialPlan_AddressDigits(
            trunkAddr_Split(TrunkAddress{tcfg_GetOwnAddressParts().scheme, notice.radioId}), true,
            number);
        baseLib_StrlcpyUtf8(record.from, number, LONGEST_IDENTITY + 1);
    }
    self.received.removeIf([&](const StatusMessageRecord& old) {
        return old.status == record.status && old.radioId == record.radioId &&
               old.addressType == record.addressType && strcmp(old.to, record.to) == 0;
    });
    self.received.add() = record;
    coap_ResourceChanged(LATEST);
    keepReceived();
}

void statusMsg_OnRead(const StatusRead& notice) {
    if (notice.senderHost == API_HOST_MESSAGES) return;
    for (StatusMessageRecord& record : self.received.all()) {
        if (record.status != notice.status || record.radioId != notice.radioId) continue;
        record.read = true;
        keepReceived();
        return;
    }
}

ApiResult listReceived(const ApiQuery& query, api_MessageList& out) {
    return self.received.list(query, out);
}
ApiResult getLatest(const ApiQuery&, api_MessageList& out) { return self.received.latest(out); }

ApiResult refuseUnknown() { return api_Refuse(COAP_NOT_FOUND, "Message not found"); }

ApiResult getReceived(const ApiQuery& query, api_StatusMessage& out) {
    const StatusMessageRecord* record = self.received.find(query);
    if (!record) return refuseUnknown();
    const bool trunked = record->selector == CHANNEL_OF_SYSTEM;
    describe(*record, trunked && !*record->to ? "self" : record->to,
             trunked && !*record->from ? "Out of fleet" : record->from, out);
    out.has_origin = out.has_read = true;
    out.origin = record->origin <= LAST_ORIGIN ? static_cast<int32_t>(record->origin) : 0;
    out.read = record->read;
    return API_DONE;
}

ApiResult refuseWithoutId(const ApiQuery& query) {
    if (api_QueryCount(query) > 0) return api_Refuse(COAP_BAD_REQUEST, "Message ID not supplied");
    return api_Refuse(COAP_NOT_ALLOWED, "PUT method not allowed without any query");
}

ApiResult markRead(const ApiQuery& query) {
    StatusMessageRecord* record = self.received.find(query);
    if (!record) return refuseUnknown();
    record->read = true;
    pers_PostFor(api_Requester(API_HOST_MESSAGES),
                 StatusRead{.status = record->status, .radioId = record->radioId});
    keepReceived();
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = CAPABILITIES, .get = answers<listSchemes>},
    {.path = CAPABILITIES, .query = "scheme=", .get = answers<getLimits>},
    {.path = SEND, .get = answers<statusMsg_GetSent>, .post = acts<statusMsg_Send>, .calls = true},
    {.path = RECEIVED,
     .observable = true,
     .get = answers<listReceived>,
     .put = acts<refuseWithoutId>},
    {.path = RECEIVED,
     .query = "id=",
     .observable = true,
     .get = answers<getReceived>,
     .put = acts<markRead>},
    {.path = LATEST, .observable = true, .get = answers<getLatest>},
};

constexpr MsgRow notices[] = {
    on<JobNotice::ID, statusMsg_OnCallState>,   on<CallNotice::ID, statusMsg_OnCallSetup>,
    on<DialAnswer::ID, statusMsg_OnDialResult>, on<StatusMessage::ID, statusMsg_OnReceived>,
    on<StatusRead::ID, statusMsg_OnRead>,
};

void start() {
    if (!persStore_ReadItem(PERS_ITEM_STATUS_MESSAGE, &self.sent, sizeof self.sent)) {
        self.sent = {.selector = PARAM_NO_RECORD, .scheme = NO_SCHEME};
    }
    if (api_IsUnderWay(self.sent.state)) self.sent.state = MESSAGE_FAILED;
    persStore_ReadItem(PERS_ITEM_STATUS_MESSAGES, &self.received, sizeof self.received);
    for (StatusMessageRecord& record : self.received.all()) {
        if (record.origin >= ORIGIN_FIRST_READ && record.origin <= LAST_ORIGIN) record.read = true;
    }
}

}  // namespace

constexpr ApiFamily api_StatusMessages = {resources, notices, start};
