#include "otap/transfer/otapBearers.h"

#include <algorithm>
#include <span>

#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"
#include "platform/sysErr.h"

namespace {

constexpr size_t MOST_BEARERS = 18;  // a link on each serial channel, and two of DMR
constexpr uint32_t NO_BEARER = 0;
enum Error : int { ERROR_NOT_CONFIGURED = 1, ERROR_TOO_MANY };

struct OtapBearer {
    uint32_t id;
    OtapBearerInfo info;
};

constinit struct {
    OtapBearer bearers[MOST_BEARERS];
    size_t count;
    bool selects;
    uint32_t entityAddress;
    uint32_t active;
} self{};

std::span<OtapBearer> listed() { return {self.bearers, self.count}; }
OtapBearer* find(uint32_t id) {
    const auto found = std::ranges::find(listed(), id, &OtapBearer::id);
    return found == listed().end() ? nullptr : &*found;
}

bool isBetter(const OtapBearer& a, const OtapBearer& b) {
    if (a.info.metric != b.info.metric) return a.info.metric < b.info.metric;
    return a.info.bitsPerSecond > b.info.bitsPerSecond;
}

void otap_SelectActiveBearer() {
    if (!self.selects) return;
    const OtapBearer* best =
        self.count == 0 ? nullptr : &*std::ranges::min_element(listed(), isBetter);
    if (best && best->id == self.active) return;
    otap_CloseUdpBearer();
    self.active = NO_BEARER;
    if (!best) return;
    if (!otap_ConfigureUdpBearer(self.entityAddress, best->id, best->info)) {
        sysErr_Record(ERROR_NOT_CONFIGURED, best->id, best->info.profile);
        return;
    }
    self.active = best->id;
    otap_Log(OTAP_LOG_NORMAL, "Bearer %x is active using profile %d", best->id, best->info.profile);
}

void onUp(uint32_t id, OtapBearerInfo info) {
    otap_Log(OTAP_LOG_NORMAL, "Bearer %x is up using profile %d metric %u", id, info.profile,
             info.metric);
    OtapBearer* place = find(id);
    if (!place && self.count == MOST_BEARERS) {
        sysErr_Record(ERROR_TOO_MANY, id);
        return;
    }
    if (!place) place = &self.bearers[self.count++];
    *place = {id, info};
    otap_SelectActiveBearer();
}

void onDown(uint32_t id) {
    otap_Log(OTAP_LOG_NORMAL, "Bearer %x is down", id);
    if (OtapBearer* place = find(id)) *place = self.bearers[--self.count];
    otap_SelectActiveBearer();
}

}  // namespace

void otap_PostBearerUp(uint32_t id, const OtapBearerInfo& info) { otap_Post<onUp>(id, info); }
void otap_PostBearerDown(uint32_t id) { otap_Post<onDown>(id); }

bool otap_HasBearer(uint32_t id) {
    const SchedulerLock lock;
    return find(id) != nullptr;
}

void otap_EnableBearers(uint32_t entityAddress) {
    self.selects = true;
    self.entityAddress = entityAddress;
    otap_SelectActiveBearer();
}

void otap_DestroyBearers() {
    otap_CloseUdpBearer();
    self = {};
}
