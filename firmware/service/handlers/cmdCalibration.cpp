#include "service/handlers/cmdCalibration.h"

#include <algorithm>
#include <iterator>

#include "cp/channel/channelParams.h"
#include "cp/transmit/txSwitch.h"
#include "rf/receiver/oscMeasure.h"
#include "rf/synth/baseband.h"
#include "rf/synth/synthesizer.h"
#include "rf/transmitter/vcoCal.h"
#include "service/handlers/cmdSynth.h"
#include "service/testmode/commandTable.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

enum ReportShape : int32_t { REPORT_OFFSETS, REPORT_ERROR, REPORT_ALL };

constinit struct { int32_t shape; } self{};

TestCommandReply* newValues(TestCommandId command, std::initializer_list<int32_t> values) {
    TestCommandReply* reply = sidata_ReplyNew(command);
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_32S);
    for (const int32_t value : values) sidata_AppendSigned(reply->result.values, value);
    return reply;
}

void tcxoCal_OnProgress(const OscErrorReport& report) {
    const auto reference = static_cast<int32_t>(report.referenceWord);
    const auto frequency = static_cast<int32_t>(report.frequency);
    const auto crystal = static_cast<int32_t>(report.inputOscillator);
    if (self.shape == REPORT_ERROR) {
        return cmdText_SendReplyToConsole(
            newValues(SICCTM_CMD_ID_TCXO_CAL, {report.error, report.doubledSum}));
    }
    TestCommandReply* reply =
        newValues(SICCTM_CMD_ID_TCXO_CAL,
                  {reference, report.txCorrection, report.rxCorrection, report.referenceOffset,
                   frequency, report.doubledSum, static_cast<int32_t>(report.zero), crystal});
    if (self.shape != REPORT_OFFSETS) {
        sidata_AppendSigned(reply->result.values, static_cast<int32_t>(report.secondReference));
        sidata_AppendSigned(reply->result.values, report.error);
    }
    cmdText_SendReplyToConsole(reply);
}

void refuseMeasurement() {
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_TCXO_CAL_VERIFY);
    reply->result.status = TEST_STATUS_REFUSED;
    cmdText_SendReplyToConsole(reply);
}

void tcxoCal_OnResult(bool passed, int32_t txCorrection, int32_t rxCorrection, int32_t error) {
    if (!passed) return refuseMeasurement();
    cmdSynth_Correct(txCorrection, rxCorrection);
    cmdText_SendReplyToConsole(
        newValues(SICCTM_CMD_ID_TCXO_CAL_VERIFY, {txCorrection, rxCorrection, error}));
}

void tcxoCal_OnStopped(bool measured, int32_t sum) {
    if (!measured) return refuseMeasurement();
    cmdText_SendReplyToConsole(newValues(SICCTM_CMD_ID_TCXO_CAL_VERIFY, {sum}));
}

void txDevCal_Report(uint32_t code, uint32_t constant) {
    constexpr const char* failures[] = {
        nullptr,
        "IORF_TX_VCO_DEV_CAL_RSSI_TOO_LOW_ERROR",
        "IORF_TX_VCO_DEV_CAL_LOCK_CHECK_FAIL_ERROR",
        "IORF_TX_VCO_DEV_CAL_VERIFICATION_OF_RESULT_FAILED",
        "IORF_TX_VCO_DEV_CAL_DSP_REPLY_TIMEOUT_ERROR",
    };
    sidata_ReplyValue(SICCTM_CMD_ID_TX_VCO_DEV_CAL, static_cast<int32_t>(constant));
    if (code != 0 && code < std::size(failures)) {
        sidata_ReplyTextInterim(SICCTM_CMD_ID_TX_VCO_DEV_CAL, failures[code]);
    }
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_TX_VCO_DEV_CAL);
    if (code != 0) reply->result.status = TEST_STATUS_REFUSED;
    cmdText_SendReplyToConsole(reply);
}
void txDevCal_OnResult(uint32_t code, uint32_t constant) {
    osMsg_Call<txDevCal_Report>(TASK_ID_CP, code, constant);
}

// In IO_HI.
void vcoCal_OnResult(VcoCalCode code, bool passed, const VcoCalResult& calibrated) {
    constexpr const char* failures[] = {nullptr, "Cal failed: database error",
                                        "Cal failed: lock error", nullptr};
    TestCommandReply* last = sidata_ReplyNew(SICCTM_CMD_ID_VCO_CAL);
    if (code != VCO_CAL_DONE) {
        if (failures[code]) sidata_ReplyTextInterim(SICCTM_CMD_ID_VCO_CAL, failures[code]);
        last->result.status = TEST_STATUS_REFUSED;
    } else {
        TestCommandReply* gains = newValues(SICCTM_CMD_ID_VCO_CAL, {});
        for (const int16_t gain : calibrated.gains) sidata_AppendSigned(gains->result.values, gain);
        gains->result.final = false;
        cmdText_SendReplyToConsole(gains);
        if (passed) vcoCal_Store(calibrated.midpoints, calibrated.gains);
        sidata_SetText(last->result.values,
                       passed ? "passed sanity check. Cal'd values put into effect"
                              : "failed sanity check. Cal'd values not in effect");
    }
    cmdText_SendReplyToConsole(last);
}

bool isRead(const TestCommandBlock& command) { return sidata_SignedCount(command.parameters) == 1; }

// The later answer ends the command.
void awaitResult(TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    result.final = false;
}

}  // namespace

void cmdCalibration_Crystal(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const int32_t frequency = sidata_GetSigned(values, 0);
    if (frequency != 0 && !cp_CanTune()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    awaitResult(result);
    if (frequency == 0) return feMeas_RequestSumCallback(tcxoCal_OnStopped);
    self.shape = sidata_SignedCount(values) == 2 ? sidata_GetSigned(values, 1) : REPORT_OFFSETS;
    feMeas_RequestA(tcxoCal_OnProgress, tcxoCal_OnResult, static_cast<uint32_t>(frequency));
}

void cmdCalibration_VerifyCrystal(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    if (sidata_HasFlavour(values, sidata_FLAVOUR_NONE)) {
        sidata_ReplyTextInterim(command.commandId,
                                "Verify TCXO cal\r300 RxOffset\r300 RxOffset TxOffset");
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (!cp_CanTune()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    const int32_t tx = sidata_SignedCount(values) == 2 ? sidata_GetSigned(values, 1) : 0;
    awaitResult(result);
    feMeas_RequestB(tcxoCal_OnProgress, tcxoCal_OnResult, sidata_GetSigned(values, 0), tx);
}

void cmdCalibration_Deviation(const TestCommandBlock& command, TestCommandResult& result) {
    if (sidata_GetSigned(command.parameters, 0) < 0) {
        result.status = TEST_STATUS_BAD_PARAMETER;
    } else if (cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_REFUSED;
    } else {
        awaitResult(result);
        feMeas_ResetModConstant(txDevCal_OnResult);
    }
}

void cmdCalibration_LineCoefficients(const TestCommandBlock& command, TestCommandResult& result) {
    if (isRead(command)) {
        sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
        for (uint8_t i = 0; i < 4; i++) {
            const uint32_t word = paramDb_ReadField(powerBand_lineCoefficients, 0, i);
            sidata_AppendSigned(result.values, static_cast<int32_t>(word));
        }
        result.status = TEST_STATUS_OK;
        return;
    }
    if (!cp_ChannelTxFlag()) {
        sidata_ReplyTextInterim(command.commandId, "Cal failed: not supported");
    }
    result.status = TEST_STATUS_REFUSED;
}

void cmdCalibration_Gains(const TestCommandBlock& command, TestCommandResult& result) {
    if (isRead(command)) {
        uint16_t gains[8];
        vcoCal_ReadTable(gains);
        sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
        for (const uint16_t gain : gains) sidata_AppendSigned(result.values, gain);
        result.status = TEST_STATUS_OK;
    } else if (!cp_CanTune() || vcoCal_IsBusy()) {
        result.status = TEST_STATUS_REFUSED;
    } else {
        awaitResult(result);
        vcoCal_Run(vcoCal_OnResult, static_cast<uint8_t>(sidata_GetSigned(command.parameters, 1)));
    }
}

void cmdCalibration_Unsupported(const TestCommandBlock& command, TestCommandResult& result) {
    sidata_ReplyTextInterim(command.commandId, "Unsupported command for this platform.");
    result.status = TEST_STATUS_REFUSED;
}
