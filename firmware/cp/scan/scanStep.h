// Scan and vote on the channel that has won: tuning to it, standing there, and (scanHold_) when to
// leave it or to vote again. A place is an index of voteList. In the CP task.
#pragma once
#include "cp/scan/scanVote.h"

void scanStep_Create(ChannelEntry talksOn);
void scanStep_Destroy();
void scanStep_OnEvent(VoteEvent event);
void scanStep_OnTimer();

uint16_t scanStep_Current();
bool scanStep_OnChannel();
ChannelEntry scanStep_LastStood();  // where, since the vote began
void scanStep_SetCurrent(uint16_t place);
void scanStep_SetPending(uint16_t place);  // the next one to be tried
void scanStep_Select(uint16_t place);      // PERS wants it; VOTE_NO_PLACE: any
void scanStep_KeepQuiet(bool quiet);       // while the receiver is somewhere by chance

void scanHold_Create();
void scanHold_Destroy();
void scanHold_HoldNow();  // by the user
void scanHold_Release();
bool scanHold_IsHeld();
void scanHold_GoToChannel();  // for a transmission
void scanHold_ForgetReport();
void scanHold_CallEnded(bool hasTransmitted);
bool scanHold_CallActive();
void scanHold_OnCall(bool begins);  // one that is received
void scanHold_OnAudio(bool heard);
void scanHold_OnPassStart();
void scanHold_StartHoldTimer();  // until the next vote
void scanHold_AfterResume();
void scanHold_ResumeAfterDelete();
void scanHold_ResumeCheck();
void scanHold_OnResumeTimer();
void scanHold_OnHoldTimer();
