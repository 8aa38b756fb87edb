// The channel of the radio's own DMR MAC: tunes, measures, opens the DSP's modem, and tells the
// channel's user what is heard there. A stop or a new start waits for what is under way. In the CP
// task.
#pragma once
#include "dmr/mac/dmrMac.h"

void dmrMacCh_Start(const DmrChannelParams& params);
void dmrMacCh_Stop();
void dmrMacCh_Close(void (*closed)());
void dmrMacCh_AddTimeslot(uint16_t slots);
void dmrMacCh_RemoveTimeslot(uint16_t slots);

bool dmrMacCh_IsIdle();
bool dmrMacCh_TakesJobs();
bool dmrMacCh_HasSync();
bool dmrMacCh_MayRepeaterSleep();  // at any moment, or it does
void dmrMacCh_OnSpeechSent();      // amid which nobody has listened to the repeater
uint16_t dmrMacCh_ChannelWord();   // with the timeslots in use
DmrChannelMode dmrMacCh_Mode();
DmrLinkMode dmrMacCh_LinkMode();

void dmrMac_ReportChannelEvent(uint16_t channelWord, DmrChannelEvent event,
                               DmrSyncValue value = DMR_SYNC_NONE);

// Called each time that the modem finds sync.
void dmrMacCh_SetSyncHook(void (*found)());
void dmrMacCh_ClearSyncHook();

// From the jobs.
void dmrMacCh_PostWorkPresent();
void dmrMacCh_PostNoWork();

// From the RF section and the DSP.
enum DmrSyncKind : uint16_t {
    DMR_HEARS_VOICE,
    DMR_HEARS_DATA,
    DMR_HEARS_NOTHING,
    DMR_HEARS_OTHER_SIGNAL,
    DMR_HEARS_UNKNOWN,
};
void dmrMacCh_OnAcquisition(bool failed);
void dmrMacCh_OnSync(uint16_t slots, DmrSyncKind kind, uint16_t syncParameter, uint16_t colourCode);
void dmrMacCh_OnSignal(uint16_t slots, const DmrSignal& signal);
void dmrMacCh_OnBurst(uint16_t slots, DmrTiming timing, const DmrBurst& burst, bool bad);
