#include "api/resources/apiNotif.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "pers/interface/notificationMessages.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"

namespace {

constexpr std::string_view NOTIFICATION = "notifications/v0/*";
constexpr char NOT_UNDERSTOOD[] = "Unable to parse notification from data";
constexpr uint32_t HOUSEKEEPING_MS = 5000;
constexpr uint32_t LIFE_MS = 10'000;  // after the last PUT

enum NotificationState : uint8_t {
    NOTIF_IDLE,
    NOTIF_PENDING,
    NOTIF_SHOWN,
    NOTIF_CLOSED,
    NOTIF_FAILED
};

struct NotificationRecord {
    char id[3];
    NotificationShow show;
    NotificationState state;
    uint32_t key;  // that closed it
    uint64_t endMs;
};

constinit struct {
    std::optional<NotificationRecord> records[5];
    uint32_t count;  // gives ids and handles
    SoftTimer* housekeeping;
} self{};

NotificationRecord* findById(std::string_view id) {
    for (auto& record : self.records) {
        if (record && record->id == id) return &*record;
    }
    return nullptr;
}
bool exists(std::string_view id) { return findById(id); }

NotificationRecord* findByHandle(uint32_t handle) {
    for (auto& record : self.records) {
        if (record && record->show.handle == handle) return &*record;
    }
    return nullptr;
}

void setState(NotificationRecord& record, NotificationState state) {
    record.state = state;
    coap_ResourceChanged(NOTIFICATION, record.id);
}

// --- The end of a notification

bool isWithUser(const NotificationRecord& record) {
    return record.state == NOTIF_PENDING || record.state == NOTIF_SHOWN;
}
bool hasExpired(const NotificationRecord& record) { return osClock_Milliseconds() >= record.endMs; }

void removeExpired() {
    for (auto& record : self.records) {
        if (!record || !hasExpired(*record) || isWithUser(*record)) continue;
        coap_ResourceChanged(NOTIFICATION, record->id);
        record.reset();
    }
}

void apiNotif_Housekeeping() {
    for (const auto& record : self.records) {
        if (record && hasExpired(*record) && isWithUser(*record)) {
            pers_Post(NotificationClose{.handle = record->show.handle});
        }
    }
    removeExpired();
    if (std::ranges::any_of(self.records, [](const auto& record) { return record.has_value(); })) {
        osTimer_Start(self.housekeeping, HOUSEKEEPING_MS);
    }
}
void apiNotif_PostHousekeeping() { osMsg_Call<apiNotif_Housekeeping>(TASK_ID_PERS); }

// --- What the user interface says

// It may cross a request to close, so it needn't fit the state.
void apiNotif_OnStatusEvent(const NotificationStatus& status) {
    NotificationRecord* record = findByHandle(status.handle);
    if (!record) return;
    if (status.result == NOTIFICATION_NOT_SHOWN || status.result == NOTIFICATION_SHOWN) {
        setState(*record, status.result == NOTIFICATION_SHOWN ? NOTIF_SHOWN : NOTIF_FAILED);
    } else {
        record->key = status.result - NOTIFICATION_UNANSWERED;
        setState(*record, NOTIF_CLOSED);
    }
}

void apiNotif_OnCloseAnswer(const NotificationClosed& answer) {
    NotificationRecord* record = findByHandle(answer.handle);
    if (!record) return;
    if (record->state == NOTIF_PENDING) {
        setState(*record, NOTIF_FAILED);
    } else if (record->state == NOTIF_SHOWN && answer.result != NOTIFICATION_STAYS) {
        setState(*record, NOTIF_CLOSED);
    }
    removeExpired();
}

// --- Resources

NotificationShow showOf(const api_Notification& in, NotificationSeverity severity) {
    NotificationShow show{.handle = self.count + 1,
                          .severity = severity,
                          .forced = in.always,
                          .persistent = in.stay,
                          .announced = in.tone};
    show.titleLength = baseLib_StrlcpyUtf8(show.title, in.title, sizeof show.title);
    show.textLength = baseLib_StrlcpyUtf8(show.text, in.text, sizeof show.text);
    show.labelALength = baseLib_StrlcpyUtf8(show.labelA, in.key_a, sizeof show.labelA);
    show.labelBLength = baseLib_StrlcpyUtf8(show.labelB, in.key_b, sizeof show.labelB);
    return show;
}

ApiResult apiNotif_OnPost(const ApiQuery& query, ApiAnswer& answer) {
    constexpr NotificationSeverity severities[] = {NOTIFICATION_TITLED,  NOTIFICATION_INFORMATION,
                                                   NOTIFICATION_SUCCESS, NOTIFICATION_WARNING,
                                                   NOTIFICATION_FAILURE, NOTIFICATION_WAIT};
    auto* place = std::ranges::find_if(self.records, [](const auto& record) { return !record; });
    if (place == std::end(self.records)) {
        return api_Refuse(COAP_UNAVAILABLE, "Notification max reached");
    }
    api_Notification in{};
    if (query.request.payload.empty() || !pbw_Decode(&in, query.request.payload) ||
        in.kind >= std::size(severities)) {
        return api_Refuse(COAP_BAD_REQUEST, NOT_UNDERSTOOD);
    }
    NotificationRecord record{.show = showOf(in, severities[in.kind]),
                              .endMs = osClock_Milliseconds() + LIFE_MS};
    do {
        snprintf(record.id, sizeof record.id, "%hhx", static_cast<uint8_t>(self.count++));
    } while (exists(record.id));
    *place = record;
    if (!osTimer_IsRunning(self.housekeeping)) osTimer_Start(self.housekeeping, HOUSEKEEPING_MS);
    snprintf(answer.location, sizeof answer.location, "notifications/v0/%s", record.id);
    return API_DONE;
}

ApiResult apiNotif_EncodeStatus(const ApiQuery& query, api_NotificationStatus& out) {
    const NotificationRecord& record = *findById(query.member);
    if (record.state == NOTIF_PENDING) return API_WAIT;
    out = {.has_shown = true,
           .shown = record.state == NOTIF_SHOWN,
           .has_key = record.state == NOTIF_CLOSED,
           .key = record.key};
    return API_DONE;
}

// A request that waits is asked again, which doesn't lengthen the notification's life.
ApiResult show(const ApiQuery& query) {
    NotificationRecord& record = *findById(query.member);
    if (record.state != NOTIF_PENDING) record.endMs = osClock_Milliseconds() + LIFE_MS;
    switch (record.state) {
        case NOTIF_IDLE:
            record.state = NOTIF_PENDING;
            pers_Post(record.show);
            break;
        case NOTIF_PENDING:
            break;
        case NOTIF_SHOWN:
            return API_DONE;
        case NOTIF_CLOSED:
            return api_Refuse(COAP_BAD_REQUEST, "Notification closed");
        case NOTIF_FAILED:
            record.state = NOTIF_IDLE;
            return api_Refuse(COAP_PRECONDITION_FAILED, "Notification failed");
    }
    return API_WAIT;
}

ApiResult withdraw(const ApiQuery& query) {
    findById(query.member)->endMs = 0;
    apiNotif_PostHousekeeping();
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "notifications/v0", .post = acts<apiNotif_OnPost>},
    {.path = NOTIFICATION,
     .observable = true,
     .get = answers<apiNotif_EncodeStatus>,
     .put = acts<show>,
     .del = acts<withdraw>,
     .has = exists},
};

constexpr MsgRow notices[] = {
    on<NotificationStatus::ID, apiNotif_OnStatusEvent>,
    on<NotificationClosed::ID, apiNotif_OnCloseAnswer>,
};

void start() { self.housekeeping = osTimer_CreateCall(apiNotif_PostHousekeeping); }

}  // namespace

constexpr ApiFamily api_Notifications = {resources, notices, start};
