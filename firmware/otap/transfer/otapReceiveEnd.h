// How a reception ends: its blocks reach flash, the whole file is checked, and the server hears
// which blocks are missing, or that it is done or has failed. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapReceive.h"

// Steps and completions name their reception by its serial; it may be gone by then.
void otap_OnPartWritten(bool failed, uint32_t serial);
void otap_ReplyStep(uint32_t serial);
void otap_OnIdleEnd(uint32_t serial);

void otap_CheckWhenReady(OtapReception* reception);
void otap_ScheduleReplyStep(OtapReception* reception);
void otap_FinishReception(OtapReception* reception, OtapAbortCode code);  // as a failure

// Refuses a file; one refusal waits at a time.
void otap_QueueAbortReply(const OtapTransfer& transfer, OtapAbortCode code, uint32_t windowSeconds);
void otap_DropAbortReply();
