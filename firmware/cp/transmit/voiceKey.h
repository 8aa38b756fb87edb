// VOX (dspDet_): the DSP's speech detector presses the headset's PTT key. One half runs the
// detector in the CP task, the other keeps the user's wish in PERS; they share nothing but
// messages.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/core/persEvents.h"
#include "pers/interface/functionMessages.h"

// In the CP task.
void dspDet_Init();
bool voiceKey_HandleMessage(const TaskMessageBody& body);
void dspDet_OnDetectStart();
void dspDet_OnDetectEnd();

// In PERS.
void dspDet_ResetFlags();
void dspDet_RestoreAtStart();
void dspDet_Enable(bool isKept);  // until its user switches the radio off
void dspDet_Disable();            // until the next start, where the setting counts
void dspDet_Choose(bool on);      // as its user wants it, also behind an engine start
bool dspDet_IsEnabled();
void dspDet_Suspend();  // somebody talks with a key
void dspDet_Resume();
void dspDet_OnLevelRange(const VoiceLevelRange& range);
void dspDet_OnStatus(const VoiceDetectorReport& report);
void dspDet_OnRequest(const DetectorRequest& request);
void dspDet_AskAgain();                                // a second later, if he still speaks
void dspDet_OnRepeatTimer(const TalkKeyEnded& ended);  // a voice that was refused asks again
void dspDet_PostIndication(bool speaks);
