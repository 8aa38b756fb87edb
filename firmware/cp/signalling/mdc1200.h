// MDC1200: bursts of data that say who talks. Their sender is mdc_transmitUser. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

void mdc_LoadChannelSettings();
// A received word; the first is what the modem has taken for a sync word. True: more are wanted.
bool mdc_OnRxEvent(bool isFirst, uint16_t word);
bool mdc_HasOverJustEnded();  // its talker has said so: his carrier will be gone soon
void mdc_OnTransmitRequest(const TransmitRequest& request, const SignallingItem& item);

enum MdcRequestKind : uint32_t { MDC_CONFIRMS_KILL, MDC_CONFIRMS_REVIVAL, MDC_WITH_HEADER };
struct MdcRequest {
    MdcRequestKind requestKind;
    uint16_t unit;
    uint16_t header;  // its two bytes as MDC1200 names them: operation and argument
};
void mdc_RequestBurst(const MdcRequest& request);  // any task
