#include "cp/speaker/outputProfile.h"

#include <iterator>
#include <optional>
#include <utility>

#include "cp/audio/audioCfg.h"
#include "cp/audio/btAudio.h"
#include "cp/channel/channelBusy.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/speaker/audioProf.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpMessages.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/osBoot.h"
#include "settings/controls.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t PROFILES = 4;  // of three talk keys and of none
constexpr uint32_t PROFILE_ACCESSORY = 1, PROFILE_HEADSET = 2, PROFILE_NONE_TALKS = 3;
constexpr uint32_t USER_INTERFACE_CHANNEL = 2;

enum Condition : uint8_t {
    WHILE_SOMEBODY_TALKS,
    WHILE_BUSY,
    WHILE_SIGNAL_IS_THERE,
    WHILE_HEARD,
    WHILE_NOBODY_TALKS,
    WHILE_BUSY_IN_HUNT = 6,
    WHILE_AUDIO_WANTED,  // output 2 only
};

struct Output {
    uint8_t line;  // signal point of the DSP; 0: none
    uint8_t drive;
    uint8_t condition;
};
struct OutputProfile {
    TalkAudio mode;
    bool automatic;
    Output output1;
    Output output2;
};

// By the codes of the personality.
constexpr uint8_t lines[] = {0, 1,  2,  3,  4,  6,  7,  9,  10, 12, 14, 15, 16, 17, 0, 0,
                             0, 20, 21, 24, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 0};
constexpr uint8_t drives[] = {0, 1, 3, 2, 6, 7};

constinit struct {
    OutputProfile profiles[PROFILES];
    uint32_t profile = PROFILE_NONE_TALKS;
    TalkAudio mode = AUDIO_OF_RADIO;
    std::optional<TalkAudio> clientMode;  // in its place, until it ends or another one is chosen
    bool output1On;
    bool output2On;
    bool modeOption;
    bool linesOff;  // until the next start

    uint16_t postedMask;
    uint16_t stickyMask;
    uint16_t formerMask;

    bool overridden;
    TalkAudio modeBefore;
    TalkAudio profileModeBefore;

    uint32_t routeActivity;
    bool refreshPending;
} self{};

constexpr uint16_t bitOf(OutputMaskBit bit) { return static_cast<uint16_t>(1u << bit); }
uint16_t mask() { return self.postedMask | self.stickyMask; }

// --- The personality

template <size_t Count>
uint8_t decode(const uint8_t (&values)[Count], ParamField field, uint16_t path) {
    const uint32_t code = paramDb_ReadField(field, path);
    if (code < Count) return values[code];
    sysErr_Record(131, code, Count);
    return 0;
}

Output readOutput(uint16_t path, ParamField line, ParamField drive, ParamField condition) {
    return {.line = self.linesOff ? uint8_t{0} : decode(lines, line, path),
            .drive = decode(drives, drive, path),
            .condition = static_cast<uint8_t>(paramDb_ReadField(condition, path))};
}

uint16_t pathOf(uint32_t profile) {
    if (profile == PROFILE_NONE_TALKS) return 0;
    const uint32_t path = paramDb_ReadField(transmitKey_audio, static_cast<uint16_t>(profile));
    if (path < paramDb_RecordCount(table_audioPath)) return static_cast<uint16_t>(path);
    sysErr_Record(131, path, profile);
    return 0;
}

OutputProfile readProfile(uint32_t profile) {
    const uint16_t path = pathOf(profile);
    const auto mode = static_cast<TalkAudio>(paramDb_ReadField(audioPath_talkAudio, path));
    const bool automatic = mode == AUDIO_AUTOMATIC;
    const TalkAudio own = profile == PROFILE_ACCESSORY ? AUDIO_OF_ACCESSORY : AUDIO_OF_RADIO;
    return {.mode = automatic ? own : mode,
            .automatic = automatic,
            .output1 = readOutput(path, audioPath_firstLine, audioPath_firstDrive,
                                  audioPath_firstCondition),
            .output2 = readOutput(path, audioPath_secondLine, audioPath_secondDrive,
                                  audioPath_secondCondition)};
}

// Where a selector chooses channels, its lines are no outputs.
bool selectorTakesLines(bool trunked) {
    const bool first = !trunked || osTask_BootArgByte() == '%';
    const uint32_t used = paramDb_ReadField(selectorInput_profile);
    return used != 0 && used != (first ? 1 : 2);
}

// --- The outputs

bool isMet(uint8_t condition, bool isOutput2) {
    const bool busy = chanStat_IsBusy();
    switch (condition) {
        case WHILE_SOMEBODY_TALKS:
            return self.profile != PROFILE_NONE_TALKS;
        case WHILE_BUSY:
            return busy && rxUnmute_HuntHold() != HUNT_HOLD_IDLE;
        case WHILE_SIGNAL_IS_THERE:
            return busy && rxUnmute_HuntHold() != HUNT_HOLD_IDLE &&
                   (!subSig_DecoderActive() || subSig_DecoderResult() == SUB_SIG_PRESENT);
        case WHILE_HEARD:
            return !rxUnmute_IsMuted();
        case WHILE_NOBODY_TALKS:
            return self.profile == PROFILE_NONE_TALKS;
        case WHILE_BUSY_IN_HUNT:
            return busy && rxUnmute_HuntHold() == HUNT_HOLD_IN_CALL;
        case WHILE_AUDIO_WANTED:
            return isOutput2 && audioChan_AnyRequested() &&
                   !audioArb_OwnerChannelIs(USER_INTERFACE_CHANNEL);
    }
    return false;
}

// Forced both on and off, it obeys whoever came last.
bool isOn(bool before, bool conditionMet, OutputMaskBit off, OutputMaskBit on, uint16_t changed) {
    const bool forcedOff = mask() & bitOf(off), forcedOn = mask() & bitOf(on);
    if (!forcedOff && !forcedOn) return conditionMet;
    if (!forcedOff || !forcedOn) return forcedOn;
    if (changed & bitOf(on)) return true;
    return changed & bitOf(off) ? false : before;
}

void applyMode() {
    const TalkAudio mode = self.clientMode.value_or(self.mode);
    audioProf_SetVariant(mode);
    switch (mode) {
        case AUDIO_OF_RADIO:
            return audioMode_Set0();
        case AUDIO_OF_ACCESSORY:
            return audioMode_Set1();
        case AUDIO_OF_HEADSET:
            return audioMode_Set2();
        case AUDIO_OF_OTHER:
            return audioMode_Set3();
        case AUDIO_AUTOMATIC:
            break;
    }
}

void radioSvc_ApplyMaskBit(OutputMaskBit bit, bool on) {
    self.postedMask =
        static_cast<uint16_t>(on ? self.postedMask | bitOf(bit) : self.postedMask & ~bitOf(bit));
    radioSvc_Reevaluate();
}

void onTalkSource(const TalkSourceInUse& message) {
    radioSvc_SetModeOption(message.overBluetooth);
    radioSvc_SelectProfile(message.source);
}

constexpr MsgRow messages[] = {
    on<TalkSourceInUse::ID, onTalkSource>,
};

// --- The microphone

void refresh() {
    self.refreshPending = false;
    audioRoute_RefreshTransmit();
}

void add(uint32_t activities) {
    const uint32_t before = self.routeActivity;
    const bool audioPathIsNew = activities & ~before & ROUTE_BY_AUDIO_PATH;
    self.routeActivity |= activities;
    if (audioPathIsNew) audioRoute_RxSourceRoutesOff();
    if (before == 0) audioRoute_RxSourceOff();
    const bool heldBack = self.routeActivity == ROUTE_HELD_BACK;
    if (before == 0 && heldBack) self.refreshPending = true;
    if (audioPathIsNew || ((before == 0 || self.refreshPending) && !heldBack)) refresh();
}

void remove(uint32_t activities) {
    const uint32_t removed = self.routeActivity & activities;
    if (removed & ROUTE_BY_AUDIO_PATH) audioRoute_RxSourceRoutesOn();
    self.routeActivity &= ~activities;
    const bool last = removed != 0 && self.routeActivity == 0;
    if (last) audioRoute_RxSourceOn();
    if (last || removed & ROUTE_BY_AUDIO_PATH) refresh();
}

}  // namespace

void radioSvc_InitOutputs(bool trunked) {
    if (selectorTakesLines(trunked)) self.linesOff = true;
    for (uint32_t profile = 0; profile < PROFILES; profile++) {
        self.profiles[profile] = readProfile(profile);
    }
    const OutputProfile& profile = self.profiles[PROFILE_NONE_TALKS];
    self.profile = PROFILE_NONE_TALKS;
    self.mode = AUDIO_OF_RADIO;
    self.clientMode = {};
    self.modeOption = false;
    self.output1On = true;
    self.output2On = false;
    constexpr uint8_t DRIVE_BOTH = 6;
    const auto [line1, drive1, condition1] = profile.output1;
    const auto [line2, drive2, condition2] = profile.output2;
    if (line2 != 0) {
        audioCfg_SetSelectorBPair(line2, drive2 == DRIVE_BOTH ? 3 : drive2);
        audioCfg_SetOutput2(self.output2On);
    }
    if (line1 != 0) {
        audioCfg_SetSelectorAPair(line1, drive1 == DRIVE_BOTH ? 0 : drive1);
        audioCfg_SetOutput1(self.output1On);
    }
    self.postedMask = self.stickyMask = self.formerMask = 0;
    subSig_SetChangeCallback(radioSvc_Reevaluate);
}

void radioSvc_SelectProfile(uint32_t index) {
    if (index >= PROFILES) sysErr_FatalStop(index, PROFILES);
    const OutputProfile& profile = self.profiles[index];
    self.profile = index;
    self.mode = profile.automatic && self.modeOption ? AUDIO_OF_HEADSET : profile.mode;
    self.clientMode = {};
    audioCfg_ResetSelectors();
    audioCfg_SetSelectorAPair(profile.output1.line, profile.output1.drive);
    audioCfg_SetSelectorBPair(profile.output2.line, profile.output2.drive);
    radioSvc_Reevaluate();
}
uint32_t radioSvc_ProfileIndex() { return self.profile; }
uint32_t radioSvc_ProfileOfMode(TalkAudio mode) {
    for (uint32_t index = 0; index < PROFILE_NONE_TALKS; index++) {
        const OutputProfile& profile = self.profiles[index];
        if (profile.mode == mode || (profile.automatic && mode == AUDIO_OF_HEADSET)) {
            return index;
        }
    }
    return PROFILE_NONE_TALKS;
}
void radioSvc_SetModeOption(bool on) { self.modeOption = on; }
void radioSvc_OnHeadsetGone() {
    radioSvc_SetModeOption(false);
    if (self.mode == AUDIO_OF_HEADSET) radioSvc_SelectProfile(self.profile);
}

void radioSvc_Reevaluate() {
    const uint16_t changed = self.formerMask ^ mask();
    self.formerMask = mask();
    const OutputProfile& profile = self.profiles[self.profile];
    self.output2On = isOn(self.output2On, isMet(profile.output2.condition, true),
                          OUTPUT_2_FORCED_OFF, OUTPUT_2_FORCED_ON, changed);
    self.output1On = isOn(self.output1On, isMet(profile.output1.condition, false),
                          OUTPUT_1_FORCED_OFF, OUTPUT_1_FORCED_ON, changed);
    if (changed & bitOf(OUTPUT_ROUTES_ACTIVE)) {
        const bool active = mask() & bitOf(OUTPUT_ROUTES_ACTIVE);
        radioSvc_RouteActivityIf(active ? ROUTE_ADD : ROUTE_REMOVE, ROUTE_BY_MASK);
    }
    audioCfg_SetOutput2(self.output2On);
    audioCfg_SetOutput1(self.output1On);
    applyMode();
}

void radioSvc_ApplyOutputMode(TalkAudio mode) {
    self.mode = mode;
    radioSvc_SetClientMode({});
}
void radioSvc_SetClientMode(std::optional<TalkAudio> mode) {
    self.clientMode = mode;
    applyMode();
}
void radioSvc_PostApplyMode(TalkAudio mode) {
    osMsg_Call<radioSvc_ApplyOutputMode>(TASK_ID_CP, mode);
}

void radioSvc_OverrideModeOn() {
    if (std::exchange(self.overridden, true)) return;
    TalkAudio& mode = self.profiles[PROFILE_NONE_TALKS].mode;
    self.profileModeBefore = mode;
    self.modeBefore = self.mode;
    const TalkAudio headset = self.profiles[PROFILE_HEADSET].mode;
    const bool isUsable =
        headset == AUDIO_OF_ACCESSORY || headset == AUDIO_OF_HEADSET || headset == AUDIO_OF_OTHER;
    mode = isUsable ? headset : AUDIO_OF_RADIO;
    radioSvc_ApplyOutputMode(mode);
}
void radioSvc_OverrideModeOff() {
    if (!std::exchange(self.overridden, false)) return;
    self.profiles[PROFILE_NONE_TALKS].mode = self.profileModeBefore;
    radioSvc_ApplyOutputMode(self.modeBefore);
}

void radioSvc_PostMaskBit(OutputMaskBit bit, bool on) {
    osMsg_Call<radioSvc_ApplyMaskBit>(TASK_ID_CP, bit, on);
}
void radioSvc_SetStickyBits() {
    self.stickyMask |= bitOf(OUTPUT_1_FORCED_OFF) | bitOf(OUTPUT_ROUTES_ACTIVE);
    radioSvc_Reevaluate();
}
void radioSvc_ResetMask() {
    self.stickyMask = 0;
    radioSvc_Reevaluate();
}

void radioSvc_RouteActivityIf(RouteOperation operation, uint32_t activities) {
    if (activities == 0) return;
    if (operation == ROUTE_ADD) {
        add(activities);
    } else {
        remove(activities);
    }
}

bool outputProfile_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
