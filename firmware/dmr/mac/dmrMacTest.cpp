#include "dmr/mac/dmrMacTest.h"

#include <cstdio>

#include "cp/transmit/txSwitch.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacDsp.h"
#include "hal/serial/device.h"
#include "pers/talk/modemLog.h"

namespace {

constexpr uint32_t TRACE_COMMAND = 202, TEST_COMMAND = 244;

enum TestState : uint8_t { TEST_IDLE, TEST_OPEN, TEST_HAS_SENT };
enum TestEvent : uint8_t { TEST_START, TEST_STOP, TEST_START_TX, TEST_STOP_TX = 9 };

constinit struct {
    TestState test;
    DmrTraceLevel level;
    bool confirmedData[2];  // received, transmitted
    int32_t value;
} self{};

// --- The test. On a DMR channel it uses the modem as that has opened it.

void say(const char* text) { sidata_ReplyTextFinal(TEST_COMMAND, text); }

void openMac() {
    constexpr uint16_t TEST_MODE = 5;
    say("Opening MAC.");
    if (dmrMacCh_IsIdle()) {
        dmrMacDsp_SetConfig({.busyLevel = -1220});
        dmrMacDsp_Open(nullptr);
        dmrMacDsp_StartSlot(DMR_SLOT_1, false, TEST_MODE, DMR_ACQUIRE_COLOUR_TOO, 0);
    }
    if (!dmrMacDsp_IsOpen()) return say("MAC open failed.");
    say("MAC opened.");
    self.test = TEST_OPEN;
}

void closeMac() {
    say("Closing MAC.");
    if (dmrMacCh_IsIdle() && dmrMacDsp_IsOpen()) {
        dmrMacDsp_Close([](bool) { cp_RequestReceiveMode(); });  // the analog channel's receiver
    }
    say("MAC closed.");
    say("End of test.");
    self.test = TEST_IDLE;
}

void sendTestBurst() {
    constexpr uint8_t pattern[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
    say("Requesting TX PDU.");
    DmrBurst burst{.type = DMR_BURST_VOICE_HEADER};
    for (size_t i = 0; i < DMR_BURST_SIZE; i++) burst.content[i] = pattern[i % sizeof pattern];
    dmrMacDsp_SendBurst({.channelWord = DMR_SLOT_1, .serviceCode = 2, .unconfirmed = 1}, burst);
    self.test = TEST_HAS_SENT;
}

void macTest_Event(TestEvent event) {
    const bool maySend = self.test == TEST_OPEN && dmrMacDsp_IsOpen() && !dmrMacDsp_Transmits();
    if (event == TEST_START && self.test == TEST_IDLE) {
        openMac();
    } else if (event == TEST_STOP && self.test != TEST_IDLE) {
        closeMac();
    } else if (event == TEST_START_TX && maySend) {
        sendTestBurst();
    } else if (event == TEST_START_TX && self.test == TEST_IDLE) {
        char text[32];
        snprintf(text, sizeof text, "Unexpected event ID = %d.", event);
        say(text);
    } else {
        say("Action invalid at this point.");
    }
}

// --- The trace

struct BurstKind {
    DmrBurstType type;
    const char* name;
    uint8_t octets;
    ModemLogKind logged;
};
constexpr BurstKind burstKinds[] = {
    {DMR_BURST_PRIVACY_HEADER, "PI", 12, MODEM_LOG_VOICE_HEADER},
    {DMR_BURST_VOICE_HEADER, "LC", 12, MODEM_LOG_VOICE_HEADER},
    {DMR_BURST_TERMINATOR, "TC", 12, MODEM_LOG_TERMINATOR},
    {DMR_BURST_CSBK, "CK", 12, MODEM_LOG_CONTROL},
    {DMR_BURST_MBC_HEADER, "MH", 12, MODEM_LOG_CONTROL},
    {DMR_BURST_MBC_BLOCK, "MC", 12, MODEM_LOG_CONTROL},
    {DMR_BURST_DATA_HEADER, "DH", 12, MODEM_LOG_DATA_HEADER},
    {DMR_BURST_RATE_1_2, "D2", 12, MODEM_LOG_DATA},
    {DMR_BURST_RATE_3_4, "D3", 18, MODEM_LOG_DATA},
    {DMR_BURST_IDLE, "ID", 12, MODEM_LOG_IDLE},
    {DMR_BURST_RATE_1, "D1", 24, MODEM_LOG_DATA},
    {DMR_BURST_USBD, "US", 12, MODEM_LOG_OTHER},
    {DMR_BURST_EMBEDDED_LC, "ES", 9, MODEM_LOG_EMBEDDED},
    {DMR_BURST_SHORT_LC, "CS", 5, MODEM_LOG_SHORT_LC},
    {DMR_BURST_EMB, "EN", 2, MODEM_LOG_EMBEDDED},
    {DMR_BURST_REVERSE_CHANNEL, "RC", 2, MODEM_LOG_OTHER},
    {DMR_BURST_VOICE, "TV", 9, MODEM_LOG_OTHER},
};
static_assert(table_IsIndexedBy(&BurstKind::type, burstKinds));
constexpr BurstKind unknownKind{DMR_BURST_NONE, "FF", 0, MODEM_LOG_OTHER};

void print(bool transmitted, const BurstKind& kind, const DmrBurst& burst) {
    char line[sizeof "<LC: " + 3 * DMR_BURST_SIZE];
    size_t length = snprintf(line, sizeof line, "%c%s: ", transmitted ? '>' : '<', kind.name);
    for (size_t i = 0; i < kind.octets; i++) {
        length += snprintf(line + length, sizeof line - length, "%02X ", burst.content[i]);
    }
    dmrTrace_Text(line);
}

// Whether the blocks behind a header are confirmed ones.
void noteHeader(const DmrBurst& burst, bool* confirmed) {
    const DmrDataHeader header = dmrPkt_ReadHeader(burst);
    if (header.format == DPF_DEFINED) {
        *confirmed = header.response;
    } else if (header.format <= DPF_CONFIRMED || header.format == DPF_RAW) {
        *confirmed = header.format == DPF_CONFIRMED;
    }
}

// --- Commands

size_t valuesOf(const TestCommandBlock& command) {
    const bool hasValues = sidata_HasFlavour(command.parameters, sidata_FLAVOUR_INT_32S);
    return hasValues ? sidata_SignedCount(command.parameters) : 0;
}

void answer(TestCommandResult& result, int32_t value) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(result.values, value);
}

}  // namespace

void macTest_Command(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr struct {
        const char* text;
        TestEvent event;
    } steps[] = {
        {"Starting MAC test...", TEST_START},
        {"Stopping MAC test...", TEST_STOP},
        {"Switching to TX...", TEST_START_TX},
        {"Switching to RX...", TEST_STOP_TX},
    };
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (valuesOf(command) != 1) return;
    const auto chosen = static_cast<size_t>(sidata_GetSigned(command.parameters, 0));
    if (chosen >= std::size(steps)) return;
    result.status = TEST_STATUS_OK;
    say(steps[chosen].text);
    macTest_Event(steps[chosen].event);
}

void dmrTrace_LevelCommand(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (valuesOf(command) == 0) {
        answer(result, self.level);
    } else if (sidata_SignedInRange(command.parameters, 0, DMR_TRACE_OFF, DMR_TRACE_FAST)) {
        dmrTrace_SetLevel(static_cast<DmrTraceLevel>(sidata_GetSigned(command.parameters, 0)));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}

void dmrTest_ValueCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const size_t values = valuesOf(command);
    result.status = values <= 1 ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
    if (values == 0) answer(result, dmrTest_Value());
    if (values == 1) dmrTest_SetValue(sidata_GetSigned(command.parameters, 0));
}

void dmrTest_PlaceholderCommand(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_C01;
}

void dmrTrace_SetLevel(DmrTraceLevel level) {
    self.level = level;
    DeviceObject* console = cmdText_GetConsoleDevice();
    if (level != DMR_TRACE_FAST || !console) return;
    UartConfig config;
    dev_GetConfig(console, &config);
    config.speed = SERIAL_SPEED_115200;
    dev_SetConfig(console, config);
}
DmrTraceLevel dmrTrace_Level() { return self.level; }

void dmrTrace_Text(const char* text) {
    if (self.level != DMR_TRACE_OFF) sidata_ReplyTextFinal(TRACE_COMMAND, text);
}

void dmrTrace_Burst(bool transmitted, const DmrBurst& burst) {
    const BurstKind& kind =
        burst.type < std::size(burstKinds) ? burstKinds[burst.type] : unknownKind;
    if (self.level != DMR_TRACE_OFF) print(transmitted, kind, burst);
    bool& confirmed = self.confirmedData[transmitted];
    if (burst.type == DMR_BURST_DATA_HEADER) noteHeader(burst, &confirmed);
    const bool isConfirmed = kind.logged == MODEM_LOG_DATA && confirmed;
    pers_MonitorReport(isConfirmed ? MODEM_LOG_CONFIRMED_DATA : kind.logged,
                       transmitted ? MODEM_LOG_SENT : MODEM_LOG_RECEIVED,
                       {burst.content, kind.octets});
}

void dmrTest_SetValue(int32_t value) { self.value = value; }
int32_t dmrTest_Value() { return self.value; }
