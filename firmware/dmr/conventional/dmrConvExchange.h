// A request of one CSBK that is sent, waited for, and sent once more (dmrExchange_). In the CP
// task.
#pragma once
#include "dmr/conventional/dmrMessages.h"
#include "dmr/mac/dmrMac.h"
#include "platform/BaseLibrary/timeout.h"

struct DmrExchange : TimeoutHolder {
    bool (*send)();  // whose result comes to dmrExchange_OnSent; false: the channel is busy
    void (*ended)(DmrOutcome outcome);
    bool active;
    uint8_t attempts;
};

// False: it wasn't sent, and ended isn't called.
[[nodiscard]] bool dmrExchange_Start(DmrExchange& exchange);
void dmrExchange_OnSent(DmrExchange& exchange, DmrJobResult result);
void dmrExchange_End(DmrExchange& exchange, DmrOutcome outcome);  // nothing, if it isn't active
