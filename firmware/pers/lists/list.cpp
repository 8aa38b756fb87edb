#include "pers/lists/list.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

#include "cp/task/powerDown.h"
#include "pers/lists/listSvc.h"
#include "platform/osHeap.h"

namespace {

constexpr unsigned ITEMS_PER_TURN = 50;
constexpr size_t MOST_FILTERS = 4;
constexpr size_t SEARCH_SIZE = sizeof ListReadRequest::search.text;

struct ListSlot;

// How far a walk may go before it lets others have the task.
struct Effort {
    unsigned items;
    bool halted;  // the radio is being switched off: it goes nowhere
};

struct Walk {  // a move, as far as it has come
    ListMove move;
    ListPosition start;
    ListPosition reached;
    int16_t moved;
};

enum EvaluationPhase : uint8_t { FIND_FIRST, FIND_LAST, FIND_AHEAD, FIND_BEHIND };

struct Job {
    bool (*proceed)(ListSlot& slot, Effort& effort);  // true: it is done; null: there is no job
    ListDone done;
    int16_t count;
    ListPosition home;  // of the cursor, when the job began

    EvaluationPhase phase;
    bool forSearch;
    Walk walk;
    ListPageRequest page;
};

struct WaitingMessage {
    WaitingMessage* next;
    ListHandler handler;
    alignas(8) TaskMessageBody body;  // and the rest of it
};

struct ListSlot {
    bool inUse;
    ListKey key;
    ChannelEntry channel;
    ListProvider provider;
    bool wraps;
    bool unchanged;

    ListItemFilter filters[MOST_FILTERS];
    uint8_t filterCount;
    char searchText[SEARCH_SIZE];
    ListMatchMode matchMode;

    bool collapsed;    // no item passes: both bounds are the cursor
    bool emptyResult;  // and that isn't the search text's doing
    bool acceptAll;
    ListPosition firstPos;  // of the items that pass
    ListPosition lastPos;

    Job job;
    WaitingMessage* waiting;
    bool servesWaiting;

    ListPosition position() const { return provider.ops->getPosition(*provider.state); }
    void goTo(ListPosition position) const { provider.ops->setPosition(*provider.state, position); }
};

constinit struct {
    ListSlot slots[LIST_SLOTS];
    uint16_t openings;
} self{};

ListSlot* list_FindSlot(const ListKey& key) {
    if (key.slot >= LIST_SLOTS) return nullptr;
    ListSlot& slot = self.slots[key.slot];
    return slot.inUse && slot.key.opening == key.opening ? &slot : nullptr;
}

// --- Which items pass

bool beginsWithText(const char* text, const char* search) {
    const auto fold = [](char letter) {
        return letter >= 'a' && letter <= 'z' ? letter - 32 : letter;
    };
    for (; *search; search++, text++) {
        if (fold(*text) != fold(*search)) return false;
    }
    return true;
}

bool beginsWithKeys(const char* text, const char* digits) {
    uint8_t letters[SEARCH_SIZE];
    const TextStatus status = baseLib_TextConvertFill({letters, sizeof letters}, TEXT_CODEC_UTF8,
                                                      TEXT_CODEC_CODEPAGE, text);
    if (status != TEXT_OK && status != TEXT_NO_ROOM) sysErr_Record(1401, status);
    for (const uint8_t* letter = letters; *digits; digits++, letter++) {
        if (*letter == 0 || list_KeypadDigit(*letter) != *digits) return false;
    }
    return true;
}

bool list_SearchTextMatches(const ListSlot& slot) {
    if (slot.searchText[0] == '\0') return true;
    char text[sizeof ListRow::text.text] = "";
    ListItemInfo info{};
    if (!slot.provider.ops->getItem(*slot.provider.state, std::span(text), &info)) {
        sysErr_Record(1372, slot.key.type, slot.position());
    }
    return slot.matchMode == LIST_MATCH_KEYPAD ? beginsWithKeys(text, slot.searchText)
                                               : beginsWithText(text, slot.searchText);
}

bool showsItems(const ListSlot& slot) {
    return !slot.collapsed || (slot.emptyResult && slot.acceptAll);
}

bool list_ItemPasses(const ListSlot& slot) {
    if (slot.collapsed) return showsItems(slot);
    for (size_t i = slot.filterCount; i-- > 0;) {
        if (!slot.filters[i](*slot.provider.state)) return false;
    }
    return list_SearchTextMatches(slot);
}

// --- Steps

enum Step : uint8_t { STEP_FOUND, STEP_AT_END, STEP_PAUSED };

// To the next item that passes. After a pause it goes on where the provider stands.
Step seek(const ListSlot& slot, bool forward, Effort& effort) {
    const auto step = forward ? slot.provider.ops->stepForward : slot.provider.ops->stepBack;
    const ListPosition bound = forward ? slot.lastPos : slot.firstPos;
    while (effort.items > 0) {
        effort.items--;
        if (effort.halted || slot.position() == bound || !step(*slot.provider.state)) {
            return STEP_AT_END;
        }
        if (list_ItemPasses(slot)) return STEP_FOUND;
    }
    return STEP_PAUSED;
}

Step seekAround(const ListSlot& slot, bool forward, Effort& effort) {
    const Step step = seek(slot, forward, effort);
    if (step != STEP_AT_END || !slot.wraps || slot.collapsed || effort.halted) return step;
    slot.goTo(forward ? slot.firstPos : slot.lastPos);
    return STEP_FOUND;
}

// --- Moving

Walk beginWalk(const ListSlot& slot, ListMove move, int originError) {
    if (move.origin == LIST_FROM_FIRST) slot.goTo(slot.firstPos);
    if (move.origin == LIST_FROM_LAST) slot.goTo(slot.lastPos);
    if (move.origin > LIST_FROM_LAST) {
        sysErr_Record(originError, move.origin);
        move.count = 0;
    }
    return {.move = move, .start = slot.position(), .reached = slot.position()};
}

bool walkOn(const ListSlot& slot, Walk& walk, Effort& effort) {
    const bool forward = walk.move.count > 0;
    while (walk.moved != walk.move.count) {
        const Step step = seekAround(slot, forward, effort);
        if (step == STEP_PAUSED) return false;
        if (step == STEP_AT_END || (walk.move.stopAtStart && slot.position() == walk.start)) break;
        walk.reached = slot.position();
        walk.moved += forward ? 1 : -1;
    }
    slot.goTo(walk.reached);
    return true;
}

bool proceedMove(ListSlot& slot, Effort& effort) {
    const bool isDone = walkOn(slot, slot.job.walk, effort);
    slot.job.count = slot.job.walk.moved;
    return isDone;
}

// --- Reading

bool fillRow(const ListSlot& slot, ListRow& row) {
    const ListProviderOps& ops = *slot.provider.ops;
    const ListProviderState& state = *slot.provider.state;
    ListItemInfo info{};
    if (!ops.getItem(state, std::span(row.text.text), &info)) {
        sysErr_Record(2041, slot.key.type, slot.position());
        row = {};
        return false;
    }
    row.text.length = static_cast<uint8_t>(strlen(row.text.text));
    row.attribute = info.attribute;
    row.value = info.value;
    row.extra = ops.getItemExtra ? ops.getItemExtra(state) : 0;
    if (slot.position() == slot.firstPos) row.flags |= LIST_ROW_FIRST;
    if (slot.position() == slot.lastPos) row.flags |= LIST_ROW_LAST;
    if (ops.isMarked(state)) row.flags |= LIST_ROW_MARKED;
    return true;
}

bool proceedPage(ListSlot& slot, Effort& effort) {
    Job& job = slot.job;
    for (; job.count < std::ssize(job.page.rows); job.count++) {
        if (job.count > 0) {
            const Step step = seekAround(slot, true, effort);
            if (step == STEP_PAUSED) return false;
            const bool cameRound =
                job.page.mode != LIST_ROWS_UP_TO_CURSOR && slot.position() == job.home;
            if (step == STEP_AT_END || cameRound) break;
        }
        if (!showsItems(slot) || !fillRow(slot, job.page.rows[job.count])) break;
    }
    slot.goTo(job.home);
    return true;
}

// --- Evaluating

void list_CollapseSlot(ListSlot& slot) {
    slot.firstPos = slot.lastPos = slot.job.home;
    slot.collapsed = true;
    slot.goTo(slot.job.home);
}

// The first item that passes, the last one, and then the nearest one to the cursor.
bool proceedEvaluation(ListSlot& slot, Effort& effort) {
    Job& job = slot.job;
    while (!slot.collapsed) {
        const bool forward = job.phase == FIND_FIRST || job.phase == FIND_AHEAD;
        const Step step = list_ItemPasses(slot) ? STEP_FOUND : seek(slot, forward, effort);
        if (step == STEP_PAUSED) return false;
        if (step == STEP_AT_END && job.phase != FIND_AHEAD) break;
        switch (job.phase) {
            case FIND_FIRST:
                slot.firstPos = slot.position();
                slot.goTo(slot.lastPos);
                job.phase = FIND_LAST;
                continue;
            case FIND_LAST:
                slot.lastPos = slot.position();
                slot.goTo(job.home);
                if (job.forSearch && !list_ItemPasses(slot)) slot.goTo(slot.firstPos);
                job.phase = FIND_AHEAD;
                continue;
            case FIND_AHEAD:
            case FIND_BEHIND:
                break;
        }
        if (step == STEP_FOUND) {
            slot.emptyResult = false;
            return true;
        }
        slot.goTo(job.home);
        job.phase = FIND_BEHIND;
    }
    list_CollapseSlot(slot);
    return true;
}

// --- One job at a time

void serveWaiting(const ListKey& key) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot || std::exchange(slot->servesWaiting, true)) return;
    while (slot && slot->waiting && !slot->job.proceed) {
        WaitingMessage* message = std::exchange(slot->waiting, slot->waiting->next);
        message->handler(key, message->body);
        osHeap_Free(message);
        slot = list_FindSlot(key);
    }
    if (slot) slot->servesWaiting = false;
}

uintptr_t resumeJob(uintptr_t list);

void work(ListSlot& slot) {
    const ListKey key = slot.key;
    while (true) {
        Effort effort{ITEMS_PER_TURN, powerDown_IsUnderway()};
        if (slot.job.proceed(slot, effort)) break;
        if (osTask_DeferUntilIdle(resumeJob, uintptr_t{key.opening} << 8 | key.slot)) return;
    }
    const Job job = std::exchange(slot.job, {});
    job.done.function(key, job.count, job.done.context);
    serveWaiting(key);
}

uintptr_t resumeJob(uintptr_t list) {
    const ListKey key{.slot = static_cast<uint8_t>(list),
                      .opening = static_cast<uint16_t>(list >> 8)};
    if (ListSlot* slot = list_FindSlot(key)) work(*slot);
    return 0;
}

// Null: there is no list, and the job is done.
ListSlot* beginJob(const ListKey& key, bool (*proceed)(ListSlot&, Effort&), ListDone done) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot) {
        done.function(key, 0, done.context);
        return nullptr;
    }
    if (slot->job.proceed) sysErr_FatalStop(key.slot, key.type);  // its caller didn't wait its turn
    slot->job = {.proceed = proceed, .done = done, .home = slot->position()};
    return slot;
}

// A search that narrows finds nothing outside the old bounds.
void list_EvaluateSlot(const ListKey& key, bool forSearch, bool narrows, ListDone done) {
    ListSlot* slot = beginJob(key, proceedEvaluation, done);
    if (!slot) return;
    const ListProviderOps& ops = *slot->provider.ops;
    ListProviderState& state = *slot->provider.state;
    slot->job.forSearch = forSearch;
    if (!forSearch) slot->emptyResult = true;
    slot->collapsed = ops.isEmpty(state);
    if (!slot->collapsed) {
        if (!narrows) {
            ops.gotoFirst(state);
            slot->firstPos = slot->position();
            ops.gotoLast(state);
            slot->lastPos = slot->position();
        }
        slot->goTo(slot->firstPos);
    }
    work(*slot);
}

void offerNotice(const ListKey& key, const TaskMessageBody& notice) {
    ListSlot& slot = self.slots[key.slot];
    const auto onNotice = slot.provider.ops->onNotice;
    slot.unchanged = !onNotice || onNotice(notice, &slot.provider.state) == LIST_NOT_CONCERNED;
    if (!slot.unchanged) listSvc_Refresh(key);
}

}  // namespace

bool list_RegisterSlot(ChannelEntry channel, ListType type, Requester client, ListKey* key) {
    *key = {.slot = LIST_NO_SLOT, .type = type, .client = client};
    ListSlot* slot = std::ranges::find(self.slots, false, &ListSlot::inUse);
    if (slot == std::end(self.slots)) return false;
    key->slot = static_cast<uint8_t>(slot - self.slots);
    key->opening = ++self.openings;
    *slot = {.inUse = true,
             .key = *key,
             .channel = channel,
             .unchanged = true,
             .collapsed = true,
             .emptyResult = true};
    return true;
}

void list_SetSlotProvider(const ListKey& key, bool wraps, ListProvider provider) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot || slot->provider.state) sysErr_FatalStop(key.slot, key.type);
    slot->wraps = wraps;
    slot->provider = provider;
    slot->firstPos = slot->lastPos = slot->position();
}

void list_SetAcceptAll(const ListKey& key) {
    if (ListSlot* slot = list_FindSlot(key)) slot->acceptAll = true;
}

void list_AddSearchFilter(const ListKey& key) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot) return;
    slot->filterCount = 0;
    slot->searchText[0] = '\0';
    slot->matchMode = LIST_MATCH_KEYPAD;
}

void list_AddFilter(const ListKey& key, ListItemFilter filter) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot) return;
    if (slot->filterCount == MOST_FILTERS) sysErr_FatalStop(key.type, MOST_FILTERS);
    slot->filters[slot->filterCount++] = filter;
}

void list_ReleaseSlot(const ListKey& key) {
    if (ListSlot* slot = list_FindSlot(key)) *slot = {};
}

void list_CloseSlot(const ListKey& key) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot) return;
    ListSlot closed = std::exchange(*slot, {});
    closed.provider.ops->destroy(*closed.provider.state);
    while (closed.waiting) osHeap_Free(std::exchange(closed.waiting, closed.waiting->next));
    if (closed.job.proceed) {
        closed.job.done.function(closed.key, closed.job.count, closed.job.done.context);
    }
}

bool list_CheckSlotOwner(uint8_t index, Requester client, ListKey* key) {
    if (list_SlotValue(index) != LIST_NONE) {
        *key = self.slots[index].key;
        if (key->client.unit == client.unit && key->client.host == client.host) return true;
    }
    sysErr_Record(1105, index, client.unit << 8 | client.host);
    return false;
}

bool list_SlotExists(const ListKey& key) { return list_FindSlot(key) != nullptr; }

ListType list_SlotValue(uint8_t index) {
    return index < LIST_SLOTS && self.slots[index].inUse ? self.slots[index].key.type : LIST_NONE;
}

ChannelEntry list_SlotParam(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return slot ? slot->channel : ENTRY_NONE;
}

ListProviderState* list_RegistrationSlot(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return slot ? slot->provider.state : nullptr;
}

bool list_HasItems(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return slot && showsItems(*slot);
}

uint32_t list_CurrentIndex(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return slot ? slot->position() - slot->firstPos + 1 : 1;
}

ListPosition list_GetSlotPosition(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return slot ? slot->position() : 0;
}

void list_SetSlotPosition(const ListKey& key, ListPosition position) {
    if (const ListSlot* slot = list_FindSlot(key)) slot->goTo(position);
}

void list_SetUnchanged(const ListKey& key, bool unchanged) {
    if (ListSlot* slot = list_FindSlot(key)) slot->unchanged = unchanged;
}

bool list_IsUnchanged(const ListKey& key) {
    const ListSlot* slot = list_FindSlot(key);
    return !slot || slot->unchanged;
}

void list_InTurn(const ListKey& key, ListHandler handler, const TaskMessageBody& message) {
    ListSlot* slot = list_FindSlot(key);
    if (!slot) return;
    if (!slot->job.proceed && !slot->waiting) return handler(key, message);
    auto* copy =
        static_cast<WaitingMessage*>(osHeap_Alloc(offsetof(WaitingMessage, body) + message.length));
    copy->next = nullptr;
    copy->handler = handler;
    memcpy(&copy->body, &message, message.length);
    WaitingMessage** end = &slot->waiting;
    while (*end) end = &(*end)->next;
    *end = copy;
}

void list_Evaluate(const ListKey& key, ListDone done) {
    list_EvaluateSlot(key, false, false, done);
}

void list_SetSearchText(const ListKey& key, const char* text, ListMatchMode mode, ListDone done) {
    char wanted[SEARCH_SIZE];
    baseLib_StrlcpyUtf8(wanted, text, sizeof wanted);
    ListSlot* slot = list_FindSlot(key);
    const bool keepsMode = !slot || wanted[0] == '\0' || mode == slot->matchMode;
    if (!slot || (keepsMode && strcmp(wanted, slot->searchText) == 0)) {
        return done.function(key, 0, done.context);
    }
    const size_t oldLength = strlen(slot->searchText);
    const bool narrows =
        keepsMode && oldLength > 0 && strncmp(wanted, slot->searchText, oldLength) == 0;
    strcpy(slot->searchText, wanted);
    if (!keepsMode) slot->matchMode = mode;
    list_EvaluateSlot(key, true, narrows, done);
}

void list_MoveAsync(const ListKey& key, ListMove move, ListDone done) {
    ListSlot* slot = beginJob(key, proceedMove, done);
    if (!slot) return;
    slot->job.walk = beginWalk(*slot, move, 728);
    work(*slot);
}

int16_t list_MoveSync(const ListKey& key, ListMove move) {
    const ListSlot* slot = list_FindSlot(key);
    if (!slot) return 0;
    Walk walk = beginWalk(*slot, move, 562);
    Effort effort{.items = UINT_MAX};
    walkOn(*slot, walk, effort);
    return walk.moved;
}

void list_ReadPage(const ListKey& key, ListPageRequest page, ListDone done) {
    ListSlot* slot = beginJob(key, proceedPage, done);
    if (!slot) return;
    if (page.mode == LIST_ROWS_UP_TO_CURSOR && !page.rows.empty()) {
        const auto back = static_cast<int16_t>(1 - std::ssize(page.rows));
        page.rows = page.rows.first(1 - list_MoveSync(key, {.count = back, .stopAtStart = true}));
    }
    slot->job.page = page;
    work(*slot);
}

void list_NotifyAll(const TaskMessageBody& notice) {
    for (const ListSlot& slot : self.slots) {
        const ListKey key = slot.key;
        if (slot.inUse) list_InTurn(key, offerNotice, notice);
    }
}
