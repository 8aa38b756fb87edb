// Notes that an application puts on the screen through the device API, and what becomes of them.
#pragma once
#include "pers/interface/persMessage.h"

enum NotificationSeverity : uint32_t {
    NOTIFICATION_FAILURE,
    NOTIFICATION_WARNING,
    NOTIFICATION_INFORMATION,
    NOTIFICATION_SUCCESS,
    NOTIFICATION_WAIT,
    NOTIFICATION_TITLED,  // the only one whose title is shown
};

struct NotificationShow : PersMessage {
    static constexpr uint16_t ID = 0x1D57;
    uint32_t handle;
    NotificationSeverity severity;
    char title[33];
    uint8_t titleLength;
    char text[99];
    uint8_t textLength;
    char labelA[33];
    uint8_t labelALength;
    char labelB[33];
    uint8_t labelBLength;
    bool forced;  // also during a call
    bool persistent;
    bool announced;  // with a tone
};
static_assert(sizeof(NotificationShow) == 228);

enum NotificationResult : uint32_t {
    NOTIFICATION_NOT_SHOWN,
    NOTIFICATION_SHOWN,
    NOTIFICATION_UNANSWERED,
    NOTIFICATION_LEFT_KEY,
    NOTIFICATION_RIGHT_KEY,
};
struct NotificationStatus : PersMessage {
    static constexpr uint16_t ID = 0x1D58;
    uint32_t handle;
    NotificationResult result;
};

struct NotificationClose : PersMessage {
    static constexpr uint16_t ID = 0x1D59;
    uint32_t handle;
    uint32_t manner;  // 0; no other is served
};

enum NotificationCloseResult : uint32_t {
    NOTIFICATION_CLOSED,
    NOTIFICATION_STAYS,
    NOTIFICATION_UNKNOWN,
};
struct NotificationClosed : PersMessage {
    static constexpr uint16_t ID = 0x1D5A;
    uint32_t handle;
    uint32_t manner;
    NotificationCloseResult result;
};
