#include "api/calls/apiTextMessages.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "api/calls/messageLists.h"
#include "api/core/apiEncoding.h"
#include "cp/channel/presentChannel.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/textMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/config/persStore.h"
#include "trunking/calls/requestModules.h"
#include "trunking/dialling/dialPlan.h"

namespace {

constexpr std::string_view CAPABILITIES = "text-msg/v0", SEND = "text-msg/v0/messages/send",
                           RECEIVED = "text-msg/v0/messages/received",
                           LATEST = "text-msg/v0/messages/received/latest";
constexpr uint16_t LONGEST_TEXT = 160;

struct StoredAddress {
    Be32 scheme;
    Be32 number;  // or the variant of an all-call
    uint8_t unused[32];
    char text[100];
};

struct TextMessageRecord {
    Be32 id;
    Be32 state;
    Be16 selector;
    uint8_t unused[2];
    StoredAddress to;
    StoredAddress from;
    char text[LONGEST_TEXT];
    Be32 textLength;
};

struct StoredTexts {
    ReceivedMessages<TextMessageRecord> received;
    TextMessageRecord sent;
};
static_assert(sizeof(StoredTexts) == 5020);

constinit struct {
    StoredTexts texts;
    ChannelEntry selector = PARAM_NO_RECORD;
    bool isDigital;  // a conventional channel
    ChannelClass addressMethod = CHANNEL_CLASS_OTHER;
    uint8_t longest;
    TextEncoding encoding;
    AddressRecord ownOnChannel;
    uint32_t ownInSystem;
} self{};

void keep() { persStore_SaveItem(PERS_ITEM_TEXT_MESSAGES, &self.texts, sizeof self.texts); }

// --- Addresses

StoredAddress toStored(const AddressRecord& address) {
    StoredAddress stored{.scheme = address.scheme, .number = address.number};
    baseLib_StrlcpyUtf8(stored.text, address.text, sizeof stored.text);
    return stored;
}

AddressRecord fromStored(const StoredAddress& stored) {
    AddressRecord address{{.scheme = static_cast<AddressScheme>(uint32_t{stored.scheme})}};
    address.number = stored.number;
    baseLib_StrlcpyUtf8(address.text, stored.text, sizeof address.text);
    return address;
}

AddressRecord ownAddress() {
    AddressRecord own = self.ownOnChannel;
    if (self.selector == CHANNEL_OF_SYSTEM) {
        own = {{.scheme = addr_SchemesOfClass(dbGet_ClassOfChannel(self.selector)).unit}};
        own.number = self.ownInSystem;
    }
    strcpy(own.text, "self");
    return own;
}

// False: the party has no such address.
bool apiTextMsg_FillAddress(AddressRecord* address, AddressScheme scheme, const NameRecord& party) {
    *address = {{.scheme = scheme}};
    baseLib_StrlcpyUtf8(address->text, party.name.text, sizeof address->text);
    const auto& [length, written] = party.shortName;
    uint32_t number = party.number;
    const bool isNumber = length == 0 || baseLib_ParseDecimal(&number, length, written);
    switch (addr_SchemeClass(scheme)) {
        case SCHEME_CLASS_ALONE:
            return true;
        case SCHEME_CLASS_NUMBER:
            address->number = isNumber ? number : 0;
            return address->number != 0;
        case SCHEME_CLASS_ALL:
            address->number = std::max<uint32_t>(addr_KindOfSpecialGroup(number), ALL_CALL_PLAIN);
            return true;
        case SCHEME_CLASS_DIALLED:  // no telephone has texts
        case SCHEME_CLASS_NONE:
            break;
    }
    return false;
}

ApiResult describe(const TextMessageRecord& record, api_TextMessage& out) {
    if (record.textLength > LONGEST_TEXT) {
        return api_Refuse(COAP_INTERNAL_ERROR, "Text too long (max: %u, act: %" PRIu32 ")",
                          LONGEST_TEXT, uint32_t{record.textLength});
    }
    AddressRecord from = fromStored(record.from);
    if (record.selector == CHANNEL_OF_SYSTEM && record.state == MESSAGE_RECEIVED &&
        addr_SchemeClass(from.scheme) == SCHEME_CLASS_NUMBER && from.number == 0) {
        strcpy(from.text, "Out of fleet");
    }
    out = {.has_state = true, .state = record.state, .has_text = true};
    memcpy(out.text, record.text, record.textLength);
    out.has_to = pbw_SetAddress(&out.to, fromStored(record.to));
    out.has_from = pbw_SetAddress(&out.from, from);
    return API_DONE;
}

// --- What the channel offers

ChannelClass textMode() {
    if (!self.isDigital) return self.addressMethod;
    return dbGet_IsDmrChannel(self.selector) ? CHANNEL_CLASS_DMR : CHANNEL_CLASS_P25;
}
bool apiTextMsg_IsEnabled() { return self.longest != 0 && self.encoding != ENCODING_NONE; }

void setLimits(uint16_t longest, uint32_t encoding) {
    constexpr TextEncoding encodings[] = {ENCODING_NONE,    ENCODING_ASCII,   ENCODING_WIN1250,
                                          ENCODING_WIN1251, ENCODING_WIN1252, ENCODING_UTF8,
                                          ENCODING_UTF16BE};
    self.longest = static_cast<uint8_t>(std::min(longest, LONGEST_TEXT));
    if (encoding < std::size(encodings)) self.encoding = encodings[encoding];
}

// The number is the one that others dial. A name like "12-34-567" ends with it.
void apiTextMsg_OnSettings(const TextSettings& settings) {
    setLimits(settings.maxTextLength, settings.words[1]);
    const NameRecord& own = settings.own;
    std::string_view digits = own.shortName.length != 0 ? own.shortName.text : own.name.text;
    digits.remove_prefix(digits.rfind('-') + 1);
    uint32_t number;
    const bool isWritten =
        !digits.empty() && baseLib_ParseDecimal(&number, digits.size(), digits.data());
    if (isWritten || own.number != 0) self.ownInSystem = isWritten ? number : own.number;
}

bool hasTexts(ChannelEntry channel) { return dbGet_TextMode(channel).longest != 0; }

AddressRecord ownAddressOn(ChannelEntry channel) {
    if (dbGet_IsDmrChannel(channel)) {
        return {{.scheme = SCHEME_DMR_UNIT, .number = dbGet_OwnNumber(channel)}};
    }
    AddressRecord own{{.scheme = SCHEME_ANALOG_UNIT}};
    char identity[9];
    dbGet_PortIdentityText(channel, identity);
    uint32_t number;
    if (baseLib_ParseDecimal(&number, strlen(identity), identity)) own.number = number;
    return own;
}

void useChannel(ChannelEntry present) {
    const ChannelEntry channel = self.selector =
        api_MessageChannel(hasTexts, present, self.selector);
    self.isDigital = channel != CHANNEL_OF_SYSTEM && dbGet_IsDmrChannel(channel);
    if (channel == CHANNEL_OF_SYSTEM) return;
    self.ownOnChannel = ownAddressOn(channel);
    const TextMode mode = dbGet_TextMode(channel);
    setLimits(mode.longest, mode.coding);
}

void apiTextMsg_OnSelectionChanged(const SelectionNotice& notice) { useChannel(notice.channel); }

// An application that has just chosen a channel writes there, also before the radio tells of it.
void useChosenChannel() {
    const ChannelEntry chosen = radioSvc_QueryProviderValue16();
    if (self.selector != CHANNEL_OF_SYSTEM && chosen < CHANNEL_OF_SYSTEM) useChannel(chosen);
}

void apiTextMsg_OnDialCapabilities(const DialServices& notice) {
    self.addressMethod = CHANNEL_CLASS_OTHER;
    for (const auto& [method, service] : std::span(notice.services, notice.count)) {
        if (service != DIAL_ADDRESS) continue;
        self.addressMethod = static_cast<ChannelClass>(method);
        return;
    }
}

ApiResult listSchemes(const ApiQuery& query, api_TextMessageCapabilities& out) {
    if (api_QueryCount(query) > 0) return api_Refuse(COAP_BAD_REQUEST, "Scheme not supplied");
    if (textMode() == CHANNEL_CLASS_P25 || !apiTextMsg_IsEnabled()) return API_DONE;
    const ClassSchemes schemes = addr_SchemesOfClass(textMode());
    addr_SchemeName(out.scheme[out.scheme_count++], schemes.unit, sizeof *out.scheme);
    if (schemes.group != schemes.unit) {
        addr_SchemeName(out.scheme[out.scheme_count++], schemes.group, sizeof *out.scheme);
    }
    return API_DONE;
}

ApiResult getLimits(const ApiQuery& query, api_TextSchemeCapabilities& out) {
    if (!apiTextMsg_IsEnabled()) return api_Refuse(COAP_UNAVAILABLE, "text messaging not enabled");
    AddressScheme scheme;
    if (!addr_SchemeFromName(&scheme, api_QueryText(query, "scheme=").substr(0, 12))) {
        return api_Refuse(COAP_NOT_FOUND, "unknown scheme");
    }
    auto& entry = out.entry[out.entry_count++];
    entry = {.has_max_length = true, .max_length = self.longest};
    entry.has_encoding = enc_NameFromId(entry.encoding, sizeof entry.encoding, self.encoding);
    return API_DONE;
}

// --- Sending

void finish(StatusMessageState state) {
    if (self.texts.sent.state != MESSAGE_SENDING) return;
    self.texts.sent.state = state;
    keep();
}

// False: the address doesn't fit this channel.
bool apiTextMsg_SendConventional(const ApiAddress& to, std::string_view text) {
    if (self.selector == CHANNEL_OF_SYSTEM || !addr_IsChannelNumber(self.selector, to.number))
        return false;
    TextRequest request{
        .channel = self.selector,
        .target = to.scheme == SCHEME_DMR_GROUP ? TEXT_TARGET_GROUP : TEXT_TARGET_UNIT,
        .number = to.number,
        .textLength = static_cast<uint16_t>(text.size())};
    text.copy(request.text, sizeof request.text);
    pers_PostFor(api_Requester(API_HOST_MESSAGES), request);
    return true;
}

// The number is dialled as a text's or a group's, so that it is checked as such. The text itself
// isn't: a star would end it.
bool apiTextMsg_SendTrunked(const ApiAddress& to, std::string_view text) {
    if (self.selector != CHANNEL_OF_SYSTEM) return false;
    const ClassSchemes schemes = addr_SchemesOfClass(dbGet_ClassOfChannel(self.selector));
    if (to.scheme != schemes.unit && to.scheme != schemes.group) return false;
    char number[11];
    baseLib_U32ToDecimalString(to.number, number, sizeof number);
    char dialled[20];
    snprintf(dialled, sizeof dialled, to.scheme == SCHEME_DMR_GROUP ? "*1*%s" : "*2*-*%s", number);
    TrunkCallRecord record;
    if (dialPlan_ParseIntoRecord(dialled, false, &record).status != DIAL_CALL ||
        record.calledAddress.form != TRUNK_FORM_ADDRESS) {
        return false;
    }
    const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    return callMgr_SendShortData(bytes, record.calledAddress.address, record.callFlags, {}, number,
                                 api_Requester(API_HOST_TRUNKED_TEXTS)) == TRUNK_ACCEPTED;
}

ApiResult refuseSending() {
    if (self.texts.sent.state == MESSAGE_SENDING) {
        return api_Refuse(COAP_UNAVAILABLE, "Current message (%" PRIu32 ") is sending",
                          uint32_t{self.texts.sent.id});
    }
    if (textMode() == CHANNEL_CLASS_P25) {
        return api_Refuse(COAP_UNAVAILABLE, "APCO text messaging not supported");
    }
    if (apiTextMsg_IsEnabled()) return API_DONE;
    return api_Refuse(COAP_UNAVAILABLE, "No text message capability (%u/%d)", self.longest,
                      static_cast<int>(self.encoding));
}

ApiResult send(const ApiQuery& query, ApiAnswer& answer) {
    if (query.request.payload.empty()) return api_Refuse(COAP_BAD_REQUEST, "No payload");
    useChosenChannel();
    if (const ApiResult refusal = refuseSending(); refusal.outcome != OUTCOME_DONE) return refusal;
    api_TextMessageSendRequest request{};
    AddressRecord to{};
    TextEncoding encoding;  // the channel has its own, but a name must be one
    if (!pbw_Decode(&request, query.request.payload) || !addr_FromUri(&to, request.to) ||
        (request.encoding[0] != '\0' && !enc_IdFromName(&encoding, request.encoding))) {
        return api_Refuse(COAP_BAD_REQUEST, "Unable to set Text Message Request Info From Request");
    }
    const std::string_view text = request.text;
    if (text.empty() || text.size() > self.longest) {
        return api_Refuse(COAP_BAD_REQUEST, "Invalid message length");
    }
    const bool isDmr = to.scheme == SCHEME_DMR_UNIT || to.scheme == SCHEME_DMR_GROUP;
    const bool isTrunked = (to.scheme >= SCHEME_MPT_1327 && to.scheme <= SCHEME_DMR_TIER3) ||
                           (isDmr && self.selector == CHANNEL_OF_SYSTEM);
    if (!isTrunked && !isDmr && to.scheme != SCHEME_ANALOG_UNIT) {
        return api_Refuse(COAP_BAD_REQUEST, "scheme not handled: %d", static_cast<int>(to.scheme));
    }

    const bool goes =
        isTrunked ? apiTextMsg_SendTrunked(to, text) : apiTextMsg_SendConventional(to, text);
    TextMessageRecord& sent = self.texts.sent;
    const uint32_t id = sent.id + 1;
    sent = {.id = id,
            .state = goes ? MESSAGE_SENDING : MESSAGE_FAILED,
            .selector = self.selector.record,
            .to = toStored(to),
            .from = toStored(ownAddress()),
            .textLength = static_cast<uint32_t>(text.size())};
    text.copy(sent.text, sizeof sent.text);
    keep();
    snprintf(answer.location, sizeof answer.location, "%s?id=%" PRIu32, SEND.data(), id);
    return API_DONE;
}

ApiResult apiTextMsg_GetSent(const ApiQuery& query, api_TextMessage& out) {
    if (api_QueryText(query, "id=").empty()) {
        return api_Refuse(COAP_BAD_REQUEST, "Message ID not supplied");
    }
    const TextMessageRecord& sent = self.texts.sent;
    uint32_t id = 0;
    if (api_QueryNumber(query, "id=", &id) && id == sent.id && sent.state != MESSAGE_NONE) {
        return describe(sent, out);
    }
    return api_Refuse(COAP_NOT_FOUND,
                      "ID mismatch (exp: %" PRIu32 ", act: %" PRIu32 ", sta: %" PRIu32 ")",
                      uint32_t{sent.id}, id, uint32_t{sent.state});
}

void apiTextMsg_OnDialResult(const DialAnswer& answer) {
    if (!api_IsFor(API_HOST_TRUNKED_TEXTS, answer) || answer.result == TRUNK_ACCEPTED) return;
    finish(answer.result == TRUNK_TEXT_SENT ? MESSAGE_DELIVERED : MESSAGE_FAILED);
}

void apiTextMsg_OnSendResult(const TextResult& result) {
    if (!api_IsFor(API_HOST_MESSAGES, result) || result.noticeKind != TEXT_WAS_TO_BE_SENT) return;
    if (result.outcome == TEXT_SENT || result.outcome == TEXT_DELIVERED) finish(MESSAGE_DELIVERED);
    if (result.outcome == TEXT_REFUSED) finish(MESSAGE_FAILED);
}

// --- Receiving

void apiTextMsg_OnReceived(const TextReceived& notice) {
    ReceivedMessages<TextMessageRecord>& received = self.texts.received;
    const ClassSchemes schemes = addr_SchemesOfClass(dbGet_ClassOfChannel(notice.channel));
    AddressScheme toScheme = notice.addressee == TEXT_CAME_TO_UNIT ? schemes.unit : schemes.group;
    if (notice.addressee == TEXT_CAME_TO_ALL) toScheme = schemes.all;
    AddressRecord from, to;
    NameRecord sender = notice.sender;
    if (notice.channel == CHANNEL_OF_SYSTEM) sender.number = 0;  // only what can be dialled counts
    if (!apiTextMsg_FillAddress(&from, schemes.unit, sender) &&
        notice.channel != CHANNEL_OF_SYSTEM) {
        from = {};  // an analog radio need not say who it is
    }
    if (!apiTextMsg_FillAddress(&to, toScheme, notice.receiver)) to = ownAddress();

    const uint32_t id = received.count > 0 ? received.all().back().id + 1 : 1;
    TextMessageRecord& record = received.add();
    record = {.id = id,
              .state = MESSAGE_RECEIVED,
              .selector = notice.channel.record,
              .to = toStored(to),
              .from = toStored(from),
              .textLength = std::min(notice.text.length, LONGEST_TEXT)};
    memcpy(record.text, notice.text.text, record.textLength);
    keep();
    coap_ResourceChanged(RECEIVED);
    coap_ResourceChanged(LATEST);
}

ApiResult listReceived(const ApiQuery& query, api_MessageList& out) {
    return self.texts.received.list(query, out);
}
ApiResult getLatest(const ApiQuery&, api_MessageList& out) {
    return self.texts.received.latest(out);
}

ApiResult getReceived(const ApiQuery& query, api_TextMessage& out) {
    const TextMessageRecord* record = self.texts.received.find(query);
    return record ? describe(*record, out) : api_Refuse(COAP_NOT_FOUND, "Unkown message");
}

constexpr ApiResource resources[] = {
    {.path = CAPABILITIES, .get = answers<listSchemes>},
    {.path = CAPABILITIES, .query = "scheme=", .get = answers<getLimits>},
    {.path = SEND, .get = answers<apiTextMsg_GetSent>, .post = acts<send>, .calls = true},
    {.path = RECEIVED, .observable = true, .get = answers<listReceived>},
    {.path = RECEIVED, .query = "id=", .observable = true, .get = answers<getReceived>},
    {.path = LATEST, .observable = true, .get = answers<getLatest>},
};

constexpr MsgRow notices[] = {
    on<TextSettings::ID, apiTextMsg_OnSettings>,
    on<SelectionNotice::ID, apiTextMsg_OnSelectionChanged>,
    on<DialServices::ID, apiTextMsg_OnDialCapabilities>,
    on<DialAnswer::ID, apiTextMsg_OnDialResult>,
    on<TextResult::ID, apiTextMsg_OnSendResult>,
    on<TextReceived::ID, apiTextMsg_OnReceived>,
};

void apiTextMsg_Restore() {
    persStore_ReadItem(PERS_ITEM_TEXT_MESSAGES, &self.texts, sizeof self.texts);
    if (api_IsUnderWay(self.texts.sent.state)) self.texts.sent.state = MESSAGE_FAILED;
}

}  // namespace

constexpr ApiFamily api_TextMessages = {resources, notices, apiTextMsg_Restore};
