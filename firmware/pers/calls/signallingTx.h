// One piece of signalling on the air (sigTx_), such as the tones of a selective call: asks the CP
// task for it, and tries again when the channel has become free. How it has ended goes to txTurns.
// In the task PERS.
#pragma once
#include "cp/task/cpMessages.h"
#include "pers/calls/callRecords.h"

struct SigTxOps {       // each may be null
    void (*sending)();  // at every try
    void (*started)();
    void (*cancelling)();
    void (*finished)();  // whatever the outcome
};

// An immediate one doesn't wait for a busy channel. Its text stays where it is until it has ended.
// False: another one runs.
[[nodiscard]] bool sigTx_Start(const SignallingItem& item, bool immediate, const SigTxOps* ops);
bool sigTx_Abort();  // false: none runs
bool sigTx_IsBusy();
bool sigTx_WasOverCall();  // the last one began while somebody else's call may have been on the air
CallFailure sigTx_FailureOf(uint32_t reasons);  // TxRefusal
void sigTx_Retry(bool atOnce);                  // the channel is free
