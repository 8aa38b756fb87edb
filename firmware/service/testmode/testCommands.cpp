#include "service/testmode/testCommands.h"

#include "cp/channel/convChan.h"
#include "cp/task/cpMessages.h"
#include "pers/core/testEntry.h"
#include "service/testmode/commandTable.h"

namespace {

constexpr uint16_t TEST_CHANNEL = 0;

void cctm_EnterTestMode() { convChan_Select(TEST_CHANNEL, false); }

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

void cctm_RejectHexText(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_C01;
}
