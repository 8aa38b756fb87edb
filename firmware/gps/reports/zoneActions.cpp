#include "gps/reports/zoneActions.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "gps/receiver/gpsTimer.h"
#include "gps/reports/geoZone.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/positionMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osClock.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t HOST_ZONES = 7;
constexpr uint32_t SELECTION_MS = 700, TICK_MS = 10;
constexpr uint16_t NO_BEARER = 0xFFFF;

struct GeoQueueEntry : GeoAction {
    GeoPlace place;
    uint32_t durationMs;
    std::optional<uint64_t> startedMs;
};

enum GateState : uint8_t { GATE_IDLE, GATE_REQUESTED, GATE_IN_PROGRESS, GATE_HOLDS };
enum CallEvent : uint8_t {
    NEWS_NONE,
    NEWS_CALL_BEGINS,
    NEWS_CALL_DONE,
    NEWS_MAY_BE_REPEATED,
    NEWS_GIVEN_UP
};

struct Run {  // what each start clears
    BoundedList<GeoQueueEntry, 30> queue;
    GeoSelection active;
    GeoSelection withdrawn;  // for as long as the radio doesn't know where it is
    GateState gate;
    bool mayCall;
    BoundedList<uint16_t, 20> bearers{{NO_BEARER}, 1};
    bool awaitsBearers;
    bool hasFix, zoneFlag;
};

constinit struct {
    Run run;
    SoftTimer* holdTimer;
    SoftTimer* headTimer;
    void (*onSelection)(const GeoSelection& selection);
    void (*onOutput)(uint32_t function, bool on);
} self{};

Requester zonesRequester() { return {baseLib_OwnUnitAddress(), HOST_ZONES}; }

bool isSelection(GeoActionKind kind) { return kind >= GEO_CONVENTIONAL && kind <= GEO_WORKGROUP; }
bool isMessage(GeoActionKind kind) { return kind >= GEO_CALL_ENTRY && kind <= GEO_PAUSE_B; }

GeoActionList entryActionsOf(const GeoZoneList& zones, bool (*isWanted)(GeoActionKind kind)) {
    GeoActionList found{};
    for (const uint16_t zone : zones) {
        for (const GeoAction& action : zoneMap_Get()->zones[zone].entry) {
            if (isWanted(action.kind)) found.add({action.kind, action.value, zone});
        }
    }
    return found;
}

GeoActionList defaultsOf(bool (*isWanted)(GeoActionKind kind)) {
    GeoActionList found{};
    for (const GeoAction& action : zoneMap_Get()->defaults) {
        if (isWanted(action.kind)) found.add(action);
    }
    return found;
}

// --- At once

void tellFixState() {
    if (!zoneMap_Get()->hasFlags) return;
    pers_Post(ZoneFixState{.hasFix = self.run.hasFix, .zoneFlag = self.run.zoneFlag});
}

void setOutput(uint32_t function, bool on) {
    if (self.onOutput && function != OUTPUT_FN_NONE && function < OUTPUT_FN_COUNT)
        self.onOutput(function, on);
}

void execute(const GeoAction& action) {
    const GeoActionKind kind = action.kind;
    const auto askRemote = [](uint32_t code) {
        pers_PostFor(zonesRequester(), RemoteAction{.action = code});
    };
    if (kind == GEO_FUNCTION_ON || kind == GEO_FUNCTION_OFF) {
        if (action.value < std::size(SWITCHED_OUTPUTS))
            setOutput(SWITCHED_OUTPUTS[action.value], kind == GEO_FUNCTION_ON);
    } else if (kind == GEO_OUTPUT_ON || kind == GEO_OUTPUT_OFF) {
        setOutput(action.value, kind == GEO_OUTPUT_ON);
    } else if (kind == GEO_ACCESSORY_ROUTE_OFF) {
        pers_Post(FunctionRequest{.function = FUNCTION_ACCESSORY_ROUTE, .action = FUNCTION_OFF});
    } else if (kind == GEO_ALARM_ON || kind == GEO_ALARM_OFF) {
        pers_Post(AlarmEnable{.enabled = kind == GEO_ALARM_ON, .code = ALARM_SWITCHED_BY_ZONE});
    } else if (kind == GEO_FLAG_ON || kind == GEO_FLAG_OFF) {
        self.run.zoneFlag = kind == GEO_FLAG_ON;
        tellFixState();
    } else if (kind == GEO_REMOTE_ACTION_A || kind == GEO_REMOTE_ACTION_B) {
        askRemote(action.value + (kind == GEO_REMOTE_ACTION_A ? 2u : 8u));
    } else if (kind == GEO_REMOTE_ACTION_C) {
        askRemote(1);
    }
}

// --- Choosing among the zones' selections

uint32_t classOf(const GeoAction& action) {
    return action.kind == GEO_TRUNKED || action.kind == GEO_WORKGROUP ? 2 : 1;
}

std::optional<uint8_t> systemOf(GeoActionKind kind, uint16_t workgroup) {
    uint8_t system;
    uint16_t place;
    if (kind != GEO_WORKGROUP || !dbGet_FindGroupZone(workgroup, &system, &place)) return {};
    return system;
}

std::optional<ChannelEntry> channelOf(const GeoSelection& selection) {
    const uint16_t value = selection.firstValue();
    if (selection.kind == GEO_CHANNEL) return ChannelEntry{value};
    ChannelEntry channel;
    if (selection.kind == GEO_SCAN_LIST && value < paramDb_RecordCount(table_scanList) &&
        dbGet_FindTalkEntry(value, &channel)) {
        return channel;
    }
    return {};
}

template <class Test>
void keepIf(GeoActionList& list, Test test) {
    list.count -= std::ranges::remove_if(list, std::not_fn(test)).size();
}

// False, for both: none passes the test.
template <class Test>
bool moveToFront(GeoActionList& list, Test test) {
    GeoAction* found = std::ranges::find_if(list, test);
    if (found != list.end()) std::rotate(list.begin(), found, found + 1);
    return found != list.end();
}
template <class Test>
bool keepFirst(GeoActionList& list, Test test) {
    if (!moveToFront(list, test)) return false;
    list.count = 1;
    return true;
}

bool keepCurrent(GeoActionList& candidates) {
    GeoSelection active = self.run.active;
    if (active.kind == GEO_NOTHING)
        active = geoZone_SelectionBeforeStart().value_or(GeoSelection{});
    const auto isSame = [&](const GeoAction& action) {
        return action.kind == active.kind &&
               (action.kind <= GEO_TRUNKED || action.value == active.firstValue());
    };
    if (moveToFront(candidates, isSame)) return true;
    if (const auto channel = channelOf(active)) {
        const auto isIt = [&](const GeoAction& action) {
            return action.kind == GEO_CHANNEL && action.value == channel;
        };
        const auto scansIt = [&](const GeoAction& action) {
            return action.kind == GEO_SCAN_LIST &&
                   action.value < paramDb_RecordCount(table_scanList) &&
                   dbGet_IsMember(action.value, *channel);
        };
        return keepFirst(candidates, isIt) || keepFirst(candidates, scansIt);
    }
    const auto system = systemOf(active.kind, active.firstValue());
    return system && keepFirst(candidates, [&](const GeoAction& action) {
               return systemOf(action.kind, action.value) == system;
           });
}

void choose(GeoActionList& candidates) {
    const ZoneMap& map = *zoneMap_Get();
    const auto isPreferred = [&](const GeoAction& action) {
        return classOf(action) == map.preferredClass;
    };
    if (std::ranges::any_of(candidates, isPreferred)) keepIf(candidates, isPreferred);
    const auto isOfSite = [&](const GeoAction& action) {
        return action.kind == GEO_WORKGROUP && map.zones[action.zone].shape == GeoZone::SITE;
    };
    if (!geoZone_HasFix() && moveToFront(candidates, isOfSite)) return;
    if (map.prefersCurrent && keepCurrent(candidates)) return;
    const auto system = systemOf(candidates[0].kind, candidates[0].value);
    if (!system) candidates.count = 1;
    keepIf(candidates,
           [&](const GeoAction& action) { return systemOf(action.kind, action.value) == system; });
}

// True: somebody has been told of a change.
bool apply(GeoSelection wanted, bool isForced) {
    Run& run = self.run;
    const bool differs =
        wanted.kind != run.active.kind || !std::ranges::equal(wanted.values, run.active.values);
    if (!differs && !isForced) return false;
    run.active = wanted;
    if (!self.onSelection) return false;
    self.onSelection(run.active);
    run.active.isBack = false;
    if (differs) geoZone_OnSelectionApplied(run.active);
    return differs;
}

// --- The queue

void enqueue(const GeoAction& action, const GeoPlace& place, uint32_t durationMs = 0) {
    auto& queue = self.run.queue;
    if (!isMessage(action.kind) && !queue.empty() && queue.back().kind == action.kind &&
        queue.back().value == action.value) {
        return;
    }
    if (queue.full()) queue.count--;
    queue.add({action, place, durationMs});
}

// The head, with those behind it that belong to it.
std::span<const GeoQueueEntry> headGroup() {
    const auto& queue = self.run.queue;
    const bool comesInSets = queue[0].kind == GEO_BEARER || queue[0].kind == GEO_WORKGROUP;
    size_t count = 1;
    while (comesInSets && count < queue.size() && queue[count].kind == queue[0].kind) count++;
    return {queue.items, count};
}

void dropHead() {
    self.run.queue.dropFirst(headGroup().size());
    self.run.gate = GATE_IDLE;
    gps_DeleteTimer(self.holdTimer);
}

void begin(GeoQueueEntry& head) {
    if (head.startedMs) return;
    head.startedMs = osClock_Milliseconds();
    osTimer_Start(gps_Timer<geoZone_RunQueue>(self.headTimer), head.durationMs + TICK_MS);
}

uint64_t remainingMs(const GeoQueueEntry& head) {
    const uint64_t passedMs = osClock_Milliseconds() - *head.startedMs;
    return head.durationMs - std::min<uint64_t>(passedMs, head.durationMs);
}

void onHoldOver();

void callEntry(uint16_t entry) {
    constexpr uint32_t AS_MESSAGE = 1;
    ChannelEntry channel = radioSvc_QueryProviderValue16();
    DirectoryAddressing addressing = DIR_BY_BINDING;
    if (channel != CHANNEL_OF_SYSTEM) {
        channel = channelOf(self.run.active).value_or(channel);
        addressing = dbGet_IsDmrChannel(channel) ? DIR_BY_ADDRESS : DIR_BY_PRESET;
    }
    self.run.gate = GATE_REQUESTED;
    pers_PostFor(zonesRequester(), DirectoryCallRequest{.list = LIST_DIRECTORY,
                                                        .entry = entry,
                                                        .addressing = addressing,
                                                        .channel = channel,
                                                        .presetData = AS_MESSAGE,
                                                        .reportsFailure = true});
    osTimer_Start(gps_Timer<onHoldOver>(self.holdTimer), zoneMap_Get()->holdMs);
}

void onBearersTaken() {
    self.run.awaitsBearers = false;
    osMsg_Call<geoZone_RunQueue>(TASK_ID_PERS);
}

void sendBearers() {
    constexpr uint32_t codes[] = {1, 2, 4, 3, 6};
    ZoneBearers message{.done = onBearersTaken};
    for (const GeoQueueEntry& entry : headGroup()) {
        if (entry.value >= std::size(codes)) continue;
        const std::span chosen(message.bearers, message.count);
        if (std::ranges::count(chosen, codes[entry.value], &ZoneBearers::Choice::code) != 0)
            continue;
        message.bearers[message.count++] = {codes[entry.value], entry.zone};
    }
    self.run.awaitsBearers = true;
    osMsg_Send(TASK_ID_PERS, message);
}

// True: it is over.
bool serve(GeoQueueEntry& head) {
    if (head.kind == GEO_ZONE_LEFT || head.kind == GEO_ZONE_ENTERED) {
        geoZone_OnZoneConfirmed(head.zone, head.kind == GEO_ZONE_ENTERED);
        return true;
    }
    if (head.kind == GEO_BEARER) {
        if (!std::exchange(head.startedMs, 0)) sendBearers();
        return !self.run.awaitsBearers;
    }
    if (head.startedMs && remainingMs(head) == 0) return true;
    if (head.kind == GEO_CALL_ENTRY && self.run.gate == GATE_IDLE && self.run.mayCall)
        callEntry(head.value);
    if (isSelection(head.kind) && !head.startedMs) {
        GeoSelection selection{.place = head.place, .kind = head.kind, .zone = head.zone};
        for (const GeoQueueEntry& entry : headGroup()) selection.values.add(entry.value);
        // A zone always takes its user back into its mode.
        const bool isOfMode = head.kind == GEO_CONVENTIONAL || head.kind == GEO_TRUNKED;
        selection.isBack = !isOfMode && geoZone_IsFromBeforeStart(selection);
        self.run.withdrawn = {};
        if (!apply(selection, false)) return true;
    }
    begin(head);
    return false;
}

// --- What becomes of a call

CallEvent eventOfJob(const JobResult& result) {
    const uint32_t code = result.code;
    if (result.jobClass == JOB_CHANNEL_STATE) return NEWS_CALL_BEGINS;
    if (result.jobClass == JOB_CLEARED) {
        if (code == TRUNK_JOB_DATA_SENT || code == JOB_STATUS_SENT || code == JOB_STATUS_DELIVERED)
            return NEWS_CALL_DONE;
        return code == JOB_CANCELLED || code == JOB_NOT_ANSWERED ? NEWS_MAY_BE_REPEATED : NEWS_NONE;
    }
    if (result.jobClass != JOB_ANSWERED && result.jobClass != JOB_FAILED) return NEWS_NONE;
    if (code == JOB_NOT_STARTED && self.run.gate == GATE_REQUESTED) return NEWS_NONE;
    return code == JOB_NOT_STARTED || code == JOB_NOT_ALLOWED ? NEWS_GIVEN_UP
                                                              : NEWS_MAY_BE_REPEATED;
}

// An entry may have led the radio to another channel than the one where it was.
bool isOnSelectiveCalls() {
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    return channel != CHANNEL_OF_SYSTEM &&
           dbGet_KindOfChannel(channel) == PROFILE_KIND_SELECTIVE_CALL;
}

CallEvent eventOfOutcome(const SendOutcome& outcome) {
    if (outcome.outcome == CALL_DONE) {
        const bool isOver = outcome.route == SEND_ROUTE_TONES || isOnSelectiveCalls();
        return isOver ? NEWS_CALL_DONE : NEWS_NONE;
    }
    const bool isFutile = outcome.value == CALL_TO_NOBODY || outcome.value == CALL_NONE_TO_MAKE;
    if (outcome.outcome == CALL_FAILED && isFutile) return NEWS_GIVEN_UP;
    return outcome.outcome <= CALL_CANCELLED ? NEWS_MAY_BE_REPEATED : NEWS_NONE;
}

CallEvent eventOfDialling(uint32_t result) {
    switch (result) {
        case TRUNK_ACCEPTED:
            return NEWS_CALL_BEGINS;
        case TRUNK_REPORT_QUEUED:
        case TRUNK_TEXT_SENT:
        case TRUNK_STATUS_SENT:
            return NEWS_CALL_DONE;
        case TRUNK_SHOWS_OWN_NUMBER:
        case TRUNK_REPORT_SENT:
            return NEWS_NONE;
        case TRUNK_GROUP_NOT_IN_ZONE:
            return NEWS_MAY_BE_REPEATED;
    }
    if (result >= TRUNK_QUEUING_ON && result <= TRUNK_SETTING_DROPPED) return NEWS_CALL_DONE;
    if (result >= TRUNK_LACKS_SETTING && result <= TRUNK_GROUP_NOT_CALLED) return NEWS_GIVEN_UP;
    return NEWS_MAY_BE_REPEATED;
}

CallEvent eventOfText(const TextResult& text) {
    const uint32_t reason = text.reason;
    if (text.noticeKind != TEXT_WAS_TO_BE_SENT) {
        if (reason == 4 || (reason == 3 && self.run.gate == GATE_REQUESTED)) return NEWS_GIVEN_UP;
        return reason == 5 ? NEWS_MAY_BE_REPEATED : NEWS_NONE;
    }
    if (text.outcome == TEXT_ACCEPTED) return NEWS_CALL_BEGINS;
    if (text.outcome == TEXT_SENT || text.outcome == TEXT_DELIVERED) return NEWS_CALL_DONE;
    if (text.outcome != TEXT_REFUSED || reason == 0 || reason > TEXT_TIMED_OUT) return NEWS_NONE;
    const bool isFutile = reason == TEXT_NOT_OFFERED || reason == 4 || reason == TEXT_NO_ADDRESS;
    return isFutile ? NEWS_GIVEN_UP : NEWS_MAY_BE_REPEATED;
}

// Nobody tells how an entry has fared that only chooses a group or a channel, nor a DMR call.
void onHoldOver() {
    if (gps_TimerRuns(self.holdTimer)) return;
    if (self.run.gate == GATE_REQUESTED) dropHead();
    if (self.run.gate == GATE_HOLDS) self.run.gate = GATE_IDLE;
    geoZone_RunQueue();
}

void onCallEvent(CallEvent event, bool isOwn) {
    Run& run = self.run;
    // Why a call has failed may come behind its end.
    const bool isRefused = run.gate == GATE_HOLDS && event == NEWS_GIVEN_UP;
    const bool concernsHead =
        isOwn && (run.gate == GATE_REQUESTED || run.gate == GATE_IN_PROGRESS || isRefused);
    if (event == NEWS_CALL_BEGINS && concernsHead) run.gate = GATE_IN_PROGRESS;
    if (event <= NEWS_CALL_BEGINS || run.queue.empty()) return;
    const uint32_t holdMs = zoneMap_Get()->holdMs;
    if (concernsHead && event == NEWS_MAY_BE_REPEATED && remainingMs(run.queue[0]) > holdMs) {
        run.gate = GATE_HOLDS;
        return osTimer_Start(gps_Timer<onHoldOver>(self.holdTimer), holdMs);
    }
    if (concernsHead) dropHead();
    osMsg_Call<geoZone_RunQueue>(TASK_ID_PERS);
}

void onNetworkState(const NetworkState& network) {
    if (!network.bearerActive) return;
    if (network.state == NETWORK_NO_SERVICE) self.run.mayCall = false;
    const bool serves = network.state == NETWORK_IN_SERVICE || network.state == NETWORK_CUT_OFF;
    if (serves && !std::exchange(self.run.mayCall, true))
        osMsg_Call<geoZone_RunQueue>(TASK_ID_PERS);
}

template <class Message>
const Message* as(const TaskMessageBody& body) {
    const bool isIt = body.id == Message::ID && body.length >= sizeof(Message);
    return isIt ? static_cast<const Message*>(&body) : nullptr;
}

}  // namespace

const GeoSelection& geoZone_GetActiveSelection() { return self.run.active; }

void geoZone_RegisterSelectionListener(void (*listener)(const GeoSelection& selection)) {
    self.onSelection = listener;
    if (zoneMap_Get()) listener(self.run.active);
}
void geoZone_RegisterOutputHandler(void (*handler)(uint32_t function, bool on)) {
    self.onOutput = handler;
}

bool geoZone_OnPersMessage(const TaskMessageBody& body) {
    if (!zoneMap_Get() || body.length < sizeof(PersMessage)) return false;
    bool isOwn = static_cast<const PersMessage&>(body).senderHost == HOST_ZONES;
    const bool isInCall = self.run.gate == GATE_IN_PROGRESS;
    if (const auto* job = as<JobNotice>(body)) {
        isOwn |= isInCall;
        onCallEvent(eventOfJob(job->result), isOwn);
    } else if (as<CallNotice>(body)) {
        onCallEvent(NEWS_CALL_BEGINS, isOwn);
    } else if (const auto* outcome = as<SendOutcome>(body)) {
        onCallEvent(eventOfOutcome(*outcome), isOwn);
    } else if (const auto* answer = as<DialAnswer>(body)) {
        onCallEvent(eventOfDialling(answer->result), isOwn);
    } else if (const auto* text = as<TextResult>(body)) {
        if (isOwn) onCallEvent(eventOfText(*text), true);
    } else if (const auto* network = as<NetworkState>(body)) {
        onNetworkState(*network);
        return false;
    } else if (as<CallFlag>(body)) {
        return isInCall;
    } else if (!as<RequestLockFree>(body) && !as<SlotName>(body)) {
        return false;
    }
    return isOwn;
}

void geoZone_ResetActions() {
    if (zoneMap_Get()) osMsg_SendEvent(TASK_ID_PERS, PERS_BEARER_AUTOMATIC, false);
    self.run = {};
    gps_DeleteTimer(self.holdTimer);
    gps_DeleteTimer(self.headTimer);
}

void geoZone_StartActions(bool mayCall) {
    self.run.mayCall = mayCall;
    osMsg_SendEvent(TASK_ID_PERS, PERS_BEARER_AUTOMATIC, zoneMap_Get()->hasBearers);
    if (self.onSelection) self.onSelection(self.run.active);
}

GeoActionList geoZone_BuildSelection(GeoZoneList* zones) {
    const GeoActionList offered = entryActionsOf(*zones, isSelection);
    if (offered.empty()) {
        const bool mayBeInOne = gps_GetMode() == LOCATION_MODE_OWN_FIX && !geoZone_HasBeenPlaced();
        return mayBeInOne ? offered : defaultsOf(isSelection);
    }
    GeoActionList chosen = offered;
    choose(chosen);
    zones->count -= std::ranges::remove_if(*zones, [&](uint16_t zone) {
                        return std::ranges::count(offered, zone, &GeoAction::zone) != 0 &&
                               std::ranges::count(chosen, zone, &GeoAction::zone) == 0;
                    }).size();
    return chosen;
}

GeoActionList geoZone_ChangedBearers(const GeoZoneList& zones) {
    if (!dbGet_AllowsOutsideBearers()) return {};
    const auto isBearer = [](GeoActionKind kind) { return kind == GEO_BEARER; };
    GeoActionList bearers = entryActionsOf(zones, isBearer);
    if (bearers.empty()) bearers = defaultsOf(isBearer);
    if (bearers.empty()) bearers.add({GEO_BEARER, NO_BEARER});
    bearers.count = std::min(bearers.size(), std::size(self.run.bearers.items));
    if (std::ranges::equal(bearers, self.run.bearers, {}, &GeoAction::value)) return {};
    return bearers;
}

void geoZone_ExecuteActions(const GeoActionList& actions) {
    std::ranges::for_each(actions, execute);
}

void geoZone_QueueMessageActions(const GeoActionList& actions, const GeoPlace& place) {
    for (const GeoAction& action : actions) {
        if (isMessage(action.kind)) enqueue(action, place, zoneMap_Get()->messageMs);
    }
    geoZone_RunQueue();
}

void geoZone_QueueSelection(const GeoActionList& chosen, const GeoPlace& place) {
    for (const GeoAction& action : chosen) {
        enqueue(action, place, SELECTION_MS);
        if (chosen[0].kind != GEO_WORKGROUP) break;
    }
    geoZone_RunQueue();
}

void geoZone_QueueBearers(const GeoActionList& bearers, const GeoPlace& place) {
    if (bearers.empty()) return;
    self.run.bearers = {};
    for (const GeoAction& action : bearers) {
        enqueue(action, place);
        self.run.bearers.add(action.value);
    }
    geoZone_RunQueue();
}

void geoZone_QueueEvent(GeoActionKind event, uint16_t zone, const GeoPlace& place) {
    enqueue({event, zone, zone}, place);
}

void geoZone_RunQueue() {
    while (!self.run.queue.empty()) {
        if (!serve(self.run.queue[0])) return;
        dropHead();
    }
    geoZone_OnQueueDrained();
}

void geoZone_OnLocationKnown(bool isKnown) {
    Run& run = self.run;
    if (isKnown) {
        GeoSelection selection = run.active.kind != GEO_NOTHING ? run.active : run.withdrawn;
        selection.isBack = true;
        run.withdrawn = {};
        apply(selection, true);
    } else {
        if (run.active.kind != GEO_NOTHING) run.withdrawn = run.active;
        apply({}, true);
    }
}

void geoZone_ReportFixState(bool hasFix) {
    self.run.hasFix = hasFix;
    self.run.zoneFlag &= hasFix;
    tellFixState();
}
