// How a radio in need shares its channel. In the task PERS.
//
// It calls for help (emergRepeat_) until somebody answers, or as often as its settings say. A call
// that others have talked over is repeated right behind them; the later ones let them finish. Then
// its microphone opens and it listens, by turns (emergencyCycle_): first those who talk, then each
// of several in need. PTT goes before all of this, and whoever answers it is heard out.
#pragma once
#include <cstdint>

struct SoftTimer;

// How long to pause, which is by chance a little more: radios that have begun at the same moment
// would else always transmit together. Whoever has only pressed PTT may not have been heard: his
// microphone then needn't wait for a longer pause than others leave each other.
uint32_t emergencyTurn_BeginPause(uint32_t pauseMs, bool hasSpoken = true);

// An analog repeater's carrier stays behind each over and call. With talk-around there is none.
bool emergencyTurn_IsBehindRepeater();

// A DMR repeater's carrier alone is nobody.
bool emergencyTurn_DoOthersTalk();
bool emergencyTurn_HaveOthersTalked();  // within the last seconds: they converse

// From the end of an over to the next call for help, which so many overs have kept waiting before.
// Of several in need those go first who have called least.
uint32_t emergencyTurn_YieldMs(uint32_t overs, bool hasCalledOften);

// Of several in need, one begins to talk, and the others notice that before it is their turn.
void emergencyTurn_OnOthersCall(uint32_t caller);     // was received
void emergencyTurn_OnAlarmAnswered(uint32_t caller);  // on a DMR channel; perhaps one's own
void emergencyTurn_OnOthersTalk(bool talk);           // on a DMR channel, also strangers
void emergencyTurn_OnOthersHeard();                   // they begin to talk, or are heard again
void emergencyTurn_OnSpeechEnded(bool isOwn);         // else theirs
void emergencyTurn_OnSpeechLost();                    // theirs, amid an over
uint32_t emergencyTurn_OthersInNeed();                // three at most
bool emergencyTurn_AreOthersInNeed();
bool emergencyTurn_IsLater(SoftTimer* timer);  // true: the timer runs until it may be his turn

// At the end of the pause. True: somebody else talks, and the timer runs once more. Nobody can
// keep a call for help off the air for longer than `mostMs`.
bool emergencyTurn_GivesWay(SoftTimer* timer, uint32_t mostMs);
bool emergencyTurn_LeavesTimeToAnswer(SoftTimer* timer);  // amid his talk

// The same for an open microphone, for which everybody has `turnMs`.
bool emergencyTurn_GivesWayWithSpeech(SoftTimer* timer, uint32_t turnMs);

// Of several in need on a DMR channel, who may have begun together. 0: he has a whole turn at once.
uint32_t emergencyTurn_FirstWordsMs();

// Behind his last turn. True: somebody talks with him, and the timer runs until he may have ended.
bool emergencyTurn_Converses(SoftTimer* timer, uint32_t listenMs);
