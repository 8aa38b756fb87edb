#include "pers/core/testEntry.h"

#include <algorithm>

#include "platform/BaseLibrary/numbers.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constinit struct { bool (*filter)(uint32_t commandId); } self{};

constexpr uint32_t RELAYED_TEXT = 0x10A;      // the command's id in the replies
constexpr uint8_t ONLY_FOR_APPLICATIONS = 6;  // texts of this unit

void sysman_PrintConsoleText(CollectedDigits digits) {
    constexpr char characters[] = "0123456789ABCDEF-";
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_NOT_IMPLEMENTED);
    sidata_SetText(reply->result.values, "");
    for (uint32_t i = 0; i < std::min<size_t>(digits.count, sizeof digits.digits); i++) {
        const uint8_t digit = digits.digits[i];
        sidata_AppendChar(reply->result.values,
                          digit < sizeof characters - 1 ? characters[digit] : '?');
    }
    cmdText_SendReplyToConsole(reply);
}

template <class Get>
void listValues(SidataContainer& text, const char* format, size_t count, Get get) {
    char number[20];
    for (size_t i = 0; i < count; i++) {
        baseLib_Snprintf(number, sizeof number, format, get(i));
        sidata_AppendText(text, number);
    }
}

}  // namespace

void sysman_ExecuteTestCommand(const TestCommandBlock& block) {
    if (self.filter && !self.filter(block.commandId)) {
        TestCommandReply* reply = sidata_ReplyNew(block.commandId);
        reply->result.status = TEST_STATUS_REFUSED;
        return cmdText_SendReplyToConsole(reply);
    }
    const TestCommand* command = cmdText_FindCommand(block.commandId);
    const bool isOfCp = command && command->task == TASK_ID_CP;
    isOfCp ? cctm_ForwardToCpTask(block) : cctm_ExecuteCommand(block);
}

void sysman_SetTestCommandFilter(bool (*filter)(uint32_t commandId)) {
    if (self.filter && filter && self.filter != filter) sysErr_Record(418);
    self.filter = filter;
}

void sysman_ListParameters(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& parameters = command.parameters;
    SidataContainer& text = result.values;
    result.status = TEST_STATUS_OK;
    sidata_SetText(text, "Command Not Implemented; Parameters: ");
    switch (sidata_Flavour(parameters)) {
        case sidata_FLAVOUR_NONE:
            return sidata_AppendText(text, "<none>");
        case sidata_FLAVOUR_INT_32S:
            return listValues(text, "%d ", sidata_SignedCount(parameters),
                              [&](size_t i) { return sidata_GetSigned(parameters, i); });
        case sidata_FLAVOUR_INT_32U:
            return listValues(text, "%u ", sidata_UnsignedCount(parameters),
                              [&](size_t i) { return sidata_GetUnsigned(parameters, i); });
        case sidata_FLAVOUR_INT_8U:
            return listValues(text, "%02x ", sidata_ByteCount(parameters),
                              [&](size_t i) { return sidata_GetByte(parameters, i); });
        case sidata_FLAVOUR_STRING:
            return sidata_AppendText(text, sidata_GetText(parameters));
        case sidata_FLAVOUR_INT_16S_WITH_PREFIX:
            return sidata_AppendText(text, "sidata_FLAVOUR_INT_16S_WITH_PREFIX");
        case sidata_FLAVOUR_STRING_WITH_TWO_INT_16S:
            return sidata_AppendText(text, "sidata_FLAVOUR_STRING_WITH_TWO_INT_16S");
        case sidata_FLAVOUR_COMMAND_LINE:
            return sidata_AppendText(text, "sidata_FLAVOUR_COMMAND_LINE");
        case sidata_FLAVOUR_NOT_SET:
            break;
    }
    sysErr_FatalStop(sidata_Flavour(parameters));
}

void pers_PostConsoleText(const CollectedDigits& digits) {
    osMsg_Call<sysman_PrintConsoleText>(TASK_ID_PERS, digits);
}

void cctm_RelayConsoleText(const ConsoleTextPart& part) {
    if (part.senderUnit == ONLY_FOR_APPLICATIONS) return;
    TestCommandReply* reply = sidata_ReplyNew(RELAYED_TEXT);
    sidata_SetTextPart(reply->result.values, part.text, nullptr);
    if (!part.isFinal) {  // the next part follows on the same line
        sidata_SetContinuation(
            reply->result, [](TestCommandResult& next, uintptr_t) { next.final = false; }, 0);
    }
    cmdText_SendReplyToConsole(reply);
}
