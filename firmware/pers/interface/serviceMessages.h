// Messages of PERS: what the radio measures and tells about itself, and the test console.
#pragma once
#include "pers/interface/persMessage.h"

struct ConsoleTextPart : PersMessage {  // from a unit that has no console of its own
    static constexpr uint16_t ID = 0x1D4D;
    uint8_t isFinal;
    uint8_t unused[3];
    char text[341];
};
struct AvailabilityNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D09;
    uint32_t firstWord;
    uint32_t available;
    uint32_t defaultMode;
};
struct StatusQuery : PersMessage {
    static constexpr uint16_t ID = 0x1CE5;
    uint32_t value;
    uint32_t on;
};
struct MeasureControl : PersMessage {
    static constexpr uint16_t ID = 0x1CE7;
    uint32_t value;
    uint32_t off;
};
struct InventoryQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C7C;
    uint32_t item;
};
struct InventoryText {
    uint8_t given;
    CountedText<32> text;
};
struct InventoryAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C7D;
    uint32_t item;
    InventoryText first;
    InventoryText second;
    uint32_t number;
};

struct BoardTestNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D8D;
};
