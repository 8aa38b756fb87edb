// Alert tones and announcements (alertQ_): up to ten wait, the most urgent one sounds, if the user
// wants to hear its kind. In PERS, unless said.
#pragma once
#include "pers/interface/audioMessages.h"

using AlertDoneCallback = void (*)(uint32_t tone, AlertKind kind, uint16_t value);

constexpr uint32_t ALERT_TONE_CALL_ENDS = 46;
constexpr uint32_t ALERT_TONE_GO_AHEAD = 81;

// The callback comes when the alert is over, or at once, with tone 0, when there is none.
void alertQ_Play(uint32_t tone, AlertDoneCallback done = nullptr, uint16_t value = 0);

// "Go ahead": sounds behind a tone that is still to end, and then calls. Any task.
void alertQ_ArmFollowUp(void (*hook)());
void alertQ_SetFollowUpGate(bool held);  // while a call is set up

// No alert any more; tells when the last one is over, or at once when it is to stop. Any task.
void alertQ_Pause(bool stop, void (*paused)());

void alertQ_ClearLatch();  // any task; after tone 78 no other sounds until then

struct AlertStarted {
    AlertKind alertKind;
    uint32_t tone;
    SpokenSubject recordType;  // of a spoken one
    uint16_t value;
};
void alertQ_SetStartHook(void (*started)(const AlertStarted& alert));
// For the user interface: which tone an event of it has; 0: none.
void alertQ_SetEventTones(uint32_t (*toneOf)(uint16_t event));

// Messages of PERS.
void alertQ_HandleRequest(const AlertRequest& request);
void alertQ_Command(const AlertCommand& message);
void alertQ_SetSuppress(const AlertSuppress& message);
void alertQ_ApplySettings(const AlertSettings& settings);
void alertQ_Completed(const AlertDone& message);
void alertQ_StartNext();
