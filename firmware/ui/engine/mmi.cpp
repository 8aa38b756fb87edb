#include "ui/engine/mmi.h"

#include "pers/core/persMessages.h"

namespace {

// Nobody has to read the news of a crash before the radio goes on.
void onStartNotice(const StartNotice& notice) {
    if (notice.code == 0) osMsg_Call<osTask_FsClientStartStep2>(TASK_ID_FS_CLIENT);
}

constexpr MsgRow messages[] = {
    on<0x1C00, onStartNotice>,
};

}  // namespace

void mmi_UiLowTaskStart() {}
void mmi_UiLowHandleMessage(const TaskMessageBody&) {}

void mmi_TaskInit() {}
// It gets a copy of everything that PERS tells: most is for a user interface with a display.
void mmi_TaskHandleMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }
