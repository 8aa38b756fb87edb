#include "service/handlers/cmdLines.h"

#include <cstdio>

#include "hal/board/ioLine.h"
#include "service/testmode/commandTable.h"

namespace {

// What the answer says for each IoLineResult; null: the command is refused.
using Texts = const char* const[IO_LINE_NO_CALLBACK + 1];

constexpr const char* ALREADY = "Digital I/O ALREADY assigned";
constexpr const char* UNKNOWN = "Digital I/O Line ID is UNKNOWN";
constexpr const char* NO_INPUT = "Digital I/O Line ID does NOT have a PHYSICAL INPUT line mapped";
constexpr const char* NO_OUTPUT = "Digital I/O Line ID does NOT have a PHYSICAL OUTPUT line mapped";

constexpr Texts outputTexts = {
    "Digital I/O successfully assigned as OUTPUT",
    nullptr,
    nullptr,
    ALREADY,
    "Digital I/O CANNOT be assigned as OUTPUT as it is a FIXED INPUT",
    nullptr,
    UNKNOWN,
    nullptr,
    NO_OUTPUT,
};
constexpr Texts inputTexts = {
    "Digital I/O successfully assigned as INPUT",
    nullptr,
    nullptr,
    ALREADY,
    nullptr,
    "Digital I/O CANNOT be assigned as INPUT as it is a FIXED OUTPUT",
    UNKNOWN,
    NO_INPUT,
    NO_OUTPUT,
};
constexpr Texts closeTexts = {
    "Digital I/O successfully UNASSIGNED", nullptr,  nullptr,   nullptr, nullptr, nullptr,
    "Digital I/O line ID UNKNOWN",         NO_INPUT, NO_OUTPUT,
};
constexpr Texts startTexts = {
    nullptr,
    "Unsuccessful - digital I/O NOT an INPUT",
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    "Unsuccessful - digital I/O line ID UNKNOWN",
    NO_INPUT,
    nullptr,
    "Unsuccessful - callback NULL",
};

void answer(const TestCommandBlock& command, TestCommandResult& result, const char* text) {
    result.status = text ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
    if (text) sidata_ReplyTextInterim(command.commandId, text);
}

template <class... Values>
void answerWith(const TestCommandBlock& command, TestCommandResult& result, const char* format,
                Values... values) {
    char text[50];
    snprintf(text, sizeof text, format, values...);
    answer(command, result, text);
}

uint32_t parameter(const TestCommandBlock& command, size_t index) {
    return static_cast<uint32_t>(sidata_GetSigned(command.parameters, index));
}

void report(uint32_t line, bool active) {
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_DIGITAL_IO_INFORM);
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(reply->result.values, static_cast<int32_t>(line));
    sidata_AppendSigned(reply->result.values, active);
    cmdText_SendReplyToConsole(reply);
}

void digitalIo_OnInputChange(uint32_t line, bool active) {
    osMsg_Call<report>(TASK_ID_CP, line, active);
}

}  // namespace

void cmdLines_Assign(const TestCommandBlock& command, TestCommandResult& result) {
    const uint32_t line = parameter(command, 0);
    const bool isInput = parameter(command, 1) == 1;
    const uint32_t activeLevel = parameter(command, 2);
    answer(command, result,
           isInput ? inputTexts[ioLine_OpenInput(line, activeLevel, parameter(command, 3),
                                                 IO_LINE_REPORT_LATE)]
                   : outputTexts[ioLine_OpenOutput(line, activeLevel)]);
}

void cmdLines_Unassign(const TestCommandBlock& command, TestCommandResult& result) {
    answer(command, result, closeTexts[ioLine_Close(parameter(command, 0))]);
}

void cmdLines_Inform(const TestCommandBlock& command, TestCommandResult& result) {
    const uint32_t line = parameter(command, 0);
    if (parameter(command, 1) == 1) {
        const IoLineResult started = ioLine_SetCallback(line, digitalIo_OnInputChange);
        if (started != IO_LINE_OK) return answer(command, result, startTexts[started]);
        answerWith(command, result, "Inform on digital input[%u] change STARTED", line);
    } else if (ioLine_MaskIrq(line) == IO_LINE_OK) {
        answerWith(command, result, "Inform on digital input[%u] change STOPPED", line);
    } else {
        answer(command, result, "Error stopping inform on digital input");
        result.status = TEST_STATUS_REFUSED;
    }
}

void cmdLines_Access(const TestCommandBlock& command, TestCommandResult& result) {
    const uint32_t line = parameter(command, 0);
    if (parameter(command, 1) == 0) {
        return answerWith(command, result, "Input %u = %s", line,
                          ioLine_IsActive(line) ? "HIGH" : "LOW");
    }
    const bool active = parameter(command, 2) == 1;
    const IoLineResult driven = ioLine_Drive(line, active);
    if (driven == IO_LINE_OK) {
        answerWith(command, result, "Output %u %s", line, active ? "SET" : "CLEARED");
    } else if (driven == IO_LINE_NOT_OUTPUT) {
        answerWith(command, result, "Digital I/O %u NOT assigned as an OUTPUT", line);
    } else {
        answerWith(command, result, "Invalid line ID %u", line);
    }
}
