// The radio's end of over-the-air programming.
#pragma once

void otap_PostStoreResetCheck();  // any task: starts it in FS_CLIENT
