#include "pers/core/serialOwners.h"

#include <algorithm>
#include <iterator>

#include "hal/serial/dataPort.h"
#include "hal/serial/serialChannels.h"
#include "otap/transfer/otapEntity.h"
#include "pers/channel/autoZone.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/persTask.h"
#include "pers/messages/serialLink.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/sysErr.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"
#include "storage/files/smlog.h"

namespace {

// Ports by type, as the settings name them.
constexpr uint32_t PORT_GNSS = 2;
constexpr uint32_t PORT_NONE = 12;

// Where the boot loader has listened: there the console or a programming tool waits.
uint32_t bootChannel() {
    switch (osTask_BootSecondaryLetter()) {
        case 'B':
            return periph_MapType(1);
        case 'C':
            return periph_MapType(2);
    }
    return periph_MapType(4);
}

void attach(SerialOwner owner, uint32_t channel) {
    if (channel == SERIAL_CHANNEL_NONE) return;
    periph_PostToLowLatency(channel, owner, sysman_PortOwnerOps(owner));
}

// --- The ports that the settings give away

struct PortWish {
    SerialOwner owner;
    uint32_t port;
};

uint32_t map27Port(ParamField enabled, ParamField port) {
    const bool trunked = sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED;
    return trunked && paramDb_ReadField(enabled) != 0 ? paramDb_ReadField(port) : PORT_NONE;
}

uint32_t commandPort(uint32_t map27A, uint32_t map27B) {
    if (paramDb_ReadField(ports_commandsOn) == 0) return PORT_NONE;
    const uint32_t port = paramDb_ReadField(ports_commandPort);
    return port == map27A || port == map27B ? PORT_NONE : port;
}

uint32_t dataPort() { return dataPort_ConfigFlag() ? paramDb_ReadField(dataPort_port) : PORT_NONE; }

uint32_t eventRecordPort() {
    return smlog_GetOutputMode() == PORTS_RECORDS_TO_PORT ? smlogPort_GetPortSelector() : PORT_NONE;
}

// The boot loader listens on the command port as well, once somebody has asked for it.
void keepCommandPort(uint32_t port) {
    uint8_t wanted = 0;
    persStore_ReadItem(PERS_ITEM_COMMAND_PORT_SET, &wanted, sizeof wanted);
    if (!wanted) return;
    const Be32 stored = port;
    persStore_SaveItem(PERS_ITEM_COMMAND_PORT, &stored, sizeof stored);
    osTask_SetBootLoaderLetter(periph_MapType(port) == 0 ? 'A' : '\0');
}

}  // namespace

void sysman_AssignSerialPorts() {
    const uint32_t map27A = map27Port(ports_map27On, ports_map27Port);
    const uint32_t map27B = map27Port(airOptions_externalModem, airOptions_modemPort);
    const uint32_t commands = commandPort(map27A, map27B);
    keepCommandPort(commands);

    const PortWish wishes[] = {
        {SERIAL_OWNER_SERIAL_COMMANDS, commands}, {SERIAL_OWNER_GNSS, PORT_GNSS},
        {SERIAL_OWNER_MAP27_A, map27A},           {SERIAL_OWNER_MAP27_B, map27B},
        {SERIAL_OWNER_DATA_PORT, dataPort()},     {SERIAL_OWNER_EVENT_RECORDS, eventRecordPort()},
    };
    bool taken[SERIAL_CHANNEL_COUNT] = {};
    for (const PortWish& wish : wishes) {
        const uint32_t channel = periph_MapType(wish.port);
        if (channel == SERIAL_CHANNEL_NONE) continue;
        if (taken[channel]) {  // the first one keeps it
            sysErr_Record(578, channel, wish.owner);
            continue;
        }
        taken[channel] = true;
        attach(wish.owner, channel);
    }

    const bool reports =
        sysman_IsReportPending() && paramDb_ReadField(otap_startsDespiteReports) == 0;
    otap_PostEntityStartFlag(!sysman_GetStartFlag() && !reports && !sysErr_DumpPendingSaved());
    fn20_Start();
}

void sysman_EnterRestrictedMode() {
    attach(SERIAL_OWNER_CONSOLE, bootChannel());
    const uint32_t gnss = periph_MapType(PORT_GNSS);
    if (gnss != bootChannel()) attach(SERIAL_OWNER_GNSS, gnss);
    sdl_SetLink(true);
}

void sysman_EnterMinimalMode() { attach(SERIAL_OWNER_PROGRAMMING, bootChannel()); }
