#include "api/core/apiClaim.h"

#include <utility>

#include "api/coap/coapClient.h"

namespace {

constexpr uint32_t BETWEEN_QUESTIONS_MS = 60'000;

// An answer may come too late: the claim has ended meanwhile, or is a new one.
void onAnswer(const ClientResponse& response, uintptr_t argument) {
    auto* claim = reinterpret_cast<ApiClaim*>(argument);
    if (!std::exchange(claim->asks, false)) return;
    if (response.code == COAP_NO_RESPONSE) return claim->onAbandoned();
    baseLib_TimeoutArm(claim, BETWEEN_QUESTIONS_MS);
}

void ask(TimeoutHolder* holder) {
    auto* claim = static_cast<ApiClaim*>(holder);
    claim->asks = true;
    api_ClientPing(claim->application, onAnswer, reinterpret_cast<uintptr_t>(claim));
}

}  // namespace

void apiClaim_Begin(ApiClaim* claim, const ApiQuery& request, void (*onAbandoned)()) {
    claim->callback = ask;
    claim->application = *request.peer;
    claim->onAbandoned = onAbandoned;
    claim->asks = false;
    baseLib_TimeoutArm(claim, BETWEEN_QUESTIONS_MS);
}

void apiClaim_End(ApiClaim* claim) {
    if (!claim->callback) return;  // it hasn't begun yet
    claim->asks = false;
    baseLib_TimeoutCancel(claim);
}
