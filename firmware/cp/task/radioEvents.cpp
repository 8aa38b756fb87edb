#include "cp/task/radioEvents.h"

#include "platform/BaseLibrary/listenerList.h"
#include "platform/kernel.h"

namespace {

constexpr size_t MOST_LISTENERS = 16;

constinit struct {
    bool exists;
    KernelMutex mutex;
    ListenerList<MOST_LISTENERS, RadioEvent> listeners;
} self{};

}  // namespace

void radioSvc_InitEvents() {
    if (self.exists) return;
    cyg_mutex_init(&self.mutex);
    self.exists = true;
}

bool radioSvc_AddEventListener(RadioEventListener listener) {
    if (!self.exists) return false;
    cyg_mutex_lock(&self.mutex);
    listenerList_Add(self.listeners, listener);
    cyg_mutex_unlock(&self.mutex);
    return true;
}
void radioSvc_RemoveEventListener(RadioEventListener listener) {
    if (!self.exists) return;
    cyg_mutex_lock(&self.mutex);
    listenerList_Remove(self.listeners, listener);
    cyg_mutex_unlock(&self.mutex);
}

void radioSvc_BroadcastEvent(RadioEvent event) {
    if (!self.exists) return;
    cyg_mutex_lock(&self.mutex);
    listenerList_Call(self.listeners, event);
    cyg_mutex_unlock(&self.mutex);
}
