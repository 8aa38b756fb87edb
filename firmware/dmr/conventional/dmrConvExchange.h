// A request of one CSBK that is sent, waited for, and sent once more (dmrExchange_). In the CP
// task.
#pragma once
#include "dmr/conventional/dmrMessages.h"
#include "dmr/mac/dmrMac.h"
#include "platform/BaseLibrary/timeout.h"

struct DmrExchange : TimeoutHolder {
    bool (*send)();  // a DmrConvTransmission for this exchange; false: the channel is busy
    void (*ended)(DmrOutcome outcome);
    void (*sent)();  // its answer is awaited now; may be null
    bool active;
    bool isWaiting;  // for its answer, or until others are through
    uint8_t attempts;
    uint32_t transmission;  // the latest one, by number
    uint64_t sentMs;        // when its answer became due
    uint64_t dueMs;         // when it is sent again, or has ended
    uint32_t hurryMs;       // 0: none
};

// False: it wasn't sent, and ended isn't called.
[[nodiscard]] bool dmrExchange_Start(DmrExchange& exchange);
void dmrExchange_StartIn(DmrExchange& exchange, uint32_t ms);  // once Start() has failed
// The user waits to speak: it isn't sent again, and is answered so soon behind its end or not at
// all. 0: he waits no longer.
void dmrExchange_Hurry(DmrExchange& exchange, uint32_t answerMs);
// How long it waits for its answer from now on.
void dmrExchange_Await(DmrExchange& exchange, uint32_t ms);
// From dmrConvTx.
void dmrExchange_OnSent(DmrExchange& exchange, uint32_t transmission, DmrJobResult result);
void dmrExchange_End(DmrExchange& exchange, DmrOutcome outcome);  // nothing, if it isn't active
