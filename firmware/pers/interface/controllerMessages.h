// Messages of PERS that only a controller on a serial port sends, or is shown.
#pragma once
#include "pers/interface/textMessages.h"

// --- Reports and calls

struct ReportSwitch : PersMessage {
    static constexpr uint16_t ID = 0x1CE0;
    uint32_t which;  // 0 to 3
    uint16_t on;
};
struct ControllerCallSetup : PersMessage {
    static constexpr uint16_t ID = 0x1CFA;
    uint32_t subject;
};

// --- The screen, as texts and glyphs with their places

enum ScreenCaptureMode : uint32_t {
    SCREEN_CAPTURE_ONCE,
    SCREEN_CAPTURE_RESUME,
    SCREEN_CAPTURE_ALWAYS,  // now, and all that is drawn later
    SCREEN_CAPTURE_OFF,
};
struct ScreenCaptureRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CDB;
    ScreenCaptureMode mode;
};
struct ScreenCaptureBegins : PersMessage {
    static constexpr uint16_t ID = 0x1CDC;
};
struct ScreenCaptureEnds : PersMessage {
    static constexpr uint16_t ID = 0x1CDD;
    uint16_t overflowed;
};
struct ScreenGlyph : PersMessage {
    static constexpr uint16_t ID = 0x1CDE;
    uint16_t x;
    uint16_t y;
    uint16_t font;
    uint8_t code;
};
enum ScreenTextKind : uint16_t { SCREEN_TEXT_PLACED, SCREEN_TEXT_WITHOUT_PLACE };
struct ScreenText : PersMessage {
    static constexpr uint16_t ID = 0x1CDF;
    ScreenTextKind textKind;
    uint16_t x;
    uint16_t y;
    uint16_t font;
    CountedText<131> text;
};
struct ScreenFunction : PersMessage {  // what the user has called up
    static constexpr uint16_t ID = 0x1D20;
    uint32_t function;
    uint32_t position;
    uint8_t values[3];
    CountedText<139> text;
};

// --- What PERS's modules tell it

struct ChannelCounters : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C01;
    uint16_t first;
    uint16_t second;
    uint16_t third;
    uint8_t fourth;
    uint16_t fifth;
    uint32_t digits[2];
};
struct BlockReceived : TaskMessageBody {  // over a data connection
    static constexpr uint16_t ID = 0x2C07;
    uint16_t size;
    uint8_t bytes[128];
};
enum ConnectionResult : uint8_t {
    CONNECTION_OPENED = 0,
    CONNECTION_NONE_FREE = 1,
    CONNECTION_OPEN_FAILED = 2,
    CONNECTION_OPEN_ALREADY = 4,
    CONNECTION_CLOSED = 5,
    CONNECTION_NOT_OPEN = 6,
    CONNECTION_DATA_TAKEN = 7,
    CONNECTION_DATA_SENT = 8,
    CONNECTION_WRONG_LENGTH = 9,
    CONNECTION_DATA_REFUSED = 10,
    CONNECTION_HAS_CHANNEL = 11,
    CONNECTION_LEFT_CHANNEL = 12,
    CONNECTION_WITHOUT_CHANNEL = 13,
};
constexpr uint16_t CONNECTION_NONE = 20;  // the others are records of table dataLink
struct ConnectionNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C08;
    uint16_t connection;
    ConnectionResult result;
};
struct TestValueNotice : TaskMessageBody {  // of a command of the test console
    static constexpr uint16_t ID = 0x2C0B;
    uint16_t number;
    int32_t value;
};
struct TestEndNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C0C;
    uint16_t number;
    uint32_t status;
};
struct PositionFrame : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C37;
    uint16_t size;
    char bytes[21];
};
struct PositionSentences : TaskMessageBody {  // of NMEA 0183
    static constexpr uint16_t ID = 0x2C38;
    PaddedText<256> sentences;
};
struct UnitSentences : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C40;
    uint32_t number;
    uint32_t answerKind;  // 0 to 5
    uint8_t failed;
    PaddedText<256> sentences;
    bool isLastPart;
    CountedText<67> name;
};
struct PortText : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C41;
    char text[40];
};
struct PositionTriggers : TaskMessageBody {  // why a position is reported
    static constexpr uint16_t ID = 0x2C4D;
    uint32_t mask;
};
struct StatusObeyed : StatusReceived {  // it has made the radio do something
    static constexpr uint16_t ID = 0x2C4E;
};
