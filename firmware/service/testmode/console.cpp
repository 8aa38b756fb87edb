#include "service/testmode/console.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "cp/task/powerDown.h"
#include "pers/core/testEntry.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/grammar.h"
#include "service/testmode/testCommands.h"

namespace {

constexpr size_t LONGEST_LINE = 360;
constexpr size_t LONGEST_OUTPUT = 500;
constexpr uint16_t LONGEST_INPUT = 600;
constexpr uint16_t REPLY_ROOM = 500;  // the device takes the longest reply

constexpr int REPLY_WITHOUT_STATUS = 1914;

constexpr char END = '\r';
constexpr char BACKSPACE = '\b';
constexpr char RESTART = '^';
constexpr char SHORTCUT = '*';  // stands for the number of the command that selects a channel

enum ConsoleState : uint8_t {
    CONSOLE_COLLECTS,  // a line
    CONSOLE_ANSWERS,   // and hears nothing but a request to restart
    CONSOLE_DISCARDS,  // the rest of a line that is too long
};

struct Output {
    char text[LONGEST_OUTPUT];
    size_t length = 0;

    void put(char character) {
        if (length == sizeof text) sysErr_FatalStop(length);
        text[length++] = character;
    }
    void put(const char* characters) {
        while (*characters) put(*characters++);
    }
    template <class Number>
    void put(const char* format, Number number) {
        char characters[16];
        snprintf(characters, sizeof characters, format, number);
        put(characters);
    }
    bool endsLine() const { return length > 0 && text[length - 1] == END; }
};

// The rest of a long answer. There are several when something reports on its own meanwhile, which
// lets the technician type the next command.
struct Remainder {
    Remainder* next;
    TestReplyContinuation continuation;
    uint32_t commandId;
};

constinit struct {
    DeviceObject* device;  // null: there is no console
    uint32_t channel;
    ConsoleState state;
    bool isSuspended;  // nothing is read until the device has room for answers
    size_t length;
    char line[LONGEST_LINE + 1];
    Remainder* remainders;  // the first one is next
    bool (*hook)(const TestCommandReply& reply);
} self{};

bool isOpen() { return self.device && periph_ChannelOwner(SERIAL_OWNER_CONSOLE, self.channel); }

void cmdText_WriteConsole(const Output& output) {
    if (isOpen()) dev_Write(self.device, output.text, static_cast<uint32_t>(output.length));
}

void endAnswer(Output& output) {
    if (!output.endsLine()) output.put(END);
    output.put('-');
    self.state = CONSOLE_COLLECTS;
}

void putStatus(Output& output, uint32_t status) {
    if (status != TEST_STATUS_OK) output.put("{C%02u}", status - 1);
    endAnswer(output);
}

void answer(TestStatus status) {
    Output output;
    putStatus(output, status);
    cmdText_WriteConsole(output);
}

// --- The input

const TestCommand* findCommand(const char* line, const char** parameters) {
    char* end;
    const long number = strtol(line, &end, 10);
    *parameters = end;
    if (end != line && (*end == 0 || *end == ' ')) {
        const bool fits = number > 0 && number <= UINT16_MAX;
        return fits ? cmdText_FindNumber(static_cast<uint32_t>(number)) : nullptr;
    }
    line += strspn(line, " \t\n\v\f");
    *parameters = line + 1;
    return *line == SHORTCUT ? cmdText_FindCommand(SICCTM_CMD_ID_SELECT_CHANNEL) : nullptr;
}

void runLine() {
    self.line[self.length] = 0;
    if (self.length == 0) return answer(TEST_STATUS_OK);
    self.length = 0;
    self.state = CONSOLE_ANSWERS;
    TestCommandBlock command;
    switch (cmdText_ParseCommandLine(self.line, &command)) {
        case LINE_IS_COMMAND:
            return sysman_ExecuteTestCommand(command);
        case LINE_UNKNOWN:
            return answer(TEST_STATUS_C01);
        case LINE_WITH_WRONG_PARAMETERS:
            return answer(TEST_STATUS_BAD_PARAMETER);
    }
}

// What follows the end of a line is lost.
void cmdText_AssembleLine(const char* input, size_t count) {
    if (self.state == CONSOLE_ANSWERS) return;
    for (; count > 0; input++, count--) {
        if (*input == END) {
            return self.state == CONSOLE_DISCARDS ? answer(TEST_STATUS_REFUSED) : runLine();
        }
        if (self.state == CONSOLE_DISCARDS) continue;
        if (*input == BACKSPACE) {
            if (self.length > 0) self.length--;
        } else if (self.length == LONGEST_LINE) {
            self.length = 0;
            self.state = CONSOLE_DISCARDS;
        } else {
            self.line[self.length++] = *input;
        }
    }
}

void setBootLoaderPort() { osTask_SetBootLoaderLetter(self.channel == 0 ? 'A' : '\0'); }

void receive();

void postReceive(uintptr_t) { osMsg_Call<receive>(TASK_ID_PERS); }

void awaitInput() { dev_SetRxCallback(self.device, 1, 0, postReceive); }

void receive() {
    if (self.isSuspended || !isOpen()) return;
    char input[LONGEST_INPUT];
    const size_t count = dev_Read(self.device, input, sizeof input);
    if (memchr(input, RESTART, count)) {
        setBootLoaderPort();
        powerDown_RequestOnce();
    }
    cmdText_AssembleLine(input, count);
    awaitInput();
}

// --- The answers

void putText(Output& output, const char* text) {
    for (char before = 0; *text; before = *text++) {
        if (*text != '\n') {
            output.put(*text);
        } else if (before != END) {
            output.put(END);
        }
    }
}

void cmdText_FormatReplyValues(Output& output, const SidataContainer& values) {
    switch (sidata_Flavour(values)) {
        case sidata_FLAVOUR_NONE:
            return;
        case sidata_FLAVOUR_INT_32S:
            for (size_t i = 0; i < sidata_SignedCount(values); i++) {
                output.put(" %d\r", sidata_GetSigned(values, i));
            }
            return;
        case sidata_FLAVOUR_INT_32U:
            for (size_t i = 0; i < sidata_UnsignedCount(values); i++) {
                output.put(" %u\r", sidata_GetUnsigned(values, i));
            }
            return;
        case sidata_FLAVOUR_INT_8U:
            for (size_t i = 0; i < sidata_ByteCount(values); i++) {
                output.put("%02X", sidata_GetByte(values, i));
            }
            return output.put(END);
        case sidata_FLAVOUR_STRING:
            return putText(output, sidata_GetText(values));
        case sidata_FLAVOUR_NOT_SET:
        case sidata_FLAVOUR_INT_16S_WITH_PREFIX:
        case sidata_FLAVOUR_STRING_WITH_TWO_INT_16S:
        case sidata_FLAVOUR_COMMAND_LINE:
            break;
    }
    sysErr_FatalStop(sidata_Flavour(values));
}

void keepRemainder(const TestCommandResult& result) {
    auto* remainder = osHeap_New<Remainder>();
    *remainder = {nullptr, result.continuation, result.commandId};
    Remainder** last = &self.remainders;
    while (*last) last = &(*last)->next;
    *last = remainder;
}

void goOn() {
    Remainder* remainder = self.remainders;
    if (!remainder) return;
    self.remainders = remainder->next;
    const TestReplyContinuation& continuation = remainder->continuation;
    osMsg_Call<cctm_RunContinuation>(static_cast<TaskId>(continuation.task), continuation,
                                     remainder->commandId);
    osHeap_Free(remainder);
}

uintptr_t checkRoom(uintptr_t);

void postCheckRoom(uintptr_t) {
    osMsg_Call<osTask_PostWhenIdle>(TASK_ID_PERS, checkRoom, uintptr_t{0});
}

// Answers come as fast as they leave. Without a console they end unseen.
uintptr_t checkRoom(uintptr_t) {
    if (isOpen() && dev_TxFree(self.device) < REPLY_ROOM) {
        self.isSuspended = true;
        dev_SetTxCallback(self.device, REPLY_ROOM, postCheckRoom);
        return 0;
    }
    goOn();
    if (std::exchange(self.isSuspended, false) && isOpen()) awaitInput();
    return 0;
}

void print(const TestCommandResult& result) {
    Output output;
    if (result.status != TEST_STATUS_OK) {
        uint32_t status = result.status;
        if (status == TEST_STATUS_NOT_SET || status > TEST_STATUS_C06) {
            sysErr_Record(REPLY_WITHOUT_STATUS, result.commandId, status);
            status = TEST_STATUS_C06;
        }
        putStatus(output, status);
    } else {
        cmdText_FormatReplyValues(output, result.values);
        if (result.continuation.function) {
            keepRemainder(result);
        } else if (result.final) {
            endAnswer(output);
        } else if (output.length > 0 && !output.endsLine()) {
            output.put(END);
        }
    }
    cmdText_WriteConsole(output);
    checkRoom(0);
}

// --- Opening and closing, asked for by the network task

void cmdText_AttachConsole(DeviceObject* device) {
    self.device = device;
    self.channel = periph_ChannelOfDevice(device);
    self.length = 0;
    self.isSuspended = false;
    self.hook = nullptr;
    answer(TEST_STATUS_OK);
    setBootLoaderPort();
    awaitInput();
}

void cmdText_DetachConsole(DeviceObject* device) {
    if (device != self.device) return;
    self.device = nullptr;
    checkRoom(0);
}

}  // namespace

const SerialOwnerOps cmdText_ops = {
    .open =
        [](DeviceObject* device, SerialOwner) {
            osMsg_Call<cmdText_AttachConsole>(TASK_ID_PERS, device);
            return 0;
        },
    .close = [](DeviceObject* device) { osMsg_Call<cmdText_DetachConsole>(TASK_ID_PERS, device); },
};

CommandLineKind cmdText_ParseCommandLine(const char* line, TestCommandBlock* block) {
    const char* parameters;
    const TestCommand* command = findCommand(line, &parameters);
    if (!command) return LINE_UNKNOWN;
    block->commandId = command->id;
    return cmdText_ParseParameters(command->grammar, parameters, &block->parameters)
               ? LINE_IS_COMMAND
               : LINE_WITH_WRONG_PARAMETERS;
}

void cmdText_OnTestCommandReply(const TestCommandReply& reply) {
    if (!self.hook || !self.hook(reply)) print(reply.result);
}

void cmdText_SetReplyHook(bool (*hook)(const TestCommandReply& reply)) { self.hook = hook; }

DeviceObject* cmdText_GetConsoleDevice() { return isOpen() ? self.device : nullptr; }
