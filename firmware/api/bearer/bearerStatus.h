// Status messages at a bearer: one is sent and one fetched at a time. The operations post to PERS,
// where the hooks are called.
#pragma once
#include "api/bearer/apiClient.h"

enum BearerStatusCategory : uint32_t {
    BEARER_STATUS_PLAIN,
    BEARER_STATUS_CALL_BACK,
    BEARER_STATUS_NO_CALL_BACK,
    BEARER_STATUS_ALARM,
    BEARER_STATUS_ALARM_OVER,
};

struct BearerStatusSend {
    uint8_t status;
    ApiAddress to;
    uint32_t bearer;
    bool individual;
    char text[15];
    BearerStatusCategory category;
};

struct BearerStatusMessage {
    uint32_t id;
    BearerResult result;  // done: it waits for the radio's answer, and the rest counts
    uint32_t status;
    ApiAddress to;
    ApiAddress from;
    bool valueWanted;  // it asks for the radio's own status
    BearerStatusCategory category;
    bool mayAskAgain;  // the bearer has failed, maybe only for a moment
};

struct BearerStatusAnswer {
    BearerResult result;
    bool hasValue;
    uint8_t value;
};

struct BearerStatusHooks {
    void (*sent)(BearerResult result, uint32_t bearer);
    void (*listed)(const BearerMessageIds& ids, uint32_t bearer);  // null: it isn't followed
    void (*fetched)(const BearerStatusMessage& message, uint32_t bearer);
    uint32_t bearer;
};
void bearerStatus_PostHooks(const BearerStatusHooks& hooks);  // forgets all that is under way

void bearerStatus_PostSend(const BearerStatusSend& message);
void bearerStatus_PostCancel(uint32_t bearer);
void bearerStatus_PostFetch(uint32_t bearer, uint32_t id);
void bearerStatus_PostRespond(uint32_t bearer, uint32_t id, const BearerStatusAnswer& answer);
