#include "cp/signalling/selcall.h"

#include <algorithm>

#include "cp/channel/signallingMode.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/task/cpTask.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "settings/board.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t TONES = 16;

struct DecoderBlock {
    Be16 toneMs;
    Be16 gapMs;
    Be16 innerGapMs;
    Be16 middleHz;  // 0.1 Hz
    Be16 decoderValue;
    Be16 weights[TONES];
    Be16 lowestSteps[TONES];
    Be16 highestSteps[TONES];
};
static_assert(sizeof(DecoderBlock) == 106);

struct EncoderBlock {
    Be16 sentHz[TONES];
    Be16 mixingHz;
};
static_assert(sizeof(EncoderBlock) == 34);

constinit struct {
    const SelcallHooks* hooks;
    SelcallChannelParams config;
    DecoderBlock decoder;
    EncoderBlock encoder;
} self{};

// The longest run of gaps that something follows.
uint8_t selcall_GapRunLength(uint16_t calls) {
    uint8_t pattern[SELCALL_LONGEST_PATTERN];
    const uint16_t count =
        paramDb_ReadArray(selectiveCall_receivePattern, calls, std::span<uint8_t>(pattern));
    uint8_t run = 0, longest = 0;
    for (const uint8_t entry : std::span(pattern, count)) {
        if (entry != SELCALL_ENTRY_GAP) longest = std::max(longest, run);
        run = entry == SELCALL_ENTRY_GAP ? run + 1 : 0;
    }
    return longest;
}

uint16_t timingOf(uint16_t calls) {
    const uint32_t key = paramDb_ReadField(selectiveCall_key, calls);
    uint16_t first = 0, end = paramDb_RecordCount(table_callTiming);
    if (paramDb_FindValue(nullptr, callTiming_key, key, &first, &end)) return first;
    sysErr_Record(59, key);
    return 0;
}

uint8_t firstCodeOf(RadioChannel channel, ParamField toneString) {
    uint8_t codes[2];
    return dbGet_LinkedCodes(channel, toneString, codes, 1) != 0 ? codes[0]
                                                                 : uint8_t{SELCALL_NO_TONE};
}

// 8.192 for each 0.1 Hz above the middle. The DSP's phase wraps at 16 bits, and so does this.
uint16_t phaseStep(uint16_t hz, uint16_t middleHz) {
    return static_cast<uint16_t>(static_cast<int16_t>(hz - middleHz) * 33'554 >> 12);
}

void buildBlocks(const SelcallChannelParams& params) {
    const auto plan = [&](ParamField field, uint8_t code = 0) -> uint16_t {
        return paramDb_ReadField(field, params.tonePlan, code);
    };
    const uint16_t middleHz = plan(tonePlan_middleHz);
    self.encoder.mixingHz = paramDb_ReadField(toneLevels_mixingTone);
    self.decoder = {.toneMs = params.toneMs,
                    .gapMs = params.gapMs,
                    .innerGapMs = static_cast<uint16_t>(params.innerGaps * params.gapMs),
                    .middleHz = middleHz,
                    .decoderValue = plan(tonePlan_decoderValue)};
    for (uint8_t code = 0; code < TONES; code++) {
        self.encoder.sentHz[code] = plan(tonePlan_sentHz, code);
        self.decoder.weights[code] = plan(tonePlan_weight, code);
        self.decoder.lowestSteps[code] = phaseStep(plan(tonePlan_lowestHz, code), middleHz);
        self.decoder.highestSteps[code] = phaseStep(plan(tonePlan_highestHz, code), middleHz);
    }
}

void selcall_SendEncoderConfig() {
    if (dspCap_IsActive(DSP_CAP_SELCALL_ENCODER)) dsp_Cmd60(self.encoder);
}
void selcall_SendDecoderConfig() {
    if (!dspCap_IsActive(DSP_CAP_SELCALL_DECODER)) return;
    dsp_Cmd59(self.decoder);
    dsp_Cmd61();
}

void endTones() {
    if (cp_GetTaskState() == CP_TASK_CONVENTIONAL) convSig_DigitEndMarker();
}

}  // namespace

std::optional<uint8_t> selcall_CharToCode(char character) {
    for (uint8_t code = 0; code < CALL_CODE_END; code++) {
        if (dbGet_CodeChar(code) == character) return code;
    }
    return {};
}

void selcall_LoadChannelParams(RadioChannel channel, uint16_t profile,
                               SelcallChannelParams* params) {
    const uint16_t calls = dbGet_Signalling(profile);
    const uint16_t timing = timingOf(calls);
    params->tonePlan = paramDb_ReadField(callTiming_tonePlan, timing);
    params->toneMs = paramDb_ReadField(callTiming_toneMs, timing);
    params->gapMs = paramDb_ReadField(callTiming_gapMs, timing);
    params->leadMs = paramDb_ReadField(callTiming_leadMs, timing);
    params->tailMs = paramDb_ReadField(callTiming_tailMs, timing);
    params->firstToneFactor = paramDb_ReadField(callTiming_firstToneFactor, timing);
    params->groupCode = paramDb_ReadField(callTiming_groupCode, timing);
    params->repeatCode = paramDb_ReadField(callTiming_repeatCode, timing);
    params->plainGroupTone = paramDb_ReadField(callTiming_plainGroupTone, timing);
    params->singleToneMs = paramDb_ReadField(callTiming_singleToneMs, timing);

    params->hasGroupTone = firstCodeOf(channel, channel_groupTone) != SELCALL_NO_TONE;
    params->singleTone = firstCodeOf(channel, channel_singleTone);
    if (params->singleToneMs == 0) params->singleTone = SELCALL_NO_TONE;

    params->innerGaps = selcall_GapRunLength(calls);
    params->moreVariants = paramDb_ReadField(selectiveCall_shorterCalls, calls);
    params->partialMatch = paramDb_ReadField(selectiveCall_tellsOfNeighbours, calls);
    params->needsMark = paramDb_ReadField(selectiveCall_takesResets, calls);
    params->otherResult = paramDb_ReadField(selectiveCall_othersReset, calls);
    params->preambleOptional = paramDb_ReadField(selectiveCall_preambleOptional, calls);

    params->externalAudio = paramDb_ReadField(profile_hearsOwnSignalling, profile);
    params->countTones = paramDb_ReadField(profile_mutesSignalling, profile);
    params->holdTones = paramDb_ReadField(profile_mutesFromTone, profile);
    params->busyTime = paramDb_ReadField(profile_mutesWithinMs, profile);
}

void selcall_Configure(const SelcallChannelParams& params) {
    if (params.gapMs == 0) sysErr_Record(854);
    if (params.toneMs == 0) sysErr_Record(855);
    self.config = params;
    buildBlocks(params);
    dspCap_Register(DSP_CAP_SELCALL_ENCODER, selcall_SendEncoderConfig);
    dspCap_Register(DSP_CAP_SELCALL_DECODER, selcall_SendDecoderConfig);
    selcall_SendEncoderConfig();
    selcall_SendDecoderConfig();
}
const SelcallChannelParams& selcall_Config() { return self.config; }

void selcall_Reset(const SelcallHooks& hooks) { self.hooks = &hooks; }
const SelcallHooks* selcall_Hooks() { return self.hooks; }

void selcall_Start(RadioChannel channel, uint16_t profile) {
    selcall_StartReception(channel, dbGet_Signalling(profile));
    selcall_ForgetText();
}
void selcall_Stop() {
    selcall_StopReception();
    self.hooks = nullptr;
    self.config.busyTime = 0;
}

void selcall_MarkDecoderFeature() { dspCap_Enable(DSP_CAP_SELCALL_DECODER); }
void selcall_MarkEncoderFeature() { dspCap_Enable(DSP_CAP_SELCALL_ENCODER); }

void selcall_RequestDecodeRoute() {
    audioRoute_Row63On();
    audioRoute_SelectRxAudio();
    audioRoute_RefreshReceive();
}
// The DSP no longer tells of the end of a tone that it has heard.
void selcall_ReleaseDecodeRoute() {
    audioRoute_Row63Off();
    audioRoute_RefreshReceive();
    osMsg_Call<endTones>(TASK_ID_CP);
}

uint16_t selcall_DigitTime() { return std::max(self.config.toneMs, self.config.gapMs); }
void selcall_SetTimes(uint16_t toneMs, uint16_t gapMs) {
    if (gapMs == 0) sysErr_Record(2646);
    if (toneMs == 0) sysErr_Record(2647);
    self.config.toneMs = toneMs;
    self.config.gapMs = gapMs;
    dsp_Cmd67(toneMs, gapMs);
}
uint16_t selcall_BusyValue() { return self.config.busyTime; }
