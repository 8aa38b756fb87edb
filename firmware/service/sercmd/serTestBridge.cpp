#include "service/sercmd/serTestBridge.h"

#include <algorithm>

#include "pers/core/testEntry.h"
#include "platform/osTimer.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/console.h"

namespace {

constexpr uint32_t PATIENCE_MS = 10'000;
constexpr uint16_t MOST_VALUES = 5;

constinit struct {
    uint32_t number;
    SoftTimer* timer;
} self{};

template <class Values>
void tellValues(uint16_t number, const Values& values) {
    if (values.count > MOST_VALUES) sysErr_Record(239, values.count, number);
    for (uint16_t i = 0; i < std::min(values.count, MOST_VALUES); i++) {
        const auto value = static_cast<int32_t>(values.values[i]);
        osMsg_Send(TASK_ID_PERS, TestValueNotice{.number = number, .value = value});
    }
}

bool serCmd_TestReply(const TestCommandReply& reply) {
    const TestCommandResult& result = reply.result;
    const auto number = static_cast<uint16_t>(cmdText_FindConsoleNumber(result.commandId));
    if (number != self.number) return false;
    if (result.status == TEST_STATUS_OK) {
        const SidataContainer& values = result.values;
        if (values.flavour == sidata_FLAVOUR_INT_32S) tellValues(number, values.signeds);
        if (values.flavour == sidata_FLAVOUR_INT_32U) tellValues(number, values.unsigneds);
    }
    if (result.continuation.function) sysErr_FatalStop(result.commandId);
    if (!result.final) return true;
    osMsg_Send(TASK_ID_PERS, TestEndNotice{.number = number, .status = result.status});
    cmdText_SetReplyHook(nullptr);
    return true;
}

void giveUp() {
    if (!osTimer_IsRunning(self.timer)) serCmd_TestDone();
}
void postGiveUp() { osMsg_Call<giveUp>(TASK_ID_PERS); }

}  // namespace

bool serCmd_RunTestCommand(std::string_view digits, uint32_t number) {
    char line[4]{};
    digits.copy(line, sizeof line - 1);
    TestCommandBlock command;
    if (cmdText_ParseCommandLine(line, &command) != LINE_IS_COMMAND) return false;
    self.number = number;
    if (!self.timer) self.timer = osTimer_CreateFunction(postGiveUp);
    osTimer_Start(self.timer, PATIENCE_MS);
    cmdText_SetReplyHook(serCmd_TestReply);
    sysman_ExecuteTestCommand(command);
    return true;
}

uint32_t serCmd_TestBusyNumber() { return self.number; }

void serCmd_TestDone() {
    if (self.number == 0) return;
    self.number = 0;
    osTimer_Stop(self.timer);
    cmdText_SetReplyHook(nullptr);
}

void serCmd_OnTestValue(const TestValueNotice& notice) {
    if (notice.number != self.number) return;
    serCmd_SendReport('j', SerPayload().decimal(notice.number, 3).number(notice.value));
}

void serCmd_OnTestEnded(const TestEndNotice& notice) {
    if (notice.number != self.number) return;
    serCmd_TestDone();
    if (notice.status != TEST_STATUS_OK) serCmd_SendError(SER_ERROR_OF_TEST, notice.status);
}
