#include "sim/dsp/burstModem.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/requests.h"

namespace {

constexpr uint32_t SLOT_MS = 30;
constexpr uint32_t SUPERFRAME_SLOTS = 12;
constexpr uint32_t SYNC_LOST_SLOTS = 5;  // after the next burst was due
constexpr uint32_t SIGNAL_SLOTS = 17;    // about 500 ms
constexpr uint32_t ANSWER_MS = 5;
constexpr uint16_t ANY_COLOUR = 2;
constexpr uint16_t THROUGH_REPEATER = 0, FIRST_DIRECT_MODE = 3;
constexpr uint16_t LINK_DATA = 1, LINK_SPEECH = 2;
constexpr uint16_t BEST_QUALITY = 10'000, NO_BIT_ERRORS = 0;  // a burst comes whole or not at all

// A burst of speech: the embedded link control, and behind it which key it needs.
constexpr size_t EMBEDDED_SIZE = 10, SPEECH_KEY = 10, SPEECH_ALGORITHM = 11;

enum BurstResult : uint16_t { BURST_SENT, BURST_NO_ACCESS = 6 };
enum Voice : uint8_t { VOICE_OFF, VOICE_STARTS, VOICE_ON, VOICE_ENDS };

struct Slot {
    bool started;
    bool isReverseChannel;  // its speech is others'
    uint16_t mode;
    BurstSync sync = SYNC_UNKNOWN;  // as reported, like the next one
    uint16_t link;
    uint16_t colourCode;
    bool hearsSite;
    bool hasHeardSite;
    bool hearsSpeech;
    bool keyReported;
    uint32_t lastHeard;  // a frame number, as are all here
    uint32_t lastSignal;

    bool bursts;  // one waits, or is on the air
    bool onAir;
    bool ending;  // nothing more has come yet
    uint32_t lastSent;
    AirBurst burst;
    Voice voice;
    uint32_t superframe;
    std::optional<AirBurst> speech;  // of the running superframe, until it has gone out
};

void onSlot(SimEvent*);

constinit struct {
    uint32_t frame;  // counts half frames: one of each timeslot
    Slot slots[3];   // the last one: both timeslots together
    SimEvent next = {.run = onSlot};
    uint16_t speechAlgorithm, speechKey;  // of the latest speech that was heard
    DspLater closed;
    DspLater voiceStopped;
} self{};

uint16_t numberOf(const Slot& slot) { return static_cast<uint16_t>(&slot - self.slots); }

Slot& slotOf(const DspCommand& command) {
    return self.slots[std::min<uint16_t>(dspChip_Word(command, 0), 2)];
}

bool isItsTurn(const Slot& slot) { return self.frame % 2 == numberOf(slot) % 2; }

// The radio is deaf in a timeslot while it transmits there, and takes it that nothing changes.
bool transmits(const Slot& slot) { return slot.bursts || slot.voice != VOICE_OFF; }

// --- Sync

void reportSync(Slot& slot, BurstSync sync) {
    const uint16_t link = slot.hearsSpeech ? LINK_SPEECH : LINK_DATA;
    if (slot.sync == sync && slot.link == link) return;
    if (sync != SYNC_VOICE) slot.keyReported = false;
    slot.sync = sync;
    slot.link = link;
    dspChip_ReportWords(DSP_EVENT_DMR_SYNC, numberOf(slot), sync, link, slot.colourCode, 0);
}

void reportSpeechEnd(const Slot& slot) {
    if (slot.isReverseChannel) return;
    dspChip_ReportWords(DSP_EVENT_SPEECH_OVER, numberOf(slot));
}

// Under a digital carrier a timeslot that has just started waits for its first burst. Of speech,
// one comes in each superframe.
bool awaitsFirstBurst(const Slot& slot) {
    if (slot.sync != SYNC_UNKNOWN || self.frame - slot.lastHeard > SUPERFRAME_SLOTS) return false;
    const Heard heard = ear_Connected().listen();
    return heard.level >= LEVEL_MODEMS && !heard.speech;
}

void watchSync(Slot& slot) {
    if (transmits(slot)) {
        slot.lastHeard = self.frame;
        if (slot.hearsSpeech) slot.link = 0;  // so that speech which goes on is reported again
        return;
    }
    if (awaitsFirstBurst(slot)) return;
    const uint32_t patience = SYNC_LOST_SLOTS + (slot.hearsSpeech ? SUPERFRAME_SLOTS : 0);
    if (slot.sync > SYNC_DATA || self.frame - slot.lastHeard >= patience) {
        const bool heardSpeech = std::exchange(slot.hearsSpeech, false);
        const Heard heard = ear_Connected().listen();
        slot.hearsSite = false;
        reportSync(slot, heard.receiverOn && heard.speech ? SYNC_NOT_DMR : SYNC_IDLE);
        if (heardSpeech) reportSpeechEnd(slot);
    } else if (self.frame - slot.lastSignal >= SIGNAL_SLOTS) {
        slot.lastSignal = self.frame;
        dspChip_ReportWords(DSP_EVENT_DMR_SIGNAL, numberOf(slot), 0, ear_Connected().listen().level,
                            BEST_QUALITY, NO_BIT_ERRORS);
    }
}

// --- Transmission

bool hasAccess(const Slot& slot) {
    if (slot.hearsSite || slot.mode >= FIRST_DIRECT_MODE) return true;
    return slot.mode != THROUGH_REPEATER && !slot.hasHeardSite;
}

bool isWakeUp(const AirBurst& burst) {
    constexpr uint8_t OPCODE = 0x3F, BS_DWN_ACT = 0x38;
    return burst.type == BURST_CSBK && (burst.content[0] & OPCODE) == BS_DWN_ACT;
}

void beginSuperframe(Slot& slot) {
    slot.superframe = self.frame;
    dspChip_ReportWords(DSP_EVENT_DMR_SUPERFRAME, numberOf(slot));
}

// A superframe goes out in its first timeslot. Speech stops in time for a terminator to follow
// without a gap.
void runVoice(Slot& slot) {
    const uint32_t age = self.frame - slot.superframe;
    if (slot.voice == VOICE_STARTS && isItsTurn(slot)) {
        slot.voice = hasAccess(slot) ? VOICE_ON : VOICE_OFF;
        dspChip_ReportWords(DSP_EVENT_DMR_VOICE_STARTED, numberOf(slot),
                            hasAccess(slot) ? BURST_SENT : BURST_NO_ACCESS);
        if (slot.voice == VOICE_ON) beginSuperframe(slot);
    } else if (slot.voice == VOICE_ENDS && age >= SUPERFRAME_SLOTS - 1) {
        slot.voice = VOICE_OFF;
        slot.ending = true;
        dspChip_ReportWords(DSP_EVENT_DMR_VOICE_STOPPED, numberOf(slot));
    } else if (slot.voice == VOICE_ON && age >= SUPERFRAME_SLOTS) {
        beginSuperframe(slot);
    } else if (slot.voice >= VOICE_ON && slot.speech && !isItsTurn(slot)) {
        mouth_Connected().burst(*std::exchange(slot.speech, {}));
    }
}

// A burst takes the timeslot's next turn; its end is the other one's beginning.
void runBurst(Slot& slot) {
    if (slot.onAir) {
        slot.onAir = slot.bursts = false;
        slot.ending = true;
        slot.lastSent = self.frame;
        const bool isSent = hasAccess(slot) || isWakeUp(slot.burst);
        if (isSent) mouth_Connected().burst(slot.burst);
        dspChip_ReportWords(DSP_EVENT_DMR_BURST_SENT, numberOf(slot),
                            isSent ? BURST_SENT : BURST_NO_ACCESS, 0);
    } else if (isItsTurn(slot) && slot.bursts) {
        slot.onAir = true;
    } else if (isItsTurn(slot) && slot.ending && slot.voice == VOICE_OFF) {
        slot.ending = false;
        dspChip_ReportWords(DSP_EVENT_DMR_TRANSMISSION_OVER, numberOf(slot));
    }
}

// Frames don't drift. Those that a stalled host has missed are left out.
void onSlot(SimEvent* event) {
    constexpr RawTime SLOT = osClock_MsToRaw(SLOT_MS);
    self.frame++;
    dspChip_ReportWords(DSP_EVENT_DMR_FRAME, self.frame);
    for (Slot& slot : self.slots) {
        runBurst(slot);
        runVoice(slot);
        if (slot.started && isItsTurn(slot)) watchSync(slot);
    }
    simClock_At(event, std::max(event->due + SLOT, simClock_Now() + SLOT / 2));
}

// --- Reception

bool isWantedColour(uint16_t colourCode) {
    const DspCommand& start = dspChip_Last(DSP_COMMAND_DMR_START_SLOT);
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

void reportShortLc(const AirBurst& burst) {
    struct {
        Be16 frame;
        uint8_t content[6];
        Be16 bad;
    } shortLc{static_cast<uint16_t>(self.frame), {}, burst.bad};
    memcpy(shortLc.content, burst.content, sizeof shortLc.content);
    dspChip_Report(DSP_EVENT_DMR_SHORT_LC, &shortLc, sizeof shortLc);
}

void reportBurst(const AirBurst& burst) {
    switch (burst.type) {
        case BURST_EMBEDDED:
        case BURST_SPEECH:
            return report<EMBEDDED_SIZE>(DSP_EVENT_DMR_EMBEDDED_LC, burst);
        case BURST_SHORT_LC:
            return reportShortLc(burst);
        case BURST_REVERSE_CHANNEL:
            return report<2>(DSP_EVENT_DMR_REVERSE_CHANNEL, burst);
    }
    report<28>(DSP_EVENT_DMR_BURST_HEARD, burst);
}

// Once an over: from its privacy header, or for a late entry from its speech.
void reportKey(Slot& slot, const AirBurst& burst) {
    if (slot.isReverseChannel) return;
    const uint8_t* content = burst.content;
    const uint16_t algorithmOfSpeech = content[SPEECH_ALGORITHM] >> 5;
    if (burst.type == BURST_SPEECH) {
        self.speechAlgorithm = algorithmOfSpeech;
        self.speechKey = content[SPEECH_KEY];
    }
    if (burst.type == BURST_PRIVACY_HEADER) {
        dspChip_ReportWords(DSP_EVENT_SPEECH_NEEDS_KEY, content[0] & 7, content[2],
                            content[3] << 8 | content[4], content[5] << 8 | content[6]);
    } else if (burst.type == BURST_SPEECH && algorithmOfSpeech != 0 && !slot.keyReported) {
        dspChip_ReportWords(DSP_EVENT_SPEECH_NEEDS_KEY, algorithmOfSpeech, content[SPEECH_KEY], 0,
                            0);
    } else {
        return;
    }
    slot.keyReported = true;
}

// A radio keeps a site's time, but not another radio's: that one's burst may have begun during its
// own.
bool hasMissedItsBegin(const Slot& slot, const AirBurst& burst) {
    return burst.syncParameter != SYNC_OF_SITE && slot.lastSent == self.frame;
}

bool isSpeechAfter(const Slot& slot, const AirBurst& burst) {
    if (burst.type == BURST_SPEECH) return true;
    if (burst.bad || burst.type >= BURST_EMBEDDED) return slot.hearsSpeech;
    return burst.type == BURST_VOICE_HEADER || burst.type == BURST_PRIVACY_HEADER;
}

}  // namespace

void burstModem_Hear(const AirBurst& burst) {
    Slot& slot = self.slots[self.slots[burst.slot].started ? burst.slot : 2];
    if (!self.next.waits || !slot.started || transmits(slot)) return;
    if (hasMissedItsBegin(slot, burst) || !isWantedColour(burst.colourCode)) return;
    const bool heardSpeech = std::exchange(slot.hearsSpeech, isSpeechAfter(slot, burst));
    slot.lastHeard = self.frame;
    slot.colourCode = burst.colourCode;
    slot.hearsSite = burst.syncParameter == SYNC_OF_SITE;
    slot.hasHeardSite |= slot.hearsSite;
    reportSync(slot, burst.sync);
    reportBurst(burst);
    if (!burst.bad) reportKey(slot, burst);
    if (heardSpeech && !slot.hearsSpeech) reportSpeechEnd(slot);
}

bool burstModem_IsOpen() { return self.next.waits; }
bool burstModem_HasSpeechKey() {
    return self.speechAlgorithm == 0 ||
           requests_HasReceiveKey(self.speechAlgorithm, self.speechKey);
}

void burstModem_Open(DspCommand&) {
    for (Slot& slot : self.slots) slot = {};
    simClock_At(&self.next, simClock_Now() + osClock_MsToRaw(SLOT_MS));
}
void burstModem_Close(DspCommand&) {
    simClock_Cancel(&self.next);
    dspChip_ReportLater(&self.closed, ANSWER_MS, DSP_EVENT_DMR_CLOSED, {0});
}

void burstModem_StartSlot(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot = {.started = true,
            .isReverseChannel = dspChip_Word(command, 1) != 0,
            .mode = dspChip_Word(command, 2),
            .lastHeard = self.frame,
            .lastSignal = self.frame};
}
void burstModem_StopSlot(DspCommand& command) { slotOf(command).started = false; }

void burstModem_StartVoice(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot.voice = VOICE_STARTS;
    slot.speech.reset();
}
void burstModem_StopVoice(DspCommand& command) {
    Slot& slot = slotOf(command);
    if (slot.voice == VOICE_ON) {
        slot.voice = VOICE_ENDS;
        return;
    }
    slot.voice = VOICE_OFF;
    dspChip_ReportLater(&self.voiceStopped, ANSWER_MS, DSP_EVENT_DMR_VOICE_STOPPED,
                        {numberOf(slot)});
}

void burstModem_Send(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot.bursts = true;
    slot.burst = {.slot = static_cast<uint8_t>(numberOf(slot)),
                  .type = static_cast<uint8_t>(dspChip_Word(command, 7))};
    memcpy(slot.burst.content, dspChip_Bytes(command, 6), sizeof slot.burst.content);
}

void burstModem_Embed(DspCommand& command) {
    Slot& slot = slotOf(command);
    slot.speech = {.slot = static_cast<uint8_t>(numberOf(slot)), .type = BURST_SPEECH};
    memcpy(slot.speech->content, dspChip_Bytes(command, 1), EMBEDDED_SIZE);
    memcpy(&slot.speech->content[SPEECH_KEY], dspChip_Bytes(command, 2), 2);
}
