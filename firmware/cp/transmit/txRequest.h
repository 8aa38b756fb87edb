// Every transmission of the radio is asked for here. A request is checked, waits while the
// channel's own check takes its time, and goes on to txEngine or back to who made it. In the CP
// task.
#pragma once
#include "platform/osMsg.h"

enum TransmitPath : uint32_t {
    PATH_NONE,
    PATH_SUB_AUDIBLE,  // the tone or code under the speech, which lasts a moment longer
    PATH_SIGNALLING,   // everything but speech
    PATH_TIMED,        // nobody uses it: each request is refused
    PATH_SPEECH,
    PATH_COUNT,
};

enum TransmitReason : uint32_t {
    TRANSMIT_NOTHING,
    // PATH_SIGNALLING
    TRANSMIT_MODEM_WORDS,
    TRANSMIT_TIMED_WORDS,  // the modem's user starts them himself, through a hook
    TRANSMIT_TONES_B,
    TRANSMIT_LIVE_TONES_B,
    TRANSMIT_SELCALL,
    TRANSMIT_DATA,
    TRANSMIT_TONE_BURST,
    TRANSMIT_TONES_A,
    TRANSMIT_LIVE_TONES_A,
    TRANSMIT_SINGLE_TONE,
    // PATH_SUB_AUDIBLE
    TRANSMIT_CTCSS,
    TRANSMIT_DCS,
    // PATH_SPEECH
    TRANSMIT_SPEECH,
    // PATH_SIGNALLING
    TRANSMIT_MDC1200,
    TRANSMIT_CARRIER,  // nothing but the carrier
    TRANSMIT_REASONS,
};

// Who asks. Up to 7, and for a link port, it is somebody who uses the radio, and may not when it is
// disabled or muted.
enum TransmitKind : uint32_t {
    TX_KIND_USER,
    TX_KIND_DATA = 3,  // of a serial port
    TX_KIND_TEST = 4,
    TX_KIND_AUTOMATIC = 7,  // the radio, around the user's speech
    TX_KIND_LAST_OF_USER = TX_KIND_AUTOMATIC,
    TX_KIND_OWN_DATA = 8,  // positions
    TX_KIND_EMERGENCY = 10,
    TX_KIND_REPLY = 11,
    TX_KIND_SUB_AUDIBLE = 13,
    TX_KIND_MPT = 14,
    TX_KIND_LINK_PORT = 15,
    TX_KIND_NONE = 17,
};

constexpr uint8_t REQUESTER_NONE = 11;

struct TransmitRequest {
    TransmitKind txKind = TX_KIND_NONE;
    uint8_t slot = REQUESTER_NONE;  // who hears of it
    TransmitPath path;
    TransmitReason reason;
    uint16_t startDelayMs;  // from the carrier to what it carries
    uint16_t holdMs;        // from the end of that to the end of the carrier
    bool emergency;         // no busy check, no time limit, power from any supply
    bool aux;               // of a selective call
    bool waitsElsewhere;    // for its turn: refused while others transmit, even without lock-out
    bool report;            // comes back in a refusal
};

// accepted: false also for a request that is cancelled while it waits.
using TransmitAnswer = void (*)(bool accepted);
// needsDetection: whoever checks the channel waits until it knows whether it is busy.
void cp_RequestTransmit(const TransmitRequest& request, TransmitAnswer answer = nullptr,
                        bool needsDetection = false);

// A requester takes a slot for each request. The slot is free again after its request was refused,
// has ended or was aborted.
struct TransmitRequesterOps {
    void (*refused)(const TransmitRequest& request, uint8_t key, uint32_t reasons);  // TxRefusal
    void (*accepted)(const TransmitRequest& request, uint8_t key);  // or cancelled: ended follows
    void (*ended)(const TransmitRequest& request, uint8_t key);
    void (*aborted)(uint8_t key);
};
extern const TransmitRequesterOps cp_PersRequesterOps;  // tells PERS, with the key
constexpr uint8_t REQUESTER_KEY_GENERIC = 0xFE;
uint8_t cp_AllocRequesterSlot(uint8_t key, const TransmitRequesterOps* ops);
uint8_t cp_AllocGenericRequesterSlot(const TransmitRequesterOps* ops);

// What a message of PERS asks for, with a slot and without a reason yet.
struct TxRequestHead;
TransmitRequest cp_SignallingRequestOf(const TxRequestHead& message);

// False: the radio is disabled, and does nothing for those who ask like that.
bool cp_MayTransmitFor(TransmitKind txKind);

// Refuses a request that its requester doesn't even make.
void cp_BuildTransmitRequest(const TransmitRequest& request, uint32_t reasons);

void cp_PostTestTransmit(TransmitAnswer answer);  // any task
void cp_RequestDspFunctionBTransmit();
void cp_RequestPath2Transmit(uint16_t startDelayMs, uint16_t holdMs, TransmitKind txKind,
                             uint8_t slot, TransmitAnswer answer, bool emergency);

// Ends the slot's request, whether it waits or is on air.
void cp_CancelTransmitBySlot(uint8_t slot);

void cp_AbortAllTransmitRequests();  // ends them all, and what is on air
void cp_AbortRequestsAndCurrent();   // those that wait
void cp_AbortQueuedRequests();       // but for the one that is being checked

// What speaks against transmitting: TxRefusal. Lasting states keep their bits until they end.
void cp_SetRefusalBits(uint32_t bits);
void cp_ClearRefusalBits(uint32_t bits);
uint32_t cp_TakeRefusalBits();
bool cp_IsRefusalBitSet(uint32_t bit);

// While set, the next requests of TX_KIND_USER pass a disabled radio, a busy channel and the time
// limit: an emergency.
void cp_PostSetKind0Override();    // any task
void cp_PostClearKind0Override();  // any task

void cp_SetTransmitResultObserver(void (*observer)(const TransmitRequest& request,
                                                   uint32_t reasons));

// The check that a channel may have of its own.
enum VetoAnswer : uint32_t {
    VETO_NONE,
    VETO_BUSY,            // somebody transmits
    VETO_FOREIGN_SIGNAL,  // with a signal that isn't the channel's
    VETO_OWN_SIGNAL,      // with the channel's own one
    VETO_OTHER,
    VETO_UNDECIDED_IN_TIME,  // counts as VETO_NONE
    VETO_LATER,              // cp_PostVetoAnswer follows
};
struct VetoQuestion {
    uint32_t lockout;  // the channel's busyLockout
    TransmitKind txKind;
    bool needsDetection;
    bool enabled;
    bool waitsElsewhere;
    bool atOnce;  // VETO_LATER is the last word
};
using VetoHook = VetoAnswer (*)(const VetoQuestion& question);
void cp_PostVetoAnswer(VetoAnswer answer);  // any task

// For txEngine.
void cp_NotifyEnded(const TransmitRequest& request);
void cp_NotifyAborted(uint8_t slot);

bool txRequest_HandleMessage(const TaskMessageBody& body);
