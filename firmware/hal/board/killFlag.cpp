#include "hal/board/killFlag.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "storage/flash/flash.h"

namespace {

// Each change clears one more bit of an array in block 0; whether their number is odd is the flag.
// The words are used from the highest down, the bits of each from the lowest up.
constexpr uint32_t ARRAY_WORDS = 2046;
constexpr uint32_t BITS_PER_WORD = 16;
constexpr uint32_t MOST_CHANGES = ARRAY_WORDS * BITS_PER_WORD;
constexpr uint32_t ARRAY_FROM_END = 4096;  // of the block, in bytes
constexpr uint32_t CONTROL_FROM_END = 4;

enum ControlWord : uint16_t {
    CONTROL_PRESENT = 0x1620,  // these bits are set,
    CONTROL_ARMED = 0x01D5,    // and these are clear once the array counts
    CONTROL_ARM = 0xFE2A,      // what arming leaves
    CONTROL_MARK = 0x17F5,     // what marking leaves
};

uint32_t fromEnd(uint32_t distance) {
    return (1u << flash_PartitionBlockShift(FLASH_KILLED_STATE)) - distance;
}

uint32_t placeOf(uint32_t word) { return fromEnd(ARRAY_FROM_END) + 2 * word; }

bool readWord(uint32_t place, uint16_t* value) {
    Be16 stored;
    if (!flash_Read(FLASH_KILLED_STATE, 0, place, sizeof stored, &stored)) return false;
    *value = stored;
    return true;
}

bool programWord(uint32_t place, uint16_t value) {
    const Be16 stored = value;
    return flash_Program(FLASH_KILLED_STATE, 0, place, sizeof stored, &stored);
}

bool readControl(uint16_t* control) {
    return readWord(fromEnd(CONTROL_FROM_END), control) &&
           (*control & CONTROL_PRESENT) == CONTROL_PRESENT;
}

bool programControl(uint16_t control) { return programWord(fromEnd(CONTROL_FROM_END), control); }

}  // namespace

uint32_t hal_FlashToggleCount() {
    uint32_t low = 0;
    uint32_t high = ARRAY_WORDS;
    uint16_t word;
    while (low + 1 != high) {  // the lowest word is never empty before the others
        const uint32_t middle = (low + high) / 2;
        if (!readWord(placeOf(middle), &word)) return 0;
        if (word == 0) {
            high = middle;
        } else {
            low = middle;
        }
    }
    if (!readWord(placeOf(low), &word)) return 0;
    const uint32_t cleared = word == 0 ? BITS_PER_WORD : static_cast<uint32_t>(__builtin_ctz(word));
    return BITS_PER_WORD * (ARRAY_WORDS - 1 - low) + cleared;
}

bool hal_FlashToggleEnabled() {
    uint16_t control;
    return osTask_BootOptionFlags()->s && readControl(&control);
}

bool hal_FlashToggleRead() {
    uint16_t control;
    if (!readControl(&control)) return false;
    if (control & CONTROL_ARMED) return true;  // an erased radio counts as killed
    return hal_FlashToggleCount() % 2 != 0;
}

bool hal_FlashToggleWrite(FlashToggleAction action) {
    uint16_t control;
    if (!readControl(&control)) return false;
    if (action == FLASH_TOGGLE_MARK) return programControl(control & CONTROL_MARK);
    if (control & CONTROL_ARMED && !programControl(control & CONTROL_ARM)) return false;

    const uint32_t count = hal_FlashToggleCount();
    const bool wanted = action == FLASH_TOGGLE_TO_1;
    if ((count % 2 != 0) == wanted) return true;
    if (count == MOST_CHANGES) return false;
    const uint32_t word = ARRAY_WORDS - 1 - count / BITS_PER_WORD;
    return programWord(placeOf(word), static_cast<uint16_t>(0xFFFE << count % BITS_PER_WORD));
}

bool hal_FlashToggleSet(bool value) {
    return hal_FlashToggleEnabled() &&
           hal_FlashToggleWrite(value ? FLASH_TOGGLE_TO_1 : FLASH_TOGGLE_TO_0);
}

bool hal_FlashToggleDisable() {
    return hal_FlashToggleEnabled() && hal_FlashToggleWrite(FLASH_TOGGLE_MARK);
}

bool hal_FlashToggleErase() {
    const uint32_t blocks = flash_PartitionBlockCount(FLASH_KILLED_STATE);
    for (uint32_t block = 0; block < blocks; block++) {
        if (!flashRam_EraseBlock(FLASH_KILLED_STATE, block)) return false;
    }
    return true;
}
