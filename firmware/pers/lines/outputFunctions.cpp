#include "pers/lines/outputFunctions.h"

#include <utility>

#include "hal/board/ioLine.h"
#include "pers/core/modes.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/lines/lineService.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "storage/config/dbGet.h"

namespace {

enum : int {
    ERROR_REQUESTED_FUNCTION = 450,
    ERROR_ASKED_FUNCTION = 631,
    ERROR_NO_OUTPUT = 633,
    ERROR_SET_FUNCTION = 721,
    ERROR_BUSY_WHILE_TRUNKED = 1107,
    ERROR_FREE_WHILE_TRUNKED = 1120,
    ERROR_PUBLIC_ADDRESS_STATE = 1274,
    ERROR_MONITOR_STATE = 1291,
    ERROR_AUTO_ZONE_STATE = 1305,
};
constexpr uint32_t REFRESH_MS = 1000;  // the user interface listens by then

struct Output {
    uint32_t line;  // 0: none
    uint32_t mirror;
    uint16_t record;
    bool toggles;
    bool isOn;
};

constinit struct {
    Output outputs[OUTPUT_FN_COUNT];
    RemoteLineSetting remote;  // line 0: there is none
    bool isRemoteActive;
    bool isRemoteAnnounced;
    bool hasToldOfNoOutput;
    SoftTimer* offDelay;
    bool goesOffLater;
    bool transmits;
} self{};

bool isUsersOwn(uint32_t function) {
    return (function >= 13 && function <= 16) || function == 48 || function == 49;
}

void report(OutputReport message) {
    if (!isUsersOwn(message.function)) return;
    const Output& output = self.outputs[message.function];
    message.isOn = output.isOn;
    message.name.length =
        static_cast<uint8_t>(paramDb_ReadText(ioLine_name, output.record, message.name.text));
    pers_PostFor(REQUESTER_LINES, message);
}

void tellRemoteState() {
    pers_PostFor(REQUESTER_LINES,
                 RemoteOutputState{.line = self.remote.line, .active = self.isRemoteActive});
}

// --- Outputs that toggle are as they were before the radio went off

bool isKept(const Output& output) { return output.toggles && ioLine_IsSystemLineId(output.line); }

void tellRestored() {
    for (uint32_t function = 0; function < OUTPUT_FN_COUNT; function++) {
        const Output& output = self.outputs[function];
        if (!isKept(output) || !output.isOn) continue;
        report({.function = function, .hasChanged = true, .isPress = true, .isToBeShown = true});
        ioFn_NoteChange(output.line);
    }
}

// --- Requests

void onRequest(const OutputRequest& request) {
    constexpr uint32_t OF_RADIO = 0, OF_QUESTION = 2, OF_USER = 3;
    if (dbGet_FlagB()) return;
    const uint32_t function = request.function;
    const bool toggles = outFn_IsToggle(function);
    bool counts = false;
    if (request.requestKind == 0) {
        counts = !toggles || request.origin == (request.flag ? OF_USER : OF_RADIO);
        if (!counts && request.origin == OF_QUESTION) {
            report({.function = function, .isPress = true, .isToBeShown = true});
        }
    } else if (request.requestKind == 1) {
        if (function >= OUTPUT_FN_COUNT) {
            sysErr_Record(ERROR_REQUESTED_FUNCTION, function);
            return;
        }
        counts = !toggles || !isUsersOwn(function) || request.origin == OF_USER;
    }
    if (counts) outFn_Request(function, request.active != 0);
}

void onOffDelay() {
    if (self.goesOffLater && !osTimer_IsRunning(self.offDelay))
        outFn_Request(OUTPUT_FN_TRUNKED_CALL, false);
}

void onTimed(TimedOutput request) {
    const Output& output = self.outputs[OUTPUT_FN_TRUNKED_CALL];
    if (output.line == 0 || request > TIMED_OUTPUT_OFF) return;
    const uint32_t delayMs = paramDb_ReadField(ioLine_offDelayMs, output.record);
    self.goesOffLater = request == TIMED_OUTPUT_OFF_LATER && delayMs != 0;
    if (self.goesOffLater) return osTimer_Start(self.offDelay, delayMs);
    osTimer_Stop(self.offDelay);
    outFn_Request(OUTPUT_FN_TRUNKED_CALL, request == TIMED_OUTPUT_ON);
}

// --- What outputs follow

template <OutputFunction Function, bool On>
void set() {
    outFn_Request(Function, On);
}

void onUnitNotice(const UnitNotice& notice) {
    if (notice.subject == UNIT_KILLED || notice.subject == UNIT_STUNNED)
        outFn_Request(OUTPUT_FN_DISABLED, notice.secondValue == UNIT_BEGINS);
}

void onJob(const JobNotice& notice) {
    if (!sysman_IsNormalOperation()) return;
    const JobResult& result = notice.result;
    if (result.jobClass == JOB_CLEARED && result.code == JOB_CALL_OVER)
        set<OUTPUT_FN_IN_CALL, false>();
    if (result.jobClass == JOB_CONNECTED) set<OUTPUT_FN_IN_CALL, true>();
}

void onFunction(const FunctionIndication& indication) {
    constexpr uint8_t MONITOR_STAYS = 3;
    constexpr struct {
        RadioFunction function;
        OutputFunction output;
        int error;
    } followers[] = {
        {FUNCTION_PUBLIC_ADDRESS, OUTPUT_FN_PUBLIC_ADDRESS, ERROR_PUBLIC_ADDRESS_STATE},
        {FUNCTION_MONITOR_TIMED, OUTPUT_FN_MONITOR, ERROR_MONITOR_STATE},
        {FUNCTION_MONITOR_HELD, OUTPUT_FN_MONITOR, ERROR_MONITOR_STATE},
        {FUNCTION_AUTO_ZONE, OUTPUT_FN_AUTO_ZONE, ERROR_AUTO_ZONE_STATE},
    };
    for (const auto& [function, output, error] : followers) {
        if (function != indication.function) continue;
        if (indication.state > FUNCTION_IS_OFF) {
            sysErr_Record(error, indication.state);
        } else if (output != OUTPUT_FN_MONITOR || indication.value != MONITOR_STAYS) {
            outFn_Request(output, indication.state == FUNCTION_IS_ON);
        }
    }
}

// The beginning is told twice, which would turn a toggling output back.
void onTransmitter(const TransmitNotice& notice) {
    const bool on = notice.on == 1;
    if (notice.on > 1 || std::exchange(self.transmits, on) == on) return;
    outFn_Request(OUTPUT_FN_TRANSMITS, on);
}

void onCondition(const NetworkState& notice) {
    const bool isOutOfLock = notice.state == NETWORK_SYNTH_OUT_OF_LOCK;
    if (notice.bearer != 0 || (notice.state != NETWORK_SYNTH_LOCKED && !isOutOfLock)) return;
    outFn_Request(OUTPUT_FN_OUT_OF_LOCK, isOutOfLock);
}

void onChannelBusy() {
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) sysErr_Record(ERROR_BUSY_WHILE_TRUNKED);
    set<OUTPUT_FN_CHANNEL_BUSY, true>();
}

void onChannelFree() {
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) sysErr_Record(ERROR_FREE_WHILE_TRUNKED);
    set<OUTPUT_FN_CHANNEL_BUSY, false>();
    set<OUTPUT_FN_DATA_ARRIVES, false>();
}

constexpr MsgRow events[] = {
    on<UnitNotice::ID, onUnitNotice>,
    on<JobNotice::ID, onJob>,
    on<FunctionIndication::ID, onFunction>,
    on<TransmitNotice::ID, onTransmitter>,
    on<NetworkState::ID, onCondition>,
    on<OutputRequest::ID, onRequest>,
    on<NOTICE_CHANNEL_BUSY, onChannelBusy>,
    on<NOTICE_CHANNEL_FREE, onChannelFree>,
    on<NOTICE_SPEAKER_ON, set<OUTPUT_FN_SPEAKER, true>>,
    on<NOTICE_SPEAKER_OFF, set<OUTPUT_FN_SPEAKER, false>>,
    on<NOTICE_PUBLIC_ADDRESS_ON, set<OUTPUT_FN_PUBLIC_ADDRESS, true>>,
    on<NOTICE_PUBLIC_ADDRESS_OFF, set<OUTPUT_FN_PUBLIC_ADDRESS, false>>,
    on<NOTICE_DATA_ARRIVES, set<OUTPUT_FN_DATA_ARRIVES, true>>,
    on<NOTICE_DATA_OVER, set<OUTPUT_FN_DATA_ARRIVES, false>>,
    on<NOTICE_TONE_BURST_OPENS, set<OUTPUT_FN_TONE_BURST, true>>,
    on<NOTICE_TONE_BURST_CLOSES, set<OUTPUT_FN_TONE_BURST, false>>,
};

}  // namespace

bool outFn_LoadLine(uint32_t id, uint16_t record) {
    const uint32_t function = paramDb_ReadField(ioLine_function, record);
    const uint32_t level = paramDb_ReadField(ioLine_activeLevel, record);
    const bool toggles = function != OUTPUT_FN_NONE && paramDb_ReadField(ioLine_toggles, record);
    if (function >= OUTPUT_FN_COUNT || self.outputs[function].line != 0) return false;
    if (ioLine_IsSystemLineId(id)) {
        if (ioLine_OpenOutput(ioLine_FromSystemLineId(id), level) != IO_LINE_OK) return false;
        if (!toggles) outFn_DriveLine(id, false);
    } else {
        if (self.remote.line != 0) return false;
        self.remote = {.line = id, .activeLevel = level, .isOutput = 1};
    }
    if (function != OUTPUT_FN_NONE) {
        self.outputs[function] = {id, paramDb_ReadField(ioLine_mirror, record), record, toggles};
    }
    return true;
}

void outFn_Init() {
    self.offDelay = osTimer_CreateFunction([] { osMsg_Call<onOffDelay>(TASK_ID_PERS); });
    uint32_t kept = 0;
    for (const Output& output : self.outputs) {
        if (isKept(output)) kept |= 1u << ioLine_FromSystemLineId(output.line);
    }
    if (kept == 0) return;
    ioLine_RestoreOutputs(kept);
    for (Output& output : self.outputs) {
        if (!isKept(output)) continue;
        output.isOn = ioLine_IsOutputActive(ioLine_FromSystemLineId(output.line));
        outFn_DriveLine(output.mirror, output.isOn);
    }
    osTimer_Start(osTimer_CreateFunction([] { osMsg_Call<tellRestored>(TASK_ID_PERS); }),
                  REFRESH_MS);
}

void outFn_AnnounceRemoteOutput() {
    if (self.remote.line == 0) return;
    self.isRemoteAnnounced = true;
    pers_PostFor(REQUESTER_LINES, self.remote);
    tellRemoteState();
}

void outFn_Set(uint32_t function, bool on, bool isPress, bool isToBeShown) {
    if (function >= OUTPUT_FN_COUNT) {
        sysErr_Record(ERROR_SET_FUNCTION, function);
        return;
    }
    Output& output = self.outputs[function];
    if (output.line == 0) return;
    const bool wasOn = output.isOn;
    output.isOn = isPress && output.toggles ? wasOn != on : on;
    outFn_DriveLine(output.mirror, output.isOn);
    outFn_DriveLine(output.line, output.isOn);
    if (output.isOn == wasOn) return;
    report({.function = function,
            .hasChanged = true,
            .isPress = isPress,
            .followsPress = isPress && !output.toggles,
            .isToBeShown = isToBeShown});
    ioFn_NoteChange(output.line);
}

void outFn_Request(uint32_t function, bool on) { outFn_Set(function, on, true, true); }

void outFn_DriveLine(uint32_t id, bool active) {
    if (id == 0) return;
    if (id == self.remote.line) {
        self.isRemoteActive = active;
        if (self.isRemoteAnnounced) tellRemoteState();
    } else if (ioLine_Drive(ioLine_FromSystemLineId(id), active) != IO_LINE_OK &&
               !self.hasToldOfNoOutput) {
        self.hasToldOfNoOutput = true;
        sysErr_Record(ERROR_NO_OUTPUT, id);
    }
}

uint32_t outFn_GetLine(uint32_t function) {
    if (function < OUTPUT_FN_COUNT) return self.outputs[function].line;
    sysErr_Record(ERROR_ASKED_FUNCTION, function);
    return 0;
}

bool outFn_IsToggle(uint32_t function) {
    return function < OUTPUT_FN_COUNT && self.outputs[function].toggles;
}

void outFn_OnEvent(const TaskMessageBody& body) { osMsg_Dispatch<events>(body); }

void outFn_PostTimed(TimedOutput request) { osMsg_Call<onTimed>(TASK_ID_PERS, request); }
