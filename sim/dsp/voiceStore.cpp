#include "sim/dsp/voiceStore.h"

#include <algorithm>
#include <vector>

#include "sim/dsp/dspChip.h"

namespace {

constexpr uint16_t SLOTS = 8;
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

constinit struct {
    std::vector<uint8_t> slots[SLOTS];
    uint16_t slot;   // that is being written or read
    size_t written;  // of the present block
    size_t read;
    uint16_t state = 1;
    bool canRecord;
    bool stalled;
    DspLater answer;
} self{};

void answer(Answer code, uint16_t value = 0) {
    if (!self.stalled) dspChip_ReportLater(&self.answer, ANSWER_MS, 81, {code, value});
}

void readBlock() {
    const std::vector<uint8_t>& slot = self.slots[self.slot];
    const size_t end = std::min(slot.size(), self.read + READ_BLOCK);
    while (self.read < end) {
        struct {
            Be16 count;
            uint8_t bytes[READ_PIECE];
        } piece;
        const size_t count = std::min(end - self.read, READ_PIECE);
        piece.count = static_cast<uint16_t>(count);
        std::copy_n(slot.begin() + static_cast<ptrdiff_t>(self.read), count, piece.bytes);
        dspChip_Report(82, &piece, sizeof piece.count + count);
        self.read += count;
    }
    if (self.read == slot.size()) answer(ALL_READ);
}

}  // namespace

uint32_t voiceStore_PlayingMs(uint16_t slot) {
    return slot < SLOTS ? static_cast<uint32_t>(self.slots[slot].size()) / BYTES_PER_MS : 0;
}

void voiceStore_Control(DspCommand& command) {
    const uint16_t slot = dspChip_Word(command, 1);
    const auto subCommand = static_cast<SubCommand>(dspChip_Word(command, 0));
    if (subCommand == SET_STATE) {
        self.state = slot;
        answer(STATE_SET, slot);
        return;
    }
    if (slot >= SLOTS) {
        answer(FAILED);
        return;
    }
    switch (subCommand) {
        case PREPARE:
            self.slots[slot].clear();
            answer(PREPARED);
            break;
        case BEGIN_WRITE:
            self.slot = slot;
            self.slots[slot].clear();
            self.written = 0;
            answer(READY);
            break;
        case END_WRITE:
            answer(WRITTEN);  // in the place of the last block's own answer
            break;
        case VERIFY:
            answer(VERIFIED, 1);
            break;
        case BEGIN_READ:
        case BEGIN_READ_TOO:
            self.slot = slot;
            self.read = 0;
            if (self.slots[slot].empty()) {
                answer(FAILED, 2);
            } else {
                readBlock();
            }
            break;
        case READ_ON:
            readBlock();
            break;
        case SET_STATE:
            break;
    }
}

void voiceStore_TakeData(DspCommand& command) {
    const uint8_t* bytes = dspChip_Bytes(command, 1);
    const uint16_t count = command.parameters[1].length;
    std::vector<uint8_t>& slot = self.slots[self.slot];
    slot.insert(slot.end(), bytes, bytes + count);
    self.written += count;
    if (self.written < WRITE_BLOCK) return;
    self.written = 0;
    answer(BLOCK_TAKEN);
}

void voiceStore_ReadState(DspCommand& command) { command.reply = self.state; }
void voiceStore_ReadCanRecord(DspCommand& command) { command.reply = self.canRecord; }

void voiceStore_SetCanRecord(bool can) { self.canRecord = can; }
void voiceStore_Stall() { self.stalled = true; }
