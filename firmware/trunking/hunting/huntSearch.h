// The hunts of a radio without service (hunt_), but for the adjacent-site one. In the CP task.
#pragma once
#include "trunking/hunting/huntController.h"

// Probes one channel; with both timeslots in its key, each of them.
void hunt_StartSingleHunt(uint16_t key);
void hunt_OnSingleReport(const HuntReport& report);

// Measures all listed channels, and takes the best.
void hunt_StartPreferredHunt(HuntKind kind);
void hunt_OnPreferredReport(const HuntReport& report);
void hunt_ContinuePreferredHunt();
void hunt_StopPreferredHunt();

// Probes the whole band plan, and takes the first; after every 49 tries comes a preferred hunt.
void hunt_StartComprehensiveHunt();
void hunt_OnComprehensiveReport(const HuntReport& report);
void hunt_ContinueComprehensiveHunt();
void hunt_StopComprehensiveHunt();

// Goes where a site has sent the radio, in the variant that has a signal, or else in the third.
void hunt_StartMoveHunt(uint16_t key);
void hunt_OnMoveReport(const HuntReport& report);
