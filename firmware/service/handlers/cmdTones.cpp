#include "service/handlers/cmdTones.h"

#include <cctype>
#include <cstring>
#include <string_view>

#include "cp/channel/channelParams.h"
#include "cp/channel/signallingMode.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/signalling/toneBurst.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/dspFunctions.h"
#include "pers/core/testEntry.h"
#include "platform/BaseLibrary/timeout.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

void cctm_RunToneSequence(TimeoutHolder*);

constinit struct {
    char text[SIDATA_LONGEST_SHORT_TEXT + 1];
    size_t position;
    uint16_t toneMs;
    uint16_t gapMs;
    TimeoutHolder next = {.callback = cctm_RunToneSequence};
} self{};

uint16_t wordOf(const TestCommandBlock& command, size_t index) {
    return static_cast<uint16_t>(cctm_Value(command, index));
}

// --- CTCSS and DCS

void stopEncoder() {
    const bool isCode = subSig_EncoderType() == SUB_SIG_CODE;
    if (dspCap_IsActive(isCode ? DSP_CAP_CODE_ENCODER : DSP_CAP_TONE_ENCODER)) subSig_EncoderStop();
    subSig_EncoderRoutesOff();
}

bool isDecoded() { return subSig_DecoderResult() == SUB_SIG_PRESENT; }

void dspFuncA_ReportResult(SubSigResult) {
    sidata_ReplyValue(SICCTM_CMD_ID_DSP_FUNCTION_A_REPORTING, isDecoded());
}

// --- Tone bursts

struct BurstItem {
    int32_t number;
    const char* name;
    uint16_t SibtConfig::*member;
    int32_t scale = 1;                       // of what is stored to what is typed
    uint16_t SibtConfig::*second = nullptr;  // null: the item is one value
};
constexpr BurstItem encoderItems[] = {
    {1, "Frequency", &SibtConfig::sendHz},
    {2, "Duration", &SibtConfig::sendMs},
    {3, "Lead In Delay", &SibtConfig::leadMs},
};
constexpr BurstItem decoderItems[] = {
    {1, "Mixing Frequency", &SibtConfig::mixingHz, 10},
    {2, "Lower Frequency Bound", &SibtConfig::lowestHz},
    {3, "Upper Frequency Bound", &SibtConfig::highestHz},
    {4, "Bandwidth", &SibtConfig::wide},
    {5, "Confidence time tone, gap", &SibtConfig::toneConfidenceMs, 1,
     &SibtConfig::gapConfidenceMs},
    {6, "Duration", &SibtConfig::holdMs},
};
constexpr int32_t ITEM_APPLY = 99;

void showItem(const BurstItem& item, TestCommandResult& result) {
    const SibtConfig& config = sibt_Config();
    sidata_PrintfText(result.values, "%s. %d", item.name, config.*item.member / item.scale);
    if (item.second) sidata_AppendPrintf(result.values, " %d", config.*item.second);
}

bool setItem(const BurstItem& item, const TestCommandBlock& command) {
    const size_t count = cctm_Count(command);
    if (count != (item.second ? 3 : 2)) return false;
    for (size_t i = 1; i < count; i++) {
        if (!sidata_SignedInRange(command.parameters, i, 0, UINT16_MAX / item.scale)) return false;
    }
    SibtConfig config = sibt_Config();
    config.*item.member = static_cast<uint16_t>(cctm_Value(command, 1) * item.scale);
    if (item.second) config.*item.second = wordOf(command, 2);
    sibt_StageConfig(config);
    return true;
}

void serveItem(std::span<const BurstItem> items, const TestCommandBlock& command,
               TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (cctm_Value(command) == ITEM_APPLY) return sibt_ApplyConfig(sibt_Config());
    for (const BurstItem& item : items) {
        if (item.number != cctm_Value(command)) continue;
        if (cctm_Count(command) == 1) return showItem(item, result);
        if (setItem(item, command)) return;
    }
    result.status = TEST_STATUS_BAD_PARAMETER;
}

// --- A text as tones

void cctm_RunToneSequence(TimeoutHolder*) {
    const char character = self.text[self.position++];
    const auto code = selcall_CharToCode(character);
    if (!code) {
        sigTone_Stop();
        return cctm_Finish(SICCTM_CMD_ID_TONE_SEQUENCE,
                           character == '\0' ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER);
    }
    if (code == SELCALL_GAP) {
        sigTone_Stop();
    } else {
        sigTone_Start(*code);
    }
    baseLib_TimeoutArm(&self.next, code == SELCALL_GAP ? self.gapMs : self.toneMs);
}

}  // namespace

void cmdTones_ResumeSubAudible(const TestCommandBlock&, TestCommandResult& result) {
    SubSigResume what{};  // neither runs now: they start when they are next due
    const SwitchingState state = cp_SwitchingState();
    if (state == SWITCHING_RECEIVES_BUSY) what = SUB_SIG_RESUME_DECODER;
    if (state == SWITCHING_TRANSMITS) what = SUB_SIG_RESUME_ENCODER;
    if (state == SWITCHING_KEYS_UP) what = SUB_SIG_RESUME_ENCODER_QUIETLY;
    if (subSig_Resume(what)) cp_StartSubAudibleEncoder();
    result.status = TEST_STATUS_OK;
}

void cmdTones_IsDecoded(const TestCommandBlock&, TestCommandResult& result) {
    cctm_AnswerValues(result, {isDecoded()});
}

void cmdTones_Encoder(const TestCommandBlock& command, TestCommandResult& result) {
    const bool starts = cctm_Value(command) == 1;
    if (starts && !cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    result.status = TEST_STATUS_OK;
    stopEncoder();
    if (!starts) return subSig_EncoderConfigure({});

    SubSigConfig config{.parameter = wordOf(command, 3), .level = wordOf(command, 4)};
    if (command.commandId == SICCTM_CMD_ID_DSP_FUNCTION_B1) {
        config.type = SUB_SIG_TONE;
        config.tone = wordOf(command, 1);
        config.toneForm = wordOf(command, 2);
    } else {
        config.type = SUB_SIG_CODE;
        config.code = wordOf(command, 1);
        config.polarity = wordOf(command, 2);
    }
    subSig_EncoderConfigure(config);
    dspCap_ActivateTransmit();
    subSig_EncoderRoutesOn();
    cp_StartSubAudibleEncoder();
}

void cmdTones_Decoder(const TestCommandBlock& command, TestCommandResult& result) {
    const bool starts = cctm_Value(command) == 1;
    if (starts && cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    result.status = TEST_STATUS_OK;
    subSig_DecoderStop();
    if (!starts) return subSig_DecoderConfigure({});

    if (command.commandId == SICCTM_CMD_ID_DSP_FUNCTION_A1) {
        subSig_DecoderConfigure({.type = SUB_SIG_TONE,
                                 .tone = wordOf(command, 1),
                                 .parameter = static_cast<uint8_t>(wordOf(command, 3)),
                                 .toneForm = wordOf(command, 2)});
    } else {
        subSig_DecoderConfigure({.type = SUB_SIG_CODE,
                                 .code = wordOf(command, 1),
                                 .polarity = wordOf(command, 2),
                                 .parameter = wordOf(command, 3)});
    }
    subSig_DecoderStart();
}

void cmdTones_DecoderReports(const TestCommandBlock& command, TestCommandResult& result) {
    subSig_SetTypeCallback(cctm_Value(command) == 1 ? dspFuncA_ReportResult : nullptr);
    result.status = TEST_STATUS_OK;
}

// PERS answers when the carrier has ended, or was refused.
void cmdTones_SendBurst(const TestCommandBlock& command, TestCommandResult& result) {
    if (cp_IsTransmitBusy() || !cp_CanTune() || ctxParam_ContextKind() == CONTEXT_DMR) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    osMsg_Call<sysman_SetPendingTestCommand>(TASK_ID_PERS, command.commandId);
    cp_PostTestTransmit(nullptr);
    cctm_AnswerLater(result);
}

void cmdTones_BurstEncoder(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) != 0) return serveItem(encoderItems, command, result);
    sidata_ReplyTextInterim(command.commandId,
                            "SIBT Encoder Configuration\r361 1 Frequency - Hz*10\r"
                            "361 2 Duration - milliseconds\r361 3 Lead in delay - milliseconds");
    cctm_AnswerText(result, "361 99 Set up SIBT Encoder");
}

void cmdTones_BurstDecoder(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) > 1 && cctm_Value(command) == ITEM_APPLY) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (cctm_Count(command) != 0) return serveItem(decoderItems, command, result);
    sidata_ReplyTextInterim(command.commandId,
                            "SIBT Decoder Configuration\r362 1 Mixing Frequency - Hz\r"
                            "362 2 Lower Freq Bounds - Hz*10\r362 3 Upper Freq Bounds - Hz*10");
    cctm_AnswerText(result,
                    "362 4 Bandwidth 0 = Narrow, 1 = Wide\r362 5 Confidence Time - Tone Gap\r"
                    "362 6 Duration - milliseconds\r362 99 Set up SIBT Decoder");
}

void cmdTones_Sequence(const TestCommandBlock& command, TestCommandResult& result) {
    if (convSig_Mode() != SIGNALLING_MODE_SELCALL) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    self.toneMs = sidata_FirstInt16(command.parameters);
    self.gapMs = sidata_SecondInt16(command.parameters);
    strcpy(self.text, sidata_ShortString(command.parameters));
    self.position = 0;
    // From a tick on, so that the first tone is as long as the others.
    baseLib_TimeoutArm(&self.next, 1);
    cctm_AnswerLater(result);
}

void cmdTones_CallPattern(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr std::string_view letters = "RCS-";  // by SelcallEntry
    const std::string_view text = sidata_GetText(command.parameters);
    uint8_t entries[SELCALL_LONGEST_PATTERN];
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (text.size() > std::size(entries)) return;
    for (size_t i = 0; i < text.size(); i++) {
        const size_t entry = letters.find(static_cast<char>(toupper(text[i])));
        if (entry == letters.npos) return;
        entries[i] = static_cast<uint8_t>(entry);
    }
    selcall_LoadPattern({entries, text.size()});
    result.status = TEST_STATUS_OK;
}

void cmdTones_CallTimes(const TestCommandBlock& command, TestCommandResult& result) {
    if (convSig_Mode() != SIGNALLING_MODE_SELCALL) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    selcall_SetTimes(wordOf(command, 0), wordOf(command, 1));
    result.status = TEST_STATUS_OK;
}
