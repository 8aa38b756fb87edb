// Alert tones and announcements (alertQ_): up to ten wait, the most urgent one sounds, if the user
// wants to hear its kind. In PERS, unless said.
#pragma once
#include "pers/interface/audioMessages.h"

using AlertDoneCallback = void (*)(uint32_t tone, AlertKind kind, uint16_t value);

enum AlertTone : uint32_t {  // its number in table alertTone; a personality may have others
    ALERT_TONE_NONE = 0,
    ALERT_TONE_DOUBLE = 34,  // this, the next one and URGENT_LOW: only the test console plays them
    ALERT_TONE_LOW = 35,
    ALERT_TONE_CALL_ENDS = 46,
    ALERT_TONE_RING = 48,  // this and the next four repeat until they are stopped
    ALERT_TONE_EMERGENCY_RING = 49,
    ALERT_TONE_TEXT = 53,
    ALERT_TONE_LONE_WORKER = 54,
    ALERT_TONE_RINGS_THERE = 55,
    ALERT_TONE_LAST = 78,  // no other sounds until alertQ_ClearLatch
    ALERT_TONE_GO_AHEAD = 81,
    ALERT_TONE_URGENT_LOW = 82,
    ALERT_TONE_AS_LOUD_AS_BEFORE = 98,  // leaves the volume as the last tone has set it

    // The screen's.
    ALERT_TONE_KEY = 101,
    ALERT_TONE_KEY_REFUSED,
    ALERT_TONE_END_OF_LIST,
    ALERT_TONE_WARNING,
    ALERT_TONE_NOTICE,
    ALERT_TONE_FAILED,
    ALERT_TONE_ON,
    ALERT_TONE_OFF,
    ALERT_TONE_ATTENTION,
    ALERT_TONE_CALL_COMES,
    ALERT_TONE_EMERGENCY,
    ALERT_TONE_BUSY,
};

// An AlertTone, or another number of the personality. The callback comes when it is over, or at
// once for ALERT_TONE_NONE.
void alertQ_Play(uint32_t tone, AlertDoneCallback done = nullptr, uint16_t value = 0);

// "Go ahead": sounds behind a tone that is still to end, and then calls. Any task.
void alertQ_ArmFollowUp(void (*hook)());
void alertQ_SetFollowUpGate(bool held);  // while a call is set up

// No alert any more; tells when the last one is over, or at once when it is to stop. Any task.
void alertQ_Pause(bool stop, void (*paused)());

void alertQ_ClearLatch();  // any task; ends what ALERT_TONE_LAST has begun

struct AlertStarted {
    AlertKind alertKind;
    uint32_t tone;
    SpokenSubject recordType;  // of a spoken one
    uint16_t value;
};
void alertQ_SetStartHook(void (*started)(const AlertStarted& alert));
// For the user interface: which tone an event of it has.
void alertQ_SetEventTones(uint32_t (*toneOf)(uint16_t event));

// Messages of PERS.
void alertQ_HandleRequest(const AlertRequest& request);
void alertQ_Command(const AlertCommand& message);
void alertQ_SetSuppress(const AlertSuppress& message);
void alertQ_ApplySettings(const AlertSettings& settings);
void alertQ_Completed(const AlertDone& message);
void alertQ_StartNext();
