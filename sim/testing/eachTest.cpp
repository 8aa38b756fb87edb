#include "sim/testing/eachTest.h"

#include <gtest/gtest.h>
#include <regex.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/sysinfo.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "personality/defaultPages.h"
#include "sim/testing/keptMemory.h"
#include "sim/testing/largePages.h"

namespace {

constexpr double LIMIT_S = 600;

struct Run {
    std::string test;
    unsigned triesLeft;
    bool onlyTells;  // a second time, where the memory was allocated that a check complained of
    pid_t process;
    int output;
    double begun;
};

struct Runs {
    std::vector<Run> waiting;  // the next is the last
    std::vector<Run> running;
    size_t passed;
    std::vector<std::string> skipped;
    std::vector<std::string> failed;
    std::string durationsFile;
    std::map<std::string, double> durations;
};

double now() {
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration<double>(time).count();
}

std::vector<Run> choose(unsigned tries, const char* pattern) {
    regex_t expression;
    if (regcomp(&expression, pattern, REG_EXTENDED | REG_NOSUB) != 0) return {};
    std::vector<Run> chosen;
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int i = 0; i < all.total_test_suite_count(); i++) {
        const testing::TestSuite& suite = *all.GetTestSuite(i);
        for (int j = 0; j < suite.total_test_count(); j++) {
            const std::string test = std::string(suite.name()) + "." + suite.GetTestInfo(j)->name();
            if (regexec(&expression, test.c_str(), 0, nullptr, 0) == 0) {
                chosen.push_back({.test = test, .triesLeft = tries});
            }
        }
    }
    regfree(&expression);
    return chosen;
}

// The longest runs first, so that none is left alone when the others are done.
void sortByDuration(Runs& runs) {
    std::ifstream file(runs.durationsFile);
    std::string test;
    double seconds;
    while (file >> test >> seconds) runs.durations[test] = seconds;
    std::stable_sort(runs.waiting.begin(), runs.waiting.end(), [&](const Run& a, const Run& b) {
        return runs.durations[a.test] < runs.durations[b.test];
    });
}

// False in the process of the test, where this run alone is left waiting.
bool startNext(Runs& runs) {
    Run run = runs.waiting.back();
    runs.waiting.pop_back();
    fflush(nullptr);
    run.output = memfd_create("output", MFD_CLOEXEC);
    run.begun = now();
    run.process = _Fork();  // fork() also locks what no other thread uses here, for milliseconds
    if (run.output < 0 || run.process < 0) abort();
    setpgid(run.process, run.process);  // here and there, since either may be first
    if (run.process > 0) {
        runs.running.push_back(run);
        return true;
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) dup2(run.output, stream);
    close(run.output);
    for (const Run& other : runs.running) close(other.output);
    keptMemory_CopyTests();
    GTEST_FLAG_SET(filter, run.test);
    runs.waiting = {run};
    return false;
}

[[noreturn]] void beginAnew(const Run& run) {
    unsetenv("ASAN_OPTIONS");
    const std::string filter = "--gtest_filter=" + run.test;
    execl("/proc/self/exe", "radio_tests", filter.c_str(), nullptr);
    abort();
}

// With all that the test has left running.
int end(const Run& run) {
    int status;
    kill(-run.process, SIGKILL);
    waitpid(run.process, &status, 0);
    return status;
}

std::string readOutput(const Run& run) {
    std::string text(static_cast<size_t>(lseek(run.output, 0, SEEK_END)), 0);
    if (pread(run.output, text.data(), text.size(), 0) < 0) abort();
    close(run.output);
    return text;
}

// False while it runs on.
bool finish(const Run& run, Runs& runs) {
    siginfo_t ended{};
    waitid(P_PID, static_cast<id_t>(run.process), &ended, WEXITED | WNOHANG | WNOWAIT);
    const double seconds = now() - run.begun;
    if (ended.si_pid == 0 && seconds < LIMIT_S) return false;
    const int status = end(run);
    const std::string output = readOutput(run);
    if (run.onlyTells) {
        if (status != 0) printf("%s", output.c_str());
        return true;
    }
    runs.durations[run.test] = seconds;
    if (status == 0) {
        if (output.find("[  SKIPPED ]") != std::string::npos) {
            runs.skipped.push_back(run.test);
        } else {
            runs.passed++;
        }
        return true;
    }
    printf("%s", output.c_str());
    if (WIFSIGNALED(status)) {
        printf("%s: %s after %.0f s\n", run.test.c_str(), strsignal(WTERMSIG(status)), seconds);
    }
    if (run.triesLeft > 1) {
        runs.waiting.push_back({.test = run.test, .triesLeft = run.triesLeft - 1});
    } else {
        runs.failed.push_back(run.test);
    }
    if (getenv("ASAN_OPTIONS") != nullptr && output.find("Sanitizer: ") != std::string::npos) {
        runs.waiting.push_back({.test = run.test, .onlyTells = true});
    }
    return true;
}

[[noreturn]] void report(const Runs& runs) {
    const std::string file = runs.durationsFile + "." + std::to_string(getpid());
    std::ofstream lines(file);
    for (const auto& [test, seconds] : runs.durations) lines << test << " " << seconds << "\n";
    lines.close();
    rename(file.c_str(), runs.durationsFile.c_str());  // another run may be reading it
    for (const std::string& test : runs.skipped) printf("skipped  %s\n", test.c_str());
    for (const std::string& test : runs.failed) printf("failed   %s\n", test.c_str());
    printf("%zu passed, %zu failed, %zu skipped\n", runs.passed, runs.failed.size(),
           runs.skipped.size());
    fflush(nullptr);
    _exit(runs.failed.empty() ? EXIT_SUCCESS : EXIT_FAILURE);
}

}  // namespace

void eachTest_Fork(unsigned tries, const char* durations, const char* pattern) {
    Runs runs{.waiting = choose(tries, pattern), .durationsFile = durations};
    if (runs.waiting.empty()) {
        fprintf(stderr, "no test has '%s' in its name\n", pattern);
        _exit(EXIT_FAILURE);
    }
    sortByDuration(runs);
    const auto pages = defaultPages_Read(runs.waiting.size() < 50 ? 2 : 5);  // many repay the fleet
    keptMemory_Open();
    defaultPages_Keep(pages);
    keptMemory_Close();
    largePages_CopyProgram();
    largePages_UseForChecks();

    sigset_t signals, before;
    sigemptyset(&signals);
    for (const int signal : {SIGCHLD, SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, &before);
    const size_t all = runs.waiting.size();
    // More than there are processors, since a test also waits: for real time, or for a process.
    const auto most = static_cast<size_t>(get_nprocs() * 5 / 4);
    while (!runs.waiting.empty() || !runs.running.empty()) {
        while (!runs.waiting.empty() && runs.running.size() < most) {
            if (startNext(runs)) continue;
            sigprocmask(SIG_SETMASK, &before, nullptr);
            if (runs.waiting[0].onlyTells) beginAnew(runs.waiting[0]);
            return;
        }
        const timespec second = {.tv_sec = 1, .tv_nsec = 0};
        const int signal = sigtimedwait(&signals, nullptr, &second);
        if (signal > 0 && signal != SIGCHLD) {
            for (const Run& run : runs.running) end(run);
            _exit(EXIT_FAILURE);
        }
        std::erase_if(runs.running, [&](const Run& run) { return finish(run, runs); });
        printf("[%zu/%zu] tests\n", all - runs.waiting.size() - runs.running.size(), all);
        fflush(stdout);
    }
    report(runs);
}
