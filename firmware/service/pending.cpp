#include "cp/task/cpMessages.h"
#include "service/sercmd/serCmd.h"
#include "service/sercmd/serEvents.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTransparent.h"
#include "service/testmode/console.h"
#include "service/testmode/testCommands.h"

void serCmd_DeferCallEnd(void (*)()) {}
void serCmd_EnterDataMode(SerCmdLink&) {}
void serCmd_ReceiveData(SerCmdLink&) {}
void serCmd_UpdateDataPath() {}
void serCmd_PostProgressEvent(SerProgress, uint32_t) {}
void serCmd_TranslateRadioEvent(const TaskMessageBody&) {}
void cmdText_OnTestCommandReply(const TaskMessageBody&) {}
bool testCommands_HandleMessage(const TaskMessageBody& body) {
    return body.id == CP_MSG_ENTER_TEST_MODE;
}
