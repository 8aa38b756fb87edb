#include "service/handlers/cmdDsp.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "cp/audio/audioOut.h"
#include "cp/task/dspEvents.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"
#include "platform/BaseLibrary/timeout.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

void onSilence(TimeoutHolder*) {
    sidata_ReplyTextFinal(SICCTM_CMD_ID_DSP_QUERY, "DSP response timeout.");
}

constinit struct {
    TimeoutHolder query = {.callback = onSilence};
    bool hasReadOnce;
} self{};

void onQueryAnswer(const Be16& word) {
    baseLib_TimeoutCancel(&self.query);
    cctm_FinishWithValues(SICCTM_CMD_ID_DSP_QUERY, {uint16_t{word}});
}

constexpr DspEventRow events[] = {dsp_EventFor<86, TASK_ID_CP, onQueryAnswer>};

constexpr const char* debugHelp[] = {
    "DSP_DEBUG_COMMAND",
    " 701 n1      -  OUTPUT_AUDIO_BOOST. n1 = Q2.13 scalar ",
};

[[gnu::format(printf, 2, 3)]] void say(const TestCommandBlock& command, const char* format, ...) {
    char line[80];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    sidata_ReplyTextInterim(command.commandId, line);
}

void showPeaks(const TestCommandBlock& command) {
    const DspLoadPeaks load = dsp_ReadLoadPeaks();
    const DspStackMargins stacks = dsp_ReadStackMargins();
    say(command, "Peak : Baseband = %3u out of 500", unsigned{load.baseband});
    say(command, "Peak : Rx Vocoder = %4u out of 20000", unsigned{load.receiveVocoder});
    say(command, "Peak : Tx Vocoder = %4u out of 20000", unsigned{load.transmitVocoder});
    say(command, "Unused Primary Stack size   = %4u out of %4u", unsigned{stacks.primary},
        DSP_PRIMARY_STACK);
    say(command, "Unused Secondary Stack size = %4u out of %4u", unsigned{stacks.secondary},
        DSP_SECONDARY_STACK);
}

void showPresent(const TestCommandBlock& command) {
    uint16_t loads[4];
    uint16_t freeWords[2];
    dsp_Cmd94(loads);
    dsp_Cmd95(freeWords);
    say(command, "Current : Baseband peak %3u out of 500", loads[0]);
    say(command, "Current : Rx Vocoder peak %4u out of 20000", loads[1]);
    say(command, "Current : Tx Vocoder peak %4u out of 20000", loads[3]);
    say(command, "Unused Stack size    = %4u out of %4u", freeWords[0], DSP_PRIMARY_STACK);
    say(command, "Unused SysStack size = %4u out of %4u", freeWords[1], DSP_SECONDARY_STACK);
}

void showLink(const TestCommandBlock& command) {
    const DspEchoStats echo = dsp_EchoStats();
    say(command, "Number of Messages Received = %u", echo.answers);
    say(command, "Number of Rx Message Errors = %u", echo.wrong);
    say(command, "Number of Messages Lost = %u", echo.lost);
    say(command, "Average return journey time = %u uS", echo.averageUs);
    say(command, "Maximum return journey time = %u uS", echo.maximumUs);
    say(command, "Minimum return journey time = %u uS", echo.minimumUs);
}

}  // namespace

void cmdDsp_Load(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) return showPeaks(command);
    switch (sidata_GetSigned(command.parameters, 0)) {
        case 0:
            return showPresent(command);
        case 1:
            dsp_ClearLoadPeaks();
            dsp_ClearStackMargins();
            return;
    }
    result.status = TEST_STATUS_BAD_PARAMETER;
}

void cmdDsp_LinkStatistics(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) return showLink(command);
    if (sidata_GetSigned(command.parameters, 0) == 1) return dsp_EchoStart();
    dsp_EchoStop();
}

void cmdDsp_EnterTestMode() { dsp_AddEvents(events); }

void cmdDsp_Query(const TestCommandBlock&, TestCommandResult& result) {
    constexpr uint32_t PATIENCE_MS = 2000;
    if (cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    dsp_Cmd124();
    baseLib_TimeoutArm(&self.query, PATIENCE_MS);
    cctm_AnswerLater(result);
}

void cmdDsp_Deviation(const TestCommandBlock& command, TestCommandResult& result) {
    const bool transmits = command.commandId == SICCTM_CMD_ID_DSP_VALUE_3_9;
    if (cctm_Count(command) == 0) {
        return cctm_AnswerValues(result, {transmits ? dsp_Cmd3() : dsp_Cmd2()});
    }
    (transmits ? dsp_Cmd9 : dsp_Cmd8)(static_cast<uint16_t>(cctm_Value(command)));
    result.status = TEST_STATUS_OK;
}

void cmdDsp_Version(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Value(command) != 0) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    char text[DSP_VERSION_LENGTH + 1];
    cp_ReadDspVersion(text);
    std::ranges::replace(text, ',', '\r');
    sidata_ReplyTextInterim(command.commandId, text);
    result.status = TEST_STATUS_OK;
}

void cmdDsp_Debug(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_AnswerLines<debugHelp>(result);
    result.status = TEST_STATUS_OK;
    const auto first = static_cast<uint16_t>(cctm_Value(command, 0));
    if (cctm_Count(command) == 1) return audioOut_SetBoostOverride(static_cast<int16_t>(first));
    dsp_Cmd91(first, static_cast<uint16_t>(cctm_Value(command, 1)));
}

void cmdDsp_ReadOnce(const TestCommandBlock& command, TestCommandResult& result) {
    const bool reads = cctm_Value(command) == 1;
    if (!std::exchange(self.hasReadOnce, reads) && reads) say(command, "%u", dsp_Cmd115());
    result.status = TEST_STATUS_OK;
}
