// The device API: applications reach the radio through CoAP, on UDP port 5683. It runs in PERS.
#pragma once
#include "api/coap/coapMessage.h"
#include "platform/osMsg.h"

struct ApiFamily;

constexpr uint16_t API_PORT = 5683;

void api_Start();                                     // once
void api_OnPersMessage(const TaskMessageBody& body);  // sees every message that PERS receives

bool api_IsEnabled();         // it has been started
uint32_t api_LocalAddress();  // IPv4, the first byte highest; 0: any of the radio's

// What api_Start does in turn, with the radio's own socket and all families. A test may send
// through something else, also afterwards.
void api_StartEngine(bool (*send)(const CoapPeer& peer, CoapBytes datagram));
void api_AddFamily(const ApiFamily& family);
