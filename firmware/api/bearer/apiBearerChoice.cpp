#include "api/bearer/apiBearerChoice.h"

#include "api/bearer/apiBearer.h"
#include "api/coap/coapExchange.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/networkMessages.h"

namespace {

constexpr char WRONG_INFO[] = "Wrong info in pb_BearerPreference";

enum UpdateResult : uint8_t { UPDATE_OPEN, UPDATE_REFUSED, UPDATE_DONE };

constinit struct {
    uint32_t preferred = BEARER_NONE;
    bool lasting;

    uint32_t target = BEARER_NONE;  // of the update under way, which ends with its request
    uint32_t request;
    UpdateResult result;
} self{};

bool isUpdating() { return self.target != BEARER_NONE && coap_IsWaiting(self.request); }

ApiResult getPreference(const ApiQuery&, api_BearerPreference& out) {
    if (isUpdating()) return API_WAIT;
    if (self.preferred == BEARER_NONE) return API_DONE;
    out = {.has_id = true, .has_lasting = true, .lasting = self.lasting};
    baseLib_StrlcpyUtf8(out.id, apiBearer_GetName(self.preferred), sizeof out.id);
    return API_DONE;
}

void api_SendBearerPreference(uint32_t target, bool lasting) {
    pers_PostFor(
        api_Requester(API_HOST_MESSAGES),
        FunctionRequest{.function = lasting ? FUNCTION_BEARER_CHOSEN : FUNCTION_BEARER_PREFERRED,
                        .action = FUNCTION_ON,
                        .parameter = static_cast<uint8_t>(target)});
}

ApiResult setPreference(const ApiQuery& query, const api_BearerPreference& in) {
    if (self.target != BEARER_NONE && query.number == self.request) {
        if (self.result == UPDATE_OPEN) return API_WAIT;
        self.target = BEARER_NONE;
        if (self.result == UPDATE_DONE) return API_DONE;
        return api_Refuse(COAP_UNAVAILABLE, "Preference update failed (%s)", in.id);
    }
    const bool leavesItOpen = in.id[0] == '\0' && in.lasting;
    const uint32_t target = leavesItOpen ? BEARER_ANY : apiBearer_FindByName(in.id);
    if (target == BEARER_NONE) return api_Refuse(COAP_BAD_REQUEST, WRONG_INFO);
    if (isUpdating()) return API_WAIT;
    self.target = target;
    self.request = query.number;
    self.result = UPDATE_OPEN;
    api_SendBearerPreference(target, in.lasting);
    return API_WAIT;
}

void takeResult(const BearerNotice& notice, bool isDone) {
    if (!api_IsFor(API_HOST_MESSAGES, notice) || self.result != UPDATE_OPEN) return;
    self.result = isDone ? UPDATE_DONE : UPDATE_REFUSED;
}

void apiBearer_OnPreferenceEvent(const BearerNotice& notice) {
    const bool isLasting = notice.status != BEARER_BY_NOBODY;
    switch (notice.event) {
        case BEARER_CHOICE_AUTOMATIC:
            self.lasting = isLasting;
            return;
        case BEARER_IN_USE:
            if (notice.bearer < BEARER_PLACES) self.preferred = notice.bearer;
            self.lasting = isLasting && notice.bearer != BEARER_ANY;
            return takeResult(notice, notice.bearer == self.target);  // another may have won
        case BEARER_AVAILABLE:
            if (self.preferred != BEARER_NONE || notice.bearer >= BEARER_PLACES) return;
            self.preferred = notice.bearer;
            self.lasting = true;
            return;
        case BEARER_SWITCH_FAILED:
            return takeResult(notice, false);
        case BEARER_GONE:
        case BEARER_SWITCH_BEGINS:
        case BEARER_CHOICE_BY_USER:
            return;
    }
}

constexpr ApiResource resources[] = {
    {.path = "bearer/v0/preference",
     .get = answers<getPreference>,
     .put = takes<setPreference>,
     .malformedText = WRONG_INFO},
};

constexpr MsgRow notices[] = {on<BearerNotice::ID, apiBearer_OnPreferenceEvent>};

}  // namespace

constexpr ApiFamily api_BearerChoice = {.resources = resources, .notices = notices};
