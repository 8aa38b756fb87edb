#include "api/bearer/bearerState.h"

#include <utility>

#include "api/bearer/apiClient.h"
#include "api/resources/apiLocation.h"
#include "platform/osClock.h"

namespace {

struct Activation {
    BearerTicket ticket;  // 0: none is under way
    uint32_t registration;
    BearerGrant grant;
    BearerGrantHook answered;
};

struct Bearer {
    Activation activation;
    BearerObservation network;
    BearerObservation radio;
    uint32_t networkKind;  // the last one that it has named
};

using LocationHook = void (*)(BearerResult result, uint32_t reportKind, uint32_t bearer);

constinit struct {
    Bearer bearers[BEARER_PLACES];
    void (*networkHook)(uint32_t bearer, const BearerNetwork& network);
    void (*radioHook)(uint32_t bearer, const BearerSignal& signal);
    LocationHook locationHook;
} self{};

Bearer& bearerAt(uint32_t bearer) {
    if (bearer >= BEARER_PLACES) sysErr_FatalStop(bearer, BEARER_PLACES);
    return self.bearers[bearer];
}

// --- Presence

void onActivated(const ClientResponse& response, BearerTicket ticket) {
    const uint32_t bearer = apiClient_BearerOf(ticket);
    if (ticket != bearerAt(bearer).activation.ticket) return;
    const Activation asked = std::exchange(bearerAt(bearer).activation, {});
    const bool isSame = asked.registration == apiBearer_RegistrationNumber(bearer);
    asked.answered(bearer, isSame && response.code == COAP_CHANGED, asked.grant);
}

// The last word counts: a bearer that has yet to answer that it is released can be taken again.
void bearerCtl_Activate(uint32_t bearer, BearerGrant grant, BearerGrantHook answered) {
    const Activation asked = {apiClient_NewTicket(bearer), apiBearer_RegistrationNumber(bearer),
                              grant, answered};
    api_BearerActivation payload = {.has_present = true, .present = grant == BEARER_TAKEN};
    pbw_SetText(&payload.has_id, payload.id, apiBearer_GetName(bearer));
    const BearerRequest request = {COAP_PUT, apiClient_Path(bearer, ENDPOINT_PRESENCE), onActivated,
                                   asked.ticket};
    if (!apiClient_SendPayload(request, payload)) return answered(bearer, false, grant);
    bearerAt(bearer).activation = asked;
}

// --- Network and signal

NetworkCondition serviceOf(const api_RadioNetworkStatus& status) {
    constexpr uint32_t FULL = 1, LIMITED = 3, UNREGISTERED = 7;
    const bool isRegistered = status.detail != UNREGISTERED;
    if (status.sub_detail == FULL) {
        return isRegistered ? NETWORK_IN_SERVICE : NETWORK_UNREGISTERED;
    }
    if (status.sub_detail != LIMITED) return NETWORK_NO_SERVICE;
    return isRegistered ? NETWORK_CUT_OFF : NETWORK_UNREGISTERED_CUT_OFF;
}

void bearerStatus_OnNetworkStatus(const ClientResponse& response, uintptr_t argument) {
    constexpr uint32_t kinds[] = {0, 2, 1, 4, 3, 5};
    const auto bearer = static_cast<uint32_t>(argument);
    uint32_t& kind = bearerAt(bearer).networkKind;
    BearerNetwork network = {.state = NETWORK_NO_SERVICE};
    api_RadioNetworkStatus status{};
    if (apiClient_Read(response, &status) && status.name[0] != '\0') {
        network = {.isValid = true, .state = serviceOf(status)};
        baseLib_StrlcpyUtf8(network.name, status.name, sizeof network.name);
        if (status.type != 0 && status.type < std::size(kinds)) kind = kinds[status.type];
    }
    network.networkKind = kind;
    if (self.networkHook) self.networkHook(bearer, network);
}

void bearerStatus_OnRadioStatus(const ClientResponse& response, uintptr_t bearer) {
    BearerSignal signal{};
    api_RadioStatus status{};
    if (!response.payload.empty() && apiClient_Read(response, &status)) {
        signal = {.isValid = true,
                  .rssi = static_cast<int16_t>(status.rssi),
                  .percent = static_cast<uint16_t>(status.percent),
                  .quality = static_cast<uint16_t>(status.level),
                  .transmitting = status.transmitting};
        baseLib_StrlcpyUtf8(signal.label, status.name, sizeof signal.label);
    }
    if (self.radioHook) self.radioHook(static_cast<uint32_t>(bearer), signal);
}

void poll(BearerObservation* observation, const ObservationSpec& spec, bool on) {
    if (!on) return apiClient_EndObservation(observation);
    if (apiClient_Observe(observation, spec)) return;
    sysErr_Record(COAP_NOT_FOUND, spec.path.bearer, spec.path.endpoint);
}

void bearerStatus_SetNetworkObservation(uint32_t bearer, bool on) {
    if (!on) bearerAt(bearer).networkKind = 0;
    poll(&bearerAt(bearer).network,
         {apiClient_Path(bearer, ENDPOINT_NETWORK), bearerStatus_OnNetworkStatus, bearer,
          PACE_LATEST, true},
         on);
}

void bearerStatus_SetRadioObservation(uint32_t bearer, bool on) {
    poll(&bearerAt(bearer).radio,
         {apiClient_Path(bearer, ENDPOINT_RADIO), bearerStatus_OnRadioStatus, bearer,
          PACE_EVERY_CHANGE, true},
         on);
}

// --- Positions

void reportLocation(BearerResult result, uint32_t reportKind, uint32_t bearer) {
    if (self.locationHook) self.locationHook(result, reportKind, bearer);
}

void onLocationTaken(const ClientResponse& response, uintptr_t kindAndBearer) {
    BearerResult result = BEARER_RESULT_REFUSED;
    if (response.code == COAP_CREATED) result = BEARER_RESULT_DONE;
    if (response.code == COAP_FORBIDDEN) result = BEARER_RESULT_FORBIDDEN;
    if (response.code == COAP_UNAVAILABLE || response.code == COAP_NO_RESPONSE) {
        result = BEARER_RESULT_NO_SERVICE;
    }
    reportLocation(result, static_cast<uint32_t>(kindAndBearer / BEARER_PLACES),
                   kindAndBearer % BEARER_PLACES);
}

void bearerLoc_Send(const BearerLocation& location) {
    constexpr uint8_t kinds[BEARER_REPORT_KINDS + 1] = {0, 15, 13, 1, 5,  2,  3,  4,
                                                        6, 7,  8,  9, 10, 11, 12, 14};
    api_BearerLocationReport report = {
        .has_location = true,
        .has_to = true,
        .has_kind = true,
        .kind = location.reportKind < std::size(kinds) ? kinds[location.reportKind] : 0u,
        .has_emergency = true,
        .emergency = location.emergency};
    apiLocation_Fill(&report.location, location.position,
                     osClock_Milliseconds() - location.measuredMs);
    const BearerRequest request = {COAP_POST, apiClient_Path(location.bearer, ENDPOINT_LOCATION),
                                   onLocationTaken,
                                   location.reportKind * BEARER_PLACES + location.bearer};
    if (!addr_ToUri(report.to, sizeof report.to, location.to) ||
        !apiClient_SendPayload(request, report)) {
        reportLocation(BEARER_RESULT_FAILED, location.reportKind, location.bearer);
    }
}

void setLocationHook(LocationHook hook) { self.locationHook = hook; }

}  // namespace

void bearerCtl_PostActivate(uint32_t bearer, BearerGrant grant, BearerGrantHook answered) {
    osMsg_Call<bearerCtl_Activate>(TASK_ID_PERS, bearer, grant, answered);
}

void apiBearer_SetNetworkHook(void (*hook)(uint32_t bearer, const BearerNetwork& network)) {
    self.networkHook = hook;
}
void apiBearer_SetRadioHook(void (*hook)(uint32_t bearer, const BearerSignal& signal)) {
    self.radioHook = hook;
}
void bearerStatus_PostNetworkObservation(uint32_t bearer, bool on) {
    osMsg_Call<bearerStatus_SetNetworkObservation>(TASK_ID_PERS, bearer, on);
}
void bearerStatus_PostRadioObservation(uint32_t bearer, bool on) {
    osMsg_Call<bearerStatus_SetRadioObservation>(TASK_ID_PERS, bearer, on);
}

void bearerLoc_PostSetHook(LocationHook hook) { osMsg_Call<setLocationHook>(TASK_ID_PERS, hook); }
void bearerLoc_PostSend(const BearerLocation& location) {
    osMsg_Call<bearerLoc_Send>(TASK_ID_PERS, location);
}
