#include "cp/task/statusInputs.h"

#include "platform/BaseLibrary/listenerList.h"
#include "platform/mutexLock.h"

namespace {

constexpr size_t MOST_LISTENERS = 8;
constexpr uint8_t STATUS_INPUTS = 8;

constinit struct {
    bool exists;
    KernelMutex mutex;
    ListenerList<MOST_LISTENERS, const StatusInputs&> listeners;
    uint16_t inputs;
} self{};

}  // namespace

void cp_InitListeners() {
    if (self.exists) return;
    cyg_mutex_init(&self.mutex);
    self.exists = true;
}

bool cp_AddListener(StatusInputListener listener) {
    if (!self.exists) return false;
    const MutexLock lock(self.mutex);
    if (listenerList_Add(self.listeners, listener)) listener({.inputs = self.inputs});
    return true;
}
void cp_RemoveListener(StatusInputListener listener) {
    if (!self.exists) return;
    const MutexLock lock(self.mutex);
    listenerList_Remove(self.listeners, listener);
}

void cp_NotifyListeners(uint8_t changed, bool active, uint16_t inputs) {
    self.inputs = inputs;
    if (changed > STATUS_INPUTS) {
        sysErr_Record(211, changed);
        return;
    }
    if (!self.exists) return;
    const MutexLock lock(self.mutex);
    listenerList_Call(self.listeners, {changed, active, inputs});
}
uint16_t cp_LastListenerWord() { return self.inputs; }
