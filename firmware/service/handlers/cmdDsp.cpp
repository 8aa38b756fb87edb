#include "service/handlers/cmdDsp.h"

#include <cstdarg>
#include <cstdio>

#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"

namespace {

constexpr unsigned PRIMARY_STACK = 2560;
constexpr unsigned SECONDARY_STACK = 1536;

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
        PRIMARY_STACK);
    say(command, "Unused Secondary Stack size = %4u out of %4u", unsigned{stacks.secondary},
        SECONDARY_STACK);
}

void showPresent(const TestCommandBlock& command) {
    uint16_t loads[4];
    uint16_t freeWords[2];
    dsp_Cmd94(loads);
    dsp_Cmd95(freeWords);
    say(command, "Current : Baseband peak %3u out of 500", loads[0]);
    say(command, "Current : Rx Vocoder peak %4u out of 20000", loads[1]);
    say(command, "Current : Tx Vocoder peak %4u out of 20000", loads[3]);
    say(command, "Unused Stack size    = %4u out of %4u", freeWords[0], PRIMARY_STACK);
    say(command, "Unused SysStack size = %4u out of %4u", freeWords[1], SECONDARY_STACK);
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
    sidata_GetSigned(command.parameters, 0) == 1 ? dsp_EchoStart() : dsp_EchoStop();
}
