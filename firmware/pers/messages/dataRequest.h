// One short message at a time on its way out (dataReq_): hands it to the serial data link, waits
// for the acknowledgement, and tells who asked how it went. In the task PERS.
#pragma once
#include <cstdint>
#include <string_view>

enum DataReqResult : uint32_t {
    DATAREQ_NOT_SENDABLE = 2,
    DATAREQ_BUSY = 3,
    DATAREQ_WITHOUT_CHANNEL = 4,
    DATAREQ_FAILED = 6,
    DATAREQ_FORBIDDEN = 7,
    DATAREQ_TIMED_OUT = 8,
};
struct DataReqOps {  // each may be null
    void (*sent)();  // to the CP task
    void (*refused)(DataReqResult why);
    void (*transmitted)(bool answerFollows);
    void (*result)(DataReqResult why);  // it has failed
    void (*acknowledged)(bool ok);
};

bool dataReq_IsReady();
// The address, then the payload; a typed one has three digits before them. The lead-in counts 20
// ms.
[[nodiscard]] bool dataReq_SendFromSerial(bool typed, uint8_t leadIn, std::string_view bytes,
                                          const DataReqOps& ops);
