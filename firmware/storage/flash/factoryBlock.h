// The identity that the factory wrote into the parallel flash: board name, serial number and
// addresses. Read once at start; the values are kept with the flash chips (flash.h).
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

void persStore_ReadFactoryIdentity();

// For those who write such a block: it stands at byte 256 or 4096 of the factory's partition.
struct FactoryBlockHead {
    char marker[10];     // FACTORY_BLOCK_MARKER
    char boardName[32];  // begins with "VRDB", ends with a zero byte
};
constexpr char FACTORY_BLOCK_MARKER[] = "*/aFnrKo/*";

// The record may end before any of its fields. It follows the name so closely that it hides what
// the name doesn't use: see persStore_FactoryRecordOffset.
struct FactoryRecord {
    Be16 length;  // in 16-bit words, with this one
    uint8_t unused[2];
    Be64 substituteId;  // for a flash chip without a number of its own
    Be32LowFirst value;
    uint8_t unused2[8];
    Be32LowFirst enciphered[2];  // TEA with persStore_FactoryKey
    uint8_t id6[6];
    char idText[8];
};
static_assert(sizeof(FactoryRecord) == 46);

uint32_t persStore_FactoryRecordOffset(uint32_t blockOffset, const char* boardName);
void persStore_FactoryKey(uint64_t uniqueId, uint32_t (&key)[4]);
