#include "sim/boot/firstPort.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint8_t DATABASE = 1;
constexpr uint32_t PORT_UART0 = 0;
constexpr uint32_t PORT_NONE = 12;

enum Outcome { DONE, NO_SETTINGS, REFUSED };

constinit struct { bool ppp; } self{};

// --- In a process of its own, where the radio's storage runs and nothing else

bool write(ParamDbEditSession* session, ParamField field, uint32_t value) {
    paramDb_WriteField(session, field, 0, 0, value);
    return paramDb_WaitEdit(session) == 0;
}

Outcome change() {
    if (!paramDb_IsLoaded(DATABASE)) return NO_SETTINGS;
    const uint32_t commandsOn = !self.ppp;
    const uint32_t pppPort = self.ppp ? PORT_UART0 : PORT_NONE;
    if (paramDb_ReadField(ports_commandsOn) == commandsOn &&
        paramDb_ReadField(dataPort_port) == pppPort) {
        return DONE;
    }
    ParamDbEditSession* session;
    if (!paramDb_BeginEdit(DATABASE, &session, true)) return REFUSED;
    if (!write(session, ports_commandsOn, commandsOn) || !write(session, dataPort_port, pppPort) ||
        paramDb_CommitEdit(&session) != 0) {
        return REFUSED;
    }
    static bool stored;
    lbm_Sync([] { stored = true; });
    while (!stored) sim_RunFor(10);
    return DONE;
}

void loadSettings() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    paramDb_Init(false);
}

void program() {
    loadSettings();
    _exit(change());
}

void tellUse() {
    loadSettings();
    if (!paramDb_IsLoaded(DATABASE)) _exit(FIRST_PORT_AS_IT_IS);
    if (paramDb_ReadField(ports_commandsOn) && paramDb_ReadField(ports_commandPort) == PORT_UART0) {
        _exit(FIRST_PORT_COMMANDS);
    }
    const bool ppp =
        paramDb_ReadField(dataPort_on) && paramDb_ReadField(dataPort_port) == PORT_UART0;
    _exit(ppp ? FIRST_PORT_PPP : FIRST_PORT_AS_IT_IS);
}

// Its exit code; -1: it has crashed.
int runApart(void (*body)(), bool keepsChanges) {
    fflush(nullptr);
    const pid_t radio = fork();
    if (radio == 0) {
        if (!keepsChanges) stateFiles_Detach();
        sim_Begin(body);
    }
    int status;
    const bool ended = radio > 0 && waitpid(radio, &status, 0) == radio && WIFEXITED(status);
    return ended ? WEXITSTATUS(status) : -1;
}

}  // namespace

FirstPortUse firstPort_Use() {
    const int use = runApart(tellUse, false);
    const bool isKnown = use == FIRST_PORT_COMMANDS || use == FIRST_PORT_PPP;
    return isKnown ? static_cast<FirstPortUse>(use) : FIRST_PORT_AS_IT_IS;
}

bool firstPort_Give(FirstPortUse use) {
    self.ppp = use == FIRST_PORT_PPP;
    const int outcome = runApart(program, true);
    if (outcome == DONE) return true;
    const bool isBlank = outcome == NO_SETTINGS;
    fprintf(stderr, "uart0: %s\n",
            isBlank ? "a radio without settings can't be told what it is for"
                    : "the radio's settings can't be changed");
    return false;
}
