// An offered DMR call is taken when it has won the radio from whoever else uses it (dmrOffer_): one
// client of the call arbiter asks for speech, one for a data terminal's calls. In the CP task.
#pragma once

void dmrOffer_Start();
void dmrOffer_Stop();
void dmrOffer_HoldForSpeech();  // the call that might have been over goes on
