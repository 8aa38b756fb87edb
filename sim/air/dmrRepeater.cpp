#include "sim/air/dmrRepeater.h"

#include <algorithm>

#include "sim/air/siteBurst.h"

namespace {

constexpr uint32_t SEND_HZ = 445'100'000, LISTEN_HZ = 435'100'000;
constexpr unsigned CARRIER = 0;

// A beat is a timeslot.
constexpr uint32_t BEAT_MS = 30;
constexpr uint64_t beatsOf(uint32_t ms) { return (ms + BEAT_MS - 1) / BEAT_MS; }
constexpr uint64_t FRAME = 2;
constexpr uint64_t TALKER_LOST = beatsOf(360 + 150);  // his next superframe is overdue
constexpr uint64_t HANG = beatsOf(3000);
constexpr uint64_t AWAITS_TALKER = beatsOf(500);  // who has woken it

struct Slot {
    SiteBurst waiting[4];  // a radio's frames aren't in step with ours
    size_t waitingCount;
    uint8_t call[9];      // link control of the latest one
    uint64_t quietUntil;  // more of the radio's is to come: no fill
    uint64_t hangsUntil;
};

constinit struct {
    uint16_t colourCode = 1;
    uint64_t beat;
    bool isAwake;
    uint64_t sleepsAt;
    uint64_t idleBeats = beatsOf(5000);  // until it sleeps
    Slot slots[2];
} self{};

std::string nameOf(uint8_t slot) { return slot == 0 ? "TS1" : "TS2"; }

void stayAwake(uint64_t busyUntil) {
    self.sleepsAt = std::max(self.sleepsAt, busyUntil + self.idleBeats);
}

void setAwake(bool isAwake) {
    if (self.isAwake == isAwake) return;
    self.isAwake = isAwake;
    for (Slot& slot : self.slots) slot = {};
    site_Trace("", SITE_NOTE, isAwake ? "awake" : "asleep");
    site_Key(CARRIER, isAwake ? AIR_DMR : AIR_SILENCE);
}

// What the timeslot has to do after this burst, if no other one comes.
void follow(Slot& slot, const SiteBurst& burst) {
    const bool isCall = siteBurst_NamesCall(burst);
    if (isCall) std::copy_n(burst.content, sizeof slot.call, slot.call);
    const bool talks = siteBurst_IsTalking(burst);
    slot.quietUntil = self.beat + (talks ? TALKER_LOST : siteBurst_IsOfPacket(burst) ? FRAME : 0);
    if (isCall || (talks && slot.hangsUntil > self.beat)) slot.hangsUntil = slot.quietUntil + HANG;
    stayAwake(std::max(slot.quietUntil, slot.hangsUntil));
}

void send(uint8_t slot, SiteBurst burst) {
    burst.slot = slot;
    burst.colourCode = self.colourCode;
    site_SendBurst(CARRIER, burst);
}

void onBeat(uint64_t number) {
    self.beat = number;
    const auto turn = static_cast<uint8_t>(number % 2);
    Slot& slot = self.slots[turn];
    if (slot.waitingCount != 0) {
        const SiteBurst burst = slot.waiting[0];
        std::shift_left(slot.waiting, slot.waiting + slot.waitingCount--, 1);
        site_Trace(nameOf(turn), SITE_SENT, siteBurst_Text(burst));
        send(turn, burst);
        follow(slot, burst);
    } else if (number >= self.sleepsAt) {
        setAwake(false);
    } else if (number > slot.quietUntil) {
        const bool hangs = number <= slot.hangsUntil;
        send(turn, hangs ? siteBurst_Make(SITE_TERMINATOR, slot.call) : siteBurst_Idle());
    }
}

bool isWakeUp(const SiteBurst& burst) {
    constexpr uint8_t BS_DWN_ACT = 0x38;
    return burst.type == SITE_CSBK && siteBurst_Opcode(burst) == BS_DWN_ACT &&
           siteBurst_FeatureSet(burst) == 0;
}

void hear(unsigned, const AirMessage& message, bool isClear) {
    if (message.type != AIR_BURST) return;
    const SiteBurst& burst = message.burst;
    if (const std::string fault = siteBurst_FaultOf(burst, isClear, self.colourCode);
        !fault.empty()) {
        site_Trace(nameOf(burst.slot), SITE_HEARD, fault);
        return;
    }
    site_Trace(nameOf(burst.slot), SITE_HEARD, siteBurst_Text(burst));
    if (isWakeUp(burst)) {
        setAwake(true);
        self.sleepsAt = std::max(self.sleepsAt, self.beat + AWAITS_TALKER);
    }
    if (!self.isAwake) return;
    stayAwake(self.beat);
    if (isWakeUp(burst) || burst.type == SITE_IDLE) return;
    Slot& slot = self.slots[burst.slot];
    if (slot.waitingCount < std::size(slot.waiting)) {
        slot.waiting[slot.waitingCount++] = burst;
    } else {
        site_Trace(nameOf(burst.slot), SITE_NOTE, "lost: more than the timeslot carries");
    }
}

std::string start(unsigned) {
    site_Tune(CARRIER, SEND_HZ, LISTEN_HZ);
    return "DMR repeater, colour code 1, sends on 445.1000 MHz, listens on 435.1000 MHz";
}

bool setIdleTime(const SiteWords& arguments) {
    const auto ms = arguments.size() == 1 ? site_Number(arguments[0], 0, 60'000) : std::nullopt;
    if (ms) self.idleBeats = beatsOf(static_cast<uint32_t>(*ms));
    return ms.has_value();
}
bool setColourCode(const SiteWords& arguments) {
    const auto code = arguments.size() == 1 ? site_Number(arguments[0], 0, 15) : std::nullopt;
    if (code) self.colourCode = static_cast<uint16_t>(*code);
    return code.has_value();
}
constexpr SiteCommand commands[] = {
    {"idle", "MS", "sleeps when nobody has needed it for so long; 5000 at first", setIdleTime},
    {"colour", "CODE", "answers to that colour code, 0 to 15; 1 at first", setColourCode},
};

}  // namespace

constinit const SiteKind dmrRepeater = {
    .name = "repeater",
    .meaning = "for conventional DMR",
    .numbers = 1,
    .pace = {.beats = 1, .inMs = BEAT_MS},
    .start = start,
    .beat = onBeat,
    .hear = hear,
    .commands = commands,
};
