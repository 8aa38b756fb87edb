#include "service/handlers/cmdTransmitter.h"

#include "cp/channel/channelParams.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "hal/board/adc.h"
#include "hal/board/boardId.h"
#include "pers/core/testEntry.h"
#include "rf/transmitter/txSupervision.h"
#include "rf/transmitter/txTest.h"
#include "service/handlers/cmdChannel.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constexpr int32_t LOWEST_FREQUENCY = 50'000'000;
constexpr int32_t HIGHEST_FREQUENCY = 1'000'000'000;
constexpr int32_t WITHOUT_POWER = 1;

struct PowerValueRow {
    TestCommandId command;
    TxPowerValue value;
};
constexpr PowerValueRow powerValues[] = {
    {SICCTM_CMD_ID_TX_CAL_VALUE_A, TX_POWER_TARGET},
    {SICCTM_CMD_ID_TX_CAL_VALUE_B, TX_POWER_DRIVE},
    {SICCTM_CMD_ID_TX_CAL_VALUE_C, TX_POWER_LEVEL},
    {SICCTM_CMD_ID_TX_CAL_VALUE_D, TX_POWER_VALUE_A},
    {SICCTM_CMD_ID_TX_CAL_VALUE_E, TX_POWER_VALUE_B},
    {SICCTM_CMD_ID_TX_CAL_VALUE_B2, TX_POWER_DRIVE},
};

void onPulseOver(bool isOff) { cctm_FinishWithValues(SICCTM_CMD_ID_RF_MEASUREMENT, {isOff}); }

}  // namespace

void cmdTransmitter_InhibitOn(const TestCommandBlock&, TestCommandResult& result) {
    rf_ForceLine(BB_TX_INHIBIT_LINE, true);
    result.status = TEST_STATUS_OK;
}
void cmdTransmitter_InhibitOff(const TestCommandBlock&, TestCommandResult& result) {
    rf_ForceLine(BB_TX_INHIBIT_LINE, false);
    result.status = TEST_STATUS_OK;
}

// PERS answers when the carrier stands, or was refused.
void cmdTransmitter_Transmit(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const size_t count = cctm_Count(command);
    const bool isWithoutPower = count > 0 && sidata_GetSigned(values, 0) == WITHOUT_POWER;
    if ((count == 1 && !isWithoutPower) ||
        (count == 2 && !sidata_SignedInRange(values, 1, LOWEST_FREQUENCY, HIGHEST_FREQUENCY))) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (cp_ChannelTxFlag()) return cctm_AnswerText(result, "Already in Tx Mode");
    if (ctxParam_ContextKind() != CONTEXT_DMR && !cp_CanTune()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    if (scanList_IsRunning()) return cctm_AnswerText(result, "Cannot Tx while Group Active");

    if (count == 0) rf_PostTestTransmitA(true, ctxParam_TxObject());
    if (count == 2) ctxParam_SetTxFrequency(static_cast<uint32_t>(sidata_GetSigned(values, 1)));
    if (isWithoutPower) rf_PostTestTransmitB(ctxParam_TxObject());
    osMsg_Call<sysman_SetPendingTestCommand>(TASK_ID_PERS, command.commandId);
    TxRequest request;
    request.txKind = TX_KIND_LAST_OF_USER;
    request.key = 0;
    request.flags = txRequest_PathFlags(PATH_SPEECH);
    osMsg_Send(TASK_ID_CP, request);
    result.final = false;
    result.status = TEST_STATUS_OK;
}

void cmdTransmitter_Temperature(const TestCommandBlock& command, TestCommandResult& result) {
    int16_t degrees;
    uint16_t counts;
    if (adc_Temperature(&degrees) && adc_AverageTemperatureCounts(&counts)) {
        cctm_AnswerValues(result, {degrees, adc_ToMillivolts(counts)});
        return;
    }
    sidata_ReplyTextInterim(command.commandId, "Invalid ADC average reading.");
    result.status = TEST_STATUS_OK;
}

void cmdTransmitter_PowerValue(const TestCommandBlock& command, TestCommandResult& result) {
    for (const PowerValueRow& row : powerValues) {
        if (row.command != command.commandId) continue;
        if (cctm_Count(command) == 0) {
            return cctm_AnswerValues(result, {rf_GetTxPowerValue(row.value, ctxParam_TxObject())});
        }
        // Otherwise the supervision would undo it.
        if (row.value == TX_POWER_TARGET) txSup_SetTestFlag();
        const auto value = static_cast<uint16_t>(sidata_GetSigned(command.parameters, 0));
        osMsg_Call<rf_SetTxPowerValue>(TASK_ID_IO_HI, row.value, value, ctxParam_TxObject());
        result.status = TEST_STATUS_OK;
    }
}

void cmdTransmitter_LevelPulse(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr uint32_t WITH_CONVERTERS = 2;
    if (hal_FamilyCode() != WITH_CONVERTERS) {
        result.status = TEST_STATUS_C01;
    } else if (cctm_Count(command) == 0) {
        result.status = TEST_STATUS_BAD_PARAMETER;
    } else if (!rf_LevelPulse(static_cast<uint32_t>(sidata_GetSigned(command.parameters, 0)),
                              onPulseOver)) {
        result.status = TEST_STATUS_REFUSED;
    } else {
        result.status = TEST_STATUS_OK;
        result.final = false;
    }
}

void cmdTransmitter_PowerRow(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) {
        return cctm_AnswerValues(result, {static_cast<int32_t>(ctxParam_PowerLevel())});
    }
    const auto row = static_cast<uint32_t>(sidata_GetSigned(command.parameters, 0));
    result.status = ctxParam_SetPowerLevel(row) ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
}

void cmdTransmitter_CurrentSense(const TestCommandBlock&, TestCommandResult& result) {
    cctm_AnswerText(result, "No current sense installed.");
}

void cmdTransmitter_Sense(const TestCommandBlock&, TestCommandResult& result) {
    const uint16_t counts = adc_ReadChannel(ADC_TRANSMIT_SENSE, ADC_COUNTS, true);
    cctm_AnswerValues(result, {static_cast<int32_t>(adc_ToInputVoltage(ADC_TRANSMIT_SENSE, counts)),
                               adc_ToMillivolts(counts)});
}
