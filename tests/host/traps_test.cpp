#include "sim/cpu/traps.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/cpu.h"
#include "platform/kernel.h"
#include "sim/cpu/codePlace.h"

namespace {

struct Seen {  // by the process that crashed
    uint32_t vector;
    uint32_t pc;
    HangReport hang;
};
Seen* seen;

volatile int* volatile nowhere;
volatile int sink;

// Without the checks that would find the faults first.
[[gnu::no_sanitize_undefined]] void writeNowhere() { *nowhere = 1; }
[[gnu::no_sanitize_undefined]] void divide() { sink = 100 / sink; }
[[gnu::noinline]] int overflow(int depth) {
    volatile char frame[1000];
    frame[0] = static_cast<char>(depth);
    return depth < 0 ? 0 : overflow(depth + 1) + frame[0];
}
void runOver() { sink = overflow(0); }
void hang() {
    while (sink == 0) continue;
}
void onTrap(uint32_t vector, const TrapRegisters& registers) {
    seen->vector = vector;
    seen->pc = registers.pc;
    _exit(0);
}

}  // namespace

TEST(Traps, NameWhatWentWrongAndWhere) {
    const struct {
        void (*fault)();
        std::string name;
        std::string function;
    } cases[] = {
        {writeNowhere, "access to memory that isn't there", "writeNowhere"},
        {runOver, "stack overflow", "overflow"},
        {divide, "division by zero", "divide"},
        {hang, "no call of the kernel any more", "hang"},
    };
    void* shared =
        mmap(nullptr, sizeof(Seen), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    seen = static_cast<Seen*>(shared);
    for (const auto& fault : cases) {
        SCOPED_TRACE(fault.function);
        if (const pid_t process = fork(); process == 0) {
            for (uint32_t vector = 16; vector <= 26; vector++) {
                cyg_exception_set_handler(vector, onTrap);
            }
            traps_WatchForHangs(&seen->hang, 1);
            fault.fault();
            _exit(1);
        } else {
            int status;
            ASSERT_EQ(waitpid(process, &status, 0), process);
            EXPECT_EQ(status, 0);
        }
        EXPECT_EQ(traps_Name(seen->vector), fault.name);
        EXPECT_EQ(codePlace_Find({seen->pc})[0].function, fault.function);
    }
    EXPECT_GT(seen->hang.count, 1u);  // the test's thread and the idle one
}
