#include "otap/update/otapConsole.h"

#include <cstdlib>
#include <string_view>

#include "otap/transfer/otapLog.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapRegions.h"

namespace {

constexpr char HELP[] =
    "OTAP commands: \ractivate <sufi>, rollback <sufi>\rlog [0-3] (0=Verbose, 3=None)\roverlay";

template <bool Rollback>
void start(TestCommandResult& result, uintptr_t sufi) {
    const bool starts = otap_RunForced(Rollback, static_cast<uint32_t>(sufi));
    result.status = starts ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
    sidata_Init(result.values, sidata_FLAVOUR_STRING);
}

// Whether it can be is known in FS_CLIENT.
TestStatus startThere(bool rollback, const char* sufi, TestCommandResult& result) {
    result.final = false;
    result.continuation = {TASK_ID_FS_CLIENT, rollback ? start<true> : start<false>,
                           strtoul(sufi, nullptr, 16)};
    return TEST_STATUS_OK;
}

TestStatus log(const char* wanted, SidataContainer& text) {
    if (wanted) {
        const unsigned long level = strtoul(wanted, nullptr, 10);
        if (level > OTAP_LOG_NONE) return TEST_STATUS_BAD_PARAMETER;
        if (!otap_SetLogLevel(static_cast<OtapLogLevel>(level))) return TEST_STATUS_REFUSED;
    }
    sidata_AppendPrintf(text, "Log level: %u", otap_GetLogLevel());
    return TEST_STATUS_OK;
}

void tellPair(const char* name, OtapStatusPair pair, SidataContainer& text) {
    sidata_AppendPrintf(text, "%s: %c%c%c", name, otap_HasPreviousImage(pair) ? 'B' : 'b',
                        otap_IsUpdateReady(pair) ? 'L' : 'l', otap_IsOnTrial(pair) ? 'P' : 'p');
}

TestStatus run(const SidataContainer& line, TestCommandResult& result) {
    SidataContainer& text = result.values;
    const size_t count =
        sidata_HasFlavour(line, sidata_FLAVOUR_COMMAND_LINE) ? sidata_ArgCount(line) : 0;
    if (count == 0) {
        sidata_SetText(text, HELP);
        return TEST_STATUS_OK;
    }
    const std::string_view keyword = sidata_GetArg(line, 0);
    if ((keyword == "activate" || keyword == "rollback") && count == 2) {
        return startThere(keyword == "rollback", sidata_GetArg(line, 1), result);
    }
    if (keyword == "log" && count <= 2)
        return log(count == 2 ? sidata_GetArg(line, 1) : nullptr, text);
    if (keyword != "overlay" || count != 1) return TEST_STATUS_BAD_PARAMETER;
    tellPair("P-Flash", OTAP_PAIR_PROGRAMS, text);
    tellPair(", S-Flash", OTAP_PAIR_LOGIC, text);
    return TEST_STATUS_OK;
}

}  // namespace

void otap_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result) {
    sidata_Init(result.values, sidata_FLAVOUR_STRING);
    result.status = run(command.parameters, result);
}
