#include "service/handlers/cmdLogs.h"

#include <cstdlib>
#include <cstring>

#include "hal/board/sysTime.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/crashDump.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/stackCheck.h"
#include "platform/sysErr.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"
#include "storage/config/persStore.h"
#include "storage/files/fsConsole.h"
#include "storage/files/smlog.h"

namespace {

// The first parameter; 0: none.
int32_t selectorOf(const TestCommandBlock& command) {
    const SidataContainer& parameters = command.parameters;
    return sidata_HasFlavour(parameters, sidata_FLAVOUR_NONE) ? 0 : sidata_GetSigned(parameters, 0);
}

// --- Long texts, a reply at a time

void cctm_ContinueDumpText(TestCommandResult& result, uintptr_t offset) {
    char part[SIDATA_LONGEST_TEXT + 1];
    const size_t length = sysErr_DumpReadText(part, static_cast<uint32_t>(offset), sizeof part);
    sidata_SetText(result.values, part);
    if (length == SIDATA_LONGEST_TEXT) {
        sidata_SetContinuation(result, cctm_ContinueDumpText, offset + length);
    }
}

void continueErrorLog(TestCommandResult& result, uintptr_t position) {
    char part[SIDATA_LONGEST_TEXT + 1];
    auto next = static_cast<uint32_t>(position);
    const bool isLast = sysErr_LogToJson(part, sizeof part, &next);
    sidata_SetText(result.values, part);
    if (!isLast) sidata_SetContinuation(result, continueErrorLog, next);
}

constexpr const char* NO_MEASUREMENTS = "Stack/Heap Measurement Statistics aren't compiled in.\r";

void continueStacks(TestCommandResult& result, uintptr_t index) {
    uint16_t count;
    const StackUse* table = osTask_StackCheckTable(&count);
    if (!table) return sidata_SetText(result.values, NO_MEASUREMENTS);
    while (index < count && table[index].size == 0) index++;  // not measured yet
    if (index >= count) return;
    const StackUse& stack = table[index];
    sidata_PrintfText(result.values, "Id: %u, %05u / %05u bytes (%02u%%) %-.10s\r", stack.threadId,
                      stack.used, stack.size, baseLib_PercentRounded(stack.used, stack.size),
                      stack.name ? stack.name : "----");
    sidata_SetContinuation(result, continueStacks, index + 1);
}

// --- The error log and the crash record

void onDumpDeleted() {
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_ERROR_LOG_CONTROL);
    cctm_ContinueDumpText(reply->result, 0);
    cmdText_SendReplyToConsole(reply);
}

void clearErrorLog() {
    sysErr_LogFormat();
    const int64_t now = sysTime_Get();
    if (now != -1) sysErr_LogSetClock(osClock_Microseconds(), static_cast<uint32_t>(now));
}

void timeRecorder(TestCommandResult& result) {
    constexpr uint32_t RECORDS = 1000;
    const uint64_t start = osClock_Microseconds();
    for (uint32_t i = 0; i < RECORDS; i++) {
        if (i % 2 != 0) sysErr_Record(966);
        if (i % 3 != 0) sysErr_Record(967, i);
    }
    const uint64_t stop = osClock_Microseconds();
    const auto taken = static_cast<uint32_t>(stop - start);
    sidata_PrintfText(result.values,
                      "Start Tick Count(us): %u\r\nStop Tick Count(us): %u\r\n"
                      "Total Tick Count(us): %u\r\nAverage Time per Assert log(us): %u",
                      static_cast<uint32_t>(start), static_cast<uint32_t>(stop), taken,
                      taken / RECORDS);
}

// --- Faults on purpose, to see crash record and watchdog at work

[[noreturn]] void loopForEver() {
    while (true) osClock_Microseconds();
}

[[noreturn, gnu::no_sanitize("address", "undefined")]] void touch(uintptr_t address, bool writes) {
    volatile uint32_t* volatile place = reinterpret_cast<volatile uint32_t*>(address);
    if (writes) *place = 0;
    sysErr_FatalStop(*place);
}

constexpr unsigned BOUNDS_TRAP = 5;
constexpr uintptr_t NO_MEMORY = UINTPTR_MAX - 15;

enum ErrorTest : int32_t {
    TEST_SHOW_DUMP = 0,
    TEST_SHOW_LOG = 6,
    TEST_BOUNDS = 7,
    TEST_LOOP = 8,
    TEST_LOOP_WITHOUT_INTERRUPTS = 9,
    TEST_DATA_ACCESS = 14,
    TEST_STOP = 15,
    TEST_RECORDER = 16,
    TEST_FIRST_PROFILE = 17,  // these do nothing: there is no profiler
    TEST_LAST_PROFILE = 23,
    TEST_READ_NULL = 24,
    TEST_WRITE_NULL = 25,
    TEST_STAY_STOPPED = 26,
    TEST_SHOW_EVENTS = 50,
    TEST_DELETE_EVENTS = 51,
};

constexpr const char* EVENT_FILE = "EventLogFile";

constexpr const char* help[] = {
    "\r204 args...",
    "6 - Dump assert event journal",
    "7 - Index out of bounds",
    "8 - Enter infinite loop to test watchdog",
    "9 - Block interrupts and loop to test hardware watchdog",
    "10 - Load at watchpoint",
    "13 - Store at watchpoint",
    "14 - Force a data access exception",
    "15 - Invoke error report",
    "16 - Generate many event journal events",
    "17 - Generate a single sampling profile point",
    "18 - Generate a profile point into isrProfHash",
    "19 - Dump sampling profile as JSON",
    "20 - Reformat Generic Sampling Table",
    "21 - Sampling all threads",
    "22 - Reformat Threads Sampling Table",
    "23 - Dump Siggen-Free Sampling Profile as Json",
    "24 - Test reading from NULL",
    "25 - Test writing to NULL",
    "26 - Disable reset on next error",
    "50 - Dump logging File",
    "51 - Delete logging File",
};

// --- Event records

enum EventAction : int {
    EVENTS_START_ON,
    EVENTS_START_OFF,
    EVENTS_STATUS,
    EVENTS_SET_CLIENT,
    EVENTS_LIST,
    EVENTS_DELETE,
    EVENTS_PRINT,
};
constexpr const char* eventWords[] = {"autostarton", "autostartoff", "status", "setclientautostart",
                                      "ls",          "rm",           "cat",    nullptr};

constexpr const char* EVENT_FILES = "SMLOG/";

void showEventHelp(TestCommandResult& result) {
    sidata_SetText(result.values, "SysMan Event Logging Commands:\n ");
    for (const char* const* word = eventWords; *word; word++) {
        sidata_AppendPrintf(result.values, "  %s", *word);
    }
    sidata_AppendChar(result.values, '\n');
}

void showEventStatus(uint32_t commandId, TestCommandResult& result) {
    char text[45];
    snprintf(text, sizeof text, "Log Engine Auto-Start: %s",
             smlog_GetAutoStart() ? "Enabled" : "Disabled");
    sidata_ReplyTextInterim(commandId, text);
    for (const SmlogClientDescriptor& row : smlog_clients) {
        snprintf(text, sizeof text, " %d\t%s\t%s", row.client,
                 smlog_IsClientAutoStart(row.client) ? "E" : "D", row.name);
        sidata_ReplyTextInterim(commandId, text);
    }
    sidata_SetText(result.values, "End of list");
}

void setClientStart(const char* id, const char* flag, TestCommandResult& result) {
    if (!id || !flag) return sidata_SetText(result.values, "Missing parameters");
    const bool isOn = strcmp(flag, "E") == 0;
    if (!isOn && strcmp(flag, "D") != 0) {
        sidata_PrintfText(result.values, "Invalid param %s", flag);
        return;
    }
    const unsigned long client = strtoul(id, nullptr, 10);
    for (const SmlogClientDescriptor& row : smlog_clients) {
        if (row.client != client) continue;
        smlog_SetClientAutoStart(row.client, isOn);
        sidata_PrintfText(result.values, "%s %s Client", isOn ? "Enabled" : "Disabled", row.name);
        return;
    }
    sidata_SetText(result.values, "Invalid Client ID");
}

void runFileCommand(const char* word, const char* name, TestCommandResult& result) {
    if (name && strncmp(name, EVENT_FILES, strlen(EVENT_FILES)) == 0) {
        flashFs_RunFileCommand(word, name, nullptr, result);
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}

}  // namespace

void cmdLogs_ErrorLog(const TestCommandBlock& command, TestCommandResult& result) {
    const int32_t selector = selectorOf(command);
    result.status = TEST_STATUS_OK;
    if (selector != 0) clearErrorLog();
    if (selector == 1) return;
    sysErr_DumpDeleteAsync([] { osMsg_Call<onDumpDeleted>(TASK_ID_PERS); });
    result.final = false;
}

void cmdLogs_ErrorTests(const TestCommandBlock& command, TestCommandResult& result) {
    const int32_t test = selectorOf(command);
    result.status = TEST_STATUS_OK;
    if (test >= TEST_FIRST_PROFILE && test <= TEST_LAST_PROFILE) return;
    switch (test) {
        case TEST_SHOW_DUMP:
            return cctm_ContinueDumpText(result, 0);
        case TEST_SHOW_LOG:
            return continueErrorLog(result, 0);
        case TEST_BOUNDS:
            sysErr_Trap(BOUNDS_TRAP);
        case TEST_LOOP:
            loopForEver();
        case TEST_LOOP_WITHOUT_INTERRUPTS:
            cyg_interrupt_disable();
            loopForEver();
        case TEST_DATA_ACCESS:
            touch(NO_MEMORY, true);
        case TEST_STOP:
            sysErr_FatalStop();
        case TEST_RECORDER:
            return timeRecorder(result);
        case TEST_READ_NULL:
            touch(0, false);
        case TEST_WRITE_NULL:
            touch(0, true);
        case TEST_STAY_STOPPED:
            sysErr_StayStopped();
            return sidata_SetText(result.values, "Reset on Error disabled for next error.");
        case TEST_SHOW_EVENTS:
            return flashFs_RunFileCommand("cat", EVENT_FILE, nullptr, result);
        case TEST_DELETE_EVENTS:
            return flashFs_RunFileCommand("rm", EVENT_FILE, nullptr, result);
    }
    cctm_ShowLines<help>(result, 0);
}

void cmdLogs_ResetStore(const TestCommandBlock&, TestCommandResult& result) {
    if (!persStore_BeginWrite()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    persStore_ResetItemsKeepBit2();
    auto* completion = osHeap_New<PersCompletion>();
    completion->saved = [](PersCompletion* finished, uintptr_t) {
        osHeap_Free(finished);
        sidata_ReplyTextFinal(SICCTM_CMD_ID_ERASE_PERSISTENT_STORE, "Erase done");
    };
    persStore_EndWrite(completion);
    sidata_SetText(result.values, "Erasing");
    result.final = false;
    result.status = TEST_STATUS_OK;
}

void cmdLogs_StackUse(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    continueStacks(result, 0);
}
void cmdLogs_ResetStackUse(const TestCommandBlock& command, TestCommandResult& result) {
    osTask_StackCheckClear();
    cmdLogs_StackUse(command, result);
}

void cmdLogs_EventRecords(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& words = command.parameters;
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(words, sidata_FLAVOUR_NONE)) return showEventHelp(result);
    const char* word = sidata_GetArg(words, 0);
    switch (sidata_MatchFirstArg(words, eventWords)) {
        case EVENTS_START_ON:
            smlog_SetAutoStart(true);
            return sidata_SetText(result.values, "Logging is now Enabled (in user mode only)");
        case EVENTS_START_OFF:
            smlog_SetAutoStart(false);
            return sidata_SetText(result.values, "Logging is now Disabled");
        case EVENTS_STATUS:
            return showEventStatus(command.commandId, result);
        case EVENTS_SET_CLIENT:
            return setClientStart(sidata_GetArg(words, 1), sidata_GetArg(words, 2), result);
        case EVENTS_LIST:
            return flashFs_RunFileCommand(word, EVENT_FILES, nullptr, result);
        case EVENTS_DELETE:
        case EVENTS_PRINT:
            return runFileCommand(word, sidata_GetArg(words, 1), result);
    }
    result.status = TEST_STATUS_BAD_PARAMETER;
}
