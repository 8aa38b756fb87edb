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

// What can be asked for, or switched on for a while. Rates are in 0.01 %.
enum Measurement : uint32_t {
    MEASURE_TEST_CALL = 0,
    MEASURE_SIGNAL_REPORTS = 3,
    MEASURE_BIT_ERRORS = 6,
    MEASURE_RECEIVER_REPORT = 9,
    MEASURE_FREQUENCIES = 10,  // receive and transmit, in Hz
    MEASURE_QUALITY = 11,
    MEASURE_TRUNK_CHANNEL = 12,
    MEASURE_TEST_TONE = 15,
    MEASURE_POSITION_TEXTS = 16,  // answered with StatusTexts
    MEASURE_OWN_SPEAKER = 17,
    MEASURE_ANTENNA = 18,  // what it reflects, and the limit
    MEASURE_SUPPLY = 19,   // mV
    MEASURE_SATELLITES = 21,
    MEASURE_FREQUENCIES_TO_PORT = 23,  // as a line on the serial port
    MEASURE_REPORT_PERIOD = 24,        // of another such line, which shows the next three
    MEASURE_REPORT_RSSI = 25,
    MEASURE_REPORT_BIT_ERRORS = 26,
    MEASURE_REPORT_QUALITY = 27,
    MEASURE_NOTHING = 28,
};
constexpr uint16_t BIT_ERRORS_NONE = 0xB0FF;
constexpr uint16_t QUALITY_NONE = 0xF0FF;

struct StatusQuery : PersMessage {
    static constexpr uint16_t ID = 0x1CE5;
    uint32_t value;  // Measurement
    uint32_t periodMs;
};
struct StatusValues : PersMessage {
    static constexpr uint16_t ID = 0x1CE6;
    uint32_t measurement;
    uint32_t values[3];
};
struct StatusTexts : PersMessage {
    static constexpr uint16_t ID = 0x1D34;
    CountedText<129> texts[4];
};
struct MeasureControl : PersMessage {
    static constexpr uint16_t ID = 0x1CE7;
    uint32_t value;  // Measurement
    uint32_t off;
};

// Event records.
enum RecordOperation : uint32_t { RECORDS_START = 1, RECORDS_STOP, RECORDS_ASK };
struct RecordControl : PersMessage {
    static constexpr uint16_t ID = 0x1D41;
    uint32_t operation;
};
enum : uint32_t { RECORDS_ARE_ON = 1, RECORDS_ARE_OFF };
struct RecordState : PersMessage {
    static constexpr uint16_t ID = 0x1D42;
    uint32_t operation;
    uint32_t hasFailed;
    uint32_t state;  // 0: nobody has asked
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
