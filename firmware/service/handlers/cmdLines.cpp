#include "service/handlers/cmdLines.h"

#include <cstdio>

#include "cp/audio/alertTones.h"
#include "hal/board/adc.h"
#include "hal/board/gpio.h"
#include "hal/board/ioLine.h"
#include "hal/power/supply.h"
#include "hal/serial/serialChannels.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txSupervision.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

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

// --- Power and reset lines

struct ControlLine {
    int32_t number;
    void (*set)(bool on);
    bool (*isOn)();
};

template <RegisterField Line>
constexpr ControlLine forcedLine(int32_t number) {
    return {number, [](bool on) { rf_ForceLine(Line, on); },
            [] { return rf_LineIsForcedOn(Line); }};
}
template <ControlPortBit Bit>
constexpr ControlLine portLine(int32_t number) {
    return {number, [](bool on) { (on ? ctrlPort_SetBits : ctrlPort_ClearBits)(Bit); },
            [] { return ctrlPort_IsSet(Bit); }};
}
template <GpioPin Pin, bool OnLevel>
constexpr ControlLine pinLine(int32_t number) {
    return {number, [](bool on) { (on == OnLevel ? gpio_PortBitSet : gpio_PortBitClear)(Pin); },
            [] { return gpio_OutputLatchRead(Pin) == OnLevel; }};
}

constexpr int32_t DSP_RESET_LINE = 61;
constexpr ControlLine controlLines[] = {
    {1, [](bool on) { (on ? supply_RequestRf : supply_ReleaseRf)(); }, supply_IsOn},
    pinLine<GPIO_RF_SWITCH, true>(21),
    forcedLine<BB_RX_ENABLE_LINE>(41),
    forcedLine<BB_TX_ENABLE_LINE>(42),
    forcedLine<BB_TX_INHIBIT_LINE>(43),
    portLine<CONTROL_PORT_DSP_RUN>(DSP_RESET_LINE),
    {62, [](bool on) { rf_WriteBasebandRegMasked(BB_RX_CONVERTER_OFF, !on); },
     [] { return rf_ReadBasebandField(BB_RX_CONVERTER_OFF) == 0; }},
    pinLine<GPIO_VOICE_CODEC_OFF, false>(63),
    portLine<CONTROL_PORT_MMI_RUN>(81),
    portLine<CONTROL_PORT_BLUETOOTH_CLOCK>(82),
};

constexpr const char* controlHelp[] = {
    "374 [control_line] [state]",
    "Control Subsystem Power States",
    " ",
    "control_line (Schematic Name): ",
    "01   DIG_3V0_AN_EN",
    "21   DIG_SYN_EN / DIG_FCL_INH",
    "41   DIG_RX_EN",
    "42   DIG_TX_EN",
    "43   DIG_TX_INH",
    "61   DIG_DSP_RST",
    "62   DIG_CDC_RX_ADC_PWR_DWN",
    "63   DIG_CDC_VCE_PDN",
    "81   DIG_MMI_RESET",
    "82   BT_WIFI_CLK_EN",
    " ",
    "state:",
    "1    Subsystem on.",
    "0    Subsystem off.",
};

constexpr const char* lowSupplyHelp[] = {
    "SICCTM_CMD_ID_LOW_VOLTAGE_SHUTDOWN_OVERRIDE",
    "0 - Enable low voltage Shutdown",
    "1 - Override low voltage Shutdown",
    " ",
};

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

void cmdLines_Control(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_AnswerLines<controlHelp>(result);
    result.status = TEST_STATUS_BAD_PARAMETER;
    for (const ControlLine& line : controlLines) {
        if (line.number != cctm_Value(command, 0)) continue;
        if (cctm_Count(command) == 1) return cctm_AnswerValues(result, {line.isOn()});
        const bool on = cctm_Value(command, 1) != 0;
        // The DSP would lose its program, and the radio stop at its next question to it.
        const bool isFatal = line.number == DSP_RESET_LINE && !on;
        if (!isFatal) line.set(on);
        result.status = isFatal ? TEST_STATUS_REFUSED : TEST_STATUS_OK;
    }
}

void cmdLines_Alert(const TestCommandBlock& command, TestCommandResult& result) {
    const uint32_t tone = parameter(command, 0);
    if (tone == ALERT_TONE_LAST) {  // which keeps every later one from sounding
        alertQ_Play(tone, [](uint32_t, AlertKind, uint16_t) { alertQ_ClearLatch(); });
    } else if (tone != ALERT_TONE_NONE) {
        alertQ_Play(tone);
    }
    result.status = TEST_STATUS_OK;
}

void cmdLines_NetworkCall(const TestCommandBlock& command, TestCommandResult& result) {
    const bool isAsked = cctm_Value(command) == 1;
    if (isAsked) periph_SyncLowLatency();
    result.status = isAsked ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
}

void cmdLines_LowSupply(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_AnswerLines<lowSupplyHelp>(result);
    result.status = TEST_STATUS_OK;
    if (cctm_Value(command) == 1) return osMsg_Call<txSup_OverrideShutdown>(TASK_ID_IO_HI);
    osMsg_Call<txSup_EnableShutdown>(TASK_ID_IO_HI);
}

void cmdLines_AdcOffset(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_AnswerValues(result, {adc_Offset()});
    adc_SetOffset(static_cast<int16_t>(cctm_Value(command)));
    result.status = TEST_STATUS_OK;
}

void cmdLines_Unsupported(const TestCommandBlock&, TestCommandResult& result) {
    cctm_AnswerText(result, "Unsupported command for this platform.");
}

void cmdLines_Supply(const TestCommandBlock&, TestCommandResult& result) {
    constexpr uint32_t SAMPLES = 100;
    uint32_t sum = 0;
    for (uint32_t i = 0; i < SAMPLES; i++) sum += adc_ReadChannel(ADC_SUPPLY, ADC_COUNTS, true);
    const auto mean = static_cast<uint16_t>(sum / SAMPLES);
    cctm_AnswerValues(result, {static_cast<uint16_t>(adc_ToInputVoltage(ADC_SUPPLY, mean)),
                               adc_ToMillivolts(mean)});
}

void cmdLines_Knob(const TestCommandBlock& command, TestCommandResult& result) {
    uint8_t position = 0;
    sidata_ReplyValue(command.commandId, adc_ReadKnob(&position));
    sidata_ReplyValue(command.commandId, position);
    result.status = TEST_STATUS_OK;
}
