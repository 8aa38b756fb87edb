// Messages of PERS: the programmable functions of table functionKey, as a control head lists, names
// and runs them.
#pragma once
#include "pers/interface/persMessage.h"

enum ActionResult : uint32_t { ACTION_DONE, ACTION_NOT_AVAILABLE, ACTION_FAILED, ACTION_PENDING };

enum FunctionKeyAction : uint16_t {  // those that the radio knows more of than their number
    ACTION_NONE = 0,
    ACTION_SCRAMBLER = 1,
    ACTION_CALL_OF_CHANNEL = 9,
    ACTION_CALL_OF_NETWORK = 10,
    ACTION_EMERGENCY = 12,
    ACTION_OUTSIDE_ALERT = 15,
    ACTION_END_CALL = 17,
    ACTION_HANDS_FREE = 23,
    ACTION_STORED_CALL = 24,
    ACTION_CALL_MODE = 25,  // callers ring, or are noted
    ACTION_BAR_CALLS = 26,
    ACTION_STORED_NUMBER = 27,
    ACTION_REPORT = 28,
    ACTION_OTHER_MODE = 29,  // conventional or trunked operation
    ACTION_NOT_ON_BOARD_N = 30,
    ACTION_PRIVACY = 34,
    ACTION_GROUPS = 35,
    ACTION_OUTSIDE_SPEAKER = 36,
    ACTION_OF_HEAD = 48,
    ACTION_SILENCE = 50,
    ACTION_INTERRUPT_TALKER = 51,
    ACTION_NEXT_BEARER = 52,
};
constexpr uint32_t EMERGENCY_WITHOUT_COUNTDOWN = 16;  // second parameter of ACTION_EMERGENCY

constexpr size_t FUNCTIONS_MOST_LISTED = 64;
struct FunctionListRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C76;
    uint8_t count;
    struct {
        uint16_t function;
        uint8_t tag;  // comes back
    } functions[FUNCTIONS_MOST_LISTED];
};
struct FunctionList : PersMessage {
    static constexpr uint16_t ID = 0x1C77;
    uint8_t count;
    struct {
        uint16_t function;
        uint8_t tag;
        uint8_t action;  // 0: the radio has no such function
        uint16_t parameter1;
        uint8_t parameter2;
    } functions[FUNCTIONS_MOST_LISTED];
};
static_assert(sizeof(FunctionList) == 528);

enum FunctionUse : uint32_t { FUNCTION_USE_RUN, FUNCTION_USE_NAME };
struct FunctionUseRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C78;
    uint16_t function;
    FunctionUse use;
    uint8_t tag;  // comes back with the name
};
struct FunctionOutcome : PersMessage {
    static constexpr uint16_t ID = 0x1C79;
    uint16_t function;
    ActionResult result;
};
struct FunctionName : PersMessage {
    static constexpr uint16_t ID = 0x1C7A;
    uint16_t function;
    char name[81];
    uint8_t nameLength;
    uint8_t tag;
};
static_assert(sizeof(FunctionName) == 100);

struct HeadAction : PersMessage {  // a function that only the head can carry out
    static constexpr uint16_t ID = 0x1D51;
    uint32_t parameters[2];
};

struct FixedFunctionRequest : PersMessage {  // one that every radio has under this number
    static constexpr uint16_t ID = 0x1D52;
    uint32_t function;
    uint16_t parameters[2];
};
struct FixedFunctionOutcome : PersMessage {
    static constexpr uint16_t ID = 0x1D53;
    uint32_t function;
    ActionResult result;
};

struct FunctionTextRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D88;
    uint8_t index;
    uint8_t key;
};
struct FunctionText : PersMessage {
    static constexpr uint16_t ID = 0x1D89;
    uint8_t index;
    uint32_t values[2];
    char text[129];
};
static_assert(sizeof(FunctionText) == 156);
