// The device API: applications reach the radio through CoAP, on UDP port 5683. It runs in PERS.
#pragma once
#include "platform/osMsg.h"

constexpr uint16_t API_PORT = 5683;

void api_Start();                                     // once
void api_OnPersMessage(const TaskMessageBody& body);  // sees every message that PERS receives

bool api_IsEnabled();          // it has been started
uint32_t api_LocalAddress();   // IPv4, the first byte highest; 0: any of the radio's
void api_ScheduleEngineRun();  // any task; the engine does so itself when there is something to do
