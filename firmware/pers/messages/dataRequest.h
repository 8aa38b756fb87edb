// One short message at a time on its way out (dataReq_): hands it to the serial data link, waits
// for the acknowledgement, and tells who asked how it went. In the task PERS.
#pragma once
#include <cstdint>
#include <string_view>

#include "pers/messages/serialLink.h"
#include "storage/config/channelNumbers.h"

enum DataReqResult : uint32_t {
    DATAREQ_NOT_SENDABLE = 2,
    DATAREQ_BUSY = 3,
    DATAREQ_WITHOUT_CHANNEL = 4,
    DATAREQ_FAILED = 6,
    DATAREQ_FORBIDDEN = 7,
    DATAREQ_TIMED_OUT = 8,
};
// Each may be null. Whoever hears the last of them may ask again at once.
struct DataReqOps {
    void (*sent)();  // to the CP task
    void (*refused)(DataReqResult why);
    void (*transmitted)(bool answerFollows);
    void (*result)(DataReqResult why);  // it has failed
    void (*acknowledged)(bool ok);
};

bool dataReq_IsReady();

// A position report, as a service that waits for its turn and for the channel.
constexpr Requester DATAREQ_REQUESTER = {4, 5};
enum DataReqType : uint32_t {
    DATAREQ_PLAIN,
    DATAREQ_WITH_SPEECH,
    DATAREQ_ASKED_FOR,
    DATAREQ_EMERGENCY,
    DATAREQ_EMERGENCY_REPEATED,
    DATAREQ_PERIODIC,
};
struct DataReqDescriptor {
    ChannelEntry channel;
    uint32_t leadMs;
    std::string_view block;  // the address, then the payload
    SdlMode mode;
    DataReqType type;
};
void dataReq_Submit(const DataReqDescriptor& descriptor, const DataReqOps& ops);

// At once, on the channel that the radio is on. The record's lead-in is set here.
void dataReq_SendDirect(SdlSendRecord record, const DataReqOps& ops, uint32_t leadMs);
// The address, then the payload; a typed one has three digits before them. The lead-in counts 20
// ms.
[[nodiscard]] bool dataReq_SendFromSerial(bool typed, uint8_t leadIn, std::string_view bytes,
                                          const DataReqOps& ops);

// For the end of others' speech, or for an acknowledgement, which counts as missing.
void dataReq_StopWaiting();
void dataReq_HurryAnswer();  // the user waits, and whoever is there answers at once

// --- For the link

void dataReq_LinkUp();
void dataReq_LinkDown();
void dataReq_StartAckTimer(uint32_t ms, uint16_t key);  // the acknowledgement carries the key
bool dataReq_IsAwaitingAck();
void dataReq_OnTransmitted(bool wantsAck);
void dataReq_OnTransmitFailed(uint32_t reasons, bool lacksAck);
void dataReq_OnAckReceived();
void dataReq_OnAckTimeout();
// An acknowledgement doesn't say whose message it is for: after somebody else's it is for that.
void dataReq_OnAckHeard(uint16_t key);
void dataReq_OnMessageOfOthers(uint16_t key);
