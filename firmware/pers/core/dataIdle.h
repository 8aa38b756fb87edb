// A computer whose PPP link has been lost for long (dataIdle_) is switched off for a while by an
// output line; if that hasn't helped, PERS hears of it. In the task PERS.
#pragma once

void dataIdle_Init();
