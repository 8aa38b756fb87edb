// Small numbered events that anybody may announce and listen to (radioSvc_). Any task.
#pragma once
#include <cstdint>

constexpr uint32_t RADIO_EVENT_NEW_CHANNEL = 0;      // the user has stayed on it
constexpr uint32_t RADIO_EVENT_REPORTS_CHANGED = 2;  // when positions are reported
constexpr uint32_t RADIO_EVENT_EMERGENCY_POSITION = 6, RADIO_EVENT_EMERGENCY_CALLS = 7;
constexpr uint32_t RADIO_EVENT_EMERGENCY_CYCLES_OVER = 8, RADIO_EVENT_EMERGENCY_OVER = 9;
constexpr uint32_t RADIO_EVENT_ALARM_ON = 10, RADIO_EVENT_ALARM_OFF = 11;  // man-down, lone worker
constexpr uint32_t RADIO_EVENT_REGISTERED = 12, RADIO_EVENT_NOT_REGISTERED = 13;  // at a site
constexpr uint32_t RADIO_EVENT_WRONG_SITE = 15, RADIO_EVENT_REGISTRATION_DEMANDED = 16;
constexpr uint32_t RADIO_EVENT_SITE_MOVES = 17;
constexpr uint32_t RADIO_EVENT_SITE_IDENTITY_LOST = 18, RADIO_EVENT_SITE_SILENT = 19;
constexpr uint32_t RADIO_EVENT_BETTER_SITE_FOUND = 20, RADIO_EVENT_BETTER_SITE_VOTED = 21;
constexpr uint32_t RADIO_EVENT_REGISTRATION_EXPIRED = 22, RADIO_EVENT_REQUEST_GIVEN_UP = 23;
constexpr uint32_t RADIO_EVENT_CALLS_IDLE = 31, RADIO_EVENT_CALLS_BUSY = 32;  // of the call arbiter

void radioSvc_InitEvents();

// Runs in the task that announces the event, and must not add or remove listeners. False: too
// early.
using RadioEventListener = void (*)(uint32_t event);
bool radioSvc_AddEventListener(RadioEventListener listener);
void radioSvc_RemoveEventListener(RadioEventListener listener);
void radioSvc_BroadcastEvent(uint32_t event);
