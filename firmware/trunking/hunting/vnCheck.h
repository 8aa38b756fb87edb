// Vote now (VN): the site names another control channel; the radio measures it, and moves if it is
// better by the margins of the advice or of the settings. In the CP task.
#pragma once
#include "trunking/hunting/huntController.h"

bool vn_IsCandidateAcceptable(uint16_t channel, uint16_t identity);  // any task may ask

// The advice has the priorities of both sites, or codes for a threshold and a margin; 0: none.
void hunt_RequestVnCheckA(uint16_t channel, uint16_t identity, uint8_t ownPriority,
                          uint8_t priority);
void hunt_RequestVnCheckB(uint16_t channel, uint16_t identity, uint8_t thresholdCode,
                          uint8_t marginCode);

void vn_Start(uint16_t channel, uint16_t identity);
void vn_OnReport(const HuntReport& report);
void vn_OnServiceReached();
void vn_OnControlLeft();
void vn_ClearTriedChannels();
