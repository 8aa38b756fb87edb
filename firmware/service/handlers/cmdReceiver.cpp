#include "service/handlers/cmdReceiver.h"

#include <algorithm>

#include "cp/channel/channelBusy.h"
#include "cp/channel/channelParams.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osTimer.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxLevel.h"
#include "rf/synth/rfDirection.h"
#include "rf/synth/rfPath.h"
#include "rf/transmitter/vcoCal.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constexpr uint32_t STEP_MS = 10;
constexpr int32_t MEAN_SAMPLES = 50;
constexpr int32_t FULL_SCALE_MV = 3000;

constexpr int GAIN_LEVEL_REFUSED = 419;
constexpr int SWEEP_NOT_TUNED = 1916;

struct Mean {
    int64_t sum;
    int32_t count;

    void add(int32_t sample) {
        sum += sample;
        count++;
    }
    int32_t value() const { return static_cast<int32_t>(sum / count); }
};

// A sweep has two passes: over all tunings in large steps, then around the best one.
struct SweepPass {
    int32_t tuning;
    int32_t last;
    int32_t step;
    int32_t samples;  // at each tuning
    Mean level;
    int32_t bestTuning;
    int32_t bestLevel = INT32_MIN;
};
constexpr int32_t COARSE_STEP = 5, FINE_STEP = 1, FINE_REACH = 10;

// A mean of readings that are a timer's step apart.
struct SlowMean {
    int32_t (*read)();
    void (*report)(int32_t mean);
    Mean mean;
};

void sampleSweep(TimeoutHolder*);
void sampleSlowMean(TimeoutHolder*);

constinit struct {
    SweepPass pass;
    int32_t coarseSamples;
    int32_t fineSamples;
    TimeoutHolder settled = {.callback = sampleSweep};

    SlowMean slow;
    int16_t referenceLevel;
    TimeoutHolder sampleDue = {.callback = sampleSlowMean};

    SoftTimer* toggle;  // null: the attenuator stays as it is
} self{};

int16_t rx_ReadLevel() { return static_cast<int16_t>(dsp_Cmd43()); }

int32_t millivoltsOf(RfLevel level, uint32_t raw) {
    return static_cast<int32_t>(rf_LevelRawToMillivolts(level, raw));
}

// --- The sweep of the front end

bool tuneFrontEnd(int32_t tuning) {
    if (rx_SetCurrentLevelByte(static_cast<uint8_t>(tuning))) return true;
    cctm_Finish(SICCTM_CMD_ID_FE_TUNE_SWEEP, TEST_STATUS_REFUSED);
    return false;
}

void beginStep() {
    self.pass.level = {};
    if (tuneFrontEnd(self.pass.tuning)) baseLib_TimeoutArm(&self.settled, STEP_MS);
}

void endPass() {
    const int32_t best = self.pass.bestTuning;
    if (self.pass.step == COARSE_STEP) {
        self.pass = {.tuning = std::max<int32_t>(best - FINE_REACH, 0),
                     .last = std::min<int32_t>(best + FINE_REACH, UINT8_MAX),
                     .step = FINE_STEP,
                     .samples = self.fineSamples};
        beginStep();
    } else if (tuneFrontEnd(best)) {
        cctm_FinishWithValues(SICCTM_CMD_ID_FE_TUNE_SWEEP, {best, self.pass.bestLevel});
    }
}

void sampleSweep(TimeoutHolder*) {
    constexpr int32_t MOST_AT_ONCE = 100;  // the task has other work too
    SweepPass& pass = self.pass;
    const int32_t enough = std::min(pass.samples, pass.level.count + MOST_AT_ONCE);
    while (pass.level.count < enough) pass.level.add(rx_ReadLevel());
    if (pass.level.count < pass.samples) return baseLib_TimeoutArm(&self.settled, STEP_MS);

    if (pass.level.value() > pass.bestLevel) {
        pass.bestLevel = pass.level.value();
        pass.bestTuning = pass.tuning;
    }
    if (pass.tuning == pass.last) return endPass();
    pass.tuning += pass.step;
    beginStep();
}

void sweep_OnTuned(RxCompletion completion) {
    if (completion.kind == RX_REPLACED) return;  // by the next sweep
    rf_ClearHwRequestBits(RF_REQUEST_SWITCHING);
    if (completion.kind != RX_IS_ON || completion.result != RX_RESULT_DONE) {
        sysErr_Record(SWEEP_NOT_TUNED, completion.kind, completion.result);
        return cctm_Finish(SICCTM_CMD_ID_FE_TUNE_SWEEP, TEST_STATUS_REFUSED);
    }
    self.pass = {.last = UINT8_MAX, .step = COARSE_STEP, .samples = self.coarseSamples};
    beginStep();
    rx_RetuneTestProfile(nullptr);
}

// --- Slow means. A new one takes the place of the one that runs.

void startSlowMean(const SlowMean& slow, TestCommandResult& result) {
    self.slow = slow;
    baseLib_TimeoutArm(&self.sampleDue, STEP_MS);
    cctm_AnswerLater(result);
}

void sampleSlowMean(TimeoutHolder*) {
    SlowMean& slow = self.slow;
    slow.mean.add(slow.read());
    if (slow.mean.count < MEAN_SAMPLES) return baseLib_TimeoutArm(&self.sampleDue, STEP_MS);
    slow.report(slow.mean.value());
}

int32_t readGainLevel() { return static_cast<int32_t>(rf_GetLevelRaw(RF_LEVEL_GAIN)); }

void conv2_Report(int32_t mean) {
    constexpr uint32_t ANSWERS_AS = SICCTM_CMD_ID_RX_STATUS_WORD;
    uint16_t level = 0;
    if (dsp_Cmd40Read(&level) != 0) return cctm_Finish(ANSWERS_AS, TEST_STATUS_REFUSED);
    cctm_FinishWithValues(ANSWERS_AS, {millivoltsOf(RF_LEVEL_GAIN, static_cast<uint32_t>(mean)),
                                       self.referenceLevel - static_cast<int16_t>(level)});
}

int32_t dsp129_Sample() { return static_cast<int16_t>(dsp_Cmd129()); }
void reportTestValue(int32_t mean) { cctm_FinishWithValues(SICCTM_CMD_ID_DSP129_MEAN, {mean}); }

// --- Gain control and attenuator

enum AgcAction : int32_t {
    AGC_AUTOMATIC,
    AGC_BY_HAND,
    AGC_ATTENUATOR_IN,
    AGC_ATTENUATOR_OUT,
    AGC_START_TOGGLE,
    AGC_STOP_TOGGLE,
    AGC_PIN_FACTOR,
    AGC_SHOW,
    AGC_MODULATION_ON,
    AGC_MODULATION_OFF,
    AGC_RX_SETTING,
    AGC_GAIN_MODE,
};

void sayOfAgc(const char* text) { sidata_ReplyTextInterim(SICCTM_CMD_ID_FE_AGC, text); }

void showAgcHelp() {
    sayOfAgc(
        "FE AGC Gain Config\r0   Auto AGC Ctrl on\r1   Auto AGC Ctrl off\r"
        "2   FE Atten Switched In\r3   FE Atten Switched Out\r");
    sayOfAgc(
        "4 t Atten on switching period t\r5   Stop Atten Toggle operation\r"
        "6 g Pin AGC Factor g dB\r7   Current FE AGC setup\r8   RX modulation on\r"
        "9   RX modulation off");
}

void showAgc() {
    sayOfAgc(rf_ReadBasebandField(BB_RX_GAIN_BY_HAND) ? "Automatic Pin Switch Control Off"
                                                      : "Automatic PinSwitch Control On");
    sayOfAgc(rf_ReadBasebandField(BB_RX_ATTENUATOR) ? "Rx Front-end Attenuation Switched In"
                                                    : "Rx Front-end Attenuation Switched Out");
    sayOfAgc(self.toggle ? "Pin Switch switching status On" : "Pin Switch switching status Off");
}

void feAgc_Toggle() {
    if (!self.toggle) return;
    rf_WriteBasebandRegMasked(BB_RX_ATTENUATOR, !rf_ReadBasebandField(BB_RX_ATTENUATOR));
}

void startToggle(uint32_t periodMs) {
    if (!self.toggle) {
        self.toggle = osTimer_CreateFunction([] { osMsg_Call<feAgc_Toggle>(TASK_ID_CP); });
    }
    osTimer_StartPeriodic(self.toggle, periodMs);
}

// False: there is no such action, or its value is missing or wrong.
bool controlAgc(const TestCommandBlock& command) {
    const auto action = static_cast<AgcAction>(cctm_Value(command));
    const bool hasValue = cctm_Count(command) == 2;
    const int32_t value = hasValue ? cctm_Value(command, 1) : -1;
    switch (action) {
        case AGC_AUTOMATIC:
        case AGC_BY_HAND:
            rf_WriteBasebandRegMasked(BB_RX_GAIN_BY_HAND, action == AGC_BY_HAND);
            return true;
        case AGC_ATTENUATOR_IN:
        case AGC_ATTENUATOR_OUT:
            rf_WriteBasebandRegMasked(BB_RX_ATTENUATOR, action == AGC_ATTENUATOR_IN);
            return true;
        case AGC_START_TOGGLE:
            if (value <= 0) return false;
            startToggle(static_cast<uint32_t>(value));
            return true;
        case AGC_STOP_TOGGLE:
            if (self.toggle) osTimer_Delete(&self.toggle);
            return true;
        case AGC_PIN_FACTOR:
            if (value < 0 || value > UINT16_MAX) return false;
            rf_SetRxV2(ctxParam_RxFrequency(), static_cast<uint16_t>(value));
            return true;
        case AGC_SHOW:
            showAgc();
            return true;
        case AGC_MODULATION_ON:
        case AGC_MODULATION_OFF:
            rx_SetProfileSwitchAndRetune(ctxParam_RxObject(), action == AGC_MODULATION_ON);
            return true;
        case AGC_RX_SETTING:
            if (hasValue) {
                rf_WriteBasebandRegMasked(BB_RX_SETTING, static_cast<uint32_t>(value));
            } else {
                sidata_ReplyValue(command.commandId,
                                  static_cast<int32_t>(rf_ReadBasebandField(BB_RX_SETTING)));
            }
            return true;
        case AGC_GAIN_MODE:
            rf_WriteBasebandRegMasked(BB_RX_GAIN_MODE_ON, hasValue);
            if (hasValue) rf_WriteBasebandRegMasked(BB_RX_GAIN_MODE, static_cast<uint8_t>(value));
            return true;
    }
    return false;
}

// --- The squelch

template <class Change>
void changeSquelch(TestCommandResult& result, Change change) {
    const bool wasRunning = chanStat_IsRunning();
    change();
    chanStat_Restart(ctxParam_RxFrequency(), ctxParam_ChannelType());
    if (wasRunning) chanStat_Activate();
    result.status = TEST_STATUS_OK;
}

}  // namespace

void cmdReceiver_Sweep(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t USUAL_SAMPLES = 10;
    const size_t count = cctm_Count(command);
    for (size_t i = 1; i < count; i++) {
        if (sidata_SignedInRange(command.parameters, i, 1, UINT16_MAX)) continue;
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (!cp_CanTune()) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    baseLib_TimeoutCancel(&self.settled);
    self.coarseSamples = count > 1 ? cctm_Value(command, 1) : USUAL_SAMPLES;
    self.fineSamples = count > 2 ? cctm_Value(command, 2) : USUAL_SAMPLES;
    rf_SetHwRequestBits(RF_REQUEST_SWITCHING);
    rx_TuneTestProfile(static_cast<uint32_t>(cctm_Value(command)), [](const RxCompletion& tuned) {
        osMsg_Call<sweep_OnTuned>(TASK_ID_CP, tuned);
    });
    rf_LinkActivate();
    cctm_AnswerLater(result);
}

void cmdReceiver_Tuning(const TestCommandBlock& command, TestCommandResult& result) {
    enum Mode : int32_t { READ_RX, SET_RX, READ_TX, SET_TX };
    const size_t count = cctm_Count(command);
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (count > 0 && !sidata_SignedInRange(command.parameters, 0, 0, FULL_SCALE_MV)) return;
    const auto millivolts = static_cast<uint32_t>(count > 0 ? cctm_Value(command) : 0);
    const auto raw = static_cast<uint8_t>(rf_LevelMillivoltsToRaw(RF_LEVEL_FRONT_END, millivolts));
    const auto show = [&](uint32_t tuning) {
        cctm_AnswerValues(result, {millivoltsOf(RF_LEVEL_FRONT_END, tuning)});
    };
    const Mode usual = count == 0 ? READ_RX : SET_RX;
    switch (count == 2 ? static_cast<Mode>(cctm_Value(command, 1)) : usual) {
        case READ_RX:
            return show(cp_ChannelTxFlag() ? 0 : rx_GetCurrentLevelByte());
        case SET_RX:
            result.status = rx_SetCurrentLevelByte(raw) ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
            return;
        case READ_TX:
            return show(rf_GetTxPowerValue(TX_POWER_FIXED, ctxParam_TxObject()));
        case SET_TX:
            osMsg_Call<rf_SetTxPowerValue>(TASK_ID_IO_HI, TX_POWER_FIXED, uint16_t{raw},
                                           ctxParam_TxObject());
            result.status = TEST_STATUS_OK;
            return;
    }
}

void cmdReceiver_Level(const TestCommandBlock&, TestCommandResult& result) {
    Mean level{};
    while (level.count < MEAN_SAMPLES) level.add(rx_ReadLevel());
    cctm_AnswerValues(result, {level.value()});
}

void cmdReceiver_GainMean(const TestCommandBlock& command, TestCommandResult& result) {
    self.referenceLevel = static_cast<int16_t>(cctm_Value(command));
    startSlowMean({.read = readGainLevel, .report = conv2_Report}, result);
}

void cmdReceiver_TestValueMean(const TestCommandBlock&, TestCommandResult& result) {
    startSlowMean({.read = dsp129_Sample, .report = reportTestValue}, result);
}

void cmdReceiver_GainLevel(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) {
        return cctm_AnswerValues(result,
                                 {static_cast<int32_t>(rf_GetLevelMillivolts(RF_LEVEL_GAIN))});
    }
    const auto millivolts = static_cast<uint32_t>(cctm_Value(command));
    const RfLevelResult written = rf_SetLevelMillivolts(RF_LEVEL_GAIN, millivolts);
    if (written != RF_LEVEL_IS_SET) sysErr_Record(GAIN_LEVEL_REFUSED, written, millivolts);
    result.status = TEST_STATUS_OK;
}

void cmdReceiver_GainControl(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (cctm_Count(command) == 0) return showAgcHelp();
    if (!controlAgc(command)) result.status = TEST_STATUS_BAD_PARAMETER;
}

void cmdReceiver_GainPoints(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr size_t POINTS = 5;
    if (cctm_Count(command) != 2 * POINTS) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    uint16_t millivolts[POINTS], gains[POINTS];
    for (size_t i = 0; i < POINTS; i++) {
        millivolts[i] = static_cast<uint16_t>(cctm_Value(command, i));
        gains[i] = static_cast<uint16_t>(cctm_Value(command, POINTS + i));
    }
    const bool isSet = rx_SetGainTable(millivolts, gains, ctxParam_RxFrequency());
    result.status = isSet ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
}

void cmdReceiver_Switch(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t BY_RASTER = 2;
    const int32_t value = cctm_Value(command);
    bool isSet = true;
    switch (command.commandId) {
        case SICCTM_CMD_ID_RX_MODE_FLAG_A:
            isSet = value == BY_RASTER ? rx_SetCurrentFlagAFromRaster() : ctxParam_SetFlagA(value);
            break;
        case SICCTM_CMD_ID_RX_MODE_FLAG_B:
            isSet = ctxParam_SetFlagB(value);
            break;
        case SICCTM_CMD_ID_RX_FIELD24:
            rf_WriteBasebandRegMasked(BB_RX_CONVERTER_OFF, value == 1);
            break;
        case SICCTM_CMD_ID_RX_FIELD28:
            rf_ForceLine(BB_RX_ENABLE_LINE, value);
            break;
    }
    result.status = isSet ? TEST_STATUS_OK : TEST_STATUS_REFUSED;
}

void cmdReceiver_SquelchMode(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_Show<int32_t, chanStat_Mode>(command, result);
    const auto mode = static_cast<BusyDetection>(cctm_Value(command));
    changeSquelch(result, [mode] { chanStat_SetMode(mode); });
}

void cmdReceiver_SquelchPreset(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_Show<int32_t, chanStat_Kind>(command, result);
    const auto preset = static_cast<uint32_t>(cctm_Value(command));
    changeSquelch(result, [preset] { chanStat_SetKind(preset); });
}

void cmdReceiver_SquelchNoise(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t LEAST = 8, MOST = 20;
    constexpr uint32_t NO_PRESET = 3;
    if (cctm_Count(command) == 0) {
        return cctm_AnswerValues(result, {rx_GetNoiseSetting(ctxParam_RxFrequency())});
    }
    if (!sidata_SignedInRange(command.parameters, 0, LEAST, MOST)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    const auto setting = static_cast<uint32_t>(cctm_Value(command));
    changeSquelch(result, [setting] {
        rx_SetNoiseSettingOnce(setting, ctxParam_ChannelType(), ctxParam_RxFrequency());
        chanStat_SetKind(NO_PRESET);
        chanStat_SetAltKind(setting);
    });
}

void cmdReceiver_SquelchLevel(const TestCommandBlock& command, TestCommandResult& result) {
    changeSquelch(result, [&command] {
        rx_SetChannelLevelOverride(static_cast<int16_t>(cctm_Value(command, 0)),
                                   static_cast<uint16_t>(cctm_Value(command, 1)),
                                   ctxParam_RxFrequency());
    });
}
