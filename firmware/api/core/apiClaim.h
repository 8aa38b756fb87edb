// What applications take of the radio until they give it back, such as the loudspeaker. One that
// has died gives nothing back: once a minute the radio asks whether it is still there, and takes
// back what nobody holds any more. In PERS.
#pragma once
#include "api/coap/coapResource.h"
#include "platform/BaseLibrary/timeout.h"

struct ApiClaim {
    struct Holder : TimeoutHolder {
        ApiClaim* claim;  // null: the place is free
        CoapPeer application;
        bool asks;
    } holders[4];  // one too many takes the place of the first
    void (*onAbandoned)();
};

void apiClaim_Begin(ApiClaim* claim, const ApiQuery& request, void (*onAbandoned)());  // or renew
void apiClaim_End(ApiClaim* claim);
