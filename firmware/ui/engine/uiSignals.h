// Messages to and inside the user interface.
#pragma once
#include <cstdint>

enum UiEvent : uint16_t {
    UI_STARTED_WITHOUT_CRASH = 0x7805,
};
