#include "sim/testing/simSite.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstring>

#include "sim/air/airSocket.h"
#include "sim/air/inStep.h"
#include "sim/air/site.h"
#include "sim/sim.h"

namespace {

// Lines from one process for others. Those may be ahead or behind by AIR_DELAY, so each sees only
// what is older: then every run is the same.
template <size_t Size>
struct Sheet {
    struct Line {
        std::atomic<bool> isWritten;
        RawTime visibleAfter;
        char text[1000];
    };
    std::atomic<uint32_t> count;
    Line lines[Size];

    void write(const std::string& text, RawTime visibleAfter) {
        const uint32_t index = count++;
        if (index >= Size) abort();
        lines[index].visibleAfter = visibleAfter;
        snprintf(lines[index].text, sizeof lines[index].text, "%s", text.c_str());
        lines[index].isWritten = true;
    }
    bool isVisible(uint32_t index, RawTime now) const {
        return lines[index].isWritten && lines[index].visibleAfter < now;
    }
};

constexpr size_t MOST_TYPED = 1024, MOST_PRINTED = 65536;

}  // namespace

// Shared by all processes of the test.
struct SimSiteDesk {
    pid_t test;
    Sheet<MOST_TYPED> typed;
    bool isTaken[MOST_TYPED];
    Sheet<MOST_PRINTED> printed;
};

namespace {

constinit struct { SimSiteDesk* desk; } self{};  // in the site's process

void print(const std::string& line) { self.desk->printed.write(line, simClock_Now() + AIR_DELAY); }

// Comes back only after a wrong line.
bool run(SimSiteDesk& desk, const SiteKind& kind, unsigned number) {
    self.desk = &desk;
    for (uint32_t i = 0; i < desk.printed.count; i++) desk.printed.lines[i].visibleAfter = 0;
    site_Start(kind, {.number = number, .isSimulated = true, .print = print});
    for (;;) {
        for (uint32_t i = 0; i < desk.typed.count; i++) {
            if (desk.isTaken[i] || !desk.typed.isVisible(i, simClock_Now())) continue;
            desk.isTaken[i] = true;
            if (site_Type(desk.typed.lines[i].text)) continue;
            fprintf(stderr, "the site doesn't understand '%s'\n", desk.typed.lines[i].text);
            return false;
        }
        sim_RunFor(0);
    }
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
    inStep_AddSite([this, found, number] { return run(*desk, *found, number); });
}

SimSite::~SimSite() {
    EXPECT_FALSE(hasPrinted("< late "));
    if (testing::Test::HasFailure()) fputs(printed().c_str(), stdout);
    inStep_RemoveLastSite();
    munmap(desk, sizeof *desk);
}

void SimSite::type(const std::string& line) const {
    desk->typed.write(line, getpid() == desk->test ? 0 : simClock_Now() + AIR_DELAY);
}

std::string SimSite::printed() const {
    const RawTime now = getpid() == desk->test ? UINT64_MAX : simClock_Now();
    std::string text;
    for (uint32_t i = 0; i < desk->printed.count; i++) {
        if (desk->printed.isVisible(i, now))
            text += desk->printed.lines[i].text + std::string("\n");
    }
    return text;
}

bool SimSite::hasPrinted(const std::string& text) const {
    return printed().find(text) != std::string::npos;
}

size_t SimSite::timesPrinted(const std::string& text) const {
    const std::string all = printed();
    size_t times = 0;
    for (size_t at = 0; (at = all.find(text, at)) != std::string::npos; at += text.size()) times++;
    return times;
}
