#include "service/handlers/cmdModem.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "cp/channel/channelParams.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/modemClient.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/dsp/modem.h"
#include "hal/serial/device.h"
#include "pers/core/testEntry.h"
#include "platform/BaseLibrary/boundedList.h"
#include "rf/transmitter/txSupervision.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constexpr int NO_SYNC_WORD = 1917;
constexpr int NO_CONSOLE = 1918;

enum ModemTest : uint16_t {
    SENDS_FRAME,  // preamble and sync word once, then the words over and over
    SENDS_WORDS,
    SENDS_PATTERN_A,  // preamble and sync word, which the DSP repeats in one of two ways
    SENDS_PATTERN_B,
    PRINTS_BINARY,
    PRINTS_TEXT,
    PRINTS_HEX,
};

constinit struct {
    ModemTest test;

    BoundedList<uint16_t, 2 + SIDATA_MOST_INTS> words;
    size_t repeatsFrom;
    size_t next;

    uint16_t heard;
    MptWordBuffer buffer;
    bool hasPrinted;

    bool logHasRoutes;  // the DSP's path mode was changed for the log
} self{};

// --- The test set

bool modemTest_SyncWord() {
    if (modem_LineState() == 0) convData_PrepareModem();
    return modem_LineState() != 0;
}

bool modemTest_Filter(uint32_t commandId) { return commandId == SICCTM_CMD_ID_MPT_MODEM_TEST; }

void postFilter(bool (*filter)(uint32_t commandId)) {
    osMsg_Call<sysman_SetTestCommandFilter>(TASK_ID_PERS, filter);
}

void modemTest_NextWords(uint16_t (&words)[MODEM_WORDS_AT_ONCE]) {
    for (uint16_t& word : words) {
        word = self.words[self.next++];
        if (self.next == self.words.size()) self.next = self.repeatsFrom;
    }
}

void modemTest_SupplyWords() {
    uint16_t words[MODEM_WORDS_AT_ONCE];
    modemTest_NextWords(words);
    modem_SendWords(std::size(words), words);
}

void modemTest_PrintWord(const MptWordBuffer& buffer) {
    const bool isFirst = !std::exchange(self.hasPrinted, true);
    DeviceObject* console = cmdText_GetConsoleDevice();
    if (!console) {
        if (isFirst) sysErr_Record(NO_CONSOLE);
        return;
    }
    char text[16] = "\n\r";
    int length = isFirst && self.test != PRINTS_BINARY ? 2 : 0;
    const auto put = [&](const char* format, unsigned value) {
        length += snprintf(text + length, sizeof text - length, format, value);
    };
    const unsigned word = buffer.words[0];
    if (self.test == PRINTS_HEX) {
        put("%04x ", word);
    } else {
        for (const unsigned byte : {word >> 8, word & 0xFF}) {
            const bool isPlain = byte <= '\r' || (byte >= ' ' && byte <= '~');
            put(isPlain || self.test == PRINTS_BINARY ? "%c" : "<%02x>", byte);
        }
    }
    dev_Write(console, text, static_cast<uint32_t>(length));
}

void stopModem() {
    modem_EndTransmit();
    modem_StopReceive();
}

void takeModem(const MptClientCallbacks& callbacks) {
    stopModem();
    mpt_ReleaseCallbackSet(mpt_GetCallbackOwner());
    if (!mpt_RegisterCallbackSet(MPT_CLIENT_TEST, callbacks)) sysErr_FatalStop();
    cp_SetLinkCapabilities();
}

void startSending(uint16_t how, std::span<const uint16_t> first) {
    constexpr uint16_t WORD_BITS = 16;
    modem_SetTxFormat(convData_Format(), WORD_BITS);
    dspCap_ActivateTransmit();
    modem_SetTxList(how, static_cast<uint32_t>(first.size()), first.data());
    modem_StartTransmit();
}

void sendWords(const SidataContainer& parameters) {
    constexpr uint16_t AS_SUPPLIED = 2;
    takeModem({.sendNext = modemTest_SupplyWords});
    self.words = {};
    if (self.test == SENDS_FRAME) self.words = {{MODEM_PREAMBLE, modem_LineState()}, 2};
    self.repeatsFrom = self.words.size();
    self.next = 0;
    for (size_t i = 0; i < sidata_Int16Count(parameters); i++) {
        self.words.add(sidata_GetInt16(parameters, i));
    }
    uint16_t first[MODEM_WORDS_AT_ONCE];
    modemTest_NextWords(first);
    startSending(AS_SUPPLIED, first);
}

void sendPattern() {
    constexpr uint16_t REPEATED_A = 3, REPEATED_B = 4;
    takeModem({});
    const uint16_t pattern[] = {MODEM_PREAMBLE, modem_LineState()};
    startSending(self.test == SENDS_PATTERN_A ? REPEATED_A : REPEATED_B, pattern);
}

// Each carrier begins a new search for the sync word.
void listen() {
    self.buffer = {.capacity = 1, .words = &self.heard};
    self.hasPrinted = false;
    takeModem({.received = modemTest_PrintWord,
               .buffer = &self.buffer,
               .startListening = modem_StartReceive,
               .stopListening = modem_StopReceive});
    modem_SetRxFormat(convData_Format(), modem_LineState(), 0);
    dspCap_ActivateReceive();
    modem_StartReceive();
}

TestStatus startTest(const SidataContainer& parameters) {
    const auto test = static_cast<ModemTest>(sidata_Int16Prefix(parameters));
    const bool hasWords = test <= SENDS_WORDS;
    const bool sends = test <= SENDS_PATTERN_B;
    if (hasWords && sidata_Int16Count(parameters) == 0) return TEST_STATUS_BAD_PARAMETER;
    if (sends != cp_ChannelTxFlag()) return TEST_STATUS_REFUSED;
    if (test != SENDS_WORDS && !modemTest_SyncWord()) {
        return sends && !hasWords ? TEST_STATUS_REFUSED : TEST_STATUS_BAD_PARAMETER;
    }
    self.test = test;
    if (hasWords) {
        sendWords(parameters);
    } else if (sends) {
        sendPattern();
    } else {
        listen();
    }
    postFilter(modemTest_Filter);
    return TEST_STATUS_OK;
}

void endTest() {
    postFilter(nullptr);
    if (mpt_GetCallbackOwner() != MPT_CLIENT_TEST) return;
    stopModem();
    mpt_ReleaseCallbackSet(MPT_CLIENT_TEST);
    convData_OnReset();
}

// --- Logs

struct LogRecord {
    Be16 unused;
    uint8_t tagHigh;
    uint8_t tag;
    Be16 words[6];
};
struct LogFrame {
    uint8_t marker[2] = {0xEE, 0xEE};
    Be16 words[6];
    uint8_t tag;
};
static_assert(sizeof(LogRecord) == 16 && sizeof(LogFrame) == 15);

void modemLog_WriteFrame(const LogRecord& record) {
    LogFrame frame{.tag = record.tag};
    std::ranges::copy(record.words, frame.words);
    if (DeviceObject* console = cmdText_GetConsoleDevice())
        dev_Write(console, &frame, sizeof frame);
}

constexpr DspEventRow events[] = {dsp_EventFor<73, TASK_ID_CP, modemLog_WriteFrame>};

void stopLog() {
    ctxParam_DirectConfigOff();
    cp_SetTransmitSettingAsync(nullptr);
    dsp_Cmd107(0);
    if (!std::exchange(self.logHasRoutes, false) || ctxParam_ContextKind() == CONTEXT_DMR) return;
    audioRoute_SetPathMode(0);
    audioRoute_RefreshReceive();
    audioRoute_RefreshTransmit();
}

void modemLog_Stop() { osMsg_Call<stopLog>(TASK_ID_CP); }

struct Choice {
    void (*take)();
    const char* text;
};
constexpr Choice timings[] = {
    {ctxParam_DirectConfigOff, "Selected MPU"},
    {ctxParam_DirectConfigOn, "Selected DMR L1 Timer"},
};
constexpr Choice logFlags[] = {
    {mpt_RxWordTraceOff, "Disabled Rx Modem Data Logging"},
    {mpt_RxWordTraceOn, "Enabled Rx Modem Data Logging"},
    {mpt_RxByteTraceOff, "Disabled DSP Data Logging"},
    {mpt_RxByteTraceOn, "Enabled DSP Data Logging"},
};

void choose(std::span<const Choice> choices, const TestCommandBlock& command,
            TestCommandResult& result) {
    const auto index = static_cast<size_t>(cctm_Value(command));
    if (index >= choices.size()) {
        sidata_SetText(result.values, "Unsupported Input");
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    choices[index].take();
    cctm_AnswerText(result, choices[index].text);
}

}  // namespace

void cmdModem_EnterTestMode() {
    dsp_AddEvents(events);
    if (!modemTest_SyncWord()) sysErr_Record(NO_SYNC_WORD);
}

void cmdModem_TestSet(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) return endTest();
    result.status = startTest(command.parameters);
}

void cmdModem_ReceiveLog(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t OFF = 0, FIRST_KIND = 5;
    const int32_t kind = cctm_Value(command);
    result.status = TEST_STATUS_OK;
    if (kind == OFF) {
        dsp_Cmd81(0);
        ctxParam_DirectConfigOff();
        mpt_RxWordTraceOff();
    } else if (kind >= FIRST_KIND) {
        mpt_RxWordTraceOn();
        ctxParam_DirectConfigOn();
        dsp_Cmd81(static_cast<uint16_t>(kind - FIRST_KIND + 1));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}

void cmdModem_DataLog(const TestCommandBlock& command, TestCommandResult& result) {
    mpt_RxByteTraceOn();
    dsp_Cmd82(static_cast<uint16_t>(cctm_Value(command)));
    result.status = TEST_STATUS_OK;
}

void cmdModem_Log(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t LAST_KIND = 22;
    constexpr uint16_t OWN_KIND = 17;  // has a command of its own, which only switches it
    const bool isOwnKind = command.commandId == SICCTM_CMD_ID_MODEM_LOGGING_17;
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (!sidata_SignedInRange(command.parameters, 0, 0, isOwnKind ? 1 : LAST_KIND)) return;
    result.status = TEST_STATUS_OK;
    if (cctm_Value(command) == 0) {
        if (isOwnKind) dsp_Cmd141(0);
        return stopLog();
    }
    if (txSup_IsBlocked()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    mpt_RxByteTraceOn();
    ctxParam_DirectConfigOn();
    cp_SetTransmitSettingAsync(modemLog_Stop);
    if (isOwnKind) {
        dsp_Cmd107(OWN_KIND);
        return dsp_Cmd141(1);
    }
    dsp_Cmd35Value0();
    self.logHasRoutes = true;
    audioRoute_SetPathMode(1);
    audioRoute_SelectReceive();
    dsp_Cmd107(static_cast<uint16_t>(cctm_Value(command)));
}

void cmdModem_Timing(const TestCommandBlock& command, TestCommandResult& result) {
    choose(timings, command, result);
}

void cmdModem_LogFlags(const TestCommandBlock& command, TestCommandResult& result) {
    choose(logFlags, command, result);
}
