// Which units of the radio, its body and its control heads, want the speaker. Also the status
// inputs of the connector, for those who report them.
#pragma once
#include "cp/speaker/levelCtl.h"

// In the CP task.
void cp_StartSpeakerDemand();
void cp_EvaluateSpeakerDemand();
void cp_SendPendingAcks();
SpeakerDemand cp_BuildDemandSummary();
// For the user interface: an audio channel went on or off; others: one besides channel 2 is on.
void cp_SetAudioIndication(void (*indicate)(bool others, bool on));

// Any task. A listener runs in the task of who notifies, and must not add or remove listeners.
struct StatusInputs {
    uint8_t changed;  // 1 to 8; 0: none, this is how they are
    bool active;
    uint16_t inputs;  // a bit for each that is active
};
using StatusInputListener = void (*)(const StatusInputs& status);
void cp_InitListeners();
bool cp_AddListener(StatusInputListener listener);  // hears of them at once; false: too early
void cp_RemoveListener(StatusInputListener listener);
void cp_NotifyListeners(uint8_t changed, bool active, uint16_t inputs);
uint16_t cp_LastListenerWord();  // the inputs

// Where positions and texts of a channel go. False: nowhere else.
bool cp_ReadSourceValue(uint16_t channel, uint16_t* reportChannel);

bool speakerDemand_HandleMessage(const TaskMessageBody& body);
