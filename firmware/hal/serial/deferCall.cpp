#include "hal/serial/deferCall.h"

#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

struct DeferredCallEntry {
    uint32_t id;  // tells two equal calls apart
    SoftTimer* timer;
    DeferredFunction function;
    uintptr_t argument;
    DeferredCallEntry* next;
};

constinit struct {
    DeferredCallEntry* first;  // the oldest
    uint32_t lastId;
} self{};

// Takes the entry at the place out of the list.
void remove(DeferredCallEntry** place) {
    DeferredCallEntry* entry = *place;
    *place = entry->next;
    osTimer_Delete(&entry->timer);
    osHeap_Free(entry);
}

void hal_DeferredCallFire(uint32_t id) {
    for (DeferredCallEntry** place = &self.first; *place != nullptr; place = &(*place)->next) {
        if ((*place)->id != id) continue;
        const DeferredCallEntry entry = **place;
        remove(place);
        if (entry.function != nullptr) entry.function(entry.argument);
        return;
    }
    sysErr_Record(159);  // cancelled when its time was already up
}

void onTimer(const uintptr_t* id) {
    osMsg_Call<hal_DeferredCallFire>(TASK_ID_SISCM_LOW_LATENCY, static_cast<uint32_t>(*id));
}

}  // namespace

void hal_DeferCall(uint32_t ms, DeferredFunction function, uintptr_t argument) {
    if (ms == 0) {
        function(argument);
        return;
    }
    auto* entry = osHeap_New<DeferredCallEntry>();
    entry->id = ++self.lastId;
    entry->timer = osTimer_CreateCallbackArg(onTimer, entry->id);
    entry->function = function;
    entry->argument = argument;
    DeferredCallEntry** last = &self.first;
    while (*last != nullptr) last = &(*last)->next;
    *last = entry;
    osTimer_Start(entry->timer, ms);
}

bool hal_CancelDeferredCall(DeferredFunction function, uintptr_t argument) {
    for (DeferredCallEntry** place = &self.first; *place != nullptr; place = &(*place)->next) {
        if ((*place)->function != function || (*place)->argument != argument) continue;
        remove(place);
        return true;
    }
    return false;
}
