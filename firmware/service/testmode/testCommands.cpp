#include "service/testmode/testCommands.h"

#include "cp/channel/convContext.h"
#include "cp/task/cpMessages.h"
#include "pers/core/testEntry.h"
#include "platform/osHeap.h"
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
    const ContextAnswer answer = cp_EnterChannelContext(testChannel);
    if (answer != CONTEXT_SWITCHES) sysErr_Record(NO_TEST_CHANNEL, answer);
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
    osMsg_Call<cctm_ExecuteCommand>(TASK_ID_CP, command);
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
