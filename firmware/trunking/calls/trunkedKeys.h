// PTT keys in trunked operation (txKey_): which of three has the microphone, and what the
// signalling is told of it. In PERS.
#pragma once
#include "pers/interface/keyMessages.h"

constexpr Requester TX_KEY_OF_RADIO = {3, 0};  // nobody has pressed it

void txKey_Init();
void txKey_SetTiming(uint8_t pressSteps, uint8_t releaseSteps, bool longPress);
void txKey_OnMessage(const TransmitKey& message);

void txKey_SetPressData(uint32_t source, bool pressed, Requester requester, bool keyVariant);
bool txKey_IsBarred(uint32_t source);  // by an input line, or as the radio is disabled
void txKey_Press(uint32_t source);
void txKey_Release(uint32_t source);
void txKey_Request(uint32_t source, Requester requester);  // TALK_KEY_NONE: whichever is down
void txKey_End(uint32_t source);
void txKey_ForgetPresses();  // a key that is down has to be pressed anew

// A press waits while the radio still transmits, or until an outside bearer lets it into a call.
void txKey_PressDeferred();

uint32_t txKey_BestSource();
bool txKey_AnyGranted();
bool txKey_AnyPressedWithOption();  // a key that also sets calls up

void txKey_PostNoticeBest();  // these two: from any task
void txKey_PostReleaseToSignalling();
void txKey_RequestSource2();  // hands-free keying
void txKey_EndSource2();
void txKey_DeselectSource();
// These two: the data terminal's talk key, of which it may tell again and again while it is down.
void txKey_NoticeSource1Waiting(bool isToldAgain);
void txKey_NoticeSource1Released();
void txKey_AuxKeyDown();  // the microphone leaves its hook
void txKey_AuxKeyUp();
void txKey_SetKeyedCallNote(bool note);
