// The radio's end of over-the-air programming.
#pragma once

void otap_PostStoreResetCheck();                     // any task: starts it in FS_CLIENT
void otap_PostEntityStart();                         // any task
void otap_PostEntityShutdown();                      // any task
void otap_PostEntityStartFlag(bool updateMayStart);  // any task
