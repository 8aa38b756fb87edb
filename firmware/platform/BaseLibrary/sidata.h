// Parameters and answers of the numbered test commands. A SidataContainer holds one kind of data at
// a time, its flavour; an accessor records an error when it meets another flavour, and goes on. An
// answer goes to the console as one TestCommandReply or, if it is long, as several.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/osMsg.h"

enum SidataFlavour : uint32_t {
    sidata_FLAVOUR_NOT_SET,
    sidata_FLAVOUR_NONE,
    sidata_FLAVOUR_INT_32S,
    sidata_FLAVOUR_INT_32U,
    sidata_FLAVOUR_INT_8U,
    sidata_FLAVOUR_STRING,
    sidata_FLAVOUR_INT_16S_WITH_PREFIX,
    sidata_FLAVOUR_STRING_WITH_TWO_INT_16S,
    sidata_FLAVOUR_COMMAND_LINE,
};

constexpr size_t SIDATA_MOST_INTS = 32;
constexpr size_t SIDATA_MOST_BYTES = 128;
constexpr size_t SIDATA_MOST_ARGUMENTS = 64;
constexpr size_t SIDATA_LONGEST_TEXT = 340;
constexpr size_t SIDATA_LONGEST_SHORT_TEXT = 120;
constexpr uint16_t SIDATA_NO_INT_16 = 0xFFFF;  // no value was given

struct SidataContainer {
    SidataFlavour flavour;
    union {
        struct {
            uint16_t count;
            int32_t values[SIDATA_MOST_INTS];
        } signeds;
        struct {
            uint16_t count;
            uint32_t values[SIDATA_MOST_INTS];
        } unsigneds;
        struct {
            uint16_t count;
            uint8_t values[SIDATA_MOST_BYTES];
        } bytes;
        char text[SIDATA_LONGEST_TEXT + 1];
        struct {
            uint16_t prefix;
            uint16_t count;
            uint16_t values[SIDATA_MOST_INTS];
        } words;
        struct {
            uint16_t first;
            uint16_t second;
            char text[SIDATA_LONGEST_SHORT_TEXT + 1];
        } shortText;
        struct {
            uint16_t count;
            uint32_t starts[SIDATA_MOST_ARGUMENTS];  // in the text: containers are copied
            char text[SIDATA_LONGEST_TEXT + 1];
        } line;
    };
};
static_assert(sizeof(SidataContainer) == 608);

struct TestCommandBlock {
    uint32_t commandId;
    SidataContainer parameters;
};
static_assert(sizeof(TestCommandBlock) == 612);

enum TestStatus : uint32_t {
    TEST_STATUS_OK,
    TEST_STATUS_NOT_SET,
    TEST_STATUS_C01,            // no test command, or not supported
    TEST_STATUS_BAD_PARAMETER,  // "{C02}"
    TEST_STATUS_REFUSED,        // "{C03}"
    TEST_STATUS_C04,
    TEST_STATUS_C05,
    TEST_STATUS_C06,
};

struct TestCommandResult;

// Makes the next reply of a long answer, in the given task, once the console has room for it.
struct TestReplyContinuation {
    uint32_t task;
    void (*function)(TestCommandResult& result, uintptr_t argument);  // null: none
    uintptr_t argument;
};

// What a command's handler fills in.
struct TestCommandResult {
    TestStatus status;
    SidataContainer values;
    bool final;  // false: more replies follow
    TestReplyContinuation continuation;
    uint32_t commandId;
};

struct TestCommandReply : TaskMessageBody {
    static constexpr uint16_t ID = 0x2400;
    TestCommandResult result;
};
static_assert(sizeof(void*) != 4 || sizeof(TestCommandReply) == 640);

void sidata_Init(SidataContainer& container, SidataFlavour flavour);
SidataFlavour sidata_Flavour(const SidataContainer& container);
bool sidata_HasFlavour(const SidataContainer& container, SidataFlavour flavour);

// 32-bit values. A full container stops the radio.
size_t sidata_SignedCount(const SidataContainer& container);
size_t sidata_UnsignedCount(const SidataContainer& container);
size_t sidata_SignedRoom(const SidataContainer& container);
int32_t sidata_GetSigned(const SidataContainer& container, size_t index);
uint32_t sidata_GetUnsigned(const SidataContainer& container, size_t index);
void sidata_AppendSigned(SidataContainer& container, int32_t value);
void sidata_AppendUnsigned(SidataContainer& container, uint32_t value);
bool sidata_SignedInRange(const SidataContainer& container, size_t index, int32_t low,
                          int32_t high);

// Bytes.
size_t sidata_ByteCount(const SidataContainer& container);
uint8_t sidata_GetByte(const SidataContainer& container, size_t index);
[[nodiscard]] bool sidata_AppendByte(SidataContainer& container, uint8_t byte);  // false: full
void sidata_AppendByteOrStop(SidataContainer& container, uint8_t byte);

// Text. The three setters make it the container's flavour. SetText and AppendPrintf stop the radio
// when the text is too long, or when there is nothing to append.
bool sidata_SetTextPart(SidataContainer& container, const char* text, size_t* storedLength);
void sidata_SetText(SidataContainer& container, const char* text);
[[gnu::format(printf, 2, 3)]] int sidata_PrintfText(SidataContainer& container, const char* format,
                                                    ...);
// False: no room, nothing was appended.
[[gnu::format(printf, 2, 3)]] bool sidata_AppendPrintf(SidataContainer& container,
                                                       const char* format, ...);
void sidata_AppendText(SidataContainer& container,
                       const char* text);                            // as much as there is room for
bool sidata_AppendChar(SidataContainer& container, char character);  // true: it was full
const char* sidata_GetText(const SidataContainer& container);

// 16-bit values with a prefix.
uint16_t sidata_Int16Prefix(const SidataContainer& container);
void sidata_SetInt16Prefix(SidataContainer& container, uint16_t prefix);
size_t sidata_Int16Count(const SidataContainer& container);
size_t sidata_Int16Room(const SidataContainer& container);
uint16_t sidata_GetInt16(const SidataContainer& container, size_t index);
void sidata_AppendInt16(SidataContainer& container, uint16_t value);

// Two 16-bit values and a short text.
uint16_t sidata_FirstInt16(const SidataContainer& container);
uint16_t sidata_SecondInt16(const SidataContainer& container);
void sidata_SetFirstInt16(SidataContainer& container, uint16_t value);
void sidata_SetSecondInt16(SidataContainer& container, uint16_t value);
void sidata_SetShortString(SidataContainer& container, const char* text, size_t length);
const char* sidata_ShortString(const SidataContainer& container);

// A command line, split at spaces and tabs. False: too long, or too many arguments.
[[nodiscard]] bool sidata_SetCommandLine(const char* line, SidataContainer& container);
bool sidata_SplitCommandLine(SidataContainer& container, const char* line);
size_t sidata_ArgCount(const SidataContainer& container);
const char* sidata_GetArg(const SidataContainer& container, size_t index);  // null: none
// The first argument's place among the keywords, whose list ends with null. -1: none of them.
int sidata_MatchFirstArg(const SidataContainer& container, const char* const* keywords);
int baseLib_StrIndexInList(const char* text, const char* const* list);

// Replies. A new one is final, empty and without a continuation; sending hands it over.
TestCommandReply* sidata_ReplyNew(uint32_t commandId);
void sidata_ResultInit(TestCommandResult& result, uint32_t commandId);
void cmdText_SendReplyToConsole(TestCommandReply* reply);  // any task
struct DeviceObject* cmdText_GetConsoleDevice();           // null: the console has no port
void sidata_ReplyText(uint32_t commandId, const char* text, bool final);
void sidata_ReplyTextInterim(uint32_t commandId, const char* text);
void sidata_ReplyTextFinal(uint32_t commandId, const char* text);
void sidata_ReplyValue(uint32_t commandId, int32_t value);  // not the final one

// Long answers: each call fills one reply and has the console ask for the next.
void sidata_SetContinuation(TestCommandResult& result,
                            void (*function)(TestCommandResult& result, uintptr_t argument),
                            uintptr_t argument);

struct TextBlockState {
    const char* text;  // null: finished
    uint32_t offset;
    uint32_t totalLength;
    bool freeWhenDone;
};
void sidata_ContinueTextBlock(TestCommandResult& result, TextBlockState* state);

struct LineListState {
    const char* const* lines;
    uint32_t nextIndex;
    uint32_t count;
};
void sidata_ContinueLines(TestCommandResult& result, LineListState* state);
// One such answer at a time in the whole radio. At least one line.
void sidata_ReplyLines(uint32_t commandId, const char* const* lines, uint32_t count);
