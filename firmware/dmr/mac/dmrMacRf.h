// Receiver, transmitter and DSP on their way into DMR and out of it. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"
#include "rf/synth/rfPath.h"

// Tunes both directions and switches the receiver on; ends with dmrMacCh_OnAcquisition.
void dmrMacRf_SetUp(const DmrChannelParams& params);
void dmrMacRf_SetPowerRow(uint32_t row);  // of the present channel

// Around the DSP's modem. The two requests answer in IO_HI.
void dmrMacRf_Prepare();
void dmrMacRf_OpenRequest(RfPathCallback done);
void dmrMacRf_ReleaseRequest(RfPathCallback done);
void dmrMacRf_Release();
