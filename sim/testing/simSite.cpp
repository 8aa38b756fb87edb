#include "sim/testing/simSite.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "sim/air/airSocket.h"
#include "sim/air/inStep.h"
#include "sim/air/site.h"
#include "sim/sim.h"

namespace {

// Lines from one process for others, the latest so many. Those may be ahead or behind by AIR_DELAY,
// so each sees only what is older.
template <uint32_t Size>
struct Sheet {
    struct Line {
        RawTime visibleAfter;
        bool isTaken;
        char text[1000];
    };
    uint32_t count;
    Line lines[Size];

    uint32_t oldest() const { return count - std::min(count, Size); }
    Line& operator[](uint32_t number) { return lines[number % Size]; }
    void write(const std::string& text, RawTime visibleAfter) {
        Line& line = (*this)[count++];
        line.visibleAfter = visibleAfter;
        line.isTaken = false;
        snprintf(line.text, sizeof line.text, "%s", text.c_str());
    }
};

constexpr uint32_t MOST_TYPED = 1024, MOST_PRINTED = 65536;

}  // namespace

// Shared by all processes of the test, of which one runs at a time.
struct SimSiteDesk {
    pid_t test;
    Sheet<MOST_TYPED> typed;
    Sheet<MOST_PRINTED> printed;
};

namespace {

void takeTyped(SimEvent*);

constinit struct {  // in the site's process
    SimSiteDesk* desk;
    uint32_t firstTyped;  // that it hasn't taken
    SimEvent look{.run = takeTyped};
} self{};

void print(const std::string& line) { self.desk->printed.write(line, inStep_Now() + AIR_DELAY); }

void lookAtNextTick() { simClock_At(&self.look, (simClock_Now() / SIM_TICK + 1) * SIM_TICK); }

void takeTyped(SimEvent*) {
    auto& typed = self.desk->typed;
    for (uint32_t i = self.firstTyped; i < typed.count; i++) {
        if (typed[i].isTaken || typed[i].visibleAfter >= inStep_Now()) continue;
        typed[i].isTaken = true;
        if (site_Type(typed[i].text)) continue;
        fprintf(stderr, "the site doesn't understand '%s'\n", typed[i].text);
        _exit(EXIT_FAILURE);
    }
    while (self.firstTyped < typed.count && typed[self.firstTyped].isTaken) self.firstTyped++;
    if (self.firstTyped < typed.count) lookAtNextTick();
}

[[noreturn]] void run(SimSiteDesk& desk, const SiteKind& kind, unsigned number) {
    self.desk = &desk;
    self.firstTyped = desk.typed.oldest();
    for (uint32_t i = desk.printed.oldest(); i < desk.printed.count; i++)
        desk.printed[i].visibleAfter = 0;
    site_Start(kind, {.number = number, .isSimulated = true, .print = print});
    takeTyped(nullptr);
    inStep_OnNudge([] {
        if (!self.look.waits) lookAtNextTick();
    });
    for (;;) sim_RunFor(60'000);
}

}  // namespace

SimSite::SimSite(const char* kind, unsigned number) {
    const SiteKind* found = site_FindKind(kind);
    void* memory = mmap(nullptr, sizeof *desk, PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (found == nullptr || number < 1 || number > found->numbers || memory == MAP_FAILED) {
        fprintf(stderr, "there can be no site '%s' number %u\n", kind, number);
        abort();
    }
    desk = static_cast<SimSiteDesk*>(memory);
    desk->test = getpid();
    inStep_AddSite([this, found, number]() -> bool { run(*desk, *found, number); });
}

SimSite::~SimSite() {
    EXPECT_FALSE(hasPrinted("< late "));
    if (testing::Test::HasFailure()) fputs(printed().c_str(), stdout);
    inStep_RemoveLastSite();
    munmap(desk, sizeof *desk);
}

void SimSite::type(const std::string& line) const {
    if (getpid() == desk->test) return desk->typed.write(line, 0);
    desk->typed.write(line, inStep_Now() + AIR_DELAY);
    inStep_Nudge();
}

template <typename Visit>
void SimSite::visitPrinted(Visit visit) const {
    const RawTime now = getpid() == desk->test ? UINT64_MAX : inStep_Now();
    for (uint32_t i = std::max(skipped, desk->printed.oldest()); i < desk->printed.count; i++) {
        if (desk->printed[i].visibleAfter < now) visit(desk->printed[i].text);
    }
}

std::string SimSite::printed() const {
    std::string text;
    visitPrinted([&](const char* line) { (text += line) += '\n'; });
    return text;
}

bool SimSite::hasPrinted(const std::string& text) const { return timesPrinted(text) > 0; }

// Without a copy of the lines: who waits for one asks at every tick.
size_t SimSite::timesPrinted(const std::string& text) const {
    size_t times = 0;
    visitPrinted([&](const char* line) {
        for (; (line = strstr(line, text.c_str())) != nullptr; line += text.size()) times++;
    });
    return times;
}

void SimSite::skipPrinted() {
    skipped = std::max(skipped, desk->printed.oldest());
    visitPrinted([this](const char*) { skipped++; });
}
