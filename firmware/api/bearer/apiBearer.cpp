#include "api/bearer/apiBearer.h"

#include <algorithm>
#include <cstdio>

#include "api/bearer/apiClient.h"
#include "api/calls/apiDialler.h"
#include "api/core/apiStart.h"
#include "api/resources/apiNet.h"
#include "api/resources/apiRadio.h"
#include "cp/channel/presentChannel.h"
#include "data/sock.h"
#include "pers/interface/channelMessages.h"

namespace {

constexpr size_t URI_SIZE = sizeof(api_BearerUris::radio);

struct EndpointRow {
    bool api_BearerUris::*has;
    char (api_BearerUris::*uri)[URI_SIZE];
    const char* neededAs;  // null: a bearer may go without it
};
using Uris = api_BearerUris;
constexpr EndpointRow endpointRows[ENDPOINT_KINDS] = {
    {&Uris::has_radio, &Uris::radio, "Radio"},
    {&Uris::has_network, &Uris::network, "Network"},
    {&Uris::has_voice, &Uris::voice, "Voice"},
    {&Uris::has_presence, &Uris::presence, "Presence"},
    {&Uris::has_affiliation, &Uris::affiliation, "Group Affiliation"},
    {&Uris::has_location, &Uris::location},
    {&Uris::has_statuses, &Uris::statuses},
    {&Uris::has_texts, &Uris::texts},
    {&Uris::has_groups, &Uris::groups},
    {&Uris::has_short_data, &Uris::short_data},
    {&Uris::has_diversion, &Uris::diversion},
};

struct BearerRecord {
    char name[BEARER_NAME_SIZE];
    BearerEndpoint endpoints[ENDPOINT_KINDS];
    uint32_t registration;
};

constinit struct {
    BearerRecord records[BEARER_PLACES];
    uint32_t registrations;
} self{};

// --- Endpoints

BearerEndpoint endpointAt(CoapPeer peer, std::string_view path) {
    BearerEndpoint endpoint = {.peer = peer};
    path.copy(endpoint.path, sizeof endpoint.path - 1);
    return endpoint;
}

bool apiBearer_ParseUri(const char* uri, BearerEndpoint* endpoint) {
    CoapUriParts parts;
    if (!api_ParseCoapUri(uri, &parts) || parts.peer.address == 0 || parts.peer.port == 0 ||
        parts.path.empty() || parts.path.size() >= sizeof endpoint->path) {
        return false;
    }
    *endpoint = endpointAt(parts.peer, parts.path);
    return true;
}

void apiBearer_FormatUri(const BearerEndpoint& endpoint, char (&uri)[URI_SIZE]) {
    char address[16];
    sock_FormatIpv4(endpoint.peer.address, address, sizeof address);
    snprintf(uri, sizeof uri, "coap://%s:%u/%s", address, endpoint.peer.port, endpoint.path);
}

// --- Registration

bool isValidName(std::string_view name) {
    const auto isAllowed = [](char c) {
        return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z') || ('0' <= c && c <= '9') ||
               c == '-' || c == '_';
    };
    return !name.empty() && name != "preference" && std::ranges::all_of(name, isAllowed);
}

uint32_t placeFor(const char* name) {
    uint32_t bearer = apiBearer_FindByName(name);
    if (bearer != BEARER_NONE) return bearer;
    for (bearer = BEARER_OWN + 1; bearer < BEARER_PLACES; bearer++) {
        if (self.records[bearer].name[0] == '\0') return bearer;
    }
    return BEARER_NONE;
}

void tellCallControl(uint32_t bearer, bool registered) {
    BearerRegistration message{.bearer = bearer, .registered = registered};
    baseLib_StrlcpyUtf8(message.name, self.records[bearer].name, sizeof message.name);
    pers_PostFor(api_Requester(API_HOST_MESSAGES), message);
}

ApiResult apiBearer_OnRegister(const ApiQuery&, const api_BearerRegistrationInfo& in,
                               ApiAnswer& answer) {
    const uint32_t bearer = placeFor(in.id);
    if (bearer == BEARER_NONE) {
        return api_Refuse(COAP_UNAVAILABLE, "No room for new bearer regsitration");
    }
    if (bearer == BEARER_OWN || !isValidName(in.id)) {
        return api_Refuse(COAP_BAD_REQUEST, "Invalid bearer ID");
    }
    BearerRecord record = self.records[bearer];
    for (size_t kind = 0; kind < ENDPOINT_KINDS; kind++) {
        const EndpointRow& row = endpointRows[kind];
        if (!apiBearer_ParseUri(in.uris.*row.uri, &record.endpoints[kind]) && row.neededAs) {
            return api_Refuse(COAP_BAD_REQUEST, "%s URI conversion error", row.neededAs);
        }
    }
    baseLib_StrlcpyUtf8(record.name, in.id, sizeof record.name);
    record.registration = ++self.registrations;
    self.records[bearer] = record;

    osMsg_Call<apiClient_RenewAll>(TASK_ID_PERS, bearer);
    tellCallControl(bearer, true);
    snprintf(answer.location, sizeof answer.location, "bearer/v0/%s", record.name);
    return API_DONE;
}

ApiResult postBearer(const ApiQuery& query, ApiAnswer& answer) {
    if (query.request.payload.empty() || dbGet_AllowsOutsideBearers()) {
        return takes<apiBearer_OnRegister>(query, answer);
    }
    return api_Sign<postBearer>(
        api_Refuse(COAP_UNAVAILABLE, "Not supported on the current network"));
}

ApiResult deleteBearer(const ApiQuery& query) {
    const uint32_t bearer = apiBearer_FindByName(query.member);
    if (bearer == BEARER_NONE) return API_DONE;
    if (bearer == BEARER_OWN)
        return api_Refuse(COAP_BAD_REQUEST, "Cannot derigister MPT/DMR bearer");
    tellCallControl(bearer, false);
    self.records[bearer] = {};
    return API_DONE;
}

void apiBearer_OnTrunkedBearerChange() {
    if (radioSvc_QueryProviderValue16() != CHANNEL_OF_SYSTEM) return;
    const CoapPeer radio = {api_LocalAddress(), API_PORT};
    BearerRecord& own = self.records[BEARER_OWN];
    own = {.endpoints = {endpointAt(radio, API_RADIO_PATH), endpointAt(radio, API_NETWORK_PATH),
                         endpointAt(radio, API_VOICE_PATH)}};
    dbGet_LocalName(CHANNEL_OF_SYSTEM, own.name, sizeof own.name);
}

// --- What applications read

ApiResult listBearers(const ApiQuery&, api_BearerList& out) {
    for (uint32_t bearer = 0; bearer < BEARER_PLACES; bearer++) {
        if (self.records[bearer].name[0] == '\0') continue;
        api_BearerListItem& item = out.item[out.item_count++];
        pbw_SetText(&item.has_id, item.id, self.records[bearer].name);
        item.has_network = true;
        apiNet_FillStatus(&item.network, bearer, false);
    }
    return API_DONE;
}

ApiResult getBearer(const ApiQuery& query, api_BearerRegistrationInfo& out) {
    const uint32_t bearer = apiBearer_FindByName(query.member);
    if (bearer == BEARER_NONE) return api_Refuse(COAP_NOT_FOUND, "bearer not found");
    const BearerRecord& record = self.records[bearer];
    pbw_SetText(&out.has_id, out.id, record.name);
    out.has_uris = true;
    for (size_t kind = 0; kind < ENDPOINT_KINDS; kind++) {
        if (record.endpoints[kind].path[0] == '\0') continue;
        out.uris.*endpointRows[kind].has = true;
        apiBearer_FormatUri(record.endpoints[kind], out.uris.*endpointRows[kind].uri);
    }
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "bearer/v0",
     .get = answers<listBearers>,
     .post = postBearer,
     .malformedText = "rbpb_BearerRegistrationInfo decoding error"},
    {.path = "bearer/v0/*", .get = answers<getBearer>, .del = acts<deleteBearer>},
};

constexpr MsgRow notices[] = {
    on<ChannelName::ID, apiBearer_OnTrunkedBearerChange>,
    on<SelectionNotice::ID, apiBearer_OnTrunkedBearerChange>,
};

}  // namespace

constexpr ApiFamily api_Bearers = {.resources = resources, .notices = notices};

const BearerEndpoint* apiBearer_GetEndpoint(uint32_t bearer, BearerEndpointKind endpoint) {
    if (!bearer_IsOutside(bearer)) return nullptr;
    const BearerEndpoint& found = self.records[bearer].endpoints[endpoint];
    return found.path[0] == '\0' ? nullptr : &found;
}

uint32_t apiBearer_FindByName(std::string_view name) {
    for (uint32_t bearer = 0; bearer < BEARER_PLACES && !name.empty(); bearer++) {
        if (name == self.records[bearer].name) return bearer;
    }
    return BEARER_NONE;
}

const char* apiBearer_GetName(uint32_t bearer) {
    return bearer < BEARER_PLACES ? self.records[bearer].name : "";
}

uint32_t apiBearer_RegistrationNumber(uint32_t bearer) {
    return bearer < BEARER_PLACES ? self.records[bearer].registration : 0;
}

BearerResult apiBearer_ResultOfResponse(int32_t response) {
    constexpr BearerResult results[] = {BEARER_RESULT_UNKNOWN,       BEARER_RESULT_DONE,
                                        BEARER_RESULT_NOT_SUPPORTED, BEARER_RESULT_BUSY,
                                        BEARER_RESULT_OVERLOADED,    BEARER_RESULT_UNOBTAINABLE,
                                        BEARER_RESULT_NO_SERVICE,    BEARER_RESULT_FORBIDDEN,
                                        BEARER_RESULT_DONE,          BEARER_RESULT_DONE};
    const auto index = static_cast<uint32_t>(response);
    return index < std::size(results) ? results[index] : BEARER_RESULT_UNKNOWN;
}
