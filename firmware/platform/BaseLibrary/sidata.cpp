#include "platform/BaseLibrary/sidata.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"

namespace {

constinit struct { LineListState lines; } self{};

// These name the code that called the accessor: a default argument is evaluated where it is used.
void expect(bool condition, int code, const void* caller = __builtin_return_address(0)) {
    if (!condition) sysErr_RecordAt(caller, code, 0, 0);
}

void expectFlavour(const SidataContainer& container, SidataFlavour flavour, int code,
                   const void* caller = __builtin_return_address(0)) {
    expect(container.flavour == flavour, code, caller);
}

template <class Value, size_t Size>
Value& element(Value (&values)[Size], size_t index,
               const void* caller = __builtin_return_address(0)) {
    if (index >= Size) sysErr_FatalStopAt(caller, index, Size);
    return values[index];
}

// Appends to a list that has to have room.
template <class List, class Value>
void append(List& list, Value value, int fullCode,
            const void* caller = __builtin_return_address(0)) {
    expect(list.count < std::size(list.values), fullCode, caller);
    element(list.values, list.count, caller) = value;
    list.count++;
}

// More than SIDATA_LONGEST_TEXT: not terminated.
size_t textLength(const SidataContainer& container) {
    return strnlen(container.text, sizeof container.text);
}

bool isSeparator(char character) { return character == ' ' || character == '\t'; }

void continueTextBlock(TestCommandResult& result, uintptr_t state) {
    sidata_ContinueTextBlock(result, reinterpret_cast<TextBlockState*>(state));
}
void continueLines(TestCommandResult& result, uintptr_t state) {
    sidata_ContinueLines(result, reinterpret_cast<LineListState*>(state));
}

}  // namespace

void sidata_Init(SidataContainer& container, SidataFlavour flavour) {
    container.flavour = flavour;
    switch (flavour) {
        case sidata_FLAVOUR_NOT_SET:
        case sidata_FLAVOUR_NONE:
            return;
        case sidata_FLAVOUR_INT_32S:
            container.signeds.count = 0;
            return;
        case sidata_FLAVOUR_INT_32U:
            container.unsigneds.count = 0;
            return;
        case sidata_FLAVOUR_INT_8U:
            container.bytes.count = 0;
            return;
        case sidata_FLAVOUR_STRING:
            container.text[0] = 0;
            return;
        case sidata_FLAVOUR_INT_16S_WITH_PREFIX:
            container.words.prefix = SIDATA_NO_INT_16;
            container.words.count = 0;
            return;
        case sidata_FLAVOUR_STRING_WITH_TWO_INT_16S:
            container.shortText.first = container.shortText.second = SIDATA_NO_INT_16;
            container.shortText.text[0] = 0;
            return;
        case sidata_FLAVOUR_COMMAND_LINE:
            container.line.count = 0;
            std::fill(std::begin(container.line.starts), std::end(container.line.starts),
                      SIDATA_LONGEST_TEXT);
            container.line.text[SIDATA_LONGEST_TEXT] = 0;
            return;
    }
    expect(false, 127);
}

SidataFlavour sidata_Flavour(const SidataContainer& container) { return container.flavour; }

bool sidata_HasFlavour(const SidataContainer& container, SidataFlavour flavour) {
    return container.flavour == flavour;
}

size_t sidata_SignedCount(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_32S, 137);
    expect(container.signeds.count <= SIDATA_MOST_INTS, 138);
    return container.signeds.count;
}

size_t sidata_UnsignedCount(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_32U, 145);
    expect(container.unsigneds.count <= SIDATA_MOST_INTS, 146);
    return container.unsigneds.count;
}

size_t sidata_SignedRoom(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_32S, 157);
    expect(container.signeds.count <= SIDATA_MOST_INTS, 158);
    return SIDATA_MOST_INTS - std::min<size_t>(container.signeds.count, SIDATA_MOST_INTS);
}

int32_t sidata_GetSigned(const SidataContainer& container, size_t index) {
    expectFlavour(container, sidata_FLAVOUR_INT_32S, 170);
    expect(index < container.signeds.count, 171);
    return element(container.signeds.values, index);
}

uint32_t sidata_GetUnsigned(const SidataContainer& container, size_t index) {
    expectFlavour(container, sidata_FLAVOUR_INT_32U, 178);
    expect(index < container.unsigneds.count, 179);
    return element(container.unsigneds.values, index);
}

void sidata_AppendSigned(SidataContainer& container, int32_t value) {
    expectFlavour(container, sidata_FLAVOUR_INT_32S, 190);
    append(container.signeds, value, 191);
}

void sidata_AppendUnsigned(SidataContainer& container, uint32_t value) {
    expectFlavour(container, sidata_FLAVOUR_INT_32U, 199);
    append(container.unsigneds, value, 200);
}

bool sidata_SignedInRange(const SidataContainer& container, size_t index, int32_t low,
                          int32_t high) {
    expectFlavour(container, sidata_FLAVOUR_INT_32S, 216);
    expect(index < container.signeds.count, 217);
    const int32_t value = element(container.signeds.values, index);
    return low <= value && value <= high;
}

size_t sidata_ByteCount(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_8U, 230);
    return container.bytes.count;
}

uint8_t sidata_GetByte(const SidataContainer& container, size_t index) {
    expectFlavour(container, sidata_FLAVOUR_INT_8U, 253);
    expect(index < container.bytes.count, 254);
    return element(container.bytes.values, index);
}

bool sidata_AppendByte(SidataContainer& container, uint8_t byte) {
    expectFlavour(container, sidata_FLAVOUR_INT_8U, 265);
    if (container.bytes.count >= SIDATA_MOST_BYTES) return false;
    container.bytes.values[container.bytes.count++] = byte;
    return true;
}

void sidata_AppendByteOrStop(SidataContainer& container, uint8_t byte) {
    if (!sidata_AppendByte(container, byte)) {
        sysErr_FatalStopAt(__builtin_return_address(0), container.bytes.count, SIDATA_MOST_BYTES);
    }
}

bool sidata_SetTextPart(SidataContainer& container, const char* text, size_t* storedLength) {
    container.flavour = sidata_FLAVOUR_STRING;
    const size_t length = baseLib_Strlcpy(container.text, text, sizeof container.text);
    if (storedLength != nullptr) *storedLength = std::min(length, SIDATA_LONGEST_TEXT);
    return length <= SIDATA_LONGEST_TEXT;
}

void sidata_SetText(SidataContainer& container, const char* text) {
    if (!sidata_SetTextPart(container, text, nullptr)) {
        sysErr_FatalStopAt(__builtin_return_address(0), strlen(text), SIDATA_LONGEST_TEXT);
    }
}

int sidata_PrintfText(SidataContainer& container, const char* format, ...) {
    container.flavour = sidata_FLAVOUR_STRING;
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(container.text, SIDATA_LONGEST_TEXT, format, arguments);
    va_end(arguments);
    return length;
}

bool sidata_AppendPrintf(SidataContainer& container, const char* format, ...) {
    const void* caller = __builtin_return_address(0);
    if (container.flavour != sidata_FLAVOUR_STRING) {
        sysErr_FatalStopAt(caller, container.flavour, sidata_FLAVOUR_STRING);
    }
    const size_t length = textLength(container);
    if (length > SIDATA_LONGEST_TEXT) sysErr_FatalStopAt(caller, length, SIDATA_LONGEST_TEXT);
    va_list arguments;
    va_start(arguments, format);
    const int added =
        vsnprintf(container.text + length, sizeof container.text - length, format, arguments);
    va_end(arguments);
    if (added <= 0) sysErr_FatalStopAt(caller, static_cast<uintptr_t>(added), 0);
    if (length + static_cast<size_t>(added) <= SIDATA_LONGEST_TEXT) return true;
    container.text[length] = 0;
    return false;
}

void sidata_AppendText(SidataContainer& container, const char* text) {
    expectFlavour(container, sidata_FLAVOUR_STRING, 338);
    expect(textLength(container) <= SIDATA_LONGEST_TEXT, 339);
    container.text[SIDATA_LONGEST_TEXT] = 0;
    baseLib_Strlcat(container.text, text, sizeof container.text);
}

bool sidata_AppendChar(SidataContainer& container, char character) {
    expectFlavour(container, sidata_FLAVOUR_STRING, 357);
    const size_t length = textLength(container);
    expect(length <= SIDATA_LONGEST_TEXT, 358);
    if (length >= SIDATA_LONGEST_TEXT) return true;
    container.text[length] = character;
    container.text[length + 1] = 0;
    return false;
}

const char* sidata_GetText(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_STRING, 374);
    const bool terminated = textLength(container) <= SIDATA_LONGEST_TEXT;
    expect(terminated, 375);
    return terminated ? container.text : "";
}

uint16_t sidata_Int16Prefix(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 498);
    return container.words.prefix;
}

void sidata_SetInt16Prefix(SidataContainer& container, uint16_t prefix) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 507);
    container.words.prefix = prefix;
}

size_t sidata_Int16Count(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 517);
    return container.words.count;
}

size_t sidata_Int16Room(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 526);
    return SIDATA_MOST_INTS - std::min<size_t>(container.words.count, SIDATA_MOST_INTS);
}

uint16_t sidata_GetInt16(const SidataContainer& container, size_t index) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 537);
    expect(index < container.words.count, 538);
    return element(container.words.values, index);
}

void sidata_AppendInt16(SidataContainer& container, uint16_t value) {
    expectFlavour(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX, 550);
    append(container.words, value, 551);
}

uint16_t sidata_FirstInt16(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 568);
    return container.shortText.first;
}

uint16_t sidata_SecondInt16(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 578);
    return container.shortText.second;
}

void sidata_SetFirstInt16(SidataContainer& container, uint16_t value) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 588);
    container.shortText.first = value;
}

void sidata_SetSecondInt16(SidataContainer& container, uint16_t value) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 598);
    container.shortText.second = value;
}

void sidata_SetShortString(SidataContainer& container, const char* text, size_t length) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 609);
    length = strnlen(text, std::min(length, SIDATA_LONGEST_SHORT_TEXT));
    memcpy(container.shortText.text, text, length);
    container.shortText.text[length] = 0;
}

const char* sidata_ShortString(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S, 627);
    const char* text = container.shortText.text;
    return strnlen(text, SIDATA_LONGEST_SHORT_TEXT + 1) <= SIDATA_LONGEST_SHORT_TEXT ? text : "";
}

bool sidata_SetCommandLine(const char* line, SidataContainer& container) {
    sidata_Init(container, sidata_FLAVOUR_COMMAND_LINE);
    if (sidata_SplitCommandLine(container, line)) return true;
    container.flavour = sidata_FLAVOUR_NOT_SET;
    return false;
}

bool sidata_SplitCommandLine(SidataContainer& container, const char* line) {
    auto& parts = container.line;
    container.flavour = sidata_FLAVOUR_COMMAND_LINE;
    parts.count = 0;
    const size_t length = baseLib_Strlcpy(parts.text, line, sizeof parts.text);
    bool inArgument = false;
    for (uint32_t i = 0; parts.text[i] != 0; i++) {
        if (isSeparator(parts.text[i])) {
            parts.text[i] = 0;
            inArgument = false;
        } else if (!inArgument) {
            if (parts.count == SIDATA_MOST_ARGUMENTS) return false;
            parts.starts[parts.count++] = i;
            inArgument = true;
        }
    }
    return length <= SIDATA_LONGEST_TEXT;
}

size_t sidata_ArgCount(const SidataContainer& container) {
    expectFlavour(container, sidata_FLAVOUR_COMMAND_LINE, 386);
    return container.line.count;
}

const char* sidata_GetArg(const SidataContainer& container, size_t index) {
    expectFlavour(container, sidata_FLAVOUR_COMMAND_LINE, 417);
    if (container.flavour != sidata_FLAVOUR_COMMAND_LINE) return nullptr;
    if (index >= container.line.count) return nullptr;
    const uint32_t start = element(container.line.starts, index);
    const char* argument = &element(container.line.text, start);
    const bool terminated = memchr(argument, 0, sizeof container.line.text - start) != nullptr;
    expect(terminated, 422);
    return terminated ? argument : "";
}

int sidata_MatchFirstArg(const SidataContainer& container, const char* const* keywords) {
    expectFlavour(container, sidata_FLAVOUR_COMMAND_LINE, 392);
    if (container.flavour != sidata_FLAVOUR_COMMAND_LINE) return -1;
    return baseLib_StrIndexInList(sidata_GetArg(container, 0), keywords);
}

int baseLib_StrIndexInList(const char* text, const char* const* list) {
    if (text == nullptr || list == nullptr) return -1;
    for (int i = 0; list[i] != nullptr; i++) {
        if (strcmp(list[i], text) == 0) return i;
    }
    return -1;
}

TestCommandReply* sidata_ReplyNew(uint32_t commandId) {
    TestCommandReply* reply = osHeap_New<TestCommandReply>();
    static_cast<TaskMessageBody&>(*reply) = {sizeof *reply, TestCommandReply::ID,
                                             MSG_KIND_HEAP_BODY};
    sidata_ResultInit(reply->result, commandId);
    return reply;
}

void sidata_ResultInit(TestCommandResult& result, uint32_t commandId) {
    result.status = TEST_STATUS_OK;
    sidata_Init(result.values, sidata_FLAVOUR_NONE);
    result.final = true;
    result.continuation = {};
    result.commandId = commandId;
}

void cmdText_SendReplyToConsole(TestCommandReply* reply) {
    osMsg_SendHeap(TASK_ID_PERS, TestCommandReply::ID, reply);
}

void sidata_ReplyText(uint32_t commandId, const char* text, bool final) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    sidata_SetText(reply->result.values, text);
    reply->result.final = final;
    cmdText_SendReplyToConsole(reply);
}

void sidata_ReplyTextInterim(uint32_t commandId, const char* text) {
    sidata_ReplyText(commandId, text, false);
}

void sidata_ReplyTextFinal(uint32_t commandId, const char* text) {
    sidata_ReplyText(commandId, text, true);
}

void sidata_ReplyValue(uint32_t commandId, int32_t value) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(reply->result.values, value);
    reply->result.final = false;
    cmdText_SendReplyToConsole(reply);
}

void sidata_SetContinuation(TestCommandResult& result,
                            void (*function)(TestCommandResult& result, uintptr_t argument),
                            uintptr_t argument) {
    result.final = false;
    result.continuation = {osTask_CurrentId(), function, argument};
}

void sidata_ContinueTextBlock(TestCommandResult& result, TextBlockState* state) {
    size_t stored;
    if (sidata_SetTextPart(result.values, state->text + state->offset, &stored)) {
        if (state->freeWhenDone) osHeap_Free(const_cast<char*>(state->text));
        state->text = nullptr;
        return;
    }
    state->offset += static_cast<uint32_t>(stored);
    if (state->offset > state->totalLength) sysErr_FatalStop(state->offset, state->totalLength);
    sidata_SetContinuation(result, continueTextBlock, reinterpret_cast<uintptr_t>(state));
}

void sidata_ContinueLines(TestCommandResult& result, LineListState* state) {
    if (state->nextIndex >= state->count) sysErr_FatalStop(state->nextIndex, state->count);
    sidata_SetText(result.values, state->lines[state->nextIndex++]);
    sidata_AppendChar(result.values, '\r');
    if (state->nextIndex < state->count) {
        sidata_SetContinuation(result, continueLines, reinterpret_cast<uintptr_t>(state));
    }
}

void sidata_ReplyLines(uint32_t commandId, const char* const* lines, uint32_t count) {
    self.lines = {.lines = lines, .count = count};
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    sidata_ContinueLines(reply->result, &self.lines);
    cmdText_SendReplyToConsole(reply);
}
