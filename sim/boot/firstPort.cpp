#include "sim/boot/firstPort.h"

#include "settings/links.h"
#include "settings/ports.h"
#include "sim/boot/settingsApart.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t PORT_UART0 = 0;
constexpr uint32_t PORT_NONE = 12;

constinit struct { FirstPortUse use; } self{};

bool hasTerminal() {
    return paramDb_ReadField(ports_map27On) && paramDb_ReadField(ports_map27Port) == PORT_UART0;
}

// A terminal on another port stays where it is, unless this one is to be a terminal's.
int give() {
    const bool ppp = self.use == FIRST_PORT_PPP;
    const bool terminal = self.use == FIRST_PORT_MAP27 || self.use == FIRST_PORT_MAP27_LINK;
    const uint32_t mode =
        self.use == FIRST_PORT_MAP27 ? PORTS_MAP27_RAW_LINES : PORTS_MAP27_RAW_FRAMES;
    const bool isWritten = settingsApart_Write({
        {ports_commandsOn, !ppp},
        {dataPort_port, ppp ? PORT_UART0 : PORT_NONE},
        {ports_map27On, terminal || (paramDb_ReadField(ports_map27On) && !hasTerminal())},
        {ports_map27Port, terminal ? PORT_UART0 : paramDb_ReadField(ports_map27Port)},
        {ports_map27Raw, terminal ? mode : paramDb_ReadField(ports_map27Raw)},
    });
    return isWritten ? 0 : SETTINGS_FAILED;
}

int tellUse() {
    if (hasTerminal())
        return paramDb_ReadField(ports_map27Raw) == PORTS_MAP27_RAW_LINES ? FIRST_PORT_MAP27
                                                                          : FIRST_PORT_MAP27_LINK;
    if (paramDb_ReadField(ports_commandsOn) && paramDb_ReadField(ports_commandPort) == PORT_UART0) {
        return FIRST_PORT_COMMANDS;
    }
    const bool ppp =
        paramDb_ReadField(dataPort_on) && paramDb_ReadField(dataPort_port) == PORT_UART0;
    return ppp ? FIRST_PORT_PPP : FIRST_PORT_AS_IT_IS;
}

}  // namespace

FirstPortUse firstPort_Use() {
    const int use = settingsApart_Run(tellUse, false);
    return use <= FIRST_PORT_MAP27_LINK ? static_cast<FirstPortUse>(use) : FIRST_PORT_AS_IT_IS;
}

bool firstPort_Give(FirstPortUse use) {
    self.use = use;
    return settingsApart_Succeeded("uart0", settingsApart_Run(give, true));
}
