// Which units of the radio want the speaker, and a list of those who listen to its state.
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
struct ListenerNotice {
    uint8_t noticeKind;  // 0 to 8
    uint8_t value;
    uint16_t word;
};
using NoticeListener = void (*)(const ListenerNotice& notice);
void cp_InitListeners();
bool cp_AddListener(NoticeListener listener);  // hears the last word at once; false: too early
void cp_RemoveListener(NoticeListener listener);
void cp_NotifyListeners(uint8_t noticeKind, uint8_t value, uint16_t word);
uint16_t cp_LastListenerWord();

bool cp_ReadSourceValue(uint16_t channel, uint16_t* value);  // false: the channel has none

bool speakerDemand_HandleMessage(const TaskMessageBody& body);
