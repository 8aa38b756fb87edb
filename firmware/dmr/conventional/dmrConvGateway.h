// The telephone gateway of a conventional DMR channel (dmrConv_): dialled digits go to it, it
// answers with a call, and a release ends that. Both end with dmrConv_ServiceFinished. In the CP
// task.
#pragma once
#include "dmr/formats/dmrCsbk.h"

constexpr uint8_t DMR_GATEWAY_FID = 0x58;
constexpr size_t DMR_MOST_DIGITS = 34;

[[nodiscard]] bool dmrConv_SendDigits(const char* digits);  // with '*' and '#'
void dmrConv_SendRelease();
void dmrConv_GatewayStop();

void dmrConv_GatewayCallArrived();
void dmrConv_OnGatewayRefusal(const DmrNack& nack);
