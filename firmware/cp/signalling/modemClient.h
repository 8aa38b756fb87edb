// A user of the signalling modem on conventional channels. In the CP task.
#pragma once

void cp_SetLinkCapabilities();  // the channel's modem, in both directions
