#include "sim/testing/powerCut.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "sim/board/stateFiles.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/failures.h"

namespace {

constexpr int EXIT_FINISHED = 0;

constexpr size_t MOST_STEPS = sizeof(void*) == 8 ? 16 << 20 : 4 << 20;
constexpr size_t MOST_BITS = 2 * MOST_STEPS;

// What the flash went through, seen by all processes of the test. Takes memory as it grows.
struct Log {
    uint32_t noted;
    size_t steps;
    size_t bits;
    FlashStep step[MOST_STEPS];
    uint8_t bit[MOST_BITS];
};

constinit struct {
    Log* log;
    unsigned operations;  // until the cut
    unsigned operationsLeft;
} self{};

Log& log() {
    if (self.log == nullptr) {
        void* memory = mmap(nullptr, sizeof(Log), PROT_READ | PROT_WRITE,
                            MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) abort();
        self.log = static_cast<Log*>(memory);
    }
    return *self.log;
}

void writeDown(const FlashStep& step) {
    Log& all = log();
    const size_t bits = step.kind == FLASH_STEP_PROGRAM ? step.length : 0;
    if (all.steps == MOST_STEPS || all.bits + bits > MOST_BITS) {
        fprintf(stderr, "more flash operations than the log of a power cut holds\n");
        abort();
    }
    uint8_t* kept = all.bit + all.bits;
    if (bits > 0) memcpy(kept, step.bits, bits);
    all.bits += bits;
    all.step[all.steps++] = {step.place, kept, step.length, step.kind};
}

void cutInLastOne(const FlashStep& step) {
    if (step.kind == FLASH_STEP_NOTE || --self.operationsLeft > 0) return;
    flashCells_Tear(step, FLASH_TEAR_MIXED, self.operations);
    runEnd_Leave(RUN_END_POWER_CUT);
}

template <class Prepare>
SimEnd run(const std::function<void()>& program, Prepare prepare) {
    log();
    for (uint32_t i = 0; i < STATE_FILES; i++) stateFiles_Map(static_cast<StateFile>(i));
    const unsigned failures = failures_Count();
    const pid_t child = runEnd_Fork();
    if (child == 0) {
        prepare();
        program();
        fflush(nullptr);
        _exit(EXIT_FINISHED);
    }
    int status;
    if (child < 0 || waitpid(child, &status, 0) != child || !WIFEXITED(status)) return SIM_FAILED;
    if (failures_Count() != failures) return SIM_FAILED;
    switch (WEXITSTATUS(status)) {
        case EXIT_FINISHED:
            return SIM_FINISHED;
        case RUN_END_POWER_CUT:
            return SIM_POWER_CUT;
        case RUN_END_FATAL_STOP:
            return SIM_STOPPED;
        case RUN_END_RESTART:
            return SIM_RESTARTED;
        default:
            return SIM_FAILED;
    }
}

void insertNewChips() {
    for (const StateFile file : {STATE_NOR, STATE_NOR_OTP, STATE_SPI, STATE_RAM}) {
        stateFiles_Clear(file);
    }
    log().noted = 0;
}

// Steps in the log that a program went through on a copy of the flash.
struct Steps {
    size_t first;
    size_t end;
};

bool follow(const std::function<void()>& program, Steps* steps) {
    const uint32_t noted = log().noted;
    steps->first = log().steps;
    const SimEnd end = run(program, [] {
        stateFiles_Detach();
        flashCells_Watch(writeDown);
    });
    steps->end = log().steps;
    log().noted = noted;
    return end == SIM_FINISHED;
}

void forget(const Steps& steps) {
    log().steps = steps.first;
    log().bits = steps.first < steps.end
                     ? static_cast<size_t>(log().step[steps.first].bits - log().bit)
                     : log().bits;
}

// Puts a part of the flash back when it goes out of sight.
struct Restored {
    uint8_t* place;
    std::vector<uint8_t> bytes;

    explicit Restored(const FlashStep& step)
        : place(step.place),
          bytes(step.place, step.place + (step.kind == FLASH_STEP_NOTE ? 0 : step.length)) {}
    ~Restored() {
        if (!bytes.empty()) memcpy(place, bytes.data(), bytes.size());
    }
    bool isAsBefore() const { return memcmp(place, bytes.data(), bytes.size()) == 0; }
    Restored(const Restored&) = delete;
    Restored& operator=(const Restored&) = delete;
};

constexpr const char* tearNames[] = {"not begun", "mixed", "all zero", "mixed behind its head",
                                     "done"};

std::string describe(const FlashStep& step, FlashTear tear, size_t number) {
    const bool serial = step.place >= stateFiles_Map(STATE_SPI) &&
                        step.place < stateFiles_Map(STATE_SPI) + stateFiles_Size(STATE_SPI);
    std::ostringstream text;
    text << "power cut in flash operation " << number << ", the "
         << (step.kind == FLASH_STEP_ERASE ? "erase" : "program") << " of " << step.length
         << " bytes at 0x" << std::hex
         << step.place - stateFiles_Map(serial ? STATE_SPI : STATE_NOR) << " of the "
         << (serial ? "serial" : "parallel") << " flash, left " << tearNames[tear] << "\n";
    return text.str();
}

bool cutEach(const Steps& steps, const std::function<void()>& check, const PowerCuts& cuts,
             std::string* failure);

bool survives(const std::function<void()>& check, const PowerCuts& cuts, std::string* failure) {
    if (!cuts.again) return run(check, stateFiles_Detach) == SIM_FINISHED;
    Steps next;
    if (!follow(check, &next)) return false;
    const uint32_t noted = log().noted;
    std::vector<std::unique_ptr<Restored>> changed;
    for (size_t i = next.first; i < next.end; i++) {
        changed.push_back(std::make_unique<Restored>(log().step[i]));
    }
    const bool ok = cutEach(next, check, {.chosen = cuts.chosen}, failure);
    while (!changed.empty()) changed.pop_back();
    log().noted = noted;
    forget(next);
    return ok;
}

// In which of the steps the power is cut: their numbers in the log.
std::vector<size_t> choose(const Steps& steps, const PowerCuts& cuts) {
    const uint32_t noted = log().noted;
    std::vector<size_t> all;
    for (size_t i = steps.first; i < steps.end; i++) {
        const FlashStep& step = log().step[i];
        if (step.kind == FLASH_STEP_NOTE) {
            log().noted = step.length;
        } else if (!cuts.chosen || cuts.chosen(step)) {
            all.push_back(i);
        }
    }
    log().noted = noted;
    if (cuts.most == 0) return all;
    std::vector<size_t> some;
    std::sample(all.begin(), all.end(), std::back_inserter(some), cuts.most,
                std::mt19937(cuts.seed));
    return some;
}

// Goes through the steps, up to one whose cut the radio doesn't survive: false.
bool cutEach(const Steps& steps, const std::function<void()>& check, const PowerCuts& cuts,
             std::string* failure) {
    const std::vector<size_t> places = choose(steps, cuts);
    auto next = places.begin();
    bool known = false;  // that the radio starts from what the flash holds now
    size_t number = 0;
    for (size_t i = steps.first; i < steps.end; i++) {
        const FlashStep step = log().step[i];
        if (step.kind == FLASH_STEP_NOTE) {
            log().noted = step.length;
            known = false;  // more is expected of it
            continue;
        }
        number++;
        const bool chosen = next != places.end() && *next == i;
        if (chosen) ++next;
        for (const FlashTear tear : {FLASH_TEAR_UNTOUCHED, FLASH_TEAR_MIXED, FLASH_TEAR_ZEROED,
                                     FLASH_TEAR_HEAD_KEPT, FLASH_TEAR_DONE}) {
            const bool ofErases = tear == FLASH_TEAR_ZEROED || tear == FLASH_TEAR_HEAD_KEPT;
            if (!chosen || (ofErases && step.kind != FLASH_STEP_ERASE)) continue;
            const Restored restored(step);
            flashCells_Tear(step, tear, i);
            if (known && restored.isAsBefore()) continue;
            if (!survives(check, cuts, failure)) {
                *failure = describe(step, tear, number) + *failure;
                return false;
            }
            known = true;
        }
        known = chosen;
        flashCells_Tear(step, FLASH_TEAR_DONE, 0);
    }
    if (known || survives(check, cuts, failure)) return true;
    *failure = "power cut after the last flash operation\n" + *failure;
    return false;
}

}  // namespace

SimEnd sim_Boot(unsigned operations, const std::function<void()>& program) {
    const SimEnd end = run(program, [operations] {
        self.operations = self.operationsLeft = operations;
        flashCells_Watch(operations == ~0u ? nullptr : cutInLastOne);
    });
    if (end == SIM_POWER_CUT) stateFiles_Clear(STATE_RAM);
    return end;
}

void sim_CutPowerEverywhere(const std::function<void()>& setup,
                            const std::function<void()>& scenario,
                            const std::function<void()>& check, const PowerCuts& cuts) {
    insertNewChips();
    ASSERT_EQ(sim_Boot(~0u, setup), SIM_FINISHED);
    Steps steps;
    ASSERT_TRUE(follow(scenario, &steps)) << "the scenario fails without a power cut";
    stateFiles_Clear(STATE_RAM);
    std::string failure;
    if (!cutEach(steps, check, cuts, &failure)) ADD_FAILURE() << failure;
    forget(steps);
}

void sim_Note(uint32_t number) {
    flashCells_Change({nullptr, nullptr, number, FLASH_STEP_NOTE});
    log().noted = number;
}

uint32_t sim_Noted() { return log().noted; }
