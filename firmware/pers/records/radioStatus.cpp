#include "pers/records/radioStatus.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "cp/audio/alertTones.h"
#include "cp/audio/audioPath.h"
#include "cp/channel/channelParams.h"
#include "cp/channel/presentChannel.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/task/cpMessages.h"
#include "gps/receiver/gpsFix.h"
#include "gps/reports/posReport.h"
#include "hal/dsp/dspCommands.h"
#include "pers/core/modes.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osTimer.h"
#include "rf/transmitter/txSupervision.h"
#include "storage/config/dbGet.h"
#include "storage/files/smlog.h"

namespace {

constexpr uint16_t FULL_RATE = 10'000;
constexpr uint16_t MOST_SAMPLES = 32;
constexpr uint16_t HIGHEST_BIT_ERRORS = 999;  // beyond these it isn't the test signal
constexpr uint16_t LOWEST_QUALITY = 9000;
constexpr uint32_t SENSE_LIMIT = 1280;
constexpr uintptr_t TEST_TONE = 1000;
constexpr int ERROR_NO_TEST_TONE = 1;

struct Average {
    uint32_t sum;
    uint16_t count;
};

constinit struct {
    Average bitErrors;
    Average quality;
    uint16_t lastQuality = QUALITY_NONE;
    int16_t signal = SIGNAL_VALUE_NONE;

    bool reportsRssi;
    bool reportsBitErrors;
    bool reportsQuality;
    SoftTimer* reportTimer;

    bool testsTransmission;
    TrunkCallRequest testCall;
    bool hasTestCall;
    uint8_t endOption;
} self{};

bool isTrunked() { return sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED; }
bool isInOperation() { return isTrunked() || sysman_GetModeHandlerIndex() == PERS_MODE_NORMAL; }

// --- Samples

void add(Average& average, uint16_t sample) {
    if (sample > FULL_RATE) return;
    if (average.count > MOST_SAMPLES) average = {};
    average.sum += sample;
    average.count++;
}

uint16_t take(Average& average, uint16_t lowest, uint16_t highest, uint16_t none) {
    const auto [sum, count] = std::exchange(average, {});
    if (count == 0 || sum / count < lowest || sum / count > highest) return none;
    return static_cast<uint16_t>(sum / count);
}

void addSample(uint16_t quality, uint16_t bitErrors) {
    self.lastQuality = quality;
    add(self.bitErrors, bitErrors);
    if (sysman_IsNormalOperation()) add(self.quality, quality);
}

uint16_t readQuality() {
    return sysman_IsNormalOperation() ? pers_ReadAverageB() : self.lastQuality;
}

void countBitErrors(bool on) {
    if (isInOperation()) dsp_Cmd81Select(on);
}

// --- A line on the serial port, again and again

uint16_t ifReported(bool isReported, uint16_t value, uint16_t none) {
    return isReported || value == none ? value : 0;
}

void report() {
    const int16_t signal = pers_GetSignalValue();
    const uint16_t rssi = signal == SIGNAL_VALUE_NONE ? UINT16_MAX : static_cast<uint16_t>(signal);
    sysman_SerialReports().postDiagnostic(
        ifReported(self.reportsRssi, rssi, UINT16_MAX),
        ifReported(self.reportsBitErrors, pers_ReadAverageA(), BIT_ERRORS_NONE),
        ifReported(self.reportsQuality, readQuality(), QUALITY_NONE));
}
void postReport() { osMsg_Call<report>(TASK_ID_PERS); }

void reportEvery(uint32_t periodMs) {
    if (!self.reportTimer) self.reportTimer = osTimer_CreateFunction(postReport);
    osTimer_Stop(self.reportTimer);
    if (periodMs != 0) return osTimer_StartPeriodic(self.reportTimer, periodMs);
    self.reportsRssi = self.reportsBitErrors = self.reportsQuality = false;
    countBitErrors(false);
}

// --- Answers

template <class Answer>
void answer(const PersMessage& question, Answer message) {
    pers_PostFor(pers_RequesterOf(question), message);
}

void answerValues(const StatusQuery& query, uint32_t first = 0, uint32_t second = 0) {
    answer(query, StatusValues{.measurement = query.value, .values = {first, second}});
}

void answerFrequencies(const StatusQuery& query) {
    if (isTrunked()) return osMsg_SendEvent(TASK_ID_CP, CP_MSG_TRUNK_CHANNEL_STATUS, 1);
    const uint32_t receiveHz = ctxParam_RxFrequency(), transmitHz = ctxParam_TxFrequency();
    if (query.value == MEASURE_FREQUENCIES) return answerValues(query, receiveHz, transmitHz);
    sysman_SerialReports().postFrequencies(receiveHz, transmitHz);
}

void answerPositionTexts(const StatusQuery& query) {
    StatusTexts message{};
    for (uint32_t i = 0; i < std::size(message.texts); i++) {
        const char* text = gps_ReceiverText(i);
        if (strlen(text) >= sizeof message.texts[i].text) sysErr_Record(1043, i);
        message.texts[i].set(text);
    }
    answer(query, message);
}

void answerSense(const StatusQuery& query) {
    uint16_t mean;
    answerValues(query, txSup_GetSenseMean(&mean) ? mean : 0, SENSE_LIMIT);
}

// --- The test transmission

void pressKey(bool pressed) { pers_PostRequest1c71(TransmitKey{.pressed = pressed}); }

// It would keep an alarm from being repeated, and from being ended.
bool mayTestTransmission() { return isTrunked() ? self.hasTestCall : !pers_AreBothFlagsSet(); }

void startTestTransmission() {
    if (!mayTestTransmission()) {
        return pers_PostRequest1c0fOwn(JobNotice{.result = {JOB_FAILED, TRUNK_JOB_UNOBTAINABLE}});
    }
    dsp_Cmd113Flag(true);
    self.testsTransmission = true;
    if (isTrunked()) return pers_Post(self.testCall);
    if (sysman_IsNormalOperation()) pressKey(true);
}

void endTestTransmission() {
    sysAux_EndDspFlag();
    if (isTrunked())
        pers_Post(CallControl{.operation = CALL_CONTROL_END, .option = self.endOption});
}

void playTestTone(bool on) {
    if (!on) {
        alertQ_HandleRequest({.action = ALERT_STOP_ALL});
        return osMsg_Call<audioPath_AbortAll>(TASK_ID_CP, nullptr);
    }
    const AudioItem tone = {.source = AUDIO_SRC_DSP_TONE, .params = {.argument = TEST_TONE}};
    const AudioPathAnswer result = audioPath_Enqueue(1, &tone);
    if (result != AUDIO_PATH_PLAYS) sysErr_Record(ERROR_NO_TEST_TONE, result);
}

}  // namespace

void pers_PostMeasurementSample(uint16_t quality, uint16_t bitErrors) {
    osMsg_Call<addSample>(TASK_ID_PERS, quality, bitErrors);
}
uint16_t pers_ReadAverageA() {
    return take(self.bitErrors, 0, HIGHEST_BIT_ERRORS, BIT_ERRORS_NONE);
}
uint16_t pers_ReadAverageB() { return take(self.quality, LOWEST_QUALITY, FULL_RATE, QUALITY_NONE); }

uint8_t pers_StatusLevel() {
    const bool isMeasured = isTrunked() || dbGet_IsDmrChannel(radioSvc_QueryProviderValue16());
    if (!isMeasured || self.lastQuality > FULL_RATE) return STATUS_LEVEL_NONE;
    return static_cast<uint8_t>((self.lastQuality + 50) / 100);
}

int16_t pers_GetSignalValue() {
    return isTrunked() || !txSup_WasTransmitting() ? self.signal : SIGNAL_VALUE_NONE;
}
void pers_SetSignalName(int16_t value) { self.signal = value; }

void pers_OnRadioStatusQuery(const StatusQuery& query) {
    switch (query.value) {
        case MEASURE_BIT_ERRORS:
            return answerValues(query, pers_ReadAverageA());
        case MEASURE_FREQUENCIES:
        case MEASURE_FREQUENCIES_TO_PORT:
            return answerFrequencies(query);
        case MEASURE_QUALITY:
            return answerValues(query, readQuality());
        case MEASURE_TRUNK_CHANNEL:
            if (isTrunked()) return osMsg_SendEvent(TASK_ID_CP, CP_MSG_TRUNK_CHANNEL_STATUS, 0);
            break;
        case MEASURE_POSITION_TEXTS:
            return answerPositionTexts(query);
        case MEASURE_ANTENNA:
            return answerSense(query);
        case MEASURE_SUPPLY:
            return answerValues(query, txSup_GetSupplyReading());
        case MEASURE_SATELLITES:
            return posReport_SetContinuous(true);
        case MEASURE_REPORT_PERIOD:
            return reportEvery(query.periodMs);
        case MEASURE_NOTHING:
            return;
    }
    answerValues(query);
}

void pers_OnMeasureControl(const MeasureControl& control) {
    if (control.off > 1) {
        sysErr_Record(863, control.value, control.off);
        return;
    }
    const bool on = control.off == 0;
    switch (control.value) {
        case MEASURE_TEST_CALL:
            return on ? startTestTransmission() : endTestTransmission();
        case MEASURE_BIT_ERRORS:
            return countBitErrors(on);
        case MEASURE_TEST_TONE:
            return playTestTone(on);
        case MEASURE_OWN_SPEAKER:
            return osMsg_Call<audioPathClient_Request>(TASK_ID_CP, on);
        case MEASURE_REPORT_RSSI:
            self.reportsRssi = on;
            return;
        case MEASURE_REPORT_BIT_ERRORS:
            self.reportsBitErrors = on;
            return countBitErrors(on);
        case MEASURE_REPORT_QUALITY:
            self.reportsQuality = on;
            return;
    }
}

void pers_OnRecordControl(const RecordControl& control) {
    RecordState state{.operation = control.operation};
    switch (control.operation) {
        case RECORDS_START:
            state.hasFailed = !smlog_EnableLogging();
            break;
        case RECORDS_STOP:
            smlog_DisableLogging();
            break;
        case RECORDS_ASK:
            state.state = smlog_IsLoggingEnabled() ? RECORDS_ARE_ON : RECORDS_ARE_OFF;
            break;
    }
    pers_PostFor({control.receiverUnit, control.receiverHost}, state);
}

void sysAux_StoreRecord16(const TrunkAddressParts& address, const TrunkChoice& choice) {
    self.testCall = {.flags = TRUNK_CALL_GROUP, .address = address, .choice = choice};
    self.hasTestCall = address.scheme != TRUNK_SCHEME_NONE;
}
void sysAux_SetByte(uint8_t option) { self.endOption = option; }

void sysAux_OnModeEvent(uint32_t jobClass, uint32_t code) {
    if (self.testsTransmission && jobClass == JOB_CONNECTED && isTrunked()) return pressKey(true);
    if (jobClass == JOB_FAILED || code == JOB_CALL_OVER) sysAux_EndDspFlag();
}

void sysAux_EndDspFlag() {
    if (!std::exchange(self.testsTransmission, false)) return;
    pressKey(false);
    dsp_Cmd113Flag(false);
}
