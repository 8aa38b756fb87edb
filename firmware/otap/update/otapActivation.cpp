#include "otap/update/otapActivation.h"

#include <utility>

#include "cp/task/powerDown.h"
#include "otap/transfer/otapEntity.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapBackup.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapDbUpdate.h"
#include "otap/update/otapRegions.h"
#include "otap/update/otapSchedule.h"
#include "pers/interface/modeMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/crashDump.h"
#include "settings/screens.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t LONGEST_STEP_MS = 240'000;
constexpr uint32_t BEFORE_RESTART_MS = 1000;  // in which the display says what happens
enum Error : int { ERROR_EVENT = 1, ERROR_NOT_STORED, ERROR_STEP_HANGS };

struct StoredRecord {
    Be32 state;
    Be32 sufi;
    Be32 result;
    Be32 activeSufi;
    Be32 previousSufi;
    uint8_t endNoticeGiven;
    uint8_t reported;
    uint8_t forced;
    uint8_t reserved;
    Be32 phase;
};
static_assert(sizeof(StoredRecord) == 28);

constexpr uint16_t TEXT_UPDATING = 528, TEXT_ROLLING_BACK = 529;  // of the display's texts
struct Texts {
    char updating[33] = ".";
    char rollingBack[33] = ".";
};

enum Step : uint8_t {
    IDLE,
    BACKUP,
    OVERLAY,
    DB_UPDATE,
    ACTIVATED,
    OVERLAY_BACK,
    DB_BACK,
    RESTORED,
    FINAL,
};
enum Event : uint8_t { ACTIVATE, ROLL_BACK, SUCCEEDED, FAILED, RESUME_DB_BACK, RESUME_OVERLAY };

constinit struct {
    Machine machine;  // without a table: no run is on
    OtapActivationRecord record;
    bool imagesWereSwitched;  // before this start
    SoftTimer* guard;
    SoftTimer* restart;
    char text[33] = ".";
} self{};

OtapPath recordPath() { return otap_UpdateStatePath("record"); }

bool otap_WriteActivationRecord(const OtapActivationRecord& record) {
    const StoredRecord stored{record.state,      record.sufi,         record.result,
                              record.activeSufi, record.previousSufi, record.endNoticeGiven,
                              record.reported,   record.forced,       0,
                              record.phase};
    return otap_WriteRecordFile(recordPath(), &stored, sizeof stored);
}

bool isAnyDatabaseLoaded() {
    for (uint8_t database = 0; database < PARAM_DATABASES; database++) {
        if (paramDb_IsLoaded(database)) return true;
    }
    return false;
}

// --- Restarts

void otap_ReleaseRadioStart() {
    powerDown_SetInhibit(false);
    powerDown_RequestOnce();
}

void scheduleRestart() {
    if (self.restart) return;
    if (self.guard) osTimer_Stop(self.guard);
    otap_StopLog();
    self.restart = otap_NewTimer<otap_ReleaseRadioStart>();
    osTimer_Start(self.restart, BEFORE_RESTART_MS);
}

void keepAlive() {
    if (!self.restart) osTimer_Start(self.guard, LONGEST_STEP_MS);
}

void onStepHangs() {
    if (self.restart || osTimer_IsRunning(self.guard)) return;
    sysErr_Record(ERROR_STEP_HANGS, self.machine.state);
    self.record.result = OTAP_RESULT_FAILED;
    if (!otap_WriteActivationRecord(self.record)) sysErr_Record(ERROR_NOT_STORED);
    scheduleRestart();
}

// --- The steps

void step(Event event) {
    if (self.restart) return;
    keepAlive();
    machine_Step(self.machine, event);
}

void succeed(const char* line) {
    otap_Log(OTAP_LOG_NORMAL, "%s", line);
    otap_Post<step>(SUCCEEDED);
}

void fail(const char* line, OtapResult result = OTAP_RESULT_FAILED) {
    if (line) otap_Log(OTAP_LOG_NORMAL, "%s", line);
    if (self.record.result == OTAP_RESULT_SUCCESS || self.machine.state >= OVERLAY_BACK) {
        self.record.result = result;
    }
    otap_Post<step>(FAILED);
}

bool enterPhase(OtapPhase phase) {
    self.record.phase = phase;
    if (otap_WriteActivationRecord(self.record)) return true;
    sysErr_Record(ERROR_NOT_STORED, phase);
    return false;
}

void sendStartNotice() {
    const bool isBack = self.record.state == OTAP_ROLLBACK_TO_RUN;
    pers_Post(OtapNotice{.operation = isBack ? OTAP_ROLL_BACK : OTAP_ACTIVATE,
                         .forced = self.record.forced});
}

void onBackedUp(bool ok) {
    if (!ok) return fail("DB backup failed");
    succeed("DB backup okay");
}

void backUp() {
    if (self.record.result != OTAP_RESULT_SUCCESS || !enterPhase(OTAP_PHASE_BACKUP) ||
        !otap_StartDbBackup(onBackedUp)) {
        return onBackedUp(false);
    }
    otap_Log(OTAP_LOG_NORMAL, "DB backup started");
}

void switchImages() {
    if (self.record.result != OTAP_RESULT_SUCCESS || !enterPhase(OTAP_PHASE_OVERLAY_UPDATE)) {
        return fail("Overlay update finished");
    }
    switch (otap_PrepareOverlay(self.record.sufi)) {
        case OTAP_OVERLAY_STAYS:
            return succeed("Overlay update not required");
        case OTAP_OVERLAY_SWITCHED:
            return scheduleRestart();
        case OTAP_OVERLAY_FAILED:
            break;
    }
    // After a switch, it is the boot loader that has taken the new image back.
    fail("Overlay update finished",
         self.imagesWereSwitched ? OTAP_RESULT_DID_NOT_START : OTAP_RESULT_FAILED);
}

void onDatabasesUpdated(uint32_t result) {
    if (result == OTAP_DB_UPDATED) return succeed("DB update okay");
    if (result == OTAP_DB_NO_PATCHES) return succeed("DB update not required");
    otap_Log(OTAP_LOG_NORMAL, "DB update error (%u)", result);
    fail(nullptr);
}

void updateDatabases() {
    sendStartNotice();
    if (!enterPhase(OTAP_PHASE_DATABASE_UPDATE)) return onDatabasesUpdated(OTAP_DB_NOT_OPENED);
    otap_ResetBootAttempts();
    otap_Log(OTAP_LOG_NORMAL, "DB update started");
    otap_StartDbUpdate(self.record.sufi, keepAlive, onDatabasesUpdated);
}

void noteActivated() {
    otap_MarkContacts();
    self.record.state = OTAP_ACTIVATION_ENDED;
    otap_Post<step>(SUCCEEDED);
}

// Who has programmed the radio since it was asked for has ended the way back.
bool hasWayBack() {
    return self.record.state != OTAP_ROLLBACK_TO_RUN ||
           self.record.result == OTAP_RESULT_DID_NOT_START || otap_AllBackupsExist();
}

void switchImagesBack() {
    if (!hasWayBack()) return fail("No way back");
    if (!enterPhase(OTAP_PHASE_OVERLAY_ROLLBACK)) return fail("Overlay rollback finished");
    otap_ResetBootAttempts();
    if (isAnyDatabaseLoaded() || otap_RevertOverlay() == OTAP_OVERLAY_SWITCHED)
        return scheduleRestart();
    succeed("Overlay rollback not required");
}

void onRestored(bool ok) {
    if (!ok) return fail("DB rollback failed");
    succeed("DB rollback okay");
}

void restoreDatabases() {
    if (!enterPhase(OTAP_PHASE_DATABASE_ROLLBACK) || !otap_StartDbRollback(onRestored)) {
        return onRestored(false);
    }
    otap_Log(OTAP_LOG_NORMAL, "DB rollback started");
}

void afterRestore() {
    OtapActivationRecord& record = self.record;
    if (record.state == OTAP_ACTIVATION_TO_RUN && record.result == OTAP_RESULT_SUCCESS) {
        // Only the power has failed, in the middle of the patches: they begin again.
        enterPhase(OTAP_PHASE_OVERLAY_UPDATE);
        otap_ConfirmBootAttempts();
        return scheduleRestart();
    }
    if (record.state == OTAP_ROLLBACK_TO_RUN) {
        record.activeSufi = std::exchange(record.previousSufi, OTAP_NO_SUFI);
    }
    otap_Post<step>(SUCCEEDED);
}

// The record first, then the boot-attempt word, then the store: each start in between knows what is
// left to do.
void finish() {
    OtapActivationRecord& record = self.record;
    const bool wasAskedBack =
        record.state == OTAP_ROLLBACK_TO_RUN && record.result != OTAP_RESULT_DID_NOT_START;
    record.state = wasAskedBack ? OTAP_ROLLBACK_ENDED : OTAP_ACTIVATION_ENDED;
    if (record.isActivated()) record.previousSufi = std::exchange(record.activeSufi, record.sufi);
    enterPhase(OTAP_PHASE_NONE);
    if (record.isActivated()) {
        otap_ArmBootAttempts();
    } else {
        otap_ConfirmBootAttempts();
        otap_ClearStore();
        otap_DeleteReceived();
    }
    scheduleRestart();
}

constexpr uint8_t BAD = MACHINE_FATAL;
constexpr uint8_t next[][6] = {
    // activate, roll back; succeeded, failed; resume at the databases, at the images
    {BACKUP, OVERLAY_BACK, BAD, BAD, DB_BACK, OVERLAY},  // idle
    {BAD, BAD, OVERLAY, FINAL, BAD, BAD},                // backup
    {BAD, BAD, DB_UPDATE, OVERLAY_BACK, BAD, BAD},       // overlay
    {BAD, BAD, ACTIVATED, OVERLAY_BACK, BAD, BAD},       // database update
    {BAD, BAD, FINAL, BAD, BAD, BAD},                    // activated
    {BAD, BAD, DB_BACK, FINAL, BAD, BAD},                // overlay back
    {BAD, BAD, RESTORED, FINAL, BAD, BAD},               // databases back
    {BAD, BAD, FINAL, BAD, BAD, BAD},                    // restored
    {BAD, BAD, BAD, BAD, BAD, BAD},                      // final
};
constexpr MachineAction entered[] = {
    [] {},         backUp,           switchImages,     updateDatabases,
    noteActivated, switchImagesBack, restoreDatabases, afterRestore,
    finish,
};
constexpr MachineTable table = machine_Table(next, entered, ERROR_EVENT);

// --- Where a start goes on

// They are kept in a file for the starts that have no databases.
void loadText() {
    const OtapPath path = otap_UpdateStatePath("string");
    Texts texts;
    if (!otap_ReadRecordFile(path, &texts, sizeof texts)) texts = {};
    if (self.record.phase == OTAP_PHASE_NONE &&
        paramDb_RecordCount(table_uiText) > TEXT_ROLLING_BACK) {
        Texts present;
        if (paramDb_ReadText(uiText_text, TEXT_UPDATING, present.updating) != 0 &&
            paramDb_ReadText(uiText_text, TEXT_ROLLING_BACK, present.rollingBack) != 0) {
            texts = present;
            if (!otap_WriteRecordFile(path, &texts, sizeof texts)) sysErr_Record(ERROR_NOT_STORED);
        }
    }
    const bool updates =
        self.record.state == OTAP_ACTIVATION_TO_RUN && self.record.result == OTAP_RESULT_SUCCESS;
    texts.updating[sizeof texts.updating - 1] = texts.rollingBack[sizeof texts.rollingBack - 1] =
        '\0';
    baseLib_Strlcpy(self.text, updates ? texts.updating : texts.rollingBack, sizeof self.text);
}

void resumeAtPhase() {
    const OtapActivationRecord& record = self.record;
    const bool activates = record.state == OTAP_ACTIVATION_TO_RUN;
    switch (record.phase) {
        case OTAP_PHASE_NONE:
        case OTAP_PHASE_BACKUP:
            return step(activates ? ACTIVATE : ROLL_BACK);
        case OTAP_PHASE_OVERLAY_UPDATE:
            self.imagesWereSwitched = true;
            return step(activates ? RESUME_OVERLAY : ROLL_BACK);
        case OTAP_PHASE_DATABASE_UPDATE:
        case OTAP_PHASE_DATABASE_ROLLBACK:
            if (!activates || record.result != OTAP_RESULT_SUCCESS) break;
            if (!isAnyDatabaseLoaded()) return step(RESUME_DB_BACK);
            otap_ResetBootAttempts();
            return scheduleRestart();
        case OTAP_PHASE_OVERLAY_ROLLBACK:
            break;
    }
    step(ROLL_BACK);
}

void otap_ResumeOperation() {
    OtapActivationRecord& record = self.record;
    if (!record.isToRun()) {  // what the last update has made doesn't come into service
        record.begin(OTAP_ROLLBACK_TO_RUN, record.sufi, record.forced);
        record.result = OTAP_RESULT_DID_NOT_START;
    } else if (record.phase == OTAP_PHASE_NONE) {
        record.result = OTAP_RESULT_SUCCESS;
    } else if (record.state == OTAP_ACTIVATION_TO_RUN && record.result == OTAP_RESULT_SUCCESS &&
               sysErr_DumpPendingSaved()) {
        record.result = OTAP_RESULT_FAILED;
    }
    self.guard = otap_NewTimer<onStepHangs>();
    otap_StartLog();
    loadText();
    sendStartNotice();
    resumeAtPhase();
}

// A power cut may have left the databases closed when nothing is to be done any more.
void reopenDatabases() {
    if (otap_GetActivationRecord().isActivated() && otap_AreDatabasesClosed()) {
        otap_ArmBootAttempts();
    } else {
        otap_ConfirmBootAttempts();
    }
    otap_ReleaseRadioStart();
}

void otap_HoldAndResume() {
    if (self.machine.table) return;
    powerDown_SetInhibit(true);
    otap_ClearSchedulerFile();
    self.record = otap_GetActivationRecord();
    machine_Start(self.machine, table, IDLE);
    otap_ResumeOperation();
}

}  // namespace

OtapActivationRecord otap_GetActivationRecord() {
    StoredRecord stored;
    if (!otap_ReadRecordFile(recordPath(), &stored, sizeof stored) ||
        stored.state > OTAP_ROLLBACK_DEFERRED || stored.phase < OTAP_PHASE_BACKUP ||
        stored.phase > OTAP_PHASE_OVERLAY_ROLLBACK) {
        return {};
    }
    return {.state = static_cast<OtapState>(uint32_t{stored.state}),
            .sufi = stored.sufi,
            .result = static_cast<OtapResult>(uint32_t{stored.result}),
            .activeSufi = stored.activeSufi,
            .previousSufi = stored.previousSufi,
            .endNoticeGiven = stored.endNoticeGiven != 0,
            .reported = stored.reported != 0,
            .forced = stored.forced != 0,
            .phase = static_cast<OtapPhase>(uint32_t{stored.phase})};
}

bool otap_MayRollBack(const OtapActivationRecord& record) {
    return !record.isPending() && record.activeSufi != OTAP_NO_SUFI && otap_AllBackupsExist();
}

bool otap_PutActivationRecord(const OtapActivationRecord& record) {
    return otap_GetActivationRecord().phase == OTAP_PHASE_NONE &&
           otap_WriteActivationRecord(record);
}

void otap_ForgetUpdates() {
    otap_DropStoredActivation();
    if (!flashFs_Exists(recordPath())) return;  // there has been none
    otap_DeleteBackups();
    otap_DeleteFileSync(recordPath());
}

bool otap_StartOperation(bool rollback, bool forced, uint32_t sufi) {
    OtapActivationRecord record = otap_GetActivationRecord();
    record.begin(rollback ? OTAP_ROLLBACK_TO_RUN : OTAP_ACTIVATION_TO_RUN, sufi, forced);
    if (otap_IsStoreResetPending() || !otap_PutActivationRecord(record)) return false;
    otap_Log(OTAP_LOG_CRITICAL, "%s %08X (%s)", rollback ? "Rolling back" : "Activating", sufi,
             forced ? "forced" : "user requested");
    otap_Post<otap_ReleaseRadioStart>();
    return true;
}

bool otap_OperationRunning() {
    if (otap_IsStoreResetPending()) return false;
    const OtapActivationRecord record = otap_GetActivationRecord();
    return record.isToRun() || (record.isActivated() && otap_BootAttemptsExhausted());
}

void otap_CheckOperationAtStart() {
    if (otap_OperationRunning()) {
        otap_Post<otap_HoldAndResume>();
    } else if (otap_AreDatabasesClosed() || otap_BootAttemptsExhausted()) {
        otap_Post<reopenDatabases>();
    } else if (otap_TrialRunning()) {  // and isn't in service: its next attempt
        otap_Post<otap_ReleaseRadioStart>();
    }
}

const char* otap_OperationText() { return self.text; }

void otap_ReportOperationStatus(bool asksUser) {
    const OtapActivationRecord record = otap_GetActivationRecord();
    if (record.awaitsEndNotice()) {
        const bool ok = record.result == OTAP_RESULT_SUCCESS;
        const bool isBack = record.state == OTAP_ROLLBACK_ENDED;
        pers_Post(OtapNotice{.operation = isBack ? OTAP_ROLL_BACK : OTAP_ACTIVATE,
                             .forced = record.forced,
                             .outcome = ok ? OTAP_SUCCEEDED : OTAP_FAILED,
                             .failure = ok ? OTAP_FAILURE_NONE : OTAP_FAILURE_STEP});
    }
    const bool waits = record.state == OTAP_ACTIVATION_AWAITS_USER;
    pers_Post(OtapOffer{.mayActivate = waits,
                        .isAsked = waits && asksUser && otap_OperationAllowed(),
                        .mayRollBack = otap_MayRollBack(record)});
}
