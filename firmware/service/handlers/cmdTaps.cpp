#include "service/handlers/cmdTaps.h"

#include <cstdlib>
#include <optional>

#include "cp/speaker/outputProfile.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/keywords.h"
#include "service/testmode/testCommands.h"

namespace {

// Stream E takes both channels; F is the tone of selector C.
enum Stream : int32_t {
    STREAM_A,
    STREAM_B,
    STREAM_C,
    STREAM_D,
    STREAM_E,
    STREAM_F,
    STREAM_G,
    STREAM_H
};
constexpr uint16_t streamValues[] = {0, 1, 3, 2, 4, 5, 6, 7};  // as the DSP knows them

struct TapChannel {
    uint32_t tap;
    Stream stream;
};
constexpr TapChannel IDLE_A{DSP_TAP_NONE, STREAM_A}, IDLE_B{DSP_TAP_NONE, STREAM_D};

constinit struct {
    TapChannel a = IDLE_A;
    TapChannel b = IDLE_B;
} self{};

// --- Two channels

void tap_Apply() {
    radioSvc_PostMaskBit(OUTPUT_2_FORCED_ON, false);
    dsp_Cmd31();
    radioSvc_PostMaskBit(OUTPUT_1_FORCED_ON, false);
    dsp_Cmd30();

    const bool isBoth = self.b.stream == STREAM_E;
    const TapChannel a = isBoth ? TapChannel{self.b.tap, STREAM_A} : self.a;
    const TapChannel b = isBoth ? TapChannel{self.b.tap, STREAM_C} : self.b;
    if (b.tap != DSP_TAP_NONE) dsp_SetSelectorB(b.tap, streamValues[b.stream]);
    if (a.tap != DSP_TAP_NONE) {
        dsp_SetSelectorA(a.tap, streamValues[a.stream]);
        radioSvc_PostMaskBit(OUTPUT_1_FORCED_ON, true);
    }
    if (b.tap != DSP_TAP_NONE) radioSvc_PostMaskBit(OUTPUT_2_FORCED_ON, true);
}

bool isAllowed(bool isA, Stream stream) {
    if (stream == STREAM_E) return true;
    if (isA) return stream == STREAM_A || stream == STREAM_B || stream == STREAM_H;
    return stream == STREAM_C || stream == STREAM_D;
}

// --- Measured streams

enum Subcommand : int { PAUSE, RESUME, CLEAR, ASSIGN, REPORT, REPORT_ALL };
constexpr const char* subcommands[] = {"pause",  "resume",     "clear", "assign",
                                       "report", "report-all", nullptr};
constexpr size_t argumentCounts[] = {1, 1, 1, 3, 2, 1};

constexpr const char* HELP =
    "Available instrumentation commands:\rpause\rresume\rclear\rassign <streamNum> <tap>\r"
    "   <streamNum>: int\r   <tap>: eg R1, T3, DR3, ALC, CODEC1, CODEC2, BT_MIC, DISABLED\r"
    "report <streamNum>\r   <streamNum>: int\rreport-all";

constexpr Keyword onlyMeasured[] = {
    {"CODEC1", -2}, {"CODEC2", -3}, {"BT_MIC", -4}, {"ALC", -5}, {"DISABLED", DSP_TAP_NONE},
};

std::optional<int32_t> findTap(std::string_view name) {
    for (const auto list : {cmdText_Keywords("TAP"), std::span<const Keyword>(onlyMeasured)}) {
        for (const Keyword& tap : list) {
            if (tap.text == name) return tap.value;
        }
    }
    return {};
}

struct Range {
    int16_t minimum;
    int16_t maximum;
    bool isEmpty() const { return maximum < minimum; }
};
Range rangeOf(const DspInstrRecord& record, uint32_t stream) {
    return {static_cast<int16_t>(uint16_t{record.streams[stream].minimum}),
            static_cast<int16_t>(uint16_t{record.streams[stream].maximum})};
}

void putStream(SidataContainer& text, Range range) {
    if (range.isEmpty()) return sidata_AppendText(text, "null, null, \r");
    sidata_AppendPrintf(text, "%d, %d\r", range.minimum, range.maximum);
}

void putAllStreams(SidataContainer& text, const DspInstrRecord& record) {
    for (const auto bound : {&Range::minimum, &Range::maximum}) {
        for (uint32_t stream = 0; stream < DSP_STREAMS; stream++) {
            const Range range = rangeOf(record, stream);
            if (range.isEmpty()) {
                sidata_AppendText(text, "null, ");
            } else {
                sidata_AppendPrintf(text, "%d, ", range.*bound);
            }
        }
    }
    sidata_AppendText(text, "\r");
}

constexpr uint32_t ALL_STREAMS = DSP_STREAMS;

// The place is stream x DSP_INSTR_RECORDS + row.
void cctm_ReportInstrumentationRow(TestCommandResult& result, uintptr_t place) {
    const auto stream = static_cast<uint32_t>(place / DSP_INSTR_RECORDS);
    const auto row = static_cast<uint32_t>(place % DSP_INSTR_RECORDS);
    sidata_SetText(result.values, "");
    if (const DspInstrRecord* record = dsp_InstrRecord(row)) {
        if (stream == ALL_STREAMS) {
            putAllStreams(result.values, *record);
        } else {
            putStream(result.values, rangeOf(*record, stream));
        }
    }
    if (row + 1 < DSP_INSTR_RECORDS) {
        sidata_SetContinuation(result, cctm_ReportInstrumentationRow, place + 1);
    }
}

void startReport(TestCommandResult& result, uint32_t stream) {
    sidata_SetText(result.values, "");
    const uint32_t columns = stream == ALL_STREAMS ? DSP_STREAMS : 1;
    for (uint32_t i = 0; i < columns; i++) sidata_AppendText(result.values, "min, ");
    for (uint32_t i = 1; i < columns; i++) sidata_AppendText(result.values, "max, ");
    sidata_AppendText(result.values, stream == ALL_STREAMS ? "max, \r" : "max\r");
    sidata_SetContinuation(result, cctm_ReportInstrumentationRow, stream * DSP_INSTR_RECORDS);
}

void assign(TestCommandResult& result, uint32_t stream, const char* name) {
    const auto tap = findTap(name);
    if (!tap) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    dsp_InstrAssign(stream, static_cast<uint16_t>(*tap));
    sidata_PrintfText(result.values, "Assigned tap %d to stream %u", *tap, stream);
}

}  // namespace

void tap_ResetBoth() { self = {}; }

void cmdTaps_SelectorC(const TestCommandBlock& command, TestCommandResult& result) {
    const size_t count = cctm_Count(command);
    result.status = TEST_STATUS_OK;
    if (count == 0) return dsp_Cmd32();
    if (count == 4 && cctm_Value(command, 1) != STREAM_F) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    dsp_SetSelectorC(static_cast<uint32_t>(cctm_Value(command, 0)), streamValues[STREAM_F],
                     static_cast<uint16_t>(cctm_Value(command, count - 2) / 10),
                     static_cast<uint16_t>(cctm_Value(command, count - 1)));
}

void cmdTaps_Channel(const TestCommandBlock& command, TestCommandResult& result) {
    const bool isA = command.commandId == SICCTM_CMD_ID_TAP_CHANNEL_A;
    TapChannel wanted = isA ? IDLE_A : IDLE_B;
    if (cctm_Count(command) > 0) wanted.tap = static_cast<uint32_t>(cctm_Value(command, 0));
    if (cctm_Count(command) > 1) wanted.stream = static_cast<Stream>(cctm_Value(command, 1));
    if (!isAllowed(isA, wanted.stream)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    TapChannel& channel = isA ? self.a : self.b;
    if (channel.stream == STREAM_E) tap_ResetBoth();
    channel = wanted;
    if (wanted.stream == STREAM_E) self = {wanted, wanted};
    tap_Apply();
    result.status = TEST_STATUS_OK;
}

void cmdTaps_Instrumentation(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& line = command.parameters;
    const size_t count = sidata_ArgCount(line);
    if (count == 0) return cctm_AnswerText(result, HELP);
    const int found = sidata_MatchFirstArg(line, subcommands);
    const unsigned long stream = count > 1 ? strtoul(sidata_GetArg(line, 1), nullptr, 10) : 0;
    if (found < 0 || count != argumentCounts[found] || stream >= DSP_STREAMS) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    result.status = TEST_STATUS_OK;
    switch (static_cast<Subcommand>(found)) {
        case PAUSE:
            return dsp_InstrPause();
        case RESUME:
            return dsp_InstrResume();
        case CLEAR:
            return dsp_InstrClear();
        case ASSIGN:
            return assign(result, static_cast<uint32_t>(stream), sidata_GetArg(line, 2));
        case REPORT:
            return startReport(result, static_cast<uint32_t>(stream));
        case REPORT_ALL:
            return startReport(result, ALL_STREAMS);
    }
}
