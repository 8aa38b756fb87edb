#include "otap/transfer/otapEntity.h"

#include "cp/task/stunKill.h"
#include "hal/power/battery.h"
#include "otap/transfer/otapBearers.h"
#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapBackup.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapRegions.h"
#include "otap/update/otapStore.h"
#include "pers/interface/modeMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/sysErr.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t START_RETRY_MS = 1000;
constexpr uint8_t LEAST_BATTERY_PERCENT = 10;
enum Error : int { ERROR_NOT_DELETED = 1, ERROR_NOT_STORED };

constinit struct {
    bool shuttingDown;
    bool updateMayStart;
    bool (*isInEmergency)();
    bool (*isInCall)();
    bool (*isTalking)();
    SoftTimer* startTimer;

    bool knowsOfReset;  // both under the scheduler lock
    bool storeResetPending;
    PersCompletion markSaved;
} self{};

constexpr DataBearerListener bearerListener = {.up = otap_PostBearerUp,
                                               .down = otap_PostBearerDown};

// --- The store's reset: its files one by one, its items, the words on flash

void resetFlashWords() {  // in DATABASE
    otap_EraseBootAttempts();
    for (const OtapStatusPair pair : OTAP_STATUS_PAIRS)
        otap_SetRegionStatus(pair, OTAP_CARRY_OUT_ERASE);
    const SchedulerLock lock;
    self.storeResetPending = false;
}

void resetItems() {
    if (!persStore_BeginWrite()) return;
    persStore_InvalidateItem(PERS_ITEM_OTAP_REQUEST);
    persStore_InvalidateItem(PERS_ITEM_OTAP_ANSWER);
    otap_MarkStoreInitialised();
    self.markSaved.saved = [](PersCompletion*, uintptr_t) {
        osMsg_Call<resetFlashWords>(TASK_ID_DATABASE);
    };
    persStore_EndWrite(&self.markSaved);
}

void deleteNextFile(bool lastFailed, uint32_t) {
    if (lastFailed) sysErr_Record(ERROR_NOT_DELETED);
    OtapPath next{};
    otap_ForEachFile(OTAP_DIRECTORY,
                     [&next](const char* name) { baseLib_Strlcpy(next.text, name, sizeof next); });
    if (next.text[0] == '\0' || lastFailed) return resetItems();
    otap_DeleteFileAsync(next, deleteNextFile);
}

void otap_CheckStoreReset() {
    if (!otap_IsStoreResetPending()) return;
    pers_Post(OtapOffer{});
    deleteNextFile(false, 0);
}

// --- Start and end

void noteEnd(OtapActivationRecord record) {
    otap_Log(OTAP_LOG_CRITICAL, "%s %08X result=%d",
             record.state == OTAP_ACTIVATION_ENDED ? "Activation" : "Rollback", record.sufi,
             static_cast<int>(record.result));
    if (!record.isActivated()) otap_ClearStore();  // the power may have failed during that
    // Whoever reaches the radio may fetch these, and its new settings may have brought a key.
    otap_DeleteReceived();
    record.endNoticeGiven = true;
    if (!otap_PutActivationRecord(record)) sysErr_Record(ERROR_NOT_STORED, record.sufi);
}

bool startsDeferred(const OtapActivationRecord& record) {
    const bool rollsBack = record.state == OTAP_ROLLBACK_DEFERRED;
    if (!rollsBack && record.state != OTAP_ACTIVATION_DEFERRED) return false;
    const bool started = self.updateMayStart && otap_OperationAllowed() &&
                         otap_StartOperation(rollsBack, record.forced, record.sufi);
    otap_Log(OTAP_LOG_CRITICAL,
             started ? "Pending operation %08X" : "Could not start operation %08X", record.sufi);
    if (!started && self.updateMayStart) otap_StartWhenFree();
    return started;
}

void otap_StartEntity() {
    if (self.shuttingDown || !paramDb_IsLoaded(1)) return;
    if (otap_IsStoreResetPending() || !baseLib_UnitTableReady()) {
        if (!self.startTimer) self.startTimer = otap_NewTimer<otap_StartEntity>();
        return osTimer_Start(self.startTimer, START_RETRY_MS);
    }
    if (self.startTimer) osTimer_Delete(&self.startTimer);
    if (otap_OperationRunning()) return;
    if (otap_HasEntity()) return otap_Log(OTAP_LOG_NORMAL, "Entity already started");
    const bool isOn = paramDb_ReadField(otap_on) != 0;
    if (isOn) otap_StartLog();

    const OtapActivationRecord record = otap_GetActivationRecord();
    if (record.awaitsEndNotice()) noteEnd(record);
    if (otap_TrialRunning()) otap_ConfirmBootAttempts();  // the software has come as far as this
    if (startsDeferred(record)) return;
    otap_ReportOperationStatus(false);
    if (!isOn) return;

    const uint32_t address = paramDb_ReadField(otap_unit);
    otap_Log(OTAP_LOG_NORMAL, "Starting OTAP Entity %u", address);
    otap_CreateEntity(address);
    otap_EnableBearers(address);
}

void otap_ShutdownEntity() {
    otap_Log(OTAP_LOG_NORMAL, "Shutting down OTAP Entity");
    self.shuttingDown = true;
    otap_DestroyEntity();
    otap_DestroyBearers();
    otap_StopLog();
}

void keepStartFlag(bool updateMayStart) { self.updateMayStart = updateMayStart; }

}  // namespace

void otap_PostStoreResetCheck() {
    dataLink_SetBearerListener(&bearerListener);
    otap_Post<otap_CheckStoreReset>();
}
void otap_PostEntityStart() { otap_Post<otap_StartEntity>(); }
void otap_PostEntityShutdown() { otap_Post<otap_ShutdownEntity>(); }
void otap_PostEntityStartFlag(bool updateMayStart) { otap_Post<keepStartFlag>(updateMayStart); }

bool otap_IsStoreResetPending() {
    if (self.knowsOfReset) return self.storeResetPending;
    uint8_t mark;
    bool pending = !persStore_ReadItem(PERS_ITEM_OTAP_INITIALISED, &mark, sizeof mark);
    for (const OtapStatusPair pair : OTAP_STATUS_PAIRS) {
        pending |= otap_RegionStatusLevel(pair, OTAP_UPDATE_COPY) == OTAP_LEVEL_ERASE_ASKED;
    }
    const SchedulerLock lock;
    if (!self.knowsOfReset) self.storeResetPending = pending;
    self.knowsOfReset = true;
    return self.storeResetPending;
}

bool otap_OperationAllowed() {
    if (self.isInEmergency && self.isInEmergency()) return false;
    BattStatus battery;
    return batt_GetStatus(&battery) && battery.percentage >= LEAST_BATTERY_PERCENT &&
           !radioSvc_IsKilled();
}

bool otap_IsInCall() { return self.isInCall && self.isInCall(); }
bool otap_IsTalking() { return self.isTalking && self.isTalking(); }

void otap_SetUserTests(bool (*isInEmergency)(), bool (*isInCall)(), bool (*isTalking)()) {
    self.isInEmergency = isInEmergency;
    self.isInCall = isInCall;
    self.isTalking = isTalking;
}
