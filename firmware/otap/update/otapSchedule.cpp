#include "otap/update/otapSchedule.h"

#include <algorithm>
#include <utility>

#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapReceive.h"
#include "otap/transfer/otapSend.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapInstall.h"
#include "otap/update/otapManifest.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/sysErr.h"

namespace {

enum Error : int { ERROR_EVENT = 1, ERROR_NO_FILE, ERROR_STILL_RUNS };

enum Task : uint32_t {
    ERASE_LOGIC,
    ERASE_PROGRAMS,
    INSTALL,
    COMMIT,
    COPY_DSP,
    COPY_FIRMWARE,
    VERIFY_LOGIC,  // the three in the order of the regions
    VERIFY_FIRMWARE,
    VERIFY_DSP,
    NO_TASK,
};

enum RegionState : uint32_t {
    SCHED_REGION_UNSET,
    SCHED_REGION_UNCHANGED,
    SCHED_REGION_COPY,  // because its partner changes
    SCHED_REGION_INSTALL,
    SCHED_REGION_VERIFY,
    SCHED_REGION_DONE,
};

struct OtapSchedule {  // as it stands in its file
    Be32 manifestSufi = OTAP_NO_SUFI;
    Be32 task = NO_TASK;
    Be32 taskSufi = OTAP_NO_SUFI;  // without a task: at which the manifest has failed
    Be32 regionState[OTAP_REGIONS];
};
static_assert(sizeof(OtapSchedule) == 24);

enum State : uint8_t {
    SCHED_IDLE,
    SCHED_PROCESSING,
    SCHED_DETERMINING,
    SCHED_COMMITTING,
    SCHED_RUNNING
};
enum Event : uint8_t {
    SCHED_EV_FILE,
    SCHED_EV_MANIFEST,
    SCHED_EV_GO,
    SCHED_EV_NOTHING,
    SCHED_EV_STEP_DONE,
    SCHED_EV_FAIL,
};

constinit struct {
    Machine machine;  // without a table: stopped
    OtapSchedule schedule;
    OtapManifest manifest;
    uint32_t nextManifest = OTAP_NO_SUFI;
    void (*finished)();
} self{};

OtapPath taskPath() { return otap_UpdateStatePath("task"); }
bool isStarted() { return self.machine.table != nullptr; }
void otap_SchedulerEvent(Event event) { machine_Step(self.machine, event); }

bool otap_LoadManifestList() {
    otap_FreeManifest(&self.manifest);
    return otap_ReadManifest(self.schedule.manifestSufi, &self.manifest);
}

// --- What to do next

struct Survey {
    uint32_t toInstall[OTAP_REGIONS] = {OTAP_NO_SUFI, OTAP_NO_SUFI, OTAP_NO_SUFI};
    bool isComplete = true;  // no file is missing
};

void survey(uint32_t sufi, Survey* found) {
    const OtapPath path = otap_PathOfListedFile(sufi);
    OtapOpenFile file(path);
    if (file.header && file.header->format != OTAP_FILE_INSTALLABLE) return;
    OtapPayloadDescriptor descriptor;
    if (!otap_ReadDescriptor(file, &descriptor)) {
        found->isComplete = false;
        if (file.file) otap_DeleteFileAsync(path);  // it is of no use, and can be sent again
    } else if (flashFs_Exists(otap_TempDatPath(sufi))) {
        found->toInstall[descriptor.region] = sufi;
    }
}

void advanceRegions(const Survey& found) {
    auto& states = self.schedule.regionState;
    for (int region = 0; region < OTAP_REGIONS; region++) {
        if (found.toInstall[region] != OTAP_NO_SUFI) {
            states[region] = SCHED_REGION_INSTALL;
        } else if (states[region] == SCHED_REGION_INSTALL) {
            states[region] = SCHED_REGION_VERIFY;
        }
    }
    if (!found.isComplete) return;  // a file that is still to come may be for any region
    const bool programsChange = states[OTAP_REGION_FIRMWARE] > SCHED_REGION_UNCHANGED ||
                                states[OTAP_REGION_DSP] > SCHED_REGION_UNCHANGED;
    for (int region = 0; region < OTAP_REGIONS; region++) {
        if (states[region] != SCHED_REGION_UNSET) continue;
        const bool isCopied = programsChange && region != OTAP_REGION_LOGIC;
        states[region] = isCopied ? SCHED_REGION_COPY : SCHED_REGION_UNCHANGED;
    }
}

struct Choice {
    Task task;
    uint32_t sufi;
};

Choice choose(const Survey& found) {
    const OtapSchedule& schedule = self.schedule;
    const uint32_t manifest = schedule.manifestSufi;
    const auto& states = schedule.regionState;
    if (schedule.task == INSTALL) return {COMMIT, schedule.taskSufi};
    if (schedule.task == COPY_FIRMWARE) return {VERIFY_FIRMWARE, manifest};
    if (schedule.task == COPY_DSP) return {VERIFY_DSP, manifest};
    for (const OtapRegion region : {OTAP_REGION_LOGIC, OTAP_REGION_FIRMWARE, OTAP_REGION_DSP}) {
        if (states[region] != SCHED_REGION_INSTALL) continue;
        if (otap_IsUpdateReady(otap_PairOf(region))) return {INSTALL, found.toInstall[region]};
        return {region == OTAP_REGION_LOGIC ? ERASE_LOGIC : ERASE_PROGRAMS, manifest};
    }
    if (!found.isComplete) return {NO_TASK, OTAP_NO_SUFI};
    if (states[OTAP_REGION_FIRMWARE] == SCHED_REGION_COPY) return {COPY_FIRMWARE, manifest};
    if (states[OTAP_REGION_DSP] == SCHED_REGION_COPY) return {COPY_DSP, manifest};
    for (uint32_t region = 0; region < OTAP_REGIONS; region++) {
        if (states[region] == SCHED_REGION_VERIFY)
            return {static_cast<Task>(VERIFY_LOGIC + region), manifest};
    }
    return {NO_TASK, OTAP_NO_SUFI};
}

// --- The tasks

bool hasHadItsEffect() {
    const uint32_t sufi = self.schedule.taskSufi;
    if (self.schedule.task == ERASE_LOGIC) return otap_IsUpdateReady(OTAP_PAIR_LOGIC);
    if (self.schedule.task == ERASE_PROGRAMS) return otap_IsUpdateReady(OTAP_PAIR_PROGRAMS);
    return self.schedule.task != COMMIT ||
           (flashFs_Exists(otap_CommitPath(sufi)) && !flashFs_Exists(otap_TempDatPath(sufi)));
}

void logTask(const char* what) {
    otap_Log(OTAP_LOG_CRITICAL, "Sched: SUFI %08X{T%u} %s", uint32_t{self.schedule.taskSufi},
             uint32_t{self.schedule.task}, what);
}

void onTaskDone(bool ok) {
    if (!isStarted()) return;  // the radio goes off; its next start repeats the task
    OtapSchedule& schedule = self.schedule;
    if (!ok || !hasHadItsEffect()) {
        logTask("Failed");
        schedule.task = NO_TASK;
        return otap_SchedulerEvent(SCHED_EV_FAIL);
    }
    logTask("Done");
    if (schedule.task >= VERIFY_LOGIC)
        schedule.regionState[schedule.task - VERIFY_LOGIC] = SCHED_REGION_DONE;
    otap_SchedulerEvent(SCHED_EV_STEP_DONE);
}

constexpr bool (*tasks[NO_TASK])(uint32_t sufi) = {
    [](uint32_t) { return otap_StartRegionErase(OTAP_PAIR_LOGIC, onTaskDone); },
    [](uint32_t) { return otap_StartRegionErase(OTAP_PAIR_PROGRAMS, onTaskDone); },
    [](uint32_t sufi) { return otap_StartInstall(otap_TempDatPath(sufi), onTaskDone); },
    [](uint32_t sufi) {
        return otap_WriteCommitRecord(sufi, sizeof(OtapPayloadDescriptor), onTaskDone);
    },
    [](uint32_t) { return otap_StartRegionCopy(OTAP_REGION_DSP, onTaskDone); },
    [](uint32_t) { return otap_StartRegionCopy(OTAP_REGION_FIRMWARE, onTaskDone); },
    [](uint32_t) { return otap_StartRegionVerify(OTAP_REGION_LOGIC, onTaskDone); },
    [](uint32_t) { return otap_StartRegionVerify(OTAP_REGION_FIRMWARE, onTaskDone); },
    [](uint32_t) { return otap_StartRegionVerify(OTAP_REGION_DSP, onTaskDone); },
};

// --- The states

void logState(OtapLogLevel level, const char* what) {
    otap_Log(level, "Sched: %s (for manifest %08X)", what, uint32_t{self.schedule.manifestSufi});
}

void rest() {
    logState(OTAP_LOG_CRITICAL, "Idle");
    if (!otap_LoadManifestList()) self.schedule = {};
    const OtapScheduleStatus status = otap_SchedulerStatus(self.schedule.manifestSufi);
    if (status == OTAP_PREPARED || status == OTAP_NOT_PREPARED) self.finished();
}

void deleteIfOfNoUse(const char* name) {
    const uint32_t sufi = otap_SufiFromTempPath(name);
    const bool isOfUse = sufi != OTAP_NO_SUFI &&
                         (sufi == self.schedule.manifestSufi || otap_SchedulerHasFile(sufi) ||
                          otap_IsReceiving(sufi) || otap_IsSending(sufi));
    if (!isOfUse) otap_DeleteFileAsync(name);
}

void process() {
    otap_Log(OTAP_LOG_CRITICAL, "Sched: Processing manifest %08X", self.nextManifest);
    self.schedule = {.manifestSufi = std::exchange(self.nextManifest, OTAP_NO_SUFI)};
    if (!otap_LoadManifestList()) return otap_SchedulerEvent(SCHED_EV_FAIL);
    // The way back stays open for a radio that this update isn't for: it takes none of its files.
    if (self.manifest.fitsThisRadio) {
        otap_ClearStore();
        otap_ReportOperationStatus(false);  // the last one can't be undone any more
        for (const OtapStatusPair pair : OTAP_STATUS_PAIRS)
            otap_SetRegionStatus(pair, OTAP_DISCARD_UPDATE);
    }
    otap_ForEachFile(OTAP_TEMP_DIRECTORY, deleteIfOfNoUse);
    otap_SchedulerEvent(SCHED_EV_STEP_DONE);
}

void determine() {
    logState(OTAP_LOG_ALL, "Determining task");
    OtapSchedule& schedule = self.schedule;
    if (self.nextManifest == schedule.manifestSufi) self.nextManifest = OTAP_NO_SUFI;
    if (self.nextManifest != OTAP_NO_SUFI) return otap_SchedulerEvent(SCHED_EV_MANIFEST);
    const bool hasFailed = schedule.task == NO_TASK && schedule.taskSufi != OTAP_NO_SUFI;
    if (!otap_LoadManifestList() || hasFailed) return otap_SchedulerEvent(SCHED_EV_NOTHING);
    Survey found;
    for (const OtapManifestItem& item : self.manifest.files()) survey(item.sufi, &found);
    advanceRegions(found);
    const Choice choice = choose(found);
    if (schedule.task == NO_TASK && choice.task == NO_TASK)
        return otap_SchedulerEvent(SCHED_EV_NOTHING);
    schedule.task = choice.task;
    schedule.taskSufi = choice.sufi;
    otap_SchedulerEvent(SCHED_EV_GO);
}

void onCommitted(bool failed, uint32_t) {
    OtapSchedule& schedule = self.schedule;
    if (!failed)
        return otap_SchedulerEvent(schedule.task == NO_TASK ? SCHED_EV_NOTHING : SCHED_EV_GO);
    schedule.task = NO_TASK;
    otap_SchedulerEvent(SCHED_EV_FAIL);
}

void commit() {
    logState(OTAP_LOG_ALL, "Committing task");
    otap_WriteFileAsync(taskPath(), 0, &self.schedule, sizeof self.schedule, onCommitted);
}

void run() {
    logTask("Start");
    const uint32_t task = self.schedule.task;
    if (task >= NO_TASK || !tasks[task](self.schedule.taskSufi)) onTaskDone(false);
}

constexpr uint8_t NO = MACHINE_IGNORE, BAD = MACHINE_FATAL;
constexpr uint8_t next[][6] = {
    // file, manifest; go, nothing; step done, fail
    {SCHED_DETERMINING, SCHED_PROCESSING, SCHED_RUNNING, BAD, BAD, BAD},  // idle
    {BAD, BAD, BAD, BAD, SCHED_COMMITTING, SCHED_IDLE},                   // processing
    {BAD, SCHED_PROCESSING, SCHED_COMMITTING, SCHED_IDLE, BAD, BAD},      // determining
    {NO, NO, SCHED_RUNNING, SCHED_DETERMINING, BAD, SCHED_IDLE},          // committing
    {NO, NO, BAD, BAD, SCHED_DETERMINING, SCHED_COMMITTING},              // running
};
constexpr MachineAction entered[] = {rest, process, determine, commit, run};
constexpr MachineTable table = machine_Table(next, entered, ERROR_EVENT);

}  // namespace

void otap_StartScheduler(void (*finished)()) {
    if (isStarted()) return;
    self = {.finished = finished};
    FsFileRecord* file;
    if (otap_OpenOrCreateFile(&file, taskPath()) != FS_DONE) {
        sysErr_Record(ERROR_NO_FILE);
        return;
    }
    if (!otap_ReadFile(file, &self.schedule, sizeof self.schedule)) self.schedule = {};
    flashFs_FreeHandleBuffer(&file);
    machine_Start(self.machine, table, SCHED_IDLE);
    if (self.schedule.task != NO_TASK) otap_SchedulerEvent(SCHED_EV_GO);
}

void otap_StopScheduler() {
    otap_FreeManifest(&self.manifest);
    self.machine.table = nullptr;
}

void otap_ClearSchedulerFile() {
    if (isStarted()) sysErr_Record(ERROR_STILL_RUNS);
    if (flashFs_Exists(taskPath())) otap_DeleteFileSync(taskPath());
}

void otap_SchedulerFileReceived(bool isManifest, uint32_t sufi) {
    if (isManifest && sufi != self.schedule.manifestSufi) {
        self.nextManifest = sufi;
        otap_SchedulerEvent(SCHED_EV_MANIFEST);
    } else if (isManifest || otap_SchedulerHasFile(sufi)) {
        otap_SchedulerEvent(SCHED_EV_FILE);
    }
}

bool otap_SchedulerHasFile(uint32_t sufi) {
    return std::ranges::count(self.manifest.files(), sufi, &OtapManifestItem::sufi) != 0;
}

OtapScheduleStatus otap_SchedulerStatus(uint32_t manifest) {
    const OtapSchedule& schedule = self.schedule;
    if (!isStarted() || manifest == OTAP_NO_SUFI) return OTAP_NOT_SCHEDULED;
    if (manifest == self.nextManifest) return OTAP_BEING_PREPARED;
    if (manifest != schedule.manifestSufi) return OTAP_NOT_SCHEDULED;
    if (schedule.task != NO_TASK) return OTAP_BEING_PREPARED;
    if (schedule.taskSufi != OTAP_NO_SUFI) return OTAP_NOT_PREPARED;
    const bool isDone = std::ranges::all_of(schedule.regionState, [](uint32_t state) {
        return state == SCHED_REGION_UNCHANGED || state == SCHED_REGION_DONE;
    });
    return isDone ? OTAP_PREPARED : OTAP_BEING_PREPARED;
}
