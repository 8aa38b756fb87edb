// The channels of an MPT1327 system: the MPT task asks for one and waits, the CP task enters it as
// a context and reports its first level. The modem can be lent to a data-link port for a moment.
#pragma once
#include "platform/osMsg.h"

// --- In the MPT task

// Always followed by one MptTuned. Only traffic channels have the band's CTCSS tones.
void mpt_TuneChannel(uint16_t channel, bool isTraffic);
bool mpt_IsCarrierThere();      // as that has found it
void mpt_ReleaseRfCallbacks();  // and the modem, when MPT1327 stops

// Waits until the borrower has done, at most 6 s; retune is called when the modem is back.
void mpt_LendModem(void (*retune)());
bool mpt_IsModemSuspended();  // any task

// --- In the CP task

void mpt_PostLockSemaphore();  // the receiver is out of lock: no level will come
void mpt_CpPoll();             // the synthesizers are out of lock
void mpt_StopCpPoll();
bool mptTune_HandleMessage(const TaskMessageBody& body);
