#include "gps/reports/remoteUnits.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <utility>

#include "gps/receiver/gpsConvert.h"
#include "gps/receiver/gpsInput.h"
#include "gps/receiver/gpsTimer.h"
#include "hal/board/rtc.h"
#include "pers/core/persNotices.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t UNITS = 20, MOST_TRACKED = 10, LONGEST_CONTINUED = 1024;
constexpr uint32_t HIGHEST_UNIT = 0xFFFFFE, REFRESH_MS = 1000;
constexpr uint8_t NO_PLACE = 255;

enum MessageKind : uint32_t {
    MESSAGE_PLAIN,
    MESSAGE_ANNOUNCED,
    MESSAGE_CONTINUED,
    MESSAGE_LAST,
    MESSAGE_NONE = 5
};
enum TrackCheck : uint8_t { TRACK_POSSIBLE, TRACK_FULL, TRACK_ALREADY = 4, TRACK_INVALID };

using UnitList = BoundedList<uint32_t, MOST_TRACKED>;

constinit struct {
    RemoteUnitEntry table[UNITS];
    UnitList tracked;  // the newest first
    UnitList second;
    RemoteUnitEntry lastAnnounced[3];
    size_t nextAnnounced;
    BoundedList<char, LONGEST_CONTINUED> continued;
    bool restartsContinued;
    uint32_t selected;
    SoftTimer* refreshTimer;  // null: none is selected
} self{};

size_t capacity(ParamField field) {
    return paramDb_IsLoaded(1) ? std::min<size_t>(paramDb_ReadField(field), MOST_TRACKED)
                               : MOST_TRACKED;
}

// Never 0, which marks a unit that hasn't been heard.
uint32_t nowS() {
    return std::max<uint32_t>(static_cast<uint32_t>(osClock_Milliseconds() / 1000), 1);
}

bool isTracked(uint32_t unit) { return std::ranges::count(self.tracked, unit) != 0; }

// --- The table

void reset(RemoteUnitEntry& entry) {
    if (entry.text) osHeap_Free(entry.text);
    entry = {.messageKind = MESSAGE_NONE};
}

RemoteUnitEntry* find(std::span<RemoteUnitEntry> entries, uint32_t unit) {
    for (RemoteUnitEntry& entry : entries) {
        if (entry.used && entry.unitId == unit) return &entry;
    }
    return nullptr;
}

RemoteUnitEntry& entryFor(uint32_t unit) {
    if (RemoteUnitEntry* own = find(self.table, unit)) return *own;
    return *std::ranges::min_element(self.table, {}, [](const RemoteUnitEntry& entry) {
        return std::tuple(entry.used, entry.used && isTracked(entry.unitId), entry.receivedAtS);
    });
}

void fill(RemoteUnitEntry& entry, const RemoteUnitEntry& from, std::string_view text) {
    reset(entry);
    entry = from;
    entry.used = true;
    entry.text = static_cast<char*>(osHeap_Alloc(text.size() + 1));
    entry.text[text.copy(entry.text, text.size())] = '\0';
}

RemoteUnitEntry& store(uint32_t unit, const char* name, uint32_t messageKind,
                       std::string_view text) {
    tm calendar;
    gps_GetFixDateTime(&calendar);
    RemoteUnitEntry heard{.unitId = unit,
                          .messageKind = messageKind,
                          .value = static_cast<uint32_t>(rtc_SecondsOf(calendar)),
                          .receivedAtS = nowS()};
    baseLib_StrlcpyUtf8(heard.name, name, sizeof heard.name);
    RemoteUnitEntry& entry = entryFor(unit);
    fill(entry, heard, text);
    osMsg_Send(TASK_ID_PERS, HeardUnitsNotice{{.locate = true}});
    return entry;
}

void keepPlaceFor(uint32_t unit) {
    if (find(self.table, unit)) return;
    RemoteUnitEntry& entry = entryFor(unit);
    reset(entry);
    entry.used = true;
    entry.unitId = unit;
}

uint32_t unitAt(uint32_t place) {
    return place < UNITS && self.table[place].used ? self.table[place].unitId : 0;
}

void writeName(const RemoteUnitEntry& entry, std::span<char> name) {
    char number[11];
    baseLib_U32ToDecimalString(entry.unitId, number, sizeof number);
    baseLib_StrlcpyUtf8(name.data(), entry.name[0] ? entry.name : number, name.size());
}

// --- Tracking

TrackCheck checkTrack(uint32_t unit) {
    if (unit == 0 || unit > HIGHEST_UNIT) return TRACK_INVALID;
    if (isTracked(unit)) return TRACK_ALREADY;
    return self.tracked.size() < capacity(options_trackedUnits) ? TRACK_POSSIBLE : TRACK_FULL;
}

void tellLists() {
    osMsg_Send(TASK_ID_PERS, TrackedUnitsNotice{{.locate = true}});
    osMsg_Send(TASK_ID_PERS, HeardUnitsNotice{{.locate = true}});
}

void track(uint32_t unit, Requester asker) {
    const TrackCheck check = checkTrack(unit);
    if (check == TRACK_POSSIBLE) {
        self.tracked.add(unit);
        std::rotate(self.tracked.begin(), self.tracked.end() - 1, self.tracked.end());
        keepPlaceFor(unit);
        tellLists();
    }
    pers_PostFor(asker, TrackingAnswer{.result = check ? POSITION_NOT_TRACKED : POSITION_TRACKED,
                                       .detail = check});
}

void untrack(uint32_t unit, Requester asker) {
    if (!isTracked(unit)) {
        return pers_PostFor(
            asker, TrackingAnswer{.result = POSITION_NOT_UNTRACKED, .detail = TRACK_INVALID});
    }
    self.tracked.count -= std::ranges::remove(self.tracked, unit).size();
    RemoteUnitEntry* entry = find(self.table, unit);
    if (entry && !entry->text) reset(*entry);
    tellLists();
    pers_PostFor(asker, TrackingAnswer{.result = POSITION_UNTRACKED});
}

void forget(uint32_t unit) {
    RemoteUnitEntry* entry = find(std::span(self.table).first(MOST_TRACKED), unit);
    if (!entry) return;
    reset(*entry);
    tellLists();
}

void sendTrackedEntries() {
    UnitCommandWithEntries command{{.operation = UNITS_ENABLE, .whom = UNITS_ALL}};
    RemoteUnitEntry* next = command.entries;
    for (const RemoteUnitEntry& entry : self.table) {
        if (entry.text && isTracked(entry.unitId)) *next++ = entry;
    }
    osMsg_Send(TASK_ID_PERS, command);
}

// --- For the screen

PositionFix decodeHalf(const char* text, SentenceKind sentenceKind) {
    const bool isRmc = sentenceKind == SENTENCE_RMC;
    PositionFix half;
    gps_ResetFix(&half);
    half.position.latitude.hemisphere = half.position.longitude.hemisphere = HEMISPHERE_UNKNOWN;
    const char* type = text ? strstr(text, isRmc ? "RMC" : "GGA") : nullptr;
    if (!type) return half;
    half.kind = sentenceKind;
    (isRmc ? gps_ParseRmc : gps_ParseGga)(type + 3, &half);
    if (half.parseError) half.position.status = FIX_NONE;
    return half;
}

UnitPosition positionOf(const RemoteUnitEntry& entry) {
    PositionFix rmc = decodeHalf(entry.text, SENTENCE_RMC), there, here;
    const PositionFix gga = decodeHalf(entry.text, SENTENCE_GGA);
    if (rmc.position.status == FIX_NONE) rmc.kind = SENTENCE_NONE;
    if (gps_MergeFixes(rmc, gga, &there) == 0) there = rmc;
    gps_GetCurrentFix(&here);
    UnitPosition position{
        .fix = std::bit_cast<ShownFix>(there.position),
        .hasDistance = there.position.status != FIX_NONE && here.position.status != FIX_NONE,
        .ageSeconds = entry.text ? static_cast<int32_t>(nowS() - entry.receivedAtS) : -1};
    if (position.hasDistance) {
        position.distanceM = gps_Distance(there, here);
        position.bearing = gps_BearingBetween(here, there);
    }
    return position;
}

void gps_AnnounceUnit(UnitPositionReason reason, const RemoteUnitEntry* entry) {
    if (!entry) return;
    UnitPositionNotice notice{.reason = reason,
                              .unitId = entry->unitId,
                              .canBeTracked = checkTrack(entry->unitId) == TRACK_POSSIBLE,
                              .position = positionOf(*entry)};
    writeName(*entry, notice.name);
    notice.nameLength = static_cast<uint8_t>(strlen(notice.name));
    pers_Post(notice);
}

void refresh() {
    if (self.refreshTimer) gps_AnnounceUnit(POSITION_REFRESHED, find(self.table, self.selected));
}

void selectUnit(uint32_t unit) {
    if (unit == 0) return;
    self.selected = unit;
    osTimer_StartPeriodic(gps_Timer<refresh>(self.refreshTimer), REFRESH_MS);
    gps_AnnounceUnit(POSITION_SELECTED, find(self.table, unit));
}

void keepAnnounced(const RemoteUnitEntry& entry) {
    RemoteUnitEntry* kept = find(self.lastAnnounced, entry.unitId);
    if (!kept) kept = &self.lastAnnounced[self.nextAnnounced++ % std::size(self.lastAnnounced)];
    fill(*kept, entry, entry.text);
}

// --- The lists

RemoteUnitItem itemOf(const RemoteUnitEntry* entry, uint32_t unit, std::span<char> name) {
    name[0] = '\0';
    if (unit != 0) writeName(entry ? *entry : RemoteUnitEntry{.unitId = unit}, name);
    if (!entry) return {.place = NO_PLACE, .number = unit};
    return {static_cast<uint8_t>(entry - self.table),
            entry->messageKind == MESSAGE_ANNOUNCED ? UNIT_HAS_ANNOUNCED : uint8_t{0}, unit};
}

bool isHeard(const RemoteUnitEntry& entry) { return entry.text != nullptr; }
bool isOnlyHeard(const RemoteUnitEntry& entry) { return entry.text && !isTracked(entry.unitId); }
using View = bool (*)(const RemoteUnitEntry& entry);

uint8_t sortAndCount(View shows) {
    const auto isNewer = [](const RemoteUnitEntry& a, const RemoteUnitEntry& b) {
        return std::pair(a.used, a.receivedAtS) > std::pair(b.used, b.receivedAtS);
    };
    for (RemoteUnitEntry& entry : self.table) {  // equal ones keep their order
        std::rotate(std::upper_bound(self.table, &entry, entry, isNewer), &entry, &entry + 1);
    }
    const auto count = static_cast<size_t>(std::ranges::count_if(self.table, shows));
    return static_cast<uint8_t>(std::min(count, capacity(options_shownUnits)));
}

RemoteUnitItem itemIn(View shows, uint16_t index, std::span<char> name) {
    for (const RemoteUnitEntry& entry : self.table) {
        if (shows(entry) && index-- == 0) return itemOf(&entry, entry.unitId, name);
    }
    return itemOf(nullptr, 0, name);
}

}  // namespace

void gps_InitRemoteUnits() {
    std::ranges::for_each(self.table, reset);
    self.second.count = 0;
    self.tracked.count = std::min(self.tracked.size(), capacity(options_trackedUnits));
    std::ranges::for_each(self.tracked, keepPlaceFor);
}

void gps_OnUnitPositionMessage(const UnitSentences& message) {
    const auto& [length, characters] = message.sentences;
    const std::string_view text(characters, std::min<size_t>(length, sizeof characters));
    if (message.answerKind == MESSAGE_CONTINUED) {
        if (std::exchange(self.restartsContinued, message.isLastPart)) self.continued.count = 0;
        for (const char character : text) self.continued.add(character);
        return;
    }
    if (message.number == 0 || message.number > HIGHEST_UNIT) return;
    const RemoteUnitEntry& entry =
        store(message.number, message.name.text, message.answerKind, text);
    const bool isAnnounced = message.answerKind == MESSAGE_ANNOUNCED;
    if ((isAnnounced || message.answerKind == MESSAGE_LAST) && message.number == self.selected) {
        gps_DeleteTimer(self.refreshTimer);
    }
    if (!isAnnounced) return;
    gps_AnnounceUnit(POSITION_RECEIVED, &entry);
    keepAnnounced(entry);
}

void gps_StoreUnitText(uint32_t unit, const char* name, std::string_view text) {
    if (unit != 0 && unit <= HIGHEST_UNIT) store(unit, name, MESSAGE_PLAIN, text);
}

void gps_RemoteUnitRequest(const PositionRequest& request) {
    const Requester asker = pers_RequesterOf(request);
    switch (request.subject) {
        case POSITION_TRACK_NEW:
        case POSITION_TRACK:
            return track(request.value, asker);
        case POSITION_TRACK_PLACE:
            return track(unitAt(request.value), asker);
        case POSITION_UNTRACK:
            return untrack(request.value, asker);
        case POSITION_UNTRACK_PLACE:
            return untrack(unitAt(request.value), asker);
        case POSITION_FORGET:
            return forget(request.value);
        case POSITION_SEND_TRACKED:
            return sendTrackedEntries();
        case POSITION_SELECT:
        case POSITION_SELECT_HEARD:
            return selectUnit(request.value);
        case POSITION_SELECT_PLACE:
            return selectUnit(unitAt(request.value));
        case POSITION_SELECT_NONE:
            return gps_DeleteTimer(self.refreshTimer);
        case POSITION_NOTE_UNIT:
            if (self.second.full()) self.second.dropFirst();
            self.second.add(request.value);
    }
}

bool gps_IsSecondListMember(uint32_t unit) { return std::ranges::count(self.second, unit) != 0; }

uint8_t unitRec_ConfiguredCount() {
    if (!paramDb_IsLoaded(1)) return 0;
    return static_cast<uint8_t>(std::max<size_t>(self.tracked.size(), 1));
}
uint8_t unitRec_SortViewB() { return sortAndCount(isOnlyHeard); }
uint8_t unitRec_SortViewC() { return sortAndCount(isHeard); }

RemoteUnitItem unitRec_ItemA(uint16_t index, std::span<char> name) {
    if (index >= self.tracked.size()) {
        name[0] = '\0';
        return {.place = NO_PLACE, .attribute = UNIT_NONE};
    }
    return itemOf(find(self.table, self.tracked[index]), self.tracked[index], name);
}
RemoteUnitItem unitRec_ItemB(uint16_t index, std::span<char> name) {
    return itemIn(isOnlyHeard, index, name);
}
RemoteUnitItem unitRec_ItemC(uint16_t index, std::span<char> name) {
    return itemIn(isHeard, index, name);
}
