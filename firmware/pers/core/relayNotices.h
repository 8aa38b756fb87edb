// Turns notices of the radio's modules into notifications for user interface and API.
#pragma once

void avail_PostStartDecision();  // any task: PERS decides how the radio starts
