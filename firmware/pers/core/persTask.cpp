#include "pers/core/persTask.h"

#include "api/core/apiStart.h"
#include "cp/channel/presentChannel.h"
#include "cp/task/powerDown.h"
#include "cp/task/radioEvents.h"
#include "cp/task/statusInputs.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/voiceKey.h"
#include "data/dataLink.h"
#include "data/ipInterface.h"
#include "data/map27Codec.h"
#include "data/map27Link.h"
#include "data/portForward.h"
#include "data/rip.h"
#include "data/sock.h"
#include "data/sockDev.h"
#include "dmr/conventional/dmrMessages.h"
#include "dmr/mac/dmrMacDsp.h"
#include "gps/receiver/gpsLink.h"
#include "gps/reports/locationProtocol.h"
#include "gps/reports/reportTriggers.h"
#include "gps/reports/zoneActions.h"
#include "hal/serial/dataPort.h"
#include "hal/serial/smlogPort.h"
#include "otap/transfer/otapEntity.h"
#include "pers/calls/callFlag.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/batteryNotice.h"
#include "pers/core/dataIdle.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/normalMode.h"
#include "pers/core/persEvents.h"
#include "pers/core/relay.h"
#include "pers/core/testEntry.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/lines/inputFunctions.h"
#include "pers/messages/positionHost.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/osVersion.h"
#include "platform/stackCheck.h"
#include "service/progport/progPort.h"
#include "service/sercmd/serCmd.h"
#include "service/testmode/console.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/dialling/dialRecords.h"

namespace {

constexpr uint16_t STACK_RECORDS = 23;

// Also one whose call for help has yet to go on behind a restart.
bool needsHelp() { return inFn_HoldIsActive() || sysman_IsInEmergency() || alarmMon_IsAlarming(); }

// Not in one that carries packets, as those with an update's server do. Another task asks.
bool isInCall() {
    const SchedulerLock lock;
    return pers_IsInAnyCall() || pers_IsMessageUnderWay() ||
           (callMgr_HasCall() && callMgr_HeldPriority() != TRUNK_PRIORITY_PACKETS);
}

// At a DMR site the DSP transmits by itself, and over an outside bearer nobody here does.
bool isTalking() { return cp_IsTransmitBusy() || dmrMacDsp_Transmits() || extCall_IsTalking(); }

constexpr void (*starts[])() = {
    cp_InitListeners,
    avail_Init,
    radioSvc_InitEvents,
    locRep_Init,
    locLog_Start,
    positionHost_Init,
    sysman_InstallSignalHook,
    dspDet_ResetFlags,
    [] { osTask_StackCheckInit(STACK_RECORDS, PERS_STACK_CHECK, TASK_ID_PERS); },
    sock_Init,
    sock_IfInitTable,
    sockDev_Register,
    dataPort_LoadPortForwards,
    bearerSel_Reset,
    radioSvc_InitProviderHooks,
    dataIdle_Init,
    dataLink_Init,
    rip_Start,
    sysman_LoadReportFlag,
    baseLib_UnitTableInit,
    [] { periph_SetRestartRequest(powerDown_RequestOnce); },
    [] { otap_SetUserTests(needsHelp, isInCall, isTalking); },
};

// Who hears of a block of 1,024 ids. All others are for the API alone.
struct Interface {
    uint8_t block;
    bool relay;  // before the mode
    bool mode;
};
constexpr Interface interfaces[] = {
    {0x0400 >> 10, true, false},                               // the supply
    {0x0C00 >> 10, false, true},                               // the CP task
    {0x1400 >> 10, false, true},                               // PERS's own timers
    {0x1C00 >> 10, true, true},                                // user interface, API, keys, ports
    {0x2000 >> 10, true, false},                               // timers of the lines
    {0x2400 >> 10, true, false},                               // test replies
    {0x2800 >> 10, false, true},                               // requests between modules
    {0x2C00 >> 10, true, false},                               // notices of modules
    {0x5000 >> 10, false, true}, {0x6000 >> 10, false, true},  // the MAP27 link
};
static_assert(table_IsSortedBy(&Interface::block, interfaces));

struct Mode {
    PersMode index;
    TaskMessageHandler handler;
};
constexpr Mode modes[] = {
    {PERS_MODE_STARTUP, sysman_OnStartupMessage},
    {PERS_MODE_NORMAL, sysman_OnNormalModeMessage},
    {PERS_MODE_TRUNKED, callMgr_OnTrunkedModeMessage},
    {PERS_MODE_RESTRICTED, sysman_OnRestrictedModeMessage},
    {PERS_MODE_MINIMAL, sysman_OnMinimalModeMessage},
    {PERS_MODE_SHUTDOWN, powerDown_OnShutdownMessage},
};
static_assert(table_IsIndexedBy(&Mode::index, modes));

struct PortOwner {
    SerialOwner owner;
    const SerialOwnerOps* ops;
};
constexpr PortOwner portOwners[] = {
    {SERIAL_OWNER_CONSOLE, &cmdText_ops},
    {SERIAL_OWNER_PROGRAMMING, &progPort_ops},
    {SERIAL_OWNER_SERIAL_COMMANDS, &serCmd_ops},
    {SERIAL_OWNER_MAP27_A, &map27_portOps},
    {SERIAL_OWNER_MAP27_B, &map27Ch_portOps},
    {SERIAL_OWNER_GNSS, &gps_portOps},
    {SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps},
    {SERIAL_OWNER_EVENT_RECORDS, &smlogPort_ChannelOps},
};

void route(const TaskMessageBody& body) {
    for (const Interface& interface : interfaces) {
        if (interface.block != body.id >> 10) continue;
        if (interface.relay) avail_HandleMessage(body);
        if (interface.mode) modes[sysman_GetModeHandlerIndex()].handler(body);
        return;
    }
}

}  // namespace

void sysman_TaskStartHook() {
    for (auto start : starts) start();
}

void sysman_DispatchMessage(const TaskMessageBody& body) {
    if (geoZone_OnPersMessage(body)) return;
    route(body);
    api_OnPersMessage(body);
    inFn_KeepEmergency(body);
}

void sysman_StartApi() { api_Start(); }

const SerialReports& sysman_SerialReports() { return serCmd_reports; }
void sysman_SetDmrChannel(ChannelEntry channel) {
    dmrConv_PostPrivacyChannel(dbGet_ChannelOfEntry(channel));
}
void sysman_SetDmrDestination(ChannelEntry channel, uint32_t number) {
    dmrConv_SetTxDestination(dbGet_ChannelOfEntry(channel), number);
}

TrkDialOutcome sysman_ParseTrunkNumber(const char* text, TrkDialRecord* number) {
    return trkCall_ParseDial(text, number);
}
void sysman_FormatTrunkNumber(const TrkDialRecord& number, std::span<char> text) {
    trkCall_FormatDialRecord(number, text);
}

const SerialOwnerOps* sysman_PortOwnerOps(SerialOwner owner) {
    for (const PortOwner& row : portOwners) {
        if (row.owner == owner) return row.ops;
    }
    sysErr_FatalStop(owner);
}
