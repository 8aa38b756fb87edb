// The test program keeps some of its memory out of the heap's checks (sim/testing/keptMemory).
#if defined(__SANITIZE_ADDRESS__)
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sanitizer/lsan_interface.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

namespace {

std::string* volatile kept;

void keep() { kept = new std::string(100, 'x'); }

void forget() {
    for (int i = 0; i < 10; i++) keep();
}

bool leaks(void (*test)()) {
    const pid_t process = _Fork();
    if (process == 0) {
        dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
        test();
        _exit(__lsan_do_recoverable_leak_check());
    }
    int status;
    return waitpid(process, &status, 0) == process && status != 0;
}

}  // namespace

TEST(MemoryChecks, FindWhatATestForgetsAndNothingElse) {
    EXPECT_FALSE(leaks(keep));
    EXPECT_TRUE(leaks(forget));
}
#endif
