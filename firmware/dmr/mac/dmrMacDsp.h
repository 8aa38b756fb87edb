// The DSP's DMR modem: the MAC's commands to it, and its events. A command that has no answer after
// half a second stops the radio. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

void dmrMacDsp_AddEvents();

void dmrMacDsp_SetConfig(const DmrMacConfig& config);
void dmrMacDsp_Open(void (*done)(bool opened));  // done may be null, as with the next one
void dmrMacDsp_Close(void (*done)(bool closed));
void dmrMacDsp_ClearCallbacks();
bool dmrMacDsp_IsOpen();

void dmrMacDsp_StartSlot(uint16_t slots, bool isReverseChannel, uint16_t mode, uint16_t acquisition,
                         uint16_t colourCode);
void dmrMacDsp_StopSlot(uint16_t slots);

struct DmrBurstOrder {  // where and how a burst goes out
    uint16_t channelWord;
    uint8_t burstParameter = 1;
    DmrTiming timing;
    uint16_t serviceCode;
    uint16_t terminatorMode;
    uint16_t unconfirmed;
};
// The outcome goes to dmrMacTx_OnTxResult, as does that of the beginning of speech.
void dmrMacDsp_SendBurst(const DmrBurstOrder& order, const DmrBurst& burst);

void dmrMacDsp_StartVoice(uint16_t channelWord, uint16_t serviceCode, uint16_t terminatorMode);
void dmrMacDsp_StopVoice(uint16_t channelWord);  // at the end of the superframe
void dmrMacDsp_SendEmbedded(uint16_t channelWord, const DmrBurst& linkControl,
                            const DmrBurst& parameters);

bool dmrMacDsp_Transmits();  // a burst or speech, whose end is still to be reported

void dmrMacDsp_SetFrame(uint16_t number);  // counts timeslots; for a modem other than the DSP
enum DmrFrameDistance : uint8_t { DMR_FRAME_NOW, DMR_FRAME_SOON, DMR_FRAME_MISSED };
DmrFrameDistance dmrMacDsp_FrameDistance(DmrTiming timing);
