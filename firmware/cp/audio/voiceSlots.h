// Voice annunciation (va_): recorded announcements in the numbered slots of the DSP, for one user
// at a time. Any task may ask; what the DSP answers comes to the callback, in the CP task.
#pragma once
#include <cstdint>

enum VaResult : uint32_t {
    VA_OK,
    IOAPAS_VA_ERROR_DATA_OVER_RUN,
    IOAPAS_VA_ERROR_INVALID_SLOT_NUM,
    IOAPAS_VA_ERROR_BUSY,
    IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE,
    IOAPAS_VA_ERROR_CREATE_TIMER,
    IOAPAS_VA_ERROR_NOT_PROGRAMMING,
    IOAPAS_VA_ERROR_NOT_READING,
    IOAPAS_VA_ERROR_READ_COMPLETE,
    IOAPAS_VA_ERROR_NO_STORAGE_AVAILABLE,
};
const char* va_ErrorName(VaResult error);

enum VaNote : uint32_t {
    VA_NOTE_GLOBAL_STATE_SET = 1,
    VA_NOTE_GLOBAL_STATE_FAILED,
    VA_NOTE_PROGRAMMING_READY,
    VA_NOTE_WRITE_COMPLETE,
    VA_NOTE_WRITE_SPACE,
    VA_NOTE_VERIFY_PASSED,
    VA_NOTE_VERIFY_FAILED,
    VA_NOTE_READ_DATA,
    VA_NOTE_READ_COMPLETE,
    VA_NOTE_DSP_TIMEOUT,
    VA_NOTE_SLOT_EMPTY,
    VA_NOTE_DSP_REJECT,
    VA_NOTE_READ_OVERRUN,
    VA_NOTE_DSP_ERROR,
};
using VaCallback = void (*)(VaNote note);
const char* va_NoteText(VaNote note);  // null: it is a step on the way, and nothing to tell

uint16_t va_GetSlotCount();
bool va_IsProgrammingActive();  // also while somebody else has the slots

// Slots are written between these two, each after it has been prepared.
[[nodiscard]] VaResult va_EnterProgrammingState(VaCallback callback);
[[nodiscard]] VaResult va_LeaveProgrammingState(VaCallback callback);
[[nodiscard]] VaResult va_SetGlobalState(uint16_t state, VaCallback callback);  // 0: programming
[[nodiscard]] VaResult va_BeginSlotProgramming(uint16_t slot, VaCallback callback);
[[nodiscard]] VaResult va_VerifySlot(uint16_t slot, VaCallback callback);

// --- For those who speak to the DSP about slots

enum VaCommand : uint16_t {
    VA_PREPARE,
    VA_BEGIN_WRITE,
    VA_END_WRITE,
    VA_VERIFY,
    VA_BEGIN_READ,
    VA_READ_ON,
    VA_BEGIN_READ_VARIANT,
    VA_SET_STATE,
};
enum VaReply : uint16_t {
    VA_REPLY_PREPARED,
    VA_REPLY_ERROR,
    VA_REPLY_ERROR_WITH_REASON,
    VA_REPLY_BLOCK_TAKEN,
    VA_REPLY_WRITTEN,
    VA_REPLY_VERIFIED,
    VA_REPLY_ALL_READ,
    VA_REPLY_STATE,
    VA_REPLY_READY,
    VA_REPLY_REJECTED,
};
using VoiceSlotOwner = void (*)(uint16_t code, uint16_t value);  // hears what the DSP answers

[[nodiscard]] bool va_Claim(VoiceSlotOwner owner);  // false: somebody else has them
void va_Release(VoiceSlotOwner owner);
bool va_IsOwner(VoiceSlotOwner owner);
void va_OnReply(uint16_t code, uint16_t value);  // in the CP task
