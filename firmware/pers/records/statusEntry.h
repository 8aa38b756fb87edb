// The status that the user has selected. In the task PERS.
#pragma once

void entrySel_Init();
