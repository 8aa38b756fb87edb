#include "service/testmode/testCommands.h"

#include "cp/channel/convContext.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "pers/core/testEntry.h"
#include "platform/osHeap.h"
#include "service/handlers/cmdDsp.h"
#include "service/handlers/cmdModem.h"
#include "service/handlers/cmdTaps.h"
#include "service/testmode/commandTable.h"

namespace {

constexpr int NO_TEST_CHANNEL = 887;
constexpr uint32_t LEAST_POWER = 1;

// A channel for whoever only sets frequencies: the technician gives it one.
ContextRecord* createTestChannel() {
    auto* channel = osHeap_New<ChannelRecord>();
    *channel = {};
    channel->tx = {.valid = true, .powerRow = LEAST_POWER};
    return channel;
}
constexpr ChannelHandlerSet testChannel = {
    .create = createTestChannel,
    .destroy = [](ContextRecord* channel) { osHeap_Free(channel); },
};

void cctm_EnterTestMode() {
    cmdModem_EnterTestMode();
    cmdDsp_EnterTestMode();
    tap_ResetBoth();
    const ContextAnswer answer = cp_EnterChannelContext(testChannel);
    if (answer != CONTEXT_SWITCHES) sysErr_Record(NO_TEST_CHANNEL, answer);
}

// 33 is answered as the transmitter begins to key up: the next command wants the carrier to stand.
// One that doesn't come keeps nobody from ending the transmission.
void executeWhenKeyed(const TestCommandBlock& command, uint32_t waits) {
    constexpr uint32_t MOST_WAITS = 5, WAIT_MS = 10;
    if (cp_SwitchingState() != SWITCHING_KEYS_UP || waits == MOST_WAITS) {
        return cctm_ExecuteCommand(command);
    }
    osTask_SleepMs(WAIT_MS);
    osMsg_Call<executeWhenKeyed>(TASK_ID_CP, command, waits + 1);
}

constexpr MsgRow messages[] = {
    on<CP_MSG_ENTER_TEST_MODE, cctm_EnterTestMode>,
};

}  // namespace

void cctm_ExecuteCommand(const TestCommandBlock& block) {
    const TestCommand* command = cmdText_FindCommand(block.commandId);
    TestCommandReply* reply = sidata_ReplyNew(block.commandId);
    reply->result.status = TEST_STATUS_NOT_SET;
    const TestCommandHandler run = command && command->run ? command->run : sysman_ListParameters;
    run(block, reply->result);
    cmdText_SendReplyToConsole(reply);
}

void cctm_ForwardToCpTask(const TestCommandBlock& command) {
    osMsg_Call<executeWhenKeyed>(TASK_ID_CP, command, uint32_t{0});
}

void cctm_RunContinuation(TestReplyContinuation continuation, uint32_t commandId) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    continuation.function(reply->result, continuation.argument);
    cmdText_SendReplyToConsole(reply);
}

bool testCommands_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}

void cctm_Reject(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_C01;
}

size_t cctm_Count(const TestCommandBlock& command) {
    const bool hasNone = sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE);
    return hasNone ? 0 : sidata_SignedCount(command.parameters);
}

int32_t cctm_Value(const TestCommandBlock& command, size_t index) {
    return sidata_GetSigned(command.parameters, index);
}

void cctm_AnswerValues(TestCommandResult& result, std::initializer_list<int32_t> values) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    for (const int32_t value : values) sidata_AppendSigned(result.values, value);
    result.status = TEST_STATUS_OK;
}

void cctm_AnswerText(TestCommandResult& result, const char* text) {
    sidata_SetText(result.values, text);
    result.status = TEST_STATUS_OK;
}

void cctm_AnswerLater(TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    result.final = false;
}

void cctm_FinishWithValues(uint32_t commandId, std::initializer_list<int32_t> values) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    cctm_AnswerValues(reply->result, values);
    cmdText_SendReplyToConsole(reply);
}

void cctm_Finish(uint32_t commandId, TestStatus status) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    reply->result.status = status;
    cmdText_SendReplyToConsole(reply);
}
