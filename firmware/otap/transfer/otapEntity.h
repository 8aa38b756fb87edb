// The radio's end of over-the-air programming (OTAP): its start and end, and the first start of
// all, which empties its store. Any task.
#pragma once

void otap_PostStoreResetCheck();  // at the start of FS_CLIENT
void otap_PostEntityStart();      // the radio is in service
void otap_PostEntityShutdown();
void otap_PostEntityStartFlag(bool updateMayStart);  // one that was put off to this start

bool otap_IsStoreResetPending();
bool otap_OperationAllowed();  // the battery will last, and the radio isn't killed or in emergency
bool otap_IsInCall();
bool otap_IsTalking();  // the user himself
void otap_SetUserTests(bool (*isInEmergency)(), bool (*isInCall)(), bool (*isTalking)());
