// Texts and short data at a bearer: two services of the same shape. The radio follows the list of
// received messages, fetches and answers each, and sends one message at a time. The operations that
// say so post to PERS; hooks are set and called there.
#pragma once
#include "api/bearer/apiBearer.h"
#include "api/core/apiEncoding.h"

enum BearerMessageService : uint8_t { BEARER_TEXTS, BEARER_SHORT_DATA, BEARER_MESSAGE_SERVICES };

constexpr size_t BEARER_LONGEST_TEXT = 176;  // bytes
constexpr uint32_t BEARER_DATA_BINARY = 1;

struct BearerContent {
    uint8_t data[200];  // a text is UTF-8
    uint32_t length;
    TextEncoding encoding;  // of a text, as it is or was on the air
    uint32_t dataKind;      // these two: of short data; 1 to 3
    uint8_t lastByteBits;
    bool reportWanted;  // the receiver's response
};
struct BearerMessage {
    ApiAddress to;
    ApiAddress from;  // these two: of one that was received
    uint32_t id;
    BearerContent content;
};

// --- Receiving

using BearerDeliveryHook = void (*)(uint32_t bearer, const BearerMessage& message);
void bearerMsg_SetDeliveryHook(BearerMessageService service, BearerDeliveryHook hook);
void bearerMsg_PostStartStop(BearerMessageService service, uint32_t bearer, bool follows);
// Every delivered message needs it; without `responds` it is only dropped.
void bearerMsg_PostRespond(BearerMessageService service, uint32_t bearer, uint32_t id,
                           bool responds, BearerResult result);

// --- Sending

enum BearerSendStatus : uint32_t {
    BEARER_SEND_DELIVERED = 1,
    BEARER_SEND_FAILED,
    BEARER_SEND_ANSWERED,
};
using BearerSendHook = void (*)(BearerMessageService service, BearerSendStatus status,
                                BearerResult result);
void bearerMsg_SetStatusHook(BearerSendHook hook);
void bearerMsg_PostSend(BearerMessageService service, uint32_t bearer,
                        const BearerMessage& message);
void bearerMsg_PostCancel(BearerMessageService service);
void bearerMsg_PostEndSend(BearerMessageService service);  // nothing more is reported of it
