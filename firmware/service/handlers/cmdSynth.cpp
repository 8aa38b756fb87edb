#include "service/handlers/cmdSynth.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>

#include "cp/channel/channelParams.h"
#include "cp/transmit/txSwitch.h"
#include "hal/board/boardId.h"
#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/synth/rfPath.h"
#include "rf/synth/synthesizer.h"
#include "rf/transmitter/powerRows.h"
#include "rf/transmitter/txHardware.h"
#include "service/handlers/cmdChannel.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"
#include "storage/config/persStore.h"

namespace {

bool hasNone(const TestCommandBlock& command) {
    return sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE);
}

// --- Reports of the lock monitors

constexpr const char* lockTexts[] = {"LOCK", "0LOCK", "LD FAILED TO REGISTER",
                                     "LD ALREADY REGISTERED"};

void reportLock(RfLockEvent event, const char* direction) {
    TestCommandReply* reply = sidata_ReplyNew(SICCTM_CMD_ID_LOCK_DETECT_REPORT);
    sidata_PrintfText(reply->result.values, "%s (%s)", lockTexts[event], direction);
    reply->result.final = false;
    cmdText_SendReplyToConsole(reply);
}
void lockRx_Report(RfLockEvent event) { reportLock(event, "RX"); }
void lockTx_Report(RfLockEvent event) { reportLock(event, "TX"); }

constexpr const char* offsetHelp[] = {
    "   *** SICCTM_CMD_ID_OVERRIDE_SYNTH_REF_OFFSET ***",
    "   Force an override for, or read the reference of",
    "   the offset the main synth requests when setting",
    "   a VCO frequency. Rx/Tx can have different offsets",
    "   set by the Frac N Spurs removal algorithm when   no override has been set. Setting an "
    "override",
    "   still applies to both Rx/Tx channels, disabling",
    "   Frac N Spurs removal algorithm while in effect.",
    " ",
    "   -407 ?        - Show help text",
    "   -407          - Read the current offset values",
    "                   returns Tx followed by Rx   -407 <number> - Force override and set offset",
    "                   to <number> ",
    "                 - A new frequency request is",
    "                   required to use this value",
    "                   (101 or select channel) ",
    "   -407 R        - Release the override",
    " ",
};

constexpr const char* registerHelp[] = {
    "SYNTH REG UPDATES",
    "Take care, very little protection on this command!",
    "P1: Decimal register address",
    "P2: Hex     register value",
    "One param, read. Two params, write",
    "Address 0 -> 125 are base register values",
};

constexpr const char* timerHelp[] = {
    "TXRX_HARDWARE_TIMER",
    "  104 FAST_SETTLE_TIMER",
    "  105 SLOW_SETTLE_TIMER",
    "  204 TX_ENABLE_ASSERT_DELAY",
    "  205 TX_HV_ENABLE_ASSERT_DELAY",
    "  206 GATE_BIAS_SETTLE_DELAY",
    "  207 TX_RAMP_UP_START_DELAY",
    "  208 TX_RAMP_UP_BOOST_DELAY",
    "  209 TX_RAMP_DOWN_BOOST_DELAY",
    "  210 TX_INHIBIT_ASSERT_DELAY",
    "  211 TX_ENABLE_CLEAR_DELAY",
    "  212 TX_HV_ENABLE_ON_SETTLE_DELAY",
    "  213 TX_HV_ENABLE_OFF_SETTLE_DELAY",
};

}  // namespace

void cmdSynth_LockStatus(const TestCommandBlock&, TestCommandResult& result) {
    char text[] = "000";
    if (rf_ReadBasebandField(BB_RX_STATE) == RF_STATE_ON) {
        if (rf_ReadBasebandField(BB_RX_STATUS_5)) text[0] = '1';
        if (rf_ReadBasebandField(BB_RX_STATUS_6)) text[1] = '1';
        if (rf_ReadBasebandField(BB_RX_STATUS_7)) text[2] = '1';
    }
    if (rf_ReadBasebandField(BB_TX_STATE) == RF_STATE_ON) {
        if (rf_ReadBasebandField(BB_TX_STATUS_5)) text[0] = '1';
        if (rf_ReadBasebandField(BB_TX_STATUS_6)) text[1] = '1';
    }
    sidata_SetText(result.values, text);
    result.status = TEST_STATUS_OK;
}

void cmdSynth_LockReports(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Value(command, 0) == 1) {
        rfMon_AddRxListener(lockRx_Report);
        rfMon_AddTxListener(lockTx_Report);
    } else {
        rfMon_RemoveRxListener(lockRx_Report);
        rfMon_RemoveTxListener(lockTx_Report);
    }
    result.status = TEST_STATUS_OK;
}

void cmdSynth_ReferenceOffset(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) {
        return cctm_AnswerValues(
            result, {rf_TxRefOffset(ctxParam_TxObject()), rx_RefOffset(ctxParam_RxObject())});
    }
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_INT_32S)) {
        if (rf_SetRefOffsetOverride(cctm_Value(command, 0))) return;
        return sidata_ReplyTextInterim(command.commandId, "INVALID INPUT");
    }
    switch (toupper(static_cast<uint8_t>(sidata_GetText(command.parameters)[0]))) {
        case 'R':
            rf_ReleaseRefOffsetOverride();
            return sidata_ReplyTextInterim(command.commandId, "Override Released");
        case '?':
            return cctm_ShowLines<offsetHelp>(result, 0);
    }
    result.status = TEST_STATUS_BAD_PARAMETER;
}

void cmdSynth_Correct(int32_t txCorrection, int32_t rxCorrection) {
    const uint32_t tx = ctxParam_TxFrequency();
    const uint32_t rx = ctxParam_RxFrequency();
    osMsg_Call<rf_SetOscillatorCorrection>(TASK_ID_IO_HI, false, rxCorrection, rx);
    osMsg_Call<rf_SetOscillatorCorrection>(TASK_ID_IO_HI, true, txCorrection, tx);
    cmdChannel_Retune(tx, rx);
}

void cmdSynth_Correction(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t MOST_HZ = 600;
    if (hasNone(command)) {
        return cctm_AnswerValues(result, {rf_OscillatorCorrection(false, ctxParam_RxFrequency()),
                                          rf_OscillatorCorrection(true, ctxParam_TxFrequency())});
    }
    if (cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    const size_t last = sidata_SignedCount(command.parameters) - 1;
    if (!sidata_SignedInRange(command.parameters, 0, -MOST_HZ, MOST_HZ) ||
        !sidata_SignedInRange(command.parameters, last, -MOST_HZ, MOST_HZ)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    cmdSynth_Correct(cctm_Value(command, last), cctm_Value(command, 0));
    result.status = TEST_STATUS_OK;
}

void cmdSynth_Setting(const TestCommandBlock& command, TestCommandResult& result) {
    const bool tx = cctm_Value(command, 0) == 1;
    const auto key = static_cast<uint32_t>(cctm_Value(command, 1));
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (key > SYNTH_TARGET_REFERENCE) return;
    const auto setting = static_cast<SynthSetting>(key);
    if (sidata_SignedCount(command.parameters) == 2) {
        return cctm_AnswerValues(result, {static_cast<int32_t>(rf_GetSynthSetting(setting, tx))});
    }
    const auto value = static_cast<uint32_t>(cctm_Value(command, 2));
    const bool isSet =
        tx ? rf_SetTxSynthSetting(setting, value) : rx_SetCurrentSynthSetting(setting, value);
    if (isSet) result.status = TEST_STATUS_OK;
}

void cmdSynth_Modulation(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) {
        return cctm_AnswerValues(result, {rf_GetModWordAAsFrequency(), 0, rf_GetModWordB()});
    }
    const int32_t value = cctm_Value(command, 1);
    bool isSet = rf_IsModulationFree();  // for the second one there is nothing to set
    if (cctm_Value(command, 0) == 1) isSet = rf_SetModWordAFromFrequency(value);
    if (cctm_Value(command, 0) == 3) isSet = rf_SetModWordB(static_cast<uint16_t>(value));
    result.status = isSet ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
}

void cmdSynth_ReferenceWord(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr uint32_t WITH_REFERENCE_WORD = 2;
    if (hal_ReferenceClockKind() != WITH_REFERENCE_WORD) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    const auto reference = static_cast<int32_t>(rf_GetReferenceWord());
    const int32_t modulation = rf_GetModWordA();
    if (hasNone(command)) return cctm_AnswerValues(result, {reference, modulation});
    const int32_t selector = cctm_Value(command, 0);
    if (selector != 1 && selector != 2) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (sidata_SignedCount(command.parameters) == 1) {
        return cctm_AnswerValues(result, {selector == 1 ? reference : modulation});
    }
    const int32_t value = cctm_Value(command, 1);
    result.status = TEST_STATUS_OK;
    if (selector == 1) return rf_SetReferenceWord(static_cast<uint32_t>(value));
    rf_SetModWordA(static_cast<uint16_t>(value));
}

void cmdSynth_RfSwitch(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (cctm_Value(command, 0) == 1) return gpio_PortBitSet(GPIO_RF_SWITCH);
    gpio_PortBitClear(GPIO_RF_SWITCH);
}

void cmdSynth_Strobe(const TestCommandBlock& command, TestCommandResult& result) {
    rf_WriteBasebandRegMasked(cctm_Value(command, 0) == 1 ? BB_TEST_30 : BB_TEST_31, 1);
    result.status = TEST_STATUS_OK;
}

void cmdSynth_StoredGains(const TestCommandBlock& command, TestCommandResult& result) {
    sidata_ReplyTextInterim(command.commandId, "vcxo values: NOT VALID");
    for (int i = 0; i < 4; i++) sidata_ReplyValue(command.commandId, 0);
    Be16 gains[8];
    const bool isStored = persStore_ReadItem(PERS_ITEM_VCO_REFERENCE, gains, sizeof gains);
    sidata_ReplyTextInterim(command.commandId,
                            isStored ? "vco values: VALID" : "vco values: NOT VALID");
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    for (const Be16& gain : gains) sidata_AppendSigned(result.values, gain);
    result.status = TEST_STATUS_OK;
}

void cmdSynth_Timer(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) return cctm_AnswerLines<timerHelp>(result);
    const auto timer = static_cast<uint8_t>(cctm_Value(command, 0));
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (cctm_Count(command) == 1) {
        int32_t us;
        if (rf_GetHardwareTimer(timer, &us) == HARDWARE_TIMER_DONE) cctm_AnswerValues(result, {us});
        return;
    }
    const auto us = static_cast<uint16_t>(cctm_Value(command, 1));
    if (rf_SetHardwareTimer(timer, us) == HARDWARE_TIMER_DONE) result.status = TEST_STATUS_OK;
}

void cmdSynth_Register(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) return cctm_AnswerLines<registerHelp>(result);
    unsigned address = 0, value = 0;
    const int fields = sscanf(sidata_GetText(command.parameters), "%3u %4x", &address, &value);
    result.status = address <= LAST_SYNTH_REGISTER ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
    if (fields < 1 || result.status != TEST_STATUS_OK) return;
    const bool writes = fields == 2;
    const uint16_t word = writes ? static_cast<uint16_t>(value) : rf_ReadSynthRegister(address);
    if (writes) rf_WriteSynthRegister(address, word);
    sidata_PrintfText(result.values, "%sr%u (0x%x) = %04X", writes ? "Set " : "", address, address,
                      word);
}

void cmdSynth_Ramp(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_REFUSED;
    if (cp_ChannelTxFlag()) return;
    SeqBytes ramp;
    for (size_t i = 0; i < sizeof ramp; i++) ramp[i] = sidata_GetByte(command.parameters, i);
    if (!rf_WriteTxRampCoefficients(ramp, ctxParam_TxObject())) return;
    cctm_AnswerText(result, "Writing TX ramp coefficients to FPGA\r");
}

void cmdSynth_ReferenceValue(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) {
        return cctm_Show<uint8_t, rf_ReadBasebandField, BB_REFERENCE_VALUE>(command, result);
    }
    rf_WriteBasebandRegMasked(BB_REFERENCE_BY_HAND, 1);
    rf_WriteBasebandRegMasked(BB_REFERENCE_VALUE, static_cast<uint32_t>(cctm_Value(command)));
    result.status = TEST_STATUS_OK;
}
