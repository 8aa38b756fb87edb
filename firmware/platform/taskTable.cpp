// The 18 tasks of the radio, and how it starts: the drivers that everybody needs, then each task's
// init hook alone and in the table's order, then all tasks together.
#include <cstddef>
#include <iterator>

#include "bluetooth/kitport/btService.h"
#include "cp/audio/audioOut.h"
#include "cp/audio/btAudio.h"
#include "cp/task/cpTask.h"
#include "data/map27Link.h"
#include "hal/board/boardId.h"
#include "hal/board/spi.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/ioLoHp.h"
#include "hal/controls/leds.h"
#include "hal/controls/volume.h"
#include "hal/power/boardStart.h"
#include "hal/power/ioHi.h"
#include "hal/power/supply.h"
#include "hal/power/watchdog.h"
#include "hal/serial/serialChannels.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "otap/transfer/otapDiscovery.h"
#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapEntity.h"
#include "otap/update/otapBackup.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapDbUpdate.h"
#include "otap/update/otapRegions.h"
#include "pers/core/persTask.h"
#include "pers/core/relayNotices.h"
#include "pers/interface/modeMessages.h"
#include "pers/records/discoFile.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osHiRes.h"
#include "platform/osMsg.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/osVersion.h"
#include "platform/sysErr.h"
#include "rf/transmitter/txSupervision.h"
#include "service/progport/credentials.h"
#include "service/progport/keyBlock.h"
#include "service/progport/progContacts.h"
#include "service/progport/progPort.h"
#include "service/sercmd/serReports.h"
#include "settings/radio.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/files/fsVolume.h"
#include "storage/files/lbm.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/factoryBlock.h"
#include "storage/flash/flash.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptPai.h"
#include "ui/engine/mmi.h"
#include "ui/engine/uiSignals.h"

namespace {

constexpr uint8_t MAIN_PRIORITY = 30;
constexpr uint32_t REAP_AFTER_MS = 100;
constexpr uint32_t STANDBY_CHECK_MS = 100;

struct MainThread {
    alignas(16) uint8_t stack[8'704];
    KernelThread thread;
};

constinit struct {
    MainThread* mainThread;
    SoftTimer* reaper;
    SoftTimer* standbyCheck;
    bool startWriteOpen;
} self{};

void initDatabase() {
    uint32_t size;
    bool isNew = true;
    void* journal = clientRegion_Get("eventJournal", &size, &isNew);
    sysErr_LogInit(journal, size, isNew);
    if (uint32_t status = persStore_StartBlockManager()) sysErr_FatalStop(status, 0);
    persStore_ReadFactoryIdentity();
    const bool mayLoad = otap_DatabaseStartHook();  // asked at every start: it counts them
    paramDb_Init(osTask_RestartFlagA() || !mayLoad);
    if (paramDb_IsLoaded(1)) {
        char language[10];
        if (paramDb_ReadText(radio_language, 0, language) != 0) baseLib_SetTextLanguage(language);
    }
    persStore_Load(osTask_RestartFlagB());
    self.startWriteOpen = persStore_BeginWrite();  // what all tasks change at start is saved once
    jointChange_Settle();
    cred_Init();
    hal_InitUartPorts();
    flashId_LoadKeyBlock();
    osTask_ReleaseStart(TASK_ID_DATABASE);  // the hooks that follow need its service
}

void initFileSystem() {
    flashFs_Mount(osTask_RestartFlagB());
    osTask_ReleaseStart(TASK_ID_FILESYSTEM);
}

void startFsClient();

void postStartFsClient() { osMsg_Call<startFsClient>(TASK_ID_FS_CLIENT); }

void startFsClient() {
    if (!hal_MayStart()) {
        if (!self.standbyCheck) self.standbyCheck = osTimer_CreateFunction(postStartFsClient);
        osTimer_Start(self.standbyCheck, STANDBY_CHECK_MS);
        return;
    }
    if (self.standbyCheck) osTimer_Delete(&self.standbyCheck);
    hal_CheckBootLoaderRequest();
    mmi_PostUiStart();
    periph_InitChannels();
    if (sysErr_DumpExists()) {
        osTask_SendStartNotice(0);  // the user interface lets the start go on
        return;
    }
    if (otap_TrialRunning()) osTask_OrBootFlagM(1);
    osMsg_Call<osTask_FsClientStartStep2>(TASK_ID_FS_CLIENT);
}

void initFsClient() {
    sysErr_DumpSaveAtStart();
    otap_SetProgrammingPort(&progPort_ops);
    otap_SetContactsOps(&progPort_contactsOps);
    otap_SetDiscoveryWriter(discoFile_Write);
    otap_SetTransferListener(serCmd_PostServiceEvent);
    otap_PostStoreResetCheck();
    postStartFsClient();
}

void onOtapOperation(const OtapOperation& message) { otap_RunOperation(message.code); }

constexpr MsgRow fsClientMessages[] = {
    on<OtapOperation::ID, onOtapOperation>,
};
void handleFsClientMessage(const TaskMessageBody& body) { osMsg_Dispatch<fsClientMessages>(body); }

void initIoHi() {
    ioHi_SetHooks({.startPathState = audioOut_Init,
                   .selectInitialRoute = audioMode_Set0,
                   .armSupplyCheck = txSup_ArmSupplyCheck});
    ioLoHp_SetStartHook(txSup_Start);
    ioHi_Init();
}

void rejectMessage(const TaskMessageBody& body) { osTask_RejectMessage(body); }

// A task without a handler lives on deferred calls, and overlooks all else.
// clang-format off
constexpr TaskTableRow tasks[] = {
    {TASK_ID_WDOG, "WDOG task", 5'632, 2, {0, 0, 0}, 0,
        wdog_Init, nullptr, wdog_Loop},
    {TASK_ID_DATABASE, "DATABASE task", 6'656, 29, {30'000, 30'000, 15'000}, 131,
        initDatabase, rejectMessage},
    {TASK_ID_FILESYSTEM, "FILESYSTEM task", 12'800, 27, {15'000, 10'000, 5'000}, 401,
        initFileSystem, rejectMessage},
    {TASK_ID_FS_CLIENT, "FS_CLIENT task", 12'800, 28, {10'000, 10'000, 500}, 1'553,
        initFsClient, handleFsClientMessage},
    {TASK_ID_IO_HI, "IO_HI task", 16'896, 3, {500, 300, 250}, 401,
        initIoHi, ioHi_HandleMessage},
    {TASK_ID_IO_LO_HP, "IO_LO_HP task", 6'656, 25, {0, 0, 0}, 0,
        ioLoHp_Init, nullptr, ioLoHp_Loop},
    {TASK_ID_MPT, "MPT task", 12'800, 10, {2'000, 300, 2'000}, 401,
        mpt_TaskStartHook, mpt_TaskMessageHandler},
    {TASK_ID_CP, "CP task", 12'800, 12, {500, 300, 250}, 401,
        cp_TaskStart, cp_TaskMessageHandler},
    {TASK_ID_UILOW, "UILOW task", 8'704, 21, {1'500, 300, 750}, 3'638,
        mmi_UiLowTaskStart, mmi_UiLowHandleMessage},
    {TASK_ID_UIMMI_ENGINE, "UIMMI_ENGINE task", 8'704, 23, {1'000, 300, 1'000}, 3'638,
        mmi_TaskInit, mmi_TaskHandleMessage},
    {TASK_ID_HAL, "HAL task", 8'704, 20, {1'500, 300, 750}, 401,
        hal_TaskInit, hal_HandleMessage},
    {TASK_ID_MAP27, "MAP27 task", 12'800, 13, {500, 300, 250}, 401,
        nullptr, map27_TaskHandleMessage},
    {TASK_ID_SISCM_LOW_LATENCY, "SISCM_LOW_LATENCY task", 6'656, 14, {500, 300, 250}, 401,
        nullptr, nullptr},
    {TASK_ID_PERS, "PERS task", 12'800, 16, {6'000, 5'000, 5'000}, 3'638,
        sysman_TaskStartHook, sysman_DispatchMessage},
    {TASK_ID_BLUETOOTH_MAIN, "BLUETOOTH_MAIN task", 12'800, 15, {10'000, 2'000, 10'000}, 401,
        bt_TaskStart, nullptr},
    {TASK_ID_PERIODIC_INDICATOR, "PERIODIC_INDICATOR task", 8'704, 24, {0, 0, 0}, 0,
        pind_Init, nullptr, pind_Loop},
    {TASK_ID_MPT_PAI, "MPT_PAI task", 12'800, 8, {500, 300, 250}, 401,
        mptPai_TaskStart, mptPai_HandleMessage},
    {TASK_ID_BUSY_BEE, "BUSY_BEE task", 5'632, 26, {1'000, 300, 400}, 131,
        nullptr, rejectMessage},
};
// clang-format on
static_assert(std::size(tasks) == TASK_COUNT && table_IsIndexedBy(&TaskTableRow::id, tasks));

// Messages hold addresses, so a ring of the same use is twice as long where those have 64 bits.
constexpr uint16_t RING_FACTOR = sizeof(void*) / sizeof(uint32_t);
constexpr size_t RING_UNIT = 8;

constexpr size_t sumBefore(uint16_t TaskTableRow::*column, size_t task) {
    size_t sum = 0;
    for (size_t i = 0; i < task; i++) sum += tasks[i].*column;
    return sum;
}

alignas(16) uint8_t stacks[sumBefore(&TaskTableRow::stackSize, TASK_COUNT)];
alignas(RING_UNIT)
    uint8_t rings[sumBefore(&TaskTableRow::ringUnits, TASK_COUNT) * RING_UNIT * RING_FACTOR];

void endStartWrite() {
    if (self.startWriteOpen) persStore_EndWrite(nullptr);
    self.startWriteOpen = false;
}

void reapMainThread() {
    if (!self.mainThread->thread.exited) {  // it is the least urgent of all
        osTimer_Start(self.reaper, REAP_AFTER_MS);
        return;
    }
    cyg_thread_delete(&self.mainThread->thread);
    osHeap_Free(self.mainThread);
    self.mainThread = nullptr;
    osTimer_Delete(&self.reaper);
}

void mainThread(uintptr_t) {
    osTask_StartAll(tasks);
    self.reaper = osTimer_CreateFunction(reapMainThread);
    osTimer_Start(self.reaper, REAP_AFTER_MS);
}

}  // namespace

const TaskTableRow* osTask_Entry(TaskId task) {
    if (task >= TASK_COUNT) sysErr_FatalStopAt(__builtin_return_address(0), task, TASK_COUNT);
    return &tasks[task];
}

TaskMemory osTask_MemoryFor(TaskId task) {
    return {
        .stack = stacks + sumBefore(&TaskTableRow::stackSize, task),
        .ring = rings + sumBefore(&TaskTableRow::ringUnits, task) * RING_UNIT * RING_FACTOR,
        .ringUnits = static_cast<uint16_t>(tasks[task].ringUnits * RING_FACTOR),
    };
}

void osTask_RejectMessage(const TaskMessageBody& body) { sysErr_FatalStop(body.id, 0); }

void osTask_StartAll(const TaskTableRow (&rows)[TASK_COUNT]) {
    osMsg_HistoryInit();
    for (const TaskTableRow& row : rows) osTask_RegisterTask(row);
    for (const TaskTableRow& row : rows) {
        osTask_Resume(row.id);
        osTask_WaitStarted();
        wdog_ReloadHardwareWatchdog();
    }
    osTask_ReleaseAll(endStartWrite);
}

void osTask_FsClientStartStep2() {
    lbm_EnableErase();
    flashFs_FormatIfNeeded();
    avail_PostStartDecision();
    if (!sysErr_DumpExists()) osMsg_SendEvent(TASK_ID_UILOW, UI_STARTED_WITHOUT_CRASH);
}

void osTask_SendStartNotice(uint32_t code) {
    StartNotice notice{};
    notice.senderUnit = notice.receiverUnit = baseLib_OwnUnitAddress();
    notice.senderHost = notice.receiverHost = baseLib_HostUnitAddress();
    notice.code = code;
    notice.hardwareVariant = static_cast<uint8_t>(hal_HardwareVariant());
    osMsg_Send(TASK_ID_UIMMI_ENGINE, notice);
}

void cyg_user_start() {
    osHeap_InitStatistics();
    osClock_Init();
    flash_Init();
    supply_Init();
    spiFlash_Init();
    osImage_ProbeBanks();
    osImage_ReadVersionTexts();
    osTask_KeepOrClearPersistentArea(osTask_ParseBootArgs());
    osVersion_ReadIdentification();
    osTask_TakeRestartFlagB();
    clientRegion_InitDefault(osTask_PersistentAreaKept());
    sysErr_InstallTrapEntry();
    osTimer_Init();
    osHiRes_Init();
    hal_InstallSerialInterrupts();
    spi_Init();

    self.mainThread = osHeap_New<MainThread>();
    cyg_thread_create(MAIN_PRIORITY, mainThread, 0, "", self.mainThread->stack,
                      sizeof self.mainThread->stack, &self.mainThread->thread);
    cyg_thread_resume(&self.mainThread->thread);
}
