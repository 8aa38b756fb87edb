#include "api/resources/apiNet.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "cp/channel/presentChannel.h"
#include "pers/channel/scanControl.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/networkMessages.h"
#include "platform/osClock.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t REST_MS = 1000;  // between two answers to those who ask

enum NetworkStatus : uint32_t {
    NETWORK_NONE,
    NETWORK_SCAN_LIST_CHANNEL,
    NETWORK_CHANNEL,
    NETWORK_SCANNING,
    NETWORK_VOTING,
    NETWORK_TRUNKED,
};

// What applications hear of a trunked system's service.
struct Service {
    NetworkCondition state;
    uint32_t detail;
    uint32_t subDetail;
};
constexpr Service services[] = {{NETWORK_IN_SERVICE, 1, 1},
                                {NETWORK_NO_SERVICE, 5, 0},
                                {NETWORK_CUT_OFF, 1, 2},
                                {NETWORK_UNREGISTERED, 7, 1},
                                {NETWORK_UNREGISTERED_CUT_OFF, 7, 2}};
const Service* findService(NetworkCondition state) {
    const Service* service = std::find_if(std::begin(services), std::end(services),
                                          [=](const Service& row) { return row.state == state; });
    return service == std::end(services) ? nullptr : service;
}

struct Network {
    bool trunked;  // the radio's own system
    bool limited;
    bool restricted;
    NetworkCondition service = NETWORK_NO_SERVICE;
    uint32_t networkKind;
    char name[51];
    char configuredName[51];
};

struct Status {
    NetworkStatus status;
    uint32_t detail;
    uint32_t subDetail;
    uint32_t networkType;
    char name[51];
    char configuredName[51];
    bool operator==(const Status&) const = default;
};

constinit struct {
    Network networks[4];  // by bearer
    uint32_t current;
    bool switching;  // to another bearer
    ChannelEntry channel = PARAM_NO_RECORD;
    bool channelIsTrunked;
    bool channelInScanList;
    std::optional<Status> told;
    uint64_t answeredMs;
    uint32_t hasWaited;  // the last request that was put off
} self{};

Network& networkOf(uint32_t bearer) {
    if (bearer >= std::size(self.networks)) sysErr_FatalStop(bearer, std::size(self.networks));
    return self.networks[bearer];
}

// --- What the messages add up to

bool isVoting() {
    uint16_t kind;
    return dbGet_FindScanListKind(persScan_ActiveList(), &kind) && kind == SCAN_LIST_KIND_VOTE;
}

NetworkStatus statusOf(const Network& network) {
    if (network.trunked) return NETWORK_TRUNKED;
    if (persScan_IsActive()) {
        if (isVoting()) return NETWORK_VOTING;
        if (!persScan_IsStopped()) return NETWORK_SCANNING;
    }
    if (self.channel == PARAM_NO_RECORD) return NETWORK_NONE;
    if (self.channelIsTrunked) return NETWORK_TRUNKED;
    return self.channelInScanList ? NETWORK_SCAN_LIST_CHANNEL : NETWORK_CHANNEL;
}

uint32_t detailOf(const Network& network, NetworkStatus status) {
    if (status == NETWORK_NONE) return 0;
    if (status != NETWORK_TRUNKED || network.restricted) return 6;
    return findService(network.service)->detail;
}

uint32_t subDetailOf(const Network& network, NetworkStatus status) {
    if (status != NETWORK_TRUNKED) return 0;
    if (network.restricted) return 3;
    const uint32_t subDetail = findService(network.service)->subDetail;
    return subDetail == 1 && network.limited ? 2 : subDetail;
}

uint32_t typeOf(const Network& network) {
    constexpr uint32_t types[] = {0, 2, 1, 4, 3, 5};
    return network.networkKind < std::size(types) ? types[network.networkKind] : 0;
}

Status describe(const Network& network) {
    const NetworkStatus status = statusOf(network);
    Status out = {.status = status,
                  .detail = detailOf(network, status),
                  .subDetail = subDetailOf(network, status),
                  .networkType = typeOf(network)};
    baseLib_StrlcpyUtf8(out.name, network.name, sizeof out.name);
    baseLib_StrlcpyUtf8(out.configuredName, network.configuredName, sizeof out.configuredName);
    return out;
}

void fill(api_RadioNetworkStatus* out, const Status& status) {
    *out = {.has_status = true,
            .status = status.status,
            .has_detail = true,
            .detail = status.detail,
            .has_sub_detail = true,
            .sub_detail = status.subDetail,
            .has_type = true,
            .type = status.networkType,
            .has_name = true,
            .has_configured_name = true};
    baseLib_StrlcpyUtf8(out->name, status.name, sizeof out->name);
    baseLib_StrlcpyUtf8(out->configured_name, status.configuredName, sizeof out->configured_name);
}

void check(uint32_t bearer) {
    if (self.switching || bearer != self.current) return;
    const Status now = describe(networkOf(bearer));
    if (self.told == now) return;
    self.told = now;
    coap_ResourceChanged(API_NETWORK_PATH);
}

// --- Messages

void checkOwn() { check(0); }

void onSelection(const SelectionNotice& notice) {
    self.channel = notice.channel;
    self.channelIsTrunked = notice.signalling == CHANNEL_SIGNALS_TRUNKED;
    self.channelInScanList = notice.inScanList;
    checkOwn();
}

void onState(const NetworkState& notice) {
    Network& network = networkOf(notice.bearer);
    if (!findService(notice.state)) return;  // it says something else
    network.service = notice.state;
    check(notice.bearer);
}

void onDetails(const NetworkDetails& notice) {
    Network& network = networkOf(notice.bearer);
    network.trunked = radioSvc_QueryProviderValue16() == CHANNEL_OF_SYSTEM;
    network.limited = notice.mode;
    network.restricted = notice.modeWord != 0;
    network.networkKind = notice.networkKind;
    const char* name = notice.name.length > 0 ? notice.name.text : "";
    baseLib_StrlcpyUtf8(network.configuredName, name, sizeof network.configuredName);
    check(notice.bearer);
}

void onBearer(const BearerNotice& notice) {
    if (notice.bearer >= std::size(self.networks)) return;
    switch (notice.event) {
        case BEARER_SWITCH_BEGINS:
            self.switching = true;
            return;
        case BEARER_SWITCH_FAILED:
            self.switching = false;
            return;
        case BEARER_IN_USE:
            self.switching = false;
            self.current = notice.bearer;
            break;
        case BEARER_AVAILABLE:
            break;
        case BEARER_GONE:
        case BEARER_CHOICE_AUTOMATIC:
        case BEARER_CHOICE_BY_USER:
            return;
    }
    Network& network = networkOf(notice.bearer);
    network.networkKind = notice.networkKind;
    baseLib_StrlcpyUtf8(network.name, notice.name, sizeof network.name);
    check(notice.bearer);
}

// --- The resource

// Whoever asks too soon waits, but once only. Observers hear at once.
ApiResult getStatus(const ApiQuery& query, api_RadioNetworkStatus& out) {
    const uint64_t nowMs = osClock_Milliseconds();
    if (query.number > self.hasWaited && nowMs < self.answeredMs + REST_MS) {
        self.hasWaited = query.number;
        return API_WAIT;
    }
    self.answeredMs = nowMs;
    if (self.told) fill(&out, *self.told);
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = API_NETWORK_PATH, .observable = true, .get = answers<getStatus>},
};

constexpr MsgRow notices[] = {
    on<ChannelName::ID, checkOwn>,        on<CallProgress::ID, checkOwn>,
    on<ZoneName::ID, checkOwn>,           on<NetworkDetails::ID, onDetails>,
    on<SelectionNotice::ID, onSelection>, on<NetworkState::ID, onState>,
    on<BearerNotice::ID, onBearer>,
};

}  // namespace

constexpr ApiFamily api_Network = {.resources = resources, .notices = notices};

void apiNet_FillStatus(api_RadioNetworkStatus* out, uint32_t bearer, bool withConfiguredName) {
    fill(out, describe(networkOf(bearer)));
    out->has_configured_name = withConfiguredName;
}
