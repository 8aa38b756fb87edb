#include "service/sercmd/serParameters.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

#include "cp/task/cpMessages.h"
#include "hal/controls/boardInputs.h"
#include "pers/channel/channelUsers.h"
#include "pers/core/everyMode.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/transmitting.h"
#include "platform/osTimer.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serReports.h"
#include "settings/systems.h"
#include "storage/config/paramDb.h"

namespace {

constinit struct {
    bool hasVolume;
    bool silencesSpeaker;  // as others may, too
    bool choosesPower;
    uint64_t heldKeys;  // a bit for each
    uint32_t timedKey;
    SoftTimer* keyTimer;
} self{};

struct Value {
    uint32_t number;
    size_t digits;
};

SerResult setSwitch(bool& on, uint32_t code) {
    if (code > 1) return SER_BAD_VALUE;
    on = code == 1;
    return SER_DONE;
}

// --- Parameter 0: the digit of a group, and a code within it

SerResult refuseGroup0(SerCmdLink& link, uint32_t) {
    const bool isBusy = pers_AreBothFlagsSet() || pers_IsChannelActivityOn();
    return link.normalOperation && isBusy ? SER_NOT_NOW : SER_NOT_AVAILABLE;
}

SerResult takeVolume(SerCmdLink&, uint32_t code) {
    if (code > 1) return SER_BAD_VALUE;
    const bool had = std::exchange(self.hasVolume, code == 1);
    if (had == self.hasVolume) return SER_DONE;
    if (self.hasVolume) {
        pers_PostFor({0, REQUESTER_SERIAL.host}, RemoteVolume{});
    } else {
        osMsg_SendEvent(TASK_ID_PERS, PERS_REMOTE_VOLUME_OFF);
    }
    return SER_DONE;
}

SerResult setVolume(SerCmdLink&, uint32_t step) {
    constexpr uint32_t STEPS = 25;
    if (!self.hasVolume) return SER_NOT_AVAILABLE;
    if (step > STEPS) return SER_BAD_VALUE;
    const auto level = static_cast<uint8_t>(step * UINT8_MAX / STEPS);
    pers_PostFor(REQUESTER_SERIAL, VolumeRequest{.unit = baseLib_OwnUnitAddress(), .level = level});
    return SER_DONE;
}

SerResult reportCallsToOthers(SerCmdLink& link, uint32_t code) {
    return link.normalOperation ? setSwitch(link.reports.callsToOthers, code) : SER_NOT_AVAILABLE;
}

SerResult reportEvents(SerCmdLink& link, uint32_t code) {
    enum : uint32_t { KEYS_ON = 2, KEYS_OFF, AUDIO_ON, AUDIO_OFF };
    if (code == KEYS_ON || code == KEYS_OFF) return setSwitch(link.reports.keys, code == KEYS_ON);
    if (code != AUDIO_ON && code != AUDIO_OFF) return setSwitch(link.reports.events, code);
    serCmd_ReportAudio(code == AUDIO_ON);
    return SER_DONE;
}

SerResult reportChannel(SerCmdLink& link, uint32_t code) {
    enum : uint32_t { NOTHING, CHANNEL_ON, CHANNEL_NOW, NAME_OFF, BOTH_ON, NAME_NOW };
    if (!link.normalOperation && code != CHANNEL_NOW) return SER_NOT_AVAILABLE;
    SerReportSwitches& reports = link.reports;
    switch (code) {
        case NOTHING:
        case BOTH_ON:
            reports.channel = reports.channelName = code == BOTH_ON;
            return SER_DONE;
        case CHANNEL_ON:
            reports.channel = true;
            return SER_DONE;
        case NAME_OFF:
            reports.channelName = false;
            return SER_DONE;
        case CHANNEL_NOW:
            osMsg_SendEvent(TASK_ID_PERS, NOTICE_TELL_CHANNEL);
            return SER_DONE;
        case NAME_NOW:
            osMsg_SendEvent(TASK_ID_PERS, NOTICE_TELL_CHANNEL_NAME);
            return SER_DONE;
    }
    return SER_BAD_VALUE;
}

SerResult allowExtended(SerCmdLink& link, uint32_t code) {
    const SerResult result = setSwitch(link.extended, code);
    if (result == SER_DONE) serCmd_ForwardChannel15(link.extended);
    return result;
}

SerResult choosePower(SerCmdLink& link, uint32_t code) {
    constexpr uint32_t HIGHEST = 5, GIVE_BACK = 9, CHANNELS_OWN = 7;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    if (code <= HIGHEST) osMsg_Send(TASK_ID_CP, TxPowerChoice{.level = code, .chosen = 1});
    if (code == GIVE_BACK) osMsg_Send(TASK_ID_CP, TxPowerChoice{.level = CHANNELS_OWN});
    self.choosesPower |= code <= HIGHEST;
    return SER_DONE;
}

SerResult pressModeKey(SerCmdLink&, uint32_t) {  // of a radio with trunked systems
    constexpr uint32_t KEY_FUNCTION = 35;
    if (paramDb_RecordCount(table_system) == 0) return SER_NOT_AVAILABLE;
    if (sysman_IsInEmergency()) return SER_NOT_NOW;
    pers_PostFor(REQUESTER_SERIAL, FunctionKeyRequest{.keyFunction = KEY_FUNCTION});
    return SER_DONE;
}

SerResult forwardTexts(SerCmdLink&, uint32_t code) {
    if (code > 1) return SER_BAD_VALUE;
    osMsg_Send(TASK_ID_PERS, TextsForwarded{.on = code});
    return SER_DONE;
}

constexpr SerResult (*controlGroups[10])(SerCmdLink& link, uint32_t code) = {
    refuseGroup0,  takeVolume,    setVolume,   reportCallsToOthers, reportEvents,
    reportChannel, allowExtended, choosePower, pressModeKey,        forwardTexts,
};

// Two of the groups have no codes.
SerResult serCmd_ParamControlCode(SerCmdLink& link, Value value) {
    if (value.digits < 1 || value.digits > 3) return SER_BAD_VALUE;
    constexpr uint32_t codesOfGroup[] = {1, 10, 100};
    const uint32_t codes = codesOfGroup[value.digits - 1];
    const auto run = controlGroups[value.number / codes];
    const bool standsAlone = run == refuseGroup0 || run == pressModeKey;
    if (standsAlone != (value.digits == 1)) return SER_BAD_VALUE;
    return run(link, value.number % codes);
}

// --- Parameter 3: a key of the keypad

void releaseTimedKey() { serCmd_SendKey(self.timedKey, false); }
void postReleaseKey() { osMsg_Call<releaseTimedKey>(TASK_ID_PERS); }

std::optional<uint32_t> keyOf(uint32_t choice) {
    constexpr uint8_t NONE = 0xFF, SIDE_KEY = 8;
    constexpr uint32_t INPUT_OF_SIDE_KEY = 20;
    constexpr uint8_t keys[] = {0,  NONE, NONE, 3,  4,  5,  6,  7,  SIDE_KEY, NONE, NONE, 30, 31,
                                11, 12,   13,   14, 15, 16, 17, 18, 19,       20,   21,   22};
    if (choice >= std::size(keys) || keys[choice] == NONE) return std::nullopt;
    if (keys[choice] == SIDE_KEY && periph_InputTest(INPUT_OF_SIDE_KEY) == INPUT_UNWIRED) {
        return std::nullopt;
    }
    return keys[choice];
}

// With up to three digits the last one says for how long, else four do.
SerResult serCmd_ParamKeyPress(SerCmdLink&, Value value) {
    constexpr uint32_t RELEASE = 0;
    constexpr uint16_t durationsMs[10] = {0, 125, 250, 375, 490, 625, 750, 875, 1000, 0};
    if (!self.keyTimer) self.keyTimer = osTimer_CreateFunction(postReleaseKey);
    if (osTimer_IsRunning(self.keyTimer)) return SER_NOT_NOW;
    const bool isShort = value.digits <= 3;
    const uint32_t durations = isShort ? 10 : 10'000;
    const uint32_t duration = value.number % durations;
    const auto key = keyOf(value.number / durations);
    if (!key) return SER_BAD_VALUE;
    self.timedKey = *key;
    const uint32_t ms = isShort ? durationsMs[duration] : duration;
    if (ms != 0) osTimer_Start(self.keyTimer, ms);
    serCmd_SendKey(*key, !isShort || duration != RELEASE);
    return SER_DONE;
}

// --- The other parameters

SerResult serCmd_ParamReportSwitches(SerCmdLink& link, Value value) {
    if (link.dataMode || !sdl_IsEnabled()) return SER_NOT_AVAILABLE;
    bool* const switches[] = {&link.reports.messages, &link.sendsIdentity, &link.takesIdentity};
    const uint32_t which = value.number / 10;
    const SerResult result = setSwitch(*switches[which], value.number % 10);
    if (result == SER_DONE && which != 0) {
        dataLinkFe_SetHeaderOptions(link.sendsIdentity, link.takesIdentity);
    }
    return result;
}

SerResult serCmd_ParamCallControl(SerCmdLink&, Value value) {
    const SerEmergencyState emergency = serCmd_EmergencyState();
    if (value.number > EMERGENCY_CANCEL) {
        pers_PostFor(REQUESTER_SERIAL, ControllerCallSetup{.subject = 5});
        return SER_DONE;
    }
    const EmergencyRequestCode code{value.number};
    const bool isFirst = emergency == SER_NO_EMERGENCY || alarmMon_HasCalledSilently();
    if (code == EMERGENCY_CANCEL && emergency == SER_NO_EMERGENCY) return SER_NOT_AVAILABLE;
    // It would end the one that runs, and whoever asks twice means it all the more.
    if (code == EMERGENCY_TOGGLE && !isFirst) return SER_NOT_NOW;
    if (code == EMERGENCY_SILENT && emergency == SER_EMERGENCY_CALLS) return SER_NOT_NOW;
    pers_PostFor(REQUESTER_SERIAL, EmergencyRequest{.code = code});
    return SER_DONE;
}

SerResult serCmd_ParamMode1C0B(SerCmdLink&, Value value) {  // for the display
    constexpr UnitNotice notices[] = {
        {.subject = UNIT_SHOWS_HOME, .value = UNIT_BEGINS, .secondValue = UNIT_BEGINS},
        {.subject = UNIT_SUBJECT_6, .value = UNIT_BEGINS, .secondValue = UNIT_BEGINS},
        {.subject = UNIT_SHOWS_HOME, .value = UNIT_ENDS, .secondValue = UNIT_ENDS},
    };
    pers_PostFor(REQUESTER_SERIAL, notices[value.number]);
    return SER_DONE;
}

SerResult serCmd_ParamNotice2838(SerCmdLink&, Value value) {  // silences the speaker
    if (value.number > 1) return SER_UNKNOWN;
    self.silencesSpeaker = value.number == 1;
    pers_PostFor(REQUESTER_SERIAL, SerialAudio{.choice = value.number});
    return SER_DONE;
}

SerResult serCmd_ParamDataModeReports(SerCmdLink& link, Value value) {
    return setSwitch(link.withholdsReports, value.number);
}

SerResult serCmd_ParamCpOption(SerCmdLink&, Value value) {  // data need the channel's tone
    dataLinkFe_SetRxCheck(value.number == 1);
    return SER_DONE;
}

SerResult serCmd_ParamRequest1C5B(SerCmdLink&, Value value) {  // hears all (monitor)
    const FunctionAction action = value.number == 1 ? FUNCTION_ON : FUNCTION_OFF;
    pers_PostFor(REQUESTER_SERIAL,
                 FunctionRequest{.function = FUNCTION_MONITOR_TIMED, .action = action});
    return SER_DONE;
}

// PTT. In a call for help only the radio's own key takes over the microphone that is open at times.
SerResult serCmd_ParamNotice2837(SerCmdLink&, Value value) {
    constexpr uint32_t TALK_KEY = 0;
    const bool isKeyDown = self.heldKeys >> TALK_KEY & 1;
    const bool usesKey =
        value.number == 1 ? serCmd_EmergencyState() != SER_NO_EMERGENCY : isKeyDown;
    if (usesKey) {
        pers_EndSerialTalk();
        serCmd_SendKey(TALK_KEY, value.number == 1);
        return SER_DONE;
    }
    pers_PostFor({4, REQUESTER_SERIAL.host}, SerialKey{.pressed = value.number});
    return SER_DONE;
}

SerResult serCmd_ParamUnsupported(SerCmdLink&, Value) { return SER_UNKNOWN; }

struct SerialParameterRow {
    uint32_t parameter;
    uint32_t highest;
    bool conventionalOnly;
    SerResult (*set)(SerCmdLink& link, Value value);
};
constexpr SerialParameterRow parameters[] = {
    {0, 999, false, serCmd_ParamControlCode},   {1, 21, true, serCmd_ParamReportSwitches},
    {2, 3, true, serCmd_ParamCallControl},      {3, 33999, false, serCmd_ParamKeyPress},
    {4, 2, false, serCmd_ParamMode1C0B},        {5, 3, true, serCmd_ParamNotice2838},
    {6, 1, true, serCmd_ParamDataModeReports},  {7, 1, true, serCmd_ParamCpOption},
    {8, 1, false, serCmd_ParamRequest1C5B},     {9, 1, true, serCmd_ParamNotice2837},
    {11, 2025, false, serCmd_ParamUnsupported},
};

}  // namespace

void serCmd_SendKey(uint32_t key, bool pressed) {
    const uint64_t bit = uint64_t{1} << key;
    self.heldKeys = pressed ? self.heldKeys | bit : self.heldKeys & ~bit;
    pers_PostFor(REQUESTER_SERIAL, KeyPress{.key = key, .pressed = pressed});
}

void serCmd_LetGo(SerCmdLink& link) {
    while (self.heldKeys != 0) {
        serCmd_SendKey(static_cast<uint32_t>(std::countr_zero(self.heldKeys)), false);
    }
    takeVolume(link, 0);
    if (!link.normalOperation) return;
    pers_EndSerialTalk();
    if (self.silencesSpeaker) serCmd_ParamNotice2838(link, {});
    // Low power that the user has chosen since holds.
    if (std::exchange(self.choosesPower, false)) osMsg_Send(TASK_ID_CP, TxPowerChoice{});
}

SerResult serCmd_CmdParameter(SerCmdLink& link, std::string_view payload) {
    const auto parameter = serPayload_Hex(payload, 0, 1);
    const auto number = serPayload_Decimal(payload, 1);
    if (!parameter || !number) return SER_BAD_VALUE;
    const auto* row = std::ranges::find(parameters, *parameter, &SerialParameterRow::parameter);
    if (row == std::end(parameters) || number > row->highest) return SER_BAD_VALUE;
    if (row->conventionalOnly && !link.normalOperation) return SER_NOT_AVAILABLE;
    return row->set(link, {*number, payload.size() - 1});
}
