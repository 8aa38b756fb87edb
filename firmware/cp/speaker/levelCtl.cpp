#include "cp/speaker/levelCtl.h"

#include <algorithm>
#include <utility>

#include "cp/audio/audioCfg.h"
#include "cp/audio/audioOut.h"
#include "cp/speaker/audioProf.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/speakerDemand.h"
#include "cp/task/cpMessages.h"
#include "hal/controls/accessory.h"
#include "hal/dsp/audioRoute.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t CHANNELS_WITH_MINIMUM = 0x03;  // alerts
constexpr uint16_t CHANNEL_2_ALONE = 0x04;
constexpr uint16_t CHANNEL_4_ALONE = 0x10;
constexpr uint8_t LEVEL_WITHOUT_DATABASE = 32;
constexpr uint32_t STEP_MS = 50;

enum SpeakerState : uint8_t { SPK_OFF, SPK_STARTING, SPK_STOPPING, SPK_ON };

constinit struct {
    uint8_t userLevel;
    uint8_t minimumLevel;
    uint8_t accessoryLevel;
    bool held;  // until the level is restored
    uint16_t channels;
    bool channel2Speaker;

    SpeakerState speaker;
    bool onWanted;
    TimeoutHolder step;
} self{};

// --- Level

void levelCtl_LevelMessage(const SpeakerLevel& message) {
    if (message.levelKind == LEVEL_RESTORED) self.held = false;
    levelCtl_SetUserLevel(self.held ? self.userLevel : message.level);
    if (message.levelKind == LEVEL_HELD) self.held = true;
}

void levelCtl_SetChannel2Speaker(const TaskEvent& event) {
    self.channel2Speaker = event.value != 0;
    cp_EvaluateSpeakerDemand();
}

void sendLevel(uint8_t level) {
    audioCfg_SetOutputLevel(level);
    audioProf_LevelSwitches(level);
}

// --- The speaker goes on and off in steps, which nobody hears as a click.

void enter(SpeakerState state, SpeakerSelection selection) {
    self.speaker = state;
    audioOut_SetSpeakerSelection(selection);
}
void spkSeq_EnterStarting() {
    enter(SPK_STARTING, SPEAKER_SELECT_READY);
    baseLib_TimeoutArm(&self.step, STEP_MS);
}
void spkSeq_EnterOn() {
    baseLib_TimeoutCancel(&self.step);
    enter(SPK_ON, SPEAKER_SELECT_ON);
    cp_SendPendingAcks();
}
void spkSeq_EnterStopping() {
    enter(SPK_STOPPING, SPEAKER_SELECT_READY);
    baseLib_TimeoutArm(&self.step, STEP_MS);
}

void onOffRequest() {
    self.onWanted = false;
    if (self.speaker == SPK_ON) spkSeq_EnterStopping();
}

void onOnRequest() {
    self.onWanted = true;
    switch (self.speaker) {
        case SPK_OFF:
            return spkSeq_EnterStarting();
        case SPK_STARTING:
            return;
        case SPK_STOPPING:
            return spkSeq_EnterOn();
        case SPK_ON:
            return cp_SendPendingAcks();
    }
}

void onKeepAlive() {
    if (self.speaker == SPK_OFF) spkSeq_EnterStarting();
    if (self.speaker == SPK_STOPPING) baseLib_TimeoutArm(&self.step, STEP_MS);
}

void onStepOver(TimeoutHolder*) {
    if (self.speaker == SPK_STOPPING) return enter(SPK_OFF, SPEAKER_SELECT_IDLE);
    if (self.onWanted) {
        spkSeq_EnterOn();
    } else {
        spkSeq_EnterStopping();
    }
}

void spkSeq_AccessoryEvent() {
    audioOut_AccessoryChanged();
    cp_EvaluateSpeakerDemand();
}
void postAccessoryEvent(uint32_t) { osMsg_Call<spkSeq_AccessoryEvent>(TASK_ID_CP); }

constexpr MsgRow messages[] = {
    on<SpeakerLevel::ID, levelCtl_LevelMessage>,
    on<CP_MSG_SECOND_SPEAKER, levelCtl_SetChannel2Speaker>,
};

}  // namespace

void levelCtl_Init(uint8_t level) {
    self.accessoryLevel = self.minimumLevel = LEVEL_WITHOUT_DATABASE;
    if (paramDb_IsLoaded(1)) {
        self.accessoryLevel = static_cast<uint8_t>(paramDb_ReadField(radio_accessoryLevel));
        self.minimumLevel =
            levelCtl_ScaleLevel20(static_cast<uint8_t>(paramDb_ReadField(radio_alertLevel)));
    }
    sendLevel(0);
    self.userLevel = level;
    self.held = false;
}

uint8_t levelCtl_ScaleLevel20(uint8_t level) {
    constexpr uint8_t HIGHEST = 20;
    if (level > HIGHEST) {
        sysErr_Record(957, level, HIGHEST);
        level = HIGHEST;
    }
    return static_cast<uint8_t>((level * 255 + HIGHEST / 2) / HIGHEST);
}

uint8_t levelCtl_LevelForMask(uint16_t channels) {
    if (audioRoute_AltInputActive()) return self.accessoryLevel;
    if (channels == 0) return 0;
    return channels & CHANNELS_WITH_MINIMUM ? std::max(self.userLevel, self.minimumLevel)
                                            : self.userLevel;
}

void levelCtl_ApplyChannelMask(uint16_t channels) {
    self.channels = channels;
    sendLevel(channels ? levelCtl_LevelForMask(channels) : 0);
    radioSvc_Reevaluate();
}
void levelCtl_Reapply() { levelCtl_ApplyChannelMask(self.channels); }

void levelCtl_SetUserLevel(uint8_t level) {
    self.userLevel = level;
    cp_EvaluateSpeakerDemand();
    levelCtl_Reapply();
}
// An alert that follows another one at once has the speaker already.
void levelCtl_SetMinimumLevel(uint8_t level) {
    self.minimumLevel = level;
    cp_EvaluateSpeakerDemand();
    levelCtl_Reapply();
}

SpeakerRequest levelCtl_SpeakerDecision(const SpeakerDemand& demand) {
    if (demand.forceOff) return SPEAKER_OFF;
    if (demand.forceOn) return SPEAKER_ON;
    if (demand.channels == 0) return SPEAKER_OFF;
    if (demand.channels == CHANNEL_2_ALONE && !self.channel2Speaker) return SPEAKER_OFF;
    if (demand.channels == CHANNEL_4_ALONE) return SPEAKER_KEEP_ALIVE;
    const bool silent = audioCfg_IsSilentLevel(levelCtl_LevelForMask(demand.channels));
    return silent ? SPEAKER_OFF : SPEAKER_ON;
}

void spkSeq_Init() {
    baseLib_TimeoutInit(&self.step, onStepOver);
    self.onWanted = false;
    enter(SPK_OFF, SPEAKER_SELECT_IDLE);
    acc_SetSlotCallback(ACCESSORY_PRESENT, postAccessoryEvent);
}

void spkSeq_PostEvent(SpeakerRequest request) {
    switch (request) {
        case SPEAKER_OFF:
            return osMsg_Call<onOffRequest>(TASK_ID_CP);
        case SPEAKER_ON:
            return osMsg_Call<onOnRequest>(TASK_ID_CP);
        case SPEAKER_KEEP_ALIVE:
            return osMsg_Call<onKeepAlive>(TASK_ID_CP);
    }
    sysErr_FatalStop(request);
}

bool levelCtl_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
