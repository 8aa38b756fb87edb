#include "platform/osHiRes.h"

#include <algorithm>
#include <iterator>

#include "platform/osClock.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

constexpr RawTime WAITED_FOR =
    osClock_UsToRaw(300);  // what is due so soon isn't worth an interrupt
constexpr RawTime ARMED_EARLY = osClock_UsToRaw(100);  // the rest is waited for
constexpr RawTime LONGEST_RUN = osClock_UsToRaw(4'200);
constexpr RawTime LONGEST_DELAY = 0xFFFFFE;
constexpr RawTime NEVER = UINT64_MAX;

constexpr uint16_t ENTRIES = 14;
constexpr uint16_t NO_ENTRY = UINT16_MAX;
constexpr uintptr_t NEVER_USED = 0x1DFACED;
constexpr uintptr_t USED_BEFORE = 0x551F1ED;

struct HiResEntry {
    RawTime due;
    uintptr_t argument;
    void (*handler)(uintptr_t argument);
    uint16_t next;
};

constinit struct {
    HiResEntry entries[ENTRIES];
    uint16_t active;  // the next one due first
    uint16_t free;
    uint16_t nesting;  // operations on the lists under way
    KernelInterrupt interrupt;
} self{};

void freeEntryHit(uintptr_t argument) { sysErr_FatalStop(argument, 0); }

HiResEntry& entryAt(uint16_t index) {
    if (index >= ENTRIES) sysErr_Trap(5);
    return self.entries[index];
}

void checkLists() {
    unsigned count = 0;
    RawTime before = 0;
    for (uint16_t i = self.active; i != NO_ENTRY; i = entryAt(i).next) {
        const HiResEntry& entry = entryAt(i);
        if (entry.handler == freeEntryHit) sysErr_Record(150, i);
        if (entry.due < before) sysErr_Record(151, i);
        before = entry.due;
        if (++count > ENTRIES) {
            sysErr_Record(153, i);
            return;
        }
    }
    unsigned freeCount = 0;
    for (uint16_t i = self.free; i != NO_ENTRY; i = entryAt(i).next) {
        const HiResEntry& entry = entryAt(i);
        if (entry.handler != freeEntryHit) sysErr_Record(159, i);
        if (entry.due != NEVER) sysErr_Record(160, i);
        if (++freeCount > ENTRIES) {
            sysErr_Record(162, i);
            return;
        }
    }
    if (count + freeCount != ENTRIES) sysErr_Record(166, count, freeCount);
}

void insertActive(uint16_t index) {
    HiResEntry& entry = entryAt(index);
    uint16_t* place = &self.active;
    while (*place != NO_ENTRY && entryAt(*place).due <= entry.due) place = &entryAt(*place).next;
    entry.next = *place;
    *place = index;
}

HiResEntry takeFirst() {
    const uint16_t index = self.active;
    HiResEntry& entry = entryAt(index);
    const HiResEntry taken = entry;
    self.active = entry.next;
    entry = {NEVER, USED_BEFORE, freeEntryHit, self.free};
    self.free = index;
    return taken;
}

void runDueEntries() {
    if (self.nesting != 1) sysErr_Record(210, self.nesting);
    const RawTime started = osClock_RawNow();
    const PseudoTask identity(TASK_ID_HIRES_TIMER);
    while (self.active != NO_ENTRY) {
        const RawTime now = osClock_RawNow();
        const RawTime due = entryAt(self.active).due;
        if (due > now + WAITED_FOR) {
            cpu_StartTimer2(
                static_cast<uint32_t>(std::min(due - now - ARMED_EARLY, LONGEST_DELAY)));
            break;
        }
        const HiResEntry entry = takeFirst();
        osClock_BusyWaitRaw(entry.due);
        checkLists();
        entry.handler(entry.argument);
        checkLists();
    }
    const RawTime ran = osClock_RawNow() - started;
    if (ran >= LONGEST_RUN) sysErr_Record(self.active == NO_ENTRY ? 240 : 253, ran);
}

uint32_t onTimer2(uint32_t vector, uintptr_t) {
    cyg_interrupt_acknowledge(vector);
    return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR;
}

void onTimer2Deferred(uint32_t, uint32_t, uintptr_t) {
    if (self.nesting != 0) sysErr_Record(260, self.nesting);
    if (self.active != NO_ENTRY) {
        self.nesting++;
        runDueEntries();
        self.nesting--;
    }
    if (self.nesting != 0) sysErr_Record(267, self.nesting);
}

void callArgument(uintptr_t function) { reinterpret_cast<void (*)()>(function)(); }

}  // namespace

void osHiRes_Init() {
    for (uint16_t i = 0; i < ENTRIES; i++) {
        const uint16_t next = i + 1 < ENTRIES ? i + 1 : NO_ENTRY;
        self.entries[i] = {NEVER, NEVER_USED, freeEntryHit, next};
    }
    self.active = NO_ENTRY;
    self.free = 0;
    self.nesting = 0;
    cyg_interrupt_create(VECTOR_TIMER2, 0, onTimer2, onTimer2Deferred, &self.interrupt);
    cyg_interrupt_attach(&self.interrupt);
    cyg_interrupt_unmask(VECTOR_TIMER2);
}

void osHiRes_Shutdown() {
    const SchedulerLock lock;
    cpu_StopTimer2();
    cyg_interrupt_mask(VECTOR_TIMER2);
    cyg_interrupt_detach(&self.interrupt);
    std::fill(std::begin(self.entries), std::end(self.entries), HiResEntry{});
    self.active = self.free = NO_ENTRY;
}

int osTimer_HiResStart(uint32_t delayUs, void (*function)()) {
    return osHiRes_Insert(delayUs, reinterpret_cast<uintptr_t>(function), callArgument);
}

int osHiRes_Insert(uint32_t delayUs, uintptr_t argument, void (*handler)(uintptr_t)) {
    const RawTime now = osClock_RawNow();
    const RawTime delay = osClock_UsToRaw(delayUs);
    if (delay > LONGEST_DELAY) sysErr_RecordAt(__builtin_return_address(0), 287, delayUs, 0);

    const SchedulerLock lock;
    checkLists();
    if (self.free == NO_ENTRY) return 1;
    cpu_StopTimer2();
    self.nesting++;
    const uint16_t index = self.free;
    HiResEntry& entry = entryAt(index);
    self.free = entry.next;
    entry = {now + delay, argument, handler, NO_ENTRY};
    insertActive(index);
    if (self.nesting == 1) runDueEntries();
    self.nesting--;
    checkLists();
    return 0;
}
