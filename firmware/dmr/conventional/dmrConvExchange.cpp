#include "dmr/conventional/dmrConvExchange.h"

#include <algorithm>
#include <utility>

#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvTx.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"

namespace {

constexpr uint8_t ATTEMPTS = 2;
// Radios that have asked at the same moment, and so were not heard, don't do it again.
constexpr uint32_t SPREAD_MS = 600;

void tryAgain(TimeoutHolder* wait) {
    DmrExchange& exchange = *static_cast<DmrExchange*>(wait);
    exchange.isWaiting = false;
    const uint8_t most = exchange.hurryMs != 0 ? 1 : ATTEMPTS;
    const bool isLast = exchange.attempts >= most;
    if (isLast || !exchange.send()) {
        dmrExchange_End(exchange, DMR_NOT_ANSWERED);
    }
}

}  // namespace

bool dmrExchange_Start(DmrExchange& exchange) {
    exchange.callback = tryAgain;
    exchange.attempts = 0;
    exchange.hurryMs = 0;
    exchange.isWaiting = false;
    exchange.active = exchange.send();
    return exchange.active;
}

void dmrExchange_StartIn(DmrExchange& exchange, uint32_t ms) {
    exchange.active = exchange.isWaiting = true;
    exchange.sentMs = 0;  // no answer is due: Hurry() ends the wait at once
    dmrExchange_Await(exchange, ms);
}

void dmrExchange_Hurry(DmrExchange& exchange, uint32_t answerMs) {
    exchange.hurryMs = answerMs;
    if (!exchange.isWaiting || answerMs == 0) return;
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t dueMs = std::max(exchange.sentMs + answerMs, nowMs);
    if (dueMs < exchange.dueMs) dmrExchange_Await(exchange, static_cast<uint32_t>(dueMs - nowMs));
}

void dmrExchange_Await(DmrExchange& exchange, uint32_t ms) {
    exchange.dueMs = osClock_Milliseconds() + ms;
    baseLib_TimeoutArm(&exchange, std::max(ms, 1u));
}

void dmrExchange_OnSent(DmrExchange& exchange, uint32_t transmission, DmrJobResult result) {
    if (!exchange.active || transmission != exchange.transmission) return;
    exchange.attempts++;
    if (result == DMR_JOB_DONE) {
        const uint32_t waitMs = dmrConv_GetConfig().responseTimeoutMs + baseLib_Random(SPREAD_MS);
        dmrExchange_Await(exchange, exchange.hurryMs != 0 ? exchange.hurryMs : waitMs);
        exchange.isWaiting = true;
        exchange.sentMs = osClock_Milliseconds();
        if (exchange.sent) exchange.sent();
    } else if (result == DMR_JOB_NO_ACCESS) {
        dmrExchange_End(exchange, DMR_NO_REPEATER);
    } else {
        tryAgain(&exchange);
    }
}

void dmrExchange_End(DmrExchange& exchange, DmrOutcome outcome) {
    if (!std::exchange(exchange.active, false)) return;
    exchange.isWaiting = false;
    baseLib_TimeoutCancel(&exchange);
    dmrConv_Withdraw(exchange);
    exchange.ended(outcome);
}
