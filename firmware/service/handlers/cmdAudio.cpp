#include "service/handlers/cmdAudio.h"

#include "cp/audio/audioOut.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioProf.h"
#include "cp/speaker/levelCtl.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/rxUnmute.h"
#include "hal/controls/volume.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

// What the monitor commands tell PERS.
constexpr uint16_t RELEASE_EVENTS[] = {0x0C2B, 0x0C2D};

// In the order of their keywords. The DSP has no stage for SE, TH and ME.
enum ReceiveFilter : int32_t { RX_DE, RX_RH, RX_SE, RX_EX, RX_EI, RX_ALL };
enum TransmitFilter : int32_t { TX_PE, TX_TH, TX_ME, TX_CO, TX_ALL };

struct FilterRow {
    int32_t filter;
    void (*on)();
    void (*off)();
};
constexpr FilterRow receiveFilters[] = {
    {RX_DE, audioRoute_SelectRxAudio, audioRoute_RxAudioOff},
    {RX_RH, audioRoute_Row60On, audioRoute_Row60Off},
    {RX_EX, audioRoute_Row70On, audioRoute_Row70Off},
};
constexpr FilterRow transmitFilters[] = {
    {TX_PE, audioRoute_TxMonitorOn, audioRoute_TxMonitorOff},
    {TX_CO, audioRoute_Row10On, audioRoute_Row10Off},
};

void switchFilters(std::span<const FilterRow> rows, int32_t all, const TestCommandBlock& command) {
    const int32_t chosen = cctm_Value(command, 0);
    for (const FilterRow& row : rows) {
        if (chosen != row.filter && chosen != all) continue;
        (cctm_Value(command, 1) != 0 ? row.on : row.off)();
    }
}

// The profile's three switches no longer follow the volume.
void forceProfileSwitches(bool on) {
    constexpr uint32_t SWITCHES = 3;
    for (uint32_t which = 0; which < SWITCHES; which++) audioProf_SetSwitch(which, on);
    audioProf_LockSwitches(true);
}

}  // namespace

void cmdAudio_Monitor(const TestCommandBlock& command, TestCommandResult& result) {
    const bool opens = command.commandId == SICCTM_CMD_ID_SERVICE_RELEASE_A;
    if (opens) {
        rxUnmute_SetOverride(UNMUTE_FORCED_MUTE);
        rxUnmute_SetOverride(UNMUTE_AUTOMATIC);
    }
    audioArb_PutRequestBit(AUDIO_HELD_REQUEST, false);
    audioArb_PutInhibitBit(AUDIO_HELD_SILENCE, false);
    audioArb_Evaluate();
    for (const uint16_t event : RELEASE_EVENTS) osMsg_SendEvent(TASK_ID_PERS, event);
    rxUnmute_Evaluate(opens ? UNMUTE_FORCE_OPEN : UNMUTE_FORCE_END);
    result.status = TEST_STATUS_OK;
}

void cmdAudio_Output(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr uint32_t LAST_MODE = 3, NO_ACTION = 4;
    const auto mode = static_cast<uint32_t>(cctm_Value(command, 0));
    const uint32_t action =
        cctm_Count(command) == 2 ? static_cast<uint32_t>(cctm_Value(command, 1)) : NO_ACTION;
    if (mode > LAST_MODE || action > NO_ACTION) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    audioOut_PostTestSetting(mode, action);
    result.status = TEST_STATUS_OK;
}

void cmdAudio_Volume(const TestCommandBlock& command, TestCommandResult& result) {
    levelCtl_SetUserLevel(static_cast<uint8_t>(cctm_Value(command)));
    knob_DisableCallback();
    result.status = TEST_STATUS_OK;
}

void cmdAudio_OutputMode(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Value(command) > 1) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    radioSvc_ApplyOutputMode(cctm_Value(command) == 0 ? AUDIO_OF_RADIO : AUDIO_OF_ACCESSORY);
    result.status = TEST_STATUS_OK;
}

void cmdAudio_ReceiveFilter(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t AS_USUAL = 2;
    const int32_t chosen = cctm_Value(command, 0);
    const int32_t value = cctm_Value(command, 1);
    switchFilters(receiveFilters, RX_ALL, command);
    audioRoute_RefreshReceive();
    if (chosen == RX_EI && value == AS_USUAL) {
        audioProf_LockSwitches(false);
    } else if (chosen == RX_EI || chosen == RX_ALL) {
        forceProfileSwitches(value != 0);
    }
    result.status = TEST_STATUS_OK;
}

void cmdAudio_TransmitFilter(const TestCommandBlock& command, TestCommandResult& result) {
    switchFilters(transmitFilters, TX_ALL, command);
    audioRoute_RefreshTransmit();
    result.status = TEST_STATUS_OK;
}

void cmdAudio_Route(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t USUAL = 0, LOOP_BACK = 1, FIRST_GAIN = 100, LAST_GAIN = 131;
    const int32_t value = cctm_Value(command);
    result.status = TEST_STATUS_OK;
    if (value == USUAL) {
        audioRoute_SetDefaultRouting();
    } else if (value == LOOP_BACK) {
        audioRoute_AltInputMode(0);
    } else if (value >= FIRST_GAIN && value <= LAST_GAIN) {
        dsp_Cmd122(static_cast<uint16_t>(value - FIRST_GAIN));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}

void cmdAudio_Hold(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr void (*switches[])() = {audioRoute_HoldTxSource, audioRoute_ReleaseTxSource,
                                      audioRoute_HoldRxAudio, audioRoute_ReleaseRxAudio};
    switches[command.commandId - SICCTM_CMD_ID_PERIPH_LATCH_A_ON]();
    audioRoute_RefreshReceive();
    audioRoute_RefreshTransmit();
    result.status = TEST_STATUS_OK;
}

void cmdAudio_MuteReports(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Value(command) == 1) {
        rxUnmute_AddListener(rxUnmute_TestReportListener);
    } else {
        rxUnmute_RemoveListener(rxUnmute_TestReportListener);
    }
    result.status = TEST_STATUS_OK;
}
