#include "cp/audio/voiceSlotData.h"

#include <algorithm>
#include <utility>

#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"

namespace {

constexpr uint16_t READ_BLOCK = 1024, READ_RING = 2 * READ_BLOCK;
constexpr uint16_t WRITE_BLOCK = 256, WRITE_RING = 4 * WRITE_BLOCK, WRITE_PIECE = 86;
constexpr uint32_t PATIENCE_MS = 1000;
constexpr int ERROR_PIECE = 473;
constexpr uint8_t _ = MACHINE_IGNORE;

struct Transfer {
    ByteRing* ring;  // null: there is none
    uint16_t slot;
    VaCallback callback;
    Machine machine;
    uint16_t wanted;  // data or space that the caller waits for
    VaNote fault;
    TimeoutHolder patience;
};

constinit struct {
    struct : Transfer {
        VaCommand command;
        uint16_t ofBlock;
    } read;
    struct : Transfer {
        bool hasEnded;  // the caller has put his last byte
        bool isEndSent;
    } write;
} self{};

// --- Both ways

uint16_t held(const Transfer& transfer) {
    const SchedulerLock lock;
    return transfer.ring != nullptr ? static_cast<uint16_t>(baseLib_RingUsed(transfer.ring)) : 0;
}

bool isOpen(const Transfer& transfer, uint16_t slot) {
    return transfer.ring != nullptr && transfer.slot == slot;
}

VaResult check(const Transfer& transfer, uint16_t slot, VaResult withoutTransfer) {
    if (transfer.ring == nullptr) return withoutTransfer;
    return transfer.slot == slot ? VA_OK : IOAPAS_VA_ERROR_INVALID_SLOT_NUM;
}

void wake(Transfer& transfer, VaNote note) {
    if (std::exchange(transfer.wanted, 0) != 0) transfer.callback(note);
}

void close(Transfer& transfer, VoiceSlotOwner owner) {
    baseLib_TimeoutCancel(&transfer.patience);
    transfer.machine = {};
    const SchedulerLock lock;
    baseLib_RingFree(std::exchange(transfer.ring, nullptr));
    va_Release(owner);
}

// The slots are free before the caller hears it, who may want them again at once.
void closeWith(Transfer& transfer, VoiceSlotOwner owner, VaNote note) {
    const VaCallback callback = transfer.callback;
    close(transfer, owner);
    callback(note);
}

void fail(Transfer& transfer, VaNote note, uint8_t event) {
    transfer.fault = note;
    machine_Step(transfer.machine, event);
}

// --- Reading

enum VaReadState : uint8_t {
    VaRdIdle_St,
    VaRdRequested_St,
    VaRdReceiving_St,
    VaRdBlockDone_St,
    VaRdAllReceived_St,
    VaRdFailed_St,
    VA_READ_STATES
};
enum VaReadEvent : uint8_t {
    VA_RD_EV_DATA,
    VA_RD_EV_END,
    VA_RD_EV_ERROR,
    VA_RD_EV_TIMEOUT,
    VA_RD_EV_CONSUMED,
    VA_RD_EV_CONTINUE,
    VA_READ_EVENTS
};

void stepRead(VaReadEvent event) { machine_Step(self.read.machine, event); }

void va_ReadReply(uint16_t code, uint16_t value) {
    constexpr uint16_t IS_EMPTY = 2;
    if (code == VA_REPLY_ALL_READ) return stepRead(VA_RD_EV_END);
    if (code != VA_REPLY_ERROR && code != VA_REPLY_ERROR_WITH_REASON) return;
    const bool isEmpty = code == VA_REPLY_ERROR_WITH_REASON && value == IS_EMPTY;
    fail(self.read, isEmpty ? VA_NOTE_SLOT_EMPTY : VA_NOTE_DSP_ERROR, VA_RD_EV_ERROR);
}

void wakeReader() {
    const uint8_t state = self.read.machine.state;
    if (state == VaRdAllReceived_St) return wake(self.read, VA_NOTE_READ_COMPLETE);
    if (held(self.read) >= self.read.wanted || state == VaRdBlockDone_St)
        wake(self.read, VA_NOTE_READ_DATA);
}

void va_ReadRequest() {
    dsp_Cmd133(self.read.command, self.read.slot);
    stepRead(VA_RD_EV_CONTINUE);
}

void va_ReadReceiving() {
    wakeReader();
    if (self.read.ofBlock < READ_BLOCK) return baseLib_TimeoutArm(&self.read.patience, PATIENCE_MS);
    self.read.ofBlock = 0;
    stepRead(VA_RD_EV_CONTINUE);
}

void va_ReadRequestMore() {
    if (held(self.read) > READ_RING - READ_BLOCK) return wakeReader();
    dsp_Cmd133(VA_READ_ON, self.read.slot);
    stepRead(VA_RD_EV_CONTINUE);
}

void va_ReadAllReceived() {
    wakeReader();
    if (held(self.read) == 0) stepRead(VA_RD_EV_CONTINUE);
}

void va_ReadFail() { closeWith(self.read, va_ReadReply, self.read.fault); }
void va_ReadClose() { close(self.read, va_ReadReply); }

// clang-format off
constexpr uint8_t readNext[VA_READ_STATES][VA_READ_EVENTS] = {
    // data            end                 error          timeout        consumed            continue
    {_,                _,                  _,             _,             _,                  _},                 // idle
    {_,                _,                  _,             _,             _,                  VaRdReceiving_St},  // requested
    {VaRdReceiving_St, VaRdAllReceived_St, VaRdFailed_St, VaRdFailed_St, _,                  VaRdBlockDone_St},  // receiving
    {_,                VaRdAllReceived_St, _,             _,             VaRdBlockDone_St,   VaRdReceiving_St},  // block done
    {_,                _,                  _,             _,             VaRdAllReceived_St, VaRdIdle_St},       // all received
    {_,                _,                  _,             _,             _,                  _},                 // failed
};
// clang-format on
constexpr MachineAction readEntered[] = {va_ReadClose,       va_ReadRequest,     va_ReadReceiving,
                                         va_ReadRequestMore, va_ReadAllReceived, va_ReadFail};
constexpr MachineTable reading = machine_Table(readNext, readEntered, 0);

void startReading() {
    baseLib_TimeoutInit(&self.read.patience, [](TimeoutHolder*) {
        fail(self.read, VA_NOTE_DSP_TIMEOUT, VA_RD_EV_TIMEOUT);
    });
    machine_Start(self.read.machine, reading, VaRdRequested_St);
}

// What he waits for may have come while his wish was on its way, and so may the end.
void awaitData(uint16_t length, VaCallback callback) {
    if (self.read.ring == nullptr) {
        if (self.read.fault == VaNote{}) callback(VA_NOTE_READ_COMPLETE);
        return;
    }
    self.read.wanted = length;
    wakeReader();
}

VaResult va_OpenSlotRead(uint16_t slot, VaCommand command, VaCallback callback) {
    if (slot >= va_GetSlotCount()) return IOAPAS_VA_ERROR_INVALID_SLOT_NUM;
    if (!va_Claim(va_ReadReply)) return IOAPAS_VA_ERROR_BUSY;
    self.read = {{.ring = baseLib_RingNew(READ_RING), .slot = slot, .callback = callback}, command};
    osMsg_Call<startReading>(TASK_ID_CP);
    return VA_OK;
}

// --- Writing

enum VaWriteState : uint8_t {
    VaWrIdle_St,
    VaWrRequested_St,
    VaWrSending_St,
    VaWrWaitData_St,
    VaWrSendingLast_St,
    VaWrEndPending_St,
    VaWrComplete_St,
    VaWrFailed_St,
    VA_WRITE_STATES
};
enum VaWriteEvent : uint8_t {
    VA_WR_EV_READY,
    VA_WR_EV_REJECT,
    VA_WR_EV_ACCEPTED,
    VA_WR_EV_COMPLETE,
    VA_WR_EV_ERROR,
    VA_WR_EV_DATA,
    VA_WR_EV_END,
    VA_WR_EV_CONTINUE,
    VA_WRITE_EVENTS
};

void stepWrite(VaWriteEvent event) { machine_Step(self.write.machine, event); }

void va_WriteReply(uint16_t code, uint16_t) {
    switch (code) {
        case VA_REPLY_ERROR:
        case VA_REPLY_ERROR_WITH_REASON:
            return fail(self.write, VA_NOTE_DSP_ERROR, VA_WR_EV_ERROR);
        case VA_REPLY_REJECTED:
            return fail(self.write, VA_NOTE_DSP_REJECT, VA_WR_EV_REJECT);
        case VA_REPLY_READY:
            return stepWrite(VA_WR_EV_READY);
        case VA_REPLY_BLOCK_TAKEN:
            return stepWrite(VA_WR_EV_ACCEPTED);
        case VA_REPLY_WRITTEN:
            return stepWrite(VA_WR_EV_COMPLETE);
    }
}

uint16_t writeSpace() { return WRITE_RING - held(self.write); }

void wakeWriter() {
    const bool isStuck = self.write.machine.state == VaWrWaitData_St;
    if (writeSpace() >= self.write.wanted || isStuck) wake(self.write, VA_NOTE_WRITE_SPACE);
}

// The DSP takes words.
void va_WriteSendBlock() {
    uint8_t block[WRITE_BLOCK];
    size_t count;
    {
        const SchedulerLock lock;
        count = baseLib_RingRead(self.write.ring, block, sizeof block);
    }
    if (count % 2 != 0) block[count++] = 0xFF;
    for (size_t sent = 0; sent < count; sent += WRITE_PIECE) {
        dsp_Cmd134(static_cast<uint16_t>(std::min<size_t>(count - sent, WRITE_PIECE)),
                   block + sent);
    }
    baseLib_TimeoutArm(&self.write.patience, PATIENCE_MS);
}

void va_WriteRequest() {
    dsp_Cmd133(VA_BEGIN_WRITE, self.write.slot);
    baseLib_TimeoutArm(&self.write.patience, PATIENCE_MS);
}

void va_WriteSendNext() {
    if (held(self.write) < WRITE_BLOCK) return stepWrite(VA_WR_EV_CONTINUE);
    va_WriteSendBlock();
    wakeWriter();
}

void va_WriteWaitData() {
    baseLib_TimeoutDisable(&self.write.patience);
    if (self.write.hasEnded) return stepWrite(VA_WR_EV_END);  // it came before the DSP was ready
    wakeWriter();
}

void va_WriteSendLast() {
    if (self.write.isEndSent) return;
    va_WriteSendBlock();
    self.write.isEndSent = held(self.write) == 0;
    if (self.write.isEndSent) dsp_Cmd133(VA_END_WRITE, self.write.slot);
}

void va_WriteEndPending() {}
void va_WriteComplete() { closeWith(self.write, va_WriteReply, VA_NOTE_WRITE_COMPLETE); }
void va_WriteFail() { closeWith(self.write, va_WriteReply, self.write.fault); }

// clang-format off
constexpr uint8_t writeNext[VA_WRITE_STATES][VA_WRITE_EVENTS] = {
    // ready         reject         accepted            complete         error          data            end                 continue
    {_,              _,             _,                  _,               _,             _,              _,                  _},                // idle
    {VaWrSending_St, VaWrFailed_St, _,                  _,               VaWrFailed_St, _,              _,                  _},                // requested
    {_,              _,             VaWrSending_St,     _,               VaWrFailed_St, _,              VaWrEndPending_St,  VaWrWaitData_St},  // sending
    {_,              _,             _,                  _,               _,             VaWrSending_St, VaWrSendingLast_St, _},                // wait data
    {_,              _,             VaWrSendingLast_St, VaWrComplete_St, VaWrFailed_St, _,              _,                  _},                // sending last
    {_,              _,             VaWrSendingLast_St, _,               VaWrFailed_St, _,              _,                  _},                // end pending
    {_,              _,             _,                  _,               _,             _,              _,                  _},                // complete
    {_,              _,             _,                  _,               _,             _,              _,                  _},                // failed
};
// clang-format on
constexpr MachineAction writeEntered[] = {nullptr,          va_WriteRequest,  va_WriteSendNext,
                                          va_WriteWaitData, va_WriteSendLast, va_WriteEndPending,
                                          va_WriteComplete, va_WriteFail};
constexpr MachineTable writing = machine_Table(writeNext, writeEntered, 0);

void startWriting() {
    baseLib_TimeoutInit(&self.write.patience, [](TimeoutHolder*) {
        fail(self.write, VA_NOTE_DSP_TIMEOUT, VA_WR_EV_ERROR);
    });
    machine_Start(self.write.machine, writing, VaWrRequested_St);
}

void awaitSpace(uint16_t length) {
    if (self.write.ring == nullptr) return;  // he has heard that it has failed
    self.write.wanted = length;
    wakeWriter();
}

void endWriting() {
    self.write.hasEnded = true;
    stepWrite(VA_WR_EV_END);
}

}  // namespace

VaResult va_BeginSlotRead(uint16_t slot, VaCallback callback) {
    return va_OpenSlotRead(slot, VA_BEGIN_READ, callback);
}
VaResult va_BeginSlotReadVariant(uint16_t slot, VaCallback callback) {
    return va_OpenSlotRead(slot, VA_BEGIN_READ_VARIANT, callback);
}

VaResult va_GetReadAvailable(uint16_t slot, uint16_t* count) {
    const SchedulerLock lock;
    *count = isOpen(self.read, slot) ? held(self.read) : 0;
    if (const VaResult result = check(self.read, slot, IOAPAS_VA_ERROR_READ_COMPLETE))
        return result;
    return self.read.machine.state == VaRdAllReceived_St ? IOAPAS_VA_ERROR_READ_COMPLETE : VA_OK;
}

VaResult va_ReadSlotData(uint16_t slot, uint16_t length) {
    if (const VaResult result = check(self.read, slot, IOAPAS_VA_ERROR_NOT_READING)) return result;
    if (self.read.machine.state == VaRdAllReceived_St) return IOAPAS_VA_ERROR_READ_COMPLETE;
    if (length > READ_RING) return IOAPAS_VA_ERROR_DATA_OVER_RUN;
    if (held(self.read) >= length) {
        self.read.callback(VA_NOTE_READ_DATA);
    } else {
        osMsg_Call<awaitData>(TASK_ID_CP, length, self.read.callback);
    }
    return VA_OK;
}

uint16_t va_ReadSlotChunk(uint16_t slot, void* buffer, uint16_t most) {
    const SchedulerLock lock;
    if (!isOpen(self.read, slot)) return 0;
    osMsg_Call<stepRead>(TASK_ID_CP, VA_RD_EV_CONSUMED);
    return static_cast<uint16_t>(baseLib_RingRead(self.read.ring, buffer, most));
}

VaResult va_BeginSlotWrite(uint16_t slot, const void* data, uint16_t length, VaCallback callback) {
    if (slot >= va_GetSlotCount()) return IOAPAS_VA_ERROR_INVALID_SLOT_NUM;
    if (!va_IsProgrammingActive()) return IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE;
    if (length > WRITE_RING) return IOAPAS_VA_ERROR_DATA_OVER_RUN;
    if (!va_Claim(va_WriteReply)) return IOAPAS_VA_ERROR_BUSY;
    self.write = {{.ring = baseLib_RingNew(WRITE_RING), .slot = slot, .callback = callback}};
    if (length != 0) baseLib_RingWrite(self.write.ring, data, length);
    osMsg_Call<startWriting>(TASK_ID_CP);
    return VA_OK;
}

VaResult va_GetWriteSpace(uint16_t slot, uint16_t* space) {
    *space = isOpen(self.write, slot) ? writeSpace() : 0;
    return check(self.write, slot, IOAPAS_VA_ERROR_NOT_PROGRAMMING);
}

VaResult va_WriteSlotData(uint16_t slot, uint16_t length) {
    if (const VaResult result = check(self.write, slot, IOAPAS_VA_ERROR_NOT_PROGRAMMING))
        return result;
    if (length > WRITE_RING) return IOAPAS_VA_ERROR_DATA_OVER_RUN;
    if (writeSpace() >= length) {
        self.write.callback(VA_NOTE_WRITE_SPACE);
    } else {
        osMsg_Call<awaitSpace>(TASK_ID_CP, length);
    }
    return VA_OK;
}

uint16_t va_WriteSlotChunk(uint16_t slot, const void* data, uint16_t length) {
    const SchedulerLock lock;
    if (!isOpen(self.write, slot)) return 0;
    osMsg_Call<stepWrite>(TASK_ID_CP, VA_WR_EV_DATA);
    return static_cast<uint16_t>(baseLib_RingWrite(self.write.ring, data, length));
}

VaResult va_EndSlotWrite(uint16_t slot) {
    const VaResult result = check(self.write, slot, IOAPAS_VA_ERROR_NOT_PROGRAMMING);
    if (result == VA_OK) osMsg_Call<endWriting>(TASK_ID_CP);
    return result;
}

void va_OnSlotData(const VaDataEvent& event) {
    if (event.count > sizeof event.bytes) {
        sysErr_Record(ERROR_PIECE, event.count);
        return;
    }
    if (self.read.machine.state != VaRdReceiving_St) return;  // the rest of one that has failed
    if (held(self.read) + event.count > READ_RING)
        return fail(self.read, VA_NOTE_READ_OVERRUN, VA_RD_EV_ERROR);
    {
        const SchedulerLock lock;
        baseLib_RingWrite(self.read.ring, event.bytes, event.count);
    }
    self.read.ofBlock += event.count;
    stepRead(VA_RD_EV_DATA);
}
