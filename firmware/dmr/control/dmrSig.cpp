#include "dmr/control/dmrSig.h"

#include <algorithm>
#include <utility>

#include "dmr/control/dmrLink.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrRx.h"
#include "dmr/control/dmrSys.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/formats/dmrTrace.h"
#include "dmr/mac/dmrMacTx.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/terminalEvents.h"

namespace {

constexpr uint8_t MOST_TRIES = 3;
constexpr uint32_t LONGEST_WAIT_MS = 3000;  // the timeslots are reserved meanwhile
constexpr BitField udtGroup{0, 1};
constexpr BitField udtDestination{16, 24};

using SentFn = void (*)(bool sent);

void onWaitedTooLong(TimeoutHolder*);

constinit struct {
    struct {
        DmrSigDone done;  // null: none is under way
        DmrSigBlocks blocks;
        DmrSigOptions options;
        uint16_t channelWord;
        uint8_t tries;
        uint8_t sentCount;
    } send;
    struct {
        SentFn done;  // null: the MAC has nothing of ours
        uint16_t channelWord;
        uint16_t job;
    } transmission;
    TimeoutHolder wait{.callback = onWaitedTooLong};
    struct {
        DmrSigBlocks blocks;  // none: no answer waits
        uint16_t channelWord;
        DmrTiming moment;
    } answer;
} self{};

// --- One transmission

DmrPduKind pduKindOf(const DmrSigBlocks& blocks) {
    if (blocks.kind == DMR_C_UDTHU || blocks.kind == DMR_C_DGNAHU) return DMR_PDU_UDT;
    if (blocks.kind == DMR_USBD) return DMR_PDU_USBD;
    if (blocks.count > 1) return DMR_PDU_MBC;
    if (blocks.kind == DMR_PREAMBLE || blocks.kind == DMR_SIG_VOICE_HEADER)
        return DMR_PDU_RAW_BURST;
    return DMR_PDU_CSBK;
}

void trace(uint16_t channelWord, const DmrSigBlocks& blocks) {
    DmrPduKind kind = blocks.kind == DMR_PREAMBLE ? DMR_PDU_CSBK : pduKindOf(blocks);
    DmrTraceVoice voice = DMR_TRACE_NO_VOICE;
    if (blocks.kind == DMR_SIG_VOICE_HEADER) {
        kind = DMR_PDU_VOICE;
        voice = DMR_TRACE_VOICE_HEADER;
    }
    for (size_t i = 0; i < blocks.count; i++) {
        const std::span block{&blocks.octets[i * DMR_BLOCK_SIZE], DMR_BLOCK_SIZE};
        dmr_CsbkTraceName(kind, channelWord, block, DMR_TRACE_SENT, voice);
    }
}

void tell(SentFn done, bool sent) { done(sent); }

void onLinkDone(const DmrJobEnd& end) {
    if (!self.transmission.done || end.id != self.transmission.job) return;  // of before a stop
    baseLib_TimeoutCancel(&self.wait);
    const auto [done, channelWord, job] = std::exchange(self.transmission, {});
    const bool sent = end.result == DMR_JOB_DONE;
    if (sent && dmrCtl_SlotStatus(channelWord) != DMR_ROLE_SECOND_SLOT) callMgr_TermPostSendSaved();
    dmrProc_Submit<tell>(DMR_PROC_SIGNALLING_SENT, channelWord, done, sent);
}

void onWaitedTooLong(TimeoutHolder*) {
    dmrMac_CancelData(self.transmission.job, DMR_CANCEL_WITHDRAWN);
}

void transmit(uint16_t channelWord, const DmrSigBlocks& blocks, const DmrSigOptions& options,
              SentFn done) {
    if (self.transmission.done) sysErr_FatalStop(blocks.kind, self.transmission.job);
    if ((options.atOnce || options.noRetry) && dmrMacTx_HasJobs()) return done(false);
    dmrSig_CancelAnswer();
    trace(channelWord, blocks);
    DmrSendRequest request{
        .channelWord = channelWord,
        .kind = pduKindOf(blocks),
        .flags = DMR_DATA_RATE_1_2,
        .payload = baseLib_BufChainNewCopy(blocks.octets, blocks.count * DMR_BLOCK_SIZE),
        .burstParameter = !options.noRetry,
        .timing = options.reference,
        .serviceValue = options.linkOption,
        .params = {.isVoiceHeader = blocks.kind == DMR_SIG_VOICE_HEADER},
        .done = onLinkDone};
    if (request.kind == DMR_PDU_UDT) {
        request.destination =
            static_cast<uint32_t>(baseLib_BitFieldRead(udtDestination, blocks.octets));
        if (baseLib_BitFieldRead(udtGroup, blocks.octets)) request.flags |= DMR_DATA_GROUP;
    }
    dmrProc_ReserveSlots(channelWord, DMR_PROC_SIGNALLING_SENT);
    baseLib_TimeoutArm(&self.wait, LONGEST_WAIT_MS);
    self.transmission = {done, channelWord, dmrMac_SendData(request)};
    if (self.transmission.job == 0) onLinkDone({.result = DMR_JOB_FAILED});
}

// --- A message, with its retries and repeats

void report(DmrSigDone done, DmrSigResult result) { done(result); }

void finish(DmrSigResult result) {
    hunt_StartFrameTimer();
    std::exchange(self.send.done, nullptr)(result);
}

void onSendResult(bool sent) {
    auto& send = self.send;
    if (!send.done) sysErr_FatalStop(sent);
    if (!sent) {
        const bool hasOneTry = send.options.noRetry || send.options.atOnce;
        if (send.tries >= MOST_TRIES || hasOneTry) return finish(DMR_SIG_FAILED);
        send.tries++;
        return dmrSig_SendBlocks(send.channelWord, send.blocks, send.options, onSendResult);
    }
    if (++send.sentCount >= send.options.sendCount) return finish(DMR_SIG_DONE);
    dmrSig_SendBlocks(hunt_GetCurrentChannel(), send.blocks, send.options, onSendResult);
}

void send(uint16_t channelWord, const DmrSigBlocks& blocks, const DmrSigOptions& options,
          DmrSigDone done) {
    if (self.send.done) return osMsg_Call<report>(TASK_ID_CP, done, DMR_SIG_BUSY);
    if (blocks.count == 0) return osMsg_Call<report>(TASK_ID_CP, done, DMR_SIG_NOT_BUILT);
    self.send = {
        .done = done, .blocks = blocks, .options = options, .channelWord = channelWord, .tries = 1};
    hunt_RestartFrameTimer();  // the radio is deaf while it transmits
    dmrSig_SendBlocks(channelWord, blocks, options, onSendResult);
}

// --- The answer that waits

void onAnswerMoment(bool missed) {
    const auto answer = self.answer;
    dmrSig_CancelAnswer();
    if (missed) return;
    send(answer.channelWord, answer.blocks, {.noRetry = true, .reference = answer.moment},
         dmrSig_IgnoreResult);
}

void arm(const DmrSigBlocks& blocks, uint16_t channelWord, DmrTiming moment) {
    if (moment.frame == dmrRx_LastReference(1).frame) {  // too soon to be waited for
        sysErr_Record(82, moment.frame);
        return;
    }
    if (blocks.count == 0) return;
    self.answer = {blocks, channelWord, moment};
    dmrMacRx_SetTimingCheck(moment, onAnswerMoment);
    dmrHook_Set(dmrSig_CancelAnswer, channelWord);
}

}  // namespace

DmrSigOptions dmrSig_AsAnswer() { return {.noRetry = true, .reference = dmrRx_LastReference(1)}; }

DmrSigBlocks dmrSig_Build(DmrMsgKind kind, const void* fields, size_t fieldsSize) {
    DmrSigBlocks blocks{.kind = kind};
    if (kind == DMR_SIG_VOICE_HEADER) {
        std::ranges::copy(dmrLc_BuildVoiceUser(*static_cast<const DmrLcVoiceUser*>(fields)),
                          blocks.octets);
        blocks.count = 1;
        return blocks;
    }
    uint8_t* octets = nullptr;
    blocks.count = static_cast<uint8_t>(dmrMsg_BuildFrom(kind, fields, fieldsSize, &octets));
    std::copy_n(octets, blocks.count * DMR_BLOCK_SIZE, blocks.octets);
    osHeap_Free(octets);
    return blocks;
}

void dmrSig_SendBlocks(uint16_t channelWord, const DmrSigBlocks& blocks,
                       const DmrSigOptions& options, void (*done)(bool sent)) {
    if (!done) sysErr_FatalStop(blocks.kind);
    dmrProc_Submit<transmit>(DMR_PROC_SEND_SIGNALLING, DMR_SLOTS, channelWord, blocks, options,
                             done);
}

void dmrSig_SendFrom(uint16_t channelWord, DmrMsgKind kind, const void* fields, size_t fieldsSize,
                     const DmrSigOptions& options, DmrSigDone done) {
    if (!done) {
        sysErr_Record(94, kind);
        return;
    }
    send(channelWord, dmrSig_Build(kind, fields, fieldsSize), options, done);
}

void dmrSig_Acknowledge(DmrMsgKind kind, uint8_t reason, uint32_t target, DmrSigDone done) {
    const DmrAck ack{{{}, target, hunt_GetOwnTrunkAddress().value},
                     static_cast<uint8_t>(hunt_GetCurrentSystemNumber() >> 2 & 0x3F),
                     reason};
    dmrSig_Send(hunt_GetCurrentChannel(), kind, ack, dmrSig_AsAnswer(), done);
}

void dmrSig_ArmAnswer(const DmrAck& ack, uint16_t channelWord, DmrTiming moment) {
    arm(dmrSig_Build(DMR_C_ACKU, &ack, sizeof ack), channelWord, moment);
}
void dmrSig_ArmAnswer(const DmrUsbd& data, uint16_t channelWord, DmrTiming moment) {
    arm(dmrSig_Build(DMR_USBD, &data, sizeof data), channelWord, moment);
}
void dmrSig_CancelAnswer() {
    self.answer = {};
    dmrMacRx_ClearTimingCheck();
    dmrHook_Clear();
}

void dmrSig_Reset() {
    dmrSig_CancelAnswer();
    baseLib_TimeoutCancel(&self.wait);
    self = {};
}
