// Asks a radio before calling it, and answers those who ask (OACSU: UU_V_Req and UU_Ans_Rsp), on a
// conventional DMR channel (dmrConv_). In the CP task.
#pragma once
#include "dmr/conventional/dmrMessages.h"
#include "dmr/formats/dmrCsbk.h"

// False: the channel is busy, and done isn't called.
[[nodiscard]] bool dmrConv_StartCallSetup(uint32_t target, uint32_t priority,
                                          void (*done)(DmrOutcome outcome));
void dmrConv_CallSetupStop();

void dmrConv_OnCallSetupRequest(const DmrVoiceRequest& request);
void dmrConv_OnCallSetupAnswer(const DmrVoiceAnswer& answer);
void dmrConv_OnCallSetupRefusal(const DmrNack& nack);

uint32_t dmrConv_PriorityOf(uint8_t serviceOptions);
uint8_t dmrConv_OptionsOf(uint32_t priority);
