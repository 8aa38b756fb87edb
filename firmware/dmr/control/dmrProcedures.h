// The queue of trunked DMR's procedures (dmrProc_): they run one after the other in the CP task.
// One that needs a timeslot for a while reserves it, and those that want the same timeslot wait.
#pragma once
#include "dmr/mac/dmrMac.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

enum DmrProcKind : uint32_t {
    DMR_PROC_NONE = 0,
    DMR_PROC_SEARCH_RESULT = 1,
    DMR_PROC_RECEIVED = 2,
    DMR_PROC_LINK_NOTICE = 3,
    DMR_PROC_SIGNALLING_SENT = 5,
    DMR_PROC_VOICE_STARTED = 6,
    DMR_PROC_VOICE_ENDED = 7,
    DMR_PROC_VOICE_RECEIVED = 8,
    DMR_PROC_VOICE_CALL = 9,
    DMR_PROC_RELEASE = 10,
    DMR_PROC_ANSWER = 11,
    DMR_PROC_PTT = 12,  // of two that wait the last one counts
    DMR_PROC_DIVERT = 13,
    DMR_PROC_SHORT_DATA = 14,
    DMR_PROC_POLL = 15,
    DMR_PROC_STATUS = 16,
    DMR_PROC_RESERVED_STATUS = 17,
    DMR_PROC_SUPPLEMENTARY = 18,
    DMR_PROC_CALL_OPTIONS = 19,
    DMR_PROC_CALL_MODE = 20,
    DMR_PROC_CALL_OPTIONS_B = 21,
    DMR_PROC_CALL_FLAGS = 22,
    DMR_PROC_SHUTDOWN = 23,
    DMR_PROC_TRAFFIC_CHECK = 24,
    DMR_PROC_OPEN_LINK = 25,
    DMR_PROC_CLOSE_LINK = 26,
    DMR_PROC_CHECK_CHANNEL = 27,
    DMR_PROC_SEND_SIGNALLING = 28,
    DMR_PROC_DATA_CALL = 29,
    DMR_PROC_CANCEL_DIVERSION = 30,
    DMR_PROC_SEND_DATA = 31,
    DMR_PROC_DATA_SENT = 32,
    DMR_PROC_APPENDED_DATA = 36,
    DMR_PROC_SYSTEM_REQUEST = 37,
    DMR_PROC_LAST = 45,
};

void dmrProc_Start();
void dmrProc_Stop();  // drops what waits; nothing is taken until the next start

struct DmrProcRequest {
    DmrProcKind kind;
    uint16_t slots;  // a channel word; without a timeslot it waits until none is reserved
    void (*callback)(void* payload);
    void* payload;  // from osHeap_, and freed by the queue; may be null
    size_t payloadSize;
};
bool dmrProc_Submit(const DmrProcRequest& request);  // false: refused, and it won't run

// Any task: Body(arguments) runs in the CP task when its turn has come. The arguments are copied.
template <auto Body, class... Arguments>
bool dmrProc_Submit(DmrProcKind kind, uint16_t slots, const Arguments&... arguments) {
    using Payload = decltype(osMsg_ArgumentsOf(+Body));
    static_assert(std::is_trivially_destructible_v<Payload>);
    const auto run = [](void* payload) { std::apply(Body, *static_cast<Payload*>(payload)); };
    void* payload = new (osHeap_Calloc(1, sizeof(Payload))) Payload(arguments...);
    return dmrProc_Submit({kind, slots, run, payload, sizeof(Payload)});
}

// Until a procedure of the owner's kind is submitted for them, which must happen within 4 s. No
// timeslot: both.
void dmrProc_ReserveSlots(uint16_t slots, DmrProcKind owner);
uint16_t dmrProc_ReservedSlots();
