#include "service/progport/progVoice.h"

#include <cstring>
#include <utility>

#include "cp/audio/voiceSlotData.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "service/progport/progWrite.h"

namespace {

constexpr int MORE_THAN_A_SLOT = 1919;

// What the port waits for.
enum Work : uint8_t {
    WORK_NONE,
    WORK_ONE_STEP,
    WORK_ERASES_ALL,
    WORK_WRITES,
    WORK_READS,
    WORK_AWAITS_SLOTS,
};

// What nobody wants any more, and has the slots until it ends.
enum Abandoned : uint8_t { ABANDONED_NONE, ABANDONED_STEP, ABANDONED_READ, ABANDONED_WRITE };

constinit struct {
    Work work;
    uint16_t slot;
    bool isWriteOpen;
    Abandoned abandoned;
    ProgCode (*next)();        // WORK_AWAITS_SLOTS: what it does with them
    ProgParameters unwritten;  // of the message
    ProgCode failure;          // noted in the CP task, in the moment when the transfer is gone
} self{};

ProgCode progPort_VaResult(VaResult result) {
    switch (result) {
        case VA_OK:
        case IOAPAS_VA_ERROR_READ_COMPLETE:
            return PROG_LATER;
        case IOAPAS_VA_ERROR_DATA_OVER_RUN:
            return PROG_SLOT_OVERRUN;
        case IOAPAS_VA_ERROR_INVALID_SLOT_NUM:
            return PROG_NO_SLOT;
        case IOAPAS_VA_ERROR_BUSY:
        case IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE:
        case IOAPAS_VA_ERROR_CREATE_TIMER:
        case IOAPAS_VA_ERROR_NOT_PROGRAMMING:
        case IOAPAS_VA_ERROR_NOT_READING:
        case IOAPAS_VA_ERROR_NO_STORAGE_AVAILABLE:
            break;
    }
    return PROG_SLOT_FAILED;
}

ProgCode codeOf(VaNote note) {
    switch (note) {
        case VA_NOTE_VERIFY_FAILED:
            return PROG_DIFFERENT;
        case VA_NOTE_SLOT_EMPTY:
            return PROG_SLOT_EMPTY;
        case VA_NOTE_DSP_REJECT:
            return PROG_SLOT_REJECTED;
        case VA_NOTE_GLOBAL_STATE_FAILED:
        case VA_NOTE_DSP_TIMEOUT:
        case VA_NOTE_READ_OVERRUN:
        case VA_NOTE_DSP_ERROR:
            return PROG_SLOT_FAILED;
        case VA_NOTE_GLOBAL_STATE_SET:
        case VA_NOTE_PROGRAMMING_READY:
        case VA_NOTE_WRITE_COMPLETE:
        case VA_NOTE_WRITE_SPACE:
        case VA_NOTE_VERIFY_PASSED:
        case VA_NOTE_READ_DATA:
        case VA_NOTE_READ_COMPLETE:
            break;
    }
    return PROG_DONE;
}

ProgCode await(Work work, VaResult result) {
    const ProgCode code = progPort_VaResult(result);
    self.work = code == PROG_LATER ? work : WORK_NONE;
    return code;
}

void finishUnlessLater(ProgCode code) {
    if (code == PROG_LATER) return;
    self.work = WORK_NONE;
    progPort_Finish(code);
}

uint16_t slotOf(ProgParameters parameters) {
    Be16 slot;
    memcpy(&slot, parameters.data(), sizeof slot);
    return slot;
}

void progPort_VaEvent(VaNote note);

void postEvent(VaNote note) {
    if (codeOf(note) != PROG_DONE) self.failure = codeOf(note);
    osMsg_Call<progPort_VaEvent>(TASK_ID_FS_CLIENT, note);
}

// --- Writing

ProgCode eraseNext() {
    if (++self.slot == va_GetSlotCount()) return PROG_DONE;
    return await(WORK_ERASES_ALL, va_BeginSlotProgramming(self.slot, postEvent));
}

ProgCode progPort_VaContinueWrite() {
    const auto length = static_cast<uint16_t>(self.unwritten.size());
    const uint16_t taken = va_WriteSlotChunk(self.slot, self.unwritten.data(), length);
    self.unwritten = self.unwritten.subspan(taken);
    if (taken == length) return PROG_DONE;
    return await(WORK_WRITES, va_WriteSlotData(self.slot, length - taken));
}

// --- Reading

bool progPort_VaReadBlock(ProgSession&, ProgBlock& block) {
    uint16_t ready;
    const VaResult state = va_GetReadAvailable(self.slot, &ready);
    if (self.failure != PROG_DONE) {
        block.error = self.failure;
    } else if (state == IOAPAS_VA_ERROR_READ_COMPLETE || ready >= PROG_BLOCK_SIZE) {
        block.length = va_ReadSlotChunk(self.slot, block.data, PROG_BLOCK_SIZE);
        if (block.length != 0) return true;
    } else {
        const VaResult asked = va_ReadSlotData(self.slot, PROG_BLOCK_SIZE);
        if (asked == IOAPAS_VA_ERROR_READ_COMPLETE) postEvent(VA_NOTE_READ_COMPLETE);
        block.error = progPort_VaResult(asked);
    }
    if (block.error != PROG_LATER) self.work = WORK_NONE;
    return false;
}

ProgCode startReading(VaResult (*begin)(uint16_t slot, VaCallback callback),
                      ProgParameters parameters) {
    self.failure = PROG_DONE;
    const ProgCode code = await(WORK_READS, begin(slotOf(parameters), postEvent));
    if (code != PROG_LATER) return code;
    self.slot = slotOf(parameters);
    return progPort_StartDataReply(progPort_VaReadBlock, parameters.first(sizeof(Be16)));
}

// --- What is abandoned

// False: nothing is left of it.
bool discard() {
    uint8_t bytes[PROG_BLOCK_SIZE];
    while (va_ReadSlotChunk(self.slot, bytes, sizeof bytes) != 0) continue;
    const VaResult asked = va_ReadSlotData(self.slot, sizeof bytes);
    if (asked == IOAPAS_VA_ERROR_READ_COMPLETE) postEvent(VA_NOTE_READ_COMPLETE);
    return progPort_VaResult(asked) == PROG_LATER;
}

void abandon() {
    if (self.work == WORK_READS) {
        if (discard()) self.abandoned = ABANDONED_READ;
    } else if (std::exchange(self.isWriteOpen, false)) {
        if (va_EndSlotWrite(self.slot) == VA_OK) self.abandoned = ABANDONED_WRITE;
    } else if (self.work == WORK_ONE_STEP || self.work == WORK_ERASES_ALL) {
        self.abandoned = ABANDONED_STEP;
    }
    self.work = WORK_NONE;
}

ProgCode whenSlotsAreFree(ProgCode (*next)()) {
    abandon();
    if (self.abandoned == ABANDONED_NONE) return next();
    self.work = WORK_AWAITS_SLOTS;
    self.next = next;
    return PROG_LATER;
}

void onAbandonedEvent(bool endsWrite) {
    if (self.abandoned == ABANDONED_READ && discard()) return;
    if (self.abandoned == ABANDONED_WRITE && !endsWrite) return;
    self.abandoned = ABANDONED_NONE;
    if (self.work == WORK_AWAITS_SLOTS) finishUnlessLater(self.next());
}

// ---

void progPort_VaEvent(VaNote note) {
    const ProgCode code = codeOf(note);
    const bool endsWrite = note == VA_NOTE_WRITE_COMPLETE || code != PROG_DONE;
    if (self.abandoned != ABANDONED_NONE) return onAbandonedEvent(endsWrite);
    const bool wasWriteOpen = endsWrite && std::exchange(self.isWriteOpen, false);
    switch (self.work) {
        case WORK_NONE:
            // Between two parts of a write: the next message hears of it.
            if (wasWriteOpen) progPort_SetPendingCode(code);
            return;
        case WORK_ONE_STEP:
            return finishUnlessLater(code);
        case WORK_ERASES_ALL:
            return finishUnlessLater(code == PROG_DONE ? eraseNext() : code);
        case WORK_WRITES:
            return finishUnlessLater(code == PROG_DONE ? progPort_VaContinueWrite() : code);
        case WORK_READS:
            return progPort_ResumeDataReply();
        case WORK_AWAITS_SLOTS:
            return;
    }
}

}  // namespace

ProgCode progPort_VaCount(ProgSession&, ProgParameters) {
    const Be16 count = va_GetSlotCount();
    progPort_SendReply(PROG_REPLY_DATA, {reinterpret_cast<const uint8_t*>(&count), sizeof count});
    return PROG_DONE;
}

ProgCode progPort_VaErase(ProgSession&, ProgParameters parameters) {
    if (parameters.size() == 1) return PROG_WRONG_LENGTH;
    if (!parameters.empty()) {
        return await(WORK_ONE_STEP, va_BeginSlotProgramming(slotOf(parameters), postEvent));
    }
    if (self.isWriteOpen) return PROG_SLOT_FAILED;
    self.slot = 0;
    return await(WORK_ERASES_ALL, va_BeginSlotProgramming(0, postEvent));
}

// {slot, sequence, length}, data, check byte.
ProgCode progPort_VaWrite(ProgSession& session, ProgParameters parameters) {
    constexpr size_t SEQUENCE_AT = 2, DATA_AT = 4;
    if (parameters.size() <= DATA_AT) return PROG_WRONG_LENGTH;
    const ProgCode checked = progPort_CheckPart(session, parameters, SEQUENCE_AT);
    if (checked != PROG_DONE) return checked;
    const uint16_t slot = slotOf(parameters);
    if (parameters[SEQUENCE_AT] == 0) {
        const VaResult begun = va_BeginSlotWrite(slot, nullptr, 0, postEvent);
        if (begun != VA_OK) return progPort_VaResult(begun);
        self.slot = slot;
        self.isWriteOpen = true;
    }
    uint16_t space;
    if (const VaResult open = va_GetWriteSpace(slot, &space)) return progPort_VaResult(open);
    self.unwritten = parameters.subspan(DATA_AT, parameters.size() - DATA_AT - 1);
    return progPort_VaContinueWrite();
}

ProgCode progPort_VaEndWrite(ProgSession&, ProgParameters parameters) {
    return await(WORK_ONE_STEP, va_EndSlotWrite(slotOf(parameters)));
}

ProgCode progPort_VaVerify(ProgSession&, ProgParameters parameters) {
    if (parameters.size() < sizeof(Be16)) return PROG_WRONG_LENGTH;
    if (parameters.size() > sizeof(Be16)) sysErr_Record(MORE_THAN_A_SLOT, parameters.size());
    return await(WORK_ONE_STEP, va_VerifySlot(slotOf(parameters), postEvent));
}

ProgCode progPort_VaRead(ProgSession&, ProgParameters parameters) {
    return startReading(va_BeginSlotRead, parameters);
}
ProgCode progPort_VaReadHeader(ProgSession&, ProgParameters parameters) {
    return startReading(va_BeginSlotReadVariant, parameters);
}

ProgCode progPort_VaAbandon() {
    return whenSlotsAreFree([] { return PROG_DONE; });
}
ProgCode progPort_VaBeginProgramming() {
    if (va_GetSlotCount() == 0) return PROG_DONE;
    return whenSlotsAreFree(
        [] { return await(WORK_ONE_STEP, va_EnterProgrammingState(postEvent)); });
}
ProgCode progPort_VaEndProgramming(ProgSession&, ProgParameters) {
    return await(WORK_ONE_STEP, va_LeaveProgrammingState(postEvent));
}

void progPort_VaLeave() { abandon(); }
