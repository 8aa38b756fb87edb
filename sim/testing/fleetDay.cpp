#include "sim/testing/fleetDay.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "hal/power/boardStart.h"
#include "pers/records/inbox.h"
#include "platform/osClock.h"
#include "settings/zones.h"
#include "sim/air/audioPage.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/rtcChip.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/crashReason.h"
#include "sim/boot/factory.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleet.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/technician.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr uint32_t MINUTE_MS = 60'000, LONGEST_SHIFT_MINUTES = 15;
constexpr int64_t MORNING = 1'780'293'600;  // 1 June 2026, 6 o'clock
constexpr uint32_t START_MS = 2000;
constexpr uint32_t VISIT_MS = 120'000;  // the longest one of a technician

// The calm part of a shift, from its beginning.
constexpr uint32_t EXAMINED_MS = 80'000, TURNS_MS = 100'000, TURN_MS = 21'500;
constexpr uint32_t GROUP_MS = TURNS_MS + FLEET_RADIOS * TURN_MS, CUT_MS = GROUP_MS + 12'000;
constexpr uint32_t CONVERSATION_MS = CUT_MS + 15'000, OVER_MS = 4000;
constexpr uint32_t HELP_MS = CONVERSATION_MS + FLEET_RADIOS * OVER_MS + 5000;
constexpr uint32_t CALM_MS = HELP_MS + 30'000;

// Of one radio, through all its starts.
struct Record {
    uint32_t starts;
    uint32_t examinations, calls;
    bool hasFailed;
    char keeps[200];  // over a power cut
    struct {
        uint32_t dueMs;
        char command[64];
    } toUndo[200];  // what the user holds or has changed when a start ends
};

void onOverdue(SimEvent*);

constinit struct {
    FleetDay day;
    uint32_t shiftMs, shifts;
    unsigned unit;
    Record* record;
    FleetUser* user;
    SimEvent overdue{.run = onOverdue};
} self{};

void print(const std::string& text) {
    const uint32_t ms = fleetUser_NowMs();
    printf("%5u.%03u unit %u: %s\n", ms / 1000, ms % 1000, self.unit, text.c_str());
    fflush(stdout);
}

void note(const std::string& text) {
    if (self.day.keepsDiary) print(text);
}

void complain(const std::string& complaint) {
    if (complaint.empty()) return;
    print("seed " + std::to_string(self.day.seed) + ": " + complaint);
    self.record->hasFailed = true;
}

void expect(const char* what, const std::string& found, const std::string& beginning) {
    if (found.starts_with(beginning)) return;
    complain(what + (" is '" + found + "', not '" + beginning + "'; it shows " + simPanel_Text()));
}

void onOverdue(SimEvent*) {
    complain("it hangs");
    _exit(EXIT_SUCCESS);
}

void keepWhatIsHeld() {
    auto* kept = std::begin(self.record->toUndo);
    for (const auto& [dueMs, command] : self.user->toUndo) {
        if (kept == std::end(self.record->toUndo)) abort();
        kept->dueMs = dueMs;
        snprintf(kept++->command, sizeof kept->command, "%s", command.c_str());
    }
}

void takeWhatIsHeld() {
    for (auto& kept : self.record->toUndo) {
        if (kept.command[0] != 0) self.user->toUndo.emplace_back(kept.dueMs, kept.command);
        kept.command[0] = 0;
    }
}

void onEnd(RunEnd end) {
    if (self.user != nullptr) keepWhatIsHeld();
    complain(fleetHealth_Mailboxes());
    if (end == RUN_END_FATAL_STOP) complain("it has stopped: " + crashReason_Text());
    if (end == RUN_END_WATCHDOG) complain("its watchdog has run out");
}

// --- A call, a text and a status from each radio to the next

std::string textOf(unsigned unit, uint32_t turnMs) {
    return std::to_string(unit) + " at " + std::to_string(turnMs / 1000);
}

// Somebody's position may be under way just then.
void awaitCall(FleetUser& user, const std::string& state, uint32_t mostMs) {
    while (fleetUser_NowMs() < mostMs && !user.inspector.session().starts_with(state))
        user.waitUntil(fleetUser_NowMs() + 300);
}

void callNext(FleetUser& user, uint32_t turnMs) {
    SimApplication& app = user.inspector;
    const std::string next = fleetUser_AddressOf(self.unit % FLEET_RADIOS + 1);
    expect("the answer to dialling", app.dial(next.c_str()), "2.01");
    user.waitUntil(turnMs + 300);
    if (fleetUser_Place() <= AT_MPT_SITE) awaitCall(user, "200 out", turnMs + 8500);
    panel_Do("talk on");
    user.waitUntil(turnMs + 11'000);
    expect("its call", app.session(), "200 out");
    panel_Do("talk off");
    user.waitUntil(turnMs + 12'000);
    app.hangUp();
    user.waitUntil(turnMs + 14'500);
    const std::string text = app.sendText(next.c_str(), textOf(self.unit, turnMs));
    expect("the answer to its text", text, "2.01");
    user.waitUntil(turnMs + 17'500);
    // Behind others' positions it may still be under way, and a status beside it fails.
    while (fleetUser_NowMs() < turnMs + 19'500 && !app.text(text).starts_with("delivered"))
        user.waitUntil(fleetUser_NowMs() + 200);
    expect("the answer to its status", app.sendStatus(next.c_str(), self.unit), "2.01");
    self.record->calls++;
}

void beCalled(FleetUser& user, unsigned caller, uint32_t turnMs) {
    SimApplication& app = user.inspector;
    const std::string parties =
        fleetUser_AddressOf(caller) + " > " + fleetUser_AddressOf(self.unit);
    awaitCall(user, "180 in", turnMs + 8000);
    app.answer();
    user.waitUntil(turnMs + 10'500);
    expect("the call to it", app.session(), "200 in " + parties);
    expect("the talker", app.talker(), "remote");
    expect("what it plays", audioPage_Text(), "speaker open");
    if (recQueue_IsTextPoolFull() || hunt_GetServiceBit0()) {
        note("empties its call log, which would refuse what follows");
        osMsg_Call<recQueue_Clear>(TASK_ID_PERS, uint8_t{0});
    }
    user.waitUntil(turnMs + TURN_MS - 100);
    expect("the text to it", app.latestText(), "received '" + textOf(caller, turnMs));
    expect("the status to it", app.latestStatus(), "received " + std::to_string(caller));
}

// --- A power cut, over which one of them keeps what its user has chosen and not read yet

void losePower(FleetUser& user) {
    snprintf(self.record->keeps, sizeof self.record->keeps, "%s", user.lookAtNews().c_str());
    note("has " + std::string(self.record->keeps));
    panel_Do("cut");
    sim_RunFor(START_MS);
}

void compareWithBefore(FleetUser& user) {
    if (self.record->keeps[0] == 0) return;
    expect("after a power cut it", user.lookAtNews(), self.record->keeps);
    self.record->keeps[0] = 0;
}

// --- A conversation of their group: each talks, and all others hear him

bool hearsSomebody() { return audioPage_Text().find("speaker open") != std::string::npos; }

void converse(FleetUser& user, uint32_t startMs) {
    for (unsigned talker = 1; talker <= FLEET_RADIOS; talker++, startMs += OVER_MS) {
        if (fleetUser_NowMs() > startMs) continue;
        user.waitUntil(startMs);
        if (talker == self.unit) panel_Do("key talk down");
        user.waitUntil(startMs + OVER_MS / 2);
        while (talker != self.unit && !hearsSomebody()) {
            if (fleetUser_NowMs() > startMs + OVER_MS * 5 / 8) {
                complain("unit " + std::to_string(talker) + " talks and isn't heard; it shows " +
                         simPanel_Text());
                break;
            }
            user.waitUntil(fleetUser_NowMs() + 100);
        }
        user.waitUntil(startMs + OVER_MS * 3 / 4);
        panel_Do("key talk up");
    }
}

// --- A call for help by one of them, which all others hear

constexpr uint32_t HEARD_WITHIN_MS = 15'000;

void callForHelp(FleetUser& user, uint32_t helpMs) {
    panel_Do("key emergency down");
    user.waitUntil(helpMs + 1500);
    panel_Do("key emergency up");
    user.waitUntil(helpMs + HEARD_WITHIN_MS + 2000);
    user.inspector.del("emergency/v0/intent");
}

void hearHim(FleetUser& user, unsigned inNeed, uint32_t helpMs) {
    constexpr uint32_t SPEECH_MS = 1000;  // longer than an alert
    for (uint32_t silentMs = helpMs; fleetUser_NowMs() < silentMs + SPEECH_MS;) {
        user.waitUntil(fleetUser_NowMs() + 100);
        if (audioPage_Text().find("speaker open") != std::string::npos) continue;
        silentMs = fleetUser_NowMs();
        if (silentMs < helpMs + HEARD_WITHIN_MS) continue;
        return complain("unit " + std::to_string(inNeed) + " calls for help and isn't heard; " +
                        "it shows " + simPanel_Text());
    }
    note("hears the call for help within " + std::to_string(fleetUser_NowMs() - helpMs) + " ms");
}

// --- One start of a radio. It joins the shift wherever that has got to.

FleetPlace meetingPlaceOf(uint32_t shift) {
    return static_cast<FleetPlace>((self.day.seed / 2 + shift) % FLEET_PLACES);
}

uint32_t calmFrom(uint32_t shift) { return (shift + 1) * self.shiftMs - CALM_MS; }

// Somebody switches it on to rename a channel, and may be called away before he has done so. Then,
// too, it starts again. Not at its first start: that gives it its privacy key.
[[noreturn]] void beProgrammed(std::mt19937& chance) {
    constexpr uint16_t SELDOM_USED = 8;
    VoiceTool tool;
    const bool isFree = tool.greeting == tool.prompt;  // else it installs an update
    const uint32_t steps = isFree ? 1 + chance() % 4 : 0;
    note("is programmed, " + std::to_string(steps) + " steps");
    const std::string name = {1, static_cast<char>('A' + chance() % 26)};
    const auto item = static_cast<uint16_t>(paramDb_ReadField(channelEntry_name, SELDOM_USED));
    if (isFree) expect("its port's answer", tool.ask("b"), tool.prompt);
    if (steps > 1) {
        expect("its port's answer", tool.write(listItem_name, listItem_name, item, name),
               tool.prompt);
    }
    if (steps > 2) expect("its port's answer", tool.ask("e"), tool.prompt);
    if (steps > 3) tool.type("^");
    sim_RunFor(VISIT_MS);
    complain("it is still being programmed; it shows " + simPanel_Text());
    _exit(EXIT_SUCCESS);
}

void work(FleetUser& user, uint32_t shift) {
    const uint32_t calmMs = calmFrom(shift);
    const FleetPlace place = meetingPlaceOf(shift);
    if (fleetUser_NowMs() < calmMs) user.playUntil(calmMs, place);
    if (fleetUser_NowMs() < calmMs + EXAMINED_MS) {
        user.calmDownUntil(calmMs + EXAMINED_MS);
        // It tells its place, or looks for a better site, by the clock.
        while ((fleetHealth_Transmits() || !fleetHealth_IsInService()) &&
               fleetUser_NowMs() < calmMs + EXAMINED_MS + 3000)
            user.waitUntil(fleetUser_NowMs() + 200);
        note("is examined");
        complain(fleetHealth_Examine());
        self.record->examinations++;
    }
    if (fleetUser_NowMs() < calmMs + TURNS_MS) {
        user.goTo(place == ON_ANALOG ? AT_REPEATER : place);
        user.waitUntil(calmMs + TURNS_MS - 12'000 + self.unit * 2000);
        user.beReachable();
    }
    for (unsigned caller = 1; caller <= FLEET_RADIOS; caller++) {
        const uint32_t turnMs = calmMs + TURNS_MS + (caller - 1) * TURN_MS;
        if (fleetUser_NowMs() > turnMs) continue;
        user.waitUntil(turnMs);
        if (caller == self.unit) callNext(user, turnMs);
        if (caller % FLEET_RADIOS + 1 == self.unit) beCalled(user, caller, turnMs);
    }
    if (fleetUser_NowMs() <= calmMs + GROUP_MS) {
        user.waitUntil(calmMs + GROUP_MS);
        user.chooseGroup();
        user.waitUntil(calmMs + CUT_MS);
        if ((self.day.seed + shift) % FLEET_RADIOS == self.unit % FLEET_RADIOS) losePower(user);
    }
    if (fleetUser_NowMs() <= calmMs + CONVERSATION_MS) {
        user.waitUntil(calmMs + CONVERSATION_MS - 5000);
        compareWithBefore(user);
        converse(user, calmMs + CONVERSATION_MS);
    }
    if (fleetUser_NowMs() <= calmMs + HELP_MS) {
        user.waitUntil(calmMs + HELP_MS);
        const unsigned inNeed = (self.day.seed + shift) % FLEET_RADIOS + 1;
        if (inNeed == self.unit) callForHelp(user, calmMs + HELP_MS);
        if (inNeed != self.unit) hearHim(user, inNeed, calmMs + HELP_MS);
    }
    user.waitUntil((shift + 1) * self.shiftMs);
}

[[noreturn]] void runOneStart(const FleetWorld& world, bool isRestart) {
    inStep_TakeOver();
    runEnd_Watch(onEnd);
    panel_RepeatSettings();
    note(isRestart ? "restarts" : "is switched on");
    const uint32_t leftMs = self.shifts * self.shiftMs + MINUTE_MS - fleetUser_NowMs();
    simClock_At(&self.overdue, simClock_Now() + osClock_MsToRaw(leftMs));
    const int64_t time = MORNING + fleetUser_NowMs() / 1000;
    rtcChip_Set(time);
    gnssChip_SetTime(time);
    std::seed_seq seeds{self.day.seed, self.unit, self.record->starts};
    std::mt19937 chance(seeds);
    if (isRestart) {
        sim_RestartRadio();
    } else if (chance() % 3 == 0 && self.record->starts > 0 &&
               fleetUser_NowMs() + VISIT_MS < calmFrom(fleetUser_NowMs() / self.shiftMs)) {
        beProgrammed(chance);
    } else {
        sim_StartRadio();
    }
    while (!hal_MayStart()) sim_RunFor(100);  // its tasks wait for the ignition
    sim_RunFor(START_MS);
    if (self.record->starts == 0 && !simDmr_ImportKeys()) complain("it hasn't taken its key");
    fleetHealth_NoteHeap();
    FleetUser user{.world = world, .unit = self.unit, .chance = chance, .note = note};
    self.user = &user;
    takeWhatIsHeld();
    for (uint32_t shift; (shift = fleetUser_NowMs() / self.shiftMs) < self.shifts;)
        work(user, shift);
    complain(fleetHealth_Mailboxes());
    _exit(EXIT_SUCCESS);
}

// --- One radio

void runStarts(const FleetWorld& world) {
    for (int end = RUN_END_OFF; end != EXIT_SUCCESS; self.record->starts++) {
        const pid_t start = runEnd_Fork();
        if (start == 0) runOneStart(world, end == RUN_END_RESTART);
        int status;
        if (start < 0 || waitpid(start, &status, 0) != start) abort();
        end = WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE;
        if (end == EXIT_FAILURE) return complain("its process has crashed");
    }
}

void runRadio(const FleetWorld& world, unsigned unit) {
    void* memory =
        mmap(nullptr, sizeof(Record), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) abort();
    self.record = static_cast<Record*>(memory);
    self.unit = unit;
    stateFiles_ShareCopy();
    panel_ShareSettings();
    factory_Finish(unit);
    runStarts(world);
    if (self.record->examinations != self.shifts || self.record->calls != self.shifts)
        complain("it has missed an examination or a call");
}

}  // namespace

bool fleetDay_Run(const FleetDay& day) {
    self.day = day;
    self.shifts = (day.minutes + LONGEST_SHIFT_MINUTES - 1) / LONGEST_SHIFT_MINUTES;
    self.shiftMs = day.minutes * MINUTE_MS / self.shifts;
    if (self.shiftMs <= CALM_MS) abort();

    const FleetWorld world;
    std::vector<FleetRadio> radios;
    for (unsigned unit = 1; unit <= FLEET_RADIOS; unit++) {
        radios.push_back({[&world, unit] { runRadio(world, unit); },
                          [&day, unit](Personality& pages) {
                              fleetUser_Program(pages, unit);
                              std::seed_seq seeds{day.seed, unit};
                              fleetUser_Vary(pages, std::mt19937(seeds));
                          }});
    }
    const auto passed = [] { return !self.record->hasFailed; };
    const AirRun run = fleet_Run(radios, passed, day.seed % 2 != 0 ? day.seed : 0);
    if (day.keepsDiary) {
        for (const SimSite& site : world.sites) fputs(site.printed().c_str(), stdout);
    }
    return run.passed;
}
