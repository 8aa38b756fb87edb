// Who of PERS transmits, or wants to: up to five users, each with one request to the CP task, and
// emergencies. Who comes on top of them is refused. While the channel must first be fetched from a
// scan, their requests wait here. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "pers/core/persEvents.h"

constexpr uint8_t CHANNEL_USERS = 32;  // with those who have yet to hear that they are refused
constexpr uint8_t CHANNEL_USER_NONE = 0xFF;

struct ChannelUserOps {  // what becomes of a request; each may be null
    void (*accepted)(uint8_t user, uintptr_t owner);
    void (*refused)(uint8_t user, uintptr_t owner, uint32_t reasons);  // TxRefusal, added up
    void (*ended)(uint8_t user, uintptr_t owner);
    void (*aborted)(uint8_t user, uintptr_t owner, uint32_t reasons);
    // What stood in the way of a refused one is gone: only for requests with report.
    void (*released)(uint8_t user, uintptr_t owner);
};

// A user goes by itself once its request is refused, ended or aborted.
uint8_t pers_ChanUserAlloc(uintptr_t owner, const ChannelUserOps& ops);
void pers_ChanUserSetRequest(uint8_t user, const TxRequestHead& request);
void pers_ChanUserSendRequest(uint8_t user);  // asks the CP task to end what the user has asked for
void pers_ChanUserRemove(uint8_t user);
bool pers_ChanUserAnyActive();
bool pers_ChanUserAnyBut(uint32_t txKind);  // TransmitKind
bool pers_ChanHasOnlyReported();            // its position, since it last began to transmit

// Sends a request of osHeap_, or keeps it until the channel is there.
void pers_ChanSendOrQueue(uint8_t user, TxRequestHead* request);
void pers_ChanGateFlush();    // it is there
void pers_ChanGateRelease();  // it won't come: everybody who waits is refused
void pers_ChanGateReset();    // the same, and whatever transmits ends
enum GateState : uint8_t { GATE_OPEN, GATE_HELD };
GateState pers_ChanGateState();

enum ChannelAnswer : uint8_t { CHANNEL_IS_THERE, CHANNEL_COMES, CHANNEL_DENIED };
struct ChannelHooks {
    ChannelAnswer (*request)();
    void (*cancel)();
    void (*cancelAndConfirm)();
    bool (*isInUse)();
};
void pers_ChanUserInit(const ChannelHooks& hooks);

void pers_OnTxAccepted(const TxAccepted& answer);
void pers_OnTxRefused(const TxRefused& answer);
void pers_OnQueuedTxRefused(const QueuedTxRefused& answer);
void pers_OnTxEnded(const TxEnded& answer);
void pers_OnTxAborted(const TxAborted& answer);
void pers_OnTxReleased(const TxReleased& answer);
void pers_ChanUserOnScan();                          // the transmitter is off
void pers_OnTalkPermitNotice(const SerialKey& key);  // PTT of a controller
void pers_ReplaySerialTalk();                        // if it waits for the user's channel
void pers_EndSerialTalk();                           // until the controller presses again
bool pers_IsSerialTalkOn();
bool pers_IsSerialTalkEnding();  // the radio still transmits for a moment
bool pers_IsUserTalking();       // by his own key or his controller's
