#include "service/sercmd/serCmd.h"
#include "service/sercmd/serEvents.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTransparent.h"

void serCmd_DeferCallEnd(void (*)()) {}
void serCmd_EnterDataMode(SerCmdLink&) {}
void serCmd_ReceiveData(SerCmdLink&) {}
void serCmd_UpdateDataPath() {}
void serCmd_PostProgressEvent(SerProgress, uint32_t) {}
void serCmd_TranslateRadioEvent(const TaskMessageBody&) {}
const SerialReports serCmd_reports = {
    .progress = [](SerProgress, uint32_t, uint32_t) {},
    .postProgress = [](SerProgress, uint32_t, uint32_t) {},
    .callDone = [](uint32_t, uint32_t) {},
    .tonesDone = [](uint32_t, uint32_t) {},
    .deferCallEnd = serCmd_DeferCallEnd,
    .setCallHold = [](bool) {},
};
