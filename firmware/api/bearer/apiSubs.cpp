#include "api/bearer/apiSubs.h"

#include <pb_encode.h>

#include <utility>

#include "api/bearer/apiClient.h"
#include "platform/osHeap.h"

namespace {

constexpr std::string_view SUBSCRIPTIONS = "subscriptions/v0";
constexpr uint32_t GATHER_MS = 2000;  // changes, before observers hear of them

struct Bearer {
    BearerObservation affiliation;
    BearerObservation list;
    uint32_t version;  // the last one fetched
    uint32_t offeredVersion;
    uint32_t registration;  // of the bearer, when it offered that
    BearerTicket fetch;     // 0: none is under way
};

constinit struct {
    std::span<ApiAddress> own;
    TimeoutHolder changeTimer = {
        .callback = [](TimeoutHolder*) { coap_ResourceChanged(SUBSCRIPTIONS); }};

    Bearer bearers[BEARER_PLACES];
    void (*affiliationHook)(const BearerAffiliations& groups);
    BearerListHook listHook;

    void (*resultHook)(DiversionResult result);
    BearerTicket diversion;
} self{};

// --- The radio's groups

void setList(uint8_t count, ApiAddress* addresses) {
    if (addresses && addresses == self.own.data()) {
        sysErr_Record(COAP_INTERNAL_ERROR, count);
    } else {
        osHeap_Free(self.own.data());
    }
    self.own = {addresses, count};
    baseLib_TimeoutArm(&self.changeTimer, GATHER_MS);
}

bool writeItems(pb_ostream_t* stream, const pb_field_t* field, void* const*) {
    for (size_t i = 0; i < self.own.size(); i++) {
        if (i > 0 && self.own[i].number == self.own[i - 1].number) continue;
        api_SubscriptionItem item = {.has_uri = true};
        if (!addr_ToUri(item.uri, sizeof item.uri, self.own[i]) ||
            !pb_encode_tag_for_field(stream, field) ||
            !pb_encode_submessage(stream, api_SubscriptionItem_fields, &item)) {
            return false;
        }
    }
    return true;
}

ApiResult apiSubs_Encode(const ApiQuery&, api_Subscriptions& out) {
    out.item.funcs.encode = writeItems;
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = SUBSCRIPTIONS, .observable = true, .get = answers<apiSubs_Encode>},
};

// --- Those that a bearer serves

void observe(BearerObservation* observation, uint32_t bearer, BearerEndpointKind endpoint,
             ClientHandler handler) {
    if (apiClient_Observe(observation, {apiClient_Path(bearer, endpoint), handler, bearer})) return;
    sysErr_Record(COAP_NOT_FOUND, bearer, endpoint);
}

void apiSubs_OnAffiliation(const ClientResponse& response, uintptr_t bearer) {
    BearerAffiliations groups{};
    auto take = [&](const api_SubscriptionItem& item) {
        ApiAddress group{};
        if (!addr_FromUri(&group, item.uri)) return false;
        if (!groups.add(group)) sysErr_Record(COAP_INCOMPLETE, bearer, group.number);
        return true;
    };
    api_GroupAffiliationList list = {.item = apiClient_EachItem<api_SubscriptionItem>(&take)};
    if (apiClient_Read(response, &list) && self.affiliationHook) self.affiliationHook(groups);
}

void setAffiliation(uint32_t bearer, bool on) {
    if (!bearer_IsOutside(bearer)) sysErr_FatalStop(bearer);
    BearerObservation* observation = &self.bearers[bearer].affiliation;
    if (!on) return apiClient_EndObservation(observation);
    observe(observation, bearer, ENDPOINT_AFFILIATION, apiSubs_OnAffiliation);
}

// --- The bearer's own list

void apiSubs_FetchList(uint32_t bearer);

void apiSubs_OnList(const ClientResponse& response, BearerTicket ticket) {
    const uint32_t bearer = apiClient_BearerOf(ticket);
    Bearer& state = self.bearers[bearer];
    if (ticket != state.fetch) return;
    state.fetch = 0;
    BearerGroupList list = {.version = state.version};
    auto take = [&list](const api_SubscriptionItem& item) {
        AddressRecord group{};
        if (!addr_FromUri(&group, item.uri)) return false;
        baseLib_StrlcpyUtf8(group.text, item.text, sizeof group.text);
        if (!list.groups.add(group)) list.overflow = true;
        return true;
    };
    api_SubscriptionList payload = {.item = apiClient_EachItem<api_SubscriptionItem>(&take)};
    if (!apiClient_Read(response, &payload)) {
        state.version = UINT32_MAX;  // the next renewal fetches it again
        return;
    }
    list.selected = static_cast<uint8_t>(payload.selected);
    if (self.listHook) self.listHook(list, bearer);
    apiSubs_FetchList(bearer);  // it may have changed meanwhile
}

void apiSubs_FetchList(uint32_t bearer) {
    Bearer& state = self.bearers[bearer];
    if (state.fetch != 0 || state.offeredVersion == state.version) return;
    const BearerTicket ticket = apiClient_NewTicket(bearer);
    const BearerPath path = apiClient_Path(bearer, ENDPOINT_GROUPS, "/%u", state.offeredVersion);
    if (!apiClient_Send({COAP_GET, path, apiSubs_OnList, ticket})) return;
    state.version = state.offeredVersion;
    state.fetch = ticket;
}

void apiSubs_OnVersion(const ClientResponse& response, uintptr_t bearer) {
    uint32_t version;
    if (response.code != COAP_CONTENT || !api_LastPathNumber(response.locationPath, &version))
        return;
    Bearer& state = self.bearers[bearer];
    const uint32_t registration = apiBearer_RegistrationNumber(static_cast<uint32_t>(bearer));
    if (std::exchange(state.registration, registration) != registration) state.version = UINT32_MAX;
    state.offeredVersion = version;
    apiSubs_FetchList(static_cast<uint32_t>(bearer));
}

void setListHook(BearerListHook hook, uint32_t bearer) {
    self.listHook = hook;
    if (!bearer_IsOutside(bearer)) return;
    Bearer& state = self.bearers[bearer];
    state.fetch = 0;
    state.version = UINT32_MAX;  // the radio may have followed another list since
    if (!hook) return apiClient_EndObservation(&state.list);
    observe(&state.list, bearer, ENDPOINT_GROUPS, apiSubs_OnVersion);
}

void setFlagForItem(uint32_t bearer, uint32_t version, bool isTaken) {
    apiClient_Send({isTaken ? COAP_PUT : COAP_DELETE,
                    apiClient_Path(bearer, ENDPOINT_GROUPS, "/%u", version)});
}

// --- Diversion

void report(DiversionResult result) {
    if (self.resultHook) self.resultHook(result);
}

void apiSubs_OnResult(const ClientResponse& response, BearerTicket ticket) {
    if (ticket != self.diversion) return;
    if (response.code == COAP_CREATED || response.code == COAP_DELETED)
        return report(DIVERSION_DONE);
    report(response.code == COAP_NOT_FOUND ? DIVERSION_NOT_FOUND : DIVERSION_FAILED);
}

BearerRequest diversionRequest(CoapCode method, uint32_t bearer, const char* below) {
    self.diversion = apiClient_NewTicket(bearer);
    return {method, apiClient_Path(bearer, ENDPOINT_DIVERSION, below), apiSubs_OnResult,
            self.diversion};
}

void divert(const ApiAddress& target, uint32_t bearer) {
    const BearerRequest request = diversionRequest(COAP_PUT, bearer, "/own");
    api_AddressUri payload = {.has_uri = true};
    if (!addr_ToUri(payload.uri, sizeof payload.uri, target) ||
        !apiClient_SendPayload(request, payload)) {
        report(DIVERSION_FAILED);
    }
}

void cancelDiversion(uint32_t bearer, const char* which) {
    if (!apiClient_Send(diversionRequest(COAP_DELETE, bearer, which))) report(DIVERSION_FAILED);
}

}  // namespace

constexpr ApiFamily api_GroupSubscriptions = {.resources = resources};

void apiSubs_SetList(uint8_t count, ApiAddress* addresses) {
    osMsg_Call<setList>(TASK_ID_PERS, count, addresses);
}

void apiSubs_SetAffiliationHook(void (*hook)(const BearerAffiliations& groups)) {
    self.affiliationHook = hook;
}
void apiSubs_SetAffiliation(uint32_t bearer, bool on) {
    osMsg_Call<setAffiliation>(TASK_ID_PERS, bearer, on);
}

void apiSubs_SetListHook(BearerListHook hook, uint32_t bearer) {
    osMsg_Call<setListHook>(TASK_ID_PERS, hook, bearer);
}
void apiSubs_SetFlagForItem(uint32_t bearer, uint32_t version, bool isTaken) {
    osMsg_Call<setFlagForItem>(TASK_ID_PERS, bearer, version, isTaken);
}

void apiSubs_SetResultHook(void (*hook)(DiversionResult result)) { self.resultHook = hook; }
void apiSubs_RequestOwn(const ApiAddress& target, uint32_t bearer) {
    osMsg_Call<divert>(TASK_ID_PERS, target, bearer);
}
void apiSubs_CancelOwn(uint32_t bearer) {
    osMsg_Call<cancelDiversion>(TASK_ID_PERS, bearer, "/own");
}
void apiSubs_CancelIncoming(uint32_t bearer) {
    osMsg_Call<cancelDiversion>(TASK_ID_PERS, bearer, "/incoming");
}
