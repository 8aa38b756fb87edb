#include "service/handlers/cmdSynth.h"

#include <algorithm>
#include <cctype>
#include <iterator>

#include "cp/channel/channelParams.h"
#include "cp/transmit/txSwitch.h"
#include "hal/board/boardId.h"
#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/synth/rfPath.h"
#include "rf/synth/synthesizer.h"
#include "service/handlers/cmdChannel.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"
#include "storage/config/persStore.h"

namespace {

bool hasNone(const TestCommandBlock& command) {
    return sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE);
}
int32_t parameter(const TestCommandBlock& command, size_t index) {
    return sidata_GetSigned(command.parameters, index);
}

void answerValues(TestCommandResult& result, std::initializer_list<int32_t> values) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    for (const int32_t value : values) sidata_AppendSigned(result.values, value);
    result.status = TEST_STATUS_OK;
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
    if (parameter(command, 0) == 1) {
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
        return answerValues(
            result, {rf_TxRefOffset(ctxParam_TxObject()), rx_RefOffset(ctxParam_RxObject())});
    }
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_INT_32S)) {
        if (rf_SetRefOffsetOverride(parameter(command, 0))) return;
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
        return answerValues(result, {rf_OscillatorCorrection(false, ctxParam_RxFrequency()),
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
    cmdSynth_Correct(parameter(command, last), parameter(command, 0));
    result.status = TEST_STATUS_OK;
}

void cmdSynth_Setting(const TestCommandBlock& command, TestCommandResult& result) {
    const bool tx = parameter(command, 0) == 1;
    const auto key = static_cast<uint32_t>(parameter(command, 1));
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (key > SYNTH_TARGET_REFERENCE) return;
    const auto setting = static_cast<SynthSetting>(key);
    if (sidata_SignedCount(command.parameters) == 2) {
        return answerValues(result, {static_cast<int32_t>(rf_GetSynthSetting(setting, tx))});
    }
    const auto value = static_cast<uint32_t>(parameter(command, 2));
    const bool isSet =
        tx ? rf_SetTxSynthSetting(setting, value) : rx_SetCurrentSynthSetting(setting, value);
    if (isSet) result.status = TEST_STATUS_OK;
}

void cmdSynth_Modulation(const TestCommandBlock& command, TestCommandResult& result) {
    if (hasNone(command)) {
        return answerValues(result, {rf_GetModWordAAsFrequency(), 0, rf_GetModWordB()});
    }
    const int32_t value = parameter(command, 1);
    bool isSet = rf_IsModulationFree();  // for the second one there is nothing to set
    if (parameter(command, 0) == 1) isSet = rf_SetModWordAFromFrequency(value);
    if (parameter(command, 0) == 3) isSet = rf_SetModWordB(static_cast<uint16_t>(value));
    result.status = isSet ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
}

void cmdSynth_ReferenceWord(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr uint32_t WITH_REFERENCE_WORD = 2;
    if (hal_HardwareAttributeB() != WITH_REFERENCE_WORD) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    const auto reference = static_cast<int32_t>(rf_GetReferenceWord());
    const int32_t modulation = rf_GetModWordA();
    if (hasNone(command)) return answerValues(result, {reference, modulation});
    const int32_t selector = parameter(command, 0);
    if (selector != 1 && selector != 2) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (sidata_SignedCount(command.parameters) == 1) {
        return answerValues(result, {selector == 1 ? reference : modulation});
    }
    const int32_t value = parameter(command, 1);
    selector == 1 ? rf_SetReferenceWord(static_cast<uint32_t>(value))
                  : rf_SetModWordA(static_cast<uint16_t>(value));
    result.status = TEST_STATUS_OK;
}

void cmdSynth_RfSwitch(const TestCommandBlock& command, TestCommandResult& result) {
    parameter(command, 0) == 1 ? gpio_PortBitSet(GPIO_RF_SWITCH)
                               : gpio_PortBitClear(GPIO_RF_SWITCH);
    result.status = TEST_STATUS_OK;
}

void cmdSynth_Strobe(const TestCommandBlock& command, TestCommandResult& result) {
    rf_WriteBasebandRegMasked(parameter(command, 0) == 1 ? BB_TEST_30 : BB_TEST_31, 1);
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
