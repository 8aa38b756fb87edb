#include "sim/boot/settingsApart.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint8_t DATABASE = 1;

constinit struct { int (*body)(); } self{};

void runBody() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    paramDb_Init(false);
    _exit(paramDb_IsLoaded(DATABASE) ? self.body() : SETTINGS_MISSING);
}

}  // namespace

int settingsApart_Run(int (*body)(), bool keepsChanges) {
    self.body = body;
    fflush(nullptr);
    const pid_t radio = fork();
    if (radio == 0) {
        if (!keepsChanges) stateFiles_Detach();
        sim_Begin(runBody);
    }
    int status;
    const bool ended = radio > 0 && waitpid(radio, &status, 0) == radio && WIFEXITED(status);
    return ended ? WEXITSTATUS(status) : SETTINGS_FAILED;
}

bool settingsApart_Write(std::initializer_list<SettingValue> values) {
    const auto holds = [](const SettingValue& one) {
        return paramDb_ReadField(one.field) == one.value;
    };
    if (std::ranges::all_of(values, holds)) return true;
    ParamDbEditSession* session;
    if (!paramDb_BeginEdit(DATABASE, &session, true)) return false;
    for (const SettingValue& one : values) {
        paramDb_WriteField(session, one.field, 0, 0, one.value);
        if (paramDb_WaitEdit(session) != 0) return false;
    }
    if (paramDb_CommitEdit(&session) != 0) return false;
    static bool stored;
    lbm_Sync([] { stored = true; });
    while (!stored) sim_RunFor(10);
    return true;
}

bool settingsApart_Succeeded(const char* option, int answer) {
    if (answer == 0) return true;
    fprintf(stderr, "%s: %s\n", option,
            answer == SETTINGS_MISSING ? "a radio without settings can't be told what it is for"
                                       : "the radio's settings can't be changed");
    return false;
}
