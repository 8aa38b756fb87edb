// A received call, from its ringing to its end. In the task PERS.
#pragma once

bool rxCall_OnLinkSlot();  // somebody talks: a call that is shown is over. False: there was none
