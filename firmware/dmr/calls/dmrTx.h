// Speech on the payload channel of a trunked DMR call (dmrTx_, dmrCall_): the link control before
// and behind the radio's own, and that of others. In the CP task.
#pragma once

// When the MAC has been opened, and before it is closed.
void dmrCall_AttachMac();
void dmrCall_DetachMac();

void dmrTx_SetReceiving(bool on);  // the calls have started, or stop

// The steps of a transmission; each ends in an event of the traffic channel's machine.
void dmrTx_PrepareAndStart();
void dmrTx_Start();  // behind a probe
void dmrTx_EndVoice();

bool dmrTx_HasJustBegun();  // too late for a call that others were ending

void dmrTx_OpenMicrophone();
