#include "cp/scan/scanTrace.h"

#include <cstdio>
#include <cstring>
#include <optional>

#include "cp/scan/eventTimer.h"
#include "cp/scan/scanVote.h"
#include "cp/scan/voteList.h"
#include "hal/serial/device.h"
#include "platform/osClock.h"
#include "rf/receiver/rxLevel.h"

namespace {

using Moment = std::optional<uint32_t>;  // ms

constinit struct {
    bool enabled[SCAN_TRACE_OPTIONS];
    DeviceObject* output;

    uint16_t periodSeconds;  // of the scan lines: one pass in each; 0: all passes
    ScanTimer<CP_MSG_SCAN_TRACE_TIMER> period;
    bool isInPass;

    Moment rateBegan;
    uint32_t channels;  // since then
    Moment voteBegan;
    Moment decided;
    Moment entered;
    Moment stayBegan;
} self{};

uint32_t now() { return static_cast<uint32_t>(osClock_Milliseconds()); }

void scanTrace_Emit(const char* text) {
    if (!self.output) return;
    char line[32];
    dev_Write(self.output, line, snprintf(line, sizeof line, "%s\r", text));
}

// The number's last digits.
void emitNumber(const char* label, uint32_t value, int digits) {
    char number[11];
    snprintf(number, sizeof number, "%010u", static_cast<unsigned>(value));
    char line[16];
    snprintf(line, sizeof line, "%s:%s", label, number + 10 - digits);
    scanTrace_Emit(line);
}

void emitChannel(char label, uint16_t place, SweepResult signal, int16_t level, bool isBusy) {
    const unsigned dbm = (static_cast<uint16_t>(-level) + 5u) / 10;
    char line[24];
    snprintf(line, sizeof line, "%cC:%02u:%c:%03u:%c:N:%02u", label, place % 100u, "?VI"[signal],
             dbm % 1000, isBusy ? 'A' : 'U',
             static_cast<unsigned>(scanVote_Descriptor(place).squelchSetting % 100));
    scanTrace_Emit(line);
}

void emitSystem() {
    if (!self.enabled[SCAN_TRACE_SYSTEM]) return;
    scanTrace_Emit(scanVote_IsEngaged() ? "VS:Non Digital Preamble" : "VS:Voting System Unknown");
}

void emitRanking() {
    char line[] = "CR:          ";
    char* const places = line + strlen("CR:");
    for (uint32_t i = 0; places[i] != '\0'; i++) {
        const uint16_t place = scanVote_FindRank(i + 1);
        if (place == VOTE_NO_PLACE) break;
        places[i] = static_cast<char>('0' + place % 10);
    }
    scanTrace_Emit(line);
}

void startPeriod() { scanTimer_Start(self.period, self.periodSeconds * 1000u); }

}  // namespace

void scanTrace_OnOptions(const ScanTrace& request) {
    self.output = request.output;
    if (request.option >= SCAN_TRACE_OPTIONS) return;
    self.enabled[request.option] = request.enabled != 0;
    if (request.option == SCAN_TRACE_SYSTEM) emitSystem();
    if (request.option != SCAN_TRACE_SCAN_LINES) return;
    self.periodSeconds = request.enabled ? static_cast<uint16_t>(request.period) : 0;
    self.isInPass = false;
    scanTimer_Stop(self.period);
    if (self.periodSeconds != 0) startPeriod();
}

void scanTrace_OnPeriod() {
    if (!scanTimer_TakeExpiry(self.period)) return;
    self.enabled[SCAN_TRACE_SCAN_LINES] = true;
    startPeriod();
}

void scanTrace_OnStart() {
    self.stayBegan = self.rateBegan = std::nullopt;
    emitSystem();
}

void scanTrace_CountChannel() {
    if (!self.enabled[SCAN_TRACE_RATE]) return self.rateBegan.reset();
    if (self.rateBegan) {
        self.channels++;
        const uint32_t elapsedMs = now() - *self.rateBegan;
        if (elapsedMs < 1000) return;
        emitNumber("SR", self.channels * 1000 / elapsedMs, 2);
    }
    self.rateBegan = now();
    self.channels = 0;
}

void scanTrace_ScanLine(uint16_t place, SweepResult signal) {
    if (!self.enabled[SCAN_TRACE_SCAN_LINES]) return;
    if (self.periodSeconds != 0) {
        if (place == 0) {
            self.isInPass = !self.isInPass;
            self.enabled[SCAN_TRACE_SCAN_LINES] = self.isInPass;
        }
        if (!self.isInPass) return;
    }
    emitChannel('S', place, signal, rx_ReadDspLevel(), scanVote_Detection() == BUSY_BUSY);
}

void scanTrace_VoteBegins() {
    self.rateBegan.reset();  // the time on a channel doesn't count
    if (self.enabled[SCAN_TRACE_VOTE_TIMES] && !self.voteBegan) self.voteBegan = now();
}

void scanTrace_VoteLine(uint16_t place, SweepResult signal, int16_t level) {
    if (!self.enabled[SCAN_TRACE_VOTE_LINES]) return;
    if (level == SWEEP_NO_LEVEL) level = rx_ReadDspLevel();
    emitChannel('V', place, signal, level, signal == SWEEP_YES);
}

void scanTrace_VoteEnds() {
    const Moment began = std::exchange(self.voteBegan, std::nullopt);
    if (began && self.enabled[SCAN_TRACE_VOTE_TIMES]) emitNumber("VT", now() - *began, 4);
}

void scanTrace_Decided() {
    self.decided = now();
    self.entered.reset();
    if (self.enabled[SCAN_TRACE_RANKING]) emitRanking();
}

void scanTrace_Entered() { self.entered = now(); }

void scanTrace_Stands(uint16_t place) {
    const Moment decided = std::exchange(self.decided, std::nullopt);
    const uint32_t arrived = decided ? self.entered.value_or(now()) : now();
    if (decided && self.enabled[SCAN_TRACE_VOTE_TIMES]) emitNumber("CT", arrived - *decided, 4);
    if (!self.enabled[SCAN_TRACE_STAYS]) return;
    if (!self.stayBegan) self.stayBegan = arrived;
    emitNumber("CC", place, 2);
}

void scanTrace_StayEnds() {
    const Moment began = std::exchange(self.stayBegan, std::nullopt);
    if (began && self.enabled[SCAN_TRACE_STAYS]) emitNumber("RT", now() - *began, 6);
}

void scanTrace_Leaves() { self.decided = self.entered = std::nullopt; }
