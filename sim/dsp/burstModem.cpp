#include "sim/dsp/burstModem.h"

#include <algorithm>
#include <cstring>

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"

namespace {

constexpr uint32_t SLOT_MS = 30;
constexpr uint32_t SUPERFRAME_SLOTS = 12;
constexpr uint32_t SYNC_LOST_SLOTS = 5;
constexpr uint32_t SIGNAL_SLOTS = 17;  // about 500 ms
constexpr uint32_t ANSWER_MS = 5;
constexpr uint16_t ANY_COLOUR = 2;

enum Voice : uint8_t { VOICE_OFF, VOICE_STARTS, VOICE_ON, VOICE_ENDS };

struct Slot {
    bool started;
    bool syncReported;
    BurstSync sync;
    uint8_t syncParameter;
    uint16_t colourCode;
    uint32_t lastHeard;  // a frame number, as are all here
    uint32_t lastSignal;

    bool bursts;  // one waits, or is on the air
    bool onAir;
    bool ending;  // nothing more has come yet
    AirBurst burst;
    Voice voice;
    uint32_t superframe;
};

void onSlot(SimEvent*);

constinit struct {
    uint32_t frame;  // counts half frames: one of each timeslot
    Slot slots[3];   // the last one: both timeslots together
    SimEvent next = {.run = onSlot};
    DspLater closed;
    DspLater voiceStopped;
} self{};

uint16_t numberOf(const Slot& slot) { return static_cast<uint16_t>(&slot - self.slots); }

Slot& slotOf(const DspCommand& command) {
    return self.slots[std::min<uint16_t>(dspChip_Word(command, 0), 2)];
}

bool isItsTurn(const Slot& slot) { return self.frame % 2 == numberOf(slot) % 2; }

void reportSync(Slot& slot, BurstSync sync) {
    if (slot.syncReported && slot.sync == sync) return;
    slot.syncReported = true;
    slot.sync = sync;
    dspChip_ReportWords(60, numberOf(slot), sync, slot.syncParameter, slot.colourCode, 0);
}

void watchSync(Slot& slot) {
    if (self.frame - slot.lastHeard >= SYNC_LOST_SLOTS || !slot.syncReported) {
        const Heard heard = ear_Connected().listen();
        reportSync(slot, heard.receiverOn && heard.speech ? SYNC_NOT_DMR : SYNC_IDLE);
    } else if (self.frame - slot.lastSignal >= SIGNAL_SLOTS) {
        slot.lastSignal = self.frame;
        dspChip_ReportWords(70, numberOf(slot), 0, ear_Connected().listen().level, 0, 0);
    }
}

AirBurst speechOf(const Slot& slot) {
    AirBurst burst{.slot = static_cast<uint8_t>(numberOf(slot)), .type = BURST_SPEECH};
    memcpy(burst.content, dspChip_Bytes(dspChip_Last(106), 1), 10);
    return burst;
}

void runVoice(Slot& slot) {
    const bool atEnd = self.frame - slot.superframe >= SUPERFRAME_SLOTS;
    switch (slot.voice) {
        case VOICE_OFF:
            return;
        case VOICE_STARTS:
            slot.voice = VOICE_ON;
            slot.superframe = self.frame;
            dspChip_ReportWords(62, numberOf(slot), 0);
            return;
        case VOICE_ON:
        case VOICE_ENDS:
            if (!atEnd) return;
            slot.superframe = self.frame;
            mouth_Connected().burst(speechOf(slot));
            if (slot.voice == VOICE_ON) {
                dspChip_ReportWords(65, numberOf(slot));
            } else {
                slot.voice = VOICE_OFF;
                slot.ending = true;
                dspChip_ReportWords(63, numberOf(slot));
            }
    }
}

// A burst takes the timeslot's next turn; its end is the other one's beginning.
void runBurst(Slot& slot) {
    if (slot.onAir) {
        slot.onAir = slot.bursts = false;
        slot.ending = true;
        const BurstResult result = mouth_Connected().burst(slot.burst);
        dspChip_ReportWords(64, numberOf(slot), result, 0);
    } else if (isItsTurn(slot) && slot.bursts) {
        slot.onAir = true;
    } else if (isItsTurn(slot) && slot.ending && slot.voice == VOICE_OFF) {
        slot.ending = false;
        dspChip_ReportWords(61, numberOf(slot));
    }
}

void onSlot(SimEvent*) {
    self.frame++;
    dspChip_ReportWords(71, self.frame);
    for (Slot& slot : self.slots) {
        runBurst(slot);
        if (!isItsTurn(slot)) continue;
        runVoice(slot);
        if (slot.started) watchSync(slot);
    }
    simClock_At(&self.next, simClock_Now() + osClock_MsToRaw(SLOT_MS));
}

bool isWantedColour(uint16_t colourCode) {
    const DspCommand& start = dspChip_Last(101);
    return dspChip_Word(start, 3) == ANY_COLOUR || dspChip_Word(start, 4) == colourCode;
}

template <size_t Size>
struct BurstReport {
    Be16 slot;
    Be16 frame;
    uint8_t content[Size];
    Be16 last[Size == 28 ? 2 : 1];  // of a whole burst: its type and whether it is bad
};
static_assert(sizeof(BurstReport<28>) == 36 && sizeof(BurstReport<10>) == 16);

template <size_t Size>
void report(uint8_t event, const AirBurst& burst) {
    BurstReport<Size> report{.slot = burst.slot, .frame = static_cast<uint16_t>(self.frame)};
    memcpy(report.content, burst.content, Size);
    if constexpr (Size == 28) {
        report.last[0] = burst.type;
        report.last[1] = burst.bad;
    } else {
        report.last[0] = burst.bad;
    }
    dspChip_Report(event, &report, sizeof report);
}

}  // namespace

void burstModem_Hear(const AirBurst& burst) {
    Slot* slot = &self.slots[burst.slot];
    if (!slot->started && self.slots[2].started) slot = &self.slots[2];
    if (!self.next.waits || !slot->started || !isWantedColour(burst.colourCode)) return;
    slot->lastHeard = self.frame;
    slot->syncParameter = burst.syncParameter;
    slot->colourCode = burst.colourCode;
    reportSync(*slot, burst.sync);
    switch (burst.type) {
        case BURST_EMBEDDED:
        case BURST_SPEECH:
            report<10>(67, burst);
            break;
        case BURST_SHORT_LC: {
            struct {
                Be16 frame;
                uint8_t content[6];
                Be16 bad;
            } shortLc{static_cast<uint16_t>(self.frame), {}, burst.bad};
            memcpy(shortLc.content, burst.content, sizeof shortLc.content);
            dspChip_Report(69, &shortLc, sizeof shortLc);
            break;
        }
        case BURST_REVERSE_CHANNEL:
            report<2>(68, burst);
            break;
        default:
            report<28>(66, burst);
    }
}

void burstModem_Open(DspCommand&) {
    for (Slot& slot : self.slots) slot = {};
    simClock_At(&self.next, simClock_Now() + osClock_MsToRaw(SLOT_MS));
}
void burstModem_Close(DspCommand&) {
    simClock_Cancel(&self.next);
    dspChip_ReportLater(&self.closed, ANSWER_MS, 59, {0});
}

void burstModem_StartSlot(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot = {.started = true, .lastHeard = self.frame, .lastSignal = self.frame};
}
void burstModem_StopSlot(DspCommand& command) { slotOf(command).started = false; }

void burstModem_StartVoice(DspCommand& command) { slotOf(command).voice = VOICE_STARTS; }
void burstModem_StopVoice(DspCommand& command) {
    Slot& slot = slotOf(command);
    if (slot.voice == VOICE_ON) {
        slot.voice = VOICE_ENDS;
        return;
    }
    slot.voice = VOICE_OFF;
    dspChip_ReportLater(&self.voiceStopped, ANSWER_MS, 63, {numberOf(slot)});
}

void burstModem_Send(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot.bursts = true;
    slot.burst = {.slot = static_cast<uint8_t>(numberOf(slot)),
                  .type = static_cast<uint8_t>(dspChip_Word(command, 7))};
    memcpy(slot.burst.content, dspChip_Bytes(command, 6), sizeof slot.burst.content);
}
