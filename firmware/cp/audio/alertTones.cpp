#include "cp/audio/alertTones.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/audio/alertRecords.h"
#include "cp/audio/audioPath.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/levelCtl.h"
#include "cp/transmit/txEngine.h"
#include "pers/core/persEvents.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/calls.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t WAITING_ALERTS = 10;
constexpr uint32_t CLASS_OF_KEYS = 4;
constexpr uint32_t HOLD_MS = 50;
constexpr uint32_t FOLLOW_UP_MS = 125;
constexpr uint32_t PAUSE_STEP_MS = 300;
constexpr uint32_t SPEECH_STEP_MS = 100;
constexpr AlertTone neverSuppressed[] = {ALERT_TONE_GO_AHEAD, ALERT_TONE_URGENT_LOW,
                                         ALERT_TONE_DOUBLE, ALERT_TONE_LOW};
// The others end by themselves. Those without a name are for personalities that have them.
constexpr AlertTone stoppable[] = {ALERT_TONE_RING,        ALERT_TONE_EMERGENCY_RING,
                                   ALERT_TONE_TEXT,        ALERT_TONE_LONE_WORKER,
                                   ALERT_TONE_RINGS_THERE, AlertTone{56},
                                   AlertTone{64},          AlertTone{84},
                                   AlertTone{86},          AlertTone{92},
                                   AlertTone{93},          AlertTone{94}};

struct Alert {
    AlertKind kind;
    SpokenSubject subject;  // of a spoken one
    uint32_t tone;          // or its voice slot
    bool used;
    uint32_t priority;
    uint32_t alertClass;
    bool repeats;
    bool hasSounded;  // and sounds again
    bool amidSpeech;  // the user talked already as it began
    AlertDoneCallback done;
    uint16_t value;
};

enum KeyToneMode : uint32_t { KEY_TONES_LOW, KEY_TONES_HIGH, KEY_TONES_AS_ALERTS };

enum FollowUpGate : uint32_t { GATE_OPEN, GATE_HELD, GATE_PASSED };

constinit struct {
    Alert queue[WAITING_ALERTS];
    Alert current;
    ToneSequenceRecord* toneList;

    bool enabled = true;
    bool keysEnabled = true;
    bool restricted;
    bool alternate;
    bool suppressed;
    bool silenced;        // by ALERT_TONE_LAST
    bool otherLevel;      // of two that the personality has for each
    bool otherKeysLevel;  // the same for tones of keys
    KeyToneMode keysMode;

    void (*started)(const AlertStarted& alert);
    uint32_t (*toneOf)(uint16_t event);

    void (*followUp)();
    FollowUpGate gate;
    bool followUpPlays;
    SoftTimer* followUpTimer;
    AlertDoneCallback callEndsDone;

    SoftTimer* speechTimer;  // an alert waits for the end of the user's speech

    bool paused;
    void (*pausedCallback)();
    SoftTimer* pauseTimer;
} self{};

void checkTask() {
    if (osTask_CurrentId() != TASK_ID_PERS) sysErr_FatalStop(osTask_CurrentId(), TASK_ID_PERS);
}

template <size_t Count>
bool isOneOf(const AlertTone (&tones)[Count], uint32_t tone) {
    return std::find(std::begin(tones), std::end(tones), tone) != std::end(tones);
}

// --- Whether and how loud it may sound

bool isAllowed(const AlertRecord& record) {
    const bool asKey = record.alertClass == CLASS_OF_KEYS && self.keysMode != KEY_TONES_AS_ALERTS;
    if (!record.isOn || !(asKey ? self.keysEnabled : self.enabled)) return false;
    if (self.restricted) return record.inRestrictedMode;
    return !self.alternate || record.inAlternateMode;
}

bool readRecord(const Alert& alert, AlertRecord* record) {
    if (alert.kind == ALERT_TONE) return alertQ_ReadTone(alert.tone, record);
    return alertQ_ReadAnnouncement(alert.subject, alert.value, record);
}

bool alertQ_IsEligible(const Alert& alert) {
    if (self.paused) return false;
    AlertRecord record;
    const bool allowed = readRecord(alert, &record) && isAllowed(record);
    const bool silenced = self.silenced;
    if (alert.kind == ALERT_TONE && alert.tone == ALERT_TONE_LAST) self.silenced = true;
    const bool sounds = alert.kind == ALERT_TONE && isOneOf(neverSuppressed, alert.tone);
    return allowed && !silenced && (!self.suppressed || sounds);
}

void alertQ_PostLevel(uint32_t step, uint32_t level) {
    audioPath_SetToneLevel(static_cast<uint8_t>(std::min<uint32_t>(step, AUDIO_LEVEL_HIGHEST)));
    osMsg_Call<levelCtl_SetMinimumLevel>(TASK_ID_CP,
                                         levelCtl_ScaleLevel20(static_cast<uint8_t>(level)));
}

// The tone's own settings, or the radio's where it has none.
void sendLevel(uint16_t toneRecord, bool other) {
    constexpr uint32_t STEP_OF_RADIO = 6, LEVEL_OF_RADIO = 21, LEVEL_WITHOUT_DATABASE = 2;
    if (!paramDb_IsLoaded(1)) return alertQ_PostLevel(STEP_OF_RADIO, LEVEL_WITHOUT_DATABASE);
    uint32_t step = STEP_OF_RADIO, level = LEVEL_OF_RADIO;
    if (toneRecord != PARAM_NO_RECORD) {
        step = paramDb_ReadField(other ? alertTone_otherVolume : alertTone_volume, toneRecord);
        level = paramDb_ReadField(alertTone_level, toneRecord);
    }
    if (step == STEP_OF_RADIO) {
        step = paramDb_ReadField(other ? options_otherAlertVolume : options_alertVolume);
    }
    if (level == LEVEL_OF_RADIO) level = paramDb_ReadField(radio_alertLevel);
    alertQ_PostLevel(step, level);
}

void alertQ_SendLevel(const Alert& alert) {
    const uint16_t record =
        alert.kind == ALERT_TONE ? alertQ_ToneRecord(alert.tone) : PARAM_NO_RECORD;
    if (alert.alertClass == CLASS_OF_KEYS) return sendLevel(record, self.otherKeysLevel);
    if (alert.kind == ALERT_TONE && alert.tone == ALERT_TONE_AS_LOUD_AS_BEFORE) return;
    sendLevel(record, self.otherLevel);
}
void sendKeysLevel() { sendLevel(PARAM_NO_RECORD, self.otherKeysLevel); }

// --- The queue

// An alert takes the microphone off the air. Nobody would hear a user who talks for as long as one
// repeats.
bool isHeldBySpeech(const Alert& alert) { return alert.hasSounded && cp_Path4OrAuxActive(); }
// Nor would anybody hear the first words of one who begins to talk amid a long one.
bool givesWayToSpeech(const Alert& alert) {
    return alert.repeats || (alert.kind == ALERT_TONE && alert.tone == ALERT_TONE_EMERGENCY);
}

Alert* mostUrgent() {
    Alert* best = nullptr;
    for (Alert& alert : self.queue) {
        if (!alert.used || isHeldBySpeech(alert)) continue;
        if (!best || alert.priority > best->priority) best = &alert;
    }
    return best;
}

Alert* placeFor(uint32_t priority) {
    Alert* place = nullptr;
    for (Alert& alert : self.queue) {
        if (!alert.used) return &alert;
        if (!place || alert.priority < place->priority) place = &alert;
    }
    return place->priority < priority ? place : nullptr;
}

// Whoever waits for "go ahead" goes on without it.
void followUpDone(uint32_t, AlertKind, uint16_t) {
    if (const auto hook = std::exchange(self.followUp, nullptr)) hook();
    self.followUpPlays = false;
}
void drop(Alert& alert) {
    const bool isAwaited = std::exchange(alert.used, false) && alert.done == followUpDone;
    if (isAwaited) followUpDone(0, ALERT_TONE, 0);
}

void add(Alert alert) {
    alert.used = true;
    Alert* place = placeFor(alert.priority);
    if (!place) return drop(alert);
    drop(*place);
    *place = alert;
    osMsg_SendEvent(TASK_ID_PERS, PERS_ALERT_NEXT);
}

void alertQ_StopCurrent() {
    self.current.repeats = false;
    if (!self.current.used) return;
    if (self.current.kind == ALERT_SPOKEN || isOneOf(stoppable, self.current.tone)) {
        audioPath_AbortAll(nullptr);
    }
}
void alertQ_StopAll() {
    for (Alert& alert : self.queue) drop(alert);
    alertQ_StopCurrent();
}
void alertQ_StopRequest(AlertKind kind, uint32_t tone) {
    const auto isIt = [&](const Alert& alert) { return alert.kind == kind && alert.tone == tone; };
    for (Alert& alert : self.queue) {
        if (isIt(alert)) drop(alert);
    }
    if (self.current.used && isIt(self.current)) alertQ_StopCurrent();
}

void alertQ_Enqueue(Alert alert) {
    if (self.paused) return;
    AlertRecord record{.priority = 1};  // of an announcement that the personality doesn't know
    const bool isTone = alert.kind == ALERT_TONE;
    if (!readRecord(alert, &record) && isTone) return;
    if (isTone && alert.tone == ALERT_TONE_GO_AHEAD) {
        for (Alert& waiting : self.queue) waiting.used = false;
        alertQ_StopCurrent();
    } else if (isTone && record.alertClass == CLASS_OF_KEYS && self.current.used) {
        return;
    }
    alert.priority = record.priority;
    alert.alertClass = record.alertClass;
    // Nobody would end any other one, and speech isn't heard while it sounds.
    const bool isStopped = isTone ? isOneOf(stoppable, alert.tone) : alert.subject == SPOKEN_ALERT;
    alert.repeats = record.repeats && isStopped;
    add(alert);
}

// --- One after the other

void awaitSpeech() {  // its end, or its beginning amid an alert that gives way to it
    const bool isWaitedFor = std::ranges::any_of(self.queue, &Alert::used);
    if (self.current.used ? !givesWayToSpeech(self.current) : !isWaitedFor) return;
    if (!self.speechTimer) {
        self.speechTimer =
            osTimer_CreateFunction([] { osMsg_SendEvent(TASK_ID_PERS, PERS_ALERT_NEXT); });
    }
    osTimer_Start(self.speechTimer, SPEECH_STEP_MS);
}

template <AlertKind Kind>
void alertQ_ReportResult(AudioStatus status) {  // in the CP task
    pers_Post(AlertDone{.code = status, .requestKind = Kind});
}

void announceStart(const Alert& alert) {
    if (!self.started) return;
    const bool spoken = alert.kind == ALERT_SPOKEN;
    self.started({.alertKind = alert.kind,
                  .tone = spoken ? 0 : alert.tone,
                  .recordType = spoken ? alert.subject : SPOKEN_NOTHING,
                  .value = spoken ? alert.value : uint16_t{0}});
}

bool start(const Alert& alert) {
    const bool spoken = alert.kind == ALERT_SPOKEN;
    if (!spoken) self.toneList = alertQ_BuildToneList(alert.tone);
    if (!spoken && !self.toneList) return false;
    if (!alertQ_IsEligible(alert)) return false;
    alertQ_SendLevel(alert);
    const AudioItem request = {
        .source = spoken ? AUDIO_SRC_VA_SLOT : AUDIO_SRC_TONE_SEQUENCE,
        .done = spoken ? alertQ_ReportResult<ALERT_SPOKEN> : alertQ_ReportResult<ALERT_TONE>,
        .params = {.argument = spoken ? alert.tone : reinterpret_cast<uintptr_t>(self.toneList),
                   .quickRelease = !spoken && alert.tone == ALERT_TONE_GO_AHEAD,
                   .holdMs = HOLD_MS}};
    if (audioPath_Enqueue(1, &request) != AUDIO_PATH_PLAYS) return false;
    announceStart(alert);
    return true;
}

void pauseStep();

void alertQ_Finish(bool mayRepeat) {
    Alert finished = std::exchange(self.current, {});
    if (self.toneList) osHeap_Free(std::exchange(self.toneList, nullptr));
    if (mayRepeat && finished.repeats && alertQ_IsEligible(finished)) {
        finished.hasSounded = true;
        alertQ_Enqueue(finished);
    } else if (finished.done) {
        finished.done(finished.tone, finished.kind, finished.value);
    }
    if (self.paused) osMsg_Call<pauseStep>(TASK_ID_PERS);
}

// --- "Go ahead" follows the tone of a call that has ended

void playFollowUp() {
    alertQ_Enqueue({.kind = ALERT_TONE, .tone = ALERT_TONE_GO_AHEAD, .done = followUpDone});
}
void playFollowUpOnce() {
    if (!std::exchange(self.followUpPlays, true)) playFollowUp();
}

void onFollowUpTimer() {
    if (!self.followUpTimer) return;
    osTimer_Delete(&self.followUpTimer);
    playFollowUpOnce();
}

void onCallEndsPlayed(uint32_t tone, AlertKind kind, uint16_t value) {
    self.gate = GATE_PASSED;
    onFollowUpTimer();
    if (const auto done = std::exchange(self.callEndsDone, nullptr)) done(tone, kind, value);
}

void armFollowUp(void (*hook)()) {
    self.followUp = hook;
    if (!alertQ_IsEligible({.kind = ALERT_TONE, .tone = ALERT_TONE_GO_AHEAD})) {
        return followUpDone(0, ALERT_TONE, 0);
    }
    if (self.gate != GATE_HELD) return playFollowUp();
    if (!self.followUpTimer) {
        self.followUpTimer =
            osTimer_CreateFunction([] { osMsg_Call<onFollowUpTimer>(TASK_ID_PERS); });
    }
    osTimer_Start(self.followUpTimer, FOLLOW_UP_MS);
}

void setFollowUpGate(bool held) { self.gate = held ? GATE_HELD : GATE_OPEN; }

// --- Before the radio goes off

void pauseStep() {
    if (!self.pausedCallback) return;
    self.paused = true;
    if (self.current.used) return osTimer_Start(self.pauseTimer, PAUSE_STEP_MS);
    osTimer_Delete(&self.pauseTimer);
    std::exchange(self.pausedCallback, nullptr)();
}

void pause(bool stop, void (*paused)()) {
    if (self.pauseTimer) sysErr_Record(1591);
    if (!self.pauseTimer) {
        self.pauseTimer = osTimer_CreateFunction([] { osMsg_Call<pauseStep>(TASK_ID_PERS); });
    }
    self.pausedCallback = paused;
    if (!stop) return osTimer_Start(self.pauseTimer, PAUSE_STEP_MS);
    alertQ_StopAll();
    pauseStep();
}

// --- Requests and settings

void alertQ_NotifyDone(uint32_t, AlertKind kind, uint16_t event) {
    pers_Post(AlertDone{.event = event, .code = ALERT_DONE_FOR_REQUESTER, .requestKind = kind});
}

void alertQ_Request(Alert alert) {
    checkTask();
    if (alert.tone == 0) {
        if (alert.done) alert.done(0, alert.kind, alert.value);
        return;
    }
    if (alert.kind == ALERT_TONE && alert.tone == ALERT_TONE_CALL_ENDS) {
        self.callEndsDone = std::exchange(alert.done, onCallEndsPlayed);
    }
    alertQ_Enqueue(alert);
}

uint32_t alertQ_ResolveRequest(const AlertRequest& request) {
    if (request.requestKind == ALERT_TONE) return self.toneOf ? self.toneOf(request.event) : 0;
    return alertQ_SlotOf(request.recordType, request.event, request.subEvent);
}

void alertQ_UpdateExternalBlock() {
    if (self.enabled && !self.restricted && !self.suppressed) {
        accPath_PostUnblock();
    } else {
        accPath_PostBlock();
    }
}

void setEnabled(bool on) {
    self.enabled = on;
    if (!on) alertQ_StopAll();
}
void setOtherKeysLevel(bool other) {
    self.otherKeysLevel = other;
    sendKeysLevel();
}
void setOtherLevel(bool other) {
    self.otherLevel = other;
    sendLevel(PARAM_NO_RECORD, other);
    if (self.keysMode == KEY_TONES_AS_ALERTS) setOtherKeysLevel(other);
}

void clearLatch() { self.silenced = false; }

}  // namespace

void alertQ_Play(uint32_t tone, AlertDoneCallback done, uint16_t value) {
    alertQ_Request({.kind = ALERT_TONE, .tone = tone, .done = done, .value = value});
}

void alertQ_ArmFollowUp(void (*hook)()) { osMsg_Call<armFollowUp>(TASK_ID_PERS, hook); }
void alertQ_SetFollowUpGate(bool held) { osMsg_Call<setFollowUpGate>(TASK_ID_PERS, held); }
void alertQ_Pause(bool stop, void (*paused)()) { osMsg_Call<pause>(TASK_ID_PERS, stop, paused); }
void alertQ_ClearLatch() { osMsg_Call<clearLatch>(TASK_ID_PERS); }

void alertQ_SetStartHook(void (*started)(const AlertStarted& alert)) { self.started = started; }
void alertQ_SetEventTones(uint32_t (*toneOf)(uint16_t event)) { self.toneOf = toneOf; }

void alertQ_HandleRequest(const AlertRequest& request) {
    if (request.action == ALERT_STOP_ALL) return alertQ_StopAll();
    const uint32_t tone = alertQ_ResolveRequest(request);
    const AlertKind kind = request.requestKind == ALERT_TONE ? ALERT_TONE : ALERT_SPOKEN;
    if (request.action == ALERT_STOP) return alertQ_StopRequest(kind, tone);
    alertQ_Request({.kind = kind,
                    .subject = request.recordType,
                    .tone = tone,
                    .done = alertQ_NotifyDone,
                    .value = request.event});
}

void alertQ_Command(const AlertCommand& message) {
    const AlertSwitch command = message.command;
    switch (command) {
        case ALERTS_RESTRICTED:
        case ALERTS_UNRESTRICTED:
            self.restricted = command == ALERTS_RESTRICTED;
            return alertQ_UpdateExternalBlock();
        case ALERTS_ALTERNATE:
        case ALERTS_NOT_ALTERNATE:
            self.alternate = command == ALERTS_ALTERNATE;
            return alertQ_UpdateExternalBlock();
        case ALERTS_ON:
        case ALERTS_OFF:
            setEnabled(command == ALERTS_ON);
            return alertQ_UpdateExternalBlock();
        case KEYS_ON:
        case KEYS_OFF:
            self.keysEnabled = command == KEYS_ON;
            return;
        case KEYS_LOW:
        case KEYS_HIGH:
            return setOtherKeysLevel(command == KEYS_HIGH);
        case ALERTS_LOW:
        case ALERTS_HIGH:
            return setOtherLevel(command == ALERTS_HIGH);
    }
    sysErr_Record(407, command);
}

void alertQ_SetSuppress(const AlertSuppress& message) {
    self.suppressed = message.suppress != 0;
    alertQ_UpdateExternalBlock();
}

void alertQ_ApplySettings(const AlertSettings& settings) {
    setEnabled(settings.enabled != 0);
    self.keysEnabled = settings.keysEnabled != 0;
    self.alternate = settings.alternate != 0;
    self.restricted = settings.restricted != 0;
    alertQ_UpdateExternalBlock();
    if (settings.keysMode <= KEY_TONES_AS_ALERTS) {
        self.keysMode = static_cast<KeyToneMode>(settings.keysMode);
        if (self.keysMode != KEY_TONES_AS_ALERTS)
            setOtherKeysLevel(self.keysMode == KEY_TONES_HIGH);
    }
    if (settings.levelSelector <= 1) setOtherLevel(settings.levelSelector == 1);
}

void alertQ_Completed(const AlertDone& message) {
    if (message.code == ALERT_DONE_FOR_REQUESTER) return;
    alertQ_Finish(message.code != AP_STATUS_REJECTED);
    alertQ_StartNext();
}

void alertQ_StartNext() {
    const Alert* next = mostUrgent();
    const Alert& current = self.current;
    const bool isOutranked = current.repeats && next && next->priority > current.priority;
    const bool isInTheWay =
        givesWayToSpeech(current) && !current.amidSpeech && cp_Path4OrAuxActive();
    if (current.used && (isOutranked || isInTheWay)) audioPath_AbortAll(nullptr);
    while (!self.current.used) {
        Alert* waiting = mostUrgent();
        if (!waiting) break;
        self.current = std::exchange(*waiting, {});
        self.current.amidSpeech = cp_Path4OrAuxActive();
        if (!start(self.current)) alertQ_Finish(false);
    }
    awaitSpeech();
}
