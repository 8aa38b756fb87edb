// What an application takes of the radio until it gives it back, such as the loudspeaker. One that
// has died gives nothing back: once a minute the radio asks whether anybody is still there. In
// PERS.
#pragma once
#include "api/coap/coapResource.h"
#include "platform/BaseLibrary/timeout.h"

struct ApiClaim : TimeoutHolder {
    CoapPeer application;
    void (*onAbandoned)();
    bool asks;
};

void apiClaim_Begin(ApiClaim* claim, const ApiQuery& request, void (*onAbandoned)());  // or renew
void apiClaim_End(ApiClaim* claim);
