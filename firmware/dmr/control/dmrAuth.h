// Challenge and response on a tier III system (ETSI TS 102 361-4, RC4 with a key of 128 bits). A
// radio without a key of its own derives one from its serial number. In the CP task.
#pragma once
#include "dmr/control/dmrSig.h"
#include "dmr/conventional/dmrKeys.h"

constexpr uint32_t DMR_HIGHEST_CHALLENGE = 0xFFFCDF;  // above it stand the gateways
using DmrAuthKey = std::array<uint8_t, DMR_AUTH_KEY_SIZE>;

DmrAuthKey dmrAuth_HashWithSalt(uint32_t systemValue);
uint32_t dmrAuth_ComputeResponse(uint32_t challenge, const DmrAuthKey& key);
uint32_t dmrAuth_DeriveKeyFromSystem(uint32_t challenge);  // the response with this radio's key
[[nodiscard]] bool dmrAuth_CheckResponse(uint32_t challenge, uint32_t response);

void dmrAuth_SendResponse(uint32_t challenge, DmrSigDone done);
void dmrAuth_OnAhoy(const DmrMsg& ahoy);  // in service

[[nodiscard]] bool dmrAuth_SelfTest();
