// All that the radio's own DMR MAC transmits is a job. One runs at a time, burst by burst: the step
// of its kind is called with each event, until it gives a result. In the CP task.
#pragma once
#include "dmr/data/dmrPkt.h"
#include "dmr/mac/dmrMac.h"

enum DmrJobRank : uint8_t { DMR_RANK_LAST, DMR_RANK_USUAL, DMR_RANK_FIRST };

struct DmrTxJob : DmrDataJob {
    DmrJobRank rank = DMR_RANK_USUAL;
    uint8_t burstParameter = 1;
    DmrTiming timing;
    uint16_t serviceCode;
    uint16_t unconfirmed;
    DmrTxParams params;
    DmrSpeechRequest speech;
    DmrJobDone done;

    // The queue's own.
    uint16_t id;
    bool isEnding;    // speech, whose end has been asked for
    uint8_t wakeUps;  // of the repeater
    DmrTxJob* next;
};

enum DmrTxEvent : uint8_t {
    DMR_TX_START,
    DMR_TX_SENT,
    DMR_TX_NOT_SENT,
    DMR_TX_TIME_OVER,  // for an answer
    DMR_TX_ANSWERED,
    DMR_TX_VOICE_STARTED,
    DMR_TX_VOICE_NOT_STARTED,
    DMR_TX_VOICE_END_WANTED,
    DMR_TX_VOICE_STOPPED,
    DMR_TX_REPEATER_AWAKE,
    DMR_TX_REPEATER_ASLEEP,  // still
    DMR_TX_CANCEL,
};

uint16_t dmrMacTx_SendData(const DmrSendRequest& request);
bool dmrMacTx_CancelData(uint16_t id, DmrCancelReason reason);

// Takes a copy, and its payload. Gives the id; 0: the channel doesn't run.
[[nodiscard]] uint16_t dmrMacTx_Queue(const DmrTxJob& job);
uint16_t dmrMacTx_ServiceCode(uint8_t serviceValue);
bool dmrMacTx_HasJobs();

DmrTxJob* dmrMacTx_Speech();  // null: there is none, or it is ending
void dmrMacTx_EndSpeech(DmrTxJob* job);

// For the job that runs now; a later one doesn't get it.
void dmrMacTx_PostEvent(DmrTxEvent event);

// From the DSP.
void dmrMacTx_OnTxResult(uint16_t failure, bool ofVoice);
void dmrMacTx_OnSlotEvent(uint16_t slots);

// --- For the steps

DmrJobResult dmrMacTx_SendBurst(const DmrTxJob& job, const DmrBurst& burst);  // DMR_JOB_GOES_ON

// Preambles, which count down to the job's last block. SendRepeat gives false when all are out.
void dmrMacTx_SetRepeat(const DmrTxJob& job, bool firstTry);
[[nodiscard]] bool dmrMacTx_SendRepeat(const DmrTxJob& job, unsigned blocksBehind);
