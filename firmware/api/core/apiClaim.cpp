#include "api/core/apiClaim.h"

#include <algorithm>
#include <utility>

#include "api/coap/coapClient.h"

namespace {

using Holder = ApiClaim::Holder;

constexpr uint32_t BETWEEN_QUESTIONS_MS = 60'000;

void leave(Holder& holder) {
    if (!std::exchange(holder.claim, nullptr)) return;
    holder.asks = false;
    baseLib_TimeoutCancel(&holder);
}

// An answer may come too late: the claim has ended meanwhile, or is a new one.
void onAnswer(const ClientResponse& response, uintptr_t argument) {
    auto* holder = reinterpret_cast<Holder*>(argument);
    if (!std::exchange(holder->asks, false)) return;
    if (response.code != COAP_NO_RESPONSE) return baseLib_TimeoutArm(holder, BETWEEN_QUESTIONS_MS);
    const ApiClaim& claim = *holder->claim;
    leave(*holder);
    if (std::ranges::all_of(claim.holders, [](const Holder& one) { return !one.claim; })) {
        claim.onAbandoned();
    }
}

void ask(TimeoutHolder* timeout) {
    auto* holder = static_cast<Holder*>(timeout);
    holder->asks = true;
    api_ClientPing(holder->application, onAnswer, reinterpret_cast<uintptr_t>(holder));
}

// The application's own place, or a free one.
Holder& placeFor(const CoapPeer& application, ApiClaim& claim) {
    for (Holder& holder : claim.holders) {
        if (holder.claim && holder.application == application) return holder;
    }
    const auto free = std::ranges::find(claim.holders, nullptr, &Holder::claim);
    return free == std::end(claim.holders) ? claim.holders[0] : *free;
}

}  // namespace

void apiClaim_Begin(ApiClaim* claim, const ApiQuery& request, void (*onAbandoned)()) {
    claim->onAbandoned = onAbandoned;
    Holder& holder = placeFor(*request.peer, *claim);
    holder.callback = ask;
    holder.claim = claim;
    holder.application = *request.peer;
    holder.asks = false;
    baseLib_TimeoutArm(&holder, BETWEEN_QUESTIONS_MS);
}

void apiClaim_End(ApiClaim* claim) {
    for (Holder& holder : claim->holders) leave(holder);
}
