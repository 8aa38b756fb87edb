#include "cp/audio/voiceSlots.h"

#include <iterator>
#include <utility>

#include "hal/dsp/dsp.h"
#include "hal/dsp/dspCommands.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"

namespace {

constexpr uint16_t STATE_PROGRAMMING = 0, STATE_NORMAL = 1;
constexpr uint32_t STATE_MS = 1000, SLOT_MS = 3000;

constinit struct {
    VoiceSlotOwner owner;
    bool knowsCount;
    uint16_t count;

    VaCommand command;  // that waits for its answer
    uint16_t argument;
    VaCallback callback;
    SoftTimer* patience;
} self{};

VaNote noteOf(uint16_t code, uint16_t value) {
    if (self.command == VA_PREPARE && code == VA_REPLY_PREPARED) return VA_NOTE_PROGRAMMING_READY;
    if (self.command == VA_VERIFY && code == VA_REPLY_VERIFIED) {
        return value == 1 ? VA_NOTE_VERIFY_PASSED : VA_NOTE_VERIFY_FAILED;
    }
    if (self.command == VA_SET_STATE && code == VA_REPLY_STATE) {
        return value == self.argument ? VA_NOTE_GLOBAL_STATE_SET : VA_NOTE_GLOBAL_STATE_FAILED;
    }
    return VA_NOTE_DSP_ERROR;
}

void onAnswer(uint16_t code, uint16_t value);

void finish(VaNote note) {
    const VaCallback callback = std::exchange(self.callback, nullptr);
    osTimer_Stop(self.patience);
    va_Release(onAnswer);
    if (callback != nullptr) callback(note);
}

void onAnswer(uint16_t code, uint16_t value) { finish(noteOf(code, value)); }

// The answer may have overtaken the timer, and the next command may be out.
void onSilence() {
    if (va_IsOwner(onAnswer) && !osTimer_IsRunning(self.patience)) finish(VA_NOTE_DSP_TIMEOUT);
}

VaResult ask(VaCommand command, uint16_t argument, uint32_t ms, VaCallback callback) {
    {
        const SchedulerLock lock;
        if (!va_Claim(onAnswer)) return IOAPAS_VA_ERROR_BUSY;
        self.command = command;
        self.argument = argument;
        self.callback = callback;
        if (self.patience == nullptr) {
            self.patience = osTimer_CreateFunction([] { osMsg_Call<onSilence>(TASK_ID_CP); });
        }
        osTimer_Start(self.patience, ms);
    }
    dsp_Cmd133(command, argument);
    return VA_OK;
}

void ignoreAnswer(uint16_t, uint16_t) {}

}  // namespace

const char* va_ErrorName(VaResult error) {
    constexpr const char* names[] = {
        "IOAPAS_VA_ERROR_DATA_OVER_RUN",
        "IOAPAS_VA_ERROR_INVALID_SLOT_NUM",
        "IOAPAS_VA_ERROR_BUSY",
        "IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE",
        "IOAPAS_VA_ERROR_CREATE_TIMER",
        "IOAPAS_VA_ERROR_NOT_PROGRAMMING",
        "IOAPAS_VA_ERROR_NOT_READING",
        "IOAPAS_VA_ERROR_READ_COMPLETE",
        "IOAPAS_VA_ERROR_NO_STORAGE_AVAILABLE",
    };
    return error - 1 < std::size(names) ? names[error - 1] : "IOAPAS_VA_ERROR --UNKNOWN--";
}

const char* va_NoteText(VaNote note) {
    constexpr struct {
        VaNote note;
        const char* text;
    } texts[] = {
        {VA_NOTE_GLOBAL_STATE_FAILED, "Set global state failed"},
        {VA_NOTE_VERIFY_PASSED, "Slot verification passed"},
        {VA_NOTE_VERIFY_FAILED, "Slot verification failed"},
        {VA_NOTE_DSP_TIMEOUT, "DSP timeout"},
        {VA_NOTE_SLOT_EMPTY, "Slot is empty"},
        {VA_NOTE_DSP_REJECT, "DSP reject slot"},
        {VA_NOTE_DSP_ERROR, "DSP error"},
    };
    for (const auto& row : texts) {
        if (row.note == note) return row.text;
    }
    return nullptr;
}

uint16_t va_GetSlotCount() {
    constexpr uint16_t COUNT_SLOTS = 135;
    // A radio whose DSP doesn't run has none, and can still be programmed.
    if (!self.knowsCount) self.knowsCount = dsp_Command(COUNT_SLOTS, {}, &self.count);
    return self.count;
}

bool va_IsProgrammingActive() {
    if (va_GetSlotCount() == 0) return false;
    if (!va_Claim(ignoreAnswer)) return true;
    const uint16_t state = dsp_Cmd136();
    va_Release(ignoreAnswer);
    return state == STATE_PROGRAMMING;
}

VaResult va_EnterProgrammingState(VaCallback callback) {
    return va_SetGlobalState(STATE_PROGRAMMING, callback);
}
VaResult va_LeaveProgrammingState(VaCallback callback) {
    return va_SetGlobalState(STATE_NORMAL, callback);
}

VaResult va_SetGlobalState(uint16_t state, VaCallback callback) {
    if (va_GetSlotCount() == 0) return IOAPAS_VA_ERROR_NO_STORAGE_AVAILABLE;
    return ask(VA_SET_STATE, state, STATE_MS, callback);
}

VaResult va_BeginSlotProgramming(uint16_t slot, VaCallback callback) {
    if (slot >= va_GetSlotCount()) return IOAPAS_VA_ERROR_INVALID_SLOT_NUM;
    if (!va_IsProgrammingActive()) return IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE;
    return ask(VA_PREPARE, slot, SLOT_MS, callback);
}

VaResult va_VerifySlot(uint16_t slot, VaCallback callback) {
    if (slot >= va_GetSlotCount()) return IOAPAS_VA_ERROR_INVALID_SLOT_NUM;
    return ask(VA_VERIFY, slot, SLOT_MS, callback);
}

bool va_Claim(VoiceSlotOwner owner) {
    const SchedulerLock lock;
    if (self.owner != nullptr) return false;
    self.owner = owner;
    return true;
}

void va_Release(VoiceSlotOwner owner) {
    const SchedulerLock lock;
    if (self.owner == owner) self.owner = nullptr;
}

bool va_IsOwner(VoiceSlotOwner owner) { return self.owner == owner; }

void va_OnReply(uint16_t code, uint16_t value) {
    if (self.owner != nullptr) self.owner(code, value);
}
