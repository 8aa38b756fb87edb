// Who has the DSP's signalling modem: one client at a time. Its functions send and take the words.
// In the CP task.
#pragma once
#include <cstdint>

#include "hal/dsp/dsp.h"

struct MptWordBuffer {  // the client's own
    uint16_t length;
    uint16_t capacity;
    uint16_t* words;
};

// What the client doesn't need is null.
struct MptClientCallbacks {
    void (*sendNext)();  // up to 4 words can be taken
    void (*allSent)();
    void (*received)(const MptWordBuffer& buffer);
    MptWordBuffer* buffer;  // what was received stands there
    void (*sendFirst)();
    void (*stopSending)();
    void (*slot6)();
    void (*startListening)();
    void (*stopListening)();
    void (*slot9)();
    void (*otherWord)(uint16_t word);
};

enum MptClient : uint32_t {
    MPT_CLIENT_NONE = 0,
    MPT_CLIENT_TRUNKING = 1,
    MPT_CLIENT_TEST = 2,
    MPT_CLIENT_CONVENTIONAL = 3,
    MPT_CLIENT_MDC = 6,
    MPT_CLIENT_LINK_PORT = 7,
};

MptClient mpt_GetCallbackOwner();
// False: another client has the modem. The one that has it may change its functions.
[[nodiscard]] bool mpt_RegisterCallbackSet(MptClient owner, const MptClientCallbacks& callbacks);
void mpt_ReleaseCallbackSet(MptClient owner);  // nothing for others than the owner

// Steps of whoever has the modem; nothing without one.
void mpt_InvokeClientSlot0();  // sends its next words
void mpt_InvokeClientSlot1();  // has sent them all
void mpt_InvokeClientSlot4();  // sends its first words
void mpt_InvokeClientHookA();  // stops sending
void mpt_InvokeClientSlot7();  // a signal is received: listens to it
void mpt_InvokeClientSlot8();  // no longer
void mpt_InvokeClientHookB(uint16_t word);

// Received data, as the DSP's events bring it.
struct MptRxWords {
    Be16 byteCount;
    Be16 words[6];
};
struct MptRxBytes {
    Be16 count;
    uint8_t bytes[20];
};
void mpt_OnRxWords(const MptRxWords& event);
void mpt_OnRxBytes(const MptRxBytes& event);

// Copies of received data for the console.
void mpt_RxWordTraceOn();
void mpt_RxWordTraceOff();
void mpt_RxByteTraceOn();
void mpt_RxByteTraceOff();
