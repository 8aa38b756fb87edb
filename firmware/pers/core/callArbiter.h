// Who has the radio for a call (pers_...Slot...): trunked calls, DMR data and the MAP27 terminal
// ask with a priority, and one of them holds it. In the task PERS, where the callbacks run too.
#pragma once
#include <cstdint>

using SlotCallback = void (*)(const uintptr_t* argument);
constexpr uint8_t SLOT_UNREGISTERED = 0xFF;

struct SlotClient {  // its owner's, for as long as it is registered
    SlotCallback grant;
    SlotCallback preempt;  // release or step aside within 6 s, or the radio stops
    SlotCallback queued;   // another one has it; the grant comes when that one is done
    uintptr_t argument;
    uint8_t slot = SLOT_UNREGISTERED;
};

// Any task, before the client's first request.
void pers_RegisterSlotClient(SlotClient* client, SlotCallback grant, SlotCallback preempt,
                             SlotCallback queued, uintptr_t argument);

// Any task. A larger priority is more urgent; 0 is none.
void pers_PostSlotRequest(SlotClient* client, uint32_t priority);
void pers_PostSlotRelease(SlotClient* client);    // also of a request that waits
void pers_PostSlotStepAside(SlotClient* client);  // gives way, and gets it back afterwards
void pers_PostSlotUnregister(SlotClient* client, SlotCallback done);  // done may be null

// Asks with one priority, and holds with the other once it is granted.
void pers_SlotRequest(SlotClient* client, uint32_t priority, uint32_t heldPriority,
                      bool setsArgument, uintptr_t argument);
uint32_t pers_GetSlotHolderPriority();  // 0: nobody holds it
uint32_t pers_BestPendingPriority();    // of all, the holder too
bool pers_IsSlotHolder(const SlotClient* client);
