// Reads and writes a whole voice slot (va_), through a ring that the caller empties or fills in his
// own task. A transfer has the slots from its beginning to its end.
#pragma once
#include "cp/audio/voiceSlots.h"
#include "platform/BaseLibrary/bigEndian.h"

// Begin; wait for data and take it until the result is IOAPAS_VA_ERROR_READ_COMPLETE, or the note
// VA_NOTE_READ_COMPLETE; take the rest.
[[nodiscard]] VaResult va_BeginSlotRead(uint16_t slot, VaCallback callback);
[[nodiscard]] VaResult va_BeginSlotReadVariant(uint16_t slot, VaCallback callback);
[[nodiscard]] VaResult va_GetReadAvailable(uint16_t slot, uint16_t* count);
// VA_NOTE_READ_DATA comes when so much is there, or no more can come before some is taken; at once
// in the caller's task if it can.
[[nodiscard]] VaResult va_ReadSlotData(uint16_t slot, uint16_t length);
uint16_t va_ReadSlotChunk(uint16_t slot, void* buffer, uint16_t most);  // how much it has taken

// Begin with the first data; wait for space and put more, likewise; end, and wait for
// VA_NOTE_WRITE_COMPLETE.
[[nodiscard]] VaResult va_BeginSlotWrite(uint16_t slot, const void* data, uint16_t length,
                                         VaCallback callback);
[[nodiscard]] VaResult va_GetWriteSpace(uint16_t slot, uint16_t* space);
[[nodiscard]] VaResult va_WriteSlotData(uint16_t slot, uint16_t length);
uint16_t va_WriteSlotChunk(uint16_t slot, const void* data,
                           uint16_t length);  // how much has fitted
[[nodiscard]] VaResult va_EndSlotWrite(uint16_t slot);

struct VaDataEvent {
    Be16 count;
    uint8_t bytes[118];
};
void va_OnSlotData(const VaDataEvent& event);  // of the DSP, in the CP task
