#include "service/handlers/cmdChannel.h"

#include <cstdio>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelParams.h"
#include "cp/channel/convChan.h"
#include "cp/scan/scanRouting.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "pers/core/testEntry.h"
#include "rf/synth/rfPath.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr int32_t HIGHEST_MHZ = 1999;  // a larger number is in Hz
constexpr int RETUNE_REFUSED = 1915;

constinit struct {
    uint16_t zone = 1;
    ChannelEntry channel;
    uint16_t list;
    bool isListRunning;
} self{};

bool canSelect() { return paramDb_IsLoaded(1) && paramDb_IsLoaded(0) && !cp_ChannelTxFlag(); }

// A scan ends only once its receiver has arrived somewhere.
void scanList_Stop(void (*then)()) {
    if (!std::exchange(self.isListRunning, false)) return then();
    convAdapt_End(then);
}

void selectChannel() {
    osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = dbGet_ChannelOfEntry(self.channel)});
}
void startList() { osMsg_Send(TASK_ID_CP, ScanStart{.list = self.list, .channel = self.channel}); }

// PERS answers when the radio has done it.
void awaitRadio(const TestCommandBlock& command, TestCommandResult& result) {
    osMsg_Call<sysman_SetPendingTestCommand>(TASK_ID_PERS, command.commandId);
    result.status = TEST_STATUS_OK;
    result.final = false;
}

void selectBandwidth(uint32_t channelType) {
    constexpr uint32_t FILTER = 0;
    rx_SetCurrentFilter(FILTER);
    cp_PostSetChannelType(channelType, ctxParam_RxFrequency());
}

uint16_t findList(uint16_t listId) {
    const uint16_t count = paramDb_RecordCount(table_scanList);
    for (uint16_t list = 0; list < count; list++) {
        if (paramDb_ReadField(scanList_listId, list) == listId) return list;
    }
    return PARAM_NO_RECORD;
}

// Lists can be many, and the console takes only so much at a time.
void showLists(TestCommandResult& result, uintptr_t list) {
    if (list >= paramDb_RecordCount(table_scanList)) return;
    const auto record = static_cast<uint16_t>(list);
    sidata_PrintfText(result.values, "ID(%u) %s\r", paramDb_ReadField(scanList_listId, record),
                      paramDb_ReadField(scanList_kind, record) == 0 ? "SCAN" : "VOTE");
    sidata_SetContinuation(result, showLists, list + 1);
}

}  // namespace

bool scanList_IsRunning() { return self.isListRunning; }

void cmdChannel_Retune(uint32_t txFrequency, uint32_t rxFrequency) {
    ctxParam_SetTxFrequency(txFrequency);
    ctxParam_SetRxFrequency(rxFrequency);
    if (!cp_RequestReceiveMode()) sysErr_Record(RETUNE_REFUSED, txFrequency, rxFrequency);
}

void cmdChannel_Frequency(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const int32_t first = sidata_GetSigned(values, 0);
    const auto tx = static_cast<uint32_t>(first <= HIGHEST_MHZ ? first * 1'000'000 : first);
    const bool isPair = sidata_SignedCount(values) == 3;
    const uint32_t rx = isPair ? static_cast<uint32_t>(sidata_GetSigned(values, 1)) : tx;
    if (cp_ChannelTxFlag()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    if (isPair && sidata_GetSigned(values, 2) == 1 && !paramDb_IsLoaded(0)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    cp_PostSetChannelType(ctxParam_ChannelType(), rx);
    cmdChannel_Retune(tx, rx);
    result.status = TEST_STATUS_OK;
}

void cmdChannel_Bandwidth(const TestCommandBlock& command, TestCommandResult& result) {
    uint32_t channelType = 0;
    if (command.commandId == SICCTM_CMD_ID_CHANNEL_WORD) {
        constexpr int32_t MOST = 3;
        const SidataContainer& values = command.parameters;
        if (sidata_SignedCount(values) != 1 || !sidata_SignedInRange(values, 0, 1, MOST)) {
            result.status = TEST_STATUS_BAD_PARAMETER;
            return;
        }
        channelType = static_cast<uint32_t>(sidata_GetSigned(values, 0)) - 1;
    } else {
        channelType = SICCTM_CMD_ID_CHANNEL_WORD_0 - command.commandId;
    }
    selectBandwidth(channelType);
    result.status = TEST_STATUS_OK;
}

void cmdChannel_Select(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_REFUSED;
    if (!canSelect()) return;
    const auto number = static_cast<uint16_t>(sidata_GetSigned(command.parameters, 0));
    const ChannelEntry channel = dbGet_FindEntry(self.zone, number, false);
    if (channel == ENTRY_NONE || dbGet_ChannelOfEntry(channel) == RADIO_CHANNEL_NONE) return;
    awaitRadio(command, result);
    self.channel = channel;
    scanList_Stop(selectChannel);
}

void cmdChannel_Zone(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) {
        char text[8];
        snprintf(text, sizeof text, "%u", self.zone);
        sidata_ReplyTextInterim(command.commandId, text);
    } else if (canSelect()) {
        self.zone = static_cast<uint16_t>(sidata_GetSigned(command.parameters, 0));
    } else {
        result.status = TEST_STATUS_REFUSED;
    }
}

void cmdChannel_List(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_REFUSED;
    if (sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) {
        if (!paramDb_IsLoaded(1)) return;
        result.status = TEST_STATUS_OK;
        return showLists(result, 0);
    }
    if (!canSelect()) return;
    const uint16_t list = findList(static_cast<uint16_t>(sidata_GetSigned(command.parameters, 0)));
    if (list == PARAM_NO_RECORD) return;
    self.list = list;
    scanList_Stop(startList);
    self.isListRunning = true;
    result.status = TEST_STATUS_OK;
}

void cmdChannel_EndTransmissions(const TestCommandBlock& command, TestCommandResult& result) {
    awaitRadio(command, result);
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
}

void cmdChannel_Mode(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) {
        const auto mode = static_cast<int32_t>(chanMode_Get());
        return cctm_AnswerValues(result, {mode == CHANNEL_MODE_DIGITAL ? mode : 0});
    }
    const RadioChannel channel = convChan_CurrentFreqRecord();
    if (cctm_Value(command) != 0) {
        result.status = TEST_STATUS_BAD_PARAMETER;
    } else if (!canSelect() || self.isListRunning || channel == RADIO_CHANNEL_NONE) {
        result.status = TEST_STATUS_REFUSED;
    } else {
        dbGet_SetFlagA(true);  // the channel once more, as an analog one
        convChan_Select(channel, false);
        result.status = TEST_STATUS_OK;
    }
}
