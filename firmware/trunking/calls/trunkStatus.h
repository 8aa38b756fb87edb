// What the home screen of a trunked radio shows (trkUi_): its zone and group, or which of its
// groups it follows. In the task PERS.
#pragma once

// From the copy of the selection list. A current pair that can't stay is replaced instead.
void trkUi_PostStatus();
