// The kill flag (hal_FlashToggle): a bit in the program flash. It survives new databases and an
// emptied store; each change costs one bit of flash, 32,736 in all.
#pragma once
#include <cstdint>

bool hal_FlashToggleEnabled();
bool hal_FlashToggleRead();
uint32_t hal_FlashToggleCount();
[[nodiscard]] bool hal_FlashToggleSet(bool value);
[[nodiscard]] bool hal_FlashToggleDisable();
[[nodiscard]] bool hal_FlashToggleErase();

enum FlashToggleAction : uint32_t { FLASH_TOGGLE_TO_1, FLASH_TOGGLE_TO_0, FLASH_TOGGLE_MARK };
[[nodiscard]] bool hal_FlashToggleWrite(FlashToggleAction action);  // whatever the boot options
