#include "cp/signalling/mdc1200.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"

using Body = TaskMessageBody;
template <uint16_t... Ids>
static bool isOneOf(const Body& body) {
    return ((body.id == Ids) || ...);
}

// signalling/
const TransmitUser mdc_transmitUser{};
void mdc_LoadChannelSettings() {}
bool mdc_OnRxEvent(bool, uint16_t) { return false; }
void mdc_RequestBurst(const MdcRequest&) {}
void mdc_OnTransmitRequest(const TransmitRequest& request, const SignallingItem&) {
    cp_BuildTransmitRequest(request, TX_REFUSED_NO_SIGNALLING);
}

// speaker/, audio/
