// Small numbered events that anybody may announce and listen to (radioSvc_). Any task.
#pragma once
#include <cstdint>

enum RadioEvent : uint32_t {
    RADIO_EVENT_NEW_CHANNEL,     // the user has stayed on it
    RADIO_EVENT_IN_SERVICE = 2,  // again, or positions are reported otherwise from now on
    RADIO_EVENT_OUT_OF_SERVICE,
    RADIO_EVENT_READY_B,  // nobody announces these two, but the position reports heed them
    RADIO_EVENT_NOT_READY_B,

    RADIO_EVENT_EMERGENCY_POSITION,
    RADIO_EVENT_EMERGENCY_CALLS,
    RADIO_EVENT_EMERGENCY_CYCLES_OVER,
    RADIO_EVENT_EMERGENCY_OVER,
    RADIO_EVENT_ALARM_ON,  // man-down, lone worker
    RADIO_EVENT_ALARM_OFF,

    RADIO_EVENT_REGISTERED,  // at a site
    RADIO_EVENT_NOT_REGISTERED,
    RADIO_EVENT_WRONG_SITE = 15,
    RADIO_EVENT_REGISTRATION_DEMANDED,
    RADIO_EVENT_SITE_MOVES,
    RADIO_EVENT_SITE_IDENTITY_LOST,
    RADIO_EVENT_SITE_SILENT,
    RADIO_EVENT_BETTER_SITE_FOUND,
    RADIO_EVENT_BETTER_SITE_VOTED,
    RADIO_EVENT_REGISTRATION_EXPIRED,
    RADIO_EVENT_REQUEST_GIVEN_UP,

    RADIO_EVENT_LINK_WAITS,  // PPP with a computer
    RADIO_EVENT_LINK_CONNECTED,
    RADIO_EVENT_LINK_CHECKS_PEER,
    RADIO_EVENT_LINK_LOST,
    RADIO_EVENT_LINK_REFUSED,
    RADIO_EVENT_LINK_PROTOCOL_FAILED,
    RADIO_EVENT_LINK_SET_UP,

    RADIO_EVENT_CALLS_IDLE,  // of the call arbiter
    RADIO_EVENT_CALLS_BUSY,
};

void radioSvc_InitEvents();

// Runs in the task that announces the event, and must not add or remove listeners. False: too
// early.
using RadioEventListener = void (*)(RadioEvent event);
bool radioSvc_AddEventListener(RadioEventListener listener);
void radioSvc_RemoveEventListener(RadioEventListener listener);
void radioSvc_BroadcastEvent(RadioEvent event);
