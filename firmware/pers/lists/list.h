// The open lists: each has a slot with its provider, its filters, a search text and a cursor.
// Searching, moving and reading are jobs, which look at 50 items at a time and let the task's other
// messages through in between. A list does one job at a time, since all of them use its cursor;
// list_InTurn() lets a message wait for that. In the task PERS.
#pragma once
#include "pers/lists/listProv.h"
#include "storage/config/channelNumbers.h"

constexpr uint8_t LIST_SLOTS = 20;

// Names a list until it is closed; afterwards every operation finds no list, and does nothing.
struct ListKey {
    uint8_t slot;
    ListType type;
    Requester client;
    uint16_t opening;  // tells the lists of one slot apart
};

// The item that a client's request acts on: the provider stands on it meanwhile.
struct ListAction {
    const ListKey& key;
    ListProviderState& state;
    int16_t move;       // from the cursor
    bool arrived;       // false: the list has no such item, and this is the nearest one
    uint32_t command;   // or the operation of a ListSelectRequest
    uint32_t argument;  // of a ListSelectRequest
};

// --- Opening: a slot, its provider, its filters, list_Evaluate()

[[nodiscard]] bool list_RegisterSlot(ChannelEntry channel, ListType type, Requester client,
                                     ListKey* key);  // false: all are taken
void list_SetSlotProvider(const ListKey& key, bool wraps, ListProvider provider);
void list_SetAcceptAll(const ListKey& key);     // shows one row when its filters leave none
void list_AddSearchFilter(const ListKey& key);  // as the only filter, and without a text
void list_AddFilter(const ListKey& key, ListItemFilter filter);
void list_ReleaseSlot(const ListKey& key);  // of a list without a provider
void list_CloseSlot(const ListKey& key);    // ends its job, and drops what waits

// --- Asking

// False, and recorded: there is no such slot, it is free, or it is another client's.
[[nodiscard]] bool list_CheckSlotOwner(uint8_t slot, Requester client, ListKey* key);
bool list_SlotExists(const ListKey& key);
ListType list_SlotValue(uint8_t slot);                         // LIST_NONE: it is free
ChannelEntry list_SlotParam(const ListKey& key);               // the channel; 0xFFFF without a list
ListProviderState* list_RegistrationSlot(const ListKey& key);  // null: no list, or no provider yet
bool list_HasItems(const ListKey& key);                        // that pass its filters
uint32_t list_CurrentIndex(const ListKey& key);  // from 1 on, where positions are counted
ListPosition list_GetSlotPosition(const ListKey& key);
void list_SetSlotPosition(const ListKey& key, ListPosition position);
// Whether neither the last notice nor the client's last read has begun the list anew.
void list_SetUnchanged(const ListKey& key, bool unchanged);
bool list_IsUnchanged(const ListKey& key);

// --- Jobs

// Runs the handler now, or with a copy of the message once all that came before is done.
using ListHandler = void (*)(const ListKey& key, const TaskMessageBody& message);
void list_InTurn(const ListKey& key, ListHandler handler, const TaskMessageBody& message);

// Is called once for each job, perhaps at once, and also when the list is closed meanwhile. It may
// begin the next job. The count is that of the items moved over or the rows read.
struct ListDone {
    void (*function)(const ListKey& key, int16_t count, uintptr_t context);
    uintptr_t context;
};

struct ListMove {
    ListOrigin origin;
    int16_t count;     // negative: towards the first item
    bool stopAtStart;  // a list that wraps stops before the item where the move began
};
struct ListPageRequest {
    ListPageMode mode;
    std::span<ListRow> rows;  // zeroed; they must last until the job is done
};

// Finds the first and the last item that pass, and puts the cursor on one that does.
void list_Evaluate(const ListKey& key, ListDone done);
void list_SetSearchText(const ListKey& key, const char* text, ListMatchMode mode, ListDone done);
void list_MoveAsync(const ListKey& key, ListMove move, ListDone done);
int16_t list_MoveSync(const ListKey& key, ListMove move);  // no job: all at once
void list_ReadPage(const ListKey& key, ListPageRequest page, ListDone done);

// Offers a notice to every open list, in its turn. One that it changes goes to listSvc_Refresh().
void list_NotifyAll(const TaskMessageBody& notice);
