#include "cp/signalling/selcallReceive.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/signallingMode.h"
#include "cp/task/cpMessages.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/signalling.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t LONGEST_BLOCK = 13;
constexpr size_t MOST_GATHERED = 48;
constexpr uint32_t LEAD_IN_MS = 800;        // of a carrier, before the first tone
constexpr uint32_t LONGEST_TONE_MS = 2000;  // the first one of a call may be long
constexpr uint32_t CARRIER_STAYS_MS = 500;  // at most, behind the tones that end an over
constexpr uint8_t MARK_TONE = 12;
constexpr ParamField ownAddressFields[] = {selectiveCall_ownAddress, selectiveCall_ownAddress2,
                                           selectiveCall_ownAddress3};

using Pattern = BoundedList<uint8_t, SELCALL_LONGEST_PATTERN>;  // SelcallEntry
using Digits = BoundedList<uint8_t, LONGEST_BLOCK>;

enum DecoderState : uint8_t {
    DECODER_WAITS,
    DECODER_IN_BLOCK,
    DECODER_IN_GAP,
    DECODER_EVALUATED,
    DECODER_ABORTED,  // until the next gap
};

constinit struct {
    RadioChannel channel;
    Digits ownAddresses[std::size(ownAddressFields)];
    Pattern pattern;  // a run of gaps counts as one
    size_t rawLength;
    size_t statusDigits;
    size_t longestGap;

    DecoderState state;
    bool hearsTones;
    bool isBehindSpeech;  // so they are an identity
    uint64_t toneBeganMs, endedMs;
    uint8_t lastTone = SELCALL_NO_TONE;
    uint8_t heldTones;
    Digits block;
    BoundedList<uint8_t, MOST_GATHERED> gathered;  // blocks, each with a gap behind it
    size_t blocks;
    SoftTimer* evaluationTimer;
    SoftTimer* endTimer;
} self{};

// --- What a call may look like besides the pattern

enum MarkPlace : uint8_t { MARK_NONE, MARK_BEHIND_CALLED, MARK_BEHIND_CALLER };
struct Variant {
    bool withoutStatus;
    bool withoutCaller;
    MarkPlace mark;
    bool onlyIfAllowed;
};
constexpr Variant variants[] = {
    {false, false, MARK_NONE, false},
    {true, false, MARK_NONE, false},
    {false, false, MARK_BEHIND_CALLED, false},
    {false, false, MARK_BEHIND_CALLER, false},
    {true, false, MARK_BEHIND_CALLED, false},
    {true, false, MARK_BEHIND_CALLER, true},
    {false, true, MARK_NONE, true},
    {true, true, MARK_NONE, true},
    {false, true, MARK_BEHIND_CALLED, true},
    {true, true, MARK_BEHIND_CALLED, true},
};

// Where no gap stands between the two addresses, a missing caller couldn't be told.
bool areAddressesAdjacent() {
    const auto differ = [](uint8_t a, uint8_t b) {
        return a != b && a <= SELCALL_ENTRY_CALLER && b <= SELCALL_ENTRY_CALLER;
    };
    return std::ranges::adjacent_find(self.pattern, differ) != self.pattern.end();
}

bool isCallerLast() {
    bool last = false;
    for (const uint8_t entry : self.pattern) {
        if (entry <= SELCALL_ENTRY_CALLER) last = entry == SELCALL_ENTRY_CALLER;
    }
    return last;
}

void trim(Pattern& pattern) {
    while (!pattern.empty() && pattern.back() == SELCALL_ENTRY_GAP) pattern.count--;
    while (!pattern.empty() && pattern[0] == SELCALL_ENTRY_GAP) pattern.dropFirst();
}

// A mark is one more tone at the end of its block, or takes the place of a status digit there.
Pattern patternOf(const Variant& variant) {
    const bool withoutCaller = variant.withoutCaller && !areAddressesAdjacent();
    const bool withoutStatus = variant.withoutStatus || (withoutCaller && isCallerLast());
    const bool isWhole = !variant.withoutStatus && !variant.withoutCaller;
    const uint8_t marked =
        variant.mark == MARK_BEHIND_CALLED ? SELCALL_ENTRY_CALLED : SELCALL_ENTRY_CALLER;
    Pattern pattern{};
    bool markIsDue = false;
    for (const uint8_t entry : self.pattern) {
        if (entry == SELCALL_ENTRY_STATUS && withoutStatus && !variant.withoutCaller) continue;
        if (markIsDue && entry == SELCALL_ENTRY_GAP) pattern.add(SELCALL_ENTRY_MARK);
        const bool isLeftOut = (entry == SELCALL_ENTRY_CALLER && withoutCaller) ||
                               (entry == SELCALL_ENTRY_STATUS && withoutStatus);
        if (markIsDue && entry == SELCALL_ENTRY_STATUS && isWhole) {
            pattern.add(SELCALL_ENTRY_MARK);
        } else if (!isLeftOut) {
            pattern.add(entry);
        }
        markIsDue = variant.mark != MARK_NONE && entry == marked;
    }
    if (markIsDue) pattern.add(SELCALL_ENTRY_MARK);
    if (!isWhole) trim(pattern);
    return pattern;
}

// --- Whom it calls

enum AddressMatch : uint8_t { MATCH_OWN, MATCH_GROUP, MATCH_PARTLY, MATCH_NONE };

AddressMatch compare(const Digits& own, const Digits& called) {
    constexpr size_t LEAST_PARTIAL_DIGITS = 3;
    const SelcallChannelParams& config = selcall_Config();
    bool hasGroupCode = false;
    for (size_t i = 0; i < called.size(); i++) {
        if (i < own.size() && (own[i] == SELCALL_NUMBER || own[i] == called[i])) continue;
        if (called[i] == config.groupCode) {
            hasGroupCode = true;
            continue;
        }
        const bool isMarked = hasGroupCode && !config.plainGroupTone;
        const bool counts = config.partialMatch && !isMarked && i >= LEAST_PARTIAL_DIGITS;
        return counts ? MATCH_PARTLY : MATCH_NONE;
    }
    return hasGroupCode ? MATCH_GROUP : MATCH_OWN;
}

SignallingClass classOf(AddressMatch match) {
    switch (match) {
        case MATCH_OWN:
            return SIGNALLING_TO_UNIT;
        case MATCH_GROUP:
            return SIGNALLING_TO_GROUP;
        case MATCH_PARTLY:
            return SIGNALLING_TO_NEIGHBOUR;
        case MATCH_NONE:
            break;
    }
    return selcall_Config().otherResult ? SIGNALLING_TO_OTHER_RESETS : SIGNALLING_TO_OTHER;
}

Digits fieldOf(const Pattern& pattern, size_t start, SelcallEntry entry) {
    Digits digits{};
    for (size_t i = 0; i < pattern.size(); i++) {
        if (pattern[i] == entry) digits.add(self.gathered[start + i]);
    }
    return digits;
}

template <size_t Size>
uint8_t put(const Digits& digits, uint8_t (&field)[Size]) {
    const size_t count = std::min(digits.size(), Size);
    std::copy_n(digits.begin(), count, field);
    return count;
}

void report(const Pattern& pattern, size_t start) {
    const bool isMarked = std::ranges::count(pattern, SELCALL_ENTRY_MARK) != 0;
    SignallingEvent event{.channel = self.channel,
                          .phase = SIGNALLING_SELCALL,
                          .subClass = isMarked ? SIGNALLING_RESET : SIGNALLING_PLAIN};
    if (!convSig_Record(&event.profile) || !subSig_GateAllows()) return;
    if (isMarked && !selcall_Config().needsMark) return;

    const Digits called = fieldOf(pattern, start, SELCALL_ENTRY_CALLED);
    AddressMatch best = MATCH_NONE;
    for (uint32_t i = 0; i < std::size(self.ownAddresses); i++) {
        const AddressMatch match = compare(self.ownAddresses[i], called);
        if (match >= best) continue;
        best = match;
        if (match <= MATCH_GROUP) event.eventKind = SIGNALLING_FIRST_ADDRESS + i;
    }
    event.callClass = classOf(best);
    event.calledLength = put(called, event.calledDigits);
    event.callerLength = put(fieldOf(pattern, start, SELCALL_ENTRY_CALLER), event.callerDigits);
    event.slotFormat = static_cast<SlotFormat>(
        put(fieldOf(pattern, start, SELCALL_ENTRY_STATUS), event.slotDigits));
    osMsg_Send(TASK_ID_PERS, SignallingReceived{.event = event});
}

// --- The search

// A call begins and ends with a block.
bool fitsAt(const Pattern& pattern, size_t start) {
    const auto isGap = [](size_t place) {
        return place + 1 == self.gathered.size() || self.gathered[place] == SELCALL_GAP;
    };
    if (start > 0 && !isGap(start - 1)) return false;
    for (size_t i = 0; i < pattern.size(); i++) {
        if ((pattern[i] == SELCALL_ENTRY_GAP) != isGap(start + i)) return false;
        if (pattern[i] == SELCALL_ENTRY_MARK && self.gathered[start + i] != MARK_TONE) return false;
    }
    return isGap(start + pattern.size());
}

// A shorter variant has to wait for the end, as the rest of the call may still come.
bool selcall_Match(bool isFinal) {
    const bool moreVariants = selcall_Config().moreVariants;
    for (const Variant& variant : variants) {
        if (variant.onlyIfAllowed && !moreVariants) continue;
        const Pattern pattern = patternOf(variant);
        const bool mayBeCut = pattern.size() < self.pattern.size() && !moreVariants;
        if (pattern.empty() || (mayBeCut && !isFinal && self.blocks != 1)) continue;
        for (size_t start = 0; start + pattern.size() < self.gathered.size(); start++) {
            if (!fitsAt(pattern, start)) continue;
            report(pattern, start);
            return true;
        }
    }
    return false;
}

void selcall_ResetReception() {
    self.gathered = {};
    self.blocks = 0;
}

void dropFirstBlock() {
    const uint8_t* gap = std::ranges::find(self.gathered, SELCALL_GAP);
    self.gathered.dropFirst(gap - self.gathered.begin() + 1);
}

// What is too long for a call can't begin with its first block.
void selcall_Evaluate(bool isFinal) {
    self.state = DECODER_EVALUATED;
    osTimer_Stop(self.evaluationTimer);
    bool found = selcall_Match(isFinal);
    while (!found && self.gathered.size() > self.pattern.size()) {
        dropFirstBlock();
        found = self.gathered.size() >= self.pattern.size() && selcall_Match(isFinal);
    }
    if (found || isFinal) selcall_ResetReception();
}

// --- Tones and gaps

void endTones() {
    if (self.hearsTones) self.endedMs = osClock_Milliseconds();
    self.block = {};
    selcall_ResetReception();
    if (std::exchange(self.hearsTones, false)) selcall_Hooks()->signal(false);
}

void abortBlock() {
    self.state = DECODER_ABORTED;
    self.heldTones = 0;
    endTones();
}

// The same digit twice is sent as the repeat code, so one tone twice is no call. A long first tone
// may be reported twice, and so may a long group tone.
void selcall_OnTone(uint8_t code) {
    const SelcallChannelParams& config = selcall_Config();
    self.state = DECODER_IN_BLOCK;
    self.toneBeganMs = osClock_Milliseconds();
    if (!std::exchange(self.hearsTones, true)) {
        self.isBehindSpeech = chanStat_IsBusy() && chanStat_BusyForMs() >= LEAD_IN_MS;
        selcall_Hooks()->gate();
        selcall_Hooks()->signal(true);
    }
    osTimer_Stop(self.endTimer);
    osTimer_Stop(self.evaluationTimer);
    eventTimer_Stop();
    if (config.countTones && ++self.heldTones == config.holdTones) busyHold_Take();
    if (self.block.full()) return abortBlock();

    const uint8_t before = std::exchange(self.lastTone, code);
    if (code != before) {
        self.block.add(code == config.repeatCode && !self.block.empty() ? before : code);
        return;
    }
    const bool isLongGroupTone = code == config.groupCode && !config.plainGroupTone;
    if (self.block.size() >= 2 && !isLongGroupTone) abortBlock();
}

void gatherBlock() {
    for (const uint8_t code : self.block) self.gathered.add(code);
    self.gathered.add(SELCALL_GAP);
    self.blocks++;
    self.block = {};
}

// With all but its status a call is judged once the missing digits are overdue.
void awaitRest() {
    constexpr size_t SPARE_DIGITS = 3;
    const size_t length = self.gathered.size();
    if (length >= self.pattern.size()) {
        selcall_Evaluate(false);
    } else if (length + self.statusDigits >= self.pattern.size()) {
        const size_t digits = self.rawLength - length + SPARE_DIGITS;
        osTimer_Start(self.evaluationTimer, digits * selcall_DigitTime());
    }
    osTimer_Start(self.endTimer, (self.longestGap + 1) * selcall_Config().gapMs);
}

void selcall_OnEvalMsg() {
    const bool isDue = self.state == DECODER_IN_GAP && !osTimer_IsRunning(self.evaluationTimer);
    if (isDue) selcall_Evaluate(false);
}

void selcall_OnEventTimerMsg() {
    eventTimer_Stop();
    busyHold_ClearInhibit();
    self.heldTones = 0;
}

void selcall_Finish() {
    self.lastTone = SELCALL_NO_TONE;
    selcall_Evaluate(true);
    endTones();
}

void selcall_OnEndMsg() {
    if (self.state == DECODER_IN_GAP || self.state == DECODER_EVALUATED) {
        if (osTimer_IsRunning(self.endTimer)) return;
        selcall_Finish();
    }
    selcall_OnEventTimerMsg();
}

constexpr MsgRow messages[] = {
    on<CP_MSG_SELCALL_EVALUATE, selcall_OnEvalMsg>,
    on<CP_MSG_SELCALL_END, selcall_OnEndMsg>,
    on<CP_MSG_SELCALL_EVENT_TIMER, selcall_OnEventTimerMsg>,
};

}  // namespace

void selcall_StartReception(RadioChannel channel, uint16_t calls) {
    if (!self.endTimer) {
        self.evaluationTimer = osTimer_CreateEventForTask(CP_MSG_SELCALL_EVALUATE, TASK_ID_CP);
        self.endTimer = osTimer_CreateEventForTask(CP_MSG_SELCALL_END, TASK_ID_CP);
    }
    selcall_StopReception();
    self.channel = channel;
    for (size_t i = 0; i < std::size(ownAddressFields); i++) {
        Digits& own = self.ownAddresses[i];
        own.count = paramDb_ReadArray(ownAddressFields[i], calls, std::span<uint8_t>(own.items));
    }
    Pattern raw;
    raw.count =
        paramDb_ReadArray(selectiveCall_receivePattern, calls, std::span<uint8_t>(raw.items));
    selcall_LoadPattern(raw);
}

void selcall_StopReception() {
    osTimer_Stop(self.evaluationTimer);
    osTimer_Stop(self.endTimer);
    self.state = DECODER_WAITS;
    self.lastTone = SELCALL_NO_TONE;
    self.heldTones = 0;
    endTones();
}

void selcall_LoadPattern(std::span<const uint8_t> entries) {
    self.pattern = {};
    self.rawLength = entries.size();
    self.statusDigits = std::ranges::count(entries, SELCALL_ENTRY_STATUS);
    self.longestGap = 0;
    size_t gaps = 0;
    for (const uint8_t entry : entries) {
        gaps = entry == SELCALL_ENTRY_GAP ? gaps + 1 : 0;
        self.longestGap = std::max(self.longestGap, gaps);
        if (gaps <= 1) self.pattern.add(entry);
    }
}

bool selcall_IsReceiving() {
    const bool mayBegin = chanStat_IsBusy() && chanStat_BusyForMs() < LEAD_IN_MS;
    if (selcall_Hooks() && mayBegin) return true;
    return self.hearsTones && osClock_Milliseconds() - self.toneBeganMs < LONGEST_TONE_MS;
}

bool selcall_HearsEndOfOver() { return self.hearsTones && self.isBehindSpeech; }
bool selcall_HasJustEnded() {
    if (self.hearsTones) return self.state == DECODER_EVALUATED;
    const uint64_t sinceMs = osClock_Milliseconds() - self.endedMs;
    return sinceMs < CARRIER_STAYS_MS && chanStat_BusyForMs() > sinceMs;
}
uint32_t selcall_IdentityMs() {
    const SelcallChannelParams& config = selcall_Config();
    return (self.rawLength + config.firstToneFactor) * selcall_DigitTime() + config.tailMs;
}

void selcall_OnToneEvent(uint16_t tone) {
    if (selcall_Hooks() && self.state != DECODER_ABORTED) selcall_OnTone(tone);
}

void selcall_OnToneGap() {
    if (self.state != DECODER_IN_BLOCK && self.state != DECODER_ABORTED) return;
    self.lastTone = SELCALL_GAP;
    const SelcallChannelParams& config = selcall_Config();
    if (config.countTones) eventTimer_Start(config.innerGaps * config.gapMs + config.toneMs);
    if (self.state == DECODER_ABORTED) {
        self.state = DECODER_WAITS;
        return;
    }
    self.state = DECODER_IN_GAP;
    gatherBlock();
    awaitRest();
}

bool selcallReceive_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
