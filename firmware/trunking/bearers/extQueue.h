// Every step of call control over an outside bearer is a job of this queue. A step may await one
// kind of job, and no other runs until that has come: an answer isn't overtaken. In PERS.
#pragma once
#include <cstdint>
#include <type_traits>

enum ExtJobId : uint32_t {
    EXT_JOB_NONE,
    EXT_JOB_SET_UP = 1,
    EXT_JOB_END = 2,
    EXT_JOB_LEFT = 3,
    EXT_JOB_ANSWER = 4,
    EXT_JOB_KEY = 5,
    EXT_JOB_TALK_ANSWER = 6,
    EXT_JOB_TALK_RELEASED = 7,
    EXT_JOB_OFFER_GRANTED = 8,
    EXT_JOB_TALKER = 9,
    EXT_JOB_DIAL_ANSWER = 10,
    EXT_JOB_PROGRESS = 11,
    EXT_JOB_PRESENT = 12,
    EXT_JOB_MEMBERSHIP = 13,
    EXT_JOB_SELECT = 14,
    EXT_JOB_COUNTDOWN = 15,
    EXT_JOB_ENDED = 16,
    EXT_JOB_MESSAGE = 17,
    EXT_JOB_MESSAGE_RESULT = 18,
    EXT_JOB_STOP_TALKING = 19,
    EXT_JOB_STOP_CALL = 20,
    EXT_JOB_STOP = 21,
    EXT_JOB_OWN_KEY = 22,
    EXT_JOB_END_AGAIN = 23,
    EXT_JOB_CALL_MODE = 24,
    EXT_JOB_CALL_OPTIONS = 25,
    EXT_JOB_CALL_FLAGS = 26,
    EXT_JOB_OPTION_BITS = 27,
    EXT_JOB_GRANT = 32,
    EXT_JOB_DTMF = 33,
    EXT_JOB_DTMF_END = 34,
    EXT_JOB_DIVERSION = 35,
};

void extQueue_Init();  // drops all that is queued

// The payload is copied. A job that finds the queue full is recorded, and lost.
void extQueue_Post(ExtJobId id, void (*function)(const void* payload), const void* payload,
                   uint16_t size);

template <auto Function>
void extQueue_Post(ExtJobId id) {
    extQueue_Post(
        id, [](const void*) { Function(); }, nullptr, 0);
}
template <auto Function, class Payload>
void extQueue_Post(ExtJobId id, const Payload& payload) {
    static_assert(std::is_trivially_copyable_v<Payload>);
    const auto run = [](const void* copy) { Function(*static_cast<const Payload*>(copy)); };
    extQueue_Post(id, run, &payload, sizeof payload);
}

// It stays awaited after the time is up: `onTimeout` has to post the job.
void extQueue_Await(ExtJobId id, uint32_t timeoutMs, void (*onTimeout)(ExtJobId id));
bool extQueue_IsAwaiting(ExtJobId id);

// The job that runs was queued for longer than the call manager waits for a request to go out.
bool extQueue_IsOverdue();
