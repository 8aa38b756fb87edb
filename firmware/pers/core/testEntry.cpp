#include "pers/core/testEntry.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <utility>

#include "cp/task/cpEvents.h"
#include "pers/channel/activityRequests.h"
#include "pers/core/everyMode.h"
#include "platform/BaseLibrary/numbers.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constinit struct {
    bool (*filter)(uint32_t commandId);
    uint32_t awaiting;  // the command that waits for what the radio does; 0: none
    SignallingEvent lastCall;
} self{};

constexpr uint32_t RELAYED_TEXT = 0x10A;      // the command's id in the replies
constexpr uint8_t ONLY_FOR_APPLICATIONS = 6;  // texts of this unit

void putDigits(SidataContainer& text, std::span<const uint8_t> digits, size_t count) {
    constexpr char characters[] = "0123456789ABCDEF-";
    for (const uint8_t digit : digits.first(std::min(count, digits.size()))) {
        sidata_AppendChar(text, digit < sizeof characters - 1 ? characters[digit] : '?');
    }
}

void sysman_PrintConsoleText(CollectedDigits digits) {
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_NOT_IMPLEMENTED);
    sidata_SetText(reply->result.values, "");
    putDigits(reply->result.values, digits.digits, digits.count);
    cmdText_SendReplyToConsole(reply);
}

template <class... Values>
void relayLine(const char* format, Values... values) {
    char line[128];
    snprintf(line, sizeof line, format, values...);
    sidata_ReplyTextInterim(RELAYED_TEXT, line);
}

template <class Get>
void listValues(SidataContainer& text, const char* format, size_t count, Get get) {
    char number[20];
    for (size_t i = 0; i < count; i++) {
        baseLib_Snprintf(number, sizeof number, format, get(i));
        sidata_AppendText(text, number);
    }
}

// --- Test commands that wait for the radio

enum WaitingCommand : uint32_t {
    TEST_TRANSMIT_END = SICCTM_CMD_ID_CP_REQUEST_1805,
    TEST_TRANSMIT = SICCTM_CMD_ID_TEST_TRANSMIT,
    TEST_TONE_BURST = SICCTM_CMD_ID_SIBT_TEST_TRANSMIT,
    TEST_CHANNEL = SICCTM_CMD_ID_SELECT_CHANNEL,
    TEST_MODEM = SICCTM_CMD_ID_RESERVED_714,
};

struct TestCompletion {
    WaitingCommand command;
    uint16_t event;
    TestStatus status;
};
constexpr TestCompletion testCompletions[] = {
    {TEST_TRANSMIT_END, CP_TX_OFF, TEST_STATUS_OK},
    {TEST_TRANSMIT, TxOn::ID, TEST_STATUS_OK},
    {TEST_TRANSMIT, TxRefused::ID, TEST_STATUS_REFUSED},
    {TEST_TRANSMIT, CP_TX_OFF, TEST_STATUS_REFUSED},  // the carrier never stood
    {TEST_TONE_BURST, CP_TX_OFF, TEST_STATUS_OK},
    {TEST_TONE_BURST, TxRefused::ID, TEST_STATUS_REFUSED},
    {TEST_CHANNEL, CP_CHANNEL_ENTERED, TEST_STATUS_OK},
    {TEST_CHANNEL, ChannelRefused::ID, TEST_STATUS_REFUSED},
    {TEST_MODEM, CP_TX_OFF, TEST_STATUS_OK},
    {TEST_MODEM, TxOn::ID, TEST_STATUS_OK},
    {TEST_MODEM, TxRefused::ID, TEST_STATUS_REFUSED},
};

void completeTestCommand(uint16_t event) {
    if (self.awaiting == TEST_TRANSMIT) pers_CancelPendingSelection(nullptr);
    for (const TestCompletion& row : testCompletions) {
        if (row.command != self.awaiting || row.event != event) continue;
        TestCommandReply* reply = sidata_ReplyNew(self.awaiting);
        reply->result.status = row.status;
        cmdText_SendReplyToConsole(reply);
        self.awaiting = 0;
        return;
    }
}

constexpr MsgRow restrictedMessages[] = {
    // what the console shows of the radio
    on<SignallingReceived::ID, cctm_StoreRestrictedIdentity>,
    on<HeadErrorDump::ID, cctm_ReportControlHeadError>,
    on<HeadTestValue::ID, cctm_ReportRestrictedEvent>,
    on<ConsoleTextPart::ID, cctm_RelayConsoleText>,
};

}  // namespace

void sysman_ExecuteTestCommand(const TestCommandBlock& block) {
    if (self.filter && !self.filter(block.commandId)) {
        TestCommandReply* reply = sidata_ReplyNew(block.commandId);
        reply->result.status = TEST_STATUS_REFUSED;
        return cmdText_SendReplyToConsole(reply);
    }
    const TestCommand* command = cmdText_FindCommand(block.commandId);
    const bool isOfCp = command && command->task == TASK_ID_CP;
    if (isOfCp) return cctm_ForwardToCpTask(block);
    cctm_ExecuteCommand(block);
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
            return listValues(text, "%02u ", sidata_ByteCount(parameters),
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

void cctm_ReportControlHeadError(const HeadErrorDump& dump) {
    if (dump.error == 0) {
        sidata_ReplyTextInterim(RELAYED_TEXT, "CH: No System Errors Dumped");
    } else {
        sidata_ReplyTextInterim(RELAYED_TEXT, "CH: System Error Dump");
        relayLine("System Error:  0x%08X", dump.error);
        relayLine(" - in File:    %.*s", int{sizeof dump.file}, dump.file);
        relayLine(" - in Line:    %d", dump.line);
        relayLine(" - aux. Info:  0x%08X 0x%08X", dump.values[0], dump.values[1]);
        relayLine("ActiveTask Id: %d %.*s", dump.task, int{sizeof dump.taskName}, dump.taskName);
    }
    cctm_Finish(RELAYED_TEXT, TEST_STATUS_OK);
}

void cctm_ReportRestrictedEvent(const HeadTestValue& message) {
    constexpr uint32_t RELAYED_VALUE = 0x101;
    cctm_FinishWithValues(RELAYED_VALUE, {message.value});
}

void cctm_StoreRestrictedIdentity(const SignallingReceived& received) {
    self.lastCall = received.event;
}

// Kind of event, caller, status, kind of call, and whom it is for.
void cctm_ShowLastCall(const TestCommandBlock& command, TestCommandResult& result) {
    const SignallingEvent call = std::exchange(self.lastCall, {});
    SidataContainer text;
    const auto putField = [&text](std::span<const uint8_t> digits, size_t count) {
        sidata_AppendText(text, count == 0 ? " 0" : " ");
        putDigits(text, digits, count);
    };
    sidata_PrintfText(text, " %d", static_cast<int32_t>(call.eventKind));
    putField(call.callerDigits, call.callerLength);
    putField(call.slotDigits, call.slotFormat);
    sidata_AppendPrintf(text, " %d %d", static_cast<int32_t>(call.subClass),
                        static_cast<int32_t>(call.callClass));
    sidata_ReplyTextInterim(command.commandId, sidata_GetText(text));
    result.status = TEST_STATUS_OK;
}

void sysman_SetPendingTestCommand(uint32_t commandId) { self.awaiting = commandId; }

void sysman_OnRestrictedModeMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<restrictedMessages>(body)) sysman_OnCommonMessage(body);
    completeTestCommand(body.id);
}
