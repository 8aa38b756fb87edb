#include "cp/task/cpMessages.h"
#include "service/sercmd/serCmd.h"
#include "service/testmode/console.h"
#include "service/testmode/testCommands.h"

void serCmd_OnPersMessage(const TaskMessageBody&) {}
void serCmd_DeferCallEnd(void (*)()) {}
void cmdText_OnTestCommandReply(const TaskMessageBody&) {}
bool testCommands_HandleMessage(const TaskMessageBody& body) {
    return body.id == CP_MSG_ENTER_TEST_MODE;
}
