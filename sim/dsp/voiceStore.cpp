#include "sim/dsp/voiceStore.h"

#include <algorithm>
#include <span>

#include "platform/osClock.h"
#include "sim/board/stateFiles.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/dspMailbox.h"
#include "sim/kernel/scheduler.h"

namespace {

constexpr uint32_t BYTES_PER_MS = 1;
constexpr size_t WRITE_BLOCK = 256;
constexpr size_t READ_BLOCK = 1024;
constexpr size_t READ_PIECE = 118;
constexpr uint32_t ANSWER_MS = 2;

enum SubCommand : uint16_t {
    PREPARE,
    BEGIN_WRITE,
    END_WRITE,
    VERIFY,
    BEGIN_READ,
    READ_ON,
    BEGIN_READ_TOO,
    SET_STATE,
};
enum Answer : uint16_t {
    PREPARED,
    FAILED = 2,  // of value 2: the slot is empty
    BLOCK_TAKEN,
    WRITTEN,
    VERIFIED,
    ALL_READ,
    STATE_SET,
    READY,
};

void sendPiece(SimEvent*);

constinit struct {
    uint16_t slots = 8;
    size_t length;   // of what has been written
    uint16_t slot;   // that is being written or read
    size_t written;  // of the present block
    size_t read;
    size_t blockEnd;
    SimEvent piece = {.run = sendPiece};
    uint16_t state = 1;
    bool canRecord;
    bool stalled;
    DspLater answer;
} self{};

// Each slot has an equal share of the file: its length, then its bytes. The length is written last,
// so that a slot is whole or empty whenever the power fails.
std::span<uint8_t> shareOf(uint16_t slot) {
    const size_t share = stateFiles_Size(STATE_VOICE) / self.slots;
    return {stateFiles_Map(STATE_VOICE) + slot * share, share};
}
Be32& lengthOf(uint16_t slot) { return *reinterpret_cast<Be32*>(shareOf(slot).data()); }
std::span<uint8_t> roomOf(uint16_t slot) { return shareOf(slot).subspan(sizeof(Be32)); }
bool isSound(uint16_t slot) { return lengthOf(slot) <= roomOf(slot).size(); }
std::span<uint8_t> contentOf(uint16_t slot) {
    return roomOf(slot).first(isSound(slot) ? uint32_t{lengthOf(slot)} : 0);
}

void answer(Answer code, uint16_t value = 0) {
    if (!self.stalled)
        dspChip_ReportLater(&self.answer, ANSWER_MS, DSP_EVENT_VOICE_SLOT, {code, value});
}

void sendPieceSoon() { simClock_At(&self.piece, simClock_Now() + osClock_MsToRaw(ANSWER_MS)); }

// As fast as the DSP's flash gives them. Two at once would overrun the processor's ring of frames,
// so one that is due because the host stood still waits until the one before has been served.
void sendPiece(SimEvent*) {
    if (!dspMailbox_IsEmpty() || scheduler_HandlersDue()) return sendPieceSoon();
    const std::span<const uint8_t> slot = contentOf(self.slot);
    const size_t end = std::min(slot.size(), self.blockEnd);
    if (self.read < end) {
        struct {
            Be16 count;
            uint8_t bytes[READ_PIECE];
        } piece;
        const size_t count = std::min(end - self.read, READ_PIECE);
        piece.count = static_cast<uint16_t>(count);
        std::copy_n(&slot[self.read], count, piece.bytes);
        dspChip_Report(DSP_EVENT_VOICE_SLOT_DATA, &piece, sizeof piece.count + count);
        self.read += count;
    }
    if (self.read >= slot.size()) return answer(ALL_READ);
    if (self.read < end) sendPieceSoon();
}

void readBlock() {
    self.blockEnd = self.read + READ_BLOCK;
    sendPieceSoon();
}

}  // namespace

uint32_t voiceStore_PlayingMs(uint16_t slot) {
    return slot < self.slots ? static_cast<uint32_t>(contentOf(slot).size()) / BYTES_PER_MS : 0;
}

void voiceStore_Control(DspCommand& command) {
    const uint16_t slot = dspChip_Word(command, 1);
    const auto subCommand = static_cast<SubCommand>(dspChip_Word(command, 0));
    if (subCommand == SET_STATE) {
        self.state = slot;
        answer(STATE_SET, slot);
        return;
    }
    if (slot >= self.slots) {
        answer(FAILED);
        return;
    }
    switch (subCommand) {
        case PREPARE:
            lengthOf(slot) = 0;
            answer(PREPARED);
            break;
        case BEGIN_WRITE:
            self.slot = slot;
            lengthOf(slot) = 0;
            self.length = self.written = 0;
            answer(READY);
            break;
        case END_WRITE:
            if (self.length > roomOf(self.slot).size()) return answer(FAILED);
            lengthOf(self.slot) = static_cast<uint32_t>(self.length);
            answer(WRITTEN);  // in the place of the last block's own answer
            break;
        case VERIFY:
            answer(VERIFIED, isSound(slot));
            break;
        case BEGIN_READ:
        case BEGIN_READ_TOO:
            self.slot = slot;
            self.read = 0;
            if (contentOf(slot).empty()) {
                answer(FAILED, 2);
            } else {
                readBlock();
            }
            break;
        case READ_ON:
            if (self.read < contentOf(self.slot).size()) readBlock();  // else it has said so
            break;
        case SET_STATE:
            break;
    }
}

void voiceStore_TakeData(DspCommand& command) {
    const uint8_t* bytes = dspChip_Bytes(command, 1);
    const uint16_t count = command.parameters[1].length;
    const std::span<uint8_t> room = roomOf(self.slot);
    self.length += count;
    if (self.length > room.size()) return answer(FAILED);
    std::copy_n(bytes, count, &room[self.length - count]);
    self.written += count;
    if (self.written < WRITE_BLOCK) return;
    self.written = 0;
    answer(BLOCK_TAKEN);
}

void voiceStore_ReadCount(DspCommand& command) { command.reply = self.slots; }
void voiceStore_ReadState(DspCommand& command) { command.reply = self.state; }
void voiceStore_ReadCanRecord(DspCommand& command) { command.reply = self.canRecord; }

void voiceStore_SetCanRecord(bool can) { self.canRecord = can; }
void voiceStore_SetCount(uint16_t slots) { self.slots = slots; }
void voiceStore_Stall() { self.stalled = true; }
