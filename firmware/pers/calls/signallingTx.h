// One signalling item on the air. In the task PERS.
#pragma once

void sigTx_Retry(bool atOnce);  // the channel is free
bool sigTx_IsBusy();
