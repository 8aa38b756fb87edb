#include "cp/task/radioEvents.h"

#include "platform/BaseLibrary/listenerList.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"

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
    const MutexLock lock(self.mutex);
    listenerList_Add(self.listeners, listener);
    return true;
}
void radioSvc_RemoveEventListener(RadioEventListener listener) {
    if (!self.exists) return;
    const MutexLock lock(self.mutex);
    listenerList_Remove(self.listeners, listener);
}

void radioSvc_BroadcastEvent(RadioEvent event) {
    if (!self.exists) return;
    const MutexLock lock(self.mutex);
    listenerList_Call(self.listeners, event);
}
