// Call queuing (svcMode_) and do not disturb (svcFlag_) of a trunked radio. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "trunking/system/signallingOps.h"

enum ServiceMode : uint8_t {
    SERVICE_MODE_DIRECT,
    SERVICE_MODE_QUEUING,  // callers are told that they will be called back
    SERVICE_MODE_NO_INBOX,
};
enum ServiceFlag : uint8_t {  // what the radio refuses
    SERVICE_FLAG_DATA = 1,
    SERVICE_FLAG_SPEECH = 2,
    SERVICE_FLAG_BOTH = 3,
};
enum ServiceIndication : uint8_t {
    SERVICE_CALLS_FULL = 1,
    SERVICE_TEXTS_FULL = 2,
    SERVICE_NO_MESSAGES = 4,
};

void svcMode_Init();
bool svcMode_Enter1(bool quiet);  // queuing; false: the system doesn't allow it
bool svcMode_Leave1(bool quiet);
bool svcMode_TryEnter1(bool quiet);  // and clears the flags
bool svcMode_Toggle1();
void svcMode_Request(const InboxRoom& request);
void svcMode_OnInboxStarted(const InboxStarted& inbox);
void svcMode_ClearReenter();   // queuing doesn't come back after do not disturb
bool svcMode_IsMode1();        // queuing
bool svcMode_IsMode2System();  // which has no inbox

// A signalling gets all of this with its start, and again when it has started, since it may have
// changed meanwhile.
void svcMode_PutInto(SignallingStartParams* params);
void svcMode_Repeat();

void svcFlag_Set(bool quiet, uint8_t bits);
void svcFlag_Clear(bool quiet, uint8_t bits);
void svcFlag_Toggle2();  // these two: speech
void svcFlag_Set2(bool on, bool quietly);
void svcFlag_SetIndications(const InboxState& state);
bool svcFlag_Is1Set();  // data
bool svcFlag_Is2Set();  // speech
bool svcFlag_IsAnySet();
