// Which units of the radio, its body and its control heads, want the speaker. In the CP task.
#pragma once
#include "cp/speaker/levelCtl.h"

void cp_StartSpeakerDemand();
void cp_EvaluateSpeakerDemand();
void cp_SendPendingAcks();
SpeakerDemand cp_BuildDemandSummary();
// For the user interface: an audio channel went on or off; others: one besides channel 2 is on.
void cp_SetAudioIndication(void (*indicate)(bool others, bool on));

bool speakerDemand_HandleMessage(const TaskMessageBody& body);
