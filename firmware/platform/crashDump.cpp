#include "platform/crashDump.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/cpu.h"
#include "platform/hw.h"
#include "platform/jsonText.h"
#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/osVersion.h"
#include "platform/sysErr.h"
#include "storage/files/flashFs.h"
#include "storage/flash/flash.h"

namespace {

constexpr char FILE_NAME[] = "err/1";
constexpr size_t FILE_MOST = 3072;
constexpr char NO_FILE[] = "\"No error dump found\"";

constexpr uint32_t MOST_STOPS = 4;  // one more, and the next starts are careful ones
constexpr uint32_t STABLE_MS = 60'000;
constexpr size_t MOST_PLACES = sizeof PersistRecord::backtrace / sizeof(Be32);

constexpr uint32_t FIRST_TRAP = 16;
constexpr uint32_t LAST_TRAP = 26;
constexpr uint32_t SOFTWARE_TRAP = 0x80;  // the type of software trap 0

constexpr TaskId tasksInOrder[] = {
    TASK_ID_BLUETOOTH_MAIN,
    TASK_ID_BUSY_BEE,
    TASK_ID_CP,
    TASK_ID_DATABASE,
    TASK_ID_FILESYSTEM,
    TASK_ID_FS_CLIENT,
    TASK_ID_HAL,
    TASK_ID_IO_HI,
    TASK_ID_MAP27,
    TASK_ID_MPT,
    TASK_ID_MPT_PAI,
    TASK_ID_PERS,
    TASK_ID_SISCM_LOW_LATENCY,
    TASK_ID_UILOW,
    TASK_ID_UIMMI_ENGINE,
};
static_assert(CRASH_WORDS_TASKS + std::size(tasksInOrder) == CRASH_WORDS_REAL_TIME_CLOCK);

constinit struct {
    bool stopping;
    bool staysStopped;
    bool pendingAtStart;
    bool savedAtStart;
    const void* words[CRASH_WORDS_COUNT];
} self{};

PersistRecord& record() { return osTask_PersistRecord(); }

unsigned wordCount(unsigned what) {
    if (what == CRASH_WORDS_DSP_LINK) return 2;
    return what == CRASH_WORDS_REAL_TIME_CLOCK ? 4 : 1;
}

bool isTask(unsigned what) {
    return what >= CRASH_WORDS_TASKS && what < CRASH_WORDS_REAL_TIME_CLOCK;
}

const void* addressOf(unsigned what) {
    if (isTask(what)) return osTask_CurrentWork(tasksInOrder[what - CRASH_WORDS_TASKS]);
    switch (what) {
        case CRASH_WORDS_TIMERS_RUNNING:
            return &osTimer_statistics.running;
        case CRASH_WORDS_TIMERS_MOST_RUNNING:
            return &osTimer_statistics.mostRunning;
        case CRASH_WORDS_TIMERS:
            return &osTimer_statistics.timers;
        case CRASH_WORDS_TIMERS_RETIRED:
            return &osTimer_statistics.deleted;
        case CRASH_WORDS_HEAP_BLOCKS:
            return &osHeap_statistics.blocks;
        case CRASH_WORDS_HEAP_MOST_BLOCKS:
            return &osHeap_statistics.mostBlocks;
        case CRASH_WORDS_HEAP_BYTES:
            return &osHeap_statistics.bytes;
        case CRASH_WORDS_HEAP_MOST_BYTES:
            return &osHeap_statistics.mostBytes;
        case CRASH_WORDS_HEAP_QUARANTINE:
            return &osHeap_statistics.quarantineBytes;
        case CRASH_WORDS_HEAP_LARGEST:
            return &osHeap_statistics.largestSize;
        default:
            return self.words[what];
    }
}

void keepWords(PersistRecord* crash) {
    Be32* out = crash->dump;
    for (unsigned what = 0; what < CRASH_WORDS_COUNT; what++) {
        const void* address = addressOf(what);
        uint32_t words[4]{};
        if (isTask(what)) {
            words[0] = static_cast<uint32_t>(*static_cast<const uintptr_t*>(address));
        } else if (address) {
            memcpy(words, address, wordCount(what) * sizeof(uint32_t));
        }
        out = std::copy_n(words, wordCount(what), out);
    }
}

// The backtrace has the places outside the given one.
[[noreturn]] void stop(CrashKind kind, const TrapRegisters& registers, uint32_t place,
                       uintptr_t info1, uintptr_t info2) {
    cyg_interrupt_disable();
    // What goes wrong while a record is written must not cost the record.
    if (self.stopping) cpu_Jump(CPU_ENTRY_RESET);
    self.stopping = true;
    hw_ReloadWatchdog();
    osTask_ForgetBootArgs();

    PersistRecord& crash = record();
    crash.stops = crash.stops + 1;
    if (crash.stops > MOST_STOPS) osTask_SetRestartFlags();
    crash.pending = 1;
    crash.kind = kind;
    crash.pc = registers.pc;
    crash.info1 = static_cast<uint32_t>(info1);
    crash.info2 = static_cast<uint32_t>(info2);
    crash.thread = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(cyg_thread_self()));
    std::copy_n(registers.general, std::size(crash.local), crash.local);
    std::copy_n(registers.in, std::size(crash.in), crash.in);
    std::copy_n(registers.global, std::size(crash.global), crash.global);
    std::copy_n(registers.out, std::size(crash.out), crash.out);
    crash.backtraceCount = static_cast<uint32_t>(
        sysErr_WalkFrames(registers.frame, place, crash.backtrace, MOST_PLACES));
    keepWords(&crash);
    crash.timeUs = osClock_Microseconds();
    if (self.staysStopped) cpu_Halt();
    osTask_JumpTo(CPU_ENTRY_RESET);
}

[[noreturn]] void stopAt(const void* caller, uintptr_t frame, uintptr_t a, uintptr_t b) {
    TrapRegisters registers;
    cpu_ReadRegisters(&registers);
    registers.pc = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(caller));
    registers.frame = frame;
    memset(registers.global, 0, sizeof registers.global);
    memset(registers.out, 0, sizeof registers.out);
    registers.out[6] = static_cast<uint32_t>(frame);
    registers.out[7] = registers.pc;
    stop(CRASH_STOP, registers, registers.pc, a, b);
}

void sysErr_TrapEntry(uint32_t vector, const TrapRegisters& registers) {
    stop(CRASH_TRAP, registers, registers.pc, vector, registers.status);
}

void sysErr_ClearFatalCounter(SoftTimer* timer) {
    sysErr_ForgetStops();
    osTimer_Delete(&timer);
}

void appendList(JsonText* json, const Be32* values, size_t count) {
    json_Append(json, "[");
    for (size_t i = 0; i < count; i++) {
        json_Append(json, "%s%u", i ? ", " : "", static_cast<uint32_t>(values[i]));
    }
    json_Append(json, "]");
}

void appendText(JsonText* json, const char* text) { json_AppendString(json, text, strlen(text)); }

void render(JsonText* json, const PersistRecord& crash) {
    const bool trap = crash.kind == CRASH_TRAP;
    json_Append(json, "{\"platform\": ");
    appendText(json, flash_BoardName());
    json_Append(json, ",\"version\": ");
    appendText(json, baseLib_VersionNumberText());
    json_Append(json, ", \"deliverable\": ");
    appendText(json, baseLib_VersionPrefix());
    json_Append(
        json,
        ", \"type\": \"%s\", \"pc\": %u, \"%s\": %u, \"%s\": %u, \"thread\": %u, \"time\": %llu",
        trap ? "trap" : "error", static_cast<uint32_t>(crash.pc), trap ? "trapType" : "info1",
        static_cast<uint32_t>(crash.info1), trap ? "psr" : "info2",
        static_cast<uint32_t>(crash.info2), static_cast<uint32_t>(crash.thread),
        static_cast<unsigned long long>(crash.timeUs));
    json_Append(json, ", \"registers\": { \"l\": ");
    appendList(json, crash.local, std::size(crash.local));
    json_Append(json, ", \"i\": ");
    appendList(json, crash.in, std::size(crash.in));
    if (trap) {
        json_Append(json, ", \"g\": ");
        appendList(json, crash.global, std::size(crash.global));
        json_Append(json, ", \"o\": ");
        appendList(json, crash.out, std::size(crash.out));
    } else {
        json_Append(json, ", \"sp\": %u", static_cast<uint32_t>(crash.out[6]));
    }
    json_Append(json, "}, \"backTrace\": ");
    appendList(json, crash.backtrace, std::min<size_t>(crash.backtraceCount, MOST_PLACES));
    json_Append(json, ", \"dump_ranges\": [");
    const Be32* words = crash.dump;
    for (unsigned what = 0; what < CRASH_WORDS_COUNT; what++) {
        json_Append(json, "%s{\"base_address\": %u, \"data\": ", what ? ", " : "",
                    static_cast<uint32_t>(reinterpret_cast<uintptr_t>(addressOf(what))));
        appendList(json, words, wordCount(what));
        json_Append(json, "}");
        words += wordCount(what);
    }
    json_Append(json, "]}\n");
}

struct Answer {
    KernelSemaphore given;
    FsStatus status;
    FsFileRecord* created;
};

// Posts a request to the file system and waits for its answer.
Answer ask(void (*post)(FsRequest*), FsRequest request) {
    Answer answer{};
    cyg_semaphore_init(&answer.given, 0);
    request.context = reinterpret_cast<uintptr_t>(&answer);
    request.done = [](FsStatus status, FsFileRecord* created, FsRequest* done) {
        auto* waiting = reinterpret_cast<Answer*>(done->context);
        waiting->status = status;
        waiting->created = created;
        cyg_semaphore_post(&waiting->given);
    };
    post(&request);
    cyg_semaphore_wait(&answer.given);
    cyg_semaphore_destroy(&answer.given);
    return answer;
}

bool save(const PersistRecord& crash) {
    flashFs_FormatIfNeeded();
    Answer created = ask(flashFs_RequestAllocate, {.name = FILE_NAME});
    if (created.status != FS_DONE || !created.created) return false;
    JsonText json{static_cast<char*>(osHeap_Alloc(FILE_MOST)), FILE_MOST, 0, false};
    render(&json, crash);
    const Answer written = ask(
        flashFs_RequestCode1,
        {.file = created.created, .length = static_cast<uint32_t>(json.length), .data = json.text});
    osHeap_Free(json.text);
    flashFs_FreeHandleBuffer(&created.created);
    return written.status == FS_DONE;
}

}  // namespace

void sysErr_FatalStop(uintptr_t a, uintptr_t b) {
    stopAt(__builtin_return_address(0), reinterpret_cast<uintptr_t>(__builtin_frame_address(0)), a,
           b);
}

void sysErr_FatalStopAt(const void* caller, uintptr_t a, uintptr_t b) {
    stopAt(caller, reinterpret_cast<uintptr_t>(__builtin_frame_address(0)), a, b);
}

void sysErr_Trap(unsigned number) {
    const auto place =
        static_cast<uint32_t>(reinterpret_cast<uintptr_t>(__builtin_return_address(0)));
    TrapRegisters registers;
    cpu_ReadRegisters(&registers);
    registers.pc = place - 1;  // in the call, as a trapped instruction would be
    registers.frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    stop(CRASH_TRAP, registers, place, SOFTWARE_TRAP + number, registers.status);
}

void sysErr_InstallTrapEntry() {
    for (uint32_t vector = FIRST_TRAP; vector <= LAST_TRAP; vector++) {
        cyg_exception_set_handler(vector, sysErr_TrapEntry);
    }
}

void sysErr_StayStopped() { self.staysStopped = true; }

void sysErr_KeepWords(CrashWords what, const void* words) { self.words[what] = words; }

void sysErr_DumpSaveAtStart() {
    PersistRecord& crash = record();
    self.pendingAtStart = crash.pending != 0;
    if (crash.stops != 0) {
        osTimer_Start(osTimer_CreateWithSelf(sysErr_ClearFatalCounter), STABLE_MS);
    }
    if (!self.pendingAtStart) {
        self.savedAtStart = crash.saved != 0;
        crash.saved = 0;
    } else if (flashFs_IsMounted()) {
        // A record that can't be saved is given up: the radio has to start.
        if (save(crash)) crash.saved = 1;
        crash.pending = 0;
    }
}

bool sysErr_DumpExists() { return self.pendingAtStart || record().pending; }
bool sysErr_DumpPendingSaved() {
    return self.savedAtStart || (record().saved && !self.pendingAtStart);
}
void sysErr_DumpMarkReported() { record().saved = 1; }
uint8_t sysErr_FatalCounter() {
    return static_cast<uint8_t>(std::min<uint32_t>(record().stops, 255));
}

void sysErr_ForgetStops() {
    record().stops = 0;
    osTask_ClearRestartFlags();
}

bool sysErr_DumpFileExists() { return flashFs_Exists(FILE_NAME); }

void sysErr_DumpDeleteAsync(void (*done)()) {
    auto* request = osHeap_New<FsRequest>();
    request->name = FILE_NAME;
    request->context = reinterpret_cast<uintptr_t>(done);
    request->done = [](FsStatus, FsFileRecord*, FsRequest* finished) {
        auto* tell = reinterpret_cast<void (*)()>(finished->context);
        osHeap_Free(finished);
        if (tell) tell();
    };
    flashFs_RequestDelete(request);
}

size_t sysErr_DumpReadText(char* buffer, uint32_t offset, size_t size) {
    if (size == 0) return 0;
    size_t length = 0;
    FsFileRecord* file;
    if (!flashFs_Exists(FILE_NAME) || flashFs_Open(&file, FILE_NAME) != 0) {
        if (offset == 0) {
            length = std::min(strlen(NO_FILE), size - 1);
            memcpy(buffer, NO_FILE, length);
        }
    } else {
        const uint32_t end = flashFs_Size(file);
        length = std::min<size_t>(end - std::min(offset, end), size - 1);
        flashFs_Read(file, offset, static_cast<uint32_t>(length), buffer);
        flashFs_FreeHandleBuffer(&file);
    }
    buffer[length] = 0;
    return length;
}
