#include "trunking/bearers/extBearer.h"

#include <utility>

#include "api/bearer/apiSubs.h"
#include "api/bearer/voiceBearer.h"
#include "cp/task/stunKill.h"
#include "platform/osClock.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"

namespace {

constexpr int ERROR_SECOND_INFO_CALLBACK = 569, ERROR_SECOND_STATE_CALLBACK = 575;
constexpr int16_t NO_SIGNAL_DBM = -120;
constexpr uint32_t LONGEST_GAP_MS = 20'000;  // in the service of a bearer that a place prefers
constexpr uint16_t NO_QUALITY = 0xF0FF;

enum Report : uint8_t {
    REPORT_REGISTERED = 1,
    REPORT_CONFIRMED = 2,
    REPORT_NETWORK = 4,
    REPORT_SIGNAL = 8,
    REPORTS_ALL = 15,
};

struct ExtBearerEntry {
    char name[BEARER_NAME_SIZE];
    char displayName[BEARER_NAME_SIZE];
    uint32_t networkKind;
    NetworkCondition serviceState = NETWORK_NO_SERVICE;
    uint64_t servedMs;  // when it had service last
    char signalLabel[sizeof(BearerSignal::label)];
    uint8_t reported;  // Report
    bool announced;
    bool isTold;  // whether the radio uses it
};

constinit struct {
    ExtBearerEntry entries[BEARER_PLACES];  // the first has only its display name and kind
    void (*infoCallback)(uint32_t bearer, const BearerSignal& signal);
    void (*stateCallback)(uint32_t bearer, NetworkCondition state, const char* name,
                          uint32_t networkKind, const char* text);
} self{};

ExtBearerEntry* registered(uint32_t bearer) {
    const bool is = bearer_IsOutside(bearer) && (self.entries[bearer].reported & REPORT_REGISTERED);
    return is ? &self.entries[bearer] : nullptr;
}

void notify(BearerEvent event, uint32_t bearer) {
    const BearerChoice active = bearerSel_GetActivePair();
    extBearer_SendNotice(event, 1, bearer == active.bearer ? active : BearerChoice{bearer});
}

void mark(uint32_t bearer, Report report) {
    ExtBearerEntry& entry = self.entries[bearer];
    entry.reported |= report;
    if (entry.reported != REPORTS_ALL || entry.announced || radioSvc_IsStunnedOrKilled()) return;
    entry.announced = true;
    notify(BEARER_AVAILABLE, bearer);
    bearerSel_ApplyPreferences();
    bearerSel_OnBearerReady(bearer, entry.name);
}

void tellWhetherInUse(uint32_t bearer) {
    extBearer_SetState(bearer, bearerSel_IsActive(bearer) ? BEARER_TAKEN : BEARER_RELEASED);
}

// The bearer is asked every 3 s. Amid a switch it would hear that the radio still uses it.
void onNetwork(uint32_t bearer, const BearerNetwork& network) {
    ExtBearerEntry* entry = registered(bearer);
    if (!entry) return;
    const bool mayBeTold = network.isValid && !bearerSel_IsSwitching();
    if (mayBeTold && !entry->isTold) tellWhetherInUse(bearer);
    const bool hadService = extBearer_CanDial(bearer);
    entry->serviceState = network.state;
    const bool hasService = extBearer_CanDial(bearer);
    if (hasService) entry->servedMs = osClock_Milliseconds();
    const bool isBack = hasService && !hadService;
    const bool isRenamed = network.isValid && strcmp(entry->displayName, network.name) != 0;
    const bool hasChanged =
        isRenamed || (network.isValid && entry->networkKind != network.networkKind);
    const bool wasAnnounced = entry->announced;
    if (hasChanged) {
        baseLib_StrlcpyUtf8(entry->displayName, network.name, sizeof entry->displayName);
        entry->networkKind = network.networkKind;
    }
    extBearer_Repeat(bearer);
    if (network.isValid) mark(bearer, REPORT_NETWORK);
    if (isRenamed && bearerSel_IsActive(bearer)) {
        notify(BEARER_IN_USE, bearer);
    } else if (isRenamed && wasAnnounced) {
        notify(BEARER_AVAILABLE, bearer);
    }
    const bool isNews = hasChanged || isBack || bearerSel_MustLeave();
    if (isNews && wasAnnounced) bearerSel_ApplyPreferences();
}

void onSignal(uint32_t bearer, const BearerSignal& signal) {
    ExtBearerEntry* entry = registered(bearer);
    if (!entry) return;
    BearerSignal told = signal;
    if (signal.isValid) {
        memcpy(entry->signalLabel, signal.label, sizeof signal.label);
        mark(bearer, REPORT_SIGNAL);
    } else {
        told = {.rssi = NO_SIGNAL_DBM, .quality = NO_QUALITY};
        memcpy(told.label, entry->signalLabel, sizeof told.label);
    }
    if (self.infoCallback) self.infoCallback(bearer, told);
}

void onStateResult(uint32_t bearer, bool accepted, BearerGrant grant) {
    self.entries[bearer].isTold = accepted;
    if (accepted && registered(bearer)) mark(bearer, REPORT_CONFIRMED);
    bearerSel_OnStateAnswer(bearer, accepted, grant);
}

void follow(uint32_t bearer, bool on) {
    bearerStatus_PostNetworkObservation(bearer, on);
    bearerStatus_PostRadioObservation(bearer, on);
    apiSubs_SetAffiliation(bearer, on);
    api_VoiceBearerPostWatchTalk(bearer, on);
    api_VoiceBearerPostWatchSessions(bearer, on);
}

// A bearer that registers again has to report again, and is taken again if it is the one in use.
void add(uint32_t bearer, const char* name) {
    const bool wasAway = !registered(bearer);
    ExtBearerEntry& entry = self.entries[bearer];
    entry = {.servedMs = osClock_Milliseconds(), .reported = REPORT_REGISTERED};
    baseLib_StrlcpyUtf8(entry.name, name, sizeof entry.name);
    tellWhetherInUse(bearer);
    follow(bearer, true);
    extCall_OnBearerBack(bearer, wasAway);
    bearerSel_WatchActive();
}

void remove(uint32_t bearer) {
    ExtBearerEntry& entry = self.entries[bearer];
    if (entry.announced) notify(BEARER_GONE, bearer);
    onSignal(bearer, {});
    onNetwork(bearer, {.state = NETWORK_NO_SERVICE});
    entry.reported = 0;
    entry.announced = false;
    follow(bearer, false);
    bearerSel_OnBearerGone(bearer);
}

}  // namespace

void extBearer_Reset() {
    self = {};
    self.entries[BEARER_OWN].networkKind = NETWORK_KIND_OWN;
    apiBearer_SetNetworkHook(onNetwork);
    apiBearer_SetRadioHook(onSignal);
}

void extBearer_SetOwnName(const char* name) {
    constexpr size_t OWN_NAME_SIZE = 33;
    baseLib_StrlcpyUtf8(self.entries[BEARER_OWN].displayName, name, OWN_NAME_SIZE);
    notify(BEARER_AVAILABLE, BEARER_OWN);
}

void extBearer_SetInfoCallback(void (*callback)(uint32_t bearer, const BearerSignal& signal)) {
    if (std::exchange(self.infoCallback, callback)) sysErr_Record(ERROR_SECOND_INFO_CALLBACK);
}

void extBearer_SetStateCallback(void (*callback)(uint32_t bearer, NetworkCondition state,
                                                 const char* name, uint32_t networkKind,
                                                 const char* text)) {
    if (std::exchange(self.stateCallback, callback)) sysErr_Record(ERROR_SECOND_STATE_CALLBACK);
}

void extBearer_Repeat(uint32_t bearer) {
    if (!bearer_IsOutside(bearer) || !self.stateCallback) return;
    const ExtBearerEntry& entry = self.entries[bearer];
    self.stateCallback(bearer, entry.serviceState, entry.displayName, entry.networkKind,
                       entry.name);
}

void extBearer_OnRegistration(const BearerRegistration& message) {
    if (!bearer_IsOutside(message.bearer)) return;
    if (message.registered) return add(message.bearer, message.name);
    remove(message.bearer);
}

void extBearer_SetState(uint32_t bearer, BearerGrant grant) {
    self.entries[bearer].isTold = true;
    bearerCtl_PostActivate(bearer, grant, onStateResult);
}

bool extBearer_IsReady(uint32_t bearer) {
    return bearer == BEARER_OWN ||
           (registered(bearer) && self.entries[bearer].reported == REPORTS_ALL);
}

bool extBearer_CanDial(uint32_t bearer) {
    return registered(bearer) && self.entries[bearer].serviceState == NETWORK_IN_SERVICE;
}

bool extBearer_IsOfUse(uint32_t bearer) {
    if (bearer == BEARER_OWN || extBearer_CanDial(bearer)) return true;
    const uint64_t gapMs = osClock_Milliseconds() - self.entries[bearer].servedMs;
    return bearerSel_IsActive(bearer) && gapMs < LONGEST_GAP_MS;
}

uint32_t extBearer_FindByName(const char* name) {
    for (uint32_t bearer = 1; bearer < BEARER_PLACES; bearer++) {
        if (extBearer_IsReady(bearer) && strcmp(self.entries[bearer].name, name) == 0)
            return bearer;
    }
    return BEARER_NONE;
}

uint32_t extBearer_FindReady(uint32_t networkKind) {
    for (uint32_t bearer = 0; bearer < BEARER_PLACES; bearer++) {
        const bool isReady = extBearer_IsReady(bearer) && extBearer_IsOfUse(bearer);
        if (isReady && self.entries[bearer].networkKind == networkKind) return bearer;
    }
    return BEARER_NONE;
}

ExtBearerSelection extBearer_GetSelection(BearerChoice choice) {
    if (choice.bearer == BEARER_OWN && choice.chooser == BEARER_BY_USER) return {.choice = choice};
    if (!bearer_IsOutside(choice.bearer)) return {.choice = {}};
    const ExtBearerEntry& entry = self.entries[choice.bearer];
    ExtBearerSelection selection = {.choice = choice, .networkKind = entry.networkKind};
    memcpy(selection.name, entry.name, sizeof entry.name);
    memcpy(selection.displayName, entry.displayName, sizeof entry.displayName);
    return selection;
}

void extBearer_SendNotice(BearerEvent event, uint32_t value, BearerChoice choice,
                          Requester requester) {
    BearerNotice notice = {
        .event = event, .value = value, .bearer = choice.bearer, .status = choice.chooser};
    if (choice.bearer < BEARER_PLACES) {
        const ExtBearerEntry& entry = self.entries[choice.bearer];
        notice.nameLength = static_cast<uint8_t>(
            baseLib_StrlcpyUtf8(notice.name, entry.displayName, sizeof notice.name));
        notice.networkKind = entry.networkKind;
    }
    pers_PostFor(requester, notice);
}
