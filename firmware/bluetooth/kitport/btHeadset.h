// The radio as the audio gateway of one headset (HSP and HFP, asiHspAg_), and its audio link (SCO).
// Any task may ask.
#pragma once
#include "bluetooth/kitport/btRequest.h"

// Answers when the headset is connected, and with an error when that fails or ends. BT_BUSY while
// the one before is still being let go.
void bt_HspAgConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address);
void bt_HspAgConnectAudio(BtCallback callback, bool connect);  // ok: it is up

// Low energy, which this radio doesn't have: BT_NOT_OFFERED.
void bt_LeConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address);

// With the stack, in BLUETOOTH_MAIN.
void bt_HspAgOpen();
void asiHspAg_Finalize();
